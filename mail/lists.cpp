// The inbox and the outbox: mails and appointments by day and person
#include <QScrollBar>
#include <QShortcut>

#include "core/belongings.h"
#include "core/database.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/richtext.h"
#include "lang/texts.h"
#include "mail/account_page.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mail/message.h"
#include "mail/outgoing.h"
#include "mail/received_items.h"
#include "mainwindow/completion.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

// Groups and rows are both of this type, so that sorting the outbox compares them in the same way
// on every level.
struct ListItem : QTreeWidgetItem {
    using QTreeWidgetItem::QTreeWidgetItem;
    bool operator<(const QTreeWidgetItem &other) const override { return goesBefore(text(0), other.text(0)); }
};

// A group is made when the first of its rows comes, and found again for the others.
class Groups {
public:
    explicit Groups(QTreeWidgetItem *top) : top(top) {}
    QTreeWidgetItem *find(const ListedMail &mail, const QString &person) {
        // The parts are cut by position: 2024-Mar-05 gives 2024, Mar and 05. A date in another
        // layout would end up in wrong groups.
        const QString year = mail.date.left(4), month = mail.date.mid(5, 3), day = mail.date.mid(9, 2);
        QTreeWidgetItem *date = group(group(group(top, year, year), month, month), day, day);
        QTreeWidgetItem *found = group(date, person, person);
        // Marks the person's group as no mail. The groups of year, month and day get no id at all,
        // which mailOf() allows for.
        found->setData(0, IdRole, -1);
        return found;
    }

private:
    QTreeWidgetItem *group(QTreeWidgetItem *parent, const QString &key, const QString &text) {
        // The parent belongs to the key, as day 05 occurs in many months. A new key starts with a
        // null pointer, and the reference stores the new item in the hash at once.
        QTreeWidgetItem *&item = made[{parent, key}];
        if (!item) item = new ListItem(parent, {text});
        return item;
    }
    QTreeWidgetItem *top;
    QHash<std::pair<QTreeWidgetItem *, QString>, QTreeWidgetItem *> made;
};

// Both top rows are built in full before the view is cleared, so the old list stays if reading the
// database throws.
void fill(KavettaM &w, QTreeWidget *view, const MailList &list, const QString &mails, const QString &timeItems) {
    Database db(w.DBName);
    const AddressBook book(db);
    QHash<QString, QString> names;
    const auto nameOf = [&](const Address &person) {
        if (person.address.isEmpty()) return QString(list.box == MailList::Inbox ? "Unknown sender" : "Nobody");
        // Each pair of address and name is looked up in the book once, however many mails the
        // person has in the list.
        QString &name = names[person.address + '\n' + person.name];
        if (name.isEmpty()) name = book.shownName(person);
        return name;
    };
    const auto top = [&](const QString &text, const QVector<ListedMail> &rows) {
        auto *item = new ListItem({text});
        item->setData(0, IdRole, -1);
        item->setData(0, TypeRole, -1);
        Groups groups(item);
        for (const ListedMail &mail : rows) {
            auto *row = new ListItem(groups.find(mail, nameOf(mail.person)), {mail.subject});
            row->setData(0, IdRole, mail.DBID);
            // Rows of appointments get this type as well. openCurrent() therefore takes the type
            // from the item in the tree, not from the row.
            row->setData(0, TypeRole, Entry::Email);
        }
        return item;
    };
    const QList<QTreeWidgetItem *> items = {top(mails, listMails(db, list)), top(timeItems, listTimeItems(db, list))};
    // This deletes all former rows: pointers to them are dangling from here on, and persistent
    // indexes become invalid. The view then owns the new items.
    view->clear();
    view->addTopLevelItems(items);
}

// Today's date is taken afresh at each call, so a list of today that is refreshed after midnight
// moves on to the new day. The other two choices follow the date field, and only AllMonth sets the
// last value.
MailList daysOf(Mail::Show days, MailList::Box box, const QDateEdit *date) {
    return {box, days == Mail::Show::ToDay ? QDate::currentDate() : date->date(), days == Mail::Show::AllMonth};
}

