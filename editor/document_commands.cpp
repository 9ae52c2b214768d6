// Making, saving, showing and editing documents, notes and folders
#include "editor/documents.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

void KavettaM::on_actionNewDocument_triggered(bool) { on_xbtnNewDocument_clicked(); }
void KavettaM::on_actionNewNote_triggered(bool) { Doc::CreateNewDocument(*this, Doc::New::Note); }
void KavettaM::on_actionNewFolder_triggered(bool) { Doc::CreateNewDocument(*this, Doc::New::Folder); }

void KavettaM::on_xbtnNewDocument_clicked(bool) { Doc::CreateNewDocument(*this, Doc::New::Document); }
void KavettaM::on_xbtnNewNote_clicked(bool) { Doc::CreateNewDocument(*this, Doc::New::Note); }
void KavettaM::on_xbtnNewFolder_clicked(bool) { Doc::CreateNewDocument(*this, Doc::New::Folder); }

// These make what the box for notes says.
void KavettaM::on_btnCreateNewDocument_clicked(bool) { Doc::CreateNewDocument(*this); }
void KavettaM::on_btnNewDocument_clicked(bool) { on_btnCreateNewDocument_clicked(); }

void KavettaM::on_btnSaveDoc_clicked(bool) { savePage(*this, KVGui.stabDocEdit); }

void KavettaM::on_btnDocEditViewAndTest_clicked(bool) {
    if (!Saves->saveNow(KVGui.stabDocEdit) || !turnTo(*this, KVGui.stabDocView, openObject(KVGui.stabDocEdit))) return;
    KVGui.txtDocViewer->setFocus();  // for its keys; the next button would begin a new document
}

void KavettaM::on_actionDocViewEdit_triggered(bool) {
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(*this, openObject(KVGui.stabDocView));
    if (!item) return;
    KVGui.tvKavetta->goTo(item);
    KVObject::EditObj(*this, false);
}

void KavettaM::on_btnDocumentEditDelete_clicked(bool) { deleteShown(*this, KVGui.stabDocEdit); }
