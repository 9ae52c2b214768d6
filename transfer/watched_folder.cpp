#include "transfer/watched_folder.h"

#include <QApplication>
#include <QDir>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QThread>
#include <functional>
#ifdef Q_OS_UNIX
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>
#endif

#include "core/kinds.h"
#include "core/paths.h"
#include "encryption/encryption.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "transfer/import_files.h"
#include "tree/tree.h"

namespace {

// Parts of the names that editors give to files beside an open one. Whoever has downloaded a file imports it, too.
const char *const passedOver = "~ $ .aff .asc .dat .dic lock .lck .swp .tmp .temp # ; , _tmpkv_downloaded_";

bool isPassedOver(const QString &name) {
    if (name.startsWith('.') || isOwnTemporary(name)) return true;
    static const QStringList parts = QString(passedOver).split(' ');
    for (const QString &part : parts)
        if (name.contains(part, Qt::CaseInsensitive)) return true;
    return false;
}

// The names above are tested anywhere, so "Blockplan.odt" is passed over too. When the folder itself goes at the end,
// only what surely is nobody's work goes with it.
bool isLeftover(const QString &name) {
    static const QRegularExpression leftover("^[.~#]|[~#]$|\\.(aff|asc|dat|dic|lock|lck|swp|tmp|temp)$",
                                             QRegularExpression::CaseInsensitiveOption);
    return name.contains(leftover);
}

// An open object that was saved under another name too, say as PDF. What an editor writes beside a file while it saves
// begins with that file's whole name.
bool isSavedCopy(const KavettaM &w, const QString &name) {
    bool known = false;
    for (auto it = w.FilesFromWatchDir.cbegin(); it != w.FilesFromWatchDir.cend(); ++it) {
        if (!it->DBID) continue;
        if ((w.WatchDir + name).startsWith(it.key())) return false;
        known |= it->DBID == markedObject(name);
    }
    return known;
}

bool hasChanged(WatchedFile &file, const QString &path) {
    const QFileInfo now(path);
    if (file.size == now.size() && file.modified == now.lastModified()) return false;
    file = {now.size(), now.lastModified(), file.DBID};
    return true;
}

// Another program may be in the middle of saving.
void waitUntilWritten(const QString &path) {
    for (int i = 0; i < 50; ++i) {
        if (QFileInfo(path).lastModified().msecsTo(QDateTime::currentDateTime()) > 300) return;
        QThread::msleep(100);
    }
}

// Whether another program has the file open to write to it. A slow copy may pause longer than from one look to the
// next.
bool isBeingWritten(const QString &path) {
#ifdef Q_OS_LINUX
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) return false;
    // The system grants a lease for reading only while nobody writes. Someone who comes right now costs a signal.
    fcntl(file.handle(), F_SETSIG, SIGURG);
    if (fcntl(file.handle(), F_SETLEASE, F_RDLCK) != 0) return errno == EAGAIN;
    fcntl(file.handle(), F_SETLEASE, F_UNLCK);
#else
    Q_UNUSED(path)
#endif
    return false;
}

// Whether the file holds something else than its object. What is encrypted by now is not uncovered again.
bool isEdited(const KavettaM &w, int DBID, const QString &path) {
    Database db(w.DBName);
    for (const Kind &kind : allKinds()) {
        if (kind.data.isEmpty()) continue;
        const QVariant stored = db.value(
            QString("select %1 from %2 where %3=:DBID").arg(kind.data, kind.table, kind.key), {{"DBID", DBID}});
        if (!stored.isValid()) continue;
        return !Encrypt::isEncrypted(stored.toByteArray()) && stored.toByteArray() != readWholeFile(path);
    }
    return true;
}

