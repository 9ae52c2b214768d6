#pragma once

#include <QString>
#include <functional>
#include <limits>

class QTextDocument;

// Which pictures a text keeps, and with them all that is fetched from elsewhere when the text is shown or sent. Links
// that run something go with those.
enum class Pictures {
    Any,       // a page of the user's own
    Enclosed,  // taken over from a web page or another program: those that come with the text
    None       // shown where Qt opens any file that the text names: tool tips, labels and message boxes
};

// HTML from anywhere, as Qt's rich text can take it: the same words and formats, but without what keeps it busy for
// minutes, such as tables in tables in tables, one word of a million letters or a cell margin of a kilometer. All HTML
// that doesn't stand in the program itself goes through here before it is set; a page that the editor wrote comes out
// as it was, once bringBackFormats() has made headings of the paragraphs that stand for them: Qt would show those in
// the size of their tag, whatever size their words have. It also gives lists the signs that other programs give to each
// item, so that they stay when the page is stored.
QString tamed(const QString &html, Pictures pictures = Pictures::Any);
void bringBackFormats(QTextDocument &page, int from = 0, int to = std::numeric_limits<int>::max());
// Plain text with breaks in lines that are thousands of letters long: Qt would need minutes for one of some megabytes.
QString tamedText(const QString &text);

// Changes the tags and leaves the words alone. For HTML that Qt wrote, whose words hold neither "<" nor ">".
QString withTags(const QString &html, const std::function<void(QString &tag)> &change);

// Whether a mail comes with words alone: many programs add a page then that is empty.
inline bool hasNoPage(const QString &html) { return html.trimmed().size() < 26; }

QString wordsOf(const QTextDocument &page);  // one line for each paragraph; pictures leave no mark
QString wordsOf(const QString &html);
QString tipOf(const QString &html);  // its beginning, for a tool tip
