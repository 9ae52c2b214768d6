#pragma once

#include <QTextCharFormat>

// Links and time stamps stand out from the words around them.
inline const QColor markedColor("#2987cb");

inline bool isMarked(const QTextCharFormat &format) {
    return format.isAnchor() || format.foreground().color() == markedColor;
}
