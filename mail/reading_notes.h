#pragma once

#include <QElapsedTimer>
#include <QFile>
#include <QHash>
#include <QMutex>
#include <QScopeGuard>
#include <QSet>
#include <thread>

// A mail can be made so that it keeps its reader busy for ever, or brings it down. So a run notes in a file which mails
// it is at, and ends itself when one takes too long. By the notes the next run knows which mails to be careful with.
class ReadingNotes {
public:
    explicit ReadingNotes(const QString &DBName);
    ~ReadingNotes();  // waits for the mails that are still being read

    const QSet<QString> suspects;  // at which the run before has ended, by their keys
    void forget(const QString &key) { note('-', key); }

    // Does the work, in any thread.
    template <class Work>
    auto during(const QString &key, Work work) {
        note('+', key);
        const auto noted = qScopeGuard([&] { note('-', key); });
        return work();
    }

private:
    void note(char sign, const QString &key);
    void watch(std::stop_token end);

    QFile file;
    QMutex mutex;
    QHash<QString, QElapsedTimer> open;  // the work that goes on, and since when; suspects have no time
    std::jthread watcher;
};
