#pragma once

#include <QStringList>
#include <QVariant>

// Names for music files that are named after their tags.
namespace KavettaL1 {

inline const QString illegal_chars = "/\\?=+<>:;\"*|!@#$%^&*";
inline const QString MP3 = "mp3";

bool has_chars(const QString &raw, const QString &bad_chars);
bool has_chars(const QString &raw, const QStringList &bad_chars);
QString replace_illegal_chars(const QString &raw);
void asci(const QStringList &texts);  // one line on standard output, for consoles that take ASCII only

// "Song[2].mp3" is a duplicate of "Song.mp3".
bool is_dupe(const QString &oldmp3, const QString &newmp3);
// "song[02]" -> "song" and the text "02"; without an index the whole name and the number 0.
QPair<QString, QVariant> parse_index(const QString &f);

}  // namespace KavettaL1
