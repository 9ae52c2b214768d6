#include "core/binaries.h"

#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"

qint64 SaveBinData(Database &db, const QString &binDisplayName, const QString &binFileName, int binType,
                   const QString &binFormatType, const QByteArray &binData) {
    const qint64 id = SetIDToUse(db);
    const QString now = timeStamp();
    db.insert("binObj", {id, binType, Root::Images, binDisplayName, binFileName, binFormatType, now, now,
                         binData.size(), binData});
    return id;
}
