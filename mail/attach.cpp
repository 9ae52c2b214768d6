// Texts, files and pictures for the letter that is being written

#include "core/belongings.h"
#include "core/kinds.h"
#include "core/references.h"
#include "editor/documents.h"
#include "editor/edit.h"
#include "editor/insert_images.h"
#include "lang/texts.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "transfer/watched_folder.h"
#include "tree/bookmarks.h"
#include "tree/copy.h"
#include "tree/tree.h"

// The letter that gets what the user attaches: his own, and never one that was sent. 0 when there is none.
static int letterToFill(KavettaM &w) {
    QWidget *page = w.KVGui.stabEmailSend;
    Database db(w.DBName);
    const auto mail = readMail(db, openObject(page));
    if (!mail) return message(w, 3255), 0;
    return Mail::isDraft(w, *mail) || w.Saves->saveNow(page) ? openObject(page) : 0;
}

// What came or went with a mail
static const Stays sentFiles([](KavettaM &w, int DBID) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item) return false;
    const Kind &kind = kindOf(itemType(item));
    Database db(w.DBName);
    const int owner = valueOf(db, kind, DBID, kind.owner).toInt();
    for (const int DBIDOfMail : {owner, item->parent() ? itemId(item->parent()) : 0}) {
        const auto mail = readMail(db, DBIDOfMail);
        if (!mail || Mail::isDraft(w, *mail)) continue;
        for (const Object &file : belongingsOf(db, {{mail->moID, 0, Entry::Email, {}}}))
            if (file.id == DBID) return true;
    }
    return false;
});

// What lies in the trash without its letter doesn't leave with it, but for what the text names. It may come out again,
// so its owner is kept as a number below zero, which no object has.
static const HoldsNewer attachments([](KavettaM &w, const QSet<int> &objects) {
    const ObjectTree &tree = *w.KVGui.tvKavetta;
    const QTreeWidgetItem *trash = tree.find(Root::Trash);
    Database db(w.DBName);
    QSet<int> owners = objects;
    for (const int DBID : objects) owners << -DBID;
    const QString these = idSet(db, "Letters", owners);
    for (const Kind &kind : {kindOf(Entry::AnyFile), kindOf(Entry::Track)}) {
        const QString owned = QString("select %1, %2 from %3 where %2 in ").arg(kind.key, kind.owner, kind.table);
        for (const Row &file : db.rows(owned + these)) {
            const int DBID = file[0].toInt(), owner = file[1].toInt(), letter = qAbs(owner);
            const QTreeWidgetItem *item = tree.find(DBID), *above = tree.find(letter);
            if (!item || !above || !trash) continue;
            const bool isThrown = KVTree::isWithin(item, trash) && !KVTree::isWithin(item, above);
            if (isThrown == (owner < 0) || !isLetter(db, letter)) continue;
            const QString html = valueOf(db, kindOf(Entry::Email), letter, "moHTMLBody").toString();
            if (isThrown && namedIn(html).contains(DBID)) continue;
            db.update(kind.table, {kind.key, DBID}, {{kind.owner, isThrown ? -letter : letter}});
        }
    }
});

bool Mail::isForMails(int EntryType) {
    return QStringList({"MailObj", "DocObj", "TrackObj", "binObj"}).contains(kindOf(EntryType).table);
}

// With the files that its text doesn't show
static void addMail(KavettaM &w, int DBID, int letter) {
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    const auto text = mail ? Mail::readToSend(w, *mail, Mail::Tables::All) : std::nullopt;
    if (!text) return;
    if (text->encrypted) w.KVGui.chkEmailSendEncrypt->setChecked(true);
    Doc::append(w, w.KVGui.txtEmailEditor, text->asHtml());
    const QVector<int> shown = shownIn(text->html);
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, letter);
    for (const Row &file : db.rows("select binID, binDisplayName, binType from binObj where binBelongsToID=:mail union "
                                   "select toID, toDisplayName, toType from TrackObj where toBelongsToID=:mail",
                                   {{"mail", DBID}}))
        if (!shown.contains(file[0].toInt())) CopyObject(w, item, file[0].toInt(), file[1].toString(), file[2].toInt());
}

void Mail::attach(KavettaM &w, int DBID) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item) return;
    const int type = itemType(item);
    const QString name = item->text(0);
    if (DBID <= Root::New || !isForMails(type)) return message(w, 9130);
    if (!saveFirst(w, {DBID})) return;
    const int letter = letterToFill(w);
    QTreeWidgetItem *mail = KVTree::TreeViewNodeSearchByID(w, letter);
    if (!mail) return;
    mail->setExpanded(true);
    if (type == Entry::Email) return addMail(w, DBID, letter);
    if (kindOf(type).table == "DocObj") return Doc::GetDocDataForMailEdit(w, DBID);
    Database db(w.DBName);
    const bool isThere = valueOf(db, kindOf(type), DBID, kindOf(type).owner) == letter;  // it was dropped on the page
    if (!isThere) CopyObject(w, mail, DBID, name, type);
    w.statusBar()->showMessage(GetMsgText(3254).replace("_Name_", name), 8000);
}

void KavettaM::AddAsEmailAttachment() {
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    const TellsOnlyOne tells(*this);
    if (item && itemType(item) == Entry::Bookmark) item = BookmarkMngr::target(*this, itemId(item));
    if (!item) return;
    const int DBID = itemId(item);
    if (itemType(item) < 500 || itemType(item) > 505) return Mail::attach(*this, DBID);
    if (!saveFirst(*this, {DBID}) || !letterToFill(*this)) return;
    showPage(*this, KVGui.stabEmailSend);
    KVGui.tvKavetta->goTo(KVGui.tvKavetta->find(DBID));
    Edit::InsertImage(*this);
}

void KavettaM::on_btnEmailAttach_clicked(bool) {
    if (const int letter = letterToFill(*this)) ImportFilesDialog(letter);
}

void KavettaM::on_actionAddAsEmailAttachment_triggered(bool) {
    AddAsEmailAttachment();
    showPage(*this, KVGui.stabEmailSend);
    KVTree::WhereAmI(*this);
    Edit::EnforceFontSettings(*this, KVGui.txtEmailEditor);
}
void KavettaM::on_xbtnAddAsEmailAttachment_clicked(bool) {
    showPage(*this, KVGui.stabEmailSend);
    AddAsEmailAttachment();
    KVTree::WhereAmI(*this);
}
