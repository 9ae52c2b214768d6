// "Test connection" on the page of a mail account: logs in to its servers with what the page shows.
#include <QStatusBar>

#include "lang/texts.h"
#include "mail/account_page.h"
#include "mail/imap.h"
#include "mail/pop3.h"
#include "mail/smtp.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"

namespace {

struct Server {
    QString host;
    int port;
    QString login, password;
};

Server serverOf(const QLineEdit *host, const QLineEdit *port, const QLineEdit *login, const QLineEdit *password) {
    return {host->text().trimmed().toLower(), port->text().trimmed().toInt(), login->text().trimmed(),
            password->text().trimmed()};
}

// Whether the test passed. If not, the user reads the message and what exactly went wrong.
template <class Test>
bool passes(KavettaM &w, int failureMessage, Test test) {
    QString reason;
    try {
        const BusyCursor busy;
        test();
        return true;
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

void KavettaM::on_btnTestMailConnection_clicked(bool) {
    if (openObject(KVGui.stabSetupEmailAccounts) < 0) return message(*this, 3002);
    MailAccount::SaveMailAccount(*this);
    statusBar()->clearMessage();
    message(*this, 3005);
    if (TestSMTPConnection()) {
        if (KVGui.btnEmailAccountsIMAPSelect->isChecked()) {
            if (TestIMAPConnection()) message(*this, 3006);
        } else if (TestPOP3Connection()) {
            message(*this, 3007);
        }
    }
}

bool KavettaM::TestSMTPConnection() {
    return passes(*this, 3137, [this] {
        const Server server = serverOf(KVGui.txtEmailAccountsSMTPServer, KVGui.txtEmailAccountsSMTPPort,
                                       KVGui.txtEmailAccountsSMTPLoginName, KVGui.txtEmailAccountsSMTPPassword);
        const bool tls = KVGui.chkEmailAccountsUseSMTPSSL->isChecked();
        SmtpClient smtp(server.host, server.port, tls ? LineClient::Tls : LineClient::Plain);
        if (!tls && KVGui.chkEmailAccountsUseSMTPTLS->isChecked()) {
            smtp.ehlo();
            if (!smtp.offers("STARTTLS")) throw Failure("The server offers no encryption on this port.");
            smtp.startTls();
            smtp.ehlo();
        }
        smtp.login(server.login, server.password);
        smtp.ehlo();
        smtp.quit();
    });
}

bool KavettaM::TestIMAPConnection() {
    return passes(*this, 3135, [this] {
        const Server server = serverOf(KVGui.txtEmailAccountsIMAPServer, KVGui.txtEmailAccountsIMAPPort,
                                       KVGui.txtEmailAccountsIMAPLoginName, KVGui.txtEmailAccountsIMAPPassword);
        ImapClient imap(server.host, server.port, 15);
        imap.login(server.login, server.password);
        imap.logout();
    });
}

bool KavettaM::TestPOP3Connection() {
    return passes(*this, 3136, [this] {
        const Server server = serverOf(KVGui.txtEmailAccountsPOP3Server, KVGui.txtEmailAccountsPOP3Port,
                                       KVGui.txtEmailAccountsPOP3LoginName, KVGui.txtEmailAccountsPOP3Password);
        const bool tls = KVGui.chkEmailAccountsUsePOP3SSL->isChecked();
        Pop3Client pop3(server.host, server.port, tls ? LineClient::Tls : LineClient::Plain, 12);
        pop3.login(server.login, server.password);
        pop3.count();
        pop3.quit();
    });
}
