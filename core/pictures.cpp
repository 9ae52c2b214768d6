#include "core/pictures.h"

#include <QBuffer>
#include <QImageReader>
#include <QSet>

QImage decodePicture(const QByteArray &data, qint64 mostPixels) {
    static const QSet<QByteArray> formats = {"bmp", "gif", "ico", "jpeg", "png", "tiff", "webp"};
    QBuffer buffer;
    buffer.setData(data);
    QImageReader reader(&buffer);
    if (!formats.contains(reader.format())) return {};
    const QSize size = reader.size();
    if (!size.isValid() || qint64(size.width()) * size.height() > mostPixels) return {};
    reader.setAutoTransform(true);
    return reader.read();
}
