#include "core/time_item.h"

#include <QLocale>
#include <QRegularExpression>
#include <QSqlQuery>
#include <algorithm>

#include "core/belongings.h"
#include "core/days.h"
#include "core/ical.h"
#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/secrets.h"

namespace {

QString dateText(const QDate &day) { return QLocale::c().toString(day, "yyyyMMdd"); }
QDate dateOf(const QString &stored) { return QDate::fromString(stored.left(8), "yyyyMMdd"); }

// Rows that may hold something from :from to :to. Other digits than Latin ones sort behind them.
const QString between =
    " from TIMObj where substr(timStartDate, 1, 8)<=:to and "
    "max(substr(timStartDate, 1, 8), substr(timEndDate, 1, 8))>=:from or timStartDate>':' ";

const QString ownUID = "KavettaTIM";

// Earlier versions kept no place with the times of the user's own items, but took the hours as he had typed them. They
// ended an item on its first day, though it had further ones.
bool isOfEarlierVersion(const QSqlQuery &row) {
    // Received ones have seconds.
    return row.value("timUID").toString().startsWith(ownUID) && row.value("timTZ").toString().count(',') == 1 &&
           row.value("timStartTime").toString().size() == 4;
}

// Stored times are UTC, on a day of the zone that is kept with them. Those of new items, of whole days and of some
// invitations are the user's own, wherever he is.
Times readTimes(const QSqlQuery &row, const Zone &zone) {
    // Older versions stored dates in the digits of the user's language.
    const auto text = [&row](const char *column) { return withLatinDigits(row.value(column).toString()); };
    const QString startTime = text("timStartTime"), endTime = text("timEndTime"), timTZ = text("timTZ");
    const bool allDay = startTime.startsWith("000000") && endTime.startsWith("235959");
    const bool isLocal = allDay || timTZ == "NonCUTBased" || timTZ == "_none_";
    const bool isTyped = isOfEarlierVersion(row);
    const Zone place = isLocal ? zone : zone.named(timTZ);
    const auto read = [&](const QDate &day, QString stored) {
        const QTime time = QTime::fromString(stored.remove(':').left(4), "HHmm");
        return isLocal ? place.at(day, time) : isTyped ? place.fromTyped(day, time) : place.fromStored(day, stored);
    };
    const QDate first = dateOf(text("timStartDate")), last = dateOf(text("timEndDate"));
    return {read(first, startTime), read(last.isValid() ? last : first, endTime), place};
}

Values dayColumns(const Times &times) {
    const QDate first = times.first();
    return {{"timYear", first.year()},
            {"timMonth", first.month()},
            {"timDay", first.day()},
            {"timStartDate", dateText(first)},
            {"timEndDate", dateText(qMax(first, times.ends.date()))}};
}

Values timeColumns(const Times &times) {
    const bool allDay = times.starts.time() == QTime(0, 0) && times.ends.time() == QTime(23, 59);
    return dayColumns(times) + Values{{"timStartTime", allDay ? "000000" : times.place.stored(times.starts)},
                                      {"timEndTime", allDay ? "235959" : times.place.stored(times.ends)},
                                      {"timTZ", times.place.name()}};
}

// What the rows of all days have in common
Values sharedColumns(const TimeItem &item) {
    return {{"timEntryType", item.timEntryType}, {"timStatus", item.timStatus},     {"timLocation", item.timLocation},
            {"timOrganizer", item.timOrganizer}, {"timToList", item.timToList},     {"timSendByID", item.timSendByID},
            {"timDateSend", item.timDateSend},   {"timTextBody", item.timTextBody}, {"timHTMLBody", item.timHTMLBody}};
}

// What every new row holds, and nobody has a use for yet
const Values unused = {{"timFormat", "ical"},          {"timCurrency", "_none_"},      {"timVAT", "_none_"},
                       {"timAttachmentIDs", "_none_"}, {"timBodyFormat", "emailhtml"}, {"timData", "_none_"}};

// How many further days an item of an earlier version has, without those that the user has changed or moved
int daysBehindFirst(Database &db, int DBID) {
    const QVector<Row> days = db.rows(
        "select distinct day.timStartDate from TIMObj as item cross join TIMObj as day on day.timProjectID=item.timID "
        "where item.timID=:DBID and item.timProjectID=item.timID and item.timEndDate=item.timStartDate and "
        "day.timStartDate>=item.timStartDate and "
        "(day.timStartTime, day.timEndTime, day.timLocation, day.timStatus, day.timHTMLBody)="
        "(item.timStartTime, item.timEndTime, item.timLocation, item.timStatus, item.timHTMLBody) "
        "order by day.timStartDate",
        {{"DBID", DBID}});
    const auto day = [&](int number) { return dateOf(days[number][0].toString()); };
    int last = 0;
    while (last + 1 < days.size() && day(last + 1) == day(0).addDays(last + 1)) ++last;
    return last;
}

// An invitation's own calendar text is kept for the answers to it.
void forgetWords(Database &db, int DBID) {
    const Values item = {{"DBID", DBID}};
    static const QRegularExpression words(
        "^(DESCRIPTION|COMMENT|X-ALT-DESC)\\b.*\n([ \t].*\n)*",
        QRegularExpression::MultilineOption | QRegularExpression::CaseInsensitiveOption);
    const QString known = db.value("select timData from TIMObj where timID=:DBID", item).toString();
    const QString kept = QString(known).remove(words);
    if (kept != known) db.run("update TIMObj set timData=:kept where timID=:DBID", item + Values{{"kept", kept}});
}

// Whoever could come then may not be able to now, so an answer goes on telling what it was for.
QVector<Object> dateAnswers(Database &db, int meeting, const QDateTime &starts) {
    static const QRegularExpression undated("^(Accepted|Declined|Tentatively accepted) by .*(?<!, \\d\\d:\\d\\d)$");
    QVector<Object> renamed;
    for (const Row &row : db.rows("select timID, timSubject from TIMObj where timBelongsToID=:meeting and "
                                  "coalesce(timStartDate, '')='' order by timID",
                                  {{"meeting", meeting}})) {
        const QString answer = row["timSubject"].toString();
        if (!answer.contains(undated)) continue;
        renamed << Object{row["timID"].toInt(), meeting, Entry::TimeItem, answer + answeredTime(starts)};
        db.update("TIMObj", {"timID", renamed.last().id}, {{"timSubject", renamed.last().name}});
    }
    return renamed;
}

// Calendars of guests take no time with a lower number than they know. The user's own meetings have no calendar text of
// an organizer, only this line of it.
void countMove(Database &db, int DBID) {
    db.run(
        "update TIMObj set timData='SEQUENCE:' || (max(2, cast(substr(timData, 10) as integer)) + 1) "
        "where timID=:DBID and timData not like '%BEGIN:%'",
        {{"DBID", DBID}});
}

}  // namespace

