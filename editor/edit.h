#pragma once

#include <QTextBlock>
#include <QTextCursor>
#include <QTextListFormat>

class KavettaM;
class QTextDocument;
class QTextEdit;
class QTreeWidgetItem;

// The rich-text editor in which the user works, and what the commands of the window do to its text. One undo takes
// back one command, and a command changes no more of the text's format than its name says.
namespace Edit {

struct ActiveEditor {
    int DBID;              // the open object; 16 for the don't-forget page, 99 for the preview of styles, -1 for none
    QTextEdit *txtEditor;  // none on a page without text. The web page is -2: GetActiveWeb gives its view.
};

ActiveEditor GetActiveEditor(KavettaM &w);
// The active editor when its identifier lies above the limit, else null: most commands then do nothing. Look it up
// once, before a dialog opens, and use it after.
QTextEdit *editorAbove(KavettaM &w, int limit = 15);
// The same for commands that write, and that change the look. On a page that only shows its text, the first get none,
// and the second are told that their change isn't kept: a PDF of the page may want it.
QTextEdit *editorToWrite(KavettaM &w);
QTextEdit *editorToFormat(KavettaM &w, int limit = 15);

// Of what is selected, whichever way, or of what is typed next
QTextCharFormat formatOf(const QTextEdit &editor);

// For the selected text, or for what is typed next. Qt's own functions leave text from HTML in its old font.
void mergeFormat(QTextEdit *editor, const QTextCharFormat &change);

void useFontSettings(KavettaM &w);  // for text that has no font of its own, in every editor
// Brings the fonts in line with the font settings and the user's list of replacements; without an editor it does
// nothing.
void EnforceFontSettings(KavettaM &w, QTextEdit *editor);
QString newText(KavettaM &w, const QString &html);  // the first words of a new object, in the user's fonts
void ApplyFontReplacement(KavettaM &w);  // the user's list of fonts and what replaces them, in the active editor

// Begins with the color that is there, white for none. Invalid when the dialog was cancelled.
QColor askColor(KavettaM &w, const QString &title, const QBrush &now);
void ChangeTextColor(KavettaM &w);
void ChangeTextBackgroundColor(KavettaM &w);
void ChangePageBackgroundColor(KavettaM &w);

// A horizontal line is a paragraph without words: any in it would be missing from the stored page.
void insertLine(QTextCursor cursor);
void keepOffLine(QTextEdit *editor);  // gives what was just written into one a paragraph of its own

// Typing is undone word by word, Enter ends a list and a heading, Tab and Shift+Tab change the level of an item, a link
// ends with its last letter, and the right mouse button moves the caret. No click moves the page.
void connectInput(KavettaM &w, QTextEdit *editor);
void tellLinks(QTextEdit *editor);  // shows where the link under the mouse leads

// Office programs give columns widths that suit their own fonts. Here they get as wide as their words.
void fitColumns(QTextDocument *document);

QTextListFormat listFormat(QTextListFormat::Style style);
void indent(QTextEdit *editor, int direction);  // the chosen paragraphs by one step; items change their level
void leaveLists(QTextCursor cursor);            // the paragraphs that it touches

// What is selected, for commands that change paragraphs. A triple click selects up to the beginning of the next one,
// which the user doesn't mean.
QTextCursor paragraphs(const QTextEdit *editor);
QVector<QTextBlock> blocks(const QTextCursor &paragraphs);  // one by one; in a table only those of the chosen cells

// The selection, unless it only shows what a search has found
QTextCursor chosen(const QTextEdit &editor);

void InsertAsLink(KavettaM &w);  // to the object selected in the tree
void linkTo(KavettaM &w, const QTreeWidgetItem *item);
void InsertAsURL(KavettaM &w);
void InsertDateTimeStamp(KavettaM &w);

}  // namespace Edit
