#include "core/pictures.h"

#include <QBuffer>
#include <QImageReader>
#include <QSet>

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
