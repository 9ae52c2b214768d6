#pragma once

#include <memory>

#include "mail/line_client.h"

struct Account;

// An SMTP server. Whatever it refuses is thrown as a Failure.
class SmtpClient {
public:
    // The connection ended when the mail was handed over, so it may have arrived.
    struct Unanswered : Failure {
        using Failure::Failure;
    };

    SmtpClient(const QString &host, int port, LineClient::Security security, int seconds = 15);

    void ehlo(const QString &name = QString());      // by default the name of this computer
    bool offers(const QByteArray &extension) const;  // as told in the answer to the last ehlo
    void startTls();                                 // another ehlo must follow
    void login(const QString &name, const QString &password);
    // The message's lines end with CR LF. It counts as sent when one recipient at least was accepted. Gives the others,
    // each with the server's reason.
    QStringList send(const QString &sender, const QStringList &recipients, const QByteArray &message);
    void quit() noexcept;  // what was sent stays sent, even if the server doesn't answer any more

private:
    struct Reply {
        int code = 0;
        QList<QByteArray> lines;
    };
    Reply read();
    Reply ask(const QByteArray &command);
    Reply expect(int kind, const Reply &reply, const char *what, const QList<QByteArray> &secrets = {});

    LineClient connection;
    QList<QByteArray> extensions;
};

// Connected in the way that the account says, and logged in
std::unique_ptr<SmtpClient> logIn(const Account &account);
