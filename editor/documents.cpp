#include "editor/documents.h"

#include <QTextBlockFormat>
#include <QTextDocumentFragment>

#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "editor/edit.h"
#include "editor/insert_images.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/objects.h"
#include "tree/place.h"
#include "tree/tree.h"

namespace {

struct Text {
    int DBID, type;
    QString title, created, modified, html;
    bool encrypted;
};

std::optional<Text> readPage(KavettaM &w, int DBID) {
    const Row row = Database(w.DBName).row(
        "select docID, docType, docDisplayName, docCrDate, docModDate, docData from DocObj where docID=:DBID limit 1",
        {{"DBID", DBID}});
    if (row.isEmpty()) return {};
    const auto text = Decrypt::DecryptText(w, DBID, row["docData"].toByteArray());
    if (!text) return {};
    return Text{row["docID"].toInt(),        row["docType"].toInt(),       row["docDisplayName"].toString(),
                row["docCrDate"].toString(), row["docModDate"].toString(), text->html,
                !text->password.isEmpty()};
}

void showText(KavettaM &w, QTextEdit *page, const QString &html) {
    showHtml(w, page, html);
    Edit::fitColumns(page->document());
    page->document()->clearUndoRedoStacks();
}

void view(KavettaM &w, int DBID) {
    setOpenObject(w.KVGui.stabDocView, DBID);  // first, or the page that is edited would be fetched
    showPage(w, w.KVGui.stabDocView);
    Doc::GetDocDataForView(w, DBID, false);
}

void viewEdited(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const int edited = openObject(gui.stabDocEdit);
    if (gui.stabDocs->currentWidget() == gui.stabDocView && openObject(gui.stabDocView) < 0 && edited > 0)
        Doc::GetDocDataForView(w, edited, false);
}

// A folder that came from the disk stands in the tree alone until somebody writes on it.
void giveRow(KavettaM &w, int DBID) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    Database db(w.DBName);
    if (!item || !db.row("select 1 from DocObj where docID=:DBID", {{"DBID", DBID}}).isEmpty()) return;
    const Object folder = objectOf(item);
    const QString now = timeStamp();
    addObject(db, folder.parent, folder.type, folder.name, {{"docID", DBID}, {"docCrDate", now}, {"docModDate", now}});
}

void edit(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (openObject(gui.stabDocEdit) == DBID) return writeOnPage(w, gui.stabDocEdit);  // where the user left it
    giveRow(w, DBID);
    // What can't be read doesn't bring another page forward, as if that were it.
    if (Doc::GetDocDataForEdit(w, DBID, false) || isChanged(w, gui.stabDocEdit)) writeOnPage(w, gui.stabDocEdit);
}

void append(KavettaM &w, int DBID) {
    if (Doc::GetDocDataForEdit(w, DBID, true)) writeOnPage(w, w.KVGui.stabDocEdit);
}

const Opens documents({Entry::Document, Entry::Note}, view, edit, append);

const HoldsObject viewer([](const Ui_Kavetta &gui) -> Page { return {.widget = gui.stabDocView}; });
const HoldsObject editor([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabDocEdit,
            .editor = gui.txtDocEditor,
            .title = gui.txtDocEditTitle,
            .savesItself = Doc::SaveDoc,
            .clear =
                [](KavettaM &w) {
                    for (QLabel *date : {w.KVGui.lblDocEditCrDateData, w.KVGui.lblDocEditModDateData}) date->clear();
                },
            .encrypt = gui.chkDocEditEncrypt,
            .type = Entry::Document};
});

}  // namespace

QString Doc::GetDocDataOnly(KavettaM &w, int DBID) {
    const Row row = Database(w.DBName).row("select docData from DocObj where docID=:DBID limit 1", {{"DBID", DBID}});
    if (row.isEmpty()) return "";
    const auto text = Decrypt::DecryptText(w, DBID, row["docData"].toByteArray(), Decrypt::OnFailure::Silent);
    return text ? text->html : GetMsgText(3557);
}

