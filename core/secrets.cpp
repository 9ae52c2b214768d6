/*
 * Two kinds of passwords are handled here. One that is only compared becomes a verifier, from
 * which it can't be read back; one that a mail server needs is sealed with a key and can be opened
 * again. The key lies in a file of the user's configuration, not in the database, so a database
 * taken to another computer keeps its seals but can't open them there. One stored text may
 * therefore hold several seals, each behind its own mark. keyedHash() uses the same key.
 */
#include "core/secrets.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFile>
#include <QPasswordDigestor>
#include <QStandardPaths>
#include <QStringList>
#include <sodium.h>

#include "core/failure.h"
#include "core/paths.h"

namespace {

const auto Unpadded = QByteArray::OmitTrailingEquals;
const char SealedMark[] = "<sealed>";

QByteArray randomBytes(int size) {
    // Can be called again at any time: it gives 1 when the library is ready already, and only a
    // negative number is a failure.
    if (sodium_init() < 0) throw Failure("This computer gives no random numbers, which passwords need.");
    QByteArray bytes(size, '\0');
    randombytes_buf(bytes.data(), size);
    return bytes;
}

QByteArray deriveKey(const QString &password, const QByteArray &salt, int rounds, int size) {
    return QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha256, password.toUtf8(), salt, rounds, size);
}

QString keyFile() {
    // Not the application's own folder: the mail programs need the key too, and each has a name of its own.
    return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/Kavetta/server-passwords.key";
}

// Empty if the file is missing, unreadable or of the wrong size, so callers test for one case
// only.
QByteArray readKey() {
    QFile file(keyFile());
    const QByteArray key = file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    return key.size() == crypto_secretbox_KEYBYTES ? key : QByteArray();
}

void makeKey() {
    const QString folder = QFileInfo(keyFile()).path();
    QDir().mkpath(folder);
    // The folder is closed to others before the key is written into it.
    QFile::setPermissions(folder, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    makeFile(keyFile(), [](QFile &temporary) { fillFile(temporary, randomBytes(crypto_secretbox_KEYBYTES)); });
}

// Makes a key only where there is no file. One that can't be read is not replaced, because
// existing seals need the old key.
QByteArray keyForWriting() {
    if (!QFile::exists(keyFile())) makeKey();
    const QByteArray key = readKey();
    if (key.isEmpty() || sodium_init() < 0)
        throw Failure(QString("Nothing was stored: the key in %1 can't be read.").arg(keyFile()));
    return key;
}

const unsigned char *data(const QByteArray &array) { return reinterpret_cast<const unsigned char *>(array.data()); }

}  // namespace

QString passwordVerifier(const QString &password) {
    const int rounds = 310000;
    const QByteArray salt = randomBytes(16);
    const QByteArray key = deriveKey(password, salt, rounds, 32);
    return QString("$pbkdf2-sha256$i=%1$%2$%3")
        .arg(QString::number(rounds), salt.toBase64(Unpadded), key.toBase64(Unpadded));
}

// Both forms pass: a plain digest has 64 characters, a verifier from passwordVerifier() 90.
bool isVerifier(const QString &stored) { return stored.size() >= 32; }

bool passwordMatches(const QString &typed, const QString &verifier) {
    // The text begins with "$", so the first of the five fields is empty. The rounds come from the
    // verifier, which lets the number for new ones change without locking out old ones.
    const QStringList fields = verifier.split('$');
    if (fields.size() == 5 && fields[1] == "pbkdf2-sha256" && fields[2].startsWith("i=")) {
        const QByteArray salt = QByteArray::fromBase64(fields[3].toLatin1());
        const QByteArray key = QByteArray::fromBase64(fields[4].toLatin1());
        const int rounds = fields[2].mid(2).toInt();
        const int most = 5'000'000;  // a stranger's database could ask for a year's work
        return rounds <= most && key.size() == 32 && deriveKey(typed, salt, rounds, key.size()) == key;
    }
    // Databases from before hold a plain digest.
    return QCryptographicHash::hash(typed.toUtf8(), QCryptographicHash::Sha256).toHex() == verifier;
}

