// Sending and receiving. Programs of their own do it and tell in the database how far they are.
#include <QNetworkProxy>
#include <QTcpSocket>
#include <QThread>

#include "core/background.h"
#include "core/belongings.h"
#include "core/kinds.h"
#include "core/schema.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/accounts.h"
#include "mail/addresses.h"
#include "mail/contact_page.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mail/received_items.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "tree/objects.h"
#include "tree/stored_tree.h"
#include "tree/tree.h"

namespace {

// What was found out at the start may have changed, and a mail server can be nearer than the web. When it can't be
// reached, the user has been told.
bool isOnline(KavettaM &w, const MailServer &server) {
    bool isThere = w.InternetConnection;
    if (isThere) return true;
    LongWork(w).run([&] {
        QTcpSocket socket;
        socket.setProxy(QNetworkProxy::NoProxy);
        socket.connectToHost(server.name, quint16(server.port));
        isThere = socket.waitForConnected(5000);
    });
    const QString name = QString("%1:%2").arg(server.name).arg(server.port);
    if (!isThere) messageHtml(w, GetMsgHTML(3093).replace("_Server_", name.toHtmlEscaped()));
    return isThere;
}

QString statusIn(Database &db, const QString &column) {
    return db.value("select " + column + " from msgStatus").toString();
}

bool hasEnded(const QString &status) { return status.contains("OK!!:") || status.contains("ERROR!!:"); }

void setStatus(KavettaM &w, const QString &column, const QString &text) {
    Database(w.DBName).run("update msgStatus set " + column + "=:text", {{"text", text}});
}

const QString stoppedWhileSending =
    "ERROR!!: The mail program stopped while it was sending. Ask whether the email came before you send it again.";

// How far a run is; nothing while another program has the database locked. A run ends with its program: one that died
// without a word has failed, and so has one whose database is gone with its drive.
QString statusOf(const KavettaM &w, const QString &column, qint64 process) {
    const bool runs = isRunning(process);  // first: it may write its last words just now
    QString text;
    try {
        Database db(w.DBName, Database::GivesWay);
        text = statusIn(db, column);
        // Perhaps it died because nothing can be stored any more.
        if (!runs && !hasEnded(text)) db.run("update msgStatus set " + column + "=:text", {{"text", text}});
    } catch (const Database::Locked &) {
        return {};
    } catch (const Failure &failure) {
        return runs ? QString() : "ERROR!!: " + QString::fromUtf8(failure.what());
    }
    if (runs || hasEnded(text)) return text;
    if (text.startsWith("Sending")) return stoppedWhileSending;
    return "ERROR!!: The mail program stopped unexpectedly. Please try again.";
}

void showProgress(QProgressBar *bar, int minimum, int maximum, int value) {
    bar->setRange(minimum, maximum);
    bar->setValue(value);
    bar->show();
}

const QString stopReceiving = "Stop";

void watchReceiving(KavettaM &w) {
    w.RecvMailStatTimer.start();
    showProgress(w.KVGui.pbarEmailRecvStatus, 0, 0, -1);
    QTimer::singleShot(1000, &w, [&w] {  // until then a click is the second of two, which means no end
        if (w.RecvMailStatTimer.isActive()) w.KVGui.btnReceiveMail->setText(stopReceiving);
    });
}

// What has come stays, and the rest lies on the server.
void endReceiving(KavettaM &w) {
    endProcess(w.RecvMailProcess);
    for (int i = 0; i < 100 && isRunning(w.RecvMailProcess); ++i) QThread::msleep(10);
    Database db(w.DBName);
    if (!hasEnded(statusIn(db, "ReceiveMail")))
        setStatus(w, "ReceiveMail", "ERROR!!: Stopped. The other emails come when you receive again.");
    w.ReceiveMailStatus();
}

// Each computer keeps a password of its own, which a database that comes from another one lacks here. False when the
// user doesn't tell it.
bool askPassword(KavettaM &w, Account &account, MailServer &server) {
    if (!server.password.isEmpty() || server.login.isEmpty()) return true;
    const QString question = GetMsgHTML(3300)
                                 .replace("_Login_", server.login.toHtmlEscaped())
                                 .replace("_Server_", server.name.toHtmlEscaped());
    const QString typed = prompt(w, question, {}, {400, 100}, QLineEdit::Password).value_or("").trimmed();
    if (typed.isEmpty()) return false;
    server.password = typed;
    Database db(w.DBName);
    const bool isStored = saveAccount(db, account);
    showAnew(w);
    return isStored;
}

// The mail on its way: a window that comes after a crash must know it, too. 0 for none
int mailOnItsWay(Database &db) {
    if (!db.hasTable("MsgIDs")) return 0;
    return db.value("select MessgeID from MsgIDs where kvMsgID = 'sending'").toInt();
}
void setMailOnItsWay(Database &db, int DBID) {
    createTable(db, "MsgIDs");
    db.transaction([&] {
        db.run("delete from MsgIDs where kvMsgID = 'sending'");
        if (DBID) db.insert("MsgIDs", {{"kvMsgID", "sending"}, {"MessgeID", DBID}});
    });
}

}  // namespace

