/*
 * Tests the window together with the separate process that receives mails while both work on one
 * database. Before each test init() sets up a CarelessServer and an account that points to it. The
 * tests hold the server back with answers or waitsAt, disturb the window, the process or the
 * database meanwhile, and let the server continue with greet() or goOn(). They then wait until
 * RecvMailStatTimer stops, which marks the end of the run, and often restart to compare what is
 * shown with what is stored. The executable also serves as a second window that can be killed.
 */
#include <signal.h>

#include <QClipboard>
#include <future>

#include "core/background.h"
#include "core/kinds.h"
#include "editor/insert_images.h"
#include "mail/accounts.h"
#include "mail/mail_pages.h"
#include "tests/careless_server.h"
#include "tests/other_program.h"
#include "tests/window.h"
#include "tree/tree.h"

namespace {

// What a person does in the window while mails come
void receiveAndSort(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const auto choose = [&](const char *name) { gui.tvKavetta->goTo(KVTree::TreeViewNodeSearchByText(w, name)); };
    gui.btnReceiveMail->click();
    // The steps below need Mail 2, so some mails must have arrived. The count is read from the
    // database, not from the window.
    QTRY_VERIFY(Database(w.DBName).value("select count(*) from MailObj").toInt() > 3);
    showPage(w, gui.stabEmailInbox);
    gui.btnEmailInboxShowAll->click();
    gui.tvInbox->setCurrentItem(gui.tvInbox->findItems("Mail 2", Qt::MatchExactly | Qt::MatchRecursive).value(0));
    emit gui.tvInbox->itemDoubleClicked(gui.tvInbox->currentItem(), 0);
    QCOMPARE(gui.txtEmailViewer->toPlainText().trimmed(), QString("Words 2"));
    showPage(w, gui.stabEmailInbox);
    // Mail 2 is the one mail that is deleted, which is why 99 of 100 are expected later.
    gui.btnEmailInboxDelete->click();

    // Plan is moved below Trip, Old is removed and Shopping becomes Milk. The actions work on the
    // current item, so each needs its choose() first.
    choose("Plan");
    gui.actionCut->trigger();
    choose("Trip");
    gui.actionPaste->trigger();
    choose("Old");
    gui.actionRemove->trigger();
    choose("Shopping");
    DialogAnswers answers({"Milk"});
    // This has to stay the last step: staysAsItWasSorted() takes a stored Milk as the sign that
    // everything before it is done, and then kills the program.
    gui.actionRename->trigger();
}

// A window in a program of its own, which can be killed
struct Victim : Program {
    static int run(int argc, char **argv) {
        database = QFile::decodeName(argv[1]);
        // Qt wants this attribute set before the application object exists.
        QApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
        Application application(argc, argv);
        Victim victim;
        victim.restart();
        receiveAndSort(victim.w());
        // Keeps the window open after the sorting, until the test kills it.
        return QApplication::exec();
    }
};

}  // namespace

// The window beside the program that receives mails
class MailRuns : public QObject, protected Program {
    Q_OBJECT
private slots:
    void init();
    void takesInWhatCameWithoutIt();
    void staysAsItWasSorted_data();
    void staysAsItWasSorted();
    void canBeStopped();
    void showsWhatCameBeforeTheDiskWasFull();
    void endsWhenTheDriveIsGone();
    void asksForTheMissingPassword();
    void livesWhileServersAreTested();
    void sendingWaitsForWhoWrites();
    void allIsDoneOnceAnotherProgramIsReady();

private:
    void receive() {
        gui().btnReceiveMail->click();
        // Starting the timer again with 50 milliseconds makes the window look after the run more
        // often, so the tests wait less.
        w().RecvMailStatTimer.start(50);
    }
    // Finds the mail at any depth of the tree, or gives null if it is not there. A restart makes
    // the old pointer useless, so the tests call this again each time.
    const QTreeWidgetItem *mail() { return gui().tvKavetta->findItems("Hello", Qt::MatchRecursive).value(0); }

    std::unique_ptr<CarelessServer> server;
    int account = 0;
};

// QtTest calls this before each test and each data row, so a server held back by one test does not
// affect the next. The account is written directly into the database, and the restart lets the
// window read it.
void MailRuns::init() {
    start();
    server = std::make_unique<CarelessServer>();
    server->mails = {"From: Ann <ann@x.org>\r\nSubject: Hello\r\n\r\nWords\r\n"};
    {
        Database file = db();
        account = addAccount(file, "me@example.org");
        Account me = *readAccount(file, account);
        me.pop3 = {"127.0.0.1", server->serverPort(), "me", "secret"};
        me.pop3SSL = false;
        QVERIFY(saveAccount(file, me));
    }
    restart();
}

