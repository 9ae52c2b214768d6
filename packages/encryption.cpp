/*
 * Encrypts and decrypts stored values by running GnuPG. Both directions go through runGpg, which
 * passes the data in temporary files and the password on standard input. Encrypted values begin
 * with the mark, and it alone tells them from plain ones. The passwords come from the window,
 * where a fixed text stands for having none. Encrypting throws when it can't be done, while
 * decrypting gives none.
 */
#include "packages/encryption.h"

#include <QFile>
#include <QProcess>
#include <QStandardPaths>

#include "core/paths.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

static const QByteArray mark = "<encrypted>";
static const QString noPassword = "PasswdDidNotMatch";

// A gpg in Kavetta's own folder goes before one on the search path.
static QString gpgProgram() {
    const QString own = QStandardPaths::findExecutable("gpg", {GetKavettaPath()});
    return own.isEmpty() ? QStandardPaths::findExecutable("gpg") : own;
}

// Runs GnuPG on a file of its own and gives what it wrote, or none unless it says that all went well: a run that was
// cut off leaves a part of the message behind.
static std::optional<QByteArray> runGpg(const QString &password, const QByteArray &input, bool encrypt) {
    // Overwrites and removes its file on every way out of runGpg. Both objects are declared before
    // the QFiles and the process, so they are destroyed after these and find the files closed.
    struct Wiped {
        const QString name;
        ~Wiped() {
            QFile file(name);
            if (file.open(QIODevice::ReadWrite)) file.write(QByteArray(int(file.size()), 'x'));
            file.close();
            file.remove();
        }
    };
    const Wiped source{CreateTempFile("_tmpKV_Encrypt", encrypt ? ".dat" : ".dat.asc")};
    // GnuPG's result lies beside the source: "a.dat" becomes "a.dat.asc", and back again by taking
    // off four characters.
    const Wiped result{encrypt ? source.name + ".asc" : source.name.chopped(4)};
    QFile file(source.name);
    // flush() makes a full disk show here. Otherwise GnuPG could encrypt a file that lacks its
    // end, and report success.
    if (!file.open(QIODevice::WriteOnly) || file.write(input) != input.size() || !file.flush()) return {};
    file.close();

    // Arguments can be seen by other processes, so the password comes through descriptor 0.
    // Loopback keeps GnuPG from asking for it in a window.
    QStringList arguments = {encrypt ? "-c" : "-d", "--batch", "--no-tty", "--yes", "--cipher-algo", "AES256",
                             "--pinentry-mode", "loopback", "--passphrase-fd", "0", "--output", result.name};
    if (encrypt) arguments << "--armor";
    QProcess gpg;
    gpg.start(gpgProgram(), arguments << source.name);
    gpg.write(password.toUtf8() + '\n');
    gpg.closeWriteChannel();
    // There is no time limit, because a large film may take long. The calling thread is blocked
    // meanwhile.
    if (!gpg.waitForFinished(-1) || gpg.exitStatus() != QProcess::NormalExit || gpg.exitCode() != 0) return {};
    QFile output(result.name);
    if (!output.open(QIODevice::ReadOnly)) return {};
    return output.readAll();
}

bool Encrypt::isEncrypted(const QByteArray &stored) { return stored.startsWith(mark); }

QByteArray Encrypt::EncryptData(KavettaM &w, const QByteArray &plain) {
    if (w.PasswdPrivate == noPassword) throw Failure(GetMsgHTML(3053), Failure::Html);
    const PausedTimers pause(w);
    const auto armour = runGpg(w.PasswdPrivate, plain, true);
    if (!armour) throw Failure(GetMsgHTML(3023), Failure::Html);
    return mark + *armour;
}

// An unmarked value comes back even when no password is known. A message appears only if there is
// neither password; when those there are don't fit, the caller gets none and has to tell the user
// itself.
std::optional<QByteArray> Decrypt::DecryptData(KavettaM &w, const QByteArray &stored) {
    if (!Encrypt::isEncrypted(stored)) return stored;
    if (w.PasswdPrivate == noPassword && w.PasswdPublic == noPassword) {
        message(w, 3053);
        return {};
    }
    const PausedTimers pause(w);
    for (const QString &password : {w.PasswdPrivate, w.PasswdPublic})  // what was encrypted for sharing has the second
        if (password != noPassword)
            if (auto plain = runGpg(password, stored.mid(mark.size()), false)) return plain;
    return {};
}
