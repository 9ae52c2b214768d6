#include <QMessageBox>
#include <QRegularExpression>
#include <QTextBlock>

#include "editor/edit.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

static const char *const found = "found";  // the place that the last search has marked

// The words with any capitals. The Turkish ones of i are İ and I, which for Qt are other letters.
static QRegularExpression anyCapitals(QString text) {
    for (const ushort letter : {0x49, 0x130, 0x131}) text.replace(QChar(letter), 'i');
    return QRegularExpression(QRegularExpression::escape(text).replace('i', "[i\u0131\u0130]"),
                              QRegularExpression::CaseInsensitiveOption);
}

static bool findIn(KavettaM &w, QTextEdit *editor, const QString &text, QTextDocument::FindFlags direction = {}) {
    if (text.isEmpty() || !editor->find(anyCapitals(text), direction)) return false;
    forgetOfText(w);  // that the last one was missing
    const QTextCursor place = editor->textCursor();
    editor->setProperty(found, QPoint(place.anchor(), place.position()));
    return true;
}

QTextCursor Edit::chosen(const QTextEdit &editor) {
    QTextCursor selection = editor.textCursor();
    if (editor.property(found) == QPoint(selection.anchor(), selection.position())) selection.clearSelection();
    return selection;
}

// Searches the web page or the editor that is shown, from the caret on. True unless an editor was searched in vain.
static bool search(KavettaM &w, QTextDocument::FindFlags direction = {}) {
    if (Edit::GetActiveEditor(w).DBID == -2) {
        w.GetActiveWeb().second->findText(w.EditFindStr);
        return true;
    }
    QTextEdit *editor = Edit::editorAbove(w, 16);
    return !editor || findIn(w, editor, w.EditFindStr, direction);
}

static void tellMissing(KavettaM &w, const QString &text) {
    if (!text.isEmpty()) tellOfText(w, GetMsgText(3208).replace("_Text_", text));
}

void KavettaM::FindIn() {
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    const auto text = prompt(*this, GetMsgHTML(3159), item ? item->text(0) : QString());
    if (!text) return;
    EditFindStr = *text;
    if (search(*this)) return;
    FindDirection = 1;
    if (!search(*this, QTextDocument::FindBackward)) tellMissing(*this, *text);
}

void KavettaM::FindNextIn() {
    if (EditFindStr.isEmpty()) return FindIn();
    if (!search(*this)) FindDirection = 1;
}

void KavettaM::FindPreviousIn() {
    if (EditFindStr.isEmpty()) return FindIn();
    if (search(*this, QTextDocument::FindBackward)) return;
    FindDirection = 0;
    QMessageBox(QMessageBox::NoIcon, ProgramName, "...reached begin, searching forward now...", QMessageBox::Ok, this)
        .exec();
}

void KavettaM::on_actionEditFind_triggered(bool) { FindIn(); }
void KavettaM::on_actionWebFindInPage_triggered(bool) { FindIn(); }
void KavettaM::on_actionEditFindNext_triggered(bool) { FindNextIn(); }

void KavettaM::on_actionEditReplace_triggered(bool) {
    KVGui.tabMainL->show();
    KVGui.tabMainL->setCurrentWidget(KVGui.tabSearchAndReplace);
    KVGui.txtReplaceSearchFor->setFocus();
    KVGui.txtReplaceSearchFor->selectAll();
}

// Searching takes a blank that keeps words together for any other.
static QString withPlainBlanks(QString text) { return text.replace(QChar::Nbsp, ' '); }

void KavettaM::on_btnReplace_clicked(bool) {
    const QString text = withPlainBlanks(KVGui.txtReplaceSearchFor->text());
    QTextEdit *editor = text.isEmpty() ? nullptr : Edit::editorToWrite(*this);
    if (!editor) return;
    const QString chosen = withPlainBlanks(editor->textCursor().selectedText());
    if (!chosen.isEmpty() && anyCapitals(text).match(chosen).captured() == chosen)
        editor->insertPlainText(KVGui.txtReplaceWith->text());
}

void KavettaM::on_btnReplaceFindNext_clicked(bool) {
    QTextEdit *editor = Edit::editorAbove(*this);
    const QString text = KVGui.txtReplaceSearchFor->text();
    if (!editor || text.isEmpty()) return;
    EditFindStr = text;  // for F3
    FindDirection = 0;
    if (!findIn(*this, editor, text) && !findIn(*this, editor, text, QTextDocument::FindBackward))
        tellMissing(*this, text);
}

// From the caret to the end, as one step to undo. Finds what searching finds, whatever its capitals, and replaces only
// what is written exactly so.
void KavettaM::on_btnReplaceAll_clicked(bool) {
    const QString text = withPlainBlanks(KVGui.txtReplaceSearchFor->text()), with = KVGui.txtReplaceWith->text();
    QTextEdit *editor = text.isEmpty() ? nullptr : Edit::editorToWrite(*this);
    if (!editor) return;
    QTextCursor cursor = editor->textCursor();
    int count = 0;
    const int from = cursor.selectionStart();  // what "Find next" has just found is meant, too
    cursor.beginEditBlock();
    for (QTextBlock block = editor->document()->findBlock(from); block.isValid(); block = block.next()) {
        const QString old = withPlainBlanks(block.text());
        const int start = block.position();
        int shift = 0;
        for (int at = old.indexOf(text, qMax(0, from - start), Qt::CaseInsensitive); at >= 0;
             at = old.indexOf(text, at + text.size(), Qt::CaseInsensitive)) {
            if (old.midRef(at, text.size()) != text) continue;
            cursor.setPosition(start + at + shift);
            cursor.setPosition(start + at + shift + text.size(), QTextCursor::KeepAnchor);
            cursor.insertText(with);
            shift += with.size() - text.size();
            ++count;
        }
    }
    cursor.endEditBlock();
    editor->setTextCursor(cursor);
    tellCount(*this, 3402, count);
}

// Find in the open text or page, again in the direction that the last find left behind
void KavettaM::on_xbtnFind_clicked(bool) { FindIn(); }
void KavettaM::on_btnFindNext_clicked(bool) { on_xbtnFindNext_clicked(); }
void KavettaM::on_xbtnFindNext_clicked(bool) {
    if (FindDirection == 0)
        FindNextIn();
    else if (FindDirection == 1)
        FindPreviousIn();
}