void MailRuns::takesInWhatCameWithoutIt() {
    server->answers = false;
    receive();
    QTRY_VERIFY(processAtWork(database, "Taskrecv"));
    restart();
    // Nobody pressed the button in this new window. The timer runs because the window found the
    // process that the former one had started.
    QVERIFY(w().RecvMailStatTimer.isActive());
    QVERIFY(!mail());
    w().RecvMailStatTimer.start(50);
    server->greet();
    QTRY_VERIFY_WITH_TIMEOUT(!w().RecvMailStatTimer.isActive(), 30000);
    QVERIFY(mail());
    restart();
    // Looked up after one more restart, so the place below the sender is stored and not merely
    // shown.
    QCOMPARE(mail()->parent()->text(0), "Ann");
}

void MailRuns::staysAsItWasSorted_data() {
    QTest::addColumn<bool>("isKilled");
    QTest::newRow("killed") << true;
    QTest::newRow("closed") << false;
}
void MailRuns::staysAsItWasSorted() {
    QFETCH(bool, isKilled);
    server->mails.clear();
    for (int i = 1; i <= 100; ++i) {
        const QByteArray number = QByteArray::number(i);
        // The remainder by 7 spreads the mails over seven senders, p0 to p6: Mail 5 comes from p5,
        // Mail 6 from p6 and Mail 99 from p1.
        server->mails << "From: p" + QByteArray::number(i % 7) + "@x.org\r\nSubject: Mail " + number +
                             "\r\n\r\nWords " + number + "\r\n";
    }
    server->pause = 20;
    // Holds the run before its end, so that the sorting happens while mails are still to come.
    server->waitsAt = 60;
    for (const char *name : {"Plan", "Trip", "Old", "Shopping"}) {
        Database file = db();
        showNew(w(), addObject(file, Root::Documents, Entry::Document, name), {});
    }
    if (isKilled) {
        quit();
        QProcess window;
        window.setProcessChannelMode(QProcess::ForwardedChannels);
        // The same executable with two arguments: main() sees "sorts" and runs Victim instead of
        // the tests.
        window.start(QCoreApplication::applicationFilePath(), {database, "sorts"});
        QTRY_VERIFY_WITH_TIMEOUT(!db().row("select 1 from TreeItems where tiDisplayName = 'Milk'").isEmpty(), 60000);
        window.kill();
        window.waitForFinished();
        DialogAnswers answers({"YES"});
        restart();
    } else {
        receiveAndSort(w());
        restart();
    }
    QVERIFY(w().RecvMailStatTimer.isActive());
    showPage(w(), gui().stabEmailInbox);
    // Searches anew at each call, because a pointer kept from before might not outlast the arrival
    // of further mails.
    const auto listed = [this](const char *mail) {
        return gui().tvInbox->findItems(mail, Qt::MatchExactly | Qt::MatchRecursive).value(0);
    };
    gui().tvInbox->expandAll();
    gui().tvInbox->setCurrentItem(listed("Mail 5"));
    // Mail 6 lies in another group than Mail 5, so closing its group does not hide the current
    // mail. The later mails must change neither this, nor the current item, nor its height on the
    // screen.
    listed("Mail 6")->parent()->setExpanded(false);
    const int height = gui().tvInbox->visualItemRect(listed("Mail 5")).top();

    w().RecvMailStatTimer.start(50);
    server->goOn();
    QTRY_VERIFY_WITH_TIMEOUT(!w().RecvMailStatTimer.isActive(), 30000);
    QVERIFY(listed("Mail 99") && listed("Mail 99")->parent()->isExpanded());
    QCOMPARE(gui().tvInbox->currentItem(), listed("Mail 5"));
    QCOMPARE(gui().tvInbox->visualItemRect(listed("Mail 5")).top(), height);
    QVERIFY(!listed("Mail 6")->parent()->isExpanded());
    // The first round checks the window that took in the mails, the second what a restart reads
    // from the database.
    for (int start = 0; start < 2; ++start) {
        QStringList names;
        for (const QTreeWidgetItem *item : gui().tvKavetta->items()) names << item->text(0);
        QCOMPARE(KVTree::TreeViewNodeSearchByText(w(), "Plan")->parent()->text(0), QString("Trip"));
        QVERIFY(names.contains("Milk") && !names.contains("Shopping") && !names.contains("Old"));
        const QStringList mails = names.filter("Mail ");
        QCOMPARE(mails.size(), 99);
        // A set drops duplicates, so an equal size proves that no mail was taken in twice.
        QCOMPARE(QSet<QString>(mails.begin(), mails.end()).size(), 99);
        QVERIFY(!mails.contains("Mail 2"));
        restart();
    }
}

