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

// The stored mails of one run, and what they change in the stored tree. That belongs to the window, which goes on
// saving it, so all of it is done at once at the end, to the tree as it is by then.
class Inbox {
public:
    Inbox(Database &db, const QString &address);

    // Belongs into a transaction. Gives the identifier of the mail.
    int store(const Mail &mail);
    int addError(const QString &text);  // an item that tells of a mail that could not be received
    void removeItem(int id) { removed << id; }  // unless others hang below it

    // What was to change since then is forgotten, as the transaction failed.
    struct Mark {
        int added, removed, renamed;
    };
    Mark mark() const { return {added.size(), removed.size(), renamed.size()}; }
    void backTo(const Mark &mark);

    void changeTree();  // belongs into a transaction

private:
    int newID();
    int contactOf(const Address &sender);
    int storeFile(int owner, const Attachment &file, bool isLinked);
    // Appointments, in received_calendar.cpp
    void storeCalendar(const Mail &mail, int contact, const QString &toList);
    void storeAnswer(int invitation, const QString &name, const QString &sender);
    bool changeMeeting(const CalendarEvent &event, const QString &text, const QString &sender, int contact);
    void rename(int id, const QString &from, const QString &to);  // all of it when `from` is empty
    bool holdsOthers(int id);

    void add(int parent, int id, int type, const QString &name, const QString &icon = {});

    Database &db;
    const QString address;  // of the account
    const QString now;
    QSet<int> items;  // the identifiers of all that hang in the tree or will
    QVector<NewTreeRow> added;
    QVector<int> removed;
    struct NewName {
        int id;
        QString from, to;
    };
    QVector<NewName> renamed;
    int nextID = 0, endOfIDs = 0;
};

}  // namespace Received
