#include "core/pictures.h"

#include <QBuffer>
#include <QImageReader>
#include <QSet>

#include "core/paths.h"

QImage decodePicture(const QByteArray &data, int widest) {
    static const QSet<QByteArray> formats = {"bmp", "gif", "ico", "jpeg", "png", "tiff", "webp"};
    constexpr qint64 mostPixels = 200'000'000;
    QBuffer buffer;
    buffer.setData(data);
    QImageReader reader(&buffer);
    if (!formats.contains(reader.format())) return {};
    const QSize size = reader.size();
    if (!size.isValid() || qint64(size.width()) * size.height() > mostPixels) return {};
    reader.setAutoTransform(true);
    const bool lies = reader.transformation() & QImageIOHandler::TransformationRotate90;
    const int width = lies ? size.height() : size.width();
    if (width <= widest) return reader.read();
    const double factor = double(widest) / width;
    reader.setScaledSize((size * factor).expandedTo({1, 1}));
    QImage picture = reader.read();
    picture.setDevicePixelRatio(factor);
    return picture;
}

QImage missingPicture() {
    static const QImage icon = [] {
        QImage file(GetKavettaPath() + "images/treeview/_image.png");
        if (file.isNull()) file = QImage(1, 1, QImage::Format_Mono);  // anything: for none, Qt opens files
        file.setText(ownSizeOnly, "yes");
        return file;
    }();
    return icon;
}