void MailRuns::canBeStopped() {
    server->answers = false;
    receive();
    // A second press before the button says Stop must not end the run. Only the press after that
    // does.
    gui().btnReceiveMail->click();  // the second of two
    QVERIFY(w().RecvMailStatTimer.isActive());
    QTRY_COMPARE(gui().btnReceiveMail->text(), "Stop");
    gui().btnReceiveMail->click();
    QVERIFY(!w().RecvMailStatTimer.isActive() && !isRunning(w().RecvMailProcess));
    QVERIFY(gui().lblEmailRecvStatusData->text().contains("Stopped"));
    server->answers = true;
    receive();
    QTRY_VERIFY_WITH_TIMEOUT(!w().RecvMailStatTimer.isActive(), 30000);
    QVERIFY(mail());
    QCOMPARE(gui().btnReceiveMail->text(), "Receive");
}

void MailRuns::showsWhatCameBeforeTheDiskWasFull() {
    server->waitsAt = 1;
    receive();
    QTRY_VERIFY_WITH_TIMEOUT(server->isWaiting(), 30000);
    // Behind the highest number there is no place for a row, which SQLite reports in the same way.
    db().run("create table last (number integer primary key autoincrement)");
    db().run("insert into last values (9223372036854775807)");
    // Each trigger runs before a change to TreeItems and fails with its own insert, so the change
    // fails as well. Other tables can still be written, so the mail itself may be stored while its
    // place in the tree is not.
    for (const char *change : {"insert", "update", "delete"})
        db().run(QString("create trigger %1_fails before %1 on TreeItems begin insert into last values (null); end")
                     .arg(change));
    server->goOn();
    QVERIFY(notice().contains("disk is full"));
    QVERIFY(mail());
    for (const char *change : {"insert", "update", "delete"}) db().run(QString("drop trigger %1_fails").arg(change));
    db().run("drop table last");
    // The first restart must show the mail once and in its place, the second must not add it
    // again.
    for (int start = 0; start < 2; ++start) {
        restart();
        QCOMPARE(gui().tvKavetta->findItems("Hello", Qt::MatchRecursive).size(), 1);
        QCOMPARE(mail()->parent()->text(0), "Ann");
    }
}

void MailRuns::endsWhenTheDriveIsGone() {
    server->answers = false;
    receive();
    // The first to come only looks whether anybody is there. The second is the run, which now waits for a greeting.
    QTRY_COMPARE_WITH_TIMEOUT(server->findChildren<QTcpSocket *>().size(), 2, 30000);
    const QString away = database + " away";
    QVERIFY(QFile::rename(database, away));
    // Long enough for several ticks of the timer. A missing file alone must not make the window
    // give up a run that is still alive.
    QTest::qWait(200);
    QVERIFY(w().RecvMailStatTimer.isActive());
    // A killed process cannot report anything, so the window has to notice the end by itself.
    kill(pid_t(w().RecvMailProcess), SIGKILL);
    QTRY_VERIFY(!w().RecvMailStatTimer.isActive());
    QVERIFY(gui().lblEmailRecvStatusData->text().contains("no such file"));
    {
        DialogAnswers answers({"yes", "yes"});  // what the run told, and that nothing can be stored
        quit();
    }
    QVERIFY(QFile::rename(away, database));
}

void MailRuns::asksForTheMissingPassword() {
    const QByteArray home = qgetenv("XDG_CONFIG_HOME");
    const QTemporaryDir other;
    // With an empty settings folder the stored password cannot be had, so the program must ask for
    // it.
    qputenv("XDG_CONFIG_HOME", QFile::encodeName(other.path()));
    {
        DialogAnswers answers({"cancel"});
        receive();
    }
    // receive() starts the timer even if no process came of it, so it is stopped by hand here.
    w().RecvMailStatTimer.stop();
    QCOMPARE(w().RecvMailProcess, 0);
    gui().btnShowTabSetup->click();
    {
        DialogAnswers answers({"new"});
        receive();
        QVERIFY(answers.said[0].contains("password of me at 127.0.0.1"));
    }
    QTRY_VERIFY_WITH_TIMEOUT(!w().RecvMailStatTimer.isActive(), 30000);
    QVERIFY(mail());
    gui().btnSaveMailAccount->click();  // the page shows the account, too
    Database file = db();
    QCOMPARE(readAccount(file, account)->pop3.password, "new");
    // A null value means that the variable was not set at all, which differs from an empty one.
    // With the former folder the old password is found again, so the new one did not replace it.
    home.isNull() ? qunsetenv("XDG_CONFIG_HOME") : qputenv("XDG_CONFIG_HOME", home);
    QCOMPARE(readAccount(file, account)->pop3.password, "secret");
}

