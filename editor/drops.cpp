// What is dropped on the texts that are being written
#include <QDropEvent>
#include <QTextEdit>

#include "editor/clipboard_commands.h"
#include "editor/insert_images.h"
#include "mainwindow/kavettam.h"

static void acceptCopy(QDropEvent *event) {
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

// What the editors take is inserted where it was dropped, as if it were pasted. The drag is told "not taken", so that
// nothing leaves the tree.
static void drop(KavettaM &w, QTextEdit *editor, QDropEvent *event) {
    editor->setFocus();
    editor->setTextCursor(editor->cursorForPosition(event->pos()));
    if (!pasteText(w, editor, event->mimeData())) Edit::PasteImageFromMime(w, event->mimeData());
    event->ignore();
}

void KavettaM::txtDocEditor_dragEnterEvent(QDragEnterEvent *event) { acceptCopy(event); }
void KavettaM::txtDocEditor_dragMoveEvent(QDragMoveEvent *event) { acceptCopy(event); }
void KavettaM::txtDocEditor_dropEvent(QDropEvent *event) { drop(*this, KVGui.txtDocEditor, event); }
void KavettaM::txtEmailEditor_dragEnterEvent(QDragEnterEvent *event) { acceptCopy(event); }
void KavettaM::txtEmailEditor_dragMoveEvent(QDragMoveEvent *event) { acceptCopy(event); }
void KavettaM::txtEmailEditor_dropEvent(QDropEvent *event) { drop(*this, KVGui.txtEmailEditor, event); }
void KavettaM::txtTIMEditor_dragEnterEvent(QDragEnterEvent *event) { acceptCopy(event); }
void KavettaM::txtTIMEditor_dragMoveEvent(QDragMoveEvent *event) { acceptCopy(event); }
void KavettaM::txtTIMEditor_dropEvent(QDropEvent *event) { drop(*this, KVGui.txtTIMEditor, event); }
