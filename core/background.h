#pragma once

#include <QProcessEnvironment>
#include <QStringList>

// Starts a program of the program folder that works on its own, also when this one ends. Gives its process number;
// throws when it can't be started.
qint64 startBackground(const QString &program, const QStringList &arguments);
bool isRunning(qint64 process);
void endProcess(qint64 process);  // at once, whatever it does

// Programs are started with the variables that this one was started with. The media library wants the way through a
// proxy in one of them, with its password, and that is nobody else's business.
void tellMediaLibrary(const QString &proxyAddress);
QProcessEnvironment programEnvironment();
// Gives the process number, or 0 when the program can't be started.
qint64 startProgram(const QString &program, const QStringList &arguments);
