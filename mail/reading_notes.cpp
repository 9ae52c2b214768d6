/*
 * Keeps a log of the mails being worked on, so that the next run can tell which were still open
 * when this one broke off. The constructor replays the old log before opening the file empties it,
 * and writes what was left open again. From then on note() changes file and timers under one
 * mutex, which the watching thread takes too.
 */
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
    : suspects(openIn(runFile(DBName, "Taskrecv.mails"))), file(runFile(DBName, "Taskrecv.mails")) {
    file.open(QFile::WriteOnly | QFile::Unbuffered);
    for (const QString &key : suspects) {
        note('+', key);
        // Without a time the watcher passes over it until during() starts one.
        open[key].invalidate();
    }
    watcher = std::jthread([this](std::stop_token end) { watch(end); });
}

ReadingNotes::~ReadingNotes() {
    // Work in the pool still calls note(), so it ends first.
    QThreadPool::globalInstance()->waitForDone();
    watcher = {};
    if (open.isEmpty()) file.remove();
}

void ReadingNotes::note(char sign, const QString &key) {
    const QMutexLocker lock(&mutex);
    sign == '+' ? open[key].start() : void(open.remove(key));
    file.write(sign + key.toUtf8() + '\n');
}

void ReadingNotes::watch(std::stop_token end) {
    const int longest = 2 * 60'000;
    std::mutex pause;
    std::unique_lock lock(pause);
    std::condition_variable_any second;
    while (!end.stop_requested()) {
        second.wait_for(lock, end, std::chrono::seconds(1), [] { return false; });
        const QMutexLocker reading(&mutex);
        for (const QElapsedTimer &work : qAsConst(open))
            if (work.isValid() && work.hasExpired(longest)) std::_Exit(1);
    }
}
