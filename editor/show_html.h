#pragma once

#include <QTextCursor>

#include "core/richtext.h"

class KavettaM;
class QTextEdit;

// All HTML that doesn't stand in the program itself comes onto the pages of the window through here, whoever wrote it,
// with the stored pictures that it names. Reading them may ask for their password, and touches no page; showing the
// text asks nothing.
struct TextWithPictures {
    QString html;
    QVector<RichText::Picture> pictures;
};
TextWithPictures readPictures(KavettaM &w, const QString &html);
void showHtml(QTextEdit *page, const TextWithPictures &text);      // in place of what is there
void showHtml(KavettaM &w, QTextEdit *page, const QString &html);  // the same, which a person who writes can take back
// In the text that is there. The pictures are copied for the object of that page, so that they last and are sent as
// long as it does and is.
using Insert = std::function<void(const QTextCursor &place, const QString &html)>;
void showHtml(KavettaM &w, const QTextCursor &place, const QString &html, const Insert &insert = RichText::insertHtml);

// Takes the color of its page from a stranger's text that was just shown, or the user would write black on black there.
void clearPageColor(QTextDocument *text);

// Qt would give the words the look of what the caret stood in before, and a mail that of the link in the one before.
void setWords(QTextEdit *editor, const QString &text);

// What can be pasted there. From a web page or another program come text, formats, tables and pictures that lie in the
// HTML, but nothing that would be fetched from elsewhere when the text is shown or sent, and no link that runs
// something.
std::unique_ptr<QTextDocument> pieceFor(const QTextCursor &place, const QString &html, Pictures pictures);

void prepareEditor(QTextEdit *editor);  // before it shows anything
