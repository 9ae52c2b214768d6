#include "editor/clipboard_commands.h"

#include <QClipboard>
#include <QKeyEvent>
#include <QMimeData>
#include <QTextBlock>
#include <QTextEdit>
#include <QTextList>
#include <QWebEngineView>

#include "editor/edit.h"
#include "editor/insert_images.h"
#include "editor/show_html.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "tree/copy.h"

// Those of web pages and office programs lie elsewhere, and most of them can be copied one by one.
static void tellMissingPictures(KavettaM &w, const QString &from, const QTextDocumentFragment &taken) {
    static const QRegularExpression picture("<img\\b", QRegularExpression::CaseInsensitiveOption);
    const int missing = from.count(picture) - taken.toHtml().count(picture);
    if (missing > 0) tellCount(w, 3401, missing);
}

// Items that are pasted into a list belong to it, and those of lists in them stay below them.
static void joinList(QTextList *list, const QTextCursor &pasted, int from) {
    if (!list) return;
    int outermost = 0;
    for (QTextBlock block = pasted.document()->findBlock(from).next();
         block.isValid() && block.position() <= pasted.position(); block = block.next()) {
        const QTextList *own = block.textList();
        if (!own || own == list) continue;
        if (!outermost) outermost = own->format().indent();
        if (own->format().indent() <= outermost) list->add(block);
    }
}

bool pasteText(KavettaM &w, QTextEdit *editor, const QMimeData *copied) {
    if (!copied->urls().value(0).toLocalFile().isEmpty()) return false;  // a file manager adds the address as text
    if (copied->hasHtml()) {
        const QString whole = copied->html();
        QTextDocumentFragment text = harmless(whole);
        if (text.isEmpty()) return false;
        const QString html = withOwnPictures(w, Edit::GetActiveEditor(w).DBID, whole);
        if (html != whole) text = harmless(html);
        QTextCursor caret = editor->textCursor();
        const int from = caret.selectionStart();
        QTextList *list = caret.currentList();
        showHtml(w, caret, text);
        caret.joinPreviousEditBlock();  // not earlier: the text knows its tables only when it is whole
        joinList(list, caret, from);
        Edit::fitColumns(editor->document());
        caret.endEditBlock();
        tellMissingPictures(w, html, text);
    } else if (copied->hasText()) {
        editor->insertPlainText(copied->text());
    } else {
        return false;
    }
    editor->ensureCursorVisible();
    return true;
}

namespace {

class PasteKey : public QObject {
public:
    explicit PasteKey(KavettaM &w) : QObject(&w), w(w) {}

    bool eventFilter(QObject *target, QEvent *event) override {
        if (event->type() != QEvent::KeyPress || !static_cast<QKeyEvent *>(event)->matches(QKeySequence::Paste))
            return false;
        auto *editor = static_cast<QTextEdit *>(target);
        if (editor != Edit::editorAbove(w) || editor->isReadOnly()) return false;
        guard(w, [&] {
            if (!pasteText(w, editor, QApplication::clipboard()->mimeData())) w.on_actionEditPasteImage_triggered();
        });
        return true;
    }

private:
    KavettaM &w;
};

}  // namespace

void takeOverPasting(KavettaM &w) {
    auto *key = new PasteKey(w);
    for (auto *editor : w.findChildren<QTextEdit *>())
        if (editor->acceptRichText()) editor->installEventFilter(key);
}

void KavettaM::on_actionCopySourceToClipboard_triggered(bool) {
    if (QTextEdit *editor = Edit::editorAbove(*this)) QApplication::clipboard()->setText(editor->toHtml());
}

// The scratch pad is no page, but its menu has these three commands too.
static bool isInScratchPad(const KavettaM &w) { return w.focusWidget() == w.KVGui.txtScratchPad; }

void KavettaM::on_actionEditCopy_triggered(bool) {
    if (isInScratchPad(*this)) return KVGui.txtScratchPad->copy();
    const Edit::ActiveEditor active = Edit::GetActiveEditor(*this);
    if (active.DBID == -2)
        GetActiveWeb().second->triggerPageAction(QWebEnginePage::Copy);
    else if (active.txtEditor)
        active.txtEditor->copy();
}

void KavettaM::on_actionEditCut_triggered(bool) {
    if (isInScratchPad(*this)) return KVGui.txtScratchPad->cut();
    if (QTextEdit *editor = Edit::GetActiveEditor(*this).txtEditor) editor->cut();
}

void KavettaM::on_actionEditPasteText_triggered(bool) {
    if (isInScratchPad(*this)) return KVGui.txtScratchPad->paste();
    if (QTextEdit *editor = Edit::editorAbove(*this)) pasteText(*this, editor, QApplication::clipboard()->mimeData());
}
