#pragma once

#include <QString>
#include <optional>

// Mail headers carry names in other alphabets as "=?utf-8?B?w4RwZmVs?=". Gives the readable text, a text without such
// words as it is, and none when it can't be read: damaged, or in an unknown character set.
std::optional<QString> decodeEncodedWords(const QString &text);
