#include "editor/clipboard_commands.h"

#include <QClipboard>
#include <QKeyEvent>
#include <QMimeData>
#include <QTextEdit>
#include <QWebEngineView>

#include "core/references.h"
#include "editor/edit.h"
#include "editor/images.h"
#include "editor/insert_images.h"
#include "editor/richtext.h"
#include "mainwindow/kavettam.h"
#include "tree/copy.h"

namespace {

// Inserts the formatted or plain text of the clipboard. False when it holds none, but perhaps a picture.
bool pasteText(KavettaM &w, QTextEdit *editor) {
    const QMimeData *clipboard = QApplication::clipboard()->mimeData();
    if (!clipboard->urls().value(0).toLocalFile().isEmpty()) return false;  // a file manager adds the address as text
    if (clipboard->hasHtml()) {
        if (harmless(clipboard->html()).isEmpty()) return false;
        const QString html = withOwnPictures(w, Edit::GetActiveEditor(w).DBID, clipboard->html());
        const QTextDocumentFragment text = harmless(html);
        Image::InsertAsResource(w, ScanForCIDs(html), editor->document());
        editor->textCursor().insertFragment(text);
    } else if (clipboard->hasText()) {
        editor->insertPlainText(clipboard->text());
    } else {
        return false;
    }
    editor->ensureCursorVisible();
    return true;
}

class PasteKey : public QObject {
public:
    explicit PasteKey(KavettaM &w) : QObject(&w), w(w) {}

    bool eventFilter(QObject *target, QEvent *event) override {
        if (event->type() != QEvent::KeyPress || !static_cast<QKeyEvent *>(event)->matches(QKeySequence::Paste))
            return false;
        auto *editor = static_cast<QTextEdit *>(target);
        if (editor != Edit::editorAbove(w) || editor->isReadOnly()) return false;
        guard(w, [&] {
            if (!pasteText(w, editor)) w.on_actionEditPasteImage_triggered();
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
    if (QTextEdit *editor = Edit::editorAbove(*this)) pasteText(*this, editor);
}
