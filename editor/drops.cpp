// What is dropped on the texts that are being written
#include <QDropEvent>
#include <QTextEdit>

#include "editor/insert_images.h"
#include "mainwindow/kavettam.h"

static void acceptCopy(QDropEvent *event) {
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

// What the editors take is inserted as if it were pasted. The drag is told "not taken", so that nothing leaves the
// tree.
static void paste(KavettaM &w, QTextEdit *editor, QDropEvent *event) {
    editor->setFocus();  // which tells where it goes
    Edit::PasteImageFromMime(w, event->mimeData());
    event->ignore();
}

void KavettaM::txtDocEditor_dragEnterEvent(QDragEnterEvent *event) { acceptCopy(event); }
void KavettaM::txtDocEditor_dragMoveEvent(QDragMoveEvent *event) { acceptCopy(event); }
void KavettaM::txtDocEditor_dropEvent(QDropEvent *event) { paste(*this, KVGui.txtDocEditor, event); }
void KavettaM::txtEmailEditor_dragEnterEvent(QDragEnterEvent *event) { acceptCopy(event); }
void KavettaM::txtEmailEditor_dragMoveEvent(QDragMoveEvent *event) { acceptCopy(event); }
void KavettaM::txtEmailEditor_dropEvent(QDropEvent *event) { paste(*this, KVGui.txtEmailEditor, event); }
void KavettaM::txtTIMEditor_dragEnterEvent(QDragEnterEvent *event) { acceptCopy(event); }
void KavettaM::txtTIMEditor_dragMoveEvent(QDragMoveEvent *event) { acceptCopy(event); }
void KavettaM::txtTIMEditor_dropEvent(QDropEvent *event) { paste(*this, KVGui.txtTIMEditor, event); }
