#pragma once

#include <QByteArray>
#include <QStringList>
#include <functional>
#include <optional>

#include "core/failure.h"

// Values through the GnuPG program, with a password. A Failure tells that GnuPG is missing or could not do its work: a
// value that was cut off never comes out.
namespace GnuPG {

// An armoured message is a third larger than its value, and more than this would not fit into the database any more.
constexpr qint64 largestValue = 735'000'000;

// A program that does nothing for so long is stuck, and ended.
inline int longestPause = 60'000;  // milliseconds

// An armoured message. The remarks stand in it in the clear, each on a line of its own.
QByteArray encrypt(const QByteArray &plain, const QString &password, const QStringList &remarks = {});
QStringList remarksOf(const QByteArray &message);

// What a few letters of a stranger unfold to must not fill the memory: far more than any text, and than most pictures
constexpr qint64 largestText = 20'000'000;

// Nor keep the computer busy for hours, as a message can that names many passwords. Thrown when its time is over.
struct TakesLong : Failure {
    TakesLong();
};
using IsOver = std::function<bool()>;
IsOver after(qint64 milliseconds);  // from now

// The value with the first password that fits, and which one that is; none when none does. With a target, an empty
// file, the value goes there. One that is larger than that, and than twice its message, isn't opened. All passwords
// together have a few seconds, and for files what their size needs, unless the calling code knows when it is over.
struct Opened {
    QByteArray plain;
    QString password;
};
std::optional<Opened> decrypt(const QByteArray &message, const QStringList &passwords, qint64 largest = largestText,
                              const QString &target = {}, IsOver isOver = {});

// What is too large to be held in memory: the message goes behind what the target holds already.
void encryptFile(const QString &source, const QString &target, const QString &password, const QStringList &remarks);

}  // namespace GnuPG
