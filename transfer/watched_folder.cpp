#include "transfer/watched_folder.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QDirIterator>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QThread>
#include <filesystem>
#include <functional>
#ifdef Q_OS_LINUX
#include <fcntl.h>
#include <signal.h>
#endif

#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/others.h"
#include "core/paths.h"
#include "core/runs.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "transfer/import_files.h"
#include "tree/copy.h"
#include "tree/tree.h"

namespace {

// What programs write for themselves, and perhaps go on writing. In the program's own folder all comes in at the end
// that isn't surely theirs.
bool isPassedOver(const QString &name) {
    static const QRegularExpression working("^[.~#]|[~#]$|\\.(aff|asc|dat|dic|lock|lck|swp|tmp|temp)$",
                                            QRegularExpression::CaseInsensitiveOption);
    return isOwnTemporary(name) || name.contains("_tmpKV_Downloaded_") || name.contains(working);
}

// An open object that was saved under another name too, say as PDF. What an editor writes beside a file while it saves
// begins with that file's whole name.
bool isSavedCopy(const KavettaM &w, const QString &path) {
    const auto mark = [](const QString &path) { return markedObject(QFileInfo(path).fileName()); };
    bool known = false;
    for (auto it = w.FilesFromWatchDir.cbegin(); it != w.FilesFromWatchDir.cend(); ++it) {
        if (!it->DBID) continue;
        if (path.startsWith(it.key())) return false;
        known |= mark(it.key()) == mark(path);
    }
    return known;
}

bool hasChanged(WatchedFile &file, const QString &path) {
    const QFileInfo now(path);
    if (file.size == now.size() && file.modified == now.lastModified()) return false;
    file = {.size = now.size(), .modified = now.lastModified(), .DBID = file.DBID};
    file.since.start();
    return true;
}

WatchedFile look(KavettaM &w, const QString &path) {
    WatchedFile &file = w.FilesFromWatchDir[path];
    hasChanged(file, path);
    return file;
}

// Another program may be in the middle of saving. Cameras and other computers also give times to come.
void waitUntilWritten(KavettaM &w, const QString &path) {
    LongWork(w).run([&] {
        for (int i = 0; i < 50; ++i) {
            if (qAbs(QFileInfo(path).lastModified().msecsTo(QDateTime::currentDateTime())) > 300) return;
            QThread::msleep(100);
        }
    });
}

// Whether another program has the file open to write to it. A slow copy may pause longer than from one look to the
// next.
bool isBeingWritten(const QString &path) {
#ifdef Q_OS_LINUX
    QFile file(path);
    if (!openFile(file)) return false;
    // The system grants a lease for reading only while nobody writes. Someone who comes right now costs a signal.
    fcntl(file.handle(), F_SETSIG, SIGURG);
    if (fcntl(file.handle(), F_SETLEASE, F_RDLCK) != 0) return errno == EAGAIN;
    fcntl(file.handle(), F_SETLEASE, F_UNLCK);
#else
    Q_UNUSED(path)
#endif
    return false;
}

// Kavetta's own databases and backups, whatever they are called, and those of other programs, with what SQLite writes
// beside them. They are in use where they lie.
bool isDatabase(const QString &path) {
    for (const QString ending : {"-journal", "-wal", "-shm"})
        if (path.endsWith(ending) && isDatabase(path.chopped(ending.size()))) return true;
    QFile file(path);
    return openFile(file) && file.read(15) == "SQLite format 3";
}

struct StoredFile {
    const Kind *kind = nullptr;
    QByteArray data;
};
StoredFile storedFile(Database &db, int DBID) {
    for (const Kind &kind : allKinds())
        if (const QVariant data = kind.data.isEmpty() ? QVariant() : valueOf(db, kind, DBID, kind.data); data.isValid())
            return {&kind, data.toByteArray()};
    return {};
}

// Whether the file holds something else than its object. What is encrypted by now is not uncovered again.
bool isEdited(const KavettaM &w, int DBID, const QString &path) {
    Database db(w.DBName);
    const auto [kind, stored] = storedFile(db, DBID);
    return !kind || (!Encrypt::isEncrypted(stored) && stored != readWholeFile(path));
}

// They tell which objects stay as they are when another program has changed their file: see Stays.
using Test = bool (*)(KavettaM &, int);
QVector<Test> &staying() {
    static QVector<Test> tests;
    return tests;
}

// From now on the file is that of the copy.
int goOnInCopy(KavettaM &w, const QString &path, int DBID) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item || std::none_of(staying().begin(), staying().end(), [&](Test test) { return test(w, DBID); }))
        return DBID;
    const QString name = item->text(0);
    QVector<Copy> copies;
    LongWork(w).run([&, type = itemType(item)] {
        Database db(w.DBName);
        copies = copyObject(db, DBID, type, name, Root::New);
    });
    showCopies(w, copies);
    w.statusBar()->showMessage(GetMsgText(3520).replace("%1", name));
    return w.FilesFromWatchDir[path].DBID = copies.first().id;
}

