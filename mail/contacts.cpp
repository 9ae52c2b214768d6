#include "mail/contacts.h"

#include <QSqlQuery>

#include "core/readable_text.h"

namespace {

std::optional<ContactRecord> read(Database &db, const QString &condition, const QVariant &key) {
    const Row row = db.row(
        "select mcID, mcNickName, mcMailAddress, mcFirstName, mcLastName, mcPhone, mcOrganisation, mcIsBlocked, "
        "mcCanInsertDocs, mcCanInsertTracks, mcCanInsertTIM, mcCanSendEmail, mcCanSendChats, mcNotes, mcImage "
        "from MailContacts where " +
            condition + " limit 1",
        {{"key", key}});
    if (row.isEmpty()) return {};
    const auto text = [&](const char *column) { return row[column].toString(); };
    const auto flag = [&](const char *column) { return row[column] == "Y"; };
    return ContactRecord{row["mcID"].toInt(),       text("mcNickName"),           text("mcMailAddress"),
                         text("mcFirstName"),       text("mcLastName"),           text("mcPhone"),
                         text("mcOrganisation"),    flag("mcIsBlocked"),          flag("mcCanInsertDocs"),
                         flag("mcCanInsertTracks"), flag("mcCanInsertTIM"),       flag("mcCanSendEmail"),
                         flag("mcCanSendChats"),    row["mcNotes"].toByteArray(), row["mcImage"].toByteArray()};
}

QString plainAddress(const QString &address) { return address.trimmed().toLower(); }

// Everything but the identifier, the name and the owner
Values columnsOf(const ContactRecord &contact) {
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

QString contactName(QString name) { return name.remove(',').remove(';').trimmed(); }

std::optional<ContactRecord> readContact(Database &db, int DBID) { return read(db, "mcID = :key", DBID); }

std::optional<ContactRecord> GetContactByEmailAddress(Database &db, const QString &EmailAddress) {
    const QString address = plainAddress(EmailAddress);
    if (address.isEmpty()) return {};  // as it is for everybody who has only a phone
    // Older databases hold addresses as they were typed.
    auto contact = read(db, "lower(trim(mcMailAddress)) = :key", address);
    if (contact) contact->NickName = contactName(contact->NickName);
    return contact;
}

static QVector<Address> called(Database &db, const QString &name) {
    QVector<Address> people;
    db.each("select mcNickName, mcFirstName || ' ' || mcLastName as fullName, mcMailAddress from MailContacts", {},
            [&](const QSqlQuery &row) {
                const QString nickName = contactName(row.value("mcNickName").toString());
                for (const QString &known : {nickName, row.value("fullName").toString().simplified()})
                    if (plainSpelling(known).compare(plainSpelling(name), Qt::CaseInsensitive) == 0) {
                        people << Address{nickName, row.value("mcMailAddress").toString().trimmed()};
                        return;
                    }
            });
    return people;
}

QVector<Address> findPeople(Database &db, const QString &text) {
    QVector<Address> people;
    for (const QString &part : text.split(';')) {
        QVector<Address> typed = typedAddresses(part);
        for (Address &person : typed) {  // contacts are offered without their apostrophes
            const auto contact = GetContactByEmailAddress(db, person.address);
            if (contact && QString(contact->NickName).remove('\'') == person.name) person.name = contact->NickName;
        }
        people += typed;
        if (!typed.isEmpty()) continue;
        for (const QString &name : part.split(',')) {
            if (name.trimmed().isEmpty()) continue;
            const QVector<Address> found = called(db, name.simplified());
            if (found.size() != 1) return {};
            people += found;
        }
    }
    return people;
}

Object AddContact(Database &db, ContactRecord contact, int parent) {
    const QString name = contactName(contact.NickName);
    Values columns = columnsOf(contact);
    columns << std::pair("mcBelongsToID", Root::Contacts);
    return addObject(db, parent, Entry::Contact, name, columns);
}

bool saveContact(Database &db, ContactRecord contact) {
    Values values = columnsOf(contact);
    values << std::pair("mcNickName", contact.NickName.trimmed()) << std::pair("mcBelongsToID", Root::Contacts);
    return db.update("MailContacts", {"mcID", contact.DBID}, values) > 0;
}
