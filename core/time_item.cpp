#include "core/time_item.h"

#include <QLocale>
#include <QRegularExpression>
#include <QSqlQuery>
#include <algorithm>

#include "core/belongings.h"
#include "core/ical.h"
#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/secrets.h"
#include "core/zone.h"

namespace {

// Longer items stand in the tree once.
const int mostDays = 366;

QString dateText(const QDate &day) { return QLocale::c().toString(day, "yyyyMMdd"); }
QDate dateOf(const QString &stored) { return QDate::fromString(stored.left(8), "yyyyMMdd"); }

// Rows that may hold something from :from to :to. Other digits than Latin ones sort behind them.
const QString between =
    " from TIMObj where substr(timStartDate, 1, 8)<=:to and "
    "max(substr(timStartDate, 1, 8), substr(timEndDate, 1, 8))>=:from or timStartDate>':' ";

const QTime morning(0, 0), midnight(23, 59);
const QString ownUID = "KavettaTIM";

struct Hours {
    QTime from, to;
    bool operator==(const Hours &other) const { return from == other.from && to == other.to; }
};

struct Times {
    QDateTime starts, ends;
    bool isLocal = false;  // the same on the clock wherever the user is

    QDate first() const { return starts.date(); }
    QDate last() const {
        const bool endsAtMidnight = ends.time() == morning && starts < ends;
        return qMax(first(), ends.date().addDays(endsAtMidnight ? -1 : 0));
    }
    bool covers(const QDate &day) const { return first() <= day && day <= last(); }
    // A fair is open at the same hours every day. What ends earlier in the day than it started goes on at night.
    Hours hoursOn(const QDate &day) const {
        if (first() == last() || starts.time() < ends.time()) return {starts.time(), ends.time()};
        const bool oneNight = first().addDays(1) == last();
        return {day > first() ? morning : starts.time(), day == last() || oneNight ? ends.time() : midnight};
    }
    Times in(const Zone &zone) const { return {zone.local(starts), zone.local(ends)}; }
};

// Stored times are UTC, on a day of the zone that is kept with them. Those of new items, of whole days and of some
// invitations are the user's own, wherever he is.
Times timesOf(const QSqlQuery &row, const Zone &zone) {
    // Older versions stored dates in the digits of the user's language.
    const auto text = [&row](const char *column) { return withLatinDigits(row.value(column).toString()); };
    const QString startTime = text("timStartTime"), endTime = text("timEndTime"), timTZ = text("timTZ");
    const bool allDay = startTime.startsWith("000000") && endTime.startsWith("235959");
    const bool isLocal = allDay || timTZ == "NonCUTBased" || timTZ == "_none_";
    const Zone home = zone.named(timTZ);
    // Received ones have seconds, and true UTC.
    const bool isTyped = text("timUID").startsWith(ownUID) && timTZ.count(',') == 1 && startTime.size() == 4;
    const auto read = [&](const QDate &day, QString stored) {
        const QTime time = QTime::fromString(stored.remove(':').left(4), "HHmm");
        if (isLocal) return zone.at(day, time);
        return zone.local(isTyped ? home.fromTyped(day, time) : home.fromStored(day, time));
    };
    const QDate first = dateOf(text("timStartDate")), last = dateOf(text("timEndDate"));
    return {read(first, startTime), read(last.isValid() ? last : first, endTime), isLocal};
}

Values dayColumns(const Times &times) {
    const QDate first = times.first();
    return {{"timYear", first.year()},
            {"timMonth", first.month()},
            {"timDay", first.day()},
            {"timStartDate", dateText(first)},
            {"timEndDate", dateText(qMax(first, times.ends.date()))}};
}

QString timeText(const QTime &time) { return QLocale::c().toString(time, "HHmm"); }

Values timeColumns(const Times &times, const Zone &zone) {
    const bool allDay = times.starts.time() == morning && times.ends.time() == midnight;
    return dayColumns(times) + Values{{"timStartTime", allDay ? "000000" : timeText(times.starts.toUTC().time())},
                                      {"timEndTime", allDay ? "235959" : timeText(times.ends.toUTC().time())},
                                      {"timTZ", zone.name()}};
}

QString nameOf(const QString &subject) { return readDatedName(subject).name; }

// What the rows of all days have in common
Values sharedColumns(const TimeItem &item) {
    return {{"timEntryType", item.timEntryType}, {"timStatus", item.timStatus},     {"timLocation", item.timLocation},
            {"timOrganizer", item.timOrganizer}, {"timToList", item.timToList},     {"timSendByID", item.timSendByID},
            {"timDateSend", item.timDateSend},   {"timTextBody", item.timTextBody}, {"timHTMLBody", item.timHTMLBody}};
}

// What every new row holds, and nobody has a use for yet
const Values unused = {{"timFormat", "ical"},          {"timCurrency", "_none_"},      {"timVAT", "_none_"},
                       {"timAttachmentIDs", "_none_"}, {"timBodyFormat", "emailhtml"}, {"timData", "_none_"}};

// One of the further days of an item
struct Day {
    TimeItem item;
    QDate date;  // where it was entered
    bool hasOwnHours, hasOwnText;
    bool isOwn;  // the user has changed it, so it neither goes nor moves with the item
};

QVector<Day> furtherDays(Database &db, const TimeItem &item, const Times &times, const Zone &zone) {
    QVector<Day> days;
    for (const Row &row : db.rows("select timID from TIMObj where timProjectID=:item and timID<>:item and "
                                  "timType=:type order by timStartDate, timID",
                                  {{"item", item.timID}, {"type", Entry::TimeItem}})) {
        const auto day = readTimeItem(db, row["timID"].toInt(), zone);
        if (!day || day->timID == item.timID) continue;
        const Times hours = Times{day->starts, day->ends}.in(zone.named(day->timTZ));
        const QDate date = hours.first();
        const bool hasOwnHours = hours.last() != date || !(hours.hoursOn(date) == times.hoursOn(date));
        const bool hasOwnText = day->timHTMLBody != item.timHTMLBody;
        const auto words = [](const TimeItem &of) {
            return QStringList{of.timStatus, of.timEntryType, of.timLocation, of.timOrganizer, of.timToList};
        };
        const bool isOwn = hasOwnHours || hasOwnText || words(*day) != words(item) || !times.covers(date) ||
                           nameOf(day->timSubject) != nameOf(item.timSubject);
        days << Day{*day, date, hasOwnHours, hasOwnText, isOwn};
    }
    // They keep their dates, and the others take those that are left.
    std::stable_partition(days.begin(), days.end(), [](const Day &day) { return day.isOwn; });
    return days;
}

// Earlier versions ended an item on its first day, though it had further ones: how many these are, without those that
// the user has changed or moved.
int daysBehindFirst(Database &db, int DBID) {
    const QVector<Row> days = db.rows(
        "select distinct day.timStartDate from TIMObj as item cross join TIMObj as day on day.timProjectID=item.timID "
        "where item.timID=:DBID and item.timProjectID=item.timID and item.timEndDate=item.timStartDate and "
        "item.timUID like :own and item.timTZ not like '%,%,%' and day.timStartDate>=item.timStartDate and "
        "(day.timStartTime, day.timEndTime, day.timLocation, day.timStatus, day.timHTMLBody)="
        "(item.timStartTime, item.timEndTime, item.timLocation, item.timStatus, item.timHTMLBody) "
        "order by day.timStartDate",
        {{"DBID", DBID}, {"own", ownUID + '%'}});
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

// What the user has changed on that day alone stays.
Values changesOf(const Day &day, const TimeItem &before, const TimeItem &item) {
    const Values here = sharedColumns(day.item), old = sharedColumns(before), now = sharedColumns(item);
    Values changes;
    for (int i = 0; i < now.size(); ++i)
        if (here[i] == old[i] && !(day.hasOwnText && now[i].first.endsWith("Body"))) changes << now[i];
    return changes;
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
            const Times times = timesOf(row, zone);
            item.starts = times.starts;
            item.ends = times.ends;
            if (!times.isLocal) item.timTZ = text("timTZ");
        });
    if (const int further = found ? daysBehindFirst(db, found->timID) : 0)
        found->ends = zone.at(found->ends.date().addDays(further), found->ends.time());
    return found;
}