bool guestsComeTo(Database &db, const QVector<Object> &objects) {
    QSet<int> ids;
    for (const Object &object : objects)
        if (object.type == Entry::TimeItem) ids << object.id;
    if (ids.isEmpty()) return false;
    const QString meetings =
        "select distinct timUID, timToList from TIMObj where timEntryType='MeetingRequest' and timUID<>'' and "
        "max(timStartDate, timEndDate)>=:today and timID in " +
        idSet(db, "Meetings", ids);
    for (const Row &meeting : db.rows(meetings, {{"today", dateText(QDate::currentDate())}})) {
        QString calendar;
        int latest = 0;
        // What was sent belongs to one of the guests. One question for all of them would read every mail.
        for (const Row &guest : db.rows("select mcID from MailContacts where mcMailAddress<>'' and "
                                        "instr(lower(:people), lower(mcMailAddress))",
                                        {{"people", meeting["timToList"]}}))
            for (const Row &sent :
                 db.rows("select moID, binData from MailObj cross join binObj on binBelongsToID=moID "
                         "where moBelongsToID=:guest and moMStatus='S' and binDisplayName=:name and "
                         "instr(binData, :UID)",
                         {{"guest", guest["mcID"]}, {"name", calendarFile}, {"UID", meeting["timUID"]}}))
                if (sent["moID"].toInt() > latest) {
                    latest = sent["moID"].toInt();
                    calendar = sent["binData"].toString();
                }
        if (latest && readCalendar(calendar, Zone()).method == CalendarEvent::Request) return true;
    }
    return false;
}

