#pragma once

#include <QString>
#include <optional>

class Database;

struct MailServer {
    QString name{};
    int port = 0;
    QString login{}, password{};
};

// A mail account of the user. Its passwords are sealed in the database and readable here; one that was sealed only on
// other computers is empty.
struct Account {
    int id = -1;
    QString nickName, address;
    bool isDefault = false;
    MailServer smtp{.port = 465}, pop3{.port = 995}, imap{.port = 993};
    bool smtpSSL = true, smtpTLS = false, pop3SSL = true;  // TLS from the first byte, or after STARTTLS
    QString signature{};                                   // HTML

    bool usesIMAP() const { return !imap.name.isEmpty(); }
    bool encryptsSMTP() const { return smtpSSL || smtpTLS; }
};

std::optional<Account> readAccount(Database &db, int id);
std::optional<Account> findAccount(Database &db, const QString &address);
int addAccount(Database &db, const QString &address);  // gives its identifier
// False when there is no such account any more. A default account takes that mark from all others.
bool saveAccount(Database &db, const Account &account);
void removeAccount(Database &db, int id);
