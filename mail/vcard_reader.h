#pragma once

#include <QVector>

#include "mail/contacts.h"

// The people in a vCard file of any version, as phones and other address books write it. What has no field of its own
// stands in the notes. A person without an address gets an invented one.
QVector<ContactRecord> readCards(const QByteArray &file);

// One that can't exist and is the same whenever the file is read
QString inventedAddress(const ContactRecord &person);
