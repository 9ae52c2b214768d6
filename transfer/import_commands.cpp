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

bool isBeingWritten(Database &db, int mail) {
    const QString status = valueOf(db, kindOf(Entry::Email), mail, "moMStatus").toString();
    return status != "R" && status != "S";
}

// What a folder's import brings in, or what is filed under a mail that came or went, stays with the roots; all else
// belongs to the item that it was imported into. A letter takes a film along only as a file like any other.
Object store(Database &db, const FileToRead &file, int parent, bool isOwned, bool isLetter) {
    // By the type: a list of stations is called audio too, but is a file like any other.
    const int type = GetFormatType(GetFileExtension(QFileInfo(file.path).fileName()).remove('.')).EntryType;
    if (isMovie(type) && !isLetter) return ImportVideoTrack(db, file, parent);
    return isTrack(type) ? ImportAudioTrack(db, file, parent, isOwned ? parent : int(Root::Tracks))
                         : ImportImageFile(db, file, parent, isOwned ? parent : int(Root::Images));
}

constexpr int itsOwnPlace = 0;  // as a parent: each file goes where new things of its kind do

struct StoredFile {
    Object object;
    QString given, path;
};

// Read so fast that other programs can wait for the database meanwhile
bool isSmall(const QString &path) { return QFileInfo(existingPath(path)).size() < 4 << 20; }

QString summary(const QStringList &reasons) {
    return (reasons.size() == 1 ? "This was not imported:" : "These were not imported:") +
           firstLines(reasons, "<br><br>");
}

}  // namespace

QVector<int> KavettaM::ImportFiles(const QStringList &vFileList, bool FromDroppedFiles, bool ShowProgressBar,
                                   int parent) {
    const auto mergeOnce = qScopeGuard([this] { MergeDBs = false; });
    if (vFileList.isEmpty() || !databaseIsOpen(*this)) return {};

    QString lastFolder = LastUsedImportDir;
    const auto finish = qScopeGuard([&] {
        LastUsedImportDir = lastFolder;
        if (ShowProgressBar) KVGui.pbarKavetta->hide();
    });
    if (ShowProgressBar) {
        KVGui.pbarKavetta->setRange(0, vFileList.size());
        KVGui.pbarKavetta->setValue(0);
        KVGui.pbarKavetta->show();
    }

    std::optional<BusyCursor> busy(std::in_place);
    QHash<QString, int> places;  // by ending, and now: while much is stored, nobody else can read the database
    if (parent == itsOwnPlace)
        for (const QString &file : vFileList)
            if (const QString ending = QFileInfo(file).suffix(); !places.contains(ending))
                places[ending] = placeForFile(*this, QFileInfo(file).fileName());
    Database db(DBName);
    QStringList refused, reasons, packages;
    QVector<StoredFile> together;
    const auto storeFile = [&](const QString &given) {
        const QString path = existingPath(given);
        const QFileInfo file(path);
        const QString name = file.fileName();
        const bool isUsers = !file.absoluteFilePath().startsWith(tmpDir());  // not a download on its way
        if (isUsers && file.isReadable() && !file.isDir())
            lastFolder = file.path() + (file.path().endsWith('/') ? "" : "/");
        if (isOwnTemporary(name)) return;
        try {
            if (file.isDir())
                throw Refused("This is a folder. The menu's \"Import folder\" takes it with all that is in it.");
            const int place = places.value(QFileInfo(given).suffix(), parent);
            const QTreeWidgetItem *into = KVGui.tvKavetta->find(place);
            const bool isMail = into && itemType(into) == Entry::Email, isLetter = isMail && isBeingWritten(db, place);
            const auto addFiles = Encrypt::filesFor(*this, place);
            const FileToRead toRead(path, !FilesFromWatchDir.contains(path));
            const auto add = [&](Database &db) {
                addFiles(db, [&] {
                    together << StoredFile{
                        store(db, toRead, place, !flgImportDirIsRunning && isMail == isLetter, isLetter), given, path};
                });
            };
            if (db.isChanging()) return add(db);  // with other small ones
            LongWork(*this).run([&] {
                Database own(DBName);
                add(own);
            });
        } catch (const Refused &reason) {
            refused << given;
            reasons << "<b>" + name.toHtmlEscaped() + "</b><br>" + reason.html;
        }
    };

    QVector<int> ids;
    ObjectTree *tree = KVGui.tvKavetta;
    for (int next = 0; next < vFileList.size();) {
        const int first = next;
        const QStringList refusedBefore = refused;
        try {
            Saves->waitUntilFree();
            together.clear();
            // Every commit waits for the disk, so small files share one.
            if (isSmall(vFileList[next]))
                db.transaction([&] {
                    const QDeadlineTimer time(200);
                    do storeFile(vFileList[next++]);
                    while (next < vFileList.size() && isSmall(vFileList[next]) && !time.hasExpired());
                });
            else
                storeFile(vFileList[next++]);
        } catch (Failure &failure) {  // the disk is full, say: whoever deletes the files now must know
            failure.files = refusedBefore + vFileList.mid(first);
            if (vFileList.size() > 1 && !flgImportDirIsRunning)
                failure.html += aboutFiles(GetMsgHTML(3514), failure.files);
            throw;
        }

        for (const auto &[object, given, path] : qAsConst(together)) {
            const QString name = QFileInfo(path).fileName();
            showNew(*this, object, iconOfFile(object.type == Entry::Package ? "._kvpackage" : name));
            ids << object.id;
            if (MergeDBs && object.type == Entry::Package) packages << path;
            if (const auto watched = FilesFromWatchDir.find(path); watched != FilesFromWatchDir.end())
                watched->waits = false;
            if (name.contains("_tmpkv_downloaded_", Qt::CaseInsensitive)) QFile::remove(path);
            if (FromDroppedFiles)
                for (QListWidgetItem *row :
                     KVGui.lstDroppedFiles->findItems(given, Qt::MatchExactly | Qt::MatchCaseSensitive))
                    row->setText("IMPORTED: " + name);
        }
        if (ShowProgressBar) KVGui.pbarKavetta->setValue(ids.size());
    }
    if (!ids.isEmpty()) tree->goTo(KVTree::TreeViewNodeSearchByID(*this, ids.last()));
    if (ShowProgressBar) KVGui.pbarKavetta->hide();
    busy.reset();  // the user is asked for their passwords
    for (const QString &package : packages) {
        const auto file = PackageMngr::PreparePackageForMerge(*this, package);
        if (!file) continue;
        const auto remove = qScopeGuard([&] { QFile::remove(*file); });
        if (PackageMngr::MergePackage(*this, *file)) message(*this, 3102);
    }
    if (!refused.isEmpty()) {
        Refused these(summary(reasons), Failure::Html);
        these.files = refused;
        throw these;
    }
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
