#pragma once

#include <QDate>
#include <QString>
#include <QVector>
#include <optional>

#include "mail/addresses.h"

class Database;

inline const QString noSubject = "No subject was supplied by sender";  // the subject of a received mail without any

// A stored mail. Its files are objects that belong to it.
struct MailRecord {
    int moID = -1;
    QString moMStatus;  // "N" being written, "S" sent, "R" received
    QString moSubject, moDateSend, moDateReceived;
    QString moToList, moCcList;  // as writeAddresses() has them
    QString moSendByID;          // the sender's address
    QString moReceivedByID;      // of a received mail the address it came to, of others the first recipient
    QString moTextBody, moHTMLBody;
    QString owner;                 // the name of the contact that it belongs to
    bool isPacked = false;         // it came in a package, and nobody has sent it to the user
    int otherTo = 0, otherCc = 0;  // people whom a received mail names beyond those in the lists

    bool isReceived() const { return moMStatus == "R"; }
    QString subjectToSend() const { return moSubject == noSubject ? QString() : moSubject; }
};
std::optional<MailRecord> readMail(Database &db, int DBID);
void setReadStatus(Database &db, int DBID, const QString &status);  // "U" unread, "R" read

// Whether it was handed over to the server, though nobody has said what became of it
bool mayHaveArrived(Database &db, int DBID);
void setMayHaveArrived(Database &db, int DBID, bool may);

// One line of the inbox or the outbox
struct ListedMail {
    int DBID;
    QString subject;
    Address person;  // who wrote it, or who gets it
    QString date;
};
struct MailList {
    enum Box { Inbox, Outbox } box;
    QDate date;
    bool wholeMonth = false;
    QString readStatus{};         // only mails with it; empty for all
    bool byDateOfSender = false;  // in the inbox
};
QVector<ListedMail> listMails(Database &db, const MailList &list);
QVector<ListedMail> listTimeItems(Database &db, const MailList &list);