void Mail::findReceiving(KavettaM &w) {
    w.RecvMailProcess = processAtWork(w.DBName, "Taskrecv");
    Database db(w.DBName);
    if (!w.RecvMailProcess && !statusIn(db, "ReceiveMail").contains("OK!!:")) Received::hangMissingItems(db);
}

void Mail::followReceiving(KavettaM &w) {
    if (!w.RecvMailProcess) return;
    watchReceiving(w);
    w.ReceiveMailStatus();
}

void Mail::followSending(KavettaM &w) {
    Database db(w.DBName);
    const int DBID = mailOnItsWay(db);
    if (!DBID) return;
    w.RepositionID = DBID;
    w.SendMailProcess = processAtWork(w.DBName, "Tasksend");
    w.SendMailStatTimer.start();
    w.SendMailStatus();
    QString status = w.KVGui.pbarEmailSendStatus->format();
    if (w.SendMailStatTimer.isActive() || !status.contains("ERROR!!:")) return;
    const QString subject = db.value("select moSubject from MailObj where moID=:id", {{"id", DBID}}).toString();
    messageHtml(w, "<b>\u201c" + subject.toHtmlEscaped() + "\u201d</b><br>" +
                       status.remove("ERROR!!: ").toHtmlEscaped());  // which nobody has read yet
}

bool Mail::isOnItsWay(const KavettaM &w, int DBID) { return w.SendMailStatTimer.isActive() && w.RepositionID == DBID; }

void Mail::showSending(KavettaM &w, const MailRecord &mail) {
    w.KVGui.btnSendEmail->setText(mail.moMStatus == "S" ? "Resend" : "Send");
    w.KVGui.pbarEmailSendStatus->setVisible(mail.moID > 0 && mail.moID == w.RepositionID);
}

// An invoice or an appointment that is being corrected is saved before its mail leaves, which then has the new one.
static QSet<int> withWhatItBrings(KavettaM &w, int mail) {
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->find(mail), *above = item ? item->parent() : nullptr;
    const bool brings = above && (itemType(above) == Entry::Invoice || itemType(above) == Entry::TimeItem);
    return brings ? QSet<int>{mail, itemId(above)} : QSet<int>{mail};
}

// What was deleted from the text of a letter, or can't be sent, such as a note, looks as if it went along: pictures
// leave that place, and the user is told. Nobody misses those of the mail that it answers.
static void leaveBehind(KavettaM &w, Database &db, int DBID) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    QTreeWidgetItem *letter = tree.find(DBID), *images = tree.find(Root::Images);
    if (!letter || !letter->parent() || !images || !isLetter(db, DBID)) return;
    QSet<int> sent;
    for (const Object &file : belongingsOf(db, {objectOf(letter)})) sent << file.id;
    QStringList answered, names;
    if (itemType(letter->parent()) == Entry::Email)
        for (const Object &file : KVTree::TraverseTreeItem(letter->parent()))
            if (file.parent != DBID) answered << file.name;
    const ObjectTree::ComesBack back(tree);
    for (int i = letter->childCount() - 1; i >= 0; --i) {
        const Object file = objectOf(letter->child(i));
        const bool isPage = kindOf(file.type).table == kindOf(Entry::Document).table;  // or a folder
        if (!isPage && kindOf(file.type).data.isEmpty()) continue;
        if (sent.contains(file.id) || answered.contains(file.name)) continue;
        names.prepend(file.name);
        if (isImage(file.type)) images->addChild(letter->takeChild(i));
    }
    if (!names.isEmpty()) w.statusBar()->showMessage(GetMsgText(4731).arg(names.join(", ")), 20000);
}

