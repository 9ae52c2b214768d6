#pragma once

#include <QProcess>
#include <QtTest>

// Another program that has the database for itself for a while: nobody else can even read it.
class OtherProgram : public QProcess {
public:
    OtherProgram(const QString &database, int seconds) {
        const QString script =
            "import sqlite3, sys, time; db = sqlite3.connect(sys.argv[1], isolation_level=None); "
            "db.execute('begin exclusive'); print('begun', flush=True); time.sleep(int(sys.argv[2]))";
        start("python3", {"-c", script, database, QString::number(seconds)});
        waitForReadyRead();
    }
    ~OtherProgram() override { waitForFinished(); }
    bool isThere() const { return state() == Running; }
};
