#include "core/time_item.h"

#include <QLocale>
#include <QRegularExpression>

#include "core/ids.h"
#include "core/kinds.h"
#include "core/zone.h"

namespace {

// Longer items stand in the tree once, and in the calendar on their first and on their last day.
const int mostDays = 366;

QString dateText(const QDate &day) { return QLocale::c().toString(day, "yyyyMMdd"); }
QDate dateOf(const QVariant &stored) { return QDate::fromString(stored.toString().left(8), "yyyyMMdd"); }

const QTime morning(0, 0), midnight(23, 59);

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
    bool covers(const QDate &day) const {
        return first().daysTo(last()) > mostDays ? day == first() || day == last() : first() <= day && day <= last();
    }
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
Times timesOf(const QVariant &startDate, const QVariant &startTime, const QVariant &endDate, const QVariant &endTime,
              const QString &timTZ, const Zone &zone) {
    const bool allDay = startTime.toString().startsWith("000000") && endTime.toString().startsWith("235959");
    const bool isLocal = allDay || timTZ == "NonCUTBased" || timTZ == "_none_";
    const Zone home = zone.named(timTZ);
    const auto read = [&](const QDate &day, const QVariant &stored) {
        const QTime time = QTime::fromString(stored.toString().remove(':').left(4), "HHmm");
        return isLocal ? zone.at(day, time) : zone.local(home.fromStored(day, time));
    };
    const QDate first = dateOf(startDate), last = dateOf(endDate);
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

QString nameOf(const QString &subject) {
    const int comma = subject.indexOf(',');
    return comma > 0 ? subject.mid(comma + 1).trimmed() : subject;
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

void update(Database &db, int DBID, const Values &columns) {
    QStringList assignments;
    for (const auto &column : columns) assignments << column.first + "=:" + column.first;
    db.run("update TIMObj set " + assignments.join(", ") + " where timID=:timID", columns + Values{{"timID", DBID}});
}

// One of the further days of an item
struct Day {
    TimeItem item;
    Times times;  // as the clock shows them where they were entered
    bool hasOwnHours, hasOwnText;
};

QVector<Day> furtherDays(Database &db, const TimeItem &item, const Times &times, const Zone &zone) {
    QVector<Day> days;
    for (const Row &row : db.rows("select timID from TIMObj where timProjectID=:item and timID<>:item and "
                                  "timType=:type order by timStartDate, timID",
                                  {{"item", item.timID}, {"type", Entry::TimeItem}})) {
        const auto day = readTimeItem(db, row[0].toInt(), zone);
        if (!day || day->timID == item.timID) continue;
        const Times hours = Times{day->starts, day->ends}.in(zone.named(day->timTZ));
        // Earlier versions gave every day the first one's hours in UTC, and knew no places.
        const auto utc = [](const TimeItem &of) { return Hours{of.starts.toUTC().time(), of.ends.toUTC().time()}; };
        const bool isOld = day->timTZ.count(',') == 1 && utc(*day) == utc(item);
        days << Day{*day, hours, !isOld && !(hours.hoursOn(hours.first()) == times.hoursOn(hours.first())),
                    day->timHTMLBody != item.timHTMLBody};
    }
    return days;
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

QString datedName(const QDate &day, const QString &name) {
    return QLocale::c().toString(day, "yyyy MMM dd") + ", " + name;
}

QString movedName(const QString &name, const QDate &from, const QDate &to) {
    if (from == to) return name;
    for (const char *form : {"yyyy MMM dd, ", "yyyy MMM d, "}) {  // the second one is that of invitations
        const QString day = QLocale::c().toString(from, form);
        if (name.startsWith(day)) return datedName(to, name.mid(day.size()));
    }
    return name;
}

std::optional<TimeItem> readTimeItem(Database &db, int DBID, const Zone &zone) {
    const Row row = db.row(
        "select timEntryType, timStatus, timSubject, timLocation, timOrganizer, timSendByID, timToList, timDateSend, "
        "timTextBody, timHTMLBody, timUID, timStartDate, timStartTime, timEndDate, timEndTime, timTZ, timReceivedByID, "
        "timID from TIMObj where timID=coalesce((select invitation.timID from TIMObj as answer join TIMObj as "
        "invitation on invitation.timID=answer.timBelongsToID where answer.timID=:DBID and answer.timStartDate=''), "
        ":DBID)",
        {{"DBID", DBID}});
    if (row.isEmpty() || isRoot(DBID)) return {};
    TimeItem item;
    item.timID = row[17].toInt();
    if (!row[0].toString().isEmpty() && !row[1].toString().isEmpty()) {
        item.timEntryType = row[0].toString();
        item.timStatus = row[1].toString();
    }
    item.timSubject = row[2].toString();
    item.timLocation = row[3].toString();
    // Some were stored as a list of one: "['ann@x.org',]"
    item.timOrganizer = row[4].toString().remove(',').remove(QRegularExpression("^[\\[\\]']+|[\\[\\]']+$"));
    item.timSendByID = row[5].toString();
    item.timToList = row[6].toString();
    item.timDateSend = row[7].toString();
    item.timTextBody = row[8].toString();
    item.timHTMLBody = row[9].toString();
    item.timUID = row[10].toString();
    item.timReceivedByID = row[16].toString();
    const Times times = timesOf(row[11], row[12], row[13], row[14], row[15].toString(), zone);
    item.starts = times.starts;
    item.ends = times.ends;
    if (!times.isLocal) item.timTZ = row[15].toString();
    return item;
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

std::optional<ChangedDays> saveTimeItem(Database &db, TimeItem &item, const Zone &zone) {
    return db.transaction([&]() -> std::optional<ChangedDays> {
        const auto before = readTimeItem(db, item.timID, zone);
        if (!before) return {};
        // Whoever changes only the words on a journey leaves the days as they are at home.
        const bool isMoved = item.starts != before->starts || item.ends != before->ends;
        const Zone home = zone.named(before->timTZ), place = isMoved ? zone : home;
        const Times old = Times{before->starts, before->ends}.in(home), times = Times{item.starts, item.ends}.in(place);
        const QDate first = times.first(), last = times.last();
        item.timSubject = movedName(item.timSubject, old.first(), first);
        update(db, item.timID,
               sharedColumns(item) + timeColumns(times, place) +
                   Values{{"timType", Entry::TimeItem}, {"timSubject", item.timSubject}});

        // The further days that are there already, and those that the item has left
        ChangedDays changed;
        const QString oldName = nameOf(before->timSubject), name = nameOf(item.timSubject);
        QMap<QDate, Day> there;
        QVector<Day> left;
        const QDate lastRow = first.daysTo(last) <= mostDays ? last : first;
        for (const Day &day : furtherDays(db, *before, old, zone)) {
            const QDate date = day.times.first();
            date > first &&date <= lastRow && !there.contains(date) ? void(there[date] = day) : void(left << day);
        }
        int owner = item.timID;
        for (QDate date = first.addDays(1); date <= lastRow; date = date.addDays(1)) {
            const QString subject = datedName(date, name);
            const auto onDay = [&date](const Hours &hours, const Zone &zone) {
                return timeColumns({zone.at(date, hours.from), zone.at(date, hours.to)}, zone);
            };
            if (!there.contains(date) && !left.isEmpty()) there[date] = left.takeFirst();
            if (!there.contains(date)) {
                const Object added = addObject(db, item.timID, Entry::TimeItem, subject,
                                               sharedColumns(item) + onDay(times.hoursOn(date), place) + unused +
                                                   Values{{"timBelongsToID", owner},
                                                          {"timProjectID", item.timID},
                                                          {"timProjectName", item.timSubject},
                                                          {"timDependsOn", item.timID},
                                                          {"timDateReceived", item.timDateSend},
                                                          {"timReceivedByID", item.timSendByID},
                                                          {"timUID", before->timUID}});
                changed.added << added;
                owner = added.id;
                continue;
            }
            const Day day = there[date];
            const int timID = day.item.timID;
            Values columns = changesOf(day, *before, item);
            columns += day.hasOwnHours
                           ? onDay({day.times.starts.time(), day.times.ends.time()}, zone.named(day.item.timTZ))
                           : onDay(times.hoursOn(date), place);
            if (day.item.timSubject == datedName(day.times.first(), oldName) && day.item.timSubject != subject) {
                columns << std::pair(QString("timSubject"), QVariant(subject));
                changed.renamed << Object{timID, item.timID, Entry::TimeItem, subject};
            }
            update(db, timID, columns);
            owner = timID;
        }
        for (const Day &day : left)
            if (!day.hasOwnText && !day.hasOwnHours)
                changed.left << Object{day.item.timID, item.timID, Entry::TimeItem, day.item.timSubject};
        return changed;
    });
}

QVector<DayEntry> timeItemsOf(Database &db, const QDate &day, const Zone &zone) {
    struct Found {
        DayEntry entry;
        int item;  // that it is a further day of, or its own
        bool isFirstDay;
    };
    QVector<Found> found;
    QSet<int> withRow;  // items that have a row of their own for this day
    // Where the items were entered, it can have been the day before or after.
    for (const Row &row :
         db.rows("select timID, timSubject, timStartDate, timStartTime, timEndDate, timEndTime, timTZ, "
                 "timProjectID from TIMObj where substr(timStartDate, 1, 8)<=:to and "
                 "max(substr(timStartDate, 1, 8), substr(timEndDate, 1, 8))>=:from order by rowid",
                 {{"from", dateText(day.addDays(-1))}, {"to", dateText(day.addDays(1))}})) {
        const Times times = timesOf(row[2], row[3], row[4], row[5], row[6].toString(), zone);
        if (!times.starts.isValid() || !times.covers(day)) continue;
        const Hours hours = times.hoursOn(day);
        const int id = row[0].toInt(), item = row[7].toInt();
        found << Found{{id, row[1].toString(), hours.from, hours.to}, item, day == times.first()};
        if (id != item) withRow << item;
    }
    QVector<DayEntry> entries;
    for (const Found &each : found)
        if (each.isFirstDay || each.entry.timID != each.item || !withRow.contains(each.item)) entries << each.entry;
    return entries;
}

QSet<QDate> daysWithItems(Database &db, int year, int month, const Zone &zone) {
    // More than two weeks around the month, nobody sees.
    const QDate from = QDate(year, month, 1).addDays(-14), to = from.addDays(14 + 31 + 14);
    QSet<QDate> days;
    for (const Row &row :
         db.rows("select distinct timStartDate, timStartTime, timEndDate, timEndTime, timTZ from TIMObj "
                 "where substr(timStartDate, 1, 8)<=:to and "
                 "max(substr(timStartDate, 1, 8), substr(timEndDate, 1, 8))>=:from",
                 {{"from", dateText(from)}, {"to", dateText(to)}})) {
        const Times times = timesOf(row[0], row[1], row[2], row[3], row[4].toString(), zone);
        if (!times.starts.isValid()) continue;
        for (QDate day = qMax(times.first(), from); day <= qMin(times.last(), to); day = day.addDays(1))
            if (times.covers(day)) days << day;
    }
    return days;
}
