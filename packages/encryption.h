#pragma once

#include <QByteArray>
#include <optional>

class KavettaM;

// Stored values can be kept encrypted: the mark "<encrypted>" and the armoured message of GnuPG behind it.
namespace Encrypt {

bool isEncrypted(const QByteArray &stored);
// The marked value. Throws when there is none, so that nothing which was to be encrypted is ever stored in the clear.
QByteArray EncryptData(KavettaM &w, const QByteArray &plain);

}  // namespace Encrypt

namespace Decrypt {

// The plain value; a value without the mark as it is; none when no pass phrase opens it.
std::optional<QByteArray> DecryptData(KavettaM &w, const QByteArray &stored);

}  // namespace Decrypt
