#pragma once

#include <QString>

// HTML that was written anew, without what keeps Qt busy for minutes, such as tables in tables in tables or a page
// that is kilometers high. What newsletters hide goes, too.
//
// Headings that the editor wrote become paragraphs, whose state tells the level: Qt would show them in the size of
// their tag, whatever size their words have.
QString bearable(const QString &html);
constexpr int headingState = 100;  // and the level
