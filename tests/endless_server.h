/*
 * Listens on a local port and, once a request's blank line arrives, sends a beginning and then
 * filler. Each bytesWritten signal queues the next chunk, so the flow sustains itself until the
 * count shared by its connections reaches 1 GiB.
 */
#pragma once

#include <QTcpServer>
#include <QTcpSocket>

// A web server, or a proxy, that never ends what it says to anybody.
class EndlessServer : public QTcpServer {
public:
    QByteArray asked;
    qint64 sent = 0;  // to all of them

    explicit EndlessServer(const QByteArray &begin, const QByteArray &more = "x") {
        listen(QHostAddress::LocalHost);
        connect(this, &QTcpServer::newConnection, this, [=, this] {
            QTcpSocket *peer = nextPendingConnection();
            connect(peer, &QTcpSocket::readyRead, peer, [=, this] {
                asked += peer->readAll();
                if (asked.endsWith("\r\n\r\n")) answer(peer, begin, sent, more);
            });
        });
    }
    static void answer(QTcpSocket *peer, const QByteArray &begin, qint64 &sent, const QByteArray &more = "x") {
        connect(peer, &QTcpSocket::bytesWritten, peer, [=, &sent](qint64 count) {
            sent += count;
            // Chunks are 256 KiB, so more must not be empty: its size is the divisor.
            if (sent < 1 << 30) peer->write(more.repeated((1 << 18) / more.size()));  // the test's computer is to live
        });
        peer->write(begin);
    }
    QString address() const { return "http://127.0.0.1:" + QString::number(serverPort()) + '/'; }

    static QByteArray refusal(const QByteArray &status, const QByteArray &login) {
        // The status must end with a header name's start: "407 No\r\nProxy" gives
        // "Proxy-Authenticate".
        return "HTTP/1.1 " + status + "-Authenticate: " + login + "\r\nContent-Length: 99999999999\r\n\r\n";
    }
};