Object addTimeItem(Database &db, int parent, const TimeItem &item) {
    return db.transaction([&] {
        const int id = SetIDToUse(db);
        const QString name = nameOf(item.timSubject);
        return addObject(db, parent, Entry::TimeItem, item.timSubject,
                         sharedColumns(item) + dayColumns({item.starts, item.ends}) + unused +
                             Values{{"timID", id},
                                    {"timBelongsToID", Root::TimeItems},
                                    {"timProjectID", id},
                                    {"timProjectName", name},
                                    {"timDependsOn", id},
                                    {"timTZ", "_none_"},
                                    {"timStartTime", timeText(item.starts.time())},
                                    {"timEndTime", timeText(item.ends.time())},
                                    {"timDateReceived", item.timDateSend},
                                    {"timReceivedByID", item.timReceivedByID},
                                    {"timUID", item.timUID}});
    });
}

void encryptTexts(Database &db, int DBID, const QString &secret) {
    db.transaction([&] {
        const Row item = db.row("select timProjectID, timHTMLBody from TIMObj where timID=:DBID", {{"DBID", DBID}});
        for (const Row &day :
             db.rows("select timID from TIMObj where timID=:DBID or (timProjectID=:item and timHTMLBody=:html)",
                     {{"DBID", DBID}, {"item", item["timProjectID"]}, {"html", item["timHTMLBody"]}})) {
            db.update("TIMObj", {"timID", day["timID"]}, {{"timTextBody", secret}, {"timHTMLBody", secret}});
            forgetWords(db, day["timID"].toInt());
        }
    });
}

