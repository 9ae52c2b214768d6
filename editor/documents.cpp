#include "editor/documents.h"

#include <QTextBlockFormat>
#include <QTimer>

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
    if (row.isEmpty()) {
        // A folder that came from the disk stands in the tree alone until somebody writes on it.
        const QTreeWidgetItem *folder = KVTree::TreeViewNodeSearchByID(w, DBID);
        if (!folder) throw Failure("This page is no longer in the database.");
        return Text{DBID, Entry::Document, folder->text(0), {}, {}, {}, false};
    }
    const auto text = Decrypt::DecryptText(w, DBID, row["docData"].toByteArray());
    if (!text) return {};
    return Text{row["docID"].toInt(),        row["docType"].toInt(),       row["docDisplayName"].toString(),
                row["docCrDate"].toString(), row["docModDate"].toString(), text->html,
                !text->password.isEmpty()};
}

void showText(QTextEdit *page, const TextWithPictures &text) {
    showHtml(page, text);
    Edit::fitColumns(page->document());
    page->document()->clearUndoRedoStacks();
}

Fill readToView(KavettaM &w, int DBID) {
    const auto page = DBID ? readPage(w, DBID) : Text{};
    if (!page) return {};
    return [&w, page = *page, text = readPictures(w, page->html)] {
        showText(w.KVGui.txtDocViewer, text);
        w.KVGui.actionDocViewDateCreated->setText("Date created: " + page.created);
        w.KVGui.actionDocViewDateLastModified->setText("Date last modified: " + page.modified);
    };
}

int newNote = -1;  // it is stored as one by its first save

Fill readToEdit(KavettaM &w, int DBID) {
    const auto page = DBID ? readPage(w, DBID) : Text{};
    if (!page) return {};
    return [&w, page = *page, text = readPictures(w, page->html)] {
        const Ui_Kavetta &gui = w.KVGui;
        gui.chkDocEditEncrypt->setChecked(page.encrypted);
        gui.chkDocEditSaveAsNote->setChecked(page.type == Entry::Note || page.DBID == newNote);
        showText(gui.txtDocEditor, text);
        gui.txtDocEditor->moveCursor(QTextCursor::Start);
        gui.lblDocEditCrDateData->setText(page.created);
        gui.lblDocEditModDateData->setText(page.modified);
        gui.txtDocEditTitle->setText(page.title);
    };
}

int save(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (gui.txtDocEditTitle->text().isEmpty()) gui.txtDocEditTitle->setText(named({}));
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
        db.update("DocObj", {"docID", DBID},
                  {{"docType", docType},
                   {"docBelongsToID", owner},
                   {"docSizeExclAttachments", text.html.size()},
                   {"docSizeInclAttachments", text.html.size()},
                   {"docnofAttachments", item ? item->childCount() : 0},
                   {"docDisplayName", title},
                   {"docModDate", now},
                   {"docAttachmentIDs", "0"},
                   {"docData", text.html}});
    });
    gui.lblDocEditModDateData->setText(now);
    if (item) {
        gui.tvKavetta->goTo(item);
        item->setText(0, title);
        item->setData(0, TypeRole, docType);
        if (docType == Entry::Note) KVTree::ChangeIcon(w, "_note.png");
    }
    return DBID;
}

// It gets a row before somebody writes on it.
void giveRow(KavettaM &w, int DBID) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    Database db(w.DBName);
    if (!item || !db.row("select 1 from DocObj where docID=:DBID", {{"DBID", DBID}}).isEmpty()) return;
    const Object folder = objectOf(item);
    const QString now = timeStamp();
    addObject(db, folder.parent, folder.type, folder.name, {{"docID", DBID}, {"docCrDate", now}, {"docModDate", now}});
}

void edit(KavettaM &w, int DBID) {
    giveRow(w, DBID);
    if (turnTo(w, w.KVGui.stabDocEdit, DBID)) writeIn(w, w.KVGui.txtDocEditor);
}

void view(KavettaM &w, int DBID) {
    QWidget *writing = w.KVGui.stabDocEdit;  // has the newer words
    const bool isWritten = openObject(writing) == DBID && isChanged(w, writing);
    turnTo(w, isWritten ? writing : w.KVGui.stabDocView, DBID);
}

