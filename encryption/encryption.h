#pragma once

#include <QByteArray>
#include <QString>
#include <optional>

class KavettaM;

// Stored values can be kept encrypted: the mark "<encrypted>" and the armoured message of GnuPG behind it. The user has
// two passwords for that, a private one and one for what is shared with others.
namespace Encrypt {

bool isEncrypted(const QByteArray &stored);
// The password that opens the stored value, for what takes its place: what was encrypted for sharing stays so. For a
// plain value it is the private one.
QString passwordOf(KavettaM &w, const QByteArray &stored);
// The marked value, with the private password unless another one is named. Throws when there is none, so that nothing
// which was to be encrypted is ever stored in the clear.
QByteArray EncryptData(KavettaM &w, const QByteArray &plain, const QString &password = {});
// Encrypts in place what is still plain of an object and of the files that it owns. False when some of it stayed plain.
bool EncryptTreeItem(KavettaM &w, int DBID, int IDType, const QString &password);

}  // namespace Encrypt

namespace Decrypt {

enum class OnFailure { Tell, Silent };
// The plain value; a value without the mark as it is; none when neither password opens it.
std::optional<QByteArray> DecryptData(KavettaM &w, const QByteArray &stored, OnFailure onFailure = OnFailure::Tell);
// The same with the password of somebody else
std::optional<QByteArray> DecryptWith(const QByteArray &stored, const QString &password);

// Mails can hold an armoured message, for which the user has to enter the password that its sender chose. Gives the
// page in it, which shows the files of this mail; the mail as it is when there is no message or the user enters
// nothing; none when the password doesn't fit.
bool holdsPGPMessage(const QString &HTMLBody);
std::optional<QString> DecryptPGPMessage(KavettaM &w, int moID, const QString &HTMLBody);

}  // namespace Decrypt

namespace KVObject {

void EncryptObj(KavettaM &w, bool ForSharing);  // the current tree item and all below it

}  // namespace KVObject
