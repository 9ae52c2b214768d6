// The inbox and the outbox: mails and appointments by day and person
#include <QShortcut>

#include "core/database.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/richtext.h"
#include "lang/texts.h"
#include "mail/account_page.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mail/message.h"
#include "mail/outgoing.h"
#include "mainwindow/completion.h"
#include "mainwindow/kavettam.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

struct ListItem : QTreeWidgetItem {
    using QTreeWidgetItem::QTreeWidgetItem;
    bool operator<(const QTreeWidgetItem &other) const override { return goesBefore(text(0), other.text(0)); }
};

// A group is made when the first of its rows comes, and found again for the others.
class Groups {
public:
    explicit Groups(QTreeWidgetItem *top) : top(top) {}
    QTreeWidgetItem *find(const ListedMail &mail, const QString &person) {
        const QString year = mail.date.left(4), month = mail.date.mid(5, 3), day = mail.date.mid(9, 2);
        QTreeWidgetItem *date = group(group(group(top, year, year), month, month), day, day);
        QTreeWidgetItem *found = group(date, mail.address.toLower(), person);
        found->setData(0, IdRole, -1);
        return found;
    }

private:
    QTreeWidgetItem *group(QTreeWidgetItem *parent, const QString &key, const QString &text) {
        QTreeWidgetItem *&item = made[{parent, key}];
        if (!item) item = new ListItem(parent, {text});
        return item;
    }
    QTreeWidgetItem *top;
    QHash<std::pair<QTreeWidgetItem *, QString>, QTreeWidgetItem *> made;
};

QHash<QString, QString> namesByAddress(Database &db) {
    QHash<QString, QString> names;
    for (const Row &contact :
         db.rows("select lower(trim(mcMailAddress)) as address, mcNickName from MailContacts order by mcID desc"))
        names[contact["address"].toString()] = contact["mcNickName"].toString().remove(',').remove(';');
    return names;
}

void fill(KavettaM &w, QTreeWidget *view, const MailList &list, const QString &mails, const QString &timeItems) {
    Database db(w.DBName);
    QHash<QString, QString> names = namesByAddress(db);
    names[""] = list.box == MailList::Inbox ? "Unknown sender" : "Nobody";
    const auto top = [&](const QString &text, const QVector<ListedMail> &rows) {
        auto *item = new ListItem({text});
        item->setData(0, IdRole, -1);
        item->setData(0, TypeRole, -1);
        Groups groups(item);
        for (const ListedMail &mail : rows) {
            auto *row =
                new ListItem(groups.find(mail, names.value(mail.address.toLower(), mail.address)), {mail.subject});
            row->setData(0, IdRole, mail.DBID);
            row->setData(0, TypeRole, Entry::Email);
        }
        return item;
    };
    const QList<QTreeWidgetItem *> items = {top(mails, listMails(db, list)), top(timeItems, listTimeItems(db, list))};
    view->clear();
    view->addTopLevelItems(items);
}

MailList daysOf(Mail::Show days, MailList::Box box, const QDateEdit *date) {
    return {box, days == Mail::Show::ToDay ? QDate::currentDate() : date->date(), days == Mail::Show::AllMonth};
}

int objectOf(const QTreeWidget *view) {  // of the current row; -1 for a group
    const QTreeWidgetItem *row = view->currentItem();
    return row && row->data(0, IdRole).isValid() ? itemId(row) : -1;
}

void openCurrent(KavettaM &w, const QTreeWidget *view) {
    const int DBID = objectOf(view);
    QTreeWidgetItem *item = DBID > 0 ? KVTree::TreeViewNodeSearchByID(w, DBID) : nullptr;
    if (!item) return;
    w.KVGui.tvKavetta->goTo(item);
    KVObject::GetDataForViewOrPlay(w, itemType(item), DBID);
    w.KVGui.txtEmailViewer->setFocus();  // so that the arrow keys turn the pages
}