void append(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (openObject(gui.stabDocEdit) < 0) return edit(w, DBID);
    const auto page = readPage(w, DBID);
    if (!page) return;
    writeIn(w, gui.txtDocEditor);
    // The page that is open keeps its kind, and its encryption with what is added.
    if (page->encrypted) gui.chkDocEditEncrypt->setChecked(true);
    QTextBlockFormat newPage;
    newPage.setPageBreakPolicy(QTextFormat::PageBreak_AlwaysBefore);
    Doc::append(w, gui.txtDocEditor, page->html, newPage);
}

const Opens documents({Entry::Document, Entry::Note}, view, edit, append);

const HoldsObject viewer([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabDocView, .editor = gui.txtDocViewer, .read = readToView, .type = Entry::Document};
});
const HoldsObject editor([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabDocEdit,
            .editor = gui.txtDocEditor,
            .title = gui.txtDocEditTitle,
            .first = gui.txtDocEditor,
            .read = readToEdit,
            .save = save,
            .open = {gui.chkDocEditSaveAsNote},  // it tells what "New" makes, too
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
    const Ui_Kavetta &gui = w.KVGui;
    const bool note = kind ? kind == New::Note : gui.chkDocEditSaveAsNote->isChecked(), folder = kind == New::Folder;
    const auto ask = [&] { return prompt(w, GetMsgHTML(folder ? 3163 : note ? 3164 : 3162)); };
    const auto make = [&](const QString &title) {
        const QString now = timeStamp(), line = "<p style=\"margin:0\">";
        const QString html =  // the user writes below the title
            Edit::newText(w, line + title.toHtmlEscaped() + "</p>" +
                                 (title.isEmpty() ? "" : line.chopped(2) + ";-qt-paragraph-type:empty\"><br></p>"));
        // Its kind and owner are settled by the first save.
        Database db(w.DBName);
        const Object page = addObject(db, placeForNew(w, Root::Documents), Entry::Document, title,
                                      {{"docBelongsToID", Root::New},
                                       {"docCrDate", now},
                                       {"docModDate", now},
                                       {"docAttachmentIDs", "0"},
                                       {"docSizeExclAttachments", html.size()},
                                       {"docSizeInclAttachments", html.size()},
                                       {"docData", html}});
        showMade(w, page, folder ? "_folder.png" : note ? "_note.png" : "_document.png");
        if (note) newNote = page.id;
        return page;
    };
    if (turnToNew(w, gui.stabDocEdit, ask, make)) gui.txtDocEditor->moveCursor(QTextCursor::End);
}

// Both tabs hold the same document: whoever turns from one to the other wants to change what he has just read, or to
// read what he has written, saved or not.
void Doc::connectPage(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    QTabWidget *tabs = gui.stabDocs;
    QWidget *edit = gui.stabDocEdit, *view = gui.stabDocView;
    const auto turn = [=, &w] {
        QWidget *now = tabs->currentWidget(), *before = now == edit ? view : edit;
        const int DBID = openObject(before);
        if (DBID > 0 && now == edit) giveRow(w, DBID);
        if (DBID > 0 && !turnTo(w, now, DBID)) {
            const QSignalBlocker quiet(tabs);
            return tabs->setCurrentWidget(before);
        }
        if (now != view) return;
        w.KVGui.txtDocViewer->setFocus();  // for its keys; the next button would begin a new document
        if (openObject(edit) != openObject(view) || !isChanged(w, edit)) return;
        showText(w.KVGui.txtDocViewer, readPictures(w, w.KVGui.txtDocEditor->toHtml()));
        view->setProperty("showsUnsaved", true);
    };
    QObject::connect(tabs, &QTabWidget::currentChanged, &w, [=, &w] {
        if (!isTurning()) guard(w, turn);
    });
    const auto readAnew = [=, &w] {
        if (!view->property("showsUnsaved").toBool()) return;
        view->setProperty("showsUnsaved", false);
        setOutdated(view);
        showAnew(w);
    };
    QObject::connect(&w, &KavettaM::pageSettled, &w, [=, &w](const QWidget *page) {
        if (page == edit) QTimer::singleShot(0, &w, [=, &w] { guard(w, readAnew); });  // once the page has turned
    });
}