int mailOf(const QTreeWidget *view) {  // of the current row; -1 for a group
    const QTreeWidgetItem *row = view->currentItem();
    return row && row->data(0, IdRole).isValid() ? itemId(row) : -1;
}

// The item in the tree of what the current row shows. While mails are received they hang nowhere yet.
QTreeWidgetItem *goToCurrent(KavettaM &w, const QTreeWidget *view) {
    const int DBID = mailOf(view);
    if (DBID <= 0) return nullptr;
    ObjectTree &tree = *w.KVGui.tvKavetta;
    // Showing what came adds the missing items to the tree, so it is searched a second time. If
    // the mail still has no item, callers get null and do nothing.
    if (!tree.find(DBID)) Mail::showWhatCame(w);
    QTreeWidgetItem *item = tree.find(DBID);
    if (item) tree.goTo(item);
    return item;
}

void openCurrent(KavettaM &w, const QTreeWidget *view) {
    const QTreeWidgetItem *item = goToCurrent(w, view);
    if (!item) return;
    KVObject::GetDataForViewOrPlay(w, itemType(item), itemId(item));
    w.KVGui.txtEmailViewer->setFocus();  // so that the arrow keys turn the pages
}

// Rows of what was deleted go alone: the user is at work in the list.
void dropDeleted(KavettaM &w) {
    // An id may have several rows, in one list or in both, hence the multi hash. Groups have no
    // positive id and stay, even when their last row goes.
    QMultiHash<int, QTreeWidgetItem *> rows;
    for (QTreeWidget *view : {w.KVGui.tvInbox, w.KVGui.tvOutbox})
        for (QTreeWidgetItemIterator row(view); *row; ++row)
            if (itemId(*row) > 0) rows.insert(itemId(*row), *row);
    if (rows.isEmpty()) return;
    const auto listed = rows.uniqueKeys();
    Database db(w.DBName);
    // An id counts as deleted only when it is in neither table, since the lists mix mails and
    // appointments. The rows were collected before, so none is deleted while an iterator stands on
    // it. Deleting an item also takes it out of its view.
    for (const Row &gone : db.rows("select id from " + idSet(db, "Listed", {listed.begin(), listed.end()}) +
                                   " where not exists (select 1 from MailObj where moID = id) and not exists (select 1 "
                                   "from TIMObj where timID = id)"))
        qDeleteAll(rows.values(gone[0].toInt()));
}
// One function serves both kinds, as it goes through both lists and asks both tables.
const ShowsAll mails(Entry::Email, dropDeleted), timeItems(Entry::TimeItem, dropDeleted);

using Found = QList<QPersistentModelIndex>;  // rows that go leave an invalid one

Found rowsWith(const QTreeWidget *view, const QString &text) {
    Found found;
    const QAbstractItemModel *rows = view->model();
    // An empty list has no first index to start from. Otherwise -1 asks for all hits, at every
    // depth and in any case, so groups such as a person's name are found, too.
    if (rows->rowCount() > 0)
        for (const QModelIndex &row :
             rows->match(rows->index(0, 0), Qt::DisplayRole, text, -1, Qt::MatchContains | Qt::MatchRecursive))
            found << row;
    return found;
}

// Without a hit the former hits are forgotten as well, so that findNext() does nothing, and the
// current row stays as it was.
void search(QTreeWidget *view, const QString &text, Found &found, int &current) {
    found = rowsWith(view, text);
    if (found.isEmpty()) return;
    current = 0;
    view->setCurrentIndex(found.first());
}

void findNext(QTreeWidget *view, const Found &found, int &current) {
    if (found.isEmpty()) return;
    // After the last hit comes the first: of three hits, 2 leads to 3 % 3 = 0. This also brings
    // the number back into range when a refresh has left fewer hits: 5 with two hits leads to 6 %
    // 2 = 0.
    current = (current + 1) % found.size();
    view->setCurrentIndex(found[current]);
}

// Whoever opens a group that holds one other group wants what is in that.
void openOnlyChildren(QTreeWidgetItem *item) {
    // Opening the child emits itemExpanded again, which leads back here. So a year with one month
    // and one day opens down to the persons at one click.
    if (item->childCount() == 1) item->child(0)->setExpanded(true);
}

