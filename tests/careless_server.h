#pragma once

#include <QMap>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTimer>

// A POP3 server that gives each mail its number as a name, also when that belonged to another one before, and sends a
// line "." of a mail as it is.
class CarelessServer : public QTcpServer {
public:
    QList<QByteArray> mails;
    bool deletes = true;  // or refuses to, at the end
    bool answers = true;  // or says nothing when somebody comes
    qint64 boast = 0;     // as many mails more does it tell of than it lists
    int pause = 0;        // before each mail, in milliseconds
    int waitsAt = 0;      // the number of a mail that it keeps back until goOn()

    CarelessServer() {
        listen(QHostAddress::LocalHost);
        connect(this, &QTcpServer::newConnection, this, [this] {
            QTcpSocket *peer = nextPendingConnection();
            deleted.clear();
            if (answers) peer->write("+OK\r\n");
            connect(peer, &QTcpSocket::readyRead, peer, [this, peer] {
                while (peer->canReadLine()) {
                    const auto words = peer->readLine().trimmed().split(' ');
                    const auto answer = [=, this] { peer->write(answerTo(words)); };
                    if (words[0] != "RETR")
                        answer();
                    else if (words[1].toInt() == waitsAt)
                        held = answer;
                    else
                        QTimer::singleShot(pause, peer, answer);
                }
            });
        });
    }

    void greet() {  // those who wait for it
        answers = true;
        for (QTcpSocket *peer : findChildren<QTcpSocket *>()) peer->write("+OK\r\n");
    }

    bool isWaiting() const { return bool(held); }
    void goOn() {
        waitsAt = 0;
        if (held) std::exchange(held, {})();
    }

private:
    QByteArray answerTo(const QList<QByteArray> &words) {
        const int number = words.value(1).toInt();
        const QByteArray &command = words[0];
        QByteArray text = "+OK " + QByteArray::number(mails.size() + boast) + "\r\n";
        if (command == "LIST" || command == "UIDL") {
            for (int i = 1; i <= mails.size(); ++i)
                text += QByteArray::number(i) + ' ' + QByteArray::number(command == "UIDL" ? i : mails[i - 1].size()) +
                        "\r\n";
            text += ".\r\n";
        }
        if (command == "RETR") text += mails[number - 1] + ".\r\n";
        if (command == "TOP") text += mails[number - 1].left(mails[number - 1].indexOf("\r\n\r\n")) + "\r\n\r\n.\r\n";
        if (command == "DELE") deleted.insert(-number, number);
        if (command == "QUIT" && !deletes) return "-ERR\r\n";
        if (command == "QUIT")
            for (int mail : qAsConst(deleted)) mails.removeAt(mail - 1);
        return text;
    }

    QMap<int, int> deleted;  // the last one first
    std::function<void()> held;
};
