#include "planning/attachment.h"

#include "core/formats.h"
#include "core/kinds.h"
#include "mainwindow/kavettam.h"
#include "tree/tree.h"

void attachToMail(KavettaM &w, int mail, const QString &name, const QString &mimeType, const QByteArray &data) {
    const Format format = GetFormatType(mimeType);
    Database db(w.DBName);
    const Object file = db.transaction([&] {
        const Object stored = SaveBinData(db, mail, name, name, format.EntryType, format.FormatData, data);
        db.run("update binObj set binBelongsToID=:mail where binID=:file", {{"mail", mail}, {"file", stored.id}});
        return stored;
    });
    showNew(w, file, iconOfFile(name));
}
