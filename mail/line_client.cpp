#include "mail/line_client.h"

#include <QNetworkProxy>
#include <QRegularExpression>
#include <QSslConfiguration>

LineClient::LineClient(const QString &host, int port, Security security, int seconds)
    : server(QString("%1:%2").arg(host).arg(port)), seconds(seconds), host(host) {
    if (host.isEmpty() || port < 1 || port > 65535) throw Failure("The account names no mail server or no port.");
    socket.setProxy(QNetworkProxy::NoProxy);  // the application's own is for web pages
    // As other programs do, trust the authorities in this file as well.
    const QString authorities = qEnvironmentVariable("SSL_CERT_FILE");
    if (!authorities.isEmpty()) {
        QSslConfiguration configuration = socket.sslConfiguration();
        configuration.addCaCertificates(authorities);
        socket.setSslConfiguration(configuration);
    }
    socket.connectToHost(host, quint16(port));
    if (!socket.waitForConnected(seconds * 1000))
        lost(QString("No connection to %1: %2").arg(server, socket.errorString()));
    beginAnswer();
    if (security == Tls) encrypt();
}

void LineClient::startTls() {
    // What was sent in the clear ahead of the encryption could come from anybody.
    if (used < received.size() || socket.bytesAvailable()) lost(server + " sent something before the encryption.");
    encrypt();
}

void LineClient::encrypt() {
    socket.setPeerVerifyName(host);
    socket.startClientEncryption();
    if (socket.waitForEncrypted(seconds * 1000)) return;
    const auto errors = socket.sslHandshakeErrors();
    if (!errors.isEmpty())
        lost(QString("The certificate of %1 is not trusted: %2").arg(host, errors.first().errorString()));
    if (socket.error() == QAbstractSocket::SslHandshakeFailedError)
        lost(server + " speaks no TLS. Check port and encryption.");
    lost(server + " did not answer. Check port and encryption.");
}

void LineClient::beginAnswer() {
    sinceAsked.start();
    answered = lines = announced = waited = 0;
}

void LineClient::write(const QByteArray &data) {
    const int piece = 64 * 1024, usual = 1000;
    late += qMax(qint64(0), waited - usual - qMin(answered, announced));
    if (late > 10'000 * seconds) lost(server + " answers too slowly.");
    beginAnswer();
    for (int at = 0; at < data.size(); at += piece) {
        socket.write(data.constData() + at, qMin(piece, data.size() - at));
        while (socket.bytesToWrite() > 0 || socket.encryptedBytesToWrite() > 0)
            if (sinceAsked.hasExpired(5000 * seconds + at) || !socket.waitForBytesWritten(seconds * 1000))
                lost(server + (isOpen() ? " takes no more data." : " closed the connection."));
    }
    beginAnswer();
}

QByteArray LineClient::readLine(int limit) {
    int searched = used;
    for (;;) {
        const int end = received.indexOf('\n', searched);
        if ((end < 0 ? received.size() : end) - used > limit) lost(server + " sent a line without an end.");
        if (end >= 0) {
            const int size = end - used - (end > used && received.at(end - 1) == '\r' ? 1 : 0);
            const QByteArray line = received.mid(used, size);
            used = end + 1;
            if (limit < mostOfAnswer) ++lines;  // those of a mail go into one text
            checkSize();
            return line;
        }
        searched = received.size() - used;
        receive();
    }
}

QByteArray LineClient::read(int count) {
    if (count > mostOfAnswer - answered) lost(server + " sends more than a mail can hold.");
    announce(count);
    QByteArray data;
    while (data.size() < count) {
        if (used == received.size()) receive();
        const int taken = qMin(count - data.size(), received.size() - used);
        data.append(received.constData() + used, taken);
        used += taken;
    }
    return data;
}

// Waits for more, which is added to what is there; that then begins at 0.
void LineClient::receive() {
    received.remove(0, used);
    used = 0;
    const qint64 silence = 1000 * seconds, left = 5 * silence + qMin(answered, announced) - sinceAsked.elapsed();
    const int longest = int(qBound(qint64(0), left, silence));
    const qint64 before = sinceAsked.elapsed();
    // A server that closes the connection may have said something before.
    if (!socket.bytesAvailable() && !socket.waitForReadyRead(longest) && !socket.bytesAvailable()) {
        if (!isOpen()) lost(server + " closed the connection.");
        lost(server + (longest < silence ? " answers too slowly." : " did not answer. Check port and encryption."));
    }
    waited += sinceAsked.elapsed() - before;
    if (left <= 0) lost(server + " answers too slowly.");
    const QByteArray more = socket.readAll();
    received += more;
    answered += more.size();
    checkSize();
}

void LineClient::checkSize() {
    // Millions of short lines take more memory than they bring.
    if (answered + 64 * lines > mostOfAnswer) lost(server + " sends more than a mail can hold.");
}

void LineClient::expectMails(qint64 count) {
    if (count > 1'000'000) lost(server + " tells of more mails than a mailbox can hold.");
}

void LineClient::lost(const QString &reason) {
    const Failure failure(reason);
    socket.abort();
    throw failure;
}

QString serverWords(const QByteArray &words, const QList<QByteArray> &secrets) {
    for (const QByteArray &secret : secrets)
        if (!secret.isEmpty() && words.contains(secret)) return QString();
    // Codes like "5.7.8" and "[AUTHENTICATIONFAILED]" are for programs, and "!!:" is what the window waits for at the
    // end of a run.
    const int most = 500;  // more are no words, and would keep everybody waiting
    static const QRegularExpression noWords(R"([\x00-\x1f\x7f!]|\b[245]\.\d{1,3}\.\d{1,3} |\[[A-Z-]+\] )");
    return QString::fromUtf8(words.left(most)).simplified().remove(noWords);
}
