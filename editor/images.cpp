/*
 * Reads stored pictures from binObj by identifier. For a text, readPictures gives a room for each
 * picture at once, with a function that fetches and opens the data when it is called.
 * GetImageDataOnly gives the decrypted bytes straight away.
 */
#include "editor/images.h"

#include "core/database.h"
#include "core/pictures.h"
#include "encryption/encryption.h"
#include "mainwindow/kavettam.h"

QVector<RichText::Picture> Image::readPictures(KavettaM &w, const QVector<int> &ids) {
    if (ids.isEmpty()) return {};
    Database db(w.DBName);
    QVector<RichText::Picture> pictures;
    bool isPasswordKnown = false;  // asked for once for a page, however many pictures it has
    for (const int id : ids) {
        const Row row = db.row("select rowid, binFormatType from binObj where binID=:id limit 1", {{"id", id}});
        if (row.isEmpty()) continue;
        const QString format = row["binFormatType"].toString();
        const QStringList shown = {"png", "tif", "jpg", "jpeg", "gif", "bmp"};
        // The search starts at index 2, so a kind counts only from the third character on: "a/png"
        // passes, "png" alone does not.
        if (std::none_of(shown.begin(), shown.end(), [&](const QString &kind) { return format.indexOf(kind, 2) > 1; }))
            continue;
        // Opens the database by its name on each call, so it still works when db here is gone.
        const auto read = [file = w.DBName, id] {
            return Database(file).value("select binData from binObj where binID=:id", {{"id", id}}).toByteArray();
        };
        constexpr int enough = 100'000;  // for a camera's remarks and the size behind them
        const QByteArray beginning = db.beginning("binObj", "binData", row["rowid"].toLongLong(), enough);
        const bool isEncrypted = Encrypt::isEncrypted(beginning);
        // Only the first encrypted picture gets here, and what is decrypted is dropped: the call
        // stands for the asking, ahead of withKnownPasswords below.
        if (isEncrypted && !std::exchange(isPasswordKnown, true)) Decrypt::DecryptData(w, read());
        QImage room = isEncrypted ? roomForAny() : roomFor(beginning, widestInText);
        // Where the beginning gives no room, the whole picture is read for it.
        if (room.isNull()) room = roomFor(read(), widestInText);
        pictures << RichText::Picture{QUrl("cid:" + QString::number(id)), room,
                                      [read, open = Decrypt::withKnownPasswords(w)] { return open(read()); }};
    }
    return pictures;
}

QByteArray Image::GetImageDataOnly(KavettaM &w, int DBID) {
    if (DBID <= 0) return {};
    const Row row = Database(w.DBName).row("select binData from binObj where binID=:DBID limit 1", {{"DBID", DBID}});
    const auto data = Decrypt::DecryptData(w, row["binData"].toByteArray(), Decrypt::OnFailure::Silent);
    return data.value_or(QByteArray());
}
