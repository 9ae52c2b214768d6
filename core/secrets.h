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
// the database. What can't be opened, for instance on another computer, is an empty text: the password counts as
// missing. Databases from before hold plain text, which is given as it is.
QString sealPassword(const QString &password);
QString openPassword(const QString &stored);
