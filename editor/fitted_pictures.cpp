#include "editor/fitted_pictures.h"

#include <QAbstractTextDocumentLayout>
#include <QPainter>
#include <QPixmapCache>
#include <QTextDocument>
#include <QTextFormat>
#include <QUrl>

namespace {

QImage pictureOf(QTextDocument *document, const QTextImageFormat &format) {
    const QVariant found = document->resource(QTextDocument::ImageResource, QUrl(format.name()));
    return found.type() == QVariant::Pixmap ? found.value<QPixmap>().toImage() : found.value<QImage>();
}

class FittedPictures : public QObject, public QTextObjectInterface {
    Q_OBJECT
    Q_INTERFACES(QTextObjectInterface)

public:
    using QObject::QObject;

    QSizeF intrinsicSize(QTextDocument *document, int, const QTextFormat &textFormat) override {
        const QTextImageFormat format = textFormat.toImageFormat();
        QSizeF size = pictureOf(document, format).size();
        if (size.isEmpty()) size = {16, 16};  // the picture is missing
        const double wide = format.width(), high = format.height();
        if (wide > 0 && high > 0)
            size = {wide, high};
        else if (wide > 0 || high > 0)
            size *= wide > 0 ? wide / size.width() : high / size.height();
        const double room = document->pageSize().width() - 2 * document->documentMargin();
        return room > 0 && size.width() > room ? size * (room / size.width()) : size;
    }

    void drawObject(QPainter *painter, const QRectF &place, QTextDocument *document, int,
                    const QTextFormat &format) override {
        const QImage picture = pictureOf(document, format.toImageFormat());
        const QSize size = (place.size() * painter->device()->devicePixelRatioF()).toSize();
        if (picture.isNull()) return painter->drawRect(place.adjusted(2, 2, -2, -2));
        // Shrunk once, not at every blink of the cursor
        const QString key = QString("%1 %2x%3").arg(picture.cacheKey()).arg(size.width()).arg(size.height());
        QPixmap shown;
        if (!QPixmapCache::find(key, &shown)) {
            shown = QPixmap::fromImage(picture.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
            QPixmapCache::insert(key, shown);
        }
        painter->drawPixmap(place, shown, shown.rect());
    }
};

}  // namespace

void fitPictures(QTextDocument *document) {
    QAbstractTextDocumentLayout *layout = document->documentLayout();
    layout->registerHandler(QTextFormat::ImageObject, new FittedPictures(layout));
}

#include "fitted_pictures.moc"
