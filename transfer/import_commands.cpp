// The one road by which files become objects of the tree
#include <QDeadlineTimer>
#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QScopeGuard>

#include "core/formats.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/saver.h"
#include "transfer/import_files.h"
#include "transfer/merge_package.h"
#include "tree/place.h"
#include "tree/tree.h"

namespace {

// Some programs hand over web-encoded paths, or those of another system. Files that are really called so come first.
QString existingPath(const QString &path) {
    if (QFileInfo::exists(path)) return path;
    QString other = path;
    other.replace("%20", " ");
#ifdef Q_OS_WIN
    other.replace('/', '\\');
#else
    other.replace('\\', '/');
#endif
    return QFileInfo::exists(other) ? other : path;
}

// What a folder's import brings in stays with the main folders. A letter takes a film along only as a file like any
// other.
Object store(Database &db, const FileToRead &file, int parent, bool isFolder) {
    // By the type: a list of stations is called audio too, but is a file like any other.
    const int type = GetFormatType(GetFileExtension(QFileInfo(file.path).fileName()).remove('.')).EntryType;
    if (isMovie(type) && !isLetter(db, parent)) return ImportVideoTrack(db, file, parent);
    if (isFolder) return isTrack(type) ? ImportAudioTrack(db, file, parent) : ImportImageFile(db, file, parent);
    const int owner = ownerBelow(db, parent, type);
    return isTrack(type) ? ImportAudioTrack(db, file, parent, owner) : ImportImageFile(db, file, parent, owner);
}

constexpr int itsOwnPlace = 0;  // as a parent: each file goes where new things of its kind do

struct StoredFile {
    Object object;
    QString given, path;
};

// Read so fast that other programs can wait for the database meanwhile
bool isSmall(const QString &path) { return QFileInfo(existingPath(path)).size() < 4 << 20; }

// Files on their way into the database
class Import {
public:
    Import(KavettaM &w, const QStringList &files, int parent, const QString &name);
    bool hasMore() const { return next < files.size(); }
    // A large one, or several small ones: every commit waits for the disk, so they share one. What it throws names all
    // files that have stayed out.
    QVector<StoredFile> storeSome();
    void tellRefused() const;  // throws when there are any

private:
    void store(const QString &given);

    KavettaM &w;
    const QStringList files;
    const int parent;
    const QString name;
    QHash<QString, int> places;  // by ending
    Database db;
    int next = 0;
    QVector<StoredFile> stored;  // at last
    QStringList refused, reasons;
};

Import::Import(KavettaM &w, const QStringList &files, int parent, const QString &name)
    : w(w), files(files), parent(parent), name(name), db(w.DBName) {
    if (parent != itsOwnPlace) return;
    for (const QString &file : files)  // now: while much is stored, nobody else can read the database
        if (const QString ending = QFileInfo(file).suffix(); !places.contains(ending))
            places[ending] = placeForFile(w, QFileInfo(file).fileName());
}

QVector<StoredFile> Import::storeSome() {
    const int first = next;
    const QStringList refusedBefore = refused;
    stored.clear();
    try {
        w.Saves->waitUntilFree();
        if (!isSmall(files[next])) return store(files[next++]), stored;
        db.transaction([&] {
            const QDeadlineTimer time(200);
            do store(files[next++]);
            while (hasMore() && isSmall(files[next]) && !time.hasExpired());
        });
        return stored;
    } catch (Failure &failure) {  // the disk is full, say: whoever deletes the files now must know
        failure.files = refusedBefore + files.mid(first);
        if (files.size() > 1 && !w.flgImportDirIsRunning) failure.html += aboutFiles(GetMsgHTML(3514), failure.files);
        throw;
    }
}

// The next file dialog begins there, but not where downloads are on their way.
void rememberFolder(KavettaM &w, const QFileInfo &file) {
    if (!file.absoluteFilePath().startsWith(tmpDir()) && file.isReadable() && !file.isDir())
        w.LastUsedImportDir = file.path() + (file.path().endsWith('/') ? "" : "/");
}

void Import::store(const QString &given) {
    const QString path = existingPath(given);
    const QFileInfo file(path);
    rememberFolder(w, file);
    if (isOwnTemporary(file.fileName())) return;
    try {
        if (file.isDir())
            throw Refused("This is a folder. The menu's \"Import folder\" takes it with all that is in it.");
        const int place = places.value(QFileInfo(given).suffix(), parent);
        const auto addFiles = Encrypt::filesFor(w, place);
        const FileToRead toRead(path, !w.FilesFromWatchDir.contains(path), name);
        const auto add = [&](Database &db) {
            addFiles(db, [&] {
                stored << StoredFile{::store(db, toRead, place, w.flgImportDirIsRunning), given, path};
            });
        };
        if (db.isChanging()) return add(db);  // with other small ones
        LongWork(w).run([&] {
            Database own(w.DBName);
            add(own);
        });
    } catch (const Refused &reason) {
        refused << given;
        reasons << "<b>" + file.fileName().toHtmlEscaped() + "</b><br>" + reason.html;
    }
}

void Import::tellRefused() const {
    if (refused.isEmpty()) return;
    Refused these(
        (refused.size() == 1 ? "This was not imported:" : "These were not imported:") + firstLines(reasons, "<br><br>"),
        Failure::Html);
    these.files = refused;
    throw these;
}

void showStored(KavettaM &w, const StoredFile &file) {
    const QString name = QFileInfo(file.path).fileName();
    showNew(w, file.object, iconOfFile(file.object.type == Entry::Package ? "._kvpackage" : name));
    if (const auto watched = w.FilesFromWatchDir.find(file.path); watched != w.FilesFromWatchDir.end())
        watched->waits = false;
    if (name.contains("_tmpkv_downloaded_", Qt::CaseInsensitive)) QFile::remove(file.path);
}

void tellAmongDropped(const Ui_Kavetta &gui, const StoredFile &file) {
    for (QListWidgetItem *row : gui.lstDroppedFiles->findItems(file.given, Qt::MatchExactly | Qt::MatchCaseSensitive))
        row->setText("IMPORTED: " + QFileInfo(file.path).fileName());
}

void merge(KavettaM &w, const QString &package) {
    const auto file = PackageMngr::PreparePackageForMerge(w, package);
    if (!file) return;
    const auto remove = qScopeGuard([&] { QFile::remove(*file); });
    if (PackageMngr::MergePackage(w, *file)) message(w, 3102);
}

}  // namespace

