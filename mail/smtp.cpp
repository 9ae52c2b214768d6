/*
 * Speaks SMTP as a client over one LineClient connection: a command goes out as a line, its reply
 * is read before the next, and the first digit of the reply's code decides between going on and a
 * Failure. logIn connects, greets, encrypts if the account wants it and authenticates; send then
 * hands over a mail, and quit ends the session. The lines kept from the last EHLO steer login and
 * the SIZE argument.
 */
#include "mail/smtp.h"

#include <QHostInfo>
#include <QMessageAuthenticationCode>
#include <QStringList>

#include "mail/accounts.h"
#include "mail/mime.h"

namespace {

// An address between angle brackets must not bring a second command or argument along.
QByteArray path(const QString &address) {
    // The cast matters where char is signed: bytes of UTF-8 above 127 would be negative there and
    // get dropped.
    QByteArray safe;
    for (const char c : address.toUtf8())
        if (uchar(c) > ' ' && c != 127 && c != '<' && c != '>') safe += c;
    return '<' + safe + '>';
}

}  // namespace

SmtpClient::SmtpClient(const QString &host, int port, LineClient::Security security, int seconds)
    : connection(host, port, security, seconds) {
    // The server speaks first. If its greeting stayed unread, each later command would get the
    // reply to the one before.
    expect(2, read(), "The mail server is not ready");
}

void SmtpClient::ehlo(const QString &name) {
    QString own = name.isEmpty() ? QHostInfo::localHostName() : name;
    if (own.isEmpty()) own = "localhost";
    // The first line only greets back: of "250-mx", "250-SIZE 1000", "250 STARTTLS" there remain
    // "SIZE 1000" and "STARTTLS".
    extensions =
        expect(2, ask("EHLO " + encodedDomain(own).toLatin1()), "The mail server refused the greeting").lines.mid(1);
}

bool SmtpClient::offers(const QByteArray &extension) const {
    // Only the server's line is put in capitals, so the extension must be given in capitals. The
    // space keeps "SIZE" from matching a longer word.
    for (const QByteArray &line : extensions)
        if (line.toUpper() == extension || line.toUpper().startsWith(extension + ' ')) return true;
    return false;
}

void SmtpClient::startTls() {
    expect(2, ask("STARTTLS"), "The mail server refused the encryption");
    connection.startTls();
    // What was offered before the encryption doesn't count after it. Being empty, the list also
    // makes login greet again if the caller did not.
    extensions.clear();
}

void SmtpClient::login(const QString &name, const QString &password) {
    if (password.isEmpty()) throw Failure(passwordMissing);
    if (extensions.isEmpty()) ehlo();
    QList<QByteArray> methods;
    for (const QByteArray &line : qAsConst(extensions))
        if (line.toUpper().startsWith("AUTH ")) methods += line.toUpper().mid(5).split(' ');

    const QByteArray user = name.toUtf8(), secret = password.toUtf8();
    const char refused[] = "The SMTP login was refused";
    // The order given here decides, not that of the server.
    const auto first = [&](std::initializer_list<const char *> known) {
        for (const char *method : known)
            if (methods.contains(method)) return QByteArray(method);
        throw Failure("The mail server offers no login. Check port and encryption.");
    };
    // Without encryption the one that doesn't tell the password comes first.
    const QByteArray method =
        connection.isEncrypted() ? first({"PLAIN", "LOGIN", "CRAM-MD5"}) : first({"CRAM-MD5", "PLAIN", "LOGIN"});
    if (method == "PLAIN") {
        // An empty first field, the name and the password, each set apart by a zero byte: "a" and
        // "b" give "AGEAYg==".
        const QByteArray both = ('\0' + user + '\0' + secret).toBase64();
        expect(2, ask("AUTH PLAIN " + both), refused, {secret, both});
    } else if (method == "LOGIN") {
        expect(3, ask("AUTH LOGIN"), refused);
        expect(3, ask(user.toBase64()), refused);
        expect(2, ask(secret.toBase64()), refused, {secret, secret.toBase64()});
    } else {
        const Reply challenge = expect(3, ask("AUTH CRAM-MD5"), refused);
        // The password is only the key of the hash over the server's challenge, and does not
        // travel itself.
        const QByteArray answer = QMessageAuthenticationCode::hash(QByteArray::fromBase64(challenge.lines.last()),
                                                                   secret, QCryptographicHash::Md5);
        expect(2, ask((user + ' ' + answer.toHex()).toBase64()), refused, {secret});
    }
}