// An object that was encrypted since it was opened stays encrypted.
void storeEdit(KavettaM &w, const QString &path) {
    const int DBID = w.FilesFromWatchDir[path].DBID;
    const QByteArray bytes = readWholeFile(path);
    Database db(w.DBName);
    const auto [kind, before] = storedFile(db, DBID);
    if (!kind)
        throw Refused(
            "It was deleted here while another program had it open. Save it there under a new name to keep it.");
    if (before == bytes) return;
    const bool isSecret = Encrypt::isEncrypted(before);
    const int stored = goOnInCopy(w, path, DBID);
    db.update(kind->table, {kind->key, stored},
              {{kind->size, bytes.size()},
               {kind->data, isSecret ? Encrypt::EncryptData(bytes, Encrypt::passwordOf(w, before)) : bytes}});
    showPicturesAnew(w, {stored});
}

// What the import has stored no longer waits, so it can go. A slow copy may have been stored half.
void removeStoredFiles(KavettaM &w, const QStringList &paths) {
    for (const QString &path : paths)
        if (WatchedFile &file = w.FilesFromWatchDir[path];
            !file.waits && !hasChanged(file, path) && !isBeingWritten(path))
            QFile::remove(path);
}

void importFiles(KavettaM &w, const QStringList &paths) {
    const auto removeStored = qScopeGuard([&] { removeStoredFiles(w, paths); });
    w.ImportFiles(paths, false, true, Root::New);
}

// By name only: Qt's own list asks the disk about each, which takes seconds for 100,000.
QStringList namesIn(const QString &folder) {
    QStringList names;
    std::error_code error;
    std::filesystem::directory_iterator entry(QFile::encodeName(folder).toStdString(), error);
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error))
        names << QFile::decodeName(entry->path().filename().c_str());
    names.sort();
    return names;
}

// It gets a name without the mark of an object, so that it is imported. Gives its new path.
QString setAside(const QString &path) {
    const QFileInfo file(path);
    const QString target = freePath(file.path() + '/', file.fileName().section('_', 3));
    return QFile::rename(path, target) ? target : path;
}

// One look at the folders. The last one does not wait for another.
class Look {
public:
    Look(KavettaM &w, bool last) : w(w), last(last) {}
    void storeEdits();
    bool importNew();      // false when more is ready: that can wait for the next look, and the user can't
    QStringList problems;  // what can't be stored, each thing once

private:
    bool importFrom(const QString &folder, const QDeadlineTimer &time);
    void importFolder(const QString &path);
    bool isNew(const QString &folder, const QString &name);
    bool isReady(const QString &path);
    void store(const QStringList &paths, const std::function<void()> &action);

    KavettaM &w;
    const bool last;
};

bool Look::isReady(const QString &path) {
    const WatchedFile file = look(w, path);
    if (!file.waits) return false;
    if (!last) return !file.refused && file.since.hasExpired(w.WatchDirTimer.interval() * 3 / 4);
    waitUntilWritten(w, path);
    look(w, path);
    return true;
}

void Look::store(const QStringList &paths, const std::function<void()> &action) {
    if (!last && !Database::isFree(w.DBName)) return;  // the next look tries again, and nobody waits
    try {
        action();
    } catch (const Refused &reason) {
        bool isNews = false;
        for (const QString &path : paths) {
            WatchedFile &file = w.FilesFromWatchDir[path];
            if (!file.waits || (!last && hasChanged(file, path))) continue;  // written to while it was read
            file.refused = isNews = true;
        }
        if (isNews) problems << reason.html;
    } catch (const Failure &failure) {  // the next look tries again
        bool isNews = last;
        const bool inUse = dynamic_cast<const Database::Locked *>(&failure);  // by another program, for a moment
        for (const QString &path : paths)
            if (!inUse && !std::exchange(w.FilesFromWatchDir[path].failed, true)) isNews = true;
        if (isNews) problems << failure.html;
    }
}