bool Doc::GetDocDataForEdit(KavettaM &w, int DBID, bool AppendMode) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!AppendMode && !mayLeave(w, gui.stabDocEdit)) return false;
    const auto page = readPage(w, DBID);  // not earlier: it may be the one that was just saved
    if (!page) return false;
    if (AppendMode) {  // the page that is open keeps its kind, and its encryption with what is added
        if (page->encrypted) gui.chkDocEditEncrypt->setChecked(true);
        QTextBlockFormat newPage;
        newPage.setPageBreakPolicy(QTextFormat::PageBreak_AlwaysBefore);
        append(w, gui.txtDocEditor, page->html, newPage);
        return true;
    }
    gui.chkDocEditEncrypt->setChecked(page->encrypted);
    gui.chkDocEditSaveAsNote->setChecked(page->type == Entry::Note);
    showText(w, gui.txtDocEditor, page->html);
    gui.txtDocEditor->moveCursor(QTextCursor::Start);
    gui.lblDocEditCrDateData->setText(page->created);
    gui.lblDocEditModDateData->setText(page->modified);
    gui.txtDocEditTitle->setText(page->title);
    setOpenObject(gui.stabDocEdit, page->DBID);
    return true;
}

void Doc::GetDocDataForView(KavettaM &w, int DBID, bool InvoiceMode) {
    const Ui_Kavetta &gui = w.KVGui;
    QTextEdit *viewer = gui.txtDocViewer;
    if (InvoiceMode) viewer = gui.txtInvoiceViewer;
    viewer->clear();
    if (!InvoiceMode) setOpenObject(gui.stabDocView, 0);
    const auto page = readPage(w, DBID);
    if (!page) return;
    showText(w, viewer, page->html);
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
    const auto page = readPage(w, DBID);
    if (!page) return;
    if (page->encrypted) w.KVGui.chkEmailSendEncrypt->setChecked(true);  // what was secret stays it on its way
    append(w, w.KVGui.txtEmailEditor, page->html);
}

void Doc::append(KavettaM &w, QTextEdit *editor, const QString &html, const QTextBlockFormat &first) {
    QTextCursor end(editor->document());
    end.movePosition(QTextCursor::End);
    end.beginEditBlock();
    if (!editor->document()->isEmpty()) end.insertBlock(first, QTextCharFormat());
    const int added = end.position();
    showHtml(w, end, html);
    end.endEditBlock();
    editor->moveCursor(QTextCursor::End);  // first, so that the caret comes to the top of what is to be seen
    end.setPosition(added);
    editor->setTextCursor(end);
}

void Doc::CreateNewDocument(KavettaM &w, std::optional<New> kind) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    const bool note = kind ? kind == New::Note : gui.chkDocEditSaveAsNote->isChecked(), folder = kind == New::Folder;
    const auto title = prompt(w, GetMsgHTML(folder ? 3163 : note ? 3164 : 3162));
    if (!title) return;
    // Whoever has begun to write on the empty page goes on in the new document.
    const bool begun = openObject(gui.stabDocEdit) < 0 && isChanged(w, gui.stabDocEdit);
    const QTextDocumentFragment written(begun ? gui.txtDocEditor->document() : nullptr);
    if (!begun && !mayLeave(w, gui.stabDocEdit)) return;

    // Its kind and owner are settled by the first save. The tree must know it from the moment it is there, and what
    // stands on the page stays there until then: on a full disk it is the only copy.
    const QString now = timeStamp();
    Database db(w.DBName);
    const Object page = addObject(db, placeForNew(w, Root::Documents), Entry::Document, *title,
                                  {{"docBelongsToID", Root::New},
                                   {"docCrDate", now},
                                   {"docModDate", now},
                                   {"docAttachmentIDs", "0"},
                                   {"docData", begun ? Encrypt::textOf(w, db, gui.stabDocEdit).html : ""}});
    if (openObject(gui.stabDocEdit) > 0) gui.chkDocEditEncrypt->setChecked(false);  // that was for the page before
    gui.chkDocEditSaveAsNote->setChecked(note);  // not earlier: it is also what the page before was saved as
    gui.txtDocEditor->clear();
    gui.txtDocEditor->insertHtml(title->toHtmlEscaped());
    if (!title->isEmpty()) gui.txtDocEditor->textCursor().insertBlock();  // the user writes below it
    if (begun) showHtml(w, gui.txtDocEditor->textCursor(), written.toHtml());
    Edit::EnforceFontSettings(w, gui.txtDocEditor);
    gui.txtDocEditor->document()->clearUndoRedoStacks();  // nothing of the user's to take back
    gui.txtDocEditTitle->setText(*title);
    gui.lblDocEditCrDateData->setText(now);
    gui.lblDocEditModDateData->setText(now);
    showMade(w, page, folder ? "_folder.png" : note ? "_note.png" : "_document.png");
    setOpenObject(gui.stabDocEdit, page.id);
    writeOnPage(w, gui.stabDocEdit);

    const QString html = Encrypt::textOf(w, db, gui.stabDocEdit).html;
    db.run(
        "update DocObj set docData=:docData, docSizeExclAttachments=:size, docSizeInclAttachments=:size "
        "where docID=:DBID",
        {{"docData", html}, {"size", html.size()}, {"DBID", page.id}});
}

