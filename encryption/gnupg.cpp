#include "encryption/gnupg.h"

#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QStandardPaths>

#ifdef Q_OS_LINUX
#include <sys/prctl.h>

#include <csignal>
#endif

#include "core/paths.h"
#include "lang/texts.h"

namespace {

QString program() {
    const QString own = QStandardPaths::findExecutable("gpg", {GetKavettaPath()});
    return own.isEmpty() ? QStandardPaths::findExecutable("gpg") : own;
}

// Without the settings, keys and background program that GnuPG keeps in a home folder: they matter to none of this,
// and it must work where there is no such folder. By its own folder it would find the background program that runs.
const QStringList always = {"--homedir",
                            QProcess::nullDevice(),
                            "--no-options",
                            "--no-keyring",
                            "--no-autostart",
                            "--no-random-seed-file",
                            "--s2k-count",
                            "16777216",
                            "--batch",
                            "--no-tty",
                            "--yes",
                            "--cipher-algo",
                            "AES256",
                            "--pinentry-mode",
                            "loopback",
                            "--passphrase-fd",
                            "0",
                            "--status-fd",
                            "2",
                            "--output",
                            "-"};

struct Result {
    bool succeeded;
    QByteArray output, status;
};

struct Child : QProcess {
#ifdef Q_OS_LINUX
    void setupChildProcess() override { prctl(PR_SET_PDEATHSIG, SIGKILL); }  // nobody waits for it any more
#endif
};

// The value goes in behind the password, so it lies on no disk on its way. The output goes to the end of the target
// when there is one.
Result run(const QStringList &command, const QString &password, const QByteArray &input, const QString &target = {},
           const GnuPG::IsOver &isOver = {}) {
    Child gpg;
    if (!target.isEmpty()) gpg.setStandardOutputFile(target, QProcess::Append);
    gpg.start(program(), always + command);
    if (!gpg.waitForStarted()) return {};
    gpg.write(password.toUtf8() + '\n');
    gpg.write(input);
    gpg.closeWriteChannel();

    QElapsedTimer pause;
    pause.start();
    for (qint64 before = 0; gpg.state() != QProcess::NotRunning;) {
        gpg.waitForFinished(100);
        const qint64 now = gpg.bytesAvailable() - gpg.bytesToWrite() + QFileInfo(target).size();
        if (now != std::exchange(before, now)) pause.restart();
        if (isOver ? !isOver() : !pause.hasExpired(GnuPG::longestPause)) continue;
        gpg.kill();
        gpg.waitForFinished();
    }
    // A run that was cut off leaves a part of the value behind: only its status tells.
    const bool succeeded = gpg.exitStatus() == QProcess::NormalExit && gpg.exitCode() == 0;
    return {succeeded, gpg.readAllStandardOutput(), gpg.readAllStandardError()};
}

QStringList encryption(const QStringList &remarks, qint64 size) {
    QStringList command = {"-c", "--armor"};
    for (const QString &remark : remarks) command << "--comment" << remark;
    const int longText = 1'000'000;
    if (size > longText)
        command << "-z"
                << "0";  // photos, songs and films are compressed already
    return command;
}

void checkSize(qint64 size) {
    if (size > GnuPG::largestValue) throw Failure(GetMsgHTML(3553), Failure::Html);
}

// GnuPG reads a message to its end before it says that the password is wrong, which takes seconds for a film. The
// beginning tells as well.
bool mayFit(const QString &password, const QByteArray &message, const GnuPG::IsOver &isOver) {
    const int beginning = 10'000;
    return message.size() < 10 * beginning ||
           !run({"-d"}, password, message.left(beginning), {}, isOver).status.contains("BAD_PASSPHRASE");
}

}  // namespace

QByteArray GnuPG::encrypt(const QByteArray &plain, const QString &password, const QStringList &remarks) {
    checkSize(plain.size());
    const Result result = run(encryption(remarks, plain.size()), password, plain);
    if (!result.succeeded) throw Failure(GetMsgHTML(3023), Failure::Html);
    return result.output;
}

void GnuPG::encryptFile(const QString &source, const QString &target, const QString &password,
                        const QStringList &remarks) {
    const qint64 size = QFileInfo(source).size();
    checkSize(size);
    if (!run(encryption(remarks, size) + QStringList(source), password, {}, target).succeeded)
        throw Failure(GetMsgHTML(3023), Failure::Html);
}

GnuPG::TakesLong::TakesLong() : Failure(GetMsgHTML(4740), Html) {}

GnuPG::IsOver GnuPG::after(qint64 milliseconds) {
    return [time = QDeadlineTimer(milliseconds)] { return time.hasExpired(); };
}

std::optional<GnuPG::Opened> GnuPG::decrypt(const QByteArray &message, const QStringList &passwords, qint64 largest,
                                            const QString &target, IsOver isOver) {
    const int fewSeconds = 3000, slowest = 5000;  // bytes in a millisecond
    if (!isOver) isOver = after(fewSeconds + (largest > largestText ? message.size() / slowest : 0));
    const QStringList command = {"-d", "--max-output", QString::number(qMax(largest, 2 * qint64(message.size())))};
    for (const QString &password : passwords) {
        const bool fits = mayFit(password, message, isOver);
        const Result result = fits ? run(command, password, message, target, isOver) : Result();
        if (result.succeeded) return Opened{result.output, password};
        if (!target.isEmpty()) QFile::resize(target, 0);
        if (isOver()) throw TakesLong();
        if (!fits) continue;
        if (result.status.contains("--max-output")) throw Failure(GetMsgHTML(3558), Failure::Html);
        if (!result.status.contains("DECRYPTION_FAILED")) throw Failure(GetMsgHTML(3552), Failure::Html);
    }
    return {};
}

QStringList GnuPG::remarksOf(const QByteArray &message) {
    QStringList remarks;
    const QByteArray name = "\nComment: ";
    for (int at = message.indexOf('\n'); message.mid(at, name.size()) == name;) {
        const int end = message.indexOf('\n', at + 1);
        remarks << QString::fromUtf8(message.mid(at + name.size(), end - at - name.size())).trimmed();
        at = end;
    }
    return remarks;
}
