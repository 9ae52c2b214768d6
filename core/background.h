#pragma once

#include <QLockFile>
#include <QStringList>
#include <memory>

// Starts a program of the program folder that works on its own, also when this one ends. Gives its process number;
// throws when it can't be started.
qint64 startBackground(const QString &program, const QStringList &arguments);
bool isRunning(qint64 process);
void endProcess(qint64 process);  // at once, whatever it does

// What such a program notes for a database. It lies where nobody but the user writes: beside the database it could come
// from somebody else, and would tell which programs to end.
QString runFile(const QString &DBName, const QString &name);
// A program that must not work twice at a time for one database holds this while it does. It counts no longer when the
// program has ended in whatever way. Throws when another one holds it.
std::unique_ptr<QLockFile> lockDatabase(const QString &DBName, const QString &program);
qint64 processAtWork(const QString &DBName, const QString &program);  // the one that holds it; 0 for none

// For a program that listens to strangers' servers: who answers without an end ends it, and the computer goes on.
void limitMemory(int megabytes);
// For a program that plays a stranger's file: some are lists of addresses, which would tell him about it. Called before
// anything else, it leaves nobody to be reached; where the system forbids that, everybody.
void leaveNetwork();
