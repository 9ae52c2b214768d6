// Replies, forwarded mails, and objects of the tree that are sent to somebody
#include <QDialog>
#include <QFormLayout>

#include "core/database.h"
#include "core/kinds.h"
#include "editor/edit.h"
#include "lang/texts.h"
#include "mail/accounts.h"
#include "mail/addresses.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mail/message.h"
#include "mainwindow/completion.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/bookmarks.h"
#include "tree/tree.h"

template <class Test>
static QVector<Address> without(QVector<Address> people, Test isOut) {
    people.erase(std::remove_if(people.begin(), people.end(), isOut), people.end());
    return people;
}

// Who wrote the mail to whom, above its text; the user writes above that.
static QString headerOf(const MailRecord &mail) {
    const QString date = mail.moDateReceived.isEmpty() ? mail.moDateSend : mail.moDateReceived;
    return QString(
               "<br><hr size=2 width=\"100%\" align=left><b>From: </b>%1<br><b>To: </b>%2<br>"
               "<b>Received at: </b>%3<hr size=2 width=\"100%\" align=left>")
        .arg(mail.moSendByID.toHtmlEscaped(), mail.moReceivedByID.toHtmlEscaped(), date.toHtmlEscaped());
}

void Mail::Reply(KavettaM &w, int DBID) {
    if (!saveFirst(w, {DBID})) return;
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    if (!mail) return;
    const QByteArray headers = db.value("select moData from MailObj where moID=:DBID", {{"DBID", DBID}}).toByteArray();
    QVector<Address> writer = without(readMailboxes(readMessage(headers).replyTo),
                                      [](const Address &person) { return !isMailAddress(person.address); });
    if (writer.isEmpty() && !mail->moSendByID.trimmed().isEmpty()) writer = {{mail->moSendByID, mail->moSendByID}};
    const int otherWriters = qMax(0, writer.size() - mostPeople);
    writer.resize(writer.size() - otherWriters);
    for (Address &person : writer)
        if (const auto contact =
                GetContactByEmailAddress(db, person.address, isNameless(person) ? mail->owner : person.name))
            person = {contact->NickName, contact->MailAddress};
    const auto isUser = [&](const Address &person) { return findAccount(db, person.address).has_value(); };
    QVector<Address> to = without(readAddresses(mail->moToList), isUser);
    // Two people may keep their mail here: who wrote always gets the answer.
    if (mail->isReceived())
        to = writer + to;
    else if (to.isEmpty())
        to = readAddresses(mail->moToList);
    const QVector<Address> cc = without(readAddresses(mail->moCcList), [&](const Address &person) {
        const auto isIt = [&](const Address &other) {
            return other.address.compare(person.address, Qt::CaseInsensitive) == 0;
        };
        return isUser(person) || std::any_of(to.begin(), to.end(), isIt);
    });
    const int others = otherWriters + mail->otherTo + mail->otherCc;
    const Copied answer = {.name = unsentSign, .parent = DBID, .to = to, .cc = cc, .header = headerOf(*mail)};
    if (!writeOnCopy(w, DBID, answer) || others == 0) return;
    messageHtml(w, QString("This email went to very many people. Your answer leaves out %1 of them.").arg(others));
}

void Mail::Forward(KavettaM &w, int DBID, const QVector<Address> &people) {
    if (people.isEmpty()) return messageHtml(w, GetMsgHTML(3090), GetMsgText(3079));
    if (!canGetMail(w, people) || !saveFirst(w, {DBID})) return;
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    if (!mail) return;
    const auto contact = GetContactByEmailAddress(db, people.first().address, people.first().name);
    const bool hangs = contact && KVTree::TreeViewNodeSearchByID(w, contact->DBID);
    writeOnCopy(w, DBID,
                {.name = unsentSign,
                 .parent = hangs ? contact->DBID : DBID,
                 .to = people,
                 .cc = QVector<Address>(),
                 .header = headerOf(*mail)});
}

// A small window with one line, which completes the names of the contacts
static QVector<Address> askRecipient(KavettaM &w) {
    QDialog dialog(&w);
    dialog.setFixedSize(640, 48);
    auto *line = new QLineEdit;
    line->setCompleter(w.mcCompleter);
    (new QFormLayout(&dialog))->addRow(GetMsgText(3082), line);
    QObject::connect(line, &QLineEdit::returnPressed, &dialog, [&] {
        const auto people = picksOffered(line) ? std::nullopt : Mail::meant(w, line);
        if (!people) return;
        if (!people->isEmpty()) line->setText(writeAddresses(*people));
        dialog.accept();
    });
    while (dialog.exec() == QDialog::Accepted && !line->text().isEmpty()) {
        Database db(w.DBName);
        const QVector<Address> people = findPeople(db, line->text());
        if (people.isEmpty())
            message(w, 3096);
        else if (Mail::canGetMail(w, people))
            return people;
    }
    return {};
}

void Mail::EmailThis(KavettaM &w, QTreeWidgetItem *item) {
    if (!databaseIsOpen(w) || !item) return;
    const TellsOnlyOne tells(w);
    if (itemType(item) == Entry::Bookmark) item = BookmarkMngr::target(w, itemId(item));
    if (!item) return;
    if (!isForMails(itemType(item))) return message(w, 9130);
    const int DBID = itemId(item);
    if (!saveFirst(w, {DBID})) return;
    const QVector<Address> people = askRecipient(w);
    if (people.isEmpty()) return;
    item = KVTree::TreeViewNodeSearchByID(w, DBID);
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);  // in the tree, its name tells what became of it
    const QString proposed = mail ? mail->subjectToSend() : item ? item->text(0) : QString();
    const auto subject = prompt(w, GetMsgText(3081), proposed, {400, 100}, QLineEdit::Normal, GetMsgText(3080));
    if (!subject) return;
    w.KVGui.tvKavetta->goTo(KVTree::TreeViewNodeSearchByID(w, DBID));  // chosen to be sent, not to hold the mail
    if (!CreateNewEmail(w, {.subject = subject, .to = people})) return;
    w.KVGui.tvKavetta->goTo(KVTree::TreeViewNodeSearchByID(w, DBID));
    w.AddAsEmailAttachment();
    w.KVGui.tvKavetta->goTo(KVTree::TreeViewNodeSearchByID(w, openObject(w.KVGui.stabEmailSend)));
    Edit::EnforceFontSettings(w, w.KVGui.txtEmailEditor);
    writeIn(w, w.KVGui.txtEmailEditor);
}

void KavettaM::on_actionEmailThis_triggered(bool) { Mail::EmailThis(*this, KVGui.tvKavetta->currentItem()); }
void KavettaM::on_xbtnEmailThis_clicked(bool) { on_actionEmailThis_triggered(); }
void KavettaM::on_actionEmailForward_triggered(bool) { on_actionEmailThis_triggered(); }

void KavettaM::on_actionEmailReply_triggered(bool) {
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    if (item && itemType(item) == Entry::Email) Mail::Reply(*this, itemId(item));
}
void KavettaM::on_btnEmailViewReply_clicked(bool) { Mail::Reply(*this, openObject(KVGui.stabEmailView)); }
void KavettaM::on_btnEmailViewForward_clicked(bool) {
    const int DBID = openObject(KVGui.stabEmailView);
    if (DBID <= 0) return;
    const auto people = Mail::meant(*this, KVGui.txtEmailViewForward);
    people ? Mail::Forward(*this, DBID, *people) : KVGui.txtEmailViewForward->setFocus();
}