// The server and the password behind it; empty when another computer has sealed it.
static QString openSeal(const QString &seal) {
    const QByteArray sealed = QByteArray::fromBase64(seal.toLatin1()), key = readKey();
    // The nonce of 24 bytes comes first, then 16 for the check, then the text: of 60 bytes, 20 are
    // text.
    const int plainSize = sealed.size() - int(crypto_secretbox_NONCEBYTES + crypto_secretbox_MACBYTES);
    if (key.isEmpty() || plainSize <= 0 || sodium_init() < 0) return QString();
    QByteArray plain(plainSize, '\0');
    const auto *nonce = reinterpret_cast<const unsigned char *>(sealed.constData());
    const int failed = crypto_secretbox_open_easy(
        reinterpret_cast<unsigned char *>(plain.data()), nonce + crypto_secretbox_NONCEBYTES,
        sealed.size() - crypto_secretbox_NONCEBYTES, nonce, reinterpret_cast<const unsigned char *>(key.constData()));
    return failed ? QString() : QString::fromUtf8(plain);
}

// Ties a password to its server: "Smtp " gives "smtp" and a line break, or "smtp unencrypted" and
// a line break. A changed server or encryption no longer fits the seal.
static QString inFront(const Peer &peer) {
    return peer.server.trimmed().toLower() + (peer.isEncrypted ? "\n" : " unencrypted\n");
}

// Base64 has no "<", so the mark can't occur within a seal.
static QStringList sealsIn(const QString &stored) {
    return stored.startsWith(SealedMark) ? stored.split(SealedMark, Qt::SkipEmptyParts) : QStringList();
}

// Seals that don't open here belong to other computers and stay; those that open are replaced. An
// empty password thus removes only this computer's.
QString sealPassword(const QString &password, const Peer &peer, const QString &stored) {
    QString seals;
    for (const QString &seal : sealsIn(stored))
        if (openSeal(seal).isEmpty()) seals += SealedMark + seal;
    if (password.isEmpty()) return seals;
    const QByteArray key = keyForWriting();
    // A nonce must not serve twice with one key, so each seal gets a new one, and the same
    // password looks different each time.
    const QByteArray plain = (inFront(peer) + password).toUtf8(), nonce = randomBytes(crypto_secretbox_NONCEBYTES);
    QByteArray box(crypto_secretbox_MACBYTES + plain.size(), '\0');
    crypto_secretbox_easy(reinterpret_cast<unsigned char *>(box.data()), data(plain), plain.size(), data(nonce),
                          data(key));
    return seals + SealedMark + QString::fromLatin1((nonce + box).toBase64());
}

QString openPassword(const QString &stored, const Peer &peer) {
    // Without the mark it is a password stored as plain text, or none.
    if (!stored.startsWith(SealedMark)) return stored;
    const QString begins = inFront(peer);
    for (const QString &seal : sealsIn(stored)) {
        const QString opened = openSeal(seal);
        if (opened.startsWith(begins)) return opened.mid(begins.size());
        const bool isOld = !opened.isEmpty() && !opened.contains('\n');  // from before it named its server
        // An old seal doesn't tell its server, so it is given out for encrypted connections only.
        if (isOld && peer.isEncrypted) return opened;
    }
    return QString();
}

// Unlike a seal, the same text gives the same 64 hex digits each time, as long as the key stays.
// Throws when the key can't be read.
QString keyedHash(const QString &text) {
    const QByteArray plain = text.toUtf8(), key = keyForWriting();
    QByteArray hash(crypto_generichash_BYTES, '\0');
    crypto_generichash(reinterpret_cast<unsigned char *>(hash.data()), hash.size(), data(plain), plain.size(),
                       data(key), key.size());
    return hash.toHex();
}
