#pragma once

#include <QString>
#include <QVector>

// People as mails, invitations and invoices name them: a name to show and the address that mail goes to.
struct Address {
    QString name, address;
};

// Whether he is called by nothing but a piece of his address
bool isNameless(const Address &person);

// Whether mail can be sent there: one "@" with something before it and a domain with a dot behind it, and nothing that
// separates addresses.
bool isMailAddress(const QString &text);
// Whether a contact may have it. That can be the address of a person in the same house, too.
bool isContactAddress(const QString &text);
// People from an address book who have none get one that ends like this, by which they are found again.
inline const QString noAddress = "@no-address.invalid";

// The stored form of several: "Ann,ann@x.org;Bob,bob@x.org". Reading also takes "Ann <ann@x.org>" and bare addresses,
// and readable names for encoded ones. What holds no address is left out.
QVector<Address> readAddresses(const QString &list);
QString writeAddresses(const QVector<Address> &people);

// A page shows no more people of a mail or link that somebody else has written, and an answer goes to no more.
constexpr int mostPeople = 500;

// What a person types, pastes or picks from the known contacts: "ann@x.org", "Ann, ann@x.org", "Ann <ann@x.org>", or
// several of them. Nothing when one of them is no mail address.
QVector<Address> typedAddresses(const QString &text);
