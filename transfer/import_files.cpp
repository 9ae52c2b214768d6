#include "transfer/import_files.h"

#include <QDateTime>
#include <QFileInfo>

#include "core/formats.h"
#include "core/ids.h"
#include "core/names.h"
#include "lang/texts.h"
#include "media/tags.h"

QByteArray readWholeFile(const QString &path, qint64 limit) {
    const QFileInfo before(path);
    if (!before.exists()) throw Refused("It is not there any more.");
    if (!before.isFile()) throw Refused("This is no file that can be stored.");
    if (before.size() > limit) throw Refused(GetMsgText(3058));
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) throw Refused("It can't be read: " + file.errorString() + '.');
    const QByteArray bytes = file.read(limit + 1);
    if (file.error() != QFile::NoError) throw Refused("It can't be read: " + file.errorString() + '.');
    const QFileInfo after(path);
    if (bytes.size() != after.size() || before.lastModified() != after.lastModified())
        throw Refused("Another program is still writing to it. Import it again when that has finished.");
    return bytes;
}

static int insert(Database &db, const QString &table, Row row) {
    row[0] = SetIDToUse(db);
    db.insert(table, row);
    return row[0].toInt();
}

Imported ImportImageFile(Database &db, const QString &path, int owner) {
    const QString name = QFileInfo(path).fileName(), now = timeStamp();
    const Format format = GetFormatType(GetFileExtension(name).remove('.'));
    const QByteArray bytes = readWholeFile(path);
    const int DBID = insert(db, "binObj",
                            {0, format.EntryType, owner, name, path, format.FormatData, now, now, bytes.size(), bytes});
    return {DBID, format.EntryType, name};
}

Imported ImportAudioTrack(Database &db, const QString &path, int owner) {
    const QString file = QFileInfo(path).fileName(), now = timeStamp();
    const Format format = GetFormatType(GetFileExtension(file));
    const qint64 largestValue = 999000000;  // of the database itself; long recordings get all of it
    const QByteArray bytes = readWholeFile(path, largestValue);
    QString title = file, artist = file, album = "_", genre = "music", notes = "Imported by Kavetta on " + now;
    if (format.FileExt == ".mp3") {
        const KavettaL1::TrackTags tags = KavettaL1::readTrackTags(path);
        const auto known = [](const QString &tag, const QString &otherwise) {
            const QString name = NameSanatize(tag);
            return name.isEmpty() || name == "None" ? otherwise : name;
        };
        title = known(tags.title, file);
        artist = known(tags.performer, file);
        album = known(tags.album, file);
        genre = known(tags.genre, "Music");
        if (!tags.comment.isEmpty()) notes = tags.comment;
    }
    const int DBID = insert(db, "TrackObj",
                            {0, format.EntryType, owner, title, path, format.FormatData, artist, album, genre, 0, now,
                             now, bytes.size(), notes, bytes});
    return {DBID, format.EntryType, title};
}

Imported ImportVideoTrack(Database &db, const QString &path) {
    const QString name = FileSanatize(path), now = timeStamp();
    const Format format = GetFormatType(GetFileExtension(QFileInfo(path).fileName()));
    const QByteArray bytes = readWholeFile(path);
    const int DBID = insert(db, "VideoObj",
                            {0, format.EntryType, Root::Tracks, name, path, format.FormatData, name, name, "", 0, now,
                             now, bytes.size(), "Imported by Kavetta on " + now, bytes});
    return {DBID, format.EntryType, name};
}

void MakeBinDataBelongTo(Database &db, int binID, int binBelongsToID) {
    db.run("update binObj set binBelongsToID=:owner where binID=:binID", {{"owner", binBelongsToID}, {"binID", binID}});
}
