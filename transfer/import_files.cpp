#include "transfer/import_files.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>

#include "core/formats.h"
#include "core/names.h"
#include "core/package_file.h"
#include "core/track_tags.h"
#include "lang/texts.h"

QString firstFolder(const QString &lastUsed, QStandardPaths::StandardLocation otherwise) {
    for (const QString &folder : {lastUsed, QStandardPaths::writableLocation(otherwise)})
        if (!folder.isEmpty() && QFileInfo(folder).isDir()) return folder;
    return QDir::homePath();
}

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

static QString nameInTree(const QString &path) { return QFileInfo(path).fileName().replace('\n', ' '); }

Object ImportImageFile(Database &db, const QString &path, int parent, int owner) {
    const QString name = QFileInfo(path).fileName(), now = timeStamp();
    const QByteArray bytes = readWholeFile(path);
    // A package is one whatever it is called: names lose their endings on the way from one person to another.
    const Format format = GetFormatType(isPackage(bytes.left(200)) ? "_kvpackage" : GetFileExtension(name).remove('.'));
    const int type = isMovie(format.EntryType) ? int(Entry::AnyFile) : format.EntryType;
    return addObject(db, parent, type, nameInTree(path),
                     {{"binBelongsToID", owner},
                      {"binDisplayName", name},
                      {"binOrgFileName", path},
                      {"binFormatType", format.FormatData},
                      {"binCrDate", now},
                      {"binModDate", now},
                      {"binSize", bytes.size()},
                      {"binData", bytes}});
}

Object ImportAudioTrack(Database &db, const QString &path, int parent, int owner) {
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
    return addObject(db, parent, format.EntryType, nameInTree(path),
                     {{"toBelongsToID", owner},
                      {"toDisplayName", title},
                      {"toOrgFileName", path},
                      {"toFormat", format.FormatData},
                      {"toArtist", artist},
                      {"toAlbum", album},
                      {"toGenre", genre},
                      {"toCrDate", now},
                      {"toModDate", now},
                      {"toSize", bytes.size()},
                      {"toNotes", notes},
                      {"toData", bytes}});
}

Object ImportVideoTrack(Database &db, const QString &path, int parent) {
    const QString name = FileSanatize(QFileInfo(path).fileName()), now = timeStamp();
    const Format format = GetFormatType(GetFileExtension(QFileInfo(path).fileName()));
    const QByteArray bytes = readWholeFile(path);
    return addObject(db, parent, format.EntryType, nameInTree(path),
                     {{"voBelongsToID", Root::Tracks},
                      {"voDisplayName", name},
                      {"voOrgFileName", path},
                      {"voFormat", format.FormatData},
                      {"voArtist", name},
                      {"voAlbum", name},
                      {"voCrDate", now},
                      {"voModDate", now},
                      {"voSize", bytes.size()},
                      {"voNotes", "Imported by Kavetta on " + now},
                      {"voData", bytes}});
}

void MakeBinDataBelongTo(Database &db, int binID, int binBelongsToID) {
    db.run("update binObj set binBelongsToID=:owner where binID=:binID", {{"owner", binBelongsToID}, {"binID", binID}});
}