void Mail::SendMail(KavettaM &w, int DBID) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    if (w.RecvMailStatTimer.isActive()) return message(w, 3094);
    if (!w.RecordInProgress.isNull()) return message(w, 3092);
    Database db(w.DBName);
    const int sender = gui.cbxEmailSender->currentData().toInt();
    if (!saveFirst(w, {sender})) return;
    auto account = readAccount(db, sender);
    if (!account) return message(w, 3003);
    if (!isOnline(w, account->smtp)) return;
    if (w.SendMailStatTimer.isActive()) return message(w, 3094);
    if (mayHaveArrived(db, DBID) && !ask(w, 4100)) return;
    if (!askPassword(w, *account, account->smtp)) return;

    if (!saveFirst(w, withWhatItBrings(w, DBID)) || !Encrypt::EncryptForOthers(w, DBID)) return;
    showAnew(w);
    leaveBehind(w, db, DBID);
    const QString begins = "Preparing mail and possible attachments";
    setStatus(w, "SendMail", begins);
    setMailOnItsWay(db, DBID);
    w.SendMailProcess = startBackground("Tasksend", {w.DBName, account->address, QString::number(DBID)});
    w.RepositionID = DBID;
    w.SendMailStatTimer.start();
    gui.pbarEmailSendStatus->setFormat(begins);
    showProgress(gui.pbarEmailSendStatus, 1, 100, 12);
    if (gui.btnSendEmail->hasFocus()) gui.stabEmailSend->setFocus();  // the next key means no second one
}

void Mail::ReceiveMail(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    if (w.RecvMailStatTimer.isActive()) {
        if (gui.btnReceiveMail->text() == stopReceiving) endReceiving(w);
        return;
    }
    if (!w.RecordInProgress.isNull()) return message(w, 3092);
    w.Saves->waitUntilFree();
    Database db(w.DBName);
    const int receiver = gui.cbxEmailReceiveSelectID->currentData().toInt();
    if (!saveFirst(w, {receiver})) return;
    auto account = readAccount(db, receiver);
    if (!account) return message(w, 3003);
    MailServer &server = account->pop3.name.isEmpty() ? account->imap : account->pop3;
    if (!isOnline(w, server)) return;
    if (!askPassword(w, *account, server)) return;

    KVTree::SaveTreeWidget(w);  // an older mail program adds the new mails to what stands there now
    if (const QTreeWidgetItem *current = gui.tvKavetta->currentItem()) gui.tvKavetta->scrollToItem(current);
    const QString begins = "Connecting to email server.....";
    setStatus(w, "ReceiveMail", begins);
    w.RecvMailProcess = startBackground("Taskrecv", {w.DBName, QString::number(account->id)});
    gui.lblEmailRecvStatusData->setText(begins);
    watchReceiving(w);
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
    // What comes after a run, such as the mark of a sent mail, is stored whole: while others write, the next look does
    // it.
    if ((!failed && !sent) || !Saves->isFree()) return;
    SendMailStatTimer.stop();
    showProgress(bar, 0, 100, failed ? 50 : 100);
    Database db(DBName);
    const auto mail = readMail(db, RepositionID);
    const bool isHere = openObject(KVGui.stabEmailSend) == RepositionID;
    bar->setVisible(isHere);
    const QString end = QString(status).remove("OK!!: ").remove("ERROR!!: ");
    if (!isHere && mail) statusBar()->showMessage("\u201c" + mail->moSubject + "\u201d: " + end, failed ? 0 : 10000);
    setMailOnItsWay(db, 0);
    if (status == stoppedWhileSending) setMayHaveArrived(db, RepositionID, true);
    if (failed) return;
    RepositionSentEmail(RepositionID);
    showAnew(*this);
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
    const Address first = readAddresses(to).value(0);
    const auto contact = GetContactByEmailAddress(db, first.address, first.name);
    QTreeWidgetItem *mail = KVTree::TreeViewNodeSearchByID(*this, moID);
    QTreeWidgetItem *person = contact ? KVTree::TreeViewNodeSearchByID(*this, contact->DBID) : nullptr;
    if (!mail) return;
    const bool isMoved = mail->parent() && person && !KVTree::isWithin(person, mail);
    if (isMoved || mail->text(0).startsWith(unsentSign))
        mail->setText(0, (isMoved ? sentSign : "") + withoutSign(mail->text(0)));
    if (isMoved) {
        const ObjectTree::ComesBack back(*KVGui.tvKavetta);  // the user may be somewhere else by now
        mail->parent()->removeChild(mail);
        person->addChild(mail);
    }
    if (KVGui.tvKavetta->currentItem() == mail) KVGui.tvKavetta->goTo(mail);
    // Only here: its subject is what the recipient reads, also when it is sent again.
    db.run("update MailObj set moDisplayName=:name where moID=:moID", {{"name", mail->text(0)}, {"moID", moID}});
}

