#include "planning/time_item.h"

#include <QLocale>
#include <QRegularExpression>

#include "core/ids.h"
#include "core/kinds.h"
#include "core/zone.h"

namespace {

// Beyond that, an item stands in the tree once and not for every day. The calendar shows it all the same.
const int mostDays = 366;

QString dateText(const QDate &day) { return day.toString("yyyyMMdd"); }
QDate dateOf(const QVariant &stored) { return QDate::fromString(stored.toString().left(8), "yyyyMMdd"); }

// Stored times are UTC, but those of new items, of whole days and of some invitations are the user's own.
struct Times {
    QDateTime starts, ends;
};
Times timesOf(const QVariant &startDate, const QVariant &startTime, const QVariant &endDate, const QVariant &endTime,
              const QString &timTZ, const Zone &zone) {
    const bool allDay = startTime.toString().startsWith("000000") && endTime.toString().startsWith("235959");
    const bool isLocal = allDay || timTZ == "NonCUTBased" || timTZ == "_none_";
    const auto read = [&](const QDate &day, const QVariant &stored) {
        const QTime time = QTime::fromString(stored.toString().remove(':').left(4), "HHmm");
        return isLocal ? zone.at(day, time) : zone.fromStored(day, time);
    };
    const QDate first = dateOf(startDate), last = dateOf(endDate);
    return {read(first, startTime), read(last.isValid() ? last : first, endTime)};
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

Values dayColumns(const QDate &first, const QDate &last) {
    return {{"timYear", first.year()},
            {"timMonth", first.month()},
            {"timDay", first.day()},
            {"timStartDate", dateText(first)},
            {"timEndDate", dateText(last)}};
}

// What every new row holds, and nobody has a use for yet
const Values unused = {{"timFormat", "ical"},          {"timCurrency", "_none_"},      {"timVAT", "_none_"},
                       {"timAttachmentIDs", "_none_"}, {"timBodyFormat", "emailhtml"}, {"timData", "_none_"}};

void update(Database &db, int DBID, const Values &columns) {
    QStringList assignments;
    for (const auto &column : columns) assignments << column.first + "=:" + column.first;
    db.run("update TIMObj set " + assignments.join(", ") + " where timID=:timID", columns + Values{{"timID", DBID}});
}

}  // namespace

QString datedName(const QDate &day, const QString &name) {
    return QLocale::c().toString(day, "yyyy MMM dd") + ", " + name;
}

std::optional<TimeItem> readTimeItem(Database &db, int DBID, const Zone &zone) {
    const Row row = db.row(
        "select timEntryType, timStatus, timSubject, timLocation, timOrganizer, timSendByID, timToList, timDateSend, "
        "timTextBody, timHTMLBody, timUID, timStartDate, timStartTime, timEndDate, timEndTime, timTZ, timReceivedByID "
        "from TIMObj where timID=:DBID",
        {{"DBID", DBID}});
    if (row.isEmpty() || isRoot(DBID)) return {};
    TimeItem item;
    item.timID = DBID;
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
    return item;
}

Object addTimeItem(Database &db, int parent, const TimeItem &item) {
    return db.transaction([&] {
        const int id = SetIDToUse(db);
        const QString name = nameOf(item.timSubject);
        return addObject(db, parent, Entry::TimeItem, item.timSubject,
                         sharedColumns(item) + dayColumns(item.starts.date(), item.ends.date()) + unused +
                             Values{{"timID", id},
                                    {"timBelongsToID", Root::TimeItems},
                                    {"timProjectID", id},
                                    {"timProjectName", name},
                                    {"timDependsOn", id},
                                    {"timTZ", "_none_"},
                                    {"timStartTime", item.starts.toString("HHmm")},
                                    {"timEndTime", item.ends.toString("HHmm")},
                                    {"timDateReceived", item.timDateSend},
                                    {"timReceivedByID", item.timReceivedByID},
                                    {"timUID", item.timUID}});
    });
}

std::optional<ChangedDays> saveTimeItem(Database &db, TimeItem &item, const Zone &zone) {
    return db.transaction([&]() -> std::optional<ChangedDays> {
        const auto before = readTimeItem(db, item.timID, zone);
        if (!before) return {};
        const QDate first = item.starts.date(), last = qMax(first, item.ends.date());
        // The day in front of the name moves with the item.
        const QString oldDay = datedName(before->starts.date(), "");
        if (item.timSubject.startsWith(oldDay)) item.timSubject = datedName(first, item.timSubject.mid(oldDay.size()));
        const Values shared = sharedColumns(item) + Values{{"timTZ", zone.offsets()},
                                                           {"timStartTime", item.starts.toUTC().toString("HHmm")},
                                                           {"timEndTime", item.ends.toUTC().toString("HHmm")}};
        update(
            db, item.timID,
            shared + dayColumns(first, last) + Values{{"timType", Entry::TimeItem}, {"timSubject", item.timSubject}});

        // The further days that are there already, and those that the item has left
        ChangedDays changed;
        const QString oldName = nameOf(before->timSubject), name = nameOf(item.timSubject);
        struct Day {
            int timID;
            QDate day;
            QString timSubject;
            bool isOwn;  // the user has written on it
        };
        QMap<QDate, Day> there;
        QVector<Day> left;
        const QDate lastRow = first.daysTo(last) <= mostDays ? last : first;
        for (const Row &row :
             db.rows("select timID, timStartDate, timSubject, timHTMLBody from TIMObj "
                     "where timProjectID=:item and timID<>:item and timType=:type order by timStartDate, timID",
                     {{"item", item.timID}, {"type", Entry::TimeItem}})) {
            const QDate date = dateOf(row[1]);
            const Day day{row[0].toInt(), date, row[2].toString(), row[3].toString() != before->timHTMLBody};
            date > first &&date <= lastRow && !there.contains(date) ? void(there[date] = day) : void(left << day);
        }
        int owner = item.timID;
        for (QDate date = first.addDays(1); date <= lastRow; date = date.addDays(1)) {
            const QString subject = datedName(date, name);
            if (!there.contains(date) && !left.isEmpty()) there[date] = left.takeFirst();
            if (!there.contains(date)) {
                const Object added = addObject(db, item.timID, Entry::TimeItem, subject,
                                               shared + dayColumns(date, date) + unused +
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
            Values columns = dayColumns(date, date);
            for (const auto &column : shared)
                if (!day.isOwn || !column.first.endsWith("Body")) columns << column;
            if (day.timSubject == datedName(day.day, oldName) && day.timSubject != subject) {
                columns << std::pair(QString("timSubject"), QVariant(subject));
                changed.renamed << Object{day.timID, item.timID, Entry::TimeItem, subject};
            }
            update(db, day.timID, columns);
            owner = day.timID;
        }
        for (const Day &day : left)
            if (!day.isOwn) changed.left << Object{day.timID, item.timID, Entry::TimeItem, day.timSubject};
        return changed;
    });
}

QVector<DayEntry> timeItemsOf(Database &db, const QDate &day, const Zone &zone) {
    // An item that came from outside has one row for all its days.
    const QVector<Row> rows = db.rows(
        "select timID, timSubject, timStartDate, timStartTime, timEndDate, timEndTime, timTZ from TIMObj as item "
        "where (timYear=:year and timMonth=:month and timDay=:day) or (substr(timStartDate, 1, 8)<:date and "
        "substr(timEndDate, 1, 8)>=:date and not exists (select 1 from TIMObj as other where "
        "other.timYear=:year and other.timMonth=:month and other.timDay=:day and other.timProjectID=item.timID)) "
        "order by rowid",
        {{"year", day.year()}, {"month", day.month()}, {"day", day.day()}, {"date", dateText(day)}});
    QVector<DayEntry> entries;
    for (const Row &row : rows) {
        const Times times = timesOf(row[2], row[3], row[4], row[5], row[6].toString(), zone);
        entries << DayEntry{row[0].toInt(), row[1].toString(), times.starts.time(), times.ends.time()};
    }
    return entries;
}

QSet<QDate> daysWithItems(Database &db, int year, int month) {
    const QDate first(year, month, 1), last = first.addDays(first.daysInMonth() - 1);
    QSet<QDate> days;
    for (const Row &row : db.rows("select distinct substr(timStartDate, 1, 8), substr(timEndDate, 1, 8) from TIMObj "
                                  "where substr(timStartDate, 1, 8)<=:last and "
                                  "max(substr(timStartDate, 1, 8), substr(timEndDate, 1, 8))>=:first",
                                  {{"first", dateText(first)}, {"last", dateText(last)}})) {
        const QDate start = dateOf(row[0]), end = qMin(dateOf(row[1]), last.addDays(14));  // more, nobody sees
        if (!start.isValid()) continue;
        days << start;
        for (QDate day = qMax(start, first.addDays(-14)); day <= end; day = day.addDays(1)) days << day;
    }
    return days;
}
