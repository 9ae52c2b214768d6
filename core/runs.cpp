#include "core/runs.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QRegularExpression>
#ifdef Q_OS_UNIX
#include <sys/file.h>
#include <unistd.h>
#endif

static const QString markName = ".run";
static QFile mark;

QString folderOfThisRun() { return QFileInfo(mark.fileName()).path() + '/'; }

// The mark goes last, so that another run can finish what was killed half way.
void removeFolderOfRun(const QString &folder) {
    QDir all(folder);
    for (const QFileInfo &entry :
         all.entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot)) {
        if (entry.isDir() && !entry.isSymLink())
            QDir(entry.filePath()).removeRecursively();
        else if (entry.fileName() != markName)
            all.remove(entry.fileName());
    }
    all.removeRecursively();
}

void removeUnfinished(const QString &folder) {
    static const QRegularExpression ours("^_tmpKV_[A-Za-z]{6}(-journal)?$");
    const QDateTime recently = QDateTime::currentDateTime().addSecs(-3600);  // another program may be at it
    for (const QFileInfo &file : QDir(folder).entryInfoList({"_tmpKV_*"}, QDir::Files))
        if (file.fileName().contains(ours) && file.lastModified() < recently) QFile::remove(file.filePath());
}

#ifdef Q_OS_UNIX

// The others see it when it is locked, and never before.
void beginRun(const QString &folder) {
    mark.setFileName(folder + ".new");
    if (mark.open(QFile::ReadWrite) && flock(mark.handle(), LOCK_EX | LOCK_NB) == 0)
        QFile::rename(mark.fileName(), folder + markName);
}

void endRun() { mark.close(); }

void tellDatabase(const QString &database, int DBID) {
    if (!mark.isOpen()) return;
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
