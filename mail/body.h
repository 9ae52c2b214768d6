#pragma once

#include <QString>
#include <QVector>

class Database;

// The HTML of a mail as it arrives: written by anybody, for any program.
namespace Mail {

// The pictures that lie on web servers, each once: their addresses, and "png", "tif", "jpg" or "gif"
struct RemoteImage {
    QString address, format;
};
QVector<RemoteImage> remoteImages(const QString &HTMLBody);

// The name of the picture that stands for those until the user asks for them
inline const QString placeHolder = "_KVPlaceHolder";
QString SetImagesForEmail(const QString &HTMLBody);  // with that name in place of their addresses
QString withImages(const QString &HTMLBody, const QHash<QString, QString> &byAddress);

// Hundreds of cells, as newsletters have them, are shown without their tables: laying them out would take too long.
bool hasTooManyTables(const QString &HTMLBody);
QString StripHTMLBody(const QString &HTMLBody);

// What the pages show of a stranger's mail: without hundreds of tables. One of a few letters can unfold to more than is
// laid out in reasonable time: then only how it begins. It may name any picture of the user's, which an answer would
// send: it keeps its own.
QString ofStranger(Database &db, int moID, const QString &HTMLBody);

}  // namespace Mail
