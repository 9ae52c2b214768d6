#pragma once

#include <QStringList>

// Starts a program of the program folder that works on its own, also when this one ends. Gives its process number;
// throws when it can't be started.
qint64 startBackground(const QString &program, const QStringList &arguments);
bool isRunning(qint64 process);
