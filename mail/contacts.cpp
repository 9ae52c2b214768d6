/*
 * Stores the contacts and finds them again by number, address or name. Addresses are compared
 * trimmed and in lower case, names in a reduced spelling, since people type both in many ways.
 * Contacts that were added automatically or came in a package count as unknown, and their names
 * are trusted less than those of known ones. AddressBook answers from one pass over the table, so
 * it doesn't notice later changes, while the free functions ask the database at each call.
 */
#include "mail/contacts.h"

#include <QSqlQuery>

#include "core/names.h"
#include "core/package_file.h"
#include "core/readable_text.h"

namespace {

// The condition becomes part of the SQL text, so it has to be a fixed one from this code; the
// value to look for goes in as :key.
QVector<ContactRecord> read(Database &db, const QString &condition, const QVariant &key) {
    QVector<ContactRecord> found;
    for (const Row &row : db.rows(
             "select mcID, mcNickName, mcMailAddress, mcFirstName, mcLastName, mcPhone, mcOrganisation, mcIsBlocked, "
             "mcCanInsertDocs, mcCanInsertTracks, mcCanInsertTIM, mcCanSendEmail, mcCanSendChats, mcNotes, mcImage "
             "from MailContacts where " +
                 condition,
             {{"key", key}})) {
        const auto text = [&](const char *column) { return row[column].toString(); };
        const auto flag = [&](const char *column) { return row[column] == "Y"; };
        // The column mcCanSendChats is read twice: it holds either the flag or the mark of a
        // contact from a package. With that mark, the flag reads as no, like anything else but
        // "Y".
        found << ContactRecord{row["mcID"].toInt(),          text("mcNickName"),
                               text("mcMailAddress"),        text("mcFirstName"),
                               text("mcLastName"),           text("mcPhone"),
                               text("mcOrganisation"),       flag("mcIsBlocked"),
                               flag("mcCanInsertDocs"),      flag("mcCanInsertTracks"),
                               flag("mcCanInsertTIM"),       flag("mcCanSendEmail"),
                               flag("mcCanSendChats"),       row["mcNotes"].toByteArray(),
                               row["mcImage"].toByteArray(), row["mcCanSendChats"] == cameInPackage};
    }
    return found;
}

// As names are compared: offers and lists leave out some signs.
QString spelled(const QString &name) {
    // "O'Neil, Dr. Ann" becomes "oneil dr ann". Dots turn into blanks before simplified() joins
    // these, so "J.Smith" and "J. Smith" are equal.
    return plainSpelling(contactName(name)).remove('\'').remove('"').replace('.', ' ').simplified().toCaseFolded();
}

bool isCalled(const ContactRecord &contact, const QString &name) {
    const QString itsName = spelled(name);
    // Without this, a contact with no first and last name would match every empty name.
    return !itsName.isEmpty() &&
           (spelled(contact.NickName) == itsName || spelled(contact.FirstName + ' ' + contact.LastName) == itsName);
}

// Of people who share an address
const ContactRecord *whoIsCalled(const QVector<ContactRecord> &people, const QString &name) {
    const auto isIt = [&](const ContactRecord &contact) { return isCalled(contact, name); };
    // A lone owner of the address is taken whatever the name. If Ann and Bob share it, "Bob" finds
    // Bob, but "Carl" gets the first, Ann. The result points into the given list and lasts no
    // longer than that; it is null only for an empty list.
    const auto found = people.size() < 2 ? people.end() : std::find_if(people.begin(), people.end(), isIt);
    return found != people.end() ? found : people.isEmpty() ? nullptr : people.begin();
}

QString plainAddress(const QString &address) { return address.trimmed().toLower(); }

// Everything but the identifier, the name and the owner
Values columnsOf(const ContactRecord &contact) {
    // Writing "Y" or "N" also replaces the package mark in mcCanSendChats, so a contact from a
    // package loses it when it is saved.
    const auto flag = [](bool on) { return on ? "Y" : "N"; };
    return {{"mcMailAddress", plainAddress(contact.MailAddress)},
            {"mcFirstName", contact.FirstName},
            {"mcLastName", contact.LastName},
            {"mcPhone", contact.Phone},
            {"mcOrganisation", contact.Organisation},
            {"mcIsBlocked", flag(contact.IsBlocked)},
            {"mcCanInsertDocs", flag(contact.CanInsertDocs)},
            {"mcCanInsertTracks", flag(contact.CanInsertTracks)},
            {"mcCanInsertTIM", flag(contact.CanInsertTIM)},
            {"mcCanSendEmail", flag(contact.CanSendEmail)},
            {"mcCanSendChats", flag(contact.CanSendChats)},
            {"mcNotes", QString::fromUtf8(contact.Notes)},
            {"mcImage", contact.Image}};
}

}  // namespace

// Comma and semicolon separate people in findPeople; a name holding one would be taken apart
// there.
QString contactName(QString name) { return name.remove(',').remove(';').trimmed(); }

std::optional<ContactRecord> readContact(Database &db, int DBID) {
    const QVector<ContactRecord> found = read(db, "mcID = :key limit 1", DBID);
    return found.isEmpty() ? std::nullopt : std::optional(found.first());
}

std::optional<ContactRecord> GetContactByEmailAddress(Database &db, const QString &EmailAddress, const QString &name) {
    const QString address = plainAddress(EmailAddress);
    if (address.isEmpty()) return {};  // as it is for everybody who has only a phone
    // Older databases hold addresses as they were typed.
    const QVector<ContactRecord> sharing = read(db, "lower(trim(mcMailAddress)) = :key", address);
    const ContactRecord *found = whoIsCalled(sharing, name);
    if (!found) return {};
    ContactRecord contact = *found;
    contact.NickName = contactName(contact.NickName);
    return contact;
}