QString calledOff(const QString &subject, bool isOff) {
    static const QString mark = "Cancelled: ";
    QString name = QString(subject).remove(mark);
    return isOff ? name.insert(name.size() - readDatedName(name).name.size(), mark) : name;
}

DatedName readDatedName(const QString &subject) {
    static const QRegularExpression front("^(\\d{4} [A-Z][a-z]{2}) 0?(\\d{1,2}), *");
    const QRegularExpressionMatch match = front.match(subject);
    const QDate day = QLocale::c().toDate(match.captured(1) + ' ' + match.captured(2), "yyyy MMM d");
    return {day, day.isValid() ? subject.mid(match.capturedEnd()) : subject};
}

QString datedName(const QDate &day, const QString &name) { return QLocale::c().toString(day, "yyyy MMM dd, ") + name; }
QString invitedName(const QDate &day, const QString &name) { return QLocale::c().toString(day, "yyyy MMM d, ") + name; }

QString answeredTime(const QDateTime &starts) { return QLocale::c().toString(starts, " 'for' yyyy MMM dd, HH:mm"); }

std::optional<TimeItem> readTimeItem(Database &db, int DBID, const Zone &zone) {
    if (isRoot(DBID)) return {};
    std::optional<TimeItem> found;
    db.each(
        "select * from TIMObj where timID=coalesce((select invitation.timID from TIMObj as answer join TIMObj as "
        "invitation on invitation.timID=answer.timBelongsToID where answer.timID=:DBID and answer.timStartDate=''), "
        ":DBID)",
        {{"DBID", DBID}}, [&](const QSqlQuery &row) {
            const auto text = [&row](const char *column) { return row.value(column).toString(); };
            TimeItem &item = found.emplace();
            item.timID = row.value("timID").toInt();
            if (!text("timEntryType").isEmpty() && !text("timStatus").isEmpty()) {
                item.timEntryType = text("timEntryType");
                item.timStatus = text("timStatus");
            }
            item.timSubject = text("timSubject");
            item.timLocation = text("timLocation");
            // Some were stored as a list of one: "['ann@x.org',]"
            item.timOrganizer = text("timOrganizer").remove(',').remove(QRegularExpression("^[\\[\\]']+|[\\[\\]']+$"));
            item.timSendByID = text("timSendByID");
            item.timReceivedByID = text("timReceivedByID");
            item.timToList = text("timToList");
            item.timDateSend = text("timDateSend");
            item.timTextBody = text("timTextBody");
            item.timHTMLBody = text("timHTMLBody");
            item.timUID = text("timUID");
            const Times times = readTimes(row, zone);
            item.starts = zone.local(times.starts);
            item.ends = zone.local(times.ends);
            item.place = times.place;
            if (isOfEarlierVersion(row))
                item.ends = zone.at(item.ends.date().addDays(daysBehindFirst(db, item.timID)), item.ends.time());
        });
    return found;
}

Object addTimeItem(Database &db, int parent, const TimeItem &item) {
    return db.transaction([&] {
        const int id = SetIDToUse(db);
        return addObject(db, parent, Entry::TimeItem, item.timSubject,
                         sharedColumns(item) + dayColumns({item.starts, item.ends, {}}) + unused +
                             Values{{"timID", id},
                                    {"timBelongsToID", Root::TimeItems},
                                    {"timProjectID", id},
                                    {"timProjectName", readDatedName(item.timSubject).name},
                                    {"timDependsOn", id},
                                    {"timTZ", "_none_"},
                                    {"timStartTime", QLocale::c().toString(item.starts, "HHmm")},
                                    {"timEndTime", QLocale::c().toString(item.ends, "HHmm")},
                                    {"timDateReceived", item.timDateSend},
                                    {"timReceivedByID", item.timReceivedByID},
                                    {"timUID", item.timUID}});
    });
}