// An object that was encrypted since it was opened stays encrypted.
void storeEdit(KavettaM &w, const QString &path, int DBID) {
    const QByteArray bytes = readWholeFile(path);
    Database db(w.DBName);
    for (const Kind &kind : allKinds()) {
        if (kind.data.isEmpty()) continue;
        const QVariant before = db.value(
            QString("select %1 from %2 where %3=:DBID").arg(kind.data, kind.table, kind.key), {{"DBID", DBID}});
        if (!before.isValid()) continue;
        QVariant data = bytes;
        if (Encrypt::isEncrypted(before.toByteArray()))
            data = QString::fromLatin1(Encrypt::EncryptData(w, bytes, Encrypt::passwordOf(w, before.toByteArray())));
        db.run(QString("update %1 set %2=:data where %3=:DBID").arg(kind.table, kind.data, kind.key),
               {{"data", data}, {"DBID", DBID}});
        return;
    }
    throw Refused("It was deleted here while another program had it open. Save it there under a new name to keep it.");
}

// What the import has stored no longer waits, so it can go.
void importFiles(KavettaM &w, const QStringList &paths) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    const QTreeWidgetItem *current = tree.currentItem();
    const int before = current ? itemId(current) : -1;
    tree.setCurrentItem(KVTree::TreeViewNodeSearchByID(w, Root::New));
    const auto removeStored = qScopeGuard([&] {
        for (const QString &path : paths)
            if (WatchedFile &file = w.FilesFromWatchDir[path]; !file.waits && !hasChanged(file, path))
                QFile::remove(path);
    });
    try {
        w.ImportFiles(paths, false, true);
    } catch (...) {
        tree.setCurrentItem(KVTree::TreeViewNodeSearchByID(w, before));
        throw;
    }
}

// One look at the folder. The last one does not wait for another. Gives what can't be stored, each thing once.
QStringList look(KavettaM &w, bool last) {
    QStringList problems;
    const auto isReady = [&](const QString &path) {
        WatchedFile &file = w.FilesFromWatchDir[path];
        const bool changed = hasChanged(file, path);
        if (!file.waits || (!last && (changed || file.refused))) return false;
        if (last) {
            waitUntilWritten(path);
            hasChanged(file, path);
        }
        return true;
    };
    const auto store = [&](const QStringList &paths, const std::function<void()> &action) {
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
            const bool inUse = failure.html.contains("locked");  // by another program, for a moment
            for (const QString &path : paths)
                if (!inUse && !std::exchange(w.FilesFromWatchDir[path].failed, true)) isNews = true;
            if (isNews) problems << failure.html;
        }
    };

    for (const QString &path : w.FilesFromWatchDir.keys()) {
        const int DBID = w.FilesFromWatchDir[path].DBID;
        if (!DBID || !QFileInfo::exists(path) || !isReady(path)) continue;
        store({path}, [&] {
            try {
                storeEdit(w, path, DBID);
                w.FilesFromWatchDir[path].waits = false;
            } catch (const Refused &reason) {
                throw Refused("<b>" + QFileInfo(path).fileName().section('_', 3).toHtmlEscaped() +
                                  "</b><br>What you changed in another program is not in the database yet. " +
                                  reason.html,
                              Failure::Html);
            }
        });
    }

    // A folder of the user's keeps its new files until the next start.
    if (last && !w.WatchDir.startsWith(tmpDir())) return problems;
    QStringList ready;
    qint64 size = 0;
    for (const QString &name : QDir(w.WatchDir).entryList(QDir::Files)) {
        QString path = w.WatchDir + name;
        const bool known = w.FilesFromWatchDir.contains(path);
        if (w.FilesFromWatchDir.value(path).DBID || !QFileInfo::exists(path)) continue;
        if (!known && (last ? isLeftover(name) : isPassedOver(name))) continue;
        if (name.contains("_tmpKV_") && !isSavedCopy(w, name)) continue;
        if ((!last && isBeingWritten(path)) || !isReady(path)) continue;
        if (markedObject(name)) {
            path = setAside(path);
            hasChanged(w.FilesFromWatchDir[path], path);
        }
        ready << path;
        size += QFileInfo(path).size();
        if (!last && size > 100'000'000) break;  // the rest can wait for the next look, the user can't
    }
    if (!ready.isEmpty()) store(ready, [&] { importFiles(w, ready); });
    for (const QString &path : w.FilesFromWatchDir.keys())
        if (!w.FilesFromWatchDir[path].DBID && !QFileInfo::exists(path)) w.FilesFromWatchDir.remove(path);
    return problems;
}

}  // namespace

