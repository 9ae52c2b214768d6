#pragma once

#include <QStringList>

class QWidget;

// Gives the widgets, actions and menus below the window their starting texts, tool tips and keys, which
// widget_texts.tsv lists. Returns the lines of that list whose object is missing or cannot take the text.
// Throws a Failure when there is no usable language pack.
QStringList SetLang(QWidget &window);