void encryptTexts(Database &db, int DBID, const QString &secret) {
    db.transaction([&] {
        const Row item = db.row("select timProjectID, timHTMLBody from TIMObj where timID=:DBID", {{"DBID", DBID}});
        for (const Row &day : db.rows(
                 "select timID from TIMObj where timID=:DBID or (timProjectID in (:DBID, :item) and timHTMLBody=:html)",
                 {{"DBID", DBID}, {"item", item["timProjectID"]}, {"html", item["timHTMLBody"]}})) {
            db.update("TIMObj", {"timID", day["timID"]}, {{"timTextBody", secret}, {"timHTMLBody", secret}});
            forgetWords(db, day["timID"].toInt());
        }
    });
}

static void changeRow(Database &db, const TimeItem &before, const TimeItem &now) {
    db.update("TIMObj", {"timID", now.timID},
              sharedColumns(now) + timeColumns(timesOf(now)) +
                  Values{{"timType", Entry::TimeItem}, {"timSubject", now.timSubject}});
    if (Encrypt::isEncrypted(now.timHTMLBody.toUtf8())) forgetWords(db, now.timID);
    if (timesOf(now) != timesOf(before)) countMove(db, now.timID);
}

static Object addDay(Database &db, const TimeItem &whole, const TimeItem &day, int owner) {
    return addObject(db, whole.timID, Entry::TimeItem, day.timSubject,
                     sharedColumns(day) + timeColumns(timesOf(day)) + unused +
                         Values{{"timBelongsToID", owner},
                                {"timProjectID", whole.timID},
                                {"timProjectName", whole.timSubject},
                                {"timDependsOn", whole.timID},
                                {"timDateReceived", day.timDateSend},
                                {"timReceivedByID", day.timSendByID},
                                {"timUID", whole.timUID}});
}

// The whole in front, the others by its clock: whole days are the same on any
static QVector<TimeItem> readDays(Database &db, int DBID, const Zone &zone) {
    QVector<TimeItem> days;
    for (const int timID : daysOf(db, DBID))
        if (const auto day = readTimeItem(db, timID, days.isEmpty() ? zone : days[0].place)) days << *day;
    return days;
}

std::optional<ChangedDays> saveTimeItem(Database &db, TimeItem &item, const Zone &zone) {
    return db.transaction([&]() -> std::optional<ChangedDays> {
        const auto shown = readTimeItem(db, item.timID, zone);
        if (!shown) return {};
        if (!item.starts.isValid()) throw Failure("This item has no date yet. Enter when it starts, then save it.");
        item.place = zone;
        const QVector<TimeItem> days = readDays(db, shown->timID, zone);
        const Plan plan = planDays(days, *shown, item);

        ChangedDays changed;
        int owner = days[0].timID;
        for (const TimeItem &row : plan.rows) {
            const auto before =
                std::find_if(days.begin(), days.end(), [&](auto &day) { return day.timID == row.timID; });
            if (before == days.end()) {
                changed.added << addDay(db, plan.rows[0], row, owner);
                owner = changed.added.last().id;
                continue;
            }
            changeRow(db, *before, row);
            if (row.starts != before->starts) changed.renamed += dateAnswers(db, row.timID, before->starts);
            if (row.timID != plan.changed && row.timSubject != before->timSubject)
                changed.renamed << Object{row.timID, days[0].timID, Entry::TimeItem, row.timSubject};
        }
        for (const TimeItem &day : plan.left)
            changed.left << Object{day.timID, days[0].timID, Entry::TimeItem, day.timSubject};
        item = *readTimeItem(db, plan.changed, zone);
        return changed;
    });
}

QVector<Object> renameTimeItem(Database &db, int DBID, const QString &subject) {
    const auto subjectOf = [&](int timID) {
        return db.value("select timSubject from TIMObj where timID=:timID", {{"timID", timID}}).toString();
    };
    const QString known = subjectOf(DBID);
    QVector<Object> changed;
    for (const int day : daysOf(db, DBID)) {
        const QString old = subjectOf(day), name = day == DBID ? subject : renamed(old, known, subject);
        if (name == old) continue;
        if (day != DBID) changed << Object{day, 0, Entry::TimeItem, name};
        db.update("TIMObj", {"timID", day}, {{"timSubject", name}});
    }
    return changed;
}

