#pragma once

#include <QDateTime>
#include <QVector>

class Zone;

// Invitations and the answers to them, as calendar programs send them to each other (RFC 5545).

struct Attendee {
    QString name, address;
    QString status;         // "ACCEPTED", "DECLINED", "TENTATIVE" or "NEEDS-ACTION"
    bool isSender = false;  // of a meeting: written on one line
};

struct CalendarEvent {
    enum Method { Request, Reply, Counter, Cancel };  // Counter proposes another time
    Method method = Request;
    QString UID;
    QString occurrence;  // of a series: the one that the text is about; empty for all of them
    int sequence = 0;    // counts the changes that the organizer has made
    QString summary, location, description;
    QString organizer;  // the mail address in lower case; empty when the text names none
    QVector<Attendee> attendees;
    QDateTime start, end;   // instants that read as the user's clock
    QDateTime stamp;        // invalid when the text has none
    bool allDay = false;    // from the first to the last day, both included, 00:00 to 23:59
    bool floating = false;  // of no zone: the same time of day wherever the user is
};

// The text of a request, a reply or a cancellation, and what it is called in a mail
QString calendarText(const CalendarEvent &event);
inline const QString calendarFile = "KavettaMeetingRequest.ics";

QString calendarTime(const QDateTime &moment);  // "20240105T140000Z"

// The first event of a text from outside. Throws a Failure when there is none, or when a request has no date. What a
// text leaves out is empty; an event without an end lasts as long as it says, or not at all.
CalendarEvent readCalendar(const QString &text, const Zone &zone);

// What an answer says for the one who sent the mail: the status of this attendee, else that of the first one.
QString answerOf(const CalendarEvent &reply, const QString &senderAddress);

// The columns of TIMObj that hold the times of a received event. The days are those of the user's clock; the times of
// day are UTC, or local where timTZ is "NonCUTBased".
struct StoredTimes {
    int timYear, timMonth, timDay;
    QString timStartDate, timEndDate, timStartTime, timEndTime;
    QString timTZ;
    QString timDateSend;  // empty without a stamp
};
StoredTimes storedTimes(const CalendarEvent &event, const Zone &zone);
