#include "mainwindow/documents.h"

#include <QTextBlockFormat>
#include <QTextDocumentFragment>

#include "core/html.h"
#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/references.h"
#include "editor/edit.h"
#include "editor/images.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "packages/encryption.h"
#include "tree/tree.h"

namespace {

struct Page {
    int DBID;
    QString title, created, modified, html;
    bool encrypted;
};

std::optional<Page> readPage(KavettaM &w, int DBID) {
    const Row row = Database(w.DBName).row(
        "select docID, docDisplayName, docCrDate, docModDate, docData from DocObj where docID=:DBID limit 1",
        {{"DBID", DBID}});
    if (row.isEmpty()) return {};
    const auto plain = Decrypt::DecryptData(w, row[4].toByteArray());
    if (!plain) return {};
    return Page{row[0].toInt(),    row[1].toString(),         row[2].toString(),
                row[3].toString(), QString::fromUtf8(*plain), Encrypt::isEncrypted(row[4].toByteArray())};
}

void show(KavettaM &w, QTextDocument *document, const QString &html) {
    Image::InsertAsResource(w, ScanForCIDs(html), document);  // first: the pictures are looked up while the page is set
    document->setHtml(tamed(html));
}

// From now on, changes are counted.
void pageIsStored(const Ui_Kavetta &gui) {
    gui.txtDocEditor->document()->setModified(false);
    gui.txtDocEditTitle->setModified(false);
}

}  // namespace

bool Doc::isChanged(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const QTextDocument *text = gui.txtDocEditor->document();
    if (openObject(gui.stabDocEdit) < 0) return text->isModified() && !text->isEmpty();
    return text->isModified() || gui.txtDocEditTitle->isModified();
}

bool Doc::mayLeavePage(KavettaM &w) {
    if (!isChanged(w)) return true;
    const Ui_Kavetta &gui = w.KVGui;
    const bool isNew = openObject(gui.stabDocEdit) < 0;
    const QString title = isNew ? "Untitled" : gui.txtDocEditTitle->text().toHtmlEscaped();
    const auto save = askToSave(w, GetMsgHTML(9103).replace("_Title_", title));
    if (!save || !*save) return save.has_value();
    const QTreeWidgetItem *current = gui.tvKavetta->currentItem();
    const int chosen = current ? itemId(current) : -1;
    isNew ? CreateNewDocument(w) : SaveDoc(w);
    gui.tvKavetta->setCurrentItem(KVTree::TreeViewNodeSearchByID(w, chosen));  // saving went to the page's own item
    return !isChanged(w);                                                      // no title, no document
}

QString Doc::GetDocDataOnly(KavettaM &w, int DBID) {
    const Row row = Database(w.DBName).row("select docData from DocObj where docID=:DBID limit 1", {{"DBID", DBID}});
    if (row.isEmpty()) return "";
    const auto plain = Decrypt::DecryptData(w, row[0].toByteArray(), Decrypt::OnFailure::Silent);
    return plain ? QString::fromUtf8(*plain) : "PasswdDidNotMatch";
}

bool Doc::GetDocDataForEdit(KavettaM &w, int DBID, bool AppendMode) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!AppendMode && !mayLeavePage(w)) return false;
    const auto page = readPage(w, DBID);  // not earlier: it may be the one that was just saved
    if (!page) return false;
    QTextDocument *document = gui.txtDocEditor->document();
    if (AppendMode) {  // the page that is open keeps its kind, and its encryption with what is added
        if (page->encrypted) gui.chkDocEditEncrypt->setChecked(true);
        Image::InsertAsResource(w, ScanForCIDs(page->html), document);
        QTextCursor end(document);
        end.movePosition(QTextCursor::End);
        QTextBlockFormat newPage;
        newPage.setPageBreakPolicy(QTextFormat::PageBreak_AlwaysBefore);
        end.insertBlock(newPage);
        end.insertHtml(tamed(page->html));
        return true;
    }
    gui.chkDocEditEncrypt->setChecked(page->encrypted);
    gui.chkDocEditSaveAsNote->setChecked(false);
    gui.txtDocEditor->clear();
    show(w, document, page->html);
    gui.lblDocEditCrDateData->setText(page->created);
    gui.lblDocEditModDateData->setText(page->modified);
    setOpenObject(gui.stabDocEdit, page->DBID);
    gui.txtDocEditTitle->setText(page->title);
    pageIsStored(gui);
    return true;
}

void Doc::GetDocDataForView(KavettaM &w, int DBID, bool InvoiceMode) {
    const Ui_Kavetta &gui = w.KVGui;
    QTextEdit *viewer = InvoiceMode ? gui.txtInvoiceViewer : gui.txtDocViewer;
    viewer->clear();
    if (!InvoiceMode) setOpenObject(gui.stabDocView, 0);
    const auto page = readPage(w, DBID);
    if (!page) return;
    show(w, viewer->document(), page->html);
    gui.actionDocViewDateCreated->setText("Date created: " + page->created);
    gui.actionDocViewDateLastModified->setText("Date last modified: " + page->modified);
    if (InvoiceMode) {
        gui.txtCreateInvoiceTemplate->setText(page->title);
        setOpenObject(gui.txtCreateInvoiceTemplate, page->DBID);
    } else {
        setOpenObject(gui.stabDocView, page->DBID);
    }
}

