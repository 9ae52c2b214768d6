#pragma once

#include <QHash>

#include "mail/line_client.h"

// A POP3 server. What it refuses is a Refused, everything else that goes wrong a Failure, and with a lost connection
// isOpen() is false.
//
//     Pop3Client pop3(host, port, LineClient::Tls);
//     pop3.login(name, password);
//     for (int number = pop3.count(); number > 0; --number) store(pop3.fetch(number).text);
//     pop3.quit();
class Pop3Client {
public:
    struct Refused : Failure {
        using Failure::Failure;
    };

    Pop3Client(const QString &host, int port, LineClient::Security security, int seconds = 60);
    bool isOpen() const { return connection.isOpen(); }

    void login(const QString &name, const QString &password);
    int count();                           // of the mails that it lists
    QHash<int, QByteArray> uniqueNames();  // which the mails keep in other sessions; nothing from servers without them

    struct Mail {
        QByteArray text;      // its lines end with a line feed
        bool isWhole = true;  // otherwise it holds a line above the limit, and the text is what stands before that
    };
    Mail fetch(int number);
    QByteArray header(int number);  // more than that from servers that can't give it alone

    void remove(int number);  // when the session ends
    void quit();

private:
    QHash<int, QByteArray> list(const QByteArray &command);  // what it tells of each mail; nothing when it is refused
    Mail read(const QByteArray &command, int size);
    QByteArray run(const QByteArray &command, const QByteArray &secret = {});

    LineClient connection;
    QHash<int, QByteArray> sizes;
};