QVector<int> KavettaM::ImportFiles(const QStringList &vFileList, bool FromDroppedFiles, bool ShowProgressBar,
                                   int parent, const QString &name) {
    const bool merges = std::exchange(MergeDBs, false);
    if (vFileList.isEmpty() || !databaseIsOpen(*this)) return {};
    QProgressBar *progress = ShowProgressBar ? KVGui.pbarKavetta : nullptr;
    QVector<int> ids;
    QStringList packages;
    Import import(*this, vFileList, parent, name);
    {
        const BusyCursor busy;
        const auto hide = qScopeGuard([&] {
            if (progress) progress->hide();
        });
        if (progress) {
            progress->setRange(0, vFileList.size());
            progress->setValue(0);
            progress->show();
        }
        while (import.hasMore()) {
            for (const StoredFile &file : import.storeSome()) {
                showStored(*this, file);
                if (FromDroppedFiles) tellAmongDropped(KVGui, file);
                if (merges && file.object.type == Entry::Package) packages << file.path;
                ids << file.object.id;
            }
            if (progress) progress->setValue(ids.size());
        }
        if (!ids.isEmpty() && !isByItself()) KVGui.tvKavetta->goTo(KVTree::TreeViewNodeSearchByID(*this, ids.last()));
    }
    for (const QString &package : packages) merge(*this, package);  // asks for its password
    import.tellRefused();
    return ids;
}

void KavettaM::ImportFilesDialog(int parent) {
    if (!databaseIsOpen(*this)) return;
    const QStringList files =
        QFileDialog::getOpenFileNames(this, "Choose files", firstFolder(LastUsedImportDir), "All file types (*)");
    ImportFiles(files, false, true, parent);
}

void KavettaM::on_actionImportFiles_triggered(bool) {
    MergeDBs = true;
    const auto once = qScopeGuard([this] { MergeDBs = false; });  // also without an open database
    ImportFilesDialog(itsOwnPlace);
}

void KavettaM::on_btnImportDropped_clicked(bool) {
    if (!databaseIsOpen(*this)) return;  // they go on waiting
    const auto emptied = qScopeGuard([this] { KVGui.lstDroppedFiles->clear(); });
    ImportFiles(std::exchange(DroppedFiles, {}), true, true, itsOwnPlace);
}