void Look::storeEdits() {
    QStringList exported;
    for (auto file = w.FilesFromWatchDir.cbegin(); file != w.FilesFromWatchDir.cend(); ++file)
        if (file->DBID) exported << file.key();
    for (const QString &path : qAsConst(exported)) {
        if (!QFileInfo::exists(path) || !isReady(path)) continue;
        store({path}, [&] {
            try {
                storeEdit(w, path);
                w.FilesFromWatchDir[path].waits = false;
            } catch (const Refused &reason) {
                throw Refused("<b>" + QFileInfo(path).fileName().section('_', 3).toHtmlEscaped() +
                                  "</b><br>What you changed in another program is not in the database yet. " +
                                  reason.html,
                              Failure::Html);
            }
        });
    }
}

bool Look::isNew(const QString &folder, const QString &name) {
    const QString path = folder + name;
    const auto known = w.FilesFromWatchDir.constFind(path);
    if (known == w.FilesFromWatchDir.constEnd() &&
        (last ? isMadeHere(name) && !name.contains("_tmpKV_") : isPassedOver(name)))
        return false;
    if (known != w.FilesFromWatchDir.constEnd() && known->DBID) return false;
    if (name.contains("_tmpKV_") && !isSavedCopy(w, path)) return false;
    // A link may lead to a pipe, and whoever opens that waits for ever, or to a file that is nobody else's business.
    return QFileInfo(path).isFile() && !QFileInfo(path).isSymLink();
}

// Databases in a folder of the user's, also packed: "notes.db.zip"
bool isToStay(const QString &path) {
    static const QRegularExpression packed("\\.db[^a-z0-9/][^/]*$", QRegularExpression::CaseInsensitiveOption);
    return !path.startsWith(tmpDir()) && (isDatabase(path) || path.contains(packed));
}

QStringList filesIn(const QString &folder) {
    QStringList files;
    QDirIterator all(folder, QDir::Files | QDir::Hidden | QDir::NoSymLinks, QDirIterator::Subdirectories);
    while (all.hasNext()) files << all.next();
    return files;
}

void Look::importFolder(const QString &path) {
    const QStringList files = filesIn(path);
    const auto isTooLarge = [](const QString &file) { return QFileInfo(file).size() > largestFile; };
    if (std::all_of(files.begin(), files.end(), isTooLarge)) return;  // left by an earlier try
    for (const QString &file : qAsConst(files)) {
        waitUntilWritten(w, file);
        look(w, file);
    }
    const auto removeStored = qScopeGuard([&] { removeStoredFiles(w, files); });
    store({}, [&] { importWholeFolder(w, path, Root::New); });
}

bool Look::importNew() {
    const QDeadlineTimer time(last ? -1 : 200);
    bool isAll = importFrom(tmpDir(), time);
    if (last)
        for (const QString &name : filesOfOthers(tmpDir()))
            if (QFileInfo(tmpDir() + name).isDir()) importFolder(tmpDir() + name);
    // At the end, a folder of the user's keeps its new files until the next start.
    if (!last && w.WatchDir != tmpDir() && isLedByOthers(w.WatchDir)) {
        problems << "<b>" + w.WatchDir.toHtmlEscaped() + "</b><br>" + GetMsgHTML(4760);
        w.WatchDir = tmpDir();
    }
    if (!last && w.WatchDir != tmpDir()) isAll &= importFrom(w.WatchDir, time);
    for (auto file = w.FilesFromWatchDir.begin(); file != w.FilesFromWatchDir.end();)
        file = !file->DBID && !QFileInfo::exists(file.key()) ? w.FilesFromWatchDir.erase(file) : std::next(file);
    return isAll;
}

bool Look::importFrom(const QString &folder, const QDeadlineTimer &time) {
    const QStringList names = namesIn(folder);
    QStringList ready;
    qint64 size = 0;
    int waiting = 0;
    bool isAll = true;
    for (auto name = names.begin(); name != names.end() && isAll; ++name) {
        if (!isNew(folder, *name)) continue;
        QString path = folder + *name;
        if ((!last && isBeingWritten(path)) || !isReady(path)) {
            if (const WatchedFile &file = w.FilesFromWatchDir[path]; file.waits && !file.refused) ++waiting;
        } else if (isToStay(path)) {
            w.FilesFromWatchDir[path].waits = false;
        } else {
            if (markedObject(*name)) {
                path = setAside(path);
                hasChanged(w.FilesFromWatchDir[path], path);
            }
            ready << path;
            size += QFileInfo(path).size();
        }
        isAll = last || (size < 100'000'000 && ready.size() + waiting < 1000 && !time.hasExpired());
    }
    for (int next = 0; next < ready.size() && (next == 0 || !time.hasExpired());) {
        // One that the disk has no room for keeps no others out.
        const QStringList some = ready.mid(next, w.FilesFromWatchDir[ready[next]].failed ? 1 : 50);
        store(some, [&] { importFiles(w, some); });
        next += some.size();
        isAll &= next >= ready.size() || !time.hasExpired();
    }
    return isAll || ready.isEmpty() || QFileInfo::exists(ready.first());
}

}  // namespace

