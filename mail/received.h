#pragma once

#include <QSet>

#include "core/tree_rows.h"
#include "mail/message.h"

struct CalendarEvent;

// What received mails become: objects of the database and items of the tree.
namespace Received {

struct Font {
    QString name;  // empty: the mail's own
    double size = 0;
};

// A mail that only needs the database to be stored. Making it takes most of the time and can be done in any thread.
struct Mail {
    Message message;
    QString subject;
    QString TextBody, HTMLBody;
    QString BodyFormat;
    int size;  // of the bodies as they came
};
Mail prepare(const QByteArray &source, const Font &font);
Mail asFile(const QByteArray &source);  // for one that can't be read: nothing of it is looked into

// The font of the user for the whole text, and less air between its lines
QString ApplyFontReplacement(const QString &html, const Font &font);

// The stored mails of one run and the tree that they hang in, which is written at the end.
class Inbox {
public:
    Inbox(Database &db, const QString &address);

    // Belongs into a transaction. Gives the identifier of the mail.
    int store(const Mail &mail);
    int addError(const QString &text);  // an item that tells of a mail that could not be received
    bool removeItem(int id);            // false when others hang below it, so that it stays

    // What was added since then is forgotten, as the transaction failed.
    int mark() const { return added.size(); }
    void backTo(int mark);

    void saveTree();

private:
    int newID();
    int contactOf(const Address &sender);
    int storeFile(int owner, const Attachment &file, bool isLinked);
    // Appointments, in received_calendar.cpp
    void storeCalendar(const Mail &mail, int contact, const QString &toList);
    void storeAnswer(int invitation, const QString &name, const QString &sender);
    bool changeMeeting(const CalendarEvent &event, const QString &text, const QString &sender, int contact);
    void rename(int id, const QString &from, const QString &to);

    void add(int parent, int id, int type, const QString &name, const QString &icon = {});

    Database &db;
    const QString address;  // of the account
    const QString now;
    const QVector<TreeRow> storedTree;
    QVector<TreeRow> tree;
    QVector<NewTreeRow> added;
    QSet<int> items;
    int nextID = 0, endOfIDs = 0;
};

}  // namespace Received
