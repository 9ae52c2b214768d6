#pragma once

#include <QDateTime>
#include <QSet>
#include <optional>

#include "core/objects.h"
#include "core/zone.h"

// A task, a reservation or a meeting. The row of its first day holds all of it; each further day has a row and a tree
// item of its own, so that it can be found and written on there.
struct TimeItem {
    int timID = -1;
    QString timEntryType = "StandaloneTask";  // "ProjectTask", "ResourceReservation", "MeetingRequest"
    QString timStatus = "Pending";
    QDateTime starts, ends;  // they read as the user's clock
    QString timSubject{}, timLocation{};
    QString timOrganizer{}, timSendByID{};  // mail addresses
    QString timReceivedByID{};              // the user's own, that an invitation came to
    QString timToList{};                    // the invited people, as writeAddresses() has them
    QString timDateSend{};                  // when it was made or saved
    QString timTextBody{}, timHTMLBody{};   // encrypted ones as they are stored
    QString timUID{};                       // by which answers find it
    Zone place{};                           // by whose clock its days begin
};

// For an answer to an invitation, that is the invitation.
std::optional<TimeItem> readTimeItem(Database &db, int DBID, const Zone &zone);
Object addTimeItem(Database &db, int parent, const TimeItem &item);

// What else has changed with an item, for the tree. Days that it no longer covers are still there: whoever knows that
// nothing hangs below them can remove them.
struct ChangedDays {
    QVector<Object> added, renamed, left;
};
// Nothing when the item is no longer in the database. What becomes of each day stands in core/days.h. A user who
// moves a further day or makes it longer means the whole item, which takes the place of the given one then.
std::optional<ChangedDays> saveTimeItem(Database &db, TimeItem &item, const Zone &zone);
// The new name goes to all days that bear the old one. Gives the others.
QVector<Object> renameTimeItem(Database &db, int DBID, const QString &subject);
QVector<int> daysOf(Database &db, int DBID);  // the rows of all days of its item, that of the first in front
void endWithoutDay(Database &db, int DBID);   // before this one is deleted
// Before a further day goes to guests alone: under the UID of the whole it would take its place in their calendars.
void tellApart(Database &db, TimeItem &day);

// The number of its newest time. Calendars take no time and no answer with a lower number than they know.
int countMoves(Database &db, const TimeItem &item);

// All days of an item that have its text get the encrypted one, or they would count as changed by hand. The calendar
// text of an invitation tells no words any more.
void encryptTexts(Database &db, int DBID, const QString &secret);

// Whether guests count on one of these meetings: it is still to come, and the last that they were sent invites them.
bool guestsComeTo(Database &db, const QVector<Object> &objects);

// The day in front of a subject: "2024 Mar 07, Trade fair". Whoever types a subject may leave it out.
struct DatedName {
    QDate day;  // invalid when there is none
    QString name;
};
DatedName readDatedName(const QString &subject);
QString datedName(const QDate &day, const QString &name);
QString invitedName(const QDate &day, const QString &name);  // "2024 Mar 7, Trade fair", as received ones are stored
QString calledOff(const QString &subject, bool isOff);       // "2024 Mar 07, Cancelled: Trade fair", or without that
QString answeredTime(const QDateTime &starts);               // behind an answer that was for another time

// The calendar
struct DayEntry {
    int timID;
    QString timSubject;
    QTime starts, ends;
};
QVector<DayEntry> timeItemsOf(Database &db, const QDate &day, const Zone &zone);
// Also those around the month, of items that reach into it
QSet<QDate> daysWithItems(Database &db, int year, int month, const Zone &zone);