void recoverEdits(KavettaM &w) {
#ifdef Q_OS_UNIX
    const QString owner = "/.owner";  // the process and the database that it has open
    for (const QFileInfo &folder : QDir(QDir::tempPath()).entryInfoList({"_kvtmp*"}, QDir::Dirs | QDir::NoSymLinks)) {
        QFile mark(folder.filePath() + owner);
        if (folder.ownerId() != geteuid() || !mark.open(QFile::ReadOnly)) continue;
        const int process = mark.readLine().toInt();
        if (kill(process, 0) == 0) continue;
        // What was encrypted lies here in the clear, and no edit of it is to be kept.
        for (const QFileInfo &file : QDir(folder.filePath()).entryInfoList({"_tmpKV_Encrypt*"}, QDir::Files))
            QFile::remove(file.filePath());
        if (QString::fromUtf8(mark.readAll()) != w.DBName) continue;
        for (const QFileInfo &file : QDir(folder.filePath()).entryInfoList(QDir::Files)) {
            const int DBID = markedObject(file.fileName());
            const bool isOurs = file.fileName().startsWith("_tmpKV_");
            if (isLeftover(file.fileName())) continue;
            if (isOurs && !DBID && !file.fileName().startsWith(recordingMark)) continue;
            if (DBID && !isEdited(w, DBID, file.filePath())) continue;
            const QString path = w.WatchDir + file.fileName();
            if (!QFile::rename(file.filePath(), path))
                throw Failure(QString("What you saved in another program is still in %1.").arg(file.filePath()));
            importWhenWritten(w, isOurs ? setAside(path) : path);
        }
        QDir(folder.filePath()).removeRecursively();
    }
    writeFile(tmpDir() + owner, QString("%1\n%2").arg(getpid()).arg(w.DBName).toUtf8(), Existing::Replace);
#endif
}

void KavettaM::CheckWatchDir() {
    // An import selects its item in the tree: never under a question about another one, a menu or a drag.
    const bool inTheMiddle = QApplication::activeModalWidget() || QApplication::activePopupWidget() ||
                             QApplication::mouseButtons() != Qt::NoButton;
    if (!DBOpenWentFine || WatchDir.isEmpty() || inTheMiddle) return;
    if (const QStringList problems = look(*this, false); !problems.isEmpty())
        messageHtml(*this, problems.join("<br><br>"));
}

bool storeLastFiles(KavettaM &w) {
    if (w.WatchDir.isEmpty()) return true;
    const QStringList problems = look(w, true);
    return problems.isEmpty() || endAllTheSame(w, problems.join("<br><br>"));
}

void watchExport(KavettaM &w, const QString &path, int DBID) {
    const QFileInfo now(path);
    w.FilesFromWatchDir[path] = {now.size(), now.lastModified(), DBID, false};
}

void importWhenWritten(KavettaM &w, const QString &path) { w.FilesFromWatchDir[path] = {}; }

QString storeLater(KavettaM &w, const QString &path) {
    const QString there = w.WatchDir + QFileInfo(path).fileName();
    if (there != path && !QFile::rename(path, there)) return path;
    const QString file = setAside(there);
    importWhenWritten(w, file);
    return file;
}

void storeEditsOf(KavettaM &w, int DBID) {
    for (auto it = w.FilesFromWatchDir.begin(); it != w.FilesFromWatchDir.end(); ++it) {
        if (it->DBID != DBID || !QFileInfo::exists(it.key())) continue;
        hasChanged(*it, it.key());
        if (!it->waits) continue;
        waitUntilWritten(it.key());
        hasChanged(*it, it.key());
        storeEdit(w, it.key(), DBID);
        it->waits = false;
    }
}

int markedObject(const QString &fileName) {
    return fileName.startsWith("_tmpKV_") ? fileName.section('_', 2, 2).toInt() : 0;
}

QString setAside(const QString &path) {
    const QFileInfo file(path);
    const QString name = file.fileName().section('_', 3);
    QString target = file.path() + '/' + name;
    for (int i = 2; QFileInfo::exists(target); ++i) target = QString("%1/%2_%3").arg(file.path()).arg(i).arg(name);
    return QFile::rename(path, target) ? target : path;
}