void Doc::SaveDoc(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const int DBID = openObject(gui.stabDocEdit);
    if (DBID < 0) return isChanged(w, gui.stabDocEdit) ? CreateNewDocument(w) : message(w, 3002);
    if (isRoot(DBID)) return;
    const QString title = NameSanatize(gui.txtDocEditTitle->text());
    const int docType = gui.chkDocEditSaveAsNote->isChecked() ? Entry::Note : Entry::Document;
    const QString now = timeStamp();
    Database db(w.DBName);
    const Encrypt::PageText text = Encrypt::textOf(w, db, gui.stabDocEdit);
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    const QVariant owner = item && item->parent()
                               ? itemId(item->parent())
                               : db.value("select docBelongsToID from DocObj where docID=:DBID", {{"DBID", DBID}});
    db.transaction([&] {
        text.storeFiles();
        const int changed = db.run(
            "update DocObj set docType=:docType, docBelongsToID=:docBelongsToID, "
            "docSizeExclAttachments=:size, docSizeInclAttachments=:size, "
            "docnofAttachments=:docnofAttachments, docDisplayName=:docDisplayName, "
            "docModDate=:docModDate, docAttachmentIDs='0', docData=:docData where docID=:DBID",
            {{"docType", docType},
             {"docBelongsToID", owner},
             {"size", text.html.size()},
             {"docnofAttachments", item ? item->childCount() : 0},
             {"docDisplayName", title},
             {"docModDate", now},
             {"docData", text.html},
             {"DBID", DBID}});
        if (changed == 0)
            throw Failure(
                "This page is no longer in the database, so it was not saved. Copy its text into a new document.");
    });
    gui.lblDocEditModDateData->setText(now);
    setOpenObject(gui.stabDocEdit, DBID);
    if (openObject(gui.stabDocView) == DBID) {  // it shows the words before
        gui.txtDocViewer->clear();
        setOpenObject(gui.stabDocView, 0);
        viewEdited(w);
    }
    tellSaved(w, title);
    if (item) {
        gui.tvKavetta->goTo(item);
        item->setText(0, title);
        item->setData(0, TypeRole, docType);
        if (docType == Entry::Note) KVTree::ChangeIcon(w, "_note.png");
    }
}

// Whoever turns from "View" to an empty "Edit" wants to change what he has just read, and the other way round to read
// what he has saved.
void Doc::connectPage(KavettaM &w) {
    QObject::connect(w.KVGui.stabDocs, &QTabWidget::currentChanged, &w, [&w] {
        guard(w, [&] { viewEdited(w); });
        const QWidget *page = w.KVGui.stabDocEdit;
        const int viewed = openObject(w.KVGui.stabDocView);
        if (shownPage(w) == page && openObject(page) < 0 && !isChanged(w, page) && viewed > 0)
            guard(w, [&] { GetDocDataForEdit(w, viewed, false); });
    });
}