QStringList SmtpClient::send(const QString &sender, const QStringList &recipients, const QByteArray &message) {
    // A server that won't take such a big mail says so now, not after minutes.
    const QByteArray size = offers("SIZE") ? " SIZE=" + QByteArray::number(message.size()) : QByteArray();
    expect(2, ask("MAIL FROM:" + path(sender) + size), "The mail server refused the mail");
    QStringList refused;
    Reply reply;
    for (const QString &recipient : recipients) {
        // One refusal doesn't stop the mail for the others.
        reply = ask("RCPT TO:" + path(recipient));
        if (reply.code / 100 != 2) refused << recipient + ": " + serverWords(reply.lines.join(' '));
    }
    // Must stand before the next comparison, which would hold for 0 of 0 too and blame the server.
    if (recipients.isEmpty()) throw Failure("The mail has no recipient.");
    if (refused.size() == recipients.size()) expect(2, reply, "No recipient was accepted");

    expect(3, ask("DATA"), "The mail server refused the mail");
    // A line with a single dot ends the mail, so lines that begin with a dot get a second one. The
    // first line has no line feed before it and is treated apart.
    QByteArray data = message.startsWith('.') ? '.' + message : message;
    data.replace("\n.", "\n..");
    if (!data.endsWith("\r\n")) data += "\r\n";
    connection.write(data);
    // Giving up too early here sends mails twice: some servers look into the mail before they answer.
    const int usual = std::exchange(connection.seconds, qMax(120, connection.seconds));
    try {
        // Only this dot completes the mail. If its reply fails to come, nobody knows whether the
        // server took it, unlike a refusal, which the expect below throws as a plain Failure.
        reply = ask(".");
    } catch (const Failure &failure) {
        throw Unanswered(QString::fromUtf8(failure.what()));
    }
    connection.seconds = usual;
    expect(2, reply, "The mail server refused the mail");
    return refused;
}

void SmtpClient::quit() noexcept {
    try {
        if (connection.isOpen()) ask("QUIT");
    } catch (const Failure &) {
    }
}

SmtpClient::Reply SmtpClient::read() {
    Reply reply;
    for (;;) {
        const QByteArray line = connection.readLine();
        bool isCode = false;
        reply.code = line.left(3).toInt(&isCode);
        if (!isCode || reply.lines.size() > 200) connection.lost(connection.server + " answers what is no SMTP.");
        reply.lines << line.mid(4);
        // "250-" announces another line, "250 " or a bare "250" is the last.
        if (line.size() < 4 || line.at(3) != '-') return reply;
    }
}

SmtpClient::Reply SmtpClient::ask(const QByteArray &command) {
    connection.writeLine(command);
    return read();
}

SmtpClient::Reply SmtpClient::expect(int kind, const Reply &reply, const char *what, const QList<QByteArray> &secrets) {
    if (reply.code / 100 != kind)
        throw Failure(QString("%1: %2").arg(what, serverWords(reply.lines.join(' '), secrets)));
    return reply;
}

std::unique_ptr<SmtpClient> logIn(const Account &account) {
    const MailServer &server = account.smtp;
    // If both are set, STARTTLS wins and the connection begins unencrypted. With TLS from the
    // start nobody greets here, as login does it.
    const bool isTls = account.smtpSSL && !account.smtpTLS;
    auto smtp = std::make_unique<SmtpClient>(server.name, server.port, isTls ? LineClient::Tls : LineClient::Plain);
    if (account.smtpTLS) {
        smtp->ehlo();
        // Thrown before login, so that the password doesn't go out unencrypted against the
        // account's setting.
        if (!smtp->offers("STARTTLS")) throw Failure("The server offers no encryption on this port.");
        smtp->startTls();
        smtp->ehlo();
    } else if (!isTls) {
        smtp->ehlo(server.name);
    }
    smtp->login(server.login, server.password);
    return smtp;
}
