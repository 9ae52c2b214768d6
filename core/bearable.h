#pragma once

#include <QString>

class QTextDocument;

// Makes HTML that Qt can bear, from what writtenAnew() gives: without what keeps it busy for minutes, such as tables in
// tables in tables or lines that are kilometers high. What newsletters hide goes, too.
//
// Headings that the editor wrote become paragraphs, whose state tells the level: Qt would show them in the size of
// their tag, whatever size their words have.
QString bearable(const QString &html);
constexpr int headingState = 100;  // and the level

// Of a text that is too long for one page, the last paragraphs stay in it and don't show. Gives whether there are such.
bool hideEndless(QTextDocument &page);
