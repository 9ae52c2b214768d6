#pragma once

#include <QColor>
#include <QString>

// Styles are written anew from those that Qt knows and can bear, in its own spelling: " color:#0000ff;". Among what it
// can't bear are lines of a kind that it doesn't know, which end the program, and widths of kilometers.

struct Styles {
    QString text;
    QString picture;  // the address of a background: no style holds one
};
Styles readStyles(const QString &source);
QString readStyleSheet(const QString &source);  // of the rules that hold on screens, one on each line

QColor readColor(const QString &source);      // invalid for unknown ones
QString readFamilies(const QString &source);  // "'Arial','Sans Serif'"
QString readNumber(const QString &source, double most, std::initializer_list<const char *> units);  // empty for none
