#pragma once

#include <QDateTime>
#include <QString>
#include <QVector>

#include "mail/addresses.h"

// Mails as they come in: written by any program, often against the rules. What can be read is read, what can't is kept
// as it stands; nothing here fails for what a mail holds.

// "=?utf-8?B?w4RwZmVs?=" -> "Äpfel", as the headers of mails carry names and subjects in other alphabets
QString decodeHeader(const QString &text);

// Text from outside, in whatever letters it says or doesn't say it is
QString decodeText(const QByteArray &bytes, const QByteArray &charset = {});

// The people in a header, also those in groups. Encoded names stay so: what they hide is no part of a list.
QVector<Address> readMailboxes(const QString &header);

struct Attachment {
    QString name;
    QString type;       // "image/png"
    QString contentID;  // by which the HTML body refers to it as "cid:..."; mostly empty
    QByteArray data;
};

struct Message {
    QString messageID;
    QString subject;
    bool hasSubject = false;  // also an empty one
    QDateTime date;  // local time; invalid when the mail tells none
    QString from;    // the header as it stands
    Address sender;  // an empty address when the mail names nobody; its name is readable
    QVector<Address> to, cc;
    QString replyTo;  // the header as it stands; mostly empty

    // What the sender wrote, in one form or in both
    QString text, html;
    bool endsWithHtml = false;  // the form of the last piece
    bool holdsMail = false;     // an attached mail is not part of the texts
    QString calendar;           // an invitation or an answer to one, attached or not
    QVector<Attachment> attachments;
};
Message readMessage(const QByteArray &mail);
