/*
 * Carries mail accounts between the MailAccounts table and Account values. Both ways of finding
 * one share a single query, and adding one stores little more than address and ports until
 * saveAccount fills in the rest. Passwords are sealed on writing and opened on reading, each time
 * together with the server's name and whether the connection is encrypted, so both sides must work
 * these out alike.
 */
#include "mail/accounts.h"

#include "core/database.h"
#include "core/ids.h"
#include "core/secrets.h"

namespace {

// The condition becomes part of the statement, so it has to be fixed text that contains :key; the
// value itself is bound. Without a matching row the result is empty.
std::optional<Account> read(Database &db, const QString &condition, const QVariant &key) {
    const Row row = db.row(
        "select maID, maNickName, maMailAddress, maIsDefault, maSMTPServer, maSMTPPort, maSMTPLoginName, "
        "maSMTPPassword, maPOP3Server, maPOP3Port, maPOP3LoginName, maPOP3Password, maIMAPServer, maIMAPPort, "
        "maIMAPLoginName, maIMAPPassword, maUseSMTPSSL, maUseSMTPTLS, maUsePOP3SSL, maSignature "
        "from MailAccounts where " +
            condition + " limit 1",
        {{"key", key}});
    if (row.isEmpty()) return {};
    const auto server = [&](const QString &protocol) {
        return MailServer{row["ma" + protocol + "Server"].toString(), row["ma" + protocol + "Port"].toInt(),
                          row["ma" + protocol + "LoginName"].toString(), row["ma" + protocol + "Password"].toString()};
    };
    Account account{row["maID"].toInt(),
                    row["maNickName"].toString(),
                    row["maMailAddress"].toString(),
                    row["maIsDefault"] == "Y",
                    server("SMTP"),
                    server("POP3"),
                    server("IMAP")};
    // An account that was never saved has no flags; its ports are those of TLS.
    const auto flag = [&](const char *column, bool unset) {
        const QString value = row[column].toString();
        return value.isEmpty() ? unset : value == "Y";
    };
    // With no flag stored, port 465 means SSL and 587 does not; a stored "N" counts whatever the
    // port.
    account.smtpSSL = flag("maUseSMTPSSL", account.smtp.port == 465);
    account.smtpTLS = flag("maUseSMTPTLS", false);
    account.pop3SSL = flag("maUsePOP3SSL", account.pop3.port == 995);
    account.signature = row["maSignature"].toString();
    const auto open = [](MailServer &server, bool isEncrypted) {
        server.password = openPassword(server.password, {server.name, isEncrypted});
    };
    // Passwords come after the flags, since these tell whether the connection is encrypted. IMAP
    // always counts as encrypted, here as in saveAccount.
    open(account.smtp, account.encryptsSMTP());
    open(account.pop3, account.pop3SSL);
    open(account.imap, true);
    return account;
}

}  // namespace

std::optional<Account> readAccount(Database &db, int id) { return read(db, "maID = :key", id); }

std::optional<Account> findAccount(Database &db, const QString &address) {
    return read(db, "lower(trim(maMailAddress)) = :key", address.trimmed().toLower());
}

int addAccount(Database &db, const QString &address) {
    return db.transaction([&] {
        const int id = SetIDToUse(db);
        // The flags are left out, so read takes them from the ports: 465 and 995 turn SSL on. The
        // name is what stands before the @, or the whole text if there is none.
        db.insert("MailAccounts", {{"maID", id},
                                   {"maNickName", address.left(address.indexOf('@'))},
                                   {"maMailAddress", address},
                                   {"maSMTPPort", 465},
                                   {"maPOP3Port", 995},
                                   {"maIMAPPort", 993}});
        return id;
    });
}

bool saveAccount(Database &db, const Account &account) {
    const auto flag = [](bool on) { return on ? "Y" : "N"; };
    Values values = {{"maNickName", account.nickName},         {"maMailAddress", account.address.trimmed().toLower()},
                     {"maIsDefault", flag(account.isDefault)}, {"maUseSMTPSSL", flag(account.smtpSSL)},
                     {"maUseSMTPTLS", flag(account.smtpTLS)},  {"maUsePOP3SSL", flag(account.pop3SSL)},
                     {"maSignature", account.signature}};
    return db.transaction([&] {
        const auto addServer = [&](const QString &protocol, const MailServer &server, bool isEncrypted) {
            const QString column = "ma" + protocol;
            values << std::pair(column + "Server", server.name) << std::pair(column + "Port", server.port)
                   << std::pair(column + "LoginName", server.login);
            // Read inside the transaction, so that it is the very password that the update below
            // replaces.
            const QVariant stored =
                db.value("select " + column + "Password from MailAccounts where maID = :id", {{"id", account.id}});
            values << std::pair(column + "Password",
                                sealPassword(server.password, {server.name, isEncrypted}, stored.toString()));
        };
        addServer("SMTP", account.smtp, account.encryptsSMTP());
        addServer("POP3", account.pop3, account.pop3SSL);
        addServer("IMAP", account.imap, true);
        // No row changed means that the account is gone. Leaving here keeps the other accounts'
        // default flags as they are.
        if (db.update("MailAccounts", {"maID", account.id}, values) == 0) return false;
        // Keeps at most one default when this account becomes it. Taking the flag away gives it to
        // no other account.
        if (account.isDefault)
            db.run("update MailAccounts set maIsDefault = 'N' where maID != :maID", {{"maID", account.id}});
        return true;
    });
}

void removeAccount(Database &db, int id) { db.run("delete from MailAccounts where maID = :id", {{"id", id}}); }
