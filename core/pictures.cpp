#include "core/pictures.h"

#include <QBuffer>
#include <QImageReader>
#include <QSet>

#include "core/paths.h"

namespace {

// A picture whose size was read, and nothing else yet
struct Begun {
    QBuffer buffer;
    QImageReader reader{&buffer};
    QSize size;         // as it will be read; none when it may not be
    double factor = 1;  // of its own size
    bool isTooLarge = false;

    Begun(const QByteArray &data, int widest) {
        static const QSet<QByteArray> formats = {"bmp", "gif", "ico", "jpeg", "png", "tiff", "webp"};
        constexpr qint64 mostPixels = 200'000'000;
        buffer.setData(data);
        if (!formats.contains(reader.format())) return;
        const QSize stored = reader.size();
        isTooLarge = qint64(stored.width()) * stored.height() > mostPixels;
        if (!stored.isValid() || isTooLarge) return;
        reader.setAutoTransform(true);
        const bool lies = reader.transformation() & QImageIOHandler::TransformationRotate90;
        size = stored;
        if (const int width = lies ? stored.height() : stored.width(); width > widest) {
            factor = double(widest) / width;
            size = (stored * factor).expandedTo({1, 1});
            reader.setScaledSize(size);
        }
        if (lies) size.transpose();
    }
};

}  // namespace

QImage decodePicture(const QByteArray &data, int widest) {
    Begun begun(data, widest);
    if (!begun.size.isValid()) return {};
    QImage picture = begun.reader.read();
    picture.setDevicePixelRatio(begun.factor);
    return picture;
}

QString whyNoPicture(const QByteArray &data) {
    return Begun(data, widestInText).isTooLarge
               ? "It has more than 200 million points. Export it and open it in another program."
               : "It is empty, damaged or of a kind that Kavetta doesn't know.";
}

static QImage room(QSize size) {
    QImage room(size, QImage::Format_Mono);
    room.setText(stillToCome, "yes");
    return room;
}

QImage roomFor(const QByteArray &data, int widest) {
    const Begun begun(data, widest);
    if (!begun.size.isValid()) return {};
    QImage picture = room(begun.size);
    picture.setDevicePixelRatio(begun.factor);
    return picture;
}

QImage roomForAny() { return room({widestInText, widestInText * 3 / 4}); }

QImage missingPicture() {
    static const QImage icon = [] {
        QImage file(GetKavettaPath() + "images/treeview/_image.png");
        if (file.isNull()) file = QImage(1, 1, QImage::Format_Mono);  // anything: for none, Qt opens files
        file.setText(ownSizeOnly, "yes");
        return file;
    }();
    return icon;
}
