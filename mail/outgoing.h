#pragma once

#include <QStringList>

#include "core/database.h"

struct Account;

// A stored mail, ready for the mail server.
struct Outgoing {
    QString sender;          // the bare addresses to which and from which it travels
    QStringList recipients;  // all of them, also those that no header names
    QByteArray message;      // headers, texts and attachments, with CR LF
};

// Throws a Failure when the mail can't be written, for instance for a recipient without an address.
Outgoing composeMail(Database &db, int moID, const Account &account);

// Who puts this address into "Cc" hides the recipients from each other: the headers name only the sender.
const char HiddenRecipients[] = "hidden@recipients.invalid";

// The HTML of the editor as other mail programs understand it.
QString mailHtml(QString html);
