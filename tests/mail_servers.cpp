// The mail protocols, against real servers and against broken ones.
#include <QTcpServer>
#include <QTcpSocket>
#include <QtTest>
#include <thread>

#include "mail/imap.h"
#include "mail/pop3.h"
#include "mail/smtp.h"
#include "tests/mail_provider.h"

class MailServers : public QObject {
    Q_OBJECT
private slots:
    void sends_data();
    void sends();
    void keepsMailOverImap();
    void trustsKnownCertificatesOnly();
    void survivesBrokenServers_data();
    void survivesBrokenServers();

private:
    MailProvider provider;
};

namespace {

template <class Work>
QString failureOf(Work work) {
    try {
        work();
    } catch (const Failure &failure) {
        return QString::fromUtf8(failure.what());
    }
    return QString();
}

}  // namespace

void MailServers::sends_data() {
    QTest::addColumn<QString>("service");
    QTest::addColumn<bool>("startTls");
    QTest::newRow("plain") << "smtp" << false;
    QTest::newRow("STARTTLS") << "smtp" << true;
    QTest::newRow("TLS") << "smtps" << false;
}

void MailServers::sends() {
    QFETCH(QString, service);
    QFETCH(bool, startTls);
    const auto connect = [&](const QString &password) {
        auto smtp = std::make_unique<SmtpClient>("localhost", provider.port[service],
                                                 service == "smtps" ? LineClient::Tls : LineClient::Plain);
        if (startTls) {
            smtp->ehlo();
            smtp->startTls();
        }
        smtp->login("anna", password);
        return smtp;
    };
    QVERIFY(failureOf([&] { connect("wrong"); }).startsWith("The SMTP login was refused: "));

    const int before = provider.mails("ben").size();
    const auto smtp = connect("secret");
    const QByteArray body = "Subject: " + service.toUtf8() + "\r\n\r\n.\r\n..two\r\nend";
    QVERIFY(failureOf([&] { smtp->send("anna@example.org", {"nobody@example.org"}, body); }).contains("nobody"));
    smtp->ehlo();
    const QString two = "ben@example.org>\r\nRCPT TO:<anna@example.org";
    QVERIFY(failureOf([&] { smtp->send("anna@example.org", {two}, body); }).contains("No recipient"));
    smtp->ehlo();
    smtp->send("anna@example.org", {"nobody@example.org", "ben@example.org"}, body);  // one known recipient is enough
    smtp->quit();
    QCOMPARE(provider.mails("ben").size(), before + 1);
    QCOMPARE(provider.mails("ben").last(), "Return-Path: <anna@example.org>\r\n" + body + "\r\n");
}

void MailServers::keepsMailOverImap() {
    ImapClient imap("localhost", provider.port["imaps"]);
    bool refused = false;
    try {
        imap.login("anna", "s\"ü\\ret");
    } catch (const ImapClient::Refused &failure) {
        refused = !QString::fromUtf8(failure.what()).contains("ret");
    }
    QVERIFY(refused);
    imap.login("anna", "secret");
    QVERIFY(!imap.select("SentByKavetta"));
    QVERIFY(imap.create("SentByKavetta"));
    QVERIFY(imap.select("SentByKavetta"));
    QVERIFY(imap.uidValidity > 0);
    QVERIFY(imap.search().isEmpty());

    const QByteArray small = "Message-ID: <1@x>\r\n\r\n{12}\r\nk1 OK\r\nGrüße)\r\n";
    const QByteArray big = "Message-ID: <2@x>\r\n\r\n" + QByteArray("0123456789 )\r\n").repeated(1000000);
    imap.append("SentByKavetta", small);
    imap.append("SentByKavetta", big);
    QVERIFY_EXCEPTION_THROWN(imap.append("Nowhere", small), ImapClient::Refused);
    const QVector<uint> uids = imap.search();
    QCOMPARE(uids.size(), 2);
    QCOMPARE(imap.fetch(uids[0]), small);
    QVERIFY(imap.fetch(uids[1]) == big);
    QCOMPARE(imap.fetchHeader("Message-ID")[uids[1]].trimmed(), QByteArray("Message-ID: <2@x>"));
    QVERIFY_EXCEPTION_THROWN(imap.fetch(uids[1] + 1), ImapClient::Refused);

    imap.logout();
}