void KavettaM::ReceiveMailStatus() {
    const QString status = statusOf(*this, "ReceiveMail", RecvMailProcess);
    if (status.isEmpty()) return;
    KVGui.lblEmailRecvStatusData->setText(status);
    const bool failed = status.contains("ERROR!!:"), received = !failed && status.contains("OK!!:");
    if ((!failed && !received) || !Saves->isFree()) return;
    RecvMailStatTimer.stop();
    KVGui.btnReceiveMail->setText("Receive");
    showProgress(KVGui.pbarEmailRecvStatus, 1, 100, failed ? 50 : 100);
    KVTree::takeInMails(*this);
    if (failed) Mail::showWhatCame(*this);
    fillAgain(*this, {Entry::Contact, Entry::TimeItem});
    Mail::refreshLists(*this);
    if (failed) Saves->save(Saver::Tree);  // or the user learns why it can't be
}

void KavettaM::on_btnSendEmail_clicked(bool) {
    QWidget *page = KVGui.stabEmailSend;
    if (openObject(page) < 0) return message(*this, 3002);
    if (Mail::isOnItsWay(*this, openObject(page)) && !isChanged(*this, page))
        return page->setFocus();  // the second click of two
    if (KVGui.cbxEmailSender->count() == 0) return message(*this, 3003);
    if (KVGui.cbxEmailSender->currentIndex() < 0) return message(*this, 3250);
    for (QLineEdit *people : {KVGui.txtEmailSendTo, KVGui.txtEmailSendCc})
        if (!Mail::takeTyped(people)) return people->setFocus();
    Database db(DBName);
    const auto mail = readMail(db, openObject(page));
    const bool isSentAgain = mail && mail->moMStatus == "S" && !isChanged(*this, page);  // as it is
    if (isSentAgain ? !ask(*this, 4454) : !Saves->saveNow(page)) return;
    if (KVGui.cbxEmailSendTo->count() == 0) {
        message(*this, 3004);
        return KVGui.txtEmailSendTo->setFocus();
    }
    if (!KVGui.txtEmailSendSubject->text().isEmpty()) return Mail::SendMail(*this, openObject(page));
    KVGui.txtEmailSendSubject->setFocus();
    statusBar()->showMessage("Type a subject, then send the email.", 5000);
}

void KavettaM::on_btnReceiveMail_clicked(bool) { Mail::ReceiveMail(*this); }
void KavettaM::on_btnReceiveMail2_clicked(bool) { showPage(*this, KVGui.stabEmailReceive); }