// The day that the user has opened is where he wants it by now.
static ChangedDays saveWithDays(Database &db, const TimeItem &before, TimeItem &item, const Zone &zone, int opened) {
    if (!item.starts.isValid()) throw Failure("This item has no date yet. Enter when it starts, then save it.");
    // Whoever changes only the words on a journey leaves the days as they are at home.
    const bool isMoved = item.starts != before.starts || item.ends != before.ends;
    const Zone home = zone.named(before.timTZ), place = isMoved ? zone : home;
    const Times old = Times{before.starts, before.ends}.in(home), times = Times{item.starts, item.ends}.in(place);
    const QDate first = times.first(), last = times.last();
    const DatedName typed = readDatedName(item.timSubject);
    if (typed.day == old.first() && first != old.first()) item.timSubject = datedName(first, typed.name);
    db.update("TIMObj", {"timID", item.timID},
              sharedColumns(item) + timeColumns(times, place) +
                  Values{{"timType", Entry::TimeItem}, {"timSubject", item.timSubject}});
    if (Encrypt::isEncrypted(item.timHTMLBody.toUtf8())) forgetWords(db, item.timID);

    // The further days, which move with the item, and those that it has left. What the user has moved to another day or
    // deleted isn't made once more, unless all of it moves.
    ChangedDays changed;
    if (item.starts != before.starts) changed.renamed = dateAnswers(db, item.timID, before.starts);
    const QString oldName = nameOf(before.timSubject), name = nameOf(item.timSubject);
    QMap<QDate, Day> there;
    QVector<Day> left;
    const QDate lastRow = first.daysTo(last) <= mostDays ? last : first;
    const bool isShifted = first > old.first() ? last > old.last() : last < old.last();  // not only longer or shorter
    const int moved = isShifted ? old.first().daysTo(first) : 0;
    const QVector<Day> days = furtherDays(db, before, old, zone);
    for (const Day &day : days) {
        const QDate date = day.date.addDays(day.isOwn || day.item.timID == opened ? 0 : moved);
        if (date > first && date <= lastRow && !there.contains(date))
            there[date] = day;
        else if (!day.isOwn)
            left << day;
    }
    int owner = item.timID;
    for (QDate date = first.addDays(1); date <= lastRow; date = date.addDays(1)) {
        const QString subject = datedName(date, name);
        const Hours hours = times.hoursOn(date);
        const Values dayAndTime = timeColumns({place.at(date, hours.from), place.at(date, hours.to)}, place);
        if (!there.contains(date) && !left.isEmpty()) there[date] = left.takeFirst();
        if (!there.contains(date)) {
            if (!days.isEmpty() && !moved && old.covers(date) && date != old.first()) continue;
            const Object added = addObject(db, item.timID, Entry::TimeItem, subject,
                                           sharedColumns(item) + dayAndTime + unused +
                                               Values{{"timBelongsToID", owner},
                                                      {"timProjectID", item.timID},
                                                      {"timProjectName", item.timSubject},
                                                      {"timDependsOn", item.timID},
                                                      {"timDateReceived", item.timDateSend},
                                                      {"timReceivedByID", item.timSendByID},
                                                      {"timUID", before.timUID}});
            changed.added << added;
            owner = added.id;
            continue;
        }
        const Day day = there[date];
        const int timID = day.item.timID;
        Values columns = changesOf(day, before, item);
        if (!day.hasOwnHours) columns += dayAndTime;
        if (nameOf(day.item.timSubject) == oldName && day.item.timSubject != subject) {
            columns << std::pair(QString("timSubject"), QVariant(subject));
            changed.renamed << Object{timID, item.timID, Entry::TimeItem, subject};
        }
        if (!columns.isEmpty()) db.update("TIMObj", {"timID", timID}, columns);
        owner = timID;
    }
    for (const Day &day : left)
        changed.left << Object{day.item.timID, item.timID, Entry::TimeItem, day.item.timSubject};
    return changed;
}

// One of the further days has its own hours and words, but its dates are those of the whole item. False when that stays
// as it is.
static bool moveWhole(TimeItem &whole, const TimeItem &before, TimeItem &day, const Zone &zone) {
    const Times old{before.starts, before.ends}, typed{day.starts, day.ends};
    const bool isLonger = typed.first().daysTo(typed.last()) > old.first().daysTo(old.last());
    const int moved = isLonger && typed.covers(old.first()) ? 0 : old.first().daysTo(typed.first());
    if (!isLonger && !moved) return false;
    const auto move = [&](const QDateTime &time) { return zone.at(time.date().addDays(moved), time.time()); };
    whole.starts = move(whole.starts);
    whole.ends = move(whole.ends);
    if (!isLonger) return true;
    whole.starts = qMin(whole.starts, typed.starts);
    whole.ends = qMax(whole.ends, typed.ends);
    day.starts = zone.at(old.first().addDays(moved), typed.starts.time());
    day.ends = qMax(day.starts, move(before.ends));
    return true;
}