int refusalToWatch(const QString &folder, const QString &DBName) {
    const QFileInfo database(DBName);
    for (const QString &needed :
         {GetKavettaPath(), QDir::homePath(), database.path(), QFileInfo(database.canonicalFilePath()).path()})
        if (isSame(folder, needed)) return 3450;
    if (isLedByOthers(folder)) return 4760;
    const QString pictures = QDir("images").canonicalPath() + '/';  // the program's, in folders of their own
    if ((QDir(folder).canonicalPath() + '/').startsWith(pictures)) return 3450;
    return QFileInfo(folder).isWritable() ? 0 : 3451;
}

// Renamed meanwhile, it is known by its number. Copies have the same one, so the file where it was before comes first.
static bool hadOpen(const Run &run, const QString &DBName) {
    const auto numberOf = [](const QString &file) {
        try {
            Database db(file, Database::ReadOnly);
            return ownNumber(db);
        } catch (const Failure &) {  // there is none any more
            return 0;
        }
    };
    return isSame(run.database, DBName) || (numberOf(DBName) == run.DBID && numberOf(run.database) != run.DBID);
}

void recoverEdits(KavettaM &w) {
    const QVector<Run> runs = otherRuns();
    for (const Run &run : runs) {
        const auto isInUse = [&](const Run &other) { return other.lives && other.database.startsWith(run.folder); };
        if (run.lives || std::any_of(runs.begin(), runs.end(), isInUse)) continue;
        const bool isOurs = hadOpen(run, w.DBName);
        const auto takeOver = [&](const QString &file, const QString &name) {
            const QString path = freePath(tmpDir(), name);
            if (!QDir().rename(file, path))
                throw Failure(QString("What you saved in another program is still in %1.").arg(file));
            if (QFileInfo(path).isFile()) importWhenWritten(w, path);
        };
        const QStringList put = filesOfOthers(run.folder);
        if (isOurs)
            for (const QString &name : put) takeOver(run.folder + name, QFileInfo(name).fileName());
        bool isNeeded = !isOurs && !put.isEmpty();
        QDirIterator files(run.folder, {"_tmpKV_*"}, QDir::Files, QDirIterator::Subdirectories);
        while (files.hasNext()) {
            const QString file = files.next(), name = files.fileName();
            const int DBID = markedObject(name);
            // What was encrypted lies here in the clear, and no edit of it is to be kept.
            const bool isWork = DBID || name.startsWith(recordingMark);
            if (!isWork || (isOurs && DBID && !isEdited(w, DBID, file)))
                QFile::remove(file);
            else if (isOurs)
                takeOver(file, name.section('_', 3));
            else
                isNeeded = true;
        }
        if (!isNeeded) removeFolderOfRun(run.folder);
    }
    removeUnfinished(QFileInfo(w.DBName).path());
    // Earlier versions wrote into a folder of the user's, too.
    QDir folder(w.WatchDir);
    for (const QString &name : folder.entryList({"_tmpKV_Encrypt*", "_tmpKV_Down*"}, QDir::Files)) folder.remove(name);
}

void KavettaM::CheckWatchDir() {
    // An import moves what stands in the tree: never under a question about an item, a menu or a drag.
    const bool inTheMiddle = QApplication::activeModalWidget() || QApplication::activePopupWidget() ||
                             QApplication::mouseButtons() != Qt::NoButton;
    if (!DBOpenWentFine || WatchDir.isEmpty() || inTheMiddle) return;
    Look look(*this, false);
    look.storeEdits();
    if (!look.importNew())
        QTimer::singleShot(100, this, [this] {
            if (WatchDirTimer.isActive()) byItself(*this, [this] { CheckWatchDir(); });
        });
    if (!look.problems.isEmpty()) messageHtml(*this, look.problems.join("<br><br>"));
}

