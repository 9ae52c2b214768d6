#include "encryption/gnupg.h"

#include <QElapsedTimer>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QStandardPaths>

#include "core/failure.h"
#include "core/paths.h"
#include "lang/texts.h"

namespace {

QString program() {
    const QString own = QStandardPaths::findExecutable("gpg", {GetKavettaPath()});
    return own.isEmpty() ? QStandardPaths::findExecutable("gpg") : own;
}

// Without the settings, keys and background program that GnuPG keeps in a home folder: they matter to none of this,
// and it must work where there is no such folder.
const QStringList always = {"--no-options",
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

// The value goes in behind the password, so it lies on no disk on its way. The output goes to the end of the target
// when there is one.
Result run(const QStringList &command, const QString &password, const QByteArray &input, const QString &target = {}) {
    QProcess gpg;
    if (!target.isEmpty()) gpg.setStandardOutputFile(target, QProcess::Append);
    gpg.start(program(), always + command);
    if (!gpg.waitForStarted()) return {};
    gpg.write(password.toUtf8() + '\n');
    gpg.write(input);
    gpg.closeWriteChannel();

    QElapsedTimer pause;
    pause.start();
    for (qint64 before = 0; gpg.state() != QProcess::NotRunning;) {
        gpg.waitForFinished(500);
        const qint64 now = gpg.bytesAvailable() - gpg.bytesToWrite() + QFileInfo(target).size();
        if (now != std::exchange(before, now)) pause.restart();
        if (!pause.hasExpired(GnuPG::longestPause)) continue;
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
bool mayFit(const QString &password, const QByteArray &message) {
    const int beginning = 10'000;
    return message.size() < 10 * beginning ||
           !run({"-d"}, password, message.left(beginning)).status.contains("BAD_PASSPHRASE");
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

std::optional<GnuPG::Opened> GnuPG::decrypt(const QByteArray &message, const QStringList &passwords, qint64 largest,
                                            const QString &target) {
    const QStringList command = {"-d", "--max-output", QString::number(qMax(largest, 2 * qint64(message.size())))};
    for (const QString &password : passwords) {
        if (!mayFit(password, message)) continue;
        const Result result = run(command, password, message, target);
        if (result.succeeded) return Opened{result.output, password};
        if (!target.isEmpty()) QFile::resize(target, 0);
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
