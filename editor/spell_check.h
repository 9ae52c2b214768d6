#pragma once

#include <QStringList>

class KavettaM;

// What the word at the caret of the active editor may have been meant to be: six words at most, none when the word is
// right or spell check is off.
QStringList suggestionsAtCaret(KavettaM &w);
