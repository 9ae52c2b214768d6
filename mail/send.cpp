// The module KavettaSE: one run sends one stored mail and ends. The window follows it in msgStatus.SendMail, where
// every run ends with one text that begins with "OK!!:" or "ERROR!!:".
#include "core/background.h"
#include "core/names.h"
#include "mail/accounts.h"
#include "mail/imap.h"
#include "mail/mails.h"
#include "mail/outgoing.h"
#include "mail/smtp.h"

namespace {

void report(Database &db, const QString &text) { db.run("update msgStatus set SendMail = :text", {{"text", text}}); }

// What follows after the mail has left must not get lost because another program is writing to the database.
template <class Work>
void insist(Work work) {
    for (int attempt = 1;; ++attempt) {
        try {
            return work();
        } catch (const Failure &) {
            if (attempt == 6) throw;  // half a minute
        }
    }
}

// The account that the mail names, if possible in the same letters. Of several with one address the latest counts.
std::optional<Account> senderOf(Database &db, int moID) {
    const QVariant id = db.value(
        "select maID from MailAccounts join MailObj on lower(trim(maMailAddress)) = lower(trim(moSendByID)) "
        "where moID = :id order by trim(maMailAddress) = trim(moSendByID) desc, MailAccounts.rowid desc limit 1",
        {{"id", moID}});
    return id.isValid() ? readAccount(db, id.toInt()) : std::nullopt;
}

// Gives whom the server refused.
QStringList overSmtp(const Account &account, const Outgoing &mail) {
    const auto smtp = logIn(account);
    const QStringList refused = smtp->send(mail.sender, mail.recipients, mail.message);
    smtp->quit();
    return refused;
}

void keepCopy(const Account &account, const QByteArray &message) {
    const MailServer &server = account.imap;
    if (server.name.isEmpty() || server.port <= 0 || server.login.trimmed().isEmpty() ||
        server.password.trimmed().isEmpty())
        return;
    const QString folder = "SentByKavetta";
    ImapClient imap(server.name, server.port);
    imap.login(server.login, server.password);
    if (!imap.select(folder)) imap.create(folder);
    if (!imap.select(folder)) throw Failure("The server has no folder " + folder);
    imap.append(folder, message);
    imap.logout();
}

// Gives the final text. Its further lines tell who did not get the mail, and why.
QString send(Database &db, int moID, const QString &started) {
    if (db.row("select moID from MailObj where moID = :id", {{"id", moID}}).isEmpty())
        return "ERROR!!: Message to send could not be found anymore";
    const std::optional<Account> account = senderOf(db, moID);
    if (!account) return "ERROR!!: The sender's mail account does not exist any more. Choose another sender.";
    const Outgoing mail = composeMail(db, moID, *account);
    report(db, "Sending message....");

    const auto said = [](const QString &what) { return what.left(64).remove("{u'").remove('\''); };
    QStringList refused;
    try {
        setMayHaveArrived(db, moID, false);
        refused = overSmtp(*account, mail);
    } catch (const SmtpClient::Unanswered &) {
        setMayHaveArrived(db, moID, true);
        return "ERROR!!: The connection ended just when the email was handed over. It may have arrived.";
    } catch (const std::exception &failure) {
        return "ERROR!!: on connection or recipient " + said(failure.what());
    }
    try {
        insist([&] {
            db.run("update MailObj set moMStatus = 'S', moDateSend = :date where moID = :id",
                   {{"date", started}, {"id", moID}});
        });
    } catch (const std::exception &failure) {
        return "ERROR!!: The message has been sent, but could not be marked so. " + QString::fromUtf8(failure.what());
    }
    QString end = "OK!!: message has been sent";
    if (!refused.isEmpty()) end += ", but not to everybody";
    try {
        keepCopy(*account, mail.message);
    } catch (const std::exception &failure) {  // no reason to send it again
        end += ", but the server kept no copy: " + said(failure.what());
    }
    return (QStringList(end) + refused).join('\n');
}

}  // namespace

extern "C" void SendEmailData(const QString &DBName, const QString & /*maAddress: the mail itself names its sender*/,
                              const QString &moID) {
    const QString started = timeStamp();
    Database db(DBName);
    const auto lock = lockDatabase(DBName, "Tasksend");
    QString end;
    try {
        report(db, "Preparing to send message(s)....");
        end = send(db, moID.toInt(), started);
    } catch (const std::exception &failure) {
        end = "ERROR!!: The message could not be prepared: " + QString::fromUtf8(failure.what());
    }
    insist([&] { report(db, end); });
}
