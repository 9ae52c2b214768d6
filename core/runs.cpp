/*
 * Temporary folders of runs are told apart here by a lock on a file in each. beginRun() makes that
 * file, locks it and gives it its final name, and the open handle in `mark` holds the lock until
 * endRun() or the end of the process. tellDatabase() writes into it, and otherRuns() reads the
 * files of other runs and tries their locks. beginRun() has to come first, as folderOfThisRun()
 * takes its path from `mark`. Cleaning up looks at names and deletes only what filesOfOthers()
 * doesn't report. Without Unix the functions for runs do nothing.
 */
#include "core/runs.h"

#include <QDateTime>
#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QRegularExpression>
#ifdef Q_OS_UNIX
#include <sys/file.h>
#include <unistd.h>
#endif

static const QString markName = ".run", newMark = ".new";
static QFile mark;

QString folderOfThisRun() { return QFileInfo(mark.fileName()).path() + '/'; }

bool isMadeHere(const QString &name) {
    return name.contains("_tmpKV_") || name == markName || name == newMark || name.startsWith("~$") ||
           name.startsWith(".~lock.");
}

// Hidden is needed for the mark itself, whose name begins with a dot.
static const auto everything = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;

// A file in a nested folder comes as "_kvtmpX/notes.txt". That name equals no entry of the outer
// folder, but keeps the list from being empty, and so the outer folder in place.
QStringList filesOfOthers(const QString &folder) {
    QStringList names;
    for (const QFileInfo &entry : QDir(folder).entryInfoList(everything)) {
        const QString name = entry.fileName();
        if (isMadeHere(name) || entry.isSymLink()) continue;
        if (name.startsWith("_kvtmp")) {  // a later one of the same run
            for (const QString &below : filesOfOthers(entry.filePath())) names << name + '/' + below;
            continue;
        }
        const auto files = QDir::Files | QDir::Hidden | QDir::NoSymLinks;
        // A folder counts as soon as one file lies anywhere below it; empty ones may go.
        if (entry.isFile() || QDirIterator(entry.filePath(), files, QDirIterator::Subdirectories).hasNext())
            names << name;
    }
    return names;
}

// The mark goes last, so that another run can finish what was killed half way.
void removeFolderOfRun(const QString &folder) {
    const QStringList staying = filesOfOthers(folder);
    QDir all(folder);
    for (const QFileInfo &entry : all.entryInfoList(everything)) {
        if (entry.fileName().startsWith("_kvtmp") && entry.isDir())
            removeFolderOfRun(entry.filePath());
        else if (staying.contains(entry.fileName()) || entry.fileName() == markName)
            continue;
        else if (entry.isDir() && !entry.isSymLink())
            QDir(entry.filePath()).removeRecursively();
        else
            all.remove(entry.fileName());
    }
    // With files of others the mark stays too, so that otherRuns() still finds the folder.
    if (!staying.isEmpty()) return;
    all.remove(markName);
    all.rmdir(all.path());  // unless something has come in since
}

void removeUnfinished(const QString &folder) {
    // The pattern below is wider: "_tmpKV_aBcDeF" is ours, "_tmpKV_notes.txt" is not.
    static const QRegularExpression ours("^_tmpKV_[A-Za-z]{6}(-journal)?$");
    const QDateTime recently = QDateTime::currentDateTime().addSecs(-3600);  // another program may be at it
    for (const QFileInfo &file : QDir(folder).entryInfoList({"_tmpKV_*"}, QDir::Files))
        if (file.fileName().contains(ours) && file.lastModified() < recently) QFile::remove(file.filePath());
}

#ifdef Q_OS_UNIX

// The others see it when it is locked, and never before.
void beginRun(const QString &folder) {
    mark.setFileName(folder + newMark);
    // Renaming changes only the entry in the folder; handle and lock stay with the file. If the
    // lock fails, no ".run" appears.
    if (mark.open(QFile::ReadWrite) && flock(mark.handle(), LOCK_EX | LOCK_NB) == 0)
        QFile::rename(mark.fileName(), folder + markName);
}

void endRun() { mark.close(); }

void tellDatabase(const QString &database, int DBID) {
    if (!mark.isOpen()) return;
    // Cutting the file leaves the position where it was, hence the seek. The number goes first,
    // because a path may hold line breaks and is read as all the rest.
    mark.resize(0);
    mark.seek(0);
    mark.write(QString("%1\n%2").arg(DBID).arg(database).toUtf8());
    mark.flush();
}

QVector<Run> otherRuns() {
    QVector<Run> runs;
    for (const QFileInfo &folder : QDir(QDir::tempPath()).entryInfoList({"_kvtmp*"}, QDir::Dirs | QDir::NoSymLinks)) {
        const QString path = folder.filePath() + '/';
        QFile file(path + markName);
        if (path == folderOfThisRun() || folder.ownerId() != geteuid() || !file.open(QFile::ReadOnly)) continue;
        const int DBID = file.readLine().toInt();
        const QString database = QString::fromUtf8(file.readAll());
        // A shared lock is refused while the run holds its exclusive one. Two runs that ask at the
        // same time don't disturb each other, and closing `file` gives the lock back.
        runs.append({path, database, DBID, flock(file.handle(), LOCK_SH | LOCK_NB) != 0});
    }
    return runs;
}

#else

void beginRun(const QString &) {}
void endRun() {}
void tellDatabase(const QString &, int) {}
QVector<Run> otherRuns() { return {}; }

#endif
