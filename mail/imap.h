#pragma once

#include <QHash>
#include <QVector>
#include <optional>

#include "mail/line_client.h"

// An IMAP server, always spoken to over TLS. What it refuses with "NO" is a Refused or, where callers go on from there,
// a result; everything else that goes wrong is a Failure, and with a lost connection isOpen() is false.
//
//     ImapClient imap(host, port);
//     imap.login(name, password);
//     imap.select("Inbox");
//     for (uint uid : imap.search()) store(imap.fetch(uid));
//     imap.logout();
class ImapClient {
public:
    struct Refused : Failure {
        using Failure::Failure;
    };

    ImapClient(const QString &host, int port, int seconds = 60);
    bool isOpen() const { return connection.isOpen(); }

    void login(const QString &name, const QString &password);
    bool select(const QString &folder);  // false when the server refuses it, mostly because there is none
    uint uidValidity = 0;                // of the selected folder: when it changes, all UIDs have changed
    bool create(const QString &folder);
    void append(const QString &folder, const QByteArray &message);  // without flags; lines end with CR LF

    QVector<uint> search(const QByteArray &criteria = "ALL");       // UIDs in the server's order
    QByteArray fetch(uint uid, const QByteArray &item = "RFC822");  // the whole mail, which then counts as seen
    QHash<uint, QByteArray> fetchHeader(const QByteArray &name);    // "Message-ID: ..." of all mails, by UID

    // What was done before stays done, even if the server doesn't answer any more. The selected folder is not closed
    // before, as that removes the mails which other programs have marked as deleted.
    void logout() noexcept;

private:
    // One untagged line of an answer. Its literals stand apart: the text holds their "{size}" only.
    struct Line {
        QByteArray text;
        QVector<QByteArray> literals;
    };
    struct Answer {
        bool ok;  // false: "NO"
        QByteArray words;
        QVector<Line> lines;
    };
    Answer run(const QByteArray &command, const QVector<QByteArray> &arguments = {},
               const QList<QByteArray> &secrets = {});
    static Answer expectOk(const Answer &answer);
    Line readLine();
    static std::optional<QByteArray> contentOf(const Line &line);

    LineClient connection;
    int commands = 0;
};
