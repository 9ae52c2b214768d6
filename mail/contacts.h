#pragma once

#include <QByteArray>
#include <QHash>
#include <QString>
#include <optional>

#include "core/kinds.h"
#include "core/objects.h"
#include "mail/addresses.h"

// A person in the address book: an object of the tree, found by its address.
struct ContactRecord {
    int DBID = -1;
    QString NickName{};  // the name in the tree and in lists of addresses
    QString MailAddress{};
    QString FirstName{}, LastName{}, Phone{}, Organisation{};
    bool IsBlocked = false, CanInsertDocs = false, CanInsertTracks = false, CanInsertTIM = true, CanSendEmail = true,
         CanSendChats = false;
    QByteArray Notes{};  // HTML, or encrypted: as they are stored
    QByteArray Image{};
    bool isPacked = false;  // he came in a package, and the user hasn't saved him yet
};

std::optional<ContactRecord> readContact(Database &db, int DBID);
// Finds the address in any case. Couples share one: of several people he is meant who is called so, else the first. The
// nick name comes without the separators of address lists.
std::optional<ContactRecord> GetContactByEmailAddress(Database &db, const QString &EmailAddress,
                                                      const QString &name = {});
// Whom a person means by what he types: addresses, or names of contacts. Nothing when one of them is nobody's name, or
// several people's.
QVector<Address> findPeople(Database &db, const QString &text);

// The name as it is stored: commas and semicolons separate people in lists.
QString contactName(QString name);
// The notes of a contact that was made when a mail came or went. Until the user has looked after him, he is called as
// mails say, and could be anybody. So is one that came in a package.
inline const QByteArray autoAdded = "Auto added by Kavetta during receive of email, remove if unwanted.",
                        autoAddedBySending = "Auto added by Kavetta during send of email, remove if unwanted.";
bool isKnown(const ContactRecord &contact);

// All contacts, read at once, for pages and lists that name people
class AddressBook {
public:
    explicit AddressBook(Database &db);
    // Whether the name alone doesn't tell who it is: the user doesn't know him, or others are called so, too.
    bool needsAddress(const Address &person) const;
    QString shownName(const Address &person) const;  // as the contact is called, with the address where it is needed

private:
    const ContactRecord *find(const Address &person) const;
    QHash<QString, QVector<ContactRecord>> contacts;  // by address
    QHash<QString, QString> addresses;                // by name; empty for one that several people have
};

// Stores a new contact, below the contacts' root unless told. The caller looks first whether it is there already.
Object AddContact(Database &db, ContactRecord contact, int parent = Root::Contacts);
void saveContact(Database &db, ContactRecord contact);