QVector<int> daysOf(Database &db, int DBID) {
    // A day whose first one was deleted, or didn't come in its package, is itself the first of those that it gets.
    const QVariant first = db.value(
        "select coalesce(first.timID, day.timID) from TIMObj as day left join TIMObj as first on "
        "first.timID=day.timProjectID where day.timID=:DBID",
        {{"DBID", DBID}});
    QVector<int> days;
    for (const Row &day :
         db.rows("select timID from TIMObj where timID=:first or timProjectID=:first order by timID<>:first, timID",
                 {{"first", first}}))
        days << day[0].toInt();
    return days;
}

void endWithoutDay(Database &db, int DBID) {
    if (daysOf(db, DBID).value(0, DBID) == DBID) return;  // an answer is no day of the meeting, though it opens it
    const QVector<TimeItem> days = readDays(db, DBID, Zone::of(db));
    changeRow(db, days[0], withoutDay(days, DBID));
}

int countMoves(Database &db, const TimeItem &item) {
    static const QRegularExpression sequence("^SEQUENCE:(\\d+)", QRegularExpression::MultilineOption);
    const QString calendar =
        db.value(
              "select timData from TIMObj where timUID=:UID order by "  // a package can have brought a copy
              "timProjectID<>(select timProjectID from TIMObj where timID=:timID), timProjectID<>timID, timID",
              {{"UID", item.timUID}, {"timID", item.timID}})
            .toString();
    return sequence.match(calendar).captured(1).toInt();
}

void tellApart(Database &db, TimeItem &day) {
    const QString mark = '-' + QString::number(day.timID);
    if (daysOf(db, day.timID).value(0) == day.timID || day.timUID.endsWith(mark)) return;
    day.timUID += mark;
    db.update("TIMObj", {"timID", day.timID}, {{"timUID", day.timUID}});
}

// An item whose further days have rows of their own stands on its first one.
static const QString hasDays = "timID in (select timProjectID from TIMObj where timProjectID<>timID) as hasDays";
static Times timesInCalendar(const QSqlQuery &row, const Zone &zone) {
    const Times times = readTimes(row, zone).in(zone);
    const bool isFirstDay = row.value("hasDays").toBool() && times.first().daysTo(times.last()) <= mostDays;
    return isFirstDay ? times.on(times.first()) : times;
}

QVector<DayEntry> timeItemsOf(Database &db, const QDate &day, const Zone &zone) {
    QVector<DayEntry> entries;
    // Where the items were entered, it can have been the day before or after.
    db.each("select *, " + hasDays + between + "order by rowid",
            {{"from", dateText(day.addDays(-1))}, {"to", dateText(day.addDays(1))}}, [&](const QSqlQuery &row) {
                const Times times = timesInCalendar(row, zone);
                if (!times.starts.isValid() || !times.covers(day)) return;
                const Times hours = times.on(day);
                entries << DayEntry{row.value("timID").toInt(), row.value("timSubject").toString(), hours.starts.time(),
                                    hours.ends.time()};
            });
    return entries;
}

QSet<QDate> daysWithItems(Database &db, int year, int month, const Zone &zone) {
    // More than two weeks around the month, nobody sees.
    const QDate from = QDate(year, month, 1).addDays(-14), to = from.addDays(14 + 31 + 14);
    QSet<QDate> days;
    const QString stored =
        "select distinct timStartDate, timStartTime, timEndDate, timEndTime, timTZ, substr(timUID, 1, 10) as timUID, ";
    db.each(stored + hasDays + between, {{"from", dateText(from)}, {"to", dateText(to)}}, [&](const QSqlQuery &row) {
        const Times times = timesInCalendar(row, zone);
        if (!times.starts.isValid()) return;
        for (QDate day = qMax(times.first(), from); day <= qMin(times.last(), to); day = day.addDays(1))
            if (times.covers(day)) days << day;
    });
    return days;
}
