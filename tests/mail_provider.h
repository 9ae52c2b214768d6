#pragma once

#include <QDir>
#include <QMap>
#include <QProcess>
#include <QTemporaryDir>
#include <QtTest>

// A mail provider of the test's own (see mail_provider.py), which ends with this object. The test and the programs that
// it starts trust its certificate.
//
//     MailProvider provider;
//     ImapClient imap("localhost", provider.port["imaps"]);
//     imap.login("anna", "secret");
class MailProvider {
public:
    QMap<QString, int> port;  // imap, imaps, pop3, pop3s, smtp, smtps

    MailProvider() {
        process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        process.start("/usr/bin/python3", {QFINDTESTDATA("mail_provider.py"), folder.path()});
        while (!process.canReadLine() && process.waitForReadyRead(20000)) continue;
        for (const QByteArray &pair : process.readLine().trimmed().split(' '))
            port[pair.split('=').first()] = pair.split('=').last().toInt();
        if (port.size() != 6) qFatal("The mail server did not start");
        qputenv("SSL_CERT_FILE", (folder.path() + "/authority.pem").toUtf8());
    }
    ~MailProvider() {
        process.closeWriteChannel();
        process.waitForFinished();
    }

    // The mails in a mailbox or in one of its folders, as they lie there, oldest first.
    QList<QByteArray> mails(const QString &person, const QString &subfolder = QString()) const {
        QList<QByteArray> mails;
        for (const char *state : {"cur", "new"}) {
            const QDir box(folder.path() + "/mail/" + person + (subfolder.isEmpty() ? "/" : "/." + subfolder + "/") +
                           state);
            for (const QString &name : box.entryList(QDir::Files, QDir::Name)) {
                QFile file(box.filePath(name));
                if (file.open(QFile::ReadOnly)) mails << file.readAll();
            }
        }
        return mails;
    }
    // A mail that arrives byte for byte as given. Flags are those that another program has given it: "T" for deleted.
    void deliver(const QString &person, const QByteArray &mail, const QString &flags = {}) {
        const QString name = QString("2%1.test").arg(++delivered, 9, 10, QChar('0'));
        QFile file(mailbox(person) + (flags.isEmpty() ? "new/" + name : "cur/" + name + ":2," + flags));
        if (!file.open(QFile::WriteOnly) || file.write(mail) != mail.size()) qFatal("The mail was not delivered");
        file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ReadOther);
    }
    void empty(const QString &person) {
        for (const char *state : {"cur", "new"})
            for (const QFileInfo &mail : QDir(mailbox(person) + state).entryInfoList(QDir::Files))
                QFile::remove(mail.filePath());
        renumber(person);
    }
    // As when a provider moves a mailbox to another server.
    void renumber(const QString &person) {
        for (const QFileInfo &index : QDir(mailbox(person)).entryInfoList({"dovecot*"}, QDir::Files))
            QFile::remove(index.filePath());
    }

private:
    QString mailbox(const QString &person) const { return folder.path() + "/mail/" + person + "/"; }

    QTemporaryDir folder;
    QProcess process;
    int delivered = 0;
};