// Which row it is, also when the list is filled anew
QString keyOf(const QTreeWidgetItem *row) {
    // The keys of all parents stand in front, since the same person or day occurs in several
    // groups. Ids alone wouldn't do, as groups share theirs.
    const QString key = QString::number(itemId(row)) + ' ' + row->text(0);
    return row->parent() ? keyOf(row->parent()) + '\n' + key : key;
}

// The user is at work in the list: groups stay open or closed, and the marked row stays where it is. New groups are
// open.
void fillAnew(QTreeWidget *view, const QLineEdit *search, Found &found, const std::function<void()> &fill) {
    // fill() puts in two top rows even when there are no mails, so a view without any was never
    // asked for. fillShown() takes care of that one.
    if (view->topLevelItemCount() == 0) return;
    // Noted now, because ShowInbox() and ShowOutbox() clear the hits.
    const bool isSearched = !found.isEmpty();
    QHash<QString, bool> isOpen;
    for (QTreeWidgetItemIterator row(view); *row; ++row)
        if ((*row)->childCount() > 0) isOpen[keyOf(*row)] = (*row)->isExpanded();
    // These pointers are good only until fill() deletes the rows. What is needed later, the keys
    // and the height, is taken from them before.
    const QTreeWidgetItem *current = view->currentItem(), *fixed = current;
    // When the marked row is scrolled out of sight, the topmost visible row is the one that keeps
    // its place.
    if (!current || !view->viewport()->rect().contains(view->visualItemRect(current).center()))
        fixed = view->itemAt(0, 0);
    const QString marked = current ? keyOf(current) : QString(), still = fixed ? keyOf(fixed) : QString();
    const int height = fixed ? view->visualItemRect(fixed).top() : 0;
    fill();
    // The old indexes belong to deleted rows, so the search is repeated, with what the field says
    // now.
    if (isSearched) found = rowsWith(view, search->text());
    const QSignalBlocker quiet(view);  // or a group that is opened opens the only one in it
    const QTreeWidgetItem *stays = nullptr;
    for (QTreeWidgetItemIterator row(view); *row; ++row) {
        const QString key = keyOf(*row);
        if ((*row)->childCount() > 0) (*row)->setExpanded(isOpen.value(key, true));
        if (key == marked) view->setCurrentItem(*row);
        if (key == still) stays = *row;
    }
    // The row that was to stay may be gone, for instance deleted or no longer among the chosen
    // days.
    if (!stays) return;
    // First the row goes to the top, then the bar steps back until the row is as far down as
    // before. If it was 40 pixels down, the steps end once its top is at 40 or more, or at the
    // start of the list.
    view->scrollToItem(stays, QTreeWidget::PositionAtTop);
    QScrollBar &bar = *view->verticalScrollBar();
    while (bar.value() > 0 && view->visualItemRect(stays).top() < height) bar.setValue(bar.value() - 1);
}

// A list that was never asked for shows the month as soon as it is looked at.
void fillShown(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const bool inbox = gui.stabEmail->currentWidget() == gui.stabEmailInbox;
    QTreeWidget *view = inbox ? gui.tvInbox : gui.tvOutbox;
    // Tabs also change while no database is open, or to pages without a list. A list that has rows
    // is left alone, so switching tabs doesn't undo the user's choice of days.
    if (!w.DBOpenWentFine || !view->isVisible() || view->topLevelItemCount() > 0) return;
    inbox ? Mail::ShowInbox(w, Mail::Show::AllMonth) : Mail::ShowOutbox(w, Mail::Show::AllMonth);
    // Through itemExpanded this goes on into groups that hold only one other, as connectPages()
    // has connected it.
    for (int i = 0; i < view->topLevelItemCount(); ++i) view->topLevelItem(i)->setExpanded(true);
}

}  // namespace

