#include "mail/reading_notes.h"

#include <QThreadPool>
#include <condition_variable>
#include <mutex>

#include "core/background.h"

static QSet<QString> openIn(const QString &path) {
    QSet<QString> open;
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) return open;
    for (const QByteArray &line : file.readAll().split('\n')) {
        const QString key = QString::fromUtf8(line.mid(1));
        if (line.startsWith('+')) open << key;
        if (line.startsWith('-')) open.remove(key);
    }
    return open;
}

ReadingNotes::ReadingNotes(const QString &DBName)
    : suspects(openIn(besideDatabase(DBName, "Taskrecv.mails"))), file(besideDatabase(DBName, "Taskrecv.mails")) {
    file.open(QFile::WriteOnly | QFile::Unbuffered);
    for (const QString &key : suspects) note('+', key);
}

ReadingNotes::~ReadingNotes() {
    QThreadPool::globalInstance()->waitForDone();
    if (open.isEmpty()) file.remove();
}

void ReadingNotes::note(char sign, const QString &key) {
    const QMutexLocker lock(&writing);
    sign == '+' ? void(open << key) : void(open.remove(key));
    file.write(sign + key.toUtf8() + '\n');
}

void ReadingNotes::endProgramLater(std::stop_token workIsDone) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any later;
    later.wait_for(lock, workIsDone, std::chrono::minutes(2), [] { return false; });
    if (!workIsDone.stop_requested()) std::_Exit(1);
}