// Rows of what was deleted go alone: the user is at work in the list.
void dropDeleted(KavettaM &w) {
    for (QTreeWidget *view : {w.KVGui.tvInbox, w.KVGui.tvOutbox}) {
        QVector<QTreeWidgetItem *> gone;
        for (QTreeWidgetItemIterator row(view); *row; ++row)
            if (itemId(*row) > 0 && !w.KVGui.tvKavetta->find(itemId(*row))) gone << *row;
        qDeleteAll(gone);
    }
}
const ShowsAll mails(Entry::Email, dropDeleted), timeItems(Entry::TimeItem, dropDeleted);

using Found = QList<QPersistentModelIndex>;  // rows that go leave an invalid one

void search(QTreeWidget *view, const QString &text, Found &found, int &current) {
    found.clear();
    const QAbstractItemModel *rows = view->model();
    if (rows->rowCount() > 0)
        for (const QModelIndex &row :
             rows->match(rows->index(0, 0), Qt::DisplayRole, text, -1, Qt::MatchContains | Qt::MatchRecursive))
            found << row;
    if (found.isEmpty()) return;
    current = 0;
    view->setCurrentIndex(found.first());
}

void findNext(QTreeWidget *view, const Found &found, int &current) {
    if (found.isEmpty()) return;
    current = (current + 1) % found.size();
    view->setCurrentIndex(found[current]);
}

// Whoever opens a group that holds one other group wants what is in that.
void openOnlyChildren(QTreeWidgetItem *item) {
    if (item->childCount() == 1) item->child(0)->setExpanded(true);
}

// A list that was never asked for shows the month as soon as it is looked at.
void fillShown(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const bool inbox = gui.stabEmail->currentWidget() == gui.stabEmailInbox;
    QTreeWidget *view = inbox ? gui.tvInbox : gui.tvOutbox;
    if (!w.DBOpenWentFine || !view->isVisible() || view->topLevelItemCount() > 0) return;
    inbox ? Mail::ShowInbox(w, Mail::Show::AllMonth) : Mail::ShowOutbox(w, Mail::Show::AllMonth);
    for (int i = 0; i < view->topLevelItemCount(); ++i) view->topLevelItem(i)->setExpanded(true);
}

}  // namespace

void Mail::ShowInbox(KavettaM &w, Show days) {
    if (!w.DBOpenWentFine) return;
    const Ui_Kavetta &gui = w.KVGui;
    MailList list = daysOf(days, MailList::Inbox, gui.dteSearchInbox);
    if (gui.chkEmailInboxShowRead->isChecked()) list.readStatus = "R";
    if (gui.chkEmailInboxShowUnRead->isChecked()) list.readStatus = "U";
    list.byDateOfSender = gui.chkEmailInboxUseDateFromMailServer->isChecked();
    w.InboxFound.clear();
    fill(w, gui.tvInbox, list, GetMsgText(3084), GetMsgText(3083));
}

void Mail::ShowOutbox(KavettaM &w, Show days) {
    if (!w.DBOpenWentFine) return;
    w.OutboxFound.clear();
    fill(w, w.KVGui.tvOutbox, daysOf(days, MailList::Outbox, w.KVGui.dteSearchOutbox), "Sent emails",
         "Sent TIM meetings requests and reminders");
    w.KVGui.tvOutbox->sortItems(0, Qt::AscendingOrder);
}

void Mail::emptyLists(KavettaM &w) {
    w.InboxFound.clear();
    w.OutboxFound.clear();
    w.idxInboxFound = w.idxOutboxFound = 0;
    w.KVGui.tvInbox->clear();
    w.KVGui.tvOutbox->clear();
    fillShown(w);
}

