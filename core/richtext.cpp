#include "core/richtext.h"

#include "core/pictures.h"

void RichText::setHtml(const QString &html, Pictures pictures) { QTextDocument::setHtml(tamed(html, pictures)); }

QVariant RichText::loadResource(int type, const QUrl &name) {
    if (type != ImageResource) return QString();
    if (name.scheme() == "data") {
        const QByteArray address = name.toEncoded(), data = address.mid(address.indexOf(',') + 1);
        const bool isBase64 = address.left(address.indexOf(',')).endsWith(";base64");
        const QByteArray bytes = QByteArray::fromPercentEncoding(data);
        const QImage picture = decodePicture(isBase64 ? QByteArray::fromBase64(bytes) : bytes, widestInText);
        if (!picture.isNull()) {
            addResource(type, name, picture);
            return picture;
        }
    }
    return missingPicture();  // without any, Qt would open the file of that name
}
