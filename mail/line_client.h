#pragma once

#include <QElapsedTimer>
#include <QSslSocket>

#include "core/failure.h"

// A connection to a mail server that is spoken to in lines: what SMTP, IMAP and POP3 have in common.
//
// Every wait ends: a server that is silent for `seconds` counts as lost, and so does one whose whole answer takes five
// times that, unless it brings the mail that it has announced with at least 1 KB a second, or brings more than anybody
// could mean to say. One that was late by ten times that, all answers together, is asked nothing more. A lost
// connection is closed and thrown as a Failure; its sentence begins with what matters, since status texts show the
// first words only. The server's certificate and name are always checked.
class LineClient {
public:
    enum Security { Plain, Tls };
    static constexpr int mostOfAnswer = 256 * 1024 * 1024;  // the largest mail, as it comes
    LineClient(const QString &host, int port, Security security, int seconds);

    void startTls();  // when the server has agreed to it
    bool isEncrypted() const { return socket.isEncrypted(); }
    bool isOpen() const { return socket.state() == QAbstractSocket::ConnectedState; }

    void write(const QByteArray &data);  // what comes afterwards is the answer to it
    void writeLine(const QByteArray &line) { write(line + "\r\n"); }
    QByteArray readLine(int limit = 64 * 1024);       // without its end; a longer one ends the connection
    QByteArray read(int count);                       // of a mail, for instance, which takes its time
    void announce(int count) { announced += count; }  // the same for lines that follow
    void expectMails(qint64 count);                   // in a mailbox; what no mailbox holds ends the connection

    // What was received makes no sense: ends the connection too.
    [[noreturn]] void lost(const QString &reason);

    const QString server;  // "mail.example.org:465", for messages
    int seconds;

private:
    void encrypt();
    void beginAnswer();
    void receive();
    void checkSize();

    const QString host;
    QSslSocket socket;
    QByteArray received;
    int used = 0;  // that much of it has been read
    QElapsedTimer sinceAsked;
    qint64 answered = 0, lines = 0;  // bytes and lines of the answer that goes on
    qint64 announced = 0;            // bytes of it
    qint64 waited = 0, late = 0;     // milliseconds for this answer, and for all beyond what they need
};

// For a login: some servers lock an account after a few empty passwords.
inline const char *const passwordMissing = "The password of this account is missing.";

// What a server says, for a message to the user: readable, on one line. Servers may repeat what they were sent, so the
// words are left out when they hold one of the secrets.
QString serverWords(const QByteArray &words, const QList<QByteArray> &secrets = {});
