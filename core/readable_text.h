#pragma once

#include <QByteArrayMatcher>
#include <QString>
#include <QVector>

// Whether a person finds the words in the text: with any capitals, with "ss" for "ß", with or without the dot of a
// Turkish i, with an accent that stands as a sign of its own, as in the file names of some systems, and "Mum_s poems"
// by "Mum's".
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
    struct Target {
        QString words;
        QByteArrayMatcher letters;  // the longest piece of them that has one form only
        bool areAll;
    };
    QVector<Target> targets;
};
