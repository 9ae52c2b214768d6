#pragma once

#include <QByteArrayMatcher>
#include <QString>

// Whether a person finds the words in the text: with any capitals, with "ss" for "ß", with or without the dot of a
// Turkish i, and with an accent that stands as a sign of its own, as in the file names of some systems.
bool isWordIn(const QString &text, const QString &words);

// The text without what isWordIn overlooks, but for the capitals
QString plainSpelling(const QString &text);

// Looks for a text in what a person reads of a stored value: without markup, whatever the capitals and the breaks of
// lines. Where a link leads counts as read. Made for gigabytes: one pass over the stored bytes.
class ReadableText {
public:
    explicit ReadableText(const QString &target);
    enum Form { Plain, Html };
    bool isIn(const QByteArray &stored, Form form) const;  // never in an encrypted value

private:
    const QString target;
    const QByteArrayMatcher letters;  // the longest piece of it that has one form only
    const bool areAll;
};