void Doc::GetDocDataForMailEdit(KavettaM &w, int DBID) {
    const Row row = Database(w.DBName).row("select docData from DocObj where docID=:DBID limit 1", {{"DBID", DBID}});
    w.KVGui.txtEmailEditor->clear();
    if (!row.isEmpty()) show(w, w.KVGui.txtEmailEditor->document(), row[0].toString());
}

void Doc::CreateNewDocument(KavettaM &w, std::optional<New> kind) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    const bool note = kind ? kind == New::Note : gui.chkDocEditSaveAsNote->isChecked(), folder = kind == New::Folder;
    const auto title = prompt(w, GetMsgHTML(folder ? 3163 : note ? 3164 : 3162));
    if (!title) return;
    // Whoever has begun to write on the empty page goes on in the new document.
    const bool begun = openObject(gui.stabDocEdit) < 0 && isChanged(w);
    const QTextDocumentFragment written(begun ? gui.txtDocEditor->document() : nullptr);
    if (!begun && !mayLeavePage(w)) return;

    const QString now = timeStamp();
    gui.tabMainR->show();
    gui.tabMainR->setCurrentIndex(w.tabDocs);
    gui.stabDocs->setCurrentWidget(gui.stabDocEdit);
    setOpenObject(gui.stabDocEdit, 0);
    gui.chkDocEditEncrypt->setChecked(false);
    gui.chkDocEditSaveAsNote->setChecked(note);  // not earlier: it is also what the page before was saved as
    gui.txtDocEditor->clear();
    gui.txtDocEditor->insertHtml(title->toHtmlEscaped());
    if (!title->isEmpty()) gui.txtDocEditor->textCursor().insertBlock();  // the user writes below it
    if (begun) {
        Image::InsertAsResource(w, ScanForCIDs(written.toHtml()), gui.txtDocEditor->document());
        gui.txtDocEditor->textCursor().insertFragment(written);
    }
    Edit::EnforceFontSettings(w, gui.txtDocEditor);
    gui.txtDocEditor->document()->clearUndoRedoStacks();  // nothing of the user's to take back
    gui.txtDocEditTitle->setText(*title);
    gui.lblDocEditCrDateData->setText(now);
    gui.lblDocEditModDateData->setText(now);

    // Its kind and owner are settled by the first save. The tree must know it from the moment it is there.
    const QString html = gui.txtDocEditor->document()->toHtml("utf-8");
    const QTreeWidgetItem *chosen = gui.tvKavetta->currentItem();
    Database db(w.DBName);
    const Object page = addObject(db, chosen ? itemId(chosen) : int(Root::Documents), Entry::Document, *title,
                                  {{"docBelongsToID", Root::New},
                                   {"docSizeExclAttachments", html.size()},
                                   {"docSizeInclAttachments", html.size()},
                                   {"docCrDate", now},
                                   {"docModDate", now},
                                   {"docAttachmentIDs", "0"},
                                   {"docData", html}});
    setOpenObject(gui.stabDocEdit, page.id);
    gui.tvKavetta->setCurrentItem(showNew(w, page, folder ? "_folder.png" : note ? "_note.png" : "_document.png"));
    pageIsStored(gui);
}

void Doc::SaveDoc(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const int DBID = openObject(gui.stabDocEdit);
    if (DBID < 0) return message(w, 3002);
    if (isRoot(DBID)) return;
    const QString title = NameSanatize(gui.txtDocEditTitle->text());
    const int docType = gui.chkDocEditSaveAsNote->isChecked() ? Entry::Note : Entry::Document;
    const bool encrypt = gui.chkDocEditEncrypt->isChecked();
    QString data = gui.txtDocEditor->document()->toHtml("utf-8");
    if (encrypt) data = QString::fromUtf8(Encrypt::EncryptData(w, data.toUtf8()));

    Database db(w.DBName);
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    const QVariant owner = item && item->parent()
                               ? itemId(item->parent())
                               : db.value("select docBelongsToID from DocObj where docID=:DBID", {{"DBID", DBID}});
    const int changed = db.run(
        "update DocObj set docType=:docType, docBelongsToID=:docBelongsToID, "
        "docSizeExclAttachments=:size, docSizeInclAttachments=:size, "
        "docnofAttachments=:docnofAttachments, docDisplayName=:docDisplayName, "
        "docModDate=:docModDate, docAttachmentIDs='0', docData=:docData where docID=:DBID",
        {{"docType", docType},
         {"docBelongsToID", owner},
         {"size", data.size()},
         {"docnofAttachments", item ? item->childCount() : 0},
         {"docDisplayName", title},
         {"docModDate", timeStamp()},
         {"docData", data},
         {"DBID", DBID}});
    if (changed == 0)
        throw Failure(
            "This page is no longer in the database, so it was not saved. Copy its text into a new document.");
    pageIsStored(gui);
    if (item) {
        gui.tvKavetta->setCurrentItem(item);
        item->setText(0, title);
        item->setData(0, TypeRole, docType);
        if (docType == Entry::Note) KVTree::ChangeIcon(w, "_note.png");
    }
    if (encrypt && !Encrypt::EncryptTreeItem(w, DBID, docType, w.PasswdPrivate)) message(w, 3023);  // its pictures
}
