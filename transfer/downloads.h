#pragma once

#include <QEventLoop>
#include <QProcess>
#include <QProcessEnvironment>

class KavettaM;

// In its scope the window waits for the web while the user goes on working: one download at a time, from the search for
// a film's address to the last byte. Who quits may give it up, and the window closes when this scope has ended.
class DownloadWait {
public:
    explicit DownloadWait(KavettaM &w);
    ~DownloadWait();
    void giveUp();
    void waitUntilFree();  // the database, for what has come: who quits then gets it stored, too
    void check() const;    // throws when it was given up. The user reads nothing of it: he knows.

    QEventLoop loop;   // ended by what is awaited
    uint webItem = 0;  // the web engine's number of the download, when it is the engine that brings the file

private:
    KavettaM &w;
    bool givenUp = false;
};

// Starts a program that asks the web, so that strangers' answers never come into the window. Anybody can read
// arguments: there the address is "-".
void startAsking(QProcess &program, const QString &name, const QStringList &arguments, const QByteArray &address,
                 const QProcessEnvironment &environment = QProcessEnvironment::systemEnvironment());

namespace KVDownload {

// Downloads what lies at KavettaM::DownloadURL while the user goes on working. Gives the path of the whole file, which
// the caller stores at once (storeArrived); an empty one when there is none, and the user knows why. The window lives
// on meanwhile, so what its items and pages were before need not be true afterwards.
QString FromURL(KavettaM &w);
// As a new object of its kind, below the item that placeForLater() gave when the download began
void Store(KavettaM &w, const QString &file, const QString &name, int place);

}  // namespace KVDownload
