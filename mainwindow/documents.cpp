#include "mainwindow/documents.h"

#include <QTextBlockFormat>

#include "core/database.h"
#include "core/references.h"
#include "editor/images.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "packages/encryption.h"

namespace {

struct Page {
    int DBID;
    QString title, created, modified, html;
    bool encrypted;
};

std::optional<Page> readPage(KavettaM &w, int DBID) {
    const Row row = Database(w.DBName).row(
        "select docID, docDisplayName, docCrDate, docModDate, docData from DocObj where docID=:DBID limit 1", {{"DBID", DBID}});
    if (row.isEmpty()) return {};
    const auto plain = Decrypt::DecryptData(w, row[4].toByteArray());
    if (!plain) return {};
    return Page{row[0].toInt(),      row[1].toString(),          row[2].toString(),
                row[3].toString(), QString::fromUtf8(*plain), Encrypt::isEncrypted(row[4].toByteArray())};
}

void show(KavettaM &w, QTextDocument *document, const QString &html) {
    Image::InsertAsResource(w, ScanForCIDs(html), document);  // first: the pictures are looked up while the page is set
    document->setHtml(html);
}

}  // namespace

QString Doc::GetDocDataOnly(KavettaM &w, int DBID) {
    const Row row = Database(w.DBName).row("select docData from DocObj where docID=:DBID limit 1", {{"DBID", DBID}});
    if (row.isEmpty()) return "";
    const auto plain = Decrypt::DecryptData(w, row[0].toByteArray(), Decrypt::OnFailure::Silent);
    return plain ? QString::fromUtf8(*plain) : "PasswdDidNotMatch";
}

bool Doc::GetDocDataForEdit(KavettaM &w, int DBID, bool AppendMode) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.chkDocEditEncrypt->setChecked(false);
    gui.chkDocEditSaveAsNote->setChecked(false);
    const auto page = readPage(w, DBID);
    if (!page) return false;
    gui.chkDocEditEncrypt->setChecked(page->encrypted);
    QTextDocument *document = gui.txtDocEditor->document();
    if (AppendMode) {
        Image::InsertAsResource(w, ScanForCIDs(page->html), document);
        QTextCursor end(document);
        end.movePosition(QTextCursor::End);
        QTextBlockFormat newPage;
        newPage.setPageBreakPolicy(QTextFormat::PageBreak_AlwaysBefore);
        end.insertBlock(newPage);
        end.insertHtml(page->html);
        return true;
    }
    show(w, document, page->html);
    gui.lblDocEditCrDateData->setText(page->created);
    gui.lblDocEditModDateData->setText(page->modified);
    setOpenObject(gui.stabDocEdit, page->DBID);
    gui.txtDocEditTitle->setText(page->title);
    return true;
}

void Doc::GetDocDataForView(KavettaM &w, int DBID, bool InvoiceMode) {
    const Ui_Kavetta &gui = w.KVGui;
    QTextEdit *viewer = InvoiceMode ? gui.txtInvoiceViewer : gui.txtDocViewer;
    viewer->clear();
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