bool storeLastFiles(KavettaM &w) {
    if (w.WatchDir.isEmpty()) return true;
    Look look(w, true);
    look.storeEdits();
    if (!look.problems.isEmpty()) look.problems << GetMsgHTML(9104);
    look.importNew();
    QStringList staying;  // the next start tries again
    for (const QString &name : filesOfOthers(tmpDir()))
        staying += QFileInfo(tmpDir() + name).isDir() ? filesIn(tmpDir() + name) : QStringList(tmpDir() + name);
    const QString names = aboutFiles(GetMsgHTML(3514), staying);
    if (!names.isEmpty() && !look.problems.join("").contains(names)) look.problems << names;
    return look.problems.isEmpty() || endAllTheSame(w, look.problems.join("<br><br>"));
}

// What other programs have open, and with what they were started: many read a file and close it.
static QByteArray heldByOthers() {
    QByteArray files;
#ifdef Q_OS_LINUX
    const QString own = QString::number(QCoreApplication::applicationPid());
    for (const QString &process : QDir("/proc").entryList({"[0-9]*"}, QDir::Dirs)) {
        if (process == own) continue;
        QFile command("/proc/" + process + "/cmdline");
        if (command.open(QFile::ReadOnly)) files += QByteArray::fromPercentEncoding(command.readAll());
        for (const QFileInfo &open : QDir("/proc/" + process + "/fd").entryInfoList(QDir::Files | QDir::System))
            files += QFile::encodeName(open.symLinkTarget()) + '\0';
    }
#endif
    return files;
}

QStringList openElsewhere() {
    // Nobody writes into a film that plays.
    static const QRegularExpression mark("^_tmpKV_(?!NowPlaying)([A-Z][A-Za-z]+_)?[0-9]+_");
    QStringList names, written = QDir(tmpDir()).entryList({"_tmpKV_*"}, QDir::Files).filter(mark);
    if (written.isEmpty()) return {};
    const QByteArray open = heldByOthers();
    for (const QString &name : qAsConst(written))
        if (open.contains(QFile::encodeName(name))) names << QString(name).remove(mark);
    names.removeDuplicates();
    return names;
}

Stays::Stays(Test test) { staying() << test; }

QString pathForOthers(const KavettaM &w, int DBID, const QString &fileName) {
    const auto &files = w.FilesFromWatchDir;
    const QString path = tmpDir() + fileName;
    for (auto it = files.cbegin(); it != files.cend(); ++it)
        if (it->DBID == DBID && QFileInfo(it.key()).suffix() == QFileInfo(path).suffix()) return it.key();
    return files.value(path).DBID ? freePath(tmpDir(), fileName) : path;
}

void watchExport(KavettaM &w, const QString &path, int DBID) {
    for (WatchedFile &other : w.FilesFromWatchDir)
        if (other.DBID == DBID) other.DBID = 0;  // of another type: what is saved there becomes an object of its own
    const QFileInfo now(path);
    w.FilesFromWatchDir[path] = {.size = now.size(), .modified = now.lastModified(), .DBID = DBID, .waits = false};
}

void importWhenWritten(KavettaM &w, const QString &path) { w.FilesFromWatchDir[path] = {}; }

void storeArrived(KavettaM &w, const QString &path, const QString &name, const std::function<void()> &store) {
    try {
        store();
    } catch (const Failure &failure) {
        if (!QFile::exists(path)) throw;  // it was stored, and what came after that has failed
        const QString ending = QFileInfo(path).suffix(),
                      there = freePath(tmpDir(), fileName(name, ending.isEmpty() ? ending : '.' + ending));
        const bool isAside = QFile::rename(path, there);
        if (isAside) importWhenWritten(w, there);
        throw Failure(GetMsgHTML(3511)
                              .replace("_Title_", name.toHtmlEscaped())
                              .replace("_File_", (isAside ? there : path).toHtmlEscaped()) +
                          "<br><br>" + failure.html,
                      Failure::Html);
    }
    QFile::remove(path);
}

// At once
static void storeEditsOf(KavettaM &w, const QSet<int> &objects) {
    for (const QString &path : w.FilesFromWatchDir.keys()) {
        if (!objects.contains(w.FilesFromWatchDir[path].DBID) || !QFileInfo::exists(path) || !look(w, path).waits)
            continue;
        waitUntilWritten(w, path);
        look(w, path);
        storeEdit(w, path);
        w.FilesFromWatchDir[path].waits = false;
    }
}
static const HoldsNewer openFiles(storeEditsOf);

int markedObject(const QString &fileName) {
    return fileName.startsWith("_tmpKV_") ? fileName.section('_', 2, 2).toInt() : 0;
}
