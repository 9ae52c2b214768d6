#include "core/background.h"

#include <QFile>
#include <QProcess>

#include "core/failure.h"
#include "core/paths.h"

#ifdef Q_OS_WIN
#include <windows.h>
#else
#include <signal.h>

#include <cerrno>
#endif

qint64 startBackground(const QString &program, const QStringList &arguments) {
#ifdef Q_OS_WIN
    const QString file = GetKavettaPath() + program + ".exe";
#else
    const QString file = GetKavettaPath() + program;
#endif
    qint64 process = 0;
    if (!QProcess::startDetached(file, arguments, GetKavettaPath(), &process))
        throw Failure("The program \"" + program + "\" could not be started. Install Kavetta again.");
    return process;
}

bool isRunning(qint64 process) {
#ifdef Q_OS_WIN
    const HANDLE handle = OpenProcess(SYNCHRONIZE, FALSE, DWORD(process));
    const bool running = handle && WaitForSingleObject(handle, 0) == WAIT_TIMEOUT;
    if (handle) CloseHandle(handle);
    return running;
#else
    if (kill(pid_t(process), 0) != 0 && errno == ESRCH) return false;
    // One that has ended keeps its number until somebody has asked for its result, which may be never.
    QFile status(QString("/proc/%1/stat").arg(process));
    return !status.open(QIODevice::ReadOnly) || !status.readAll().contains(") Z ");
#endif
}
