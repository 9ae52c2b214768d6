#pragma once

#include <QString>
#include <QVector>
#include <functional>

// HTML from anywhere is written anew, from what was understood of it: known tags, attributes and styles, with harmless
// values. So Qt and other programs find the same in it as this one.

// Which pictures a text keeps, and with them all that is fetched from elsewhere when the text is shown or sent. Links
// that run something go with those.
enum class Pictures {
    Any,       // a page of the user's own
    Enclosed,  // taken over from a web page or another program: those that come with the text
    None       // shown where Qt opens any file that the text names: tool tips, labels and message boxes
};

// What a text shows, or where it leads
struct Reference {
    QString text;
    bool isLink;
    bool namesObject() const { return text.startsWith("cid:"); }
    int id() const;  // of the object that "cid:1234" names; 0 for all others
};
QVector<Reference> referencesIn(const QString &html);  // in the order of the text

// Gives what stands there from now on. Where that is nothing, a picture goes, and the words of a link are plain ones.
using Change = std::function<QString(const Reference &)>;

QString writtenAnew(const QString &html, Pictures pictures = Pictures::Any, const Change &change = {});

// Whether a mail comes with words alone: many programs add a page then that is empty.
inline bool hasNoPage(const QString &html) { return html.trimmed().size() < 26; }
