#include "editor/fitted_pictures.h"

#include <QAbstractTextDocumentLayout>
#include <QPainter>
#include <QPixmapCache>
#include <QTextBlock>
#include <QTextDocument>
#include <QTextFormat>
#include <QUrl>

#include "core/pictures.h"

namespace {

QImage pictureOf(const QTextDocument *document, const QTextImageFormat &format) {
    const QVariant found = document->resource(QTextDocument::ImageResource, QUrl(format.name()));
    return found.type() == QVariant::Pixmap ? found.value<QPixmap>().toImage() : found.value<QImage>();
}

class FittedPictures : public QObject, public QTextObjectInterface {
    Q_OBJECT
    Q_INTERFACES(QTextObjectInterface)

public:
    using QObject::QObject;

    // Qt asks for each line that the picture may stand on, and again when it is drawn.
    QSizeF intrinsicSize(QTextDocument *document, int position, const QTextFormat &textFormat) override {
        QSizeF size = pictureSize(document, textFormat.toImageFormat());
        const double margins = 2 * document->documentMargin();
        double width = document->pageSize().width() - margins;
        const QTextBlock block = document->findBlock(position);
        // What its line takes besides has to fit on paper, too, or the page ends in the picture.
        const QFontMetricsF letters(textFormat.toCharFormat().font(), document->documentLayout()->paintDevice());
        const bool isSpread = block.blockFormat().lineHeightType() == QTextBlockFormat::ProportionalHeight;
        const double spread = isSpread ? qMax(1.0, block.blockFormat().lineHeight() / 100) : 1;
        const bool isPaper = document->pageSize().height() > 0;
        const double height =
            isPaper ? (document->pageSize().height() - margins) / spread - letters.height() : highestOnScreen(document);
        const QTextLayout &text = *block.layout();
        QTextLine line = text.lineForTextPosition(position - block.position());
        const bool isPlaced = line.isValid() && line.textStart() + line.textLength() > position - block.position();
        if (!isPlaced && text.lineCount() > 0) line = text.lineAt(text.lineCount() - 1);
        if (line.isValid()) width = qMin(width, line.width());
        if (width > 0 && size.width() > width) size *= width / size.width();
        if (height > 0 && size.height() > height) size *= height / size.height();

        // One that doesn't fit beside the words goes to the next line. Until then it is flat, or this line would become
        // as high as the picture.
        constexpr int blanks = 16;
        const double taken = line.isValid() && !isPlaced ? line.naturalTextWidth() : 0;
        return taken > 0 && taken + blanks + size.width() > line.width() ? QSizeF(line.width(), 1) : size;
    }

    void drawObject(QPainter *painter, const QRectF &place, QTextDocument *document, int,
                    const QTextFormat &format) override {
        const QImage picture = pictureOf(document, format.toImageFormat());
        if (picture.isNull()) return painter->drawRect(place.adjusted(2, 2, -2, -2));
        if (!picture.text(stillToCome).isEmpty()) return painter->fillRect(place, QColor(128, 128, 128, 40));
        const QSize size = painter->deviceTransform().mapRect(place).size().toSize();
        painter->setRenderHint(QPainter::SmoothPixmapTransform, size.width() > picture.width());
        if (size.width() >= picture.width()) return painter->drawImage(place, picture);  // on paper, too
        // Shrunk once, not at every blink of the cursor
        const QString key = QString("%1 %2x%3").arg(picture.cacheKey()).arg(size.width()).arg(size.height());
        QPixmap shown;
        if (!QPixmapCache::find(key, &shown)) {
            shown = QPixmap::fromImage(picture.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
            QPixmapCache::insert(key, shown);
        }
        painter->drawPixmap(place, shown, shown.rect());
    }

private:
    // The screen scrolls, but Qt never comes to the end of a page that is taller than eight million points. A mail can
    // show one picture thousands of times.
    double highestOnScreen(const QTextDocument *document) {
        if (revision != document->revision()) {
            revision = document->revision();
            pictures = document->toRawText().count(QChar::ObjectReplacementCharacter);
        }
        return qMax(200.0, 6'000'000.0 / qMax(1, pictures));
    }

    int revision = -1, pictures = 0;
};

}  // namespace

QSizeF pictureSize(const QTextDocument *document, const QTextImageFormat &format) {
    const QImage picture = pictureOf(document, format);
    QSizeF size = naturalSize(picture);
    if (!picture.text(ownSizeOnly).isEmpty()) return size;
    const double wide = format.width(), high = format.height();
    if (wide > 0 && high > 0) return {wide, high};
    if (size.isEmpty()) size = {16, 16};  // the picture is missing
    return size * (wide > 0 ? wide / size.width() : high > 0 ? high / size.height() : 1);
}

void fitPictures(QTextDocument *document) {
    QPixmapCache::setCacheLimit(50'000);  // kilobytes: what a large screen shows at once
    QAbstractTextDocumentLayout *layout = document->documentLayout();
    layout->registerHandler(QTextFormat::ImageObject, new FittedPictures(layout));
}

#include "fitted_pictures.moc"
