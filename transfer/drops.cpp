// What is dropped on the window. Every drop counts as a copy: a program that were told "moved" might delete the
// original.
#include <QDropEvent>
#include <QMimeData>
#include <QTimer>

#include "mainwindow/kavettam.h"

static void collect(KavettaM &w, const QMimeData *dropped) {
    for (const QUrl &url : dropped->urls()) {
        const QString path = url.isLocalFile() ? url.toLocalFile() : url.toString();
        w.KVGui.lstDroppedFiles->addItem(path);
        w.DroppedFiles << path;
    }
}

static void acceptCopy(QDropEvent *event) {
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

void KavettaM::lstDroppedFiles_dragEnterEvent(QDragEnterEvent *event) { acceptCopy(event); }
void KavettaM::lstDroppedFiles_dragMoveEvent(QDragMoveEvent *event) { acceptCopy(event); }
void KavettaM::lstDroppedFiles_dropEvent(QDropEvent *event) {
    if (!event->mimeData()->hasUrls()) return event->ignore();
    collect(*this, event->mimeData());
    acceptCopy(event);
}

void KavettaM::txtSearchFor_dragEnterEvent(QDragEnterEvent *event) { acceptCopy(event); }
void KavettaM::txtSearchFor_dragMoveEvent(QDragMoveEvent *event) { acceptCopy(event); }
void KavettaM::txtSearchFor_dropEvent(QDropEvent *event) {
    acceptCopy(event);
    if (!event->mimeData()->hasUrls()) return;
    KVGui.tabMainL->setCurrentWidget(KVGui.tabTreeView);  // where they can be seen then
    collect(*this, event->mimeData());
    // The program that the files come from stands still until the drop has ended.
    QTimer::singleShot(0, this, [this] { guard(*this, [this] { on_btnImportDropped_clicked(); }); });
}