void Mail::ShowInbox(KavettaM &w, Show days) {
    if (!w.DBOpenWentFine) return;
    // Kept for refreshLists(), which fills the list again with the same choice.
    w.InboxDays = int(days);
    const Ui_Kavetta &gui = w.KVGui;
    MailList list = daysOf(days, MailList::Inbox, gui.dteSearchInbox);
    // With neither box checked, the status stays as MailList sets it.
    if (gui.chkEmailInboxShowRead->isChecked()) list.readStatus = "R";
    if (gui.chkEmailInboxShowUnRead->isChecked()) list.readStatus = "U";
    list.byDateOfSender = gui.chkEmailInboxUseDateFromMailServer->isChecked();
    // The hits point to rows that are about to go. Until the next search, the button for the next
    // hit does nothing.
    w.InboxFound.clear();
    fill(w, gui.tvInbox, list, GetMsgText(3084), GetMsgText(3083));
}

void Mail::ShowOutbox(KavettaM &w, Show days) {
    if (!w.DBOpenWentFine) return;
    w.OutboxDays = int(days);
    w.OutboxFound.clear();
    fill(w, w.KVGui.tvOutbox, daysOf(days, MailList::Outbox, w.KVGui.dteSearchOutbox), "Sent emails",
         "Sent TIM meetings requests and reminders");
    // Sorts every level with the comparison of ListItem. It has to follow each fill, as the rows
    // are new.
    w.KVGui.tvOutbox->sortItems(0, Qt::AscendingOrder);
}

void Mail::refreshLists(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    // Each list is filled by its own function with the days chosen last, and the boxes and date
    // fields are read again on the way.
    fillAnew(gui.tvInbox, gui.txtSearchInbox, w.InboxFound, [&] { ShowInbox(w, Show(w.InboxDays)); });
    fillAnew(gui.tvOutbox, gui.txtSearchOutbox, w.OutboxFound, [&] { ShowOutbox(w, Show(w.OutboxDays)); });
    fillShown(w);
}

// All of them get their items: one alone would leave its files without any if the mail program died.
void Mail::showWhatCame(KavettaM &w) {
    Database db(w.DBName);
    QVector<NewTreeRow> missing;
    // Some of them may have their item in the tree already, and must not get a second one. The
    // items are shown after the transaction has ended.
    for (const NewTreeRow &item : db.transaction([&] { return Received::missingItems(db); }, "begin"))
        if (!w.KVGui.tvKavetta->find(item.row.id)) missing << item;
    showBelow(w, missing);
}

void Mail::connectPages(KavettaM &w) {
    // The cast isn't checked: both pages must have got their RichText documents before this is
    // called.
    for (const QTextEdit *page : std::initializer_list<QTextEdit *>{w.KVGui.txtEmailViewer, w.KVGui.txtEmailEditor})
        static_cast<RichText *>(page->document())->isMail = true;
    takeMailLinks(w);
    const Ui_Kavetta &gui = w.KVGui;
    // From the text, where the Tab key writes
    auto *send =
        new QShortcut(QKeySequence("Ctrl+Return"), gui.stabEmailSend, nullptr, nullptr, Qt::WidgetWithChildrenShortcut);
    // The question comes only when openObject() gives 0 or more. The click goes through the
    // button, so its own slot runs, and a disabled button sends nothing.
    QObject::connect(send, &QShortcut::activated, gui.btnSendEmail, [&w] {
        const Ui_Kavetta &gui = w.KVGui;
        // The user may only have wanted a new line, in the middle of a sentence.
        if (openObject(gui.stabEmailSend) < 0 || ask(w, 4710)) gui.btnSendEmail->click();
    });
    gui.btnSendEmail->setToolTip("Ctrl+Return");
    gui.txtEmailSendCc->setToolTip(
        QString("To hide the recipients from each other, add %1 here.").arg(HiddenRecipients));
    QObject::connect(gui.txtEmailViewForward, &QLineEdit::returnPressed, gui.btnEmailViewForward, [&w] {
        if (!picksOffered(w.KVGui.txtEmailViewForward)) w.KVGui.btnEmailViewForward->click();
    });
    for (QTreeWidget *view : {gui.tvInbox, gui.tvOutbox})
        QObject::connect(view, &QTreeWidget::itemExpanded, openOnlyChildren);
    // A list can come into sight by either row of tabs, the inner one or the one around it.
    // fillShown() finds out itself whether there is something to do.
    for (QTabWidget *tabs : {gui.stabEmail, gui.tabMainR})
        QObject::connect(tabs, &QTabWidget::currentChanged, &w, [&w] { guard(w, [&] { fillShown(w); }); });
    MailAccount::connectPage(w);
}

