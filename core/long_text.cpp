/*
 * Measures texts by what has to be laid out and cuts those that are too long. lengthOf() decides
 * and beginningOf() cuts, both with the pictures that picturesIn() finds, so that embedded data
 * neither counts nor gets torn. shortened() and withoutFlood() differ in their limits and in how
 * much they keep.
 */
#include "core/long_text.h"

#include <QRegularExpression>

static constexpr int lineEnd = 10;

// A match runs from "<img" to the end of the data, before the closing quote. The "*+" gives no
// letters back, which spares the search detours through long data.
static QRegularExpressionMatchIterator picturesIn(const QString &html) {
    static const QRegularExpression picture("<img\\b[^<>]*?=\\s*[\"']data:image/[^\"'<>]*+",
                                            QRegularExpression::CaseInsensitiveOption);
    return picture.globalMatch(html);
}

qint64 lengthOf(const QString &text, TextForm form) {
    qint64 letters = text.size();
    // The line end is in the size already, so nine more come to it: "ab\n" counts as 12.
    if (form == TextForm::Plain) return letters + (lineEnd - 1) * qint64(text.count('\n'));
    for (auto pictures = picturesIn(text); pictures.hasNext();) letters -= pictures.next().capturedLength();
    return letters;
}

static QString beginningOfPlain(const QString &text, int letters) {
    int end = 0;
    for (; end < text.size() && letters > 0; ++end) letters -= text[end] == '\n' ? lineEnd : 1;
    return text.left(end) + "\n...";
}

QString beginningOf(const QString &text, TextForm form, int letters) {
    if (form == TextForm::Plain) return beginningOfPlain(text, letters);
    int end = letters;
    // Each picture that begins before the cut moves it on by its length: with 100 letters and a
    // picture of 5,000 at 40, the cut is at 5,100.
    for (auto pictures = picturesIn(text); pictures.hasNext();) {
        const QRegularExpressionMatch picture = pictures.next();
        if (picture.capturedStart() >= end) break;
        end += picture.capturedLength();
    }
    // A cut inside a tag moves to before its "<".
    const int tag = text.lastIndexOf('<', end);
    if (tag >= 0 && text.indexOf('>', tag) >= end) end = tag;
    return text.left(end) + "<p>...</p>";
}

QString shortened(const QString &text, TextForm form) {
    return lengthOf(text, form) <= longText ? text : beginningOf(text, form, longText);
}

QString withoutFlood(const QString &text, TextForm form) {
    const int most = form == TextForm::Html ? 2'000'000 : 5'000'000;
    // What is over the limit keeps a tenth of it: 200,000 letters of a page.
    return lengthOf(text, form) <= most ? text : beginningOf(text, form, most / 10);
}

bool canBePasted(const QString &text) {
    constexpr int mostLines = 1'000'000;  // any tag can begin one
    return text.count('\n') + text.count('<') <= mostLines;
}
