// "Test connection" on the page of a mail account: logs in to its servers with what was just saved.
#include <QStatusBar>
#include <thread>

#include "lang/texts.h"
#include "mail/account_page.h"
#include "mail/accounts.h"
#include "mail/imap.h"
#include "mail/pop3.h"
#include "mail/smtp.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"

namespace {

// Servers can take their time, and the window lives on meanwhile. False when the user doesn't want to wait.
bool wait(KavettaM &w, const QString &host, const std::function<void()> &test) {
    std::packaged_task<void()> task(test);
    std::future<void> result = task.get_future();
    std::thread(std::move(task)).detach();  // one that nobody waits for ends by its own limits
    return waitOrStop(w, result, GetMsgText(3301).replace("_Server_", host));
}

// Whether the test passed. If not, the user reads the message and what exactly went wrong.
bool passes(KavettaM &w, int failureMessage, const QString &host, const std::function<void()> &test) {
    QString reason;
    try {
        return wait(w, host, test);
    } catch (const ImapClient::Refused &failure) {
        failureMessage = 3134;
        reason = failure.html;
    } catch (const Failure &failure) {
        reason = failure.html;
    }
    messageHtml(w, GetMsgHTML(failureMessage) + "<br><br>" + reason);
    return false;
}

}  // namespace

static Account tested(KavettaM &w) {
    Database db(w.DBName);
    return readAccount(db, openObject(w.KVGui.stabSetupEmailAccounts)).value_or(Account());
}

void KavettaM::on_btnTestMailConnection_clicked(bool) {
    if (!MailAccount::SaveMailAccount(*this)) return;
    statusBar()->clearMessage();
    message(*this, 3005);
    if (!TestSMTPConnection()) return;
    const bool usesIMAP = KVGui.btnEmailAccountsIMAPSelect->isChecked();
    if (usesIMAP ? TestIMAPConnection() : TestPOP3Connection()) message(*this, usesIMAP ? 3006 : 3007);
}

bool KavettaM::TestSMTPConnection() {
    const Account account = tested(*this);
    return passes(*this, 3137, account.smtp.name, [=] {
        const auto smtp = logIn(account);
        smtp->ehlo();
        smtp->quit();
    });
}

bool KavettaM::TestIMAPConnection() {
    const MailServer server = tested(*this).imap;
    return passes(*this, 3135, server.name, [=] {
        ImapClient imap(server.name, server.port, 15);
        imap.login(server.login, server.password);
        imap.logout();
    });
}

bool KavettaM::TestPOP3Connection() {
    const Account account = tested(*this);
    return passes(*this, 3136, account.pop3.name, [=] {
        Pop3Client pop3(account.pop3.name, account.pop3.port, account.pop3SSL ? LineClient::Tls : LineClient::Plain,
                        12);
        pop3.login(account.pop3.login, account.pop3.password);
        pop3.count();
        pop3.quit();
    });
}