void Mail::connectPages(KavettaM &w) {
    for (const QTextEdit *page : std::initializer_list<QTextEdit *>{w.KVGui.txtEmailViewer, w.KVGui.txtEmailEditor})
        static_cast<RichText *>(page->document())->isMail = true;
    takeMailLinks(w);
    const Ui_Kavetta &gui = w.KVGui;
    // From the text, where the Tab key writes
    auto *send =
        new QShortcut(QKeySequence("Ctrl+Return"), gui.stabEmailSend, nullptr, nullptr, Qt::WidgetWithChildrenShortcut);
    QObject::connect(send, &QShortcut::activated, gui.btnSendEmail, &QPushButton::click);
    gui.btnSendEmail->setToolTip("Ctrl+Return");
    gui.txtEmailSendCc->setToolTip(
        QString("To hide the recipients from each other, add %1 here.").arg(HiddenRecipients));
    QObject::connect(gui.txtEmailViewForward, &QLineEdit::returnPressed, gui.btnEmailViewForward, [&w] {
        if (!picksOffered(w.KVGui.txtEmailViewForward)) w.KVGui.btnEmailViewForward->click();
    });
    for (QTreeWidget *view : {gui.tvInbox, gui.tvOutbox})
        QObject::connect(view, &QTreeWidget::itemExpanded, openOnlyChildren);
    for (QTabWidget *tabs : {gui.stabEmail, gui.tabMainR})
        QObject::connect(tabs, &QTabWidget::currentChanged, &w, [&w] { guard(w, [&] { fillShown(w); }); });
    for (QTabWidget *tabs : {gui.stabSetup, gui.tabMainR})
        QObject::connect(tabs, &QTabWidget::currentChanged, &w, [&w] {
            if (w.KVGui.stabSetupEmailAccounts->isVisible()) guard(w, [&] { MailAccount::showFirst(w); });
        });
}

void KavettaM::on_btnEmailInboxShowAll_clicked(bool) { Mail::ShowInbox(*this, Mail::Show::AllMonth); }
void KavettaM::on_btnEmailInboxShowToDay_clicked(bool) { Mail::ShowInbox(*this, Mail::Show::ToDay); }
void KavettaM::on_dteSearchInbox_dateChanged() { Mail::ShowInbox(*this, Mail::Show::DateSelected); }
void KavettaM::on_btnEmailOutboxShowAll_clicked(bool) { Mail::ShowOutbox(*this, Mail::Show::AllMonth); }
void KavettaM::on_btnEmailOutboxShowToDay_clicked(bool) { Mail::ShowOutbox(*this, Mail::Show::ToDay); }
void KavettaM::on_dteSearchOutbox_dateChanged() { Mail::ShowOutbox(*this, Mail::Show::DateSelected); }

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

void KavettaM::on_txtSearchInbox_returnPressed() {
    search(KVGui.tvInbox, KVGui.txtSearchInbox->text(), InboxFound, idxInboxFound);
}
void KavettaM::on_txtSearchOutbox_returnPressed() {
    search(KVGui.tvOutbox, KVGui.txtSearchOutbox->text(), OutboxFound, idxOutboxFound);
}
void KavettaM::on_btnInboxFindNext_clicked(bool) { findNext(KVGui.tvInbox, InboxFound, idxInboxFound); }
void KavettaM::on_btnOutboxFindNext_clicked(bool) { findNext(KVGui.tvOutbox, OutboxFound, idxOutboxFound); }

void KavettaM::on_btnEmailInboxDelete_clicked(bool) {
    const int DBID = objectOf(KVGui.tvInbox);
    QTreeWidgetItem *item = DBID > 0 ? KVTree::TreeViewNodeSearchByID(*this, DBID) : nullptr;
    if (!item) return;
    KVGui.tvKavetta->goTo(item);
    KVObject::DeleteObj(*this);
}

void KavettaM::on_actionConvertToFriendlyName_triggered(bool) {
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    if (!item) return;
    const QString name = decodeHeader(item->text(0));
    if (name != item->text(0)) KVObject::Rename(*this, itemId(item), name);
}