std::optional<ChangedDays> saveTimeItem(Database &db, TimeItem &item, const Zone &zone) {
    return db.transaction([&]() -> std::optional<ChangedDays> {
        const auto before = readTimeItem(db, item.timID, zone);
        if (!before) return {};
        const int first = daysOf(db, item.timID).value(0);
        const int opened = item.timID;
        if (first == opened) return saveWithDays(db, *before, item, zone, opened);

        const Times old{before->starts, before->ends}, typed{item.starts, item.ends};
        const bool hasSameDays = typed.first() == old.first() && typed.last() == old.last();
        const bool isAlone = hasSameDays && (item.starts != before->starts || item.ends != before->ends);
        QVector<Object> renamed;  // a dinner at the fair has its own hours, and its own name
        if (!isAlone && calledOff(item.timSubject, false) != calledOff(before->timSubject, false))
            renamed = renameTimeItem(db, item.timID, item.timSubject);
        const TimeItem known = *readTimeItem(db, first, zone);
        TimeItem whole = known;
        const bool isMoved = moveWhole(whole, *before, item, zone);
        const auto save = [&](const TimeItem &before, TimeItem &item) {
            const ChangedDays days = saveWithDays(db, before, item, zone, opened);
            renamed += days.renamed;
            renamed << Object{item.timID, first, Entry::TimeItem, item.timSubject};
            return days;
        };
        ChangedDays changed = save(*before, item);
        if (isMoved) {
            changed = save(known, whole);
            item = whole;
        }
        changed.renamed = renamed;
        return changed;
    });
}

QVector<Object> renameTimeItem(Database &db, int DBID, const QString &subject) {
    const auto subjectOf = [&](int timID) {
        return db.value("select timSubject from TIMObj where timID=:timID", {{"timID", timID}}).toString();
    };
    const QString oldName = nameOf(subjectOf(DBID)), name = nameOf(subject);
    QVector<Object> renamed;
    for (const int day : daysOf(db, DBID)) {
        const QString old = subjectOf(day);
        if (day == DBID || name == oldName || nameOf(old) != oldName) continue;
        renamed << Object{day, 0, Entry::TimeItem, old.chopped(oldName.size()) + name};
        db.update("TIMObj", {"timID", day}, {{"timSubject", renamed.last().name}});
    }
    db.update("TIMObj", {"timID", DBID}, {{"timSubject", subject}});
    return renamed;
}

QVector<int> daysOf(Database &db, int DBID) {
    QVector<int> days;
    for (const Row &day :
         db.rows("select timID from TIMObj where timID=:DBID or timProjectID=(select timID from TIMObj "
                 "where timID=(select timProjectID from TIMObj where timID=:DBID)) "
                 "order by timProjectID<>timID, timID",
                 {{"DBID", DBID}}))
        days << day[0].toInt();
    return days;
}

void endWithoutDay(Database &db, int DBID) {
    const int first = daysOf(db, DBID).value(0, DBID);
    if (first == DBID) return;
    db.run(
        "update TIMObj set timEndDate=(select max(substr(timStartDate, 1, 8)) from TIMObj "
        "where timProjectID=:first and timID<>:DBID) "
        "where timID=:first and timEndDate=(select timStartDate from TIMObj where timID=:DBID)",
        {{"first", first}, {"DBID", DBID}});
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
    const Times times = timesOf(row, zone);
    const bool isFirstDay = row.value("hasDays").toBool() && times.first().daysTo(times.last()) <= mostDays;
    return isFirstDay ? Times{times.starts, zone.at(times.first(), times.hoursOn(times.first()).to)} : times;
}

QVector<DayEntry> timeItemsOf(Database &db, const QDate &day, const Zone &zone) {
    QVector<DayEntry> entries;
    // Where the items were entered, it can have been the day before or after.
    db.each(
        "select *, " + hasDays + between + "order by rowid",
        {{"from", dateText(day.addDays(-1))}, {"to", dateText(day.addDays(1))}}, [&](const QSqlQuery &row) {
            const Times times = timesInCalendar(row, zone);
            if (!times.starts.isValid() || !times.covers(day)) return;
            const Hours hours = times.hoursOn(day);
            entries << DayEntry{row.value("timID").toInt(), row.value("timSubject").toString(), hours.from, hours.to};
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
