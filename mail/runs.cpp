// Sending and receiving. Programs of their own do it and tell in the database how far they are.
#include <QNetworkProxy>
#include <QTcpSocket>

#include "core/background.h"
#include "core/kinds.h"
#include "lang/texts.h"
#include "mail/accounts.h"
#include "mail/addresses.h"
#include "mail/contact_page.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/tree.h"

namespace {

// What was found out at the start may have changed, and a mail server can be nearer than the web.
bool isOnline(const KavettaM &w, const MailServer &server) {
    if (w.InternetConnection) return true;
    const BusyCursor busy;
    QTcpSocket socket;
    socket.setProxy(QNetworkProxy::NoProxy);
    socket.connectToHost(server.name, quint16(server.port));
    return socket.waitForConnected(5000);
}

void setStatus(KavettaM &w, const QString &column, const QString &text) {
    Database(w.DBName).run("update msgStatus set " + column + "=:text", {{"text", text}});
}

// How far a run is; nothing while the other program has the database locked. One that died without a word has failed.
QString statusOf(const KavettaM &w, const QString &column, qint64 process) {
    const bool runs = process == 0 || isRunning(process);  // first: it may write its last words just now
    QString text;
    try {
        text = Database(w.DBName).value("select " + column + " from msgStatus").toString();
    } catch (const Failure &) {
        return {};
    }
    if (runs || text.contains("OK!!:") || text.contains("ERROR!!:")) return text;
    return "ERROR!!: The mail program stopped unexpectedly. Please try again.";
}

void showProgress(QProgressBar *bar, int minimum, int maximum, int value) {
    bar->setRange(minimum, maximum);
    bar->setValue(value);
    bar->show();
}

bool isBelow(const QTreeWidgetItem *item, const QTreeWidgetItem *other) {
    while (item && item != other) item = item->parent();
    return item;
}

}  // namespace

void Mail::SendMail(KavettaM &w, int DBID) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    if (w.RecvMailStatTimer.isActive()) return message(w, 3094);
    if (!w.RecordInProgress.isNull()) return message(w, 3092);
    Database db(w.DBName);
    const auto account = readAccount(db, gui.cbxEmailSender->currentData().toInt());
    if (!account) return message(w, 3003);
    if (!isOnline(w, account->smtp)) return message(w, 3093);
    if (w.SendMailStatTimer.isActive()) return message(w, 3094);

    const QString begins = "Preparing mail and possible attachments";
    setStatus(w, "SendMail", begins);
    w.SendMailProcess = startBackground("Tasksend", {w.DBName, account->address, QString::number(DBID)});
    w.RepositionID = DBID;
    w.SendMailStatTimer.start();
    gui.pbarEmailSendStatus->setFormat(begins);
    showProgress(gui.pbarEmailSendStatus, 1, 100, 12);
}

void Mail::ReceiveMail(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    if (w.RecvMailStatTimer.isActive()) return message(w, 3091);
    if (!w.RecordInProgress.isNull()) return message(w, 3092);
    Database db(w.DBName);
    const auto account = readAccount(db, gui.cbxEmailReceiveSelectID->currentData().toInt());
    if (!account) return message(w, 3003);
    if (!isOnline(w, account->usesIMAP() ? account->imap : account->pop3)) return message(w, 3093);

    const QTreeWidgetItem *current = gui.tvKavetta->currentItem();
    const int chosen = current ? itemId(current) : -1;
    KVTree::SaveTreeWidget(w);  // the program adds the new mails to it
    if (current) KVTree::CollapseAll(w);
    if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, chosen)) {
        gui.tvKavetta->setCurrentItem(item);
        gui.tvKavetta->scrollToItem(item);
    }
    const QString begins = "Connecting to email server.....";
    setStatus(w, "ReceiveMail", begins);
    w.RecvMailProcess = startBackground("Taskrecv", {w.DBName, QString::number(account->id)});
    w.RecvMailStatTimer.start();
    gui.lblEmailRecvStatusData->setText(begins);
    showProgress(gui.pbarEmailRecvStatus, 0, 0, -1);
}

