#include "encryption/gnupg.h"

#include <QFile>
#include <QProcess>
#include <QStandardPaths>

#include "core/background.h"
#include "core/paths.h"

namespace {

// A file that is gone at the end of its scope, the one with the plain value also from the disk.
struct Passing {
    const QString name;
    const bool plain;

    ~Passing() {
        QFile file(name);
        if (plain && file.open(QFile::ReadWrite | QFile::ExistingOnly)) {
            const QByteArray wiped(1 << 16, 'x');
            for (qint64 left = file.size(); left > 0; left -= wiped.size())
                if (file.write(wiped, qMin<qint64>(left, wiped.size())) < 0) break;
            file.close();
        }
        file.remove();
    }
};

QString program() {
    const QString own = QStandardPaths::findExecutable("gpg", {GetKavettaPath()});
    return own.isEmpty() ? QStandardPaths::findExecutable("gpg") : own;
}

// Without the settings, keys and background program that GnuPG keeps in a home folder: they matter to none of this,
// and it must work where there is no such folder.
const QStringList alone = {"--no-options",          "--no-keyring", "--no-autostart",
                           "--no-random-seed-file", "--s2k-count",  "16777216"};

std::optional<QByteArray> run(const QStringList &command, const QByteArray &input, const Passing &source,
                              const Passing &result, const QString &password) {
    QFile file(source.name);
    if (!file.open(QFile::WriteOnly) || file.write(input) != input.size() || !file.flush()) return {};
    file.close();

    QProcess gpg;
    gpg.setProcessEnvironment(programEnvironment());
    gpg.start(program(), command + alone +
                             QStringList{"--batch", "--no-tty", "--yes", "--cipher-algo", "AES256", "--pinentry-mode",
                                         "loopback", "--passphrase-fd", "0", "--output", result.name, source.name});
    if (!gpg.waitForStarted(-1)) return {};
    gpg.write(password.toUtf8() + '\n');
    gpg.closeWriteChannel();
    // A run that was cut off leaves a part of the value behind: only its status tells.
    if (!gpg.waitForFinished(-1) || gpg.exitStatus() != QProcess::NormalExit || gpg.exitCode() != 0) return {};
    QFile output(result.name);
    if (!output.open(QFile::ReadOnly)) return {};
    const QByteArray value = output.readAll();
    if (value.size() != output.size()) return {};
    return value;
}

}  // namespace

// The watched folder may be the temporary one; its scan skips these names.

std::optional<QByteArray> GnuPG::encrypt(const QByteArray &plain, const QString &password) {
    const Passing source{CreateTempFile("_tmpKV_Encrypt", ".dat"), true}, result{source.name + ".asc", false};
    return run({"-c", "--armor"}, plain, source, result, password);
}

std::optional<QByteArray> GnuPG::decrypt(const QByteArray &message, const QString &password) {
    const Passing source{CreateTempFile("_tmpKV_Encrypt", ".dat.asc"), false}, result{source.name.chopped(4), true};
    return run({"-d"}, message, source, result, password);
}
