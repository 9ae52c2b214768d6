#pragma once

#include <QByteArray>
#include <QString>

// A stored value that only a password opens begins so.
namespace Encrypt {
inline const QByteArray mark = "<encrypted>";
inline bool isEncrypted(const QByteArray &stored) { return stored.startsWith(mark); }
}  // namespace Encrypt

// The two data passwords: a database keeps verifiers only, from which the password can't be read.
QString passwordVerifier(const QString &password);
bool isVerifier(const QString &stored);  // otherwise no password was set
bool passwordMatches(const QString &typed, const QString &verifier);

// The passwords of the mail servers: sealed with a key that lies in the user's configuration folder and never beside
// the database. A database that several computers use holds a seal for each of them: what can't be opened with the key
// of this one is an empty text, so the password counts as missing, and sealing one again leaves the others' alone.
// Databases from before hold plain text, which is given as it is.
//
// A seal opens for its own server only, and for a connection without encryption only when it was made for one: whoever
// can write to a copy of the database could change either there, and the next "Receive" would bring him the password.
struct Peer {
    QString server;
    bool isEncrypted = true;
};
QString sealPassword(const QString &password, const Peer &peer, const QString &stored = {});
QString openPassword(const QString &stored, const Peer &peer);

// With the same key, which is made when there is none. Nobody else can tell what a text gives.
QString keyedHash(const QString &text);
