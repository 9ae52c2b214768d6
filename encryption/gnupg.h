#pragma once

#include <QByteArray>
#include <QString>
#include <optional>

// One value through the GnuPG program, with a password. None when anything went wrong, be it that GnuPG is missing or
// that the password is another one: a value that was cut off never comes out.
namespace GnuPG {

std::optional<QByteArray> encrypt(const QByteArray &plain, const QString &password);  // an armoured message
std::optional<QByteArray> decrypt(const QByteArray &message, const QString &password);

}  // namespace GnuPG
