#pragma once

#include <QString>

// Others can send longer texts than a page shows in reasonable time: then it shows how they begin, with dots behind
// that. What the user wrote himself stays whole, whatever its length: nobody asks this about it.
enum class TextForm { Plain, Html };
constexpr int longText = 500'000;

// What is laid out, in letters: those of the pictures in a page don't count, and the end of a plain line does as ten.
qint64 lengthOf(const QString &text, TextForm form);
QString beginningOf(const QString &text, TextForm form, int letters = longText / 10);  // with whole tags and pictures
// What comes in, as far as it isn't too long
QString shortened(const QString &text, TextForm form);
// The same for what is stored already, or was encrypted. No file beside it has the rest: only what no page bears goes.
QString withoutFlood(const QString &text, TextForm form);
// What was copied elsewhere may be the user's own: it is pasted whole, or not at all when no page has room for it.
bool canBePasted(const QString &text);
