#pragma once

#include <QString>
#include <QVector>

// The HTML of a mail as it arrives: written by anybody, for any program.
namespace Mail {

// A picture that lies on a web server: where its address stands in the HTML, and the address itself.
struct RemoteImage {
    int start, length;
    QString address;
    QString format;  // "png", "tif", "jpg" or "gif"
};
QVector<RemoteImage> remoteImages(const QString &HTMLBody);

// The name of the picture that stands for those until the user asks for them
inline const QString placeHolder = "_KVPlaceHolder";
QString SetImagesForEmail(const QString &HTMLBody);  // with that name in place of their addresses

// Hundreds of cells, as newsletters have them, are shown without their tables: laying them out would take too long.
bool hasTooManyTables(const QString &HTMLBody);
QString StripHTMLBody(const QString &HTMLBody);

// An encrypted mail of a few letters can unfold to more than a page shows in reasonable time: then only how it begins.
QString withoutFlood(const QString &HTMLBody);

}  // namespace Mail
