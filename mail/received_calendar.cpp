// What received invitations, their changes and the answers to them do to the user's appointments
#include <QRegularExpression>
#include <QTextDocument>

#include "core/ical.h"
#include "core/kinds.h"
#include "core/long_text.h"
#include "core/names.h"
#include "core/references.h"
#include "core/richtext.h"
#include "core/time_item.h"
#include "core/zone.h"
#include "mail/contacts.h"
#include "mail/received.h"

namespace {

// Some programs write HTML there. A click in it opens no file, and an answer to it sends none of the user's pictures.
QString htmlOf(const QString &description) {
    if (!Qt::mightBeRichText(description))
        return Qt::convertFromPlainText(shortened(description, TextForm::Plain), Qt::WhiteSpaceNormal);
    const QString page = shortened(description, TextForm::Html);
    return Received::ApplyFontReplacement(withoutObjects(page, Pictures::Enclosed), {});
}

// An organizer counts the changes. Not everybody does, so their time decides as well.
bool isOlder(const CalendarEvent &event, const CalendarEvent &known) {
    if (event.sequence != known.sequence) return event.sequence < known.sequence;
    return event.stamp.isValid() && known.stamp.isValid() && event.stamp < known.stamp;
}

// What the organizer has changed. All else stays as the user has it.
void follow(TimeItem &item, const CalendarEvent &event, const CalendarEvent &known) {
    if (event.start != known.start || event.end != known.end) {
        item.starts = event.start;
        item.ends = event.end;
        item.timStatus = "Pending";  // who could come then may not be able to now
    }
    if (event.location != known.location) item.timLocation = event.location;
    const QString before = readDatedName(known.summary).name, now = readDatedName(event.summary).name,
                  name = readDatedName(item.timSubject).name;
    if (!before.isEmpty() && !now.isEmpty())
        item.timSubject = item.timSubject.chopped(name.size()) + QString(name).replace(before, now);
    if (event.description != known.description && wordsOf(item.timHTMLBody) == wordsOf(htmlOf(known.description))) {
        item.timTextBody = event.description;
        item.timHTMLBody = htmlOf(event.description);
    }
}

// What a guest answers, as the tree tells it below the meeting; empty for what is no answer
QString answerText(const CalendarEvent &event, const TimeItem &meeting, const QString &sender, const QString &name) {
    static const QHash<QString, QString> answers = {
        {"ACCEPTED", "Accepted"}, {"DECLINED", "Declined"}, {"TENTATIVE", "Tentatively accepted"}};
    const QString time = event.start.isValid() ? QLocale::c().toString(event.start, " yyyy MMM dd, HH:mm") : QString();
    if (event.method == CalendarEvent::Counter)
        return "New time proposed by " + name + (time.isEmpty() ? "" : ':' + time);
    const QString answer = answers.value(answerOf(event, sender));
    if (answer.isEmpty()) return {};
    const bool isForOtherDate =
        event.allDay ? event.start.date() != meeting.starts.date() : !event.floating && event.start != meeting.starts;
    return answer + " by " + name + (isForOtherDate && !time.isEmpty() ? answeredTime(event.start) : "");
}

}  // namespace

