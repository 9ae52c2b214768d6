/*
 * Drives the settings page for email accounts in the running program and checks what the page
 * shows and what the database keeps. The first test saves a mistyped server, corrects it, restarts
 * and deletes the account. The second runs once per data row: it makes an account, types in the
 * ports of a local mail provider, presses the test button and looks for the expected words in the
 * answer. The rows share one program, so accounts pile up from row to row.
 */
#include "mail/accounts.h"
#include "tests/mail_provider.h"
#include "tests/window.h"

class MailAccounts : public QObject, protected Program {
    Q_OBJECT
private slots:
    // QtTest calls this once, ahead of the tests. The member provider is constructed by then, so
    // its servers listen and SSL_CERT_FILE is set before the program starts.
    void initTestCase() { start(); }
    void staysOpenForCorrections();
    void testsTheServers_data();
    void testsTheServers();

private:
    MailProvider provider;
};

void MailAccounts::staysOpenForCorrections() {
    showPage(w(), gui().stabSetupEmailAccounts);
    QVERIFY(!gui().txtEmailAccountsSMTPServer->isEnabled());
    {
        DialogAnswers answers({"ann@example.org"});
        gui().btnCreateNewMailAccount->click();
    }
    gui().txtEmailAccountsPOP3LoginName->setText("ann");
    // The first name is a typing mistake, the second its correction. The account is not chosen
    // again in between, so the second round passes only if saving left the fields open.
    for (const char *server : {"smpt.example.org", "smtp.example.org"}) {
        gui().btnEmailAccountsIMAPSelect->click();
        gui().btnEmailAccountsPOP3Select->click();
        gui().txtEmailAccountsSMTPServer->setText(server);
        QVERIFY(gui().txtEmailAccountsSMTPServer->isEnabled() && gui().txtEmailAccountsPOP3Server->isEnabled());
        gui().btnSaveMailAccount->click();
        QVERIFY(!isChanged(w(), gui().stabSetupEmailAccounts));
    }
    restart();
    showPage(w(), gui().stabSetupEmailAccounts);
    QCOMPARE(gui().cbxEmailAccountsSelectID->currentText(), "ann");
    QCOMPARE(gui().txtEmailAccountsSMTPServer->text(), "smtp.example.org");
    QCOMPARE(gui().txtEmailAccountsPOP3LoginName->text(), "ann");
    // The first press is cancelled and must leave the fields filled. The second is confirmed and
    // must empty them and lock the page.
    DialogAnswers answers({"cancel", "yes"});
    gui().btnDeleteMailAccount->click();
    QCOMPARE(gui().txtEmailAccountsSMTPServer->text(), "smtp.example.org");
    gui().btnDeleteMailAccount->click();
    QCOMPARE(gui().txtEmailAccountsSMTPServer->text(), "");
    QVERIFY(!gui().txtEmailAccountsNickName->isEnabled());
}

// The values of smtp and receive are keys of provider.port and also decide which boxes are ticked.
// The answer is a part of the message, not its whole text.
void MailAccounts::testsTheServers_data() {
    QTest::addColumn<QString>("smtp");
    QTest::addColumn<QString>("receive");
    QTest::addColumn<QString>("smtpPassword");
    QTest::addColumn<QString>("password");
    QTest::addColumn<QString>("answer");
    // Blanks around the receiving password must not keep the server from accepting it.
    QTest::newRow("IMAP") << "smtps"
                          << "imaps"
                          << "secret"
                          << " secret "
                          << "the SMTP server and the IMAP server accepted";
    QTest::newRow("POP3") << "smtp"
                          << "pop3"
                          << "secret"
                          << "secret"
                          << "the SMTP server and the POP3 server accepted";
    QTest::newRow("POP3 with TLS") << "smtp"
                                   << "pop3s"
                                   << "secret"
                                   << "secret"
                                   << "the POP3 server accepted";
    QTest::newRow("wrong SMTP password") << "smtps"
                                         << "imaps"
                                         << "x"
                                         << "secret"
                                         << "The SMTP test failed";
    QTest::newRow("wrong IMAP password") << "smtps"
                                         << "imaps"
                                         << "secret"
                                         << "x"
                                         << "the IMAP server refused the login";
    // Here the IMAP field gets the port of smtp, where no secure connection can begin. The wrong
    // password must not show in the answer, because the login is never reached.
    QTest::newRow("wrong IMAP port") << "smtps"
                                     << "smtp"
                                     << "secret"
                                     << "x"
                                     << "no secure connection to the IMAP server";
    QTest::newRow("wrong POP3 password") << "smtps"
                                         << "pop3s"
                                         << "secret"
                                         << "x"
                                         << "the POP3 test failed";
}

void MailAccounts::testsTheServers() {
    QFETCH(QString, smtp);
    QFETCH(QString, receive);
    QFETCH(QString, smtpPassword);
    QFETCH(QString, password);
    QFETCH(QString, answer);
    const QString address = QString("anna%1@example.org").arg(gui().cbxEmailAccountsSelectID->count());
    {
        DialogAnswers answers({address});
        gui().btnCreateNewMailAccount->click();
    }
    // Whatever does not start with pop3 counts as IMAP, also the "smtp" of the row with the wrong
    // port.
    const bool imap = !receive.startsWith("pop3");
    gui().chkEmailAccountsUseSMTPSSL->setChecked(smtp == "smtps");
    gui().chkEmailAccountsUseSMTPTLS->setChecked(smtp == "smtp");
    (imap ? gui().btnEmailAccountsIMAPSelect : gui().btnEmailAccountsPOP3Select)->click();
    gui().chkEmailAccountsUsePOP3SSL->setChecked(receive == "pop3s");
    const auto fill = [&](QLineEdit *host, QLineEdit *port, QLineEdit *login, QLineEdit *secret, const QString &service,
                          const QString &text) {
        // The blank and the capital letter are deliberate: the rows that expect success pass only
        // if the program copes with both.
        host->setText(" Localhost");
        port->setText(QString::number(provider.port[service]));
        login->setText("anna");
        secret->setText(text);
    };
    fill(gui().txtEmailAccountsSMTPServer, gui().txtEmailAccountsSMTPPort, gui().txtEmailAccountsSMTPLoginName,
         gui().txtEmailAccountsSMTPPassword, smtp, smtpPassword);
    if (imap)
        fill(gui().txtEmailAccountsIMAPServer, gui().txtEmailAccountsIMAPPort, gui().txtEmailAccountsIMAPLoginName,
             gui().txtEmailAccountsIMAPPassword, receive, password);
    else
        fill(gui().txtEmailAccountsPOP3Server, gui().txtEmailAccountsPOP3Port, gui().txtEmailAccountsPOP3LoginName,
             gui().txtEmailAccountsPOP3Password, receive, password);

    DialogAnswers answers({"ok", "ok"});
    gui().btnTestMailConnection->click();
    QCOMPARE(answers.said.size(), 2);
    // The second text carries the result. It is printed in full if the expected words are not in
    // it.
    QVERIFY2(answers.said[1].contains(answer), qPrintable(answers.said[1]));
    // What was tested is stored.
    Database db(database);
    const auto account = findAccount(db, address);
    // This holds for the rows with a wrong password too: "x" is stored although the server refused
    // it.
    QVERIFY(account && account->smtp.password == smtpPassword);
    // It stays open for what has to be corrected.
    QCOMPARE(gui().txtEmailAccountsEmailAddress->text(), address);
    QVERIFY(gui().txtEmailAccountsSMTPPassword->isEnabled());
}

JOURNEY(MailAccounts)
#include "mail_accounts.moc"