// Automatic contacts are told by their notes, which equal one of two fixed texts. Any other notes
// make the contact known. The SQL condition below states the same rule, so the two must change
// together.
bool isKnown(const ContactRecord &contact) {
    return !contact.isPacked && contact.Notes != autoAdded && contact.Notes != autoAddedBySending;
}

// The same for many, without reading their notes
static const QString isUnknown = "mcNotes in (:received, :sent) or mcCanSendChats = :packed";
static const Values marksOfUnknown = {
    {"received", QString(autoAdded)}, {"sent", QString(autoAddedBySending)}, {"packed", cameInPackage}};

AddressBook::AddressBook(Database &db) {
    db.each("select mcMailAddress, mcNickName, " + isUnknown + " from MailContacts", marksOfUnknown,
            [&](const QSqlQuery &row) {
                const QString address = plainAddress(row.value(0).toString());
                if (address.isEmpty()) return;
                // A reduced record: the notes carry only the mark that isKnown looks for, and
                // first and last name stay empty. Within the book, people who share an address are
                // therefore told apart by nickname alone.
                const ContactRecord contact{.NickName = row.value(1).toString(),
                                            .Notes = row.value(2).toBool() ? autoAdded : QByteArray()};
                contacts[address] << contact;
                if (!isKnown(contact)) return;  // his address stands beside his name anyway
                const QString name = spelled(contact.NickName);
                const auto same = addresses.find(name);
                if (same == addresses.end())
                    addresses.insert(name, address);
                else if (*same != address)
                    same->clear();
            });
}

const ContactRecord *AddressBook::find(const Address &person) const {
    const auto sharing = contacts.find(plainAddress(person.address));
    return sharing == contacts.end() ? nullptr : whoIsCalled(*sharing, person.name);
}

bool AddressBook::needsAddress(const Address &person) const {
    const ContactRecord *contact = find(person);
    const QString address = plainAddress(person.address);
    // A cleared entry equals no real address, so an ambiguous name asks for its address. A name
    // that isn't listed falls back to the person's own address and asks for none.
    return !contact || !isKnown(*contact) || addresses.value(spelled(person.name), address) != address;
}

QString AddressBook::shownName(const Address &person) const {
    const ContactRecord *contact = find(person);
    // The name the person came with only helps to choose among contacts; the nickname is what gets
    // shown. needsAddress therefore judges that nickname, not the original name.
    const Address shown{contact ? contactName(contact->NickName) : QString(), person.address};
    return needsAddress(shown) ? withAddress(shown.name, shown.address) : shown.name;
}

// A stranger may call himself like somebody else: he is meant only when nobody else can be.
static QVector<Address> called(Database &db, const QString &name) {
    const QString typed = plainSpelling(name);
    QVector<Address> people;
    bool isStranger = false, hasOthers = false;
    db.each(
        "select mcNickName, mcFirstName || ' ' || mcLastName as fullName, mcMailAddress, "
        "(" +
            isUnknown + ") as isUnknown from MailContacts",
        marksOfUnknown, [&](const QSqlQuery &row) {
            const QString nickName = contactName(row.value("mcNickName").toString()),
                          names[] = {plainSpelling(nickName),
                                     plainSpelling(row.value("fullName").toString().simplified())};
            const auto isIt = [&](const QString &known) { return known.compare(typed, Qt::CaseInsensitive) == 0; };
            const auto holdsIt = [&](const QString &known) { return known.contains(typed, Qt::CaseInsensitive); };
            if (std::any_of(std::begin(names), std::end(names), isIt)) {
                people << Address{nickName, row.value("mcMailAddress").toString().trimmed()};
                isStranger |= row.value("isUnknown").toBool();
            } else {
                hasOthers |= std::any_of(std::begin(names), std::end(names), holdsIt);
            }
        });
    // If the only "Ann" is a stranger and a contact "Ann Lee" exists, typing "Ann" finds nobody.
    // If that "Ann" is known, she is found despite "Ann Lee".
    return isStranger && hasOthers ? QVector<Address>() : people;
}

QVector<Address> findPeople(Database &db, const QString &text) {
    QVector<Address> people;
    for (const QString &part : text.split(';')) {
        QVector<Address> typed = typedAddresses(part);
        for (Address &person : typed) {
            const auto contact = GetContactByEmailAddress(db, person.address, person.name);
            // Who types an address alone gives no name.
            if (contact && (isNameless(person) || isCalled(*contact, person.name))) person.name = contact->NickName;
        }
        people += typed;
        if (!typed.isEmpty()) continue;
        for (const QString &name : part.split(',')) {
            if (name.trimmed().isEmpty()) continue;
            const QVector<Address> found = called(db, name.simplified());
            // All or nothing: one name that fits nobody, or several people, empties the whole
            // result, so that no one is left out unnoticed.
            if (found.size() != 1) return {};
            people += found;
        }
    }
    return people;
}

Object AddContact(Database &db, ContactRecord contact, int parent) {
    const QString name = contactName(contact.NickName);
    Values columns = columnsOf(contact);
    // The owner column names the contacts' root even if the tree entry hangs below another parent.
    columns << std::pair("mcBelongsToID", Root::Contacts);
    return addObject(db, parent, Entry::Contact, name, columns);
}

void saveContact(Database &db, ContactRecord contact) {
    Values values = columnsOf(contact);
    // Unlike AddContact, this keeps commas and semicolons in the nickname; contactName removes
    // them on reading, where names are offered or compared.
    values << std::pair("mcNickName", contact.NickName.trimmed()) << std::pair("mcBelongsToID", Root::Contacts);
    db.update("MailContacts", {"mcID", contact.DBID}, values);
}