void KavettaM::SendMailStatus() {
    if (!DBOpenWentFine) return;
    const QStringList told = statusOf(*this, "SendMail", SendMailProcess).split('\n');
    const QString status = told.first();
    if (status.isEmpty()) return;
    QProgressBar *bar = KVGui.pbarEmailSendStatus;
    bar->setMinimum(0);
    bar->setFormat(status);
    bar->setToolTip(status.toHtmlEscaped());  // an error can be longer than the bar
    const bool failed = status.contains("ERROR!!:"), sent = !failed && status.contains("OK!!:");
    if (!failed && !sent) return;
    SendMailStatTimer.stop();
    showProgress(bar, 0, 100, failed ? 50 : 100);
    if (failed) return;
    RepositionSentEmail(RepositionID);
    if (openObject(KVGui.stabEmailSend) == RepositionID) KVGui.btnSendEmail->setText("Resend");
    if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(*this, RepositionID))
        item->setIcon(0, KVTree::icon("_emailsent.png"));
    QStringList refused;
    for (const QString &person : told.mid(1)) refused << person.toHtmlEscaped();
    if (!refused.isEmpty()) messageHtml(*this, GetMsgHTML(3251) + firstLines(refused));
}

// A sent mail goes to the person who got it.
void KavettaM::RepositionSentEmail(int moID) {
    Database db(DBName);
    const QString to = db.value("select moToList from MailObj where moID=:moID", {{"moID", moID}}).toString();
    const auto contact = GetContactByEmailAddress(db, readAddresses(to).value(0).address);
    QTreeWidgetItem *mail = KVTree::TreeViewNodeSearchByID(*this, moID);
    QTreeWidgetItem *person = contact ? KVTree::TreeViewNodeSearchByID(*this, contact->DBID) : nullptr;
    if (!mail || !mail->parent() || !person || isBelow(person, mail)) return;
    mail->setText(0, "SENT: " + mail->text(0));
    mail->parent()->removeChild(mail);
    person->addChild(mail);
    KVGui.tvKavetta->setCurrentItem(mail);
    // Only here: its subject is what the recipient reads, also when it is sent again.
    db.run("update MailObj set moDisplayName=:name where moID=:moID", {{"name", mail->text(0)}, {"moID", moID}});
}

void KavettaM::ReceiveMailStatus() {
    const QString status = statusOf(*this, "ReceiveMail", RecvMailProcess);
    if (status.isEmpty()) return;
    KVGui.lblEmailRecvStatusData->setText(status);
    const bool failed = status.contains("ERROR!!:"), received = !failed && status.contains("OK!!:");
    if (!failed && !received) return;
    RecvMailStatTimer.stop();  // first: the tree is not touched while it runs
    showProgress(KVGui.pbarEmailRecvStatus, 1, 100, failed ? 50 : 100);
    if (failed) {
        AddToTreeDelayed.clear();
        RemovedDuringMailRun.clear();
        return;
    }
    const QTreeWidgetItem *current = KVGui.tvKavetta->currentItem();
    const int chosen = current ? itemId(current) : -1;
    KVTree::ReloadAfterMailRun(*this);
    KVGui.tvKavetta->setCurrentItem(KVTree::TreeViewNodeSearchByID(*this, chosen));
    DB::ReadInMailContacts(*this);
    Mail::emptyLists(*this);
}

void KavettaM::on_btnSendEmail_clicked(bool) {
    if (openObject(KVGui.stabEmailSend) < 0) return message(*this, 3002);
    if (KVGui.cbxEmailSender->count() == 0) return message(*this, 3003);
    if (KVGui.cbxEmailSender->currentIndex() < 0) return message(*this, 3250);
    for (QLineEdit *people : {KVGui.txtEmailSendTo, KVGui.txtEmailSendCc}) {
        if (!people->isModified()) continue;
        emit people->returnPressed();
        if (people->text().trimmed().isEmpty()) continue;
        people->setFocus();  // what is wrong there stands in the status bar
        return;
    }
    const auto saved = Mail::SaveEmail(*this);
    if (!saved) return;
    if (KVGui.cbxEmailSendTo->count() == 0) {
        message(*this, 3004);
        return KVGui.txtEmailSendTo->setFocus();
    }
    if (!saved->subject.isEmpty()) return Mail::SendMail(*this, saved->DBID);
    KVGui.txtEmailSendSubject->setFocus();
    statusBar()->showMessage("Type a subject, then send the email.", 5000);
}

void KavettaM::on_btnReceiveMail_clicked(bool) { Mail::ReceiveMail(*this); }
void KavettaM::on_btnReceiveMail2_clicked(bool) { showPage(*this, KVGui.stabEmailReceive); }