void MailServers::trustsKnownCertificatesOnly() {
    const QByteArray trusted = qgetenv("SSL_CERT_FILE");
    const auto connect = [&](const char *host) { ImapClient(host, provider.port["imaps"]).logout(); };
    QVERIFY(failureOf([&] { connect("127.0.0.1"); }).contains("certificate"));
    qunsetenv("SSL_CERT_FILE");
    const QString failure = failureOf([&] { connect("localhost"); });
    qputenv("SSL_CERT_FILE", trusted);
    QVERIFY(failure.contains("certificate"));
    QCOMPARE(failureOf([&] { connect("localhost"); }), QString());
}

void MailServers::survivesBrokenServers_data() {
    QTest::addColumn<QByteArray>("says");   // once somebody connects
    QTest::addColumn<bool>("stays");        // or closes the connection
    QTest::addColumn<QString>("sentence");  // the user reads
    QTest::newRow("silent") << QByteArray() << true << "did not answer";
    QTest::newRow("gone") << QByteArray() << false << "closed the connection";
    QTest::newRow("no mail server") << QByteArray("HTTP/1.1 400 Bad Request\r\n\r\n") << true << "no SMTP";
    QTest::newRow("too busy") << QByteArray("421 Come back later\r\n") << false << "Come back later";
    QTest::newRow("too talkative") << (QByteArray("421-") + QByteArray("no ").repeated(20'000) + "\r\n").repeated(199) +
                                          "421 No\r\n"
                                   << false << "no no no";
    QTest::newRow("endless line") << QByteArray(1 << 20, 'x') << true << "without an end";
    QTest::newRow("endless lines") << QByteArray("220-and\r\n").repeated(10000) << true << "no SMTP";
    QTest::newRow("half a line") << QByteArray("220 He") << true << "did not answer";
    QTest::newRow("a line now and then") << QByteArray("220 a\r\n250-b\r\n") << true << "too slowly";
    QTest::newRow("a list without an end") << QByteArray("+OK\r\n+OK\r\n1 a\r\n") << true << "too slowly";
    QTest::newRow("gone with the mail")
        << QByteArray("220 a\r\n250-b\r\n250 AUTH PLAIN\r\n235 c\r\n250 d\r\n250 e\r\n354 f\r\n") << false
        << "may have arrived";
    QTest::newRow("no login") << QByteArray("220 a\r\n250 b\r\n") << true << "no login";
    QTest::newRow("tells the password") << QByteArray(
                                               "220 a\r\n250-b\r\n250 AUTH PLAIN\r\n535 no: AGFubgBzZWNyZXQ=\r\n")
                                        << true << "login was refused: ";
}

void MailServers::survivesBrokenServers() {
    QFETCH(QByteArray, says);
    QFETCH(bool, stays);
    QFETCH(QString, sentence);
    QTcpServer listener;
    listener.listen(QHostAddress::LocalHost);
    const qintptr descriptor = listener.socketDescriptor();
    const int port = listener.serverPort();
    std::atomic<bool> over = false;
    std::thread broken([&] {
        QTcpServer server;
        server.setSocketDescriptor(descriptor);
        server.waitForNewConnection(5000);
        const std::unique_ptr<QTcpSocket> peer(server.nextPendingConnection());
        if (!peer) return;
        peer->write(says);
        while (peer->bytesToWrite() && peer->waitForBytesWritten(2000)) continue;
        // Until the mail is there
        for (QByteArray heard; !stays && !heard.contains("\r\n.\r\n") && peer->waitForReadyRead(500);)
            heard += peer->readAll();
        const QByteArray last = says.mid(says.lastIndexOf('\n', -2) + 1);
        while (stays && !over) {
            const QByteArray more = last.startsWith("250-") ? last : last.startsWith("1 ") ? last.repeated(100) : "";
            if (!more.isEmpty() && peer->write(more)) peer->waitForBytesWritten(20);
            QThread::msleep(100);
        }
        peer->disconnectFromHost();
    });
    QElapsedTimer time;
    time.start();
    const QString failure = failureOf([&] {
        if (says.startsWith("+OK")) Pop3Client("127.0.0.1", port, LineClient::Plain, 1).uniqueNames();
        SmtpClient smtp("127.0.0.1", port, LineClient::Plain, 1);
        smtp.login("ann", "secret");
        try {
            smtp.send("ann@x.org", {"bob@x.org"}, "Words");
        } catch (const SmtpClient::Unanswered &) {
            throw Failure("may have arrived");
        }
    });
    over = true;
    broken.join();
    QVERIFY2(failure.contains(sentence), qPrintable(failure));
    QVERIFY(!failure.contains("AGFub") && failure.size() < 1000);
    QVERIFY(time.elapsed() < 8000);
}

QTEST_GUILESS_MAIN(MailServers)
#include "mail_servers.moc"
