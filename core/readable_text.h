#pragma once

#include <QByteArrayMatcher>
#include <QString>

// Looks for a text in what a person reads of a stored value: without markup, whatever the capitals and the breaks of
// lines. Where a link leads counts as read. Made for gigabytes: one pass over the stored bytes.
class ReadableText {
public:
    explicit ReadableText(const QString &target);
    enum Form { Plain, Html };
    bool isIn(const QByteArray &stored, Form form) const;  // never in an encrypted value

private:
    const QString target;
    const QByteArrayMatcher letters;  // the longest piece of it that every capital and small letter has in one form
    const bool areAll;
};
