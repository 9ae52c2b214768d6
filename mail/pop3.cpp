#include "mail/pop3.h"

Pop3Client::Pop3Client(const QString &host, int port, LineClient::Security security, int seconds)
    : connection(host, port, security, seconds) {
    const QByteArray greeting = connection.readLine();
    if (!greeting.startsWith("+OK")) connection.lost("No POP3 service: " + serverWords(greeting));
}

void Pop3Client::login(const QString &name, const QString &password) {
    run("USER " + name.toUtf8());
    run("PASS " + password.toUtf8(), password.toUtf8());
}

int Pop3Client::count() { return run("STAT").split(' ').value(0).toInt(); }

QHash<int, QByteArray> Pop3Client::uniqueNames() {
    QHash<int, QByteArray> names;
    try {
        run("UIDL");
    } catch (const Refused &) {
        return names;
    }
    for (;;) {
        const QByteArray line = connection.readLine();
        if (line == ".") return names;
        const int blank = line.indexOf(' ');
        names[line.left(blank).toInt()] = line.mid(blank + 1);
    }
}

Pop3Client::Mail Pop3Client::fetch(int number) {
    const int lineLimit = 32768 - 2, longest = 512 * 1024 * 1024;
    run("RETR " + QByteArray::number(number));
    Mail mail;
    for (;;) {
        QByteArray line = connection.readLine(longest);
        if (line == ".") return mail;
        if (line.size() > lineLimit) mail.isWhole = false;
        if (!mail.isWhole) continue;
        if (line.startsWith('.')) line.remove(0, 1);
        mail.text += line + '\n';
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
