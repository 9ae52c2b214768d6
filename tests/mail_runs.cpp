#include <signal.h>

#include "core/background.h"
#include "core/kinds.h"
#include "mail/accounts.h"
#include "tests/careless_server.h"
#include "tests/window.h"

// The window beside the program that receives mails
class MailRuns : public QObject, protected Program {
    Q_OBJECT
private slots:
    void init();
    void takesInWhatCameWithoutIt();
    void endsWhenTheDriveIsGone();
    void asksForTheMissingPassword();
    void livesWhileServersAreTested();

private:
    void receive() {
        gui().btnReceiveMail->click();
        w().RecvMailStatTimer.start(50);
    }
    const QTreeWidgetItem *mail() { return gui().tvKavetta->findItems("Hello", Qt::MatchRecursive).value(0); }

    std::unique_ptr<CarelessServer> server;
    int account = 0;
};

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
    QVERIFY(w().RecvMailStatTimer.isActive());
    QVERIFY(!mail());
    w().RecvMailStatTimer.start(50);
    server->greet();
    QTRY_VERIFY_WITH_TIMEOUT(!w().RecvMailStatTimer.isActive(), 30000);
    QVERIFY(mail());
    restart();
    QCOMPARE(mail()->parent()->text(0), "Ann");
}

void MailRuns::endsWhenTheDriveIsGone() {
    server->answers = false;
    receive();
    // The first to come only looks whether anybody is there. The second is the run, which now waits for a greeting.
    QTRY_COMPARE_WITH_TIMEOUT(server->findChildren<QTcpSocket *>().size(), 2, 30000);
    const QString away = database + " away";
    QVERIFY(QFile::rename(database, away));
    QTest::qWait(200);
    QVERIFY(w().RecvMailStatTimer.isActive());
    {
        DialogAnswers answers({"ok"});
        kill(pid_t(w().RecvMailProcess), SIGKILL);
        QTRY_VERIFY(!w().RecvMailStatTimer.isActive());
    }
    QVERIFY(gui().lblEmailRecvStatusData->text().contains("no such file"));
    {
        DialogAnswers answers({"yes"});
        quit();
    }
    QVERIFY(QFile::rename(away, database));
}

void MailRuns::asksForTheMissingPassword() {
    const QByteArray home = qgetenv("XDG_CONFIG_HOME");
    const QTemporaryDir other;
    qputenv("XDG_CONFIG_HOME", QFile::encodeName(other.path()));
    {
        DialogAnswers answers({"cancel"});
        receive();
    }
    w().RecvMailStatTimer.stop();
    QCOMPARE(w().RecvMailProcess, 0);
    {
        DialogAnswers answers({"new"});
        receive();
        QVERIFY(answers.said[0].contains("password of me at 127.0.0.1"));
    }
    QTRY_VERIFY_WITH_TIMEOUT(!w().RecvMailStatTimer.isActive(), 30000);
    QVERIFY(mail());
    Database file = db();
    QCOMPARE(readAccount(file, account)->pop3.password, "new");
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
    QCOMPARE(answers.said.value(1), "Waiting for 127.0.0.1\u2026");
}

JOURNEY(MailRuns)
#include "mail_runs.moc"