void Received::Inbox::storeCalendar(const Mail &mail, int contact, const QString &toList) {
    const Message &message = mail.message;
    const QString sender = message.sender.address.toLower(),
                  name = AddressBook(db).shownName({readContact(db, contact)->NickName, sender});
    const Zone zone = Zone::of(db);
    CalendarEvent event;
    try {
        event = readCalendar(message.calendar, zone);
    } catch (const Failure &) {
        add(Root::TimeItems, -1, Entry::TimeItem, "ERROR in meeting/invitation from " + name);
        return;
    }
    if (event.organizer.isEmpty() && event.method != CalendarEvent::Reply) event.organizer = sender;

    if (event.method == CalendarEvent::Reply || event.method == CalendarEvent::Counter) {
        const int invitation = db.value(
                                     "select timID from TIMObj where timUID = :UID and timUID <> ''"
                                     " order by timProjectID <> timID, timID limit 1",
                                     {{"UID", event.UID}})
                                   .toInt();
        if (const auto meeting = items.contains(invitation) ? readTimeItem(db, invitation, zone) : std::nullopt) {
            const QString answer = answerText(event, *meeting, sender, name);
            if (!answer.isEmpty()) storeAnswer(invitation, answer, sender);
            return;
        }
        const bool isDeclined = event.method == CalendarEvent::Reply && answerOf(event, sender) == "DECLINED";
        if (!isDeclined || !event.start.isValid()) return;
    } else if (changeMeeting(event, message.calendar, sender, contact) || event.method == CalendarEvent::Cancel) {
        return;
    }

    const StoredTimes times = storedTimes(event, zone);
    // Kavetta's own invitations begin with their day, and the item gets that of this user's clock.
    const QString summary = readDatedName(event.summary.trimmed().isEmpty() ? mail.subject : event.summary).name;
    const QString organizer = event.organizer.isEmpty() ? sender : event.organizer;
    const QString timSubject = invitedName(event.start.date(), summary);
    const QDateTime sent = message.date.isValid() ? message.date : QDateTime::currentDateTime();
    const int id = newID();
    db.insert("TIMObj", {{"timID", id},
                         {"timType", Entry::TimeItem},
                         {"timBelongsToID", contact},
                         {"timEntryType", "MeetingRequest"},
                         {"timFormat", "ical"},
                         {"timProjectID", id},
                         {"timProjectName", summary},
                         {"timDependsOn", id},
                         {"timStatus", "Pending"},
                         {"timYear", times.timYear},
                         {"timMonth", times.timMonth},
                         {"timDay", times.timDay},
                         {"timStartDate", times.timStartDate},
                         {"timEndDate", times.timEndDate},
                         {"timLocation", event.location},
                         {"timTZ", times.timTZ},
                         {"timStartTime", times.timStartTime},
                         {"timEndTime", times.timEndTime},
                         {"timCurrency", "_none_"},
                         {"timVAT", "_none_"},
                         {"timOrganizer", organizer},
                         {"timSubject", timSubject},
                         {"timDateSend", times.timDateSend.isEmpty() ? calendarTime(sent) : times.timDateSend},
                         {"timDateReceived", now},
                         {"timToList", QString(toList).remove(QRegularExpression(";+$"))},
                         {"timSendByID", sender},
                         {"timReceivedByID", address},
                         {"timAttachmentIDs", "_none_"},
                         {"timBodyFormat", "emailhtml"},
                         {"timTextBody", event.description},
                         {"timHTMLBody", htmlOf(event.description)},
                         {"timUID", event.UID},
                         {"timData", message.calendar}});
    // Whoever sends an invitation can name anybody as its organizer.
    const QString sentBy =
        organizer.compare(sender, Qt::CaseInsensitive) == 0 ? "" : ", sent by " + withAddress({}, sender);
    add(Root::TimeItems, id, Entry::TimeItem, timSubject + " Requested by " + withAddress({}, organizer) + sentBy);
}

// It stands on no day and leads to the invitation.
void Received::Inbox::storeAnswer(int invitation, const QString &name, const QString &sender) {
    const int id = newID();
    db.insert("TIMObj", {{"timID", id},
                         {"timType", Entry::TimeItem},
                         {"timBelongsToID", invitation},
                         {"timProjectID", id},
                         {"timSubject", name},
                         {"timSendByID", sender},
                         {"timReceivedByID", address}});
    add(invitation, id, Entry::TimeItem, name);
}

// True when the event is about a meeting that is there already. It follows its organizer and nobody else.
bool Received::Inbox::changeMeeting(const CalendarEvent &event, const QString &text, const QString &sender,
                                    int contact) {
    if (event.UID.isEmpty()) return false;
    const Zone zone = Zone::of(db);
    const bool isOff = event.method == CalendarEvent::Cancel;
    bool isKnown = false;
    for (const Row &row : db.rows("select timID, timBelongsToID, timData from TIMObj where timUID = :UID"
                                  " and timProjectID = timID order by timID",
                                  {{"UID", event.UID}})) {
        auto item = readTimeItem(db, row["timID"].toInt(), zone);
        const bool isOrganizer = item && item->timOrganizer.toLower() == event.organizer &&
                                 (sender == event.organizer || contact == row["timBelongsToID"].toInt());
        if (!isOrganizer) continue;
        CalendarEvent known;
        try {
            known = readCalendar(row["timData"].toString(), zone);
        } catch (const Failure &) {
            return true;  // the user's own meeting, to which he has invited himself
        }
        // One day of a series, or all the others. An organizer who calls the series off means the days that he has
        // moved, too. Calling off its first day counts, as that is the one which the calendar shows.
        const bool isSame = event.occurrence == known.occurrence;
        if (!isSame && !(isOff && (event.occurrence.isEmpty() || event.start == known.start))) continue;
        isKnown = true;
        if (isSame && isOlder(event, known)) continue;

        const QString before = item->timSubject;
        item->timSubject = calledOff(item->timSubject, isOff);
        if (!isOff) follow(*item, event, known);
        item->timDateSend = storedTimes(event, zone).timDateSend;
        if (isSame)
            db.run("update TIMObj set timData = :text where timID = :id", {{"text", text}, {"id", item->timID}});
        const auto days = saveTimeItem(db, *item, zone);
        rename(item->timID, before, item->timSubject);
        for (const Object &day : days->added) add(day.parent, day.id, day.type, day.name, "_tim.png");
        for (const Object &day : days->renamed) rename(day.id, {}, day.name);
        for (const Object &day : days->left) {
            if (holdsOthers(day.id)) continue;
            removeItem(day.id);
            removeObjects(db, {day});
        }
    }
    return isKnown;
}

void Received::Inbox::rename(int id, const QString &from, const QString &to) { renamed << NewName{id, from, to}; }

bool Received::Inbox::holdsOthers(int id) {
    return !db.row("select 1 from TreeItems where tiBelongsToID = :id", {{"id", id}}).isEmpty();
}
