#include "mail/pop3.h"

Pop3Client::Pop3Client(const QString &host, int port, LineClient::Security security, int seconds)
    : connection(host, port, security, seconds) {
    const QByteArray greeting = connection.readLine();
    if (!greeting.startsWith("+OK")) connection.lost("No POP3 service: " + serverWords(greeting));
}

void Pop3Client::login(const QString &name, const QString &password) {
    if (password.isEmpty()) throw Refused(passwordMissing);
    run("USER " + name.toUtf8());
    run("PASS " + password.toUtf8(), password.toUtf8());
}

int Pop3Client::count() {
    const qint64 told = qMax(qint64(0), run("STAT").split(' ').value(0).toLongLong());
    connection.expectMails(told);
    sizes = list("LIST");
    return int(sizes.isEmpty() ? told : qMin(told, qint64(sizes.size())));
}

QHash<int, QByteArray> Pop3Client::uniqueNames() { return list("UIDL"); }

QHash<int, QByteArray> Pop3Client::list(const QByteArray &command) {
    QHash<int, QByteArray> values;
    try {
        run(command);
    } catch (const Refused &) {
        return values;
    }
    for (;;) {
        const QByteArray line = connection.readLine();
        if (line == ".") return values;
        const int blank = line.indexOf(' ');
        values[line.left(blank).toInt()] = line.mid(blank + 1);
        connection.expectMails(values.size());
    }
}

Pop3Client::Mail Pop3Client::fetch(int number) {
    const auto size = sizes.constFind(number);
    return read("RETR " + QByteArray::number(number), size == sizes.cend() ? INT_MAX : size->toInt());
}

QByteArray Pop3Client::header(int number) {
    try {
        return read("TOP " + QByteArray::number(number) + " 0", 0).text;
    } catch (const Refused &) {
        return fetch(number).text;
    }
}

// A line "." ends a text. Some servers send one of the mail itself in the same way, and then go on with the mail: when
// less came than the server has told, only its answer to another command tells the end.
Pop3Client::Mail Pop3Client::read(const QByteArray &command, int size) {
    const int lineLimit = 32768 - 2;
    run(command);
    connection.announce(qMin(size, LineClient::mostOfAnswer));
    Mail mail;
    qint64 received = 0;
    bool mayBeOver = false, asked = false;
    for (;;) {
        QByteArray line = connection.readLine(LineClient::mostOfAnswer);
        if (mayBeOver && (line.startsWith("+OK") || line.startsWith("-ERR"))) return mail;
        if (mayBeOver) mail.text += ".\n";
        mayBeOver = line == ".";
        if (mayBeOver) {
            if (!asked && received >= size) return mail;
            if (!std::exchange(asked, true)) connection.writeLine("NOOP");
            continue;
        }
        if (line.startsWith('.')) line.remove(0, 1);
        received += line.size() + 2;
        if (line.size() > lineLimit) mail.isWhole = false;
        if (mail.isWhole) mail.text += line + '\n';
    }
}

void Pop3Client::remove(int number) { run("DELE " + QByteArray::number(number)); }

void Pop3Client::quit() { run("QUIT"); }

// What stands behind "+OK"
QByteArray Pop3Client::run(const QByteArray &command, const QByteArray &secret) {
    if (command.contains('\n') || command.contains('\r')) throw Refused("Name and password must be on one line.");
    connection.writeLine(command);
    const QByteArray answer = connection.readLine();
    if (answer.startsWith("+OK")) return answer.mid(4);
    if (answer.startsWith("-ERR")) throw Refused("The POP3 server refused: " + serverWords(answer.mid(5), {secret}));
    connection.lost(connection.server + " answers what is no POP3.");
}