// Qt connects slots named on_object_signal by their names, so renaming a widget or one of these
// functions breaks the connection without an error from the compiler.
void KavettaM::on_btnEmailInboxShowAll_clicked(bool) { Mail::ShowInbox(*this, Mail::Show::AllMonth); }
void KavettaM::on_btnEmailInboxShowToDay_clicked(bool) { Mail::ShowInbox(*this, Mail::Show::ToDay); }
void KavettaM::on_dteSearchInbox_dateChanged() { Mail::ShowInbox(*this, Mail::Show::DateSelected); }
void KavettaM::on_btnEmailOutboxShowAll_clicked(bool) { Mail::ShowOutbox(*this, Mail::Show::AllMonth); }
void KavettaM::on_btnEmailOutboxShowToDay_clicked(bool) { Mail::ShowOutbox(*this, Mail::Show::ToDay); }
void KavettaM::on_dteSearchOutbox_dateChanged() { Mail::ShowOutbox(*this, Mail::Show::DateSelected); }

// Unchecking the other box calls its slot with another state, which returns at once, so the list
// is filled only once. Unchecking a box by hand leaves the list as it is until it is next filled.
void KavettaM::on_chkEmailInboxShowRead_stateChanged(int state) {
    if (state != Qt::Checked) return;
    KVGui.chkEmailInboxShowUnRead->setChecked(false);
    Mail::ShowInbox(*this, Mail::Show::DateSelected);
}
void KavettaM::on_chkEmailInboxShowUnRead_stateChanged(int state) {
    if (state != Qt::Checked) return;
    KVGui.chkEmailInboxShowRead->setChecked(false);
    Mail::ShowInbox(*this, Mail::Show::DateSelected);
}

void KavettaM::on_btnEmailInboxExpand_clicked(bool) { KVGui.tvInbox->expandAll(); }
void KavettaM::on_btnEmailInboxCollapse_clicked(bool) { KVGui.tvInbox->collapseAll(); }
void KavettaM::on_btnEmailOutboxExpand_clicked(bool) { KVGui.tvOutbox->expandAll(); }
void KavettaM::on_btnEmailOutboxCollapse_clicked(bool) { KVGui.tvOutbox->collapseAll(); }

void KavettaM::on_tvInbox_itemDoubleClicked() { openCurrent(*this, KVGui.tvInbox); }
void KavettaM::on_tvOutbox_itemDoubleClicked() { openCurrent(*this, KVGui.tvOutbox); }

// Return starts a new search at the first hit, also with the same text. The buttons for the next
// hit go on from there.
void KavettaM::on_txtSearchInbox_returnPressed() {
    search(KVGui.tvInbox, KVGui.txtSearchInbox->text(), InboxFound, idxInboxFound);
}
void KavettaM::on_txtSearchOutbox_returnPressed() {
    search(KVGui.tvOutbox, KVGui.txtSearchOutbox->text(), OutboxFound, idxOutboxFound);
}
void KavettaM::on_btnInboxFindNext_clicked(bool) { findNext(KVGui.tvInbox, InboxFound, idxInboxFound); }
void KavettaM::on_btnOutboxFindNext_clicked(bool) { findNext(KVGui.tvOutbox, OutboxFound, idxOutboxFound); }

void KavettaM::on_btnEmailInboxDelete_clicked(bool) {
    // DeleteObj() is told no id, so the tree has to stand on the mail first. For a group, or a
    // mail without an item in the tree, nothing is deleted.
    if (goToCurrent(*this, KVGui.tvInbox)) KVObject::DeleteObj(*this);
}

void KavettaM::on_actionConvertToFriendlyName_triggered(bool) {
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    if (!item) return;
    const QString name = decodeHeader(item->text(0));
    // A name that decodes to nothing visible, or to itself, is left as it is.
    if (!name.trimmed().isEmpty() && name != item->text(0)) KVObject::Rename(*this, itemId(item), name);
}