void MailRuns::livesWhileServersAreTested() {
    server->answers = false;
    gui().btnShowTabSetup->click();
    gui().chkEmailAccountsUseSMTPSSL->setChecked(false);
    gui().txtEmailAccountsSMTPServer->setText("127.0.0.1");
    gui().txtEmailAccountsSMTPPort->setText(QString::number(server->serverPort()));
    DialogAnswers answers({"ok", "stop"});
    gui().btnTestMailConnection->click();
    // value(1) gives an empty text if there was no second dialog, so the test fails instead of
    // crashing.
    QCOMPARE(answers.said.value(1), "Waiting for 127.0.0.1\u2026");
}

void MailRuns::sendingWaitsForWhoWrites() {
    {
        Database file = db();
        Account me = *readAccount(file, account);
        me.smtp = {"127.0.0.1", server->serverPort(), "me", "secret"};
        QVERIFY(saveAccount(file, me));
    }
    const int letter = Mail::CreateNewEmail(w(), {.subject = "Offer", .to = {{"Ann", "ann@x.org"}}});
    gui().txtEmailEditor->insertPlainText("Today only");
    std::promise<void> locked;
    // The future has to be kept: a discarded one would wait for its thread right here, and the
    // transaction would be over before the button is pressed.
    const auto other = std::async(std::launch::async, [&] {
        db().transaction([&] {
            locked.set_value();
            QThread::msleep(1000);
        });
    });
    // Continues only once the other thread is inside its transaction, so the press falls into the
    // second in which it is held.
    locked.get_future().wait();
    gui().btnSendEmail->click();
    QVERIFY(Mail::isOnItsWay(w(), letter));
    QVERIFY(db().value("select moTextBody from MailObj where moID = " + QString::number(letter))
                .toString()
                .contains("Today only"));
    QTRY_VERIFY_WITH_TIMEOUT(!w().SendMailStatTimer.isActive(), 30000);
}

void MailRuns::allIsDoneOnceAnotherProgramIsReady() {
    const int note = turnToNew(w(), gui().stabDocEdit, {}, [&](const QString &) {
        Database file = db();
        const Object made = addObject(file, Root::Documents, Entry::Document, "Trip");
        showNew(w(), made, {});
        return made;
    });
    QImage photo(9, 9, QImage::Format_RGB32);
    photo.fill(Qt::blue);
    QApplication::clipboard()->setImage(photo);
    const auto whileHeld = [&](const QStringList &dialogs, const std::function<void()> &command) {
        // Declared first and therefore destroyed last, so the other program is still there while
        // the command runs and its dialogs are answered.
        const OtherProgram other(database, 7);
        DialogAnswers answers(dialogs);
        command();
    };
    gui().txtDocEditor->setFocus();
    whileHeld({"Photo"}, [&] { Edit::PasteImage(w()); });
    QCOMPARE(db().value("select binDisplayName from binObj where binBelongsToID = :note", {{"note", note}}), "Photo");
    QVERIFY(gui().txtDocEditor->toHtml().contains("cid:"));
    gui().tvKavetta->goTo(gui().tvKavetta->find(note));
    whileHeld({"Holiday"}, [&] { gui().actionRename->trigger(); });
    QCOMPARE(db().value("select docDisplayName from DocObj where docID = :note", {{"note", note}}), "Holiday");
    whileHeld({}, [&] { receive(); });
    QTRY_VERIFY_WITH_TIMEOUT(!w().RecvMailStatTimer.isActive(), 30000);
    QVERIFY(mail());
    closePages(w(), {note});
}

int main(int argc, char **argv) {
    // The comparison needs the QByteArray, since two plain char pointers would be compared by
    // address.
    return argc == 3 && argv[2] == QByteArray("sorts") ? Victim::run(argc, argv) : runJourney<MailRuns>(argc, argv);
}
#include "mail_runs.moc"
