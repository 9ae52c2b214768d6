/*
 * Starts other programs, watches and ends them by process number, and ties a program to a database
 * with a lock file. A number comes from startBackground() or, through processAtWork(), out of the
 * lock file; isRunning() and endProcess() take either. limitMemory() and leaveNetwork() act on the
 * calling process itself.
 */
#include "core/background.h"

#include <QCryptographicHash>
#include <QDir>
#include <QProcess>
#include <QStandardPaths>
#include <limits>

#include "core/failure.h"
#include "core/paths.h"

#ifdef Q_OS_WIN
#include <windows.h>
#else
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#endif
#ifdef Q_OS_LINUX
#include <sched.h>
#endif

qint64 startBackground(const QString &program, const QStringList &arguments) {
#ifdef Q_OS_WIN
    const QString file = GetKavettaPath() + program + ".exe";
#else
    const QString file = GetKavettaPath() + program;
#endif
    QProcess process;
    process.setProgram(file);
    process.setArguments(arguments);
    process.setWorkingDirectory(GetKavettaPath());
    qint64 number = 0;
    if (process.startDetached(&number)) return number;
    throw Failure("The program \"" + program + "\" could not be started. Install Kavetta again.");
}

// Cut to the system's size, 4294967295 would be -1, which means all programs of the user.
static bool isNumber(qint64 process) { return process > 0 && process <= std::numeric_limits<int>::max(); }

bool isRunning(qint64 process) {
    if (!isNumber(process)) return false;
#ifdef Q_OS_WIN
    const HANDLE handle = OpenProcess(SYNCHRONIZE, FALSE, DWORD(process));
    // The handle is signalled once the process has ended, so a wait of 0 milliseconds that times
    // out means it still runs.
    const bool running = handle && WaitForSingleObject(handle, 0) == WAIT_TIMEOUT;
    if (handle) CloseHandle(handle);
    return running;
#else
    // Signal 0 sends nothing and just checks. Another error, such as EPERM for somebody else's
    // process, still means that it exists.
    if (kill(pid_t(process), 0) != 0 && errno == ESRCH) return false;
    // One that has ended keeps its number until somebody has asked for its result, which may be never.
    QFile status(QString("/proc/%1/stat").arg(process));
    // The state follows the name in brackets, as in "812 (player) Z 1". Without /proc the answer
    // of kill() stands.
    return !status.open(QIODevice::ReadOnly) || !status.readAll().contains(") Z ");
#endif
}

void endProcess(qint64 process) {
    if (!isNumber(process)) return;
#ifdef Q_OS_WIN
    if (const HANDLE handle = OpenProcess(PROCESS_TERMINATE, FALSE, DWORD(process))) {
        TerminateProcess(handle, 1);
        CloseHandle(handle);
    }
#else
    kill(pid_t(process), SIGKILL);
#endif
}

void limitMemory(int megabytes) {
#ifdef Q_OS_UNIX
    // Megabytes become bytes. The cast comes before the shift, as 4096 << 20 is too large for an
    // int.
    const rlimit limit = {rlim_t(megabytes) << 20, rlim_t(megabytes) << 20};
    setrlimit(RLIMIT_DATA, &limit);
#else
    Q_UNUSED(megabytes)
#endif
}

void leaveNetwork() {
#ifdef Q_OS_LINUX
    for (const char *variable : {"DISPLAY", "PULSE_SERVER"}) {
        const QByteArray server = qgetenv(variable);
        const bool isHere = server.isEmpty() || server.startsWith(':') || server.contains('/');
        if (!isHere) return;  // nothing would be seen or heard
    }
    // Read before unshare(), as the new namespace shows other ids until the maps are written.
    const QByteArray user = QByteArray::number(getuid()), group = QByteArray::number(getgid());
    // The user namespace gives an ordinary user the right to make the network one. Linux refuses
    // it to a process with several threads, so this must run before any are started.
    if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return;
    // The sound server wants to know whose program it is.
    for (const auto &[name, line] : {std::pair<const char *, QByteArray>{"uid_map", user + ' ' + user + " 1"},
                                     {"setgroups", "deny"},
                                     {"gid_map", group + ' ' + group + " 1"}}) {
        // The order matters: an ordinary user may write gid_map only after "deny" is in setgroups.
        // A map must arrive in one write, hence unbuffered. User 1000 writes "1000 1000 1".
        QFile file(QString("/proc/self/") + name);
        if (file.open(QFile::WriteOnly | QFile::Unbuffered)) file.write(line);
    }
#endif
}

QString runFile(const QString &DBName, const QString &name) {
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation) + "/Kavetta/";
    QDir().mkpath(folder);
    // Links and relative paths to one database give the same name. The file must exist, as the
    // path is empty otherwise.
    const QByteArray database = QFileInfo(DBName).canonicalFilePath().toUtf8();
    return folder + QCryptographicHash::hash(database, QCryptographicHash::Md5).toHex() + '.' + name;
}

static std::unique_ptr<QLockFile> lockOf(const QString &DBName, const QString &program) {
    auto lock = std::make_unique<QLockFile>(runFile(DBName, program));
    lock->setStaleLockTime(1);  // the system knows whether the other program lives, also one of this number elsewhere
    return lock;
}

// The caller has to keep the result: destroying it unlocks.
std::unique_ptr<QLockFile> lockDatabase(const QString &DBName, const QString &program) {
    auto lock = lockOf(DBName, program);
    if (lock->tryLock(2000)) return lock;  // somebody may just be looking
    if (lock->error() == QLockFile::LockFailedError) throw Failure(program + " is at work for " + DBName + " already.");
    throw Failure(program + " can't work, as " + runFile(DBName, program) + " can't be written.");
}

qint64 processAtWork(const QString &DBName, const QString &program) {
    const auto lock = lockOf(DBName, program);
    qint64 process = 0;
    QString computer, name;
    // If tryLock() succeeds, nobody is at work, and the lock is given back on return.
    if (!lock->tryLock() && lock->error() == QLockFile::LockFailedError) lock->getLockInfo(&process, &computer, &name);
    return process;
}
