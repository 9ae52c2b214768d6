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

// A letter that the user can still change
static bool isWaiting(KavettaM &w, Database &db, int DBID) { return isLetter(db, DBID) && !Mail::isOnItsWay(w, DBID); }

static QSet<int> shownBy(Database &db, int letter) {
    const auto named = namedIn(valueOf(db, kindOf(Entry::Email), letter, "moHTMLBody").toString());
    return {named.begin(), named.end()};
}

static const QTreeWidgetItem *mailAbove(const QTreeWidgetItem *item) {
    while (item && itemType(item) != Entry::Email) item = item->parent();
    return item;
}

static bool isFile(int type) {
    return type > 0 && (kindOf(type).table == kindOf(Entry::AnyFile).table || isTrack(type));
}

int Mail::attachMoved(KavettaM &w, int target, int DBID) {
    const ObjectTree &tree = *w.KVGui.tvKavetta;
    QTreeWidgetItem *item = tree.find(DBID), *letter = tree.find(target);
    while (letter && isFile(itemType(letter))) letter = letter->parent();  // it was let go on another attachment
    if (!item || !letter || itemType(letter) != Entry::Email || mailAbove(item) == letter) return 0;
    for (const QTreeWidgetItem *above = mailAbove(item); above && above != letter; above = above->parent())
        if (above->isSelected()) return 0;  // its own mail moves, too, and keeps it
    const Object file = objectOf(item);
    if (!isFile(file.type) || file.type == Entry::Bookmark) return 0;
    const int to = itemId(letter);
    Database db(w.DBName);
    if (!isWaiting(w, db, to)) return 0;
    const int from = valueOf(db, kindOf(file.type), DBID, kindOf(file.type).owner).toInt();
    const QSet<int> shown = shownBy(db, from);
    // What he has taken out of a letter is his own, and what its text shows must stay there.
    const bool isAttached = mailAbove(item) == tree.find(from) && isWaiting(w, db, from) && !shown.contains(DBID);
    int copy = 0;
    if (isAttached || from == to) {
        const QVector<Object> all = KVTree::TraverseTreeItem(item) << file;  // others may have been let go on it
        db.transaction([&] {
            for (const Object &moved : all)
                if (const Kind &kind = kindOf(moved.type); isFile(moved.type) && !shown.contains(moved.id))
                    db.run(QString("update %1 set %2=:to where %3=:file and %2=:from")
                               .arg(kind.table, kind.owner, kind.key),
                           {{"to", to}, {"file", moved.id}, {"from", from}});
        });
    } else if (copy = CopyObject(w, letter, DBID, file.name, file.type); !copy) {
        return DBID;
    }
    if (QTreeWidgetItem *filled = tree.find(to)) filled->setExpanded(true);
    w.statusBar()->showMessage(GetMsgText(3254).replace("_Name_", file.name), 8000);
    return copy;
}

// What the user has moved out of these letters; the `parent` of each file is its letter.
static QVector<Object> movedOut(KavettaM &w, Database &db, const QSet<int> &letters) {
    const ObjectTree &tree = *w.KVGui.tvKavetta;
    const QString these = idSet(db, "Letters", letters);
    QVector<Object> files;
    for (const int type : {Entry::AnyFile, Entry::Track}) {
        const Kind &kind = kindOf(type);
        const QString owned = QString("select %1, %2 from %3 where %2 in ").arg(kind.key, kind.owner, kind.table);
        for (const Row &file : db.rows(owned + these)) {
            const QTreeWidgetItem *item = tree.find(file[0].toInt()), *letter = tree.find(file[1].toInt());
            if (item && letter && mailAbove(item) != letter) files << Object{itemId(item), itemId(letter), type, {}};
        }
    }
    return files;
}

QSet<int> Mail::takenOut(KavettaM &w, Database &db, const MailRecord &mail) {
    QSet<int> files;
    if (!mail.isReceived())
        for (const Object &file : movedOut(w, db, {mail.moID})) files << file.id;
    return files;
}

void Mail::settleAttachments(KavettaM &w, const QSet<int> &letters) {
    Database db(w.DBName);
    for (const Object &file : movedOut(w, db, letters)) {
        if (!isWaiting(w, db, file.parent) || shownBy(db, file.parent).contains(file.id)) continue;
        const Kind &kind = kindOf(file.type);
        const int nobody = file.type == Entry::Track ? Root::Tracks : Root::Images;
        db.update(kind.table, {kind.key, file.id}, {{kind.owner, nobody}});
    }
}
static const HoldsNewer attachments(Mail::settleAttachments);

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
    const QSet<int> out = Mail::takenOut(w, db, *mail);
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, letter);
    for (const Row &file : db.rows("select binID, binDisplayName, binType from binObj where binBelongsToID=:mail union "
                                   "select toID, toDisplayName, toType from TrackObj where toBelongsToID=:mail",
                                   {{"mail", DBID}}))
        if (const int id = file[0].toInt(); !shown.contains(id) && !out.contains(id))
            CopyObject(w, item, id, file[1].toString(), file[2].toInt());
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
    settleAttachments(w, {letter});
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
