/*
 * Turns a file of the disk into an object by reading it whole into memory, choosing a format and
 * handing both to addObject with the columns for its kind. The three imports share readWholeFile,
 * which checks the file before, while and after it is read. It comes before addObject in each of
 * them, so a refused file never gets that far. The name shown and the ending that decides the
 * format are kept apart: a caller's own name replaces the first, never the second.
 */
#include "transfer/import_files.h"

#include <QBuffer>
#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#ifdef Q_OS_LINUX
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#endif

#include "core/formats.h"
#include "core/names.h"
#include "core/package_file.h"
#include "core/track_tags.h"
#include "lang/texts.h"

// The first of the two that exists as a folder wins, so a last used folder that has been deleted
// meanwhile is passed over. The home folder is the answer when neither will do.
QString firstFolder(const QString &lastUsed, QStandardPaths::StandardLocation otherwise) {
    for (const QString &folder : {lastUsed, QStandardPaths::writableLocation(otherwise)})
        if (!folder.isEmpty() && QFileInfo(folder).isDir()) return folder;
    return QDir::homePath();
}

bool openFile(QFile &file) {
#ifdef Q_OS_LINUX
    // Looked at first, since a pipe keeps whoever opens it waiting, and then opened by what was found.
    const int found = open(QFile::encodeName(file.fileName()), O_PATH | O_NOFOLLOW | O_CLOEXEC);
    // O_PATH with O_NOFOLLOW opens a link itself, not its target, so fstat sees a link here and
    // S_ISREG turns it away together with pipes and folders.
    struct stat kind;
    const bool isFile = found >= 0 && fstat(found, &kind) == 0 && S_ISREG(kind.st_mode);
    // Going through the descriptor reaches the very file that was examined, even if its path has
    // been given to another one since then.
    const int handle = isFile ? open(("/proc/self/fd/" + QByteArray::number(found)), O_RDONLY | O_CLOEXEC) : -1;
    if (found >= 0) close(found);
    // Callers build their message from errno, and a successful look at a link or pipe would have
    // left none that fits.
    if (found >= 0 && !isFile) errno = ELOOP;  // as the system refuses links
    return handle >= 0 && file.open(handle, QFile::ReadOnly, QFile::AutoCloseHandle);
#else
    return !QFileInfo(file).isSymLink() && file.open(QFile::ReadOnly);
#endif
}

// Throws Refused for whatever lies with the file, so one bad file among many can be reported while
// the others go on.
QByteArray readWholeFile(const FileToRead &toRead, qint64 limit) {
    const QString &path = toRead.path;
    const QFileInfo before(path);
    if (!before.exists()) throw Refused("It is not there any more.");
    if (!before.isFile()) throw Refused("This is no file that can be stored.");
    if (before.size() > limit) throw Refused(GetMsgText(3058));
    QFile file(path);
    // Only a path that must not be a link takes the stricter way. The message reads the system's
    // last error, so no other call may come between.
    if (!(toRead.mayBeLink ? file.open(QFile::ReadOnly) : openFile(file)))
        throw Refused("It can't be read: " + qt_error_string() + '.');
    // At most one byte beyond the limit gets into memory, however much the file has grown since
    // its size was checked.
    const QByteArray bytes = file.read(limit + 1);
    if (file.error() != QFile::NoError) throw Refused("It can't be read: " + file.errorString() + '.');
    // A new QFileInfo, because the first one keeps what it has looked up. The size shows a file
    // that grew (4096 bytes read, 5000 there now), the time one that was rewritten at the same
    // length.
    const QFileInfo after(path);
    if (bytes.size() != after.size() || before.lastModified() != after.lastModified())
        throw Refused("Another program is still writing to it. Import it again when that has finished.");
    return bytes;
}

static QString nameOf(const FileToRead &file) {
    return file.name.isEmpty() ? QFileInfo(file.path).fileName() : file.name;
}
// Line breaks become spaces for the tree alone: "a\nb" hangs there as "a b", while nameOf still
// gives both lines.
static QString nameInTree(const FileToRead &file) { return nameOf(file).replace('\n', ' '); }

Object ImportImageFile(Database &db, const FileToRead &file, int parent, int owner) {
    const QString &path = file.path, name = QFileInfo(path).fileName(), now = timeStamp();
    const QByteArray bytes = readWholeFile(file);
    // A package is one whatever it is called: names lose their endings on the way from one person to another.
    const Format format = GetFormatType(isPackage(bytes.left(200)) ? "_kvpackage" : GetFileExtension(name).remove('.'));
    return addObject(db, parent, typeOfFile(format.EntryType), nameInTree(file),
                     {{"binBelongsToID", owner},
                      {"binDisplayName", nameOf(file)},
                      {"binOrgFileName", path},
                      {"binFormatType", format.FormatData},
                      {"binCrDate", now},
                      {"binModDate", now},
                      {"binSize", bytes.size()},
                      {"binData", bytes}});
}

// Tags are read from .mp3 files only. Others keep the defaults below: "a.wav" gets itself as title
// and artist, "_" as album and "music" as genre.
Object ImportAudioTrack(Database &db, const FileToRead &file, int parent, int owner) {
    const QString &path = file.path, name = nameOf(file), now = timeStamp();
    const Format format = GetFormatType(GetFileExtension(QFileInfo(path).fileName()));
    const qint64 largestValue = 999000000;  // of the database itself; long recordings get all of it
    QByteArray bytes = readWholeFile(file, largestValue);
    QString title = name, artist = name, album = "_", genre = "music", notes = "Imported by Kavetta on " + now;
    if (format.FileExt == ".mp3") {
        QBuffer track(&bytes);
        track.open(QBuffer::ReadOnly);
        const KavettaL1::TrackTags tags = KavettaL1::readTrackTags(track);
        // Cleaned first and judged afterwards, so a tag of which nothing remains counts as
        // missing, as does the word "None". An .mp3 without a performer thus has its own name as
        // artist.
        const auto known = [](const QString &tag, const QString &otherwise) {
            const QString text = NameSanatize(tag);
            return text.isEmpty() || text == "None" ? otherwise : text;
        };
        // A name that the caller gave outranks the title tag.
        if (file.name.isEmpty()) title = known(tags.title, name);
        artist = known(tags.performer, name);
        album = known(tags.album, name);
        genre = known(tags.genre, "Music");
        if (!tags.comment.isEmpty()) notes = tags.comment;
    }
    // The tree shows the file's name even when a tag gave the title: "a.mp3" with the title "Dawn"
    // hangs there as "a.mp3" and has "Dawn" in toDisplayName.
    return addObject(db, parent, format.EntryType, nameInTree(file),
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

// No tags are read here, so the cleaned name also serves as artist and album. The tree gets the
// name without that cleaning.
Object ImportVideoTrack(Database &db, const FileToRead &file, int parent) {
    const QString &path = file.path, name = FileSanatize(nameOf(file)), now = timeStamp();
    const Format format = GetFormatType(GetFileExtension(QFileInfo(path).fileName()));
    const QByteArray bytes = readWholeFile(file);
    return addObject(db, parent, format.EntryType, nameInTree(file),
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

// Changes the owner only; the object's place in the tree stays as it is. An id that no row of
// binObj has changes nothing.
void MakeBinDataBelongTo(Database &db, int binID, int binBelongsToID) {
    db.run("update binObj set binBelongsToID=:owner where binID=:binID", {{"owner", binBelongsToID}, {"binID", binID}});
}
