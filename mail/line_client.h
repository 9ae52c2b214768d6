#pragma once

#include <QDeadlineTimer>
#include <QSslSocket>

#include "core/failure.h"

// A connection to a mail server that is spoken to in lines: what SMTP, IMAP and POP3 have in common.
//
// Every wait ends: a server that is silent for `seconds` counts as lost. A lost connection is closed and thrown as a
// Failure; its sentence begins with what matters, since status texts show the first words only. The server's
// certificate and name are always checked.
class LineClient {
public:
    enum Security { Plain, Tls };
    LineClient(const QString &host, int port, Security security, int seconds);

    void startTls();  // when the server has agreed to it
    bool isEncrypted() const { return socket.isEncrypted(); }
    bool isOpen() const { return socket.state() == QAbstractSocket::ConnectedState; }

    void write(const QByteArray &data);
    void writeLine(const QByteArray &line) { write(line + "\r\n"); }
    QByteArray readLine(int limit = 64 * 1024);  // without its end; a longer one ends the connection
    QByteArray read(int count);

    // What was received makes no sense: ends the connection too.
    [[noreturn]] void lost(const QString &reason);

    const QString server;  // "mail.example.org:465", for messages
    int seconds;

private:
    void encrypt();
    void receive(const QDeadlineTimer &deadline);

    const QString host;
    QSslSocket socket;
    QByteArray received;
    int used = 0;  // that much of it has been read
};

// What a server says, for a message to the user: readable, on one line. Servers may repeat what they were sent, so the
// words are left out when they hold one of the secrets.
QString serverWords(const QByteArray &words, const QList<QByteArray> &secrets = {});
