#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>
#include <QtTest>

#include "core/kinds.h"
#include "core/schema.h"
#include "core/time_item.h"
#include "core/zone.h"
#include "core/decimal.h"
#include "core/invoice.h"
#include "tests/own_time.h"

Q_DECLARE_METATYPE(Zone)

// Time items and invoices as they are stored and calculated
class Planning : public QObject {
    Q_OBJECT

    template <class Moment>
    static QString text(const Moment &moment, const char *form) {
        return QLocale::c().toString(moment, form);
    }

    QTemporaryDir folder;
    QString file;

    static TimeItem fair(const Zone &zone) {
        TimeItem item;
        item.timSubject = "2024 Mar 07, Trade fair";
        item.timHTMLBody = "Stand 12";
        item.starts = zone.at(QDate(2024, 3, 7), QTime(8, 0));
        item.ends = zone.at(QDate(2024, 3, 7), QTime(17, 0));
        return item;
    }
    // Each row with its day, times and name
    static QStringList stored(Database &db) {
        QStringList all;
        for (const Row &row :
             db.rows("select timStartDate, timEndDate, timStartTime, timEndTime, timSubject from TIMObj "
                     "order by timYear, timMonth, timDay, timID"))
            all << QStringList{row[0].toString(), row[1].toString(), row[2].toString(), row[3].toString(),
                               row[4].toString()}
                       .join(' ');
        return all;
    }

private slots:
    void initTestCase() { createEmptyDatabase(folder.filePath("Empty.db")); }
    void init() {
        file = folder.filePath("Notes.db");
        QFile::remove(file);
        QFile::copy(folder.filePath("Empty.db"), file);
    }

    void anItemOfSeveralDaysStandsOnEachOnce() {
        Database db(file);
        const Zone zone("", 1, 0);
        const int id = addTimeItem(db, Root::TimeItems, fair(zone)).id;
        QCOMPARE(stored(db), QStringList{"20240307 20240307 0800 1700 2024 Mar 07, Trade fair"});
        TimeItem item = *readTimeItem(db, id, zone);
        QCOMPARE(text(item.starts, "yyyy-MM-dd HH:mm"), "2024-03-07 08:00");  // not shifted before the first save

        item.ends = zone.at(QDate(2024, 3, 9), QTime(18, 0));
        QCOMPARE(saveTimeItem(db, item, zone)->added.size(), 2);
        const QStringList threeDays = {"20240307 20240309 0700 1700 2024 Mar 07, Trade fair",
                                       "20240308 20240308 0700 1700 2024 Mar 08, Trade fair",
                                       "20240309 20240309 0700 1700 2024 Mar 09, Trade fair"};
        QCOMPARE(stored(db), threeDays);
        item = *readTimeItem(db, id, zone);
        QCOMPARE(text(item.ends, "yyyy-MM-dd HH:mm"), "2024-03-09 18:00");
        QVERIFY(saveTimeItem(db, item, zone)->added.isEmpty());
        QCOMPARE(stored(db), threeDays);

        // A week later, and only for two days
        item.starts = item.starts.addDays(7);
        item.ends = item.ends.addDays(6);
        const auto changed = saveTimeItem(db, item, zone);
        QVERIFY(changed->added.isEmpty());
        QCOMPARE(changed->left.size(), 1);
        QCOMPARE(changed->left[0].name, "2024 Mar 09, Trade fair");
        QCOMPARE(db.value("select timSubject from TIMObj where timDay=15"), "2024 Mar 15, Trade fair");
        QCOMPARE(item.timSubject, "2024 Mar 14, Trade fair");
    }

    void aDayThatWasChangedByHandNeitherGoesNorMoves_data() {
        QTest::addColumn<QString>("change");
        QTest::addColumn<QString>("day");
        QTest::newRow("name") << "timSubject='2024 Mar 09, Dinner with Ann'"
                              << "20240309";
        QTest::newRow("status") << "timStatus='CompletedSuccessfully'"
                                << "20240309";
        QTest::newRow("people") << "timToList='Ann,ann@example.org'"
                                << "20240309";
        QTest::newRow("text") << "timHTMLBody='Dinner with Bob'"
                              << "20240309";
        QTest::newRow("day") << "timStartDate='20240313', timEndDate='20240313', timDay=13, "
                                "timSubject='2024 Mar 13, Trade fair'"
                             << "20240313";
        QTest::newRow("length") << "timEndDate='20240310'"
                                << "20240309";
    }
    void aDayThatWasChangedByHandNeitherGoesNorMoves() {
        QFETCH(QString, change);
        QFETCH(QString, day);
        Database db(file);
        const Zone zone("Europe/Berlin", 1, 0);
        TimeItem item = fair(zone);
        item.timID = addTimeItem(db, Root::TimeItems, item).id;
        item.ends = item.ends.addDays(2);
        const int last = saveTimeItem(db, item, zone)->added.last().id;
        db.run("update TIMObj set " + change + " where timID=:last", {{"last", last}});
        const auto stored = [&] {
            return db.row(
                "select timStartDate, timEndDate, timSubject, timStatus, timHTMLBody, timToList from TIMObj "
                "where timID=:last",
                {{"last", last}});
        };
        const Row changed = stored();
        QCOMPARE(changed[0].toString(), day);
        const auto save = [&](int count) {
            const auto days = saveTimeItem(db, item, zone);
            for (const Object &left : days->left) QVERIFY(left.id != last);
            QCOMPARE(stored(), changed);
            QCOMPARE(days->added.size(), count);
        };
        item.timLocation = "Hall 1";
        save(0);
        item.starts = item.starts.addDays(14);
        item.ends = item.ends.addDays(14);
        save(1);
        item.ends = item.starts.addSecs(3600);
        save(0);
    }

    void aSubjectWithoutItsDateKeepsAllItsWords() {
        Database db(file);
        TimeItem item = fair(Zone());
        item.timID = addTimeItem(db, Root::TimeItems, item).id;
        item.timSubject = "Trade fair, Berlin";
        item.ends = item.ends.addDays(1);
        saveTimeItem(db, item, Zone());
        QCOMPARE(stored(db).last(), "20240308 20240308 0800 1700 2024 Mar 08, Trade fair, Berlin");
    }

    void datesInOtherDigitsAreRead() {
        Database db(file);
        db.insert("TIMObj", {{"timID", 2000},
                             {"timProjectID", 2000},
                             {"timTZ", "0,0"},
                             {"timStartDate", "٢٠٢٤٠٣٠٧"},
                             {"timEndDate", "۲۰۲۴۰۳۰۸"},
                             {"timStartTime", "٠٩٣٠"},
                             {"timEndTime", "۱۷۰۰"}});
        QCOMPARE(text(readTimeItem(db, 2000, Zone())->starts, "yyyy-MM-dd HH:mm"), "2024-03-07 09:30");
        QCOMPARE(timeItemsOf(db, QDate(2024, 3, 8), Zone()).value(0).ends, QTime(17, 0));
        QCOMPARE(daysWithItems(db, 2024, 3, Zone()), (QSet<QDate>{QDate(2024, 3, 7), QDate(2024, 3, 8)}));
    }

    // What the user's clock shows on each day, across the change of clocks, through nights, and after a journey
    void days_data() {
        QTest::addColumn<QString>("starts");
        QTest::addColumn<QString>("ends");
        QTest::addColumn<QStringList>("days");
        QTest::newRow("the clocks go forward")
            << "2024-03-30 08:00"
            << "2024-04-01 17:00" << QStringList{"30 0800 1700", "31 0800 1700", "01 0800 1700"};
        QTest::newRow("and back") << "2024-10-26 08:00"
                                  << "2024-10-28 23:30" << QStringList{"26 0800 2330", "27 0800 2330", "28 0800 2330"};
        QTest::newRow("night shift") << "2024-03-30 22:00"
                                     << "2024-03-31 06:00" << QStringList{"30 2200 0600", "31 0000 0600"};
        QTest::newRow("weekend away") << "2024-07-05 18:00"
                                      << "2024-07-07 12:00"
                                      << QStringList{"05 1800 2359", "06 0000 2359", "07 0000 1200"};
        QTest::newRow("until midnight") << "2024-07-05 20:00"
                                        << "2024-07-06 00:00" << QStringList{"05 2000 0000"};
        QTest::newRow("after midnight") << "2024-07-05 00:15"
                                        << "2024-07-05 00:45" << QStringList{"05 0015 0045"};
        QTest::newRow("whole days") << "2024-07-05 00:00"
                                    << "2024-07-06 23:59" << QStringList{"05 0000 2359", "06 0000 2359"};
    }
    void days() {
        QFETCH(QString, starts);
        QFETCH(QString, ends);
        Database db(file);
        const Zone berlin("Europe/Berlin", 1, 0), tokyo("Asia/Tokyo", 9, 0);
        const auto entered = [&](const QString &text) {
            const QDateTime clock = QDateTime::fromString(text, "yyyy-MM-dd HH:mm");
            return berlin.at(clock.date(), clock.time());
        };
        const auto shown = [&](const Zone &zone) {
            QStringList days;
            const QDate first = entered(starts).date();
            const auto marked = daysWithItems(db, first.year(), first.month(), zone);
            for (QDate day = first.addDays(-2); day <= first.addDays(5); day = day.addDays(1)) {
                const auto entries = timeItemsOf(db, day, zone);
                if (marked.contains(day) == entries.isEmpty()) days << "wrongly marked";
                for (const DayEntry &entry : entries)
                    days << text(day, "dd ") + text(entry.starts, "HHmm ") + text(entry.ends, "HHmm");
            }
            return days;
        };
        TimeItem item = fair(berlin);
        item.timID = addTimeItem(db, Root::TimeItems, item).id;
        item.starts = entered(starts);
        item.ends = entered(ends);
        saveTimeItem(db, item, berlin);
        QTEST(shown(berlin), "days");
        const QStringList rows = stored(db);

        TimeItem abroad = *readTimeItem(db, item.timID, tokyo);
        if (!ends.endsWith("23:59")) QCOMPARE(abroad.starts, item.starts);
        abroad.timLocation = "Changed on the journey";
        const auto changed = saveTimeItem(db, abroad, tokyo);
        QVERIFY(changed->added.isEmpty() && changed->left.isEmpty());
        QCOMPARE(stored(db), rows);
        QTEST(shown(berlin), "days");
    }

    void aDayKeepsWhatWasChangedOnItAlone() {
        Database db(file);
        const Zone zone("Europe/Berlin", 1, 0);
        TimeItem item = fair(zone);
        item.timID = addTimeItem(db, Root::TimeItems, item).id;
        item.ends = item.ends.addDays(2);
        TimeItem second = *readTimeItem(db, saveTimeItem(db, item, zone)->added[0].id, zone);
        second.starts = zone.at(QDate(2024, 3, 8), QTime(10, 0));
        second.timLocation = "Hall 2";
        saveTimeItem(db, second, zone);
        item.timLocation = "Hall 1";
        item.starts = zone.at(QDate(2024, 3, 7), QTime(9, 0));
        saveTimeItem(db, item, zone);
        const QVector<Row> rows = db.rows("select timStartTime, timLocation from TIMObj order by timDay");
        QCOMPARE(rows, (QVector<Row>{{"0800", "Hall 1"}, {"0900", "Hall 2"}, {"0800", "Hall 1"}}));
    }

    void allDaysAreOneItem_data() {
        QTest::addColumn<int>("day");
        QTest::addColumn<QString>("change");  // days that it begins and ends later
        QTest::addColumn<QString>("days");
        QTest::newRow("longer") << 1 << "0 3"
                                << "07 08 09 10 11";
        QTest::newRow("longer, but not than all") << 1 << "0 1"
                                                  << "07 08 09 10";
        QTest::newRow("begins earlier") << 2 << "-4 0"
                                        << "05 06 07 08 09 10";
        QTest::newRow("moved a little") << 2 << "-1 -1"
                                        << "06 07 08 09";
        QTest::newRow("moved on") << 1 << "1 1"
                                  << "08 09 10 11";
        QTest::newRow("moved far") << 3 << "10 10"
                                   << "17 18 19 20";
        QTest::newRow("moved and longer") << 3 << "10 12"
                                          << "17 18 19 20 21 22";
    }
    void allDaysAreOneItem() {
        QFETCH(int, day);
        QFETCH(QString, change);
        for (const char *text : {"Stand 12", "Stand 12, with Ann"}) {  // of that day alone
            Database db(file);
            db.run("delete from TIMObj");
            const Zone zone("Europe/Berlin", 1, 0);
            TimeItem item = fair(zone);
            const int first = item.timID = addTimeItem(db, Root::TimeItems, item).id;
            item.ends = item.ends.addDays(3);
            const int id = saveTimeItem(db, item, zone)->added[day - 1].id;
            item = *readTimeItem(db, id, zone);
            item.timHTMLBody = text;
            item.timSubject.replace("Trade fair", "Book fair");
            item.starts = item.starts.addDays(change.section(' ', 0, 0).toInt());
            item.ends = item.ends.addDays(change.section(' ', 1, 1).toInt());
            saveTimeItem(db, item, zone);
            QCOMPARE(item.timID, first);
            QStringList days;
            for (const Row &row : db.rows("select timStartDate, timSubject from TIMObj order by timStartDate")) {
                days << row[0].toString().right(2);
                QCOMPARE(row[1].toString(), "2024 Mar " + days.last() + ", Book fair");
                const auto listed = timeItemsOf(db, QDate(2024, 3, days.last().toInt()), zone);
                QCOMPARE(listed.size(), 1);
                QCOMPARE(listed[0].starts, QTime(8, 0));
            }
            QTEST(days.join(' '), "days");
            QCOMPARE(db.value("select count(*) from TIMObj where timHTMLBody=:text", {{"text", text}}).toInt(),
                     QString(text) == "Stand 12" ? days.size() : 1);
        }
    }

    void daysMoveInTheirOrder() {
        Database db(file);
        const Zone zone("Europe/Berlin", 1, 0);
        TimeItem item = fair(zone);
        item.timID = addTimeItem(db, Root::TimeItems, item).id;
        item.ends = item.ends.addDays(3);
        saveTimeItem(db, item, zone);
        const QVector<int> days = daysOf(db, item.timID);
        for (const auto &[day, count] : {std::pair(0, 1), {1, 1}, {2, 1}, {3, -1}, {2, 10}, {0, -2}}) {
            TimeItem moved = *readTimeItem(db, days[day], zone);
            moved.starts = moved.starts.addDays(count);
            moved.ends = moved.ends.addDays(count);
            saveTimeItem(db, moved, zone);
            const QString dates = "select distinct timStartDate from TIMObj order by ";
            QCOMPARE(db.rows(dates + "timID"), db.rows(dates + "timStartDate"));
            QCOMPARE(daysOf(db, item.timID), days);
        }
    }

    void aDeletedDayIsFree() {
        Database db(file);
        const Zone zone("Europe/Berlin", 1, 0);
        TimeItem item = fair(zone);
        item.timID = addTimeItem(db, Root::TimeItems, item).id;
        item.ends = item.ends.addDays(3);
        const auto days = saveTimeItem(db, item, zone)->added;
        QSet<QDate> left = daysWithItems(db, 2024, 3, zone);
        QCOMPARE(left.size(), 4);
        for (const int gone : {0, 2, 1}) {
            endWithoutDay(db, days[gone].id);
            db.run("delete from TIMObj where timID=:id", {{"id", days[gone].id}});
            const QDate day(2024, 3, 8 + gone);
            left.remove(day);
            QVERIFY(timeItemsOf(db, day, zone).isEmpty());
            QCOMPARE(daysWithItems(db, 2024, 3, zone), left);
        }
        QCOMPARE(readTimeItem(db, item.timID, zone)->ends.date(), QDate(2024, 3, 7));
    }

    void anAnswerIsNoDayAndADayWithoutTheFirstIsAnItem() {
        Database db(file);
        const Zone zone("", 1, 0);
        const QDateTime end = zone.at(QDate(2024, 3, 9), QTime(17, 0));
        TimeItem item = fair(zone);
        item.timID = addTimeItem(db, Root::TimeItems, item).id;
        item.ends = end;
        const int second = saveTimeItem(db, item, zone)->added[0].id, answer = 2000;

        db.insert("TIMObj", {{"timID", answer}, {"timProjectID", answer}, {"timBelongsToID", item.timID}});
        endWithoutDay(db, answer);
        QCOMPARE(readTimeItem(db, item.timID, zone)->ends, end);

        db.run("delete from TIMObj where timID=:first", {{"first", item.timID}});
        for (const int added : {1, 0}) {  // and not again with each save
            TimeItem day = *readTimeItem(db, second, zone);
            day.ends = end;
            QCOMPARE(saveTimeItem(db, day, zone)->added.size(), added);
        }
        QCOMPARE(daysOf(db, daysOf(db, second)[1]), daysOf(db, second));
    }

    // Short lives of an appointment: one of its days is opened to type other times or words, or deleted.
    void whatBecomesOfEachDay_data() {
        QTest::addColumn<QString>("life");
        QTest::addColumn<QString>("days");
        const QString fair = "05 09:00 08 16:00", trip = "05 18:00 08 12:00";
        QTest::newRow("a long night") << fair + ", 06: 06 09:00 07 02:00"
                                      << "05 0900 1600, 06 0900 0200, 07 0000 0200, 07 0900 1600, 08 0900 1600";
        QTest::newRow("a long last night") << fair + ", 08: 08 09:00 09 02:00"
                                           << "05 0900 1600, 06 0900 1600, 07 0900 1600, 08 0900 0200, 09 0000 0200";
        QTest::newRow("the last day is deleted, and all of it moves") << trip + ", 08 deleted, 05: 12 18:00 15 00:00"
                                                                      << "12 1800 2359, 13 0000 2359, 14 0000 2359";
        QTest::newRow("a day is deleted") << fair + ", 07 deleted, 05: 05 10:00 08 16:00"
                                          << "05 1000 1600, 06 1000 1600, 08 1000 1600";
        QTest::newRow("the only further day is deleted") << "05 18:00 07 00:00, 06 deleted, 05 is at the lake"
                                                         << "05 1800 0000";
        QTest::newRow("it ends on the deleted day") << fair + ", 07 deleted, 05: 05 09:00 07 16:00"
                                                    << "05 0900 1600, 06 0900 1600, 07 0900 1600";
        QTest::newRow("until midnight") << fair + ", 08: 08 00:00 09 00:00"
                                        << "05 0900 1600, 06 0900 1600, 07 0900 1600, 08 0000 0000";
        QTest::newRow("a year too long for a moment")
            << fair + ", 06 is elsewhere, 05: 05 09:00 408 16:00, 05: 05 09:00 08 16:00"
            << "05 0900 1600, 06 0900 1600, 07 0900 1600, 08 0900 1600";
        QTest::newRow("begins earlier, by a middle day")
            << trip + ", 06: 04 20:00 06 23:59"
            << "04 2000 2359, 05 0000 2359, 06 0000 2359, 07 0000 2359, 08 0000 1200";
        QTest::newRow("moved by a day with its own hours") << trip + ", 06: 13 10:00 13 23:59"
                                                           << "12 1800 2359, 13 1000 2359, 14 0000 2359, 15 0000 1200";
    }
    void whatBecomesOfEachDay() {
        QFETCH(QString, life);
        Database db(file);
        const Zone india("Asia/Kolkata", 5, 30);
        int first = 0;
        for (const QString &step : life.split(", ")) {
            const QString date = "202702" + step.left(2), times = step.section(": ", -1);
            const int opened = db.value("select timID from TIMObj where timStartDate=:date", {{"date", date}}).toInt();
            if (step.endsWith("deleted")) {
                endWithoutDay(db, opened);
                db.run("delete from TIMObj where timID=:opened", {{"opened", opened}});
                continue;
            }
            const auto at = [&](int part) {
                return india.at(QDate(2027, 1, 31).addDays(times.section(' ', part, part).toInt()),
                                QTime::fromString(times.section(' ', part + 1, part + 1), "HH:mm"));
            };
            TimeItem item = first ? *readTimeItem(db, opened, india) : fair(india);
            if (!first) first = item.timID = addTimeItem(db, Root::TimeItems, item).id;
            if (times.contains(':')) {
                item.starts = at(0);
                item.ends = at(2);
            }
            item.timLocation = step;
            const auto changed = saveTimeItem(db, item, india);
            for (const Object &left : changed->left)
                db.run("delete from TIMObj where timID=:left", {{"left", left.id}});
        }
        QStringList days;
        for (QDate date(2027, 2, 1); date.month() == 2; date = date.addDays(1))
            for (const DayEntry &entry : timeItemsOf(db, date, india))
                days << text(date, "dd ") + text(entry.starts, "HHmm ") + text(entry.ends, "HHmm");
        QTEST(days.join(", "), "days");
    }

    void aDayIsTheOneWhereTheUserIs() {
        Database db(file);
        const Zone berlin("Europe/Berlin", 1, 0), tokyo("Asia/Tokyo", 9, 0);
        TimeItem dinner = fair(berlin);
        dinner.timID = addTimeItem(db, Root::TimeItems, dinner).id;
        dinner.starts = berlin.at(QDate(2024, 2, 10), QTime(20, 0));
        dinner.ends = dinner.starts.addSecs(3600);
        saveTimeItem(db, dinner, berlin);
        QCOMPARE(text(readTimeItem(db, dinner.timID, tokyo)->starts, "MM-dd HH:mm"), "02-11 04:00");
        QCOMPARE(daysWithItems(db, 2024, 2, tokyo), QSet<QDate>{QDate(2024, 2, 11)});
        QCOMPARE(timeItemsOf(db, QDate(2024, 2, 11), tokyo).value(0).starts, QTime(4, 0));
        QVERIFY(timeItemsOf(db, QDate(2024, 2, 10), tokyo).isEmpty());

        // A day with new hours is the one that it was at home, and takes no other's place.
        const Zone newYork("America/New_York", -5, 0);
        dinner.ends = berlin.at(QDate(2024, 2, 13), QTime(12, 0));
        saveTimeItem(db, dinner, berlin);
        const QStringList before = stored(db);
        TimeItem last = *readTimeItem(db, daysOf(db, dinner.timID).last(), newYork);
        last.ends = newYork.at(QDate(2024, 2, 13), QTime(5, 0));
        QVERIFY(saveTimeItem(db, last, newYork)->left.isEmpty());
        QCOMPARE(stored(db).mid(0, 3), before.mid(0, 3));
        QCOMPARE(stored(db)[3], QString(before[3]).replace("1100", "1000"));
        dinner = *readTimeItem(db, dinner.timID, newYork);
        dinner.ends = newYork.at(QDate(2024, 2, 13), QTime(7, 0));
        saveTimeItem(db, dinner, newYork);
        QCOMPARE(stored(db).mid(1, 2), before.mid(1, 2));  // or each day would end at that hour
        QCOMPARE(readTimeItem(db, dinner.timID, berlin)->ends.time(), QTime(13, 0));
    }

    void times_data() {
        QTest::addColumn<Zone>("zone");
        QTest::addColumn<QString>("start");
        QTest::addColumn<QString>("stored");
        QTest::newRow("before midnight in UTC") << Zone("", 2, 0) << "2024-01-02 00:30"
                                                << "20240102 2230";
        QTest::newRow("half hours") << Zone("", 5, 30) << "2024-01-02 10:15"
                                    << "20240102 0445";
        QTest::newRow("west") << Zone("", -5, 0) << "2024-01-01 20:00"
                              << "20240101 0100";
        QTest::newRow("summer") << Zone("Europe/Berlin", 1, 0) << "2024-07-01 09:00"
                                << "20240701 0700";
        QTest::newRow("winter") << Zone("Europe/Berlin", 2, 0) << "2024-01-01 09:00"
                                << "20240101 0800";
        QTest::newRow("the night in which the clocks go forward") << Zone("Europe/Berlin", 1, 0) << "2024-03-31 03:30"
                                                                  << "20240331 0130";
        QTest::newRow("and the evening after it") << Zone("Europe/Berlin", 1, 0) << "2024-03-31 23:30"
                                                  << "20240331 2130";
        QTest::newRow("a time that comes twice in UTC on the day when they go back")
            << Zone("Europe/Berlin", 1, 0) << "2024-10-27 00:30"
            << "20241027 223001";
        QTest::newRow("the second time") << Zone("Europe/Berlin", 1, 0) << "2024-10-27 23:30"
                                         << "20241027 2230";
        const char *casablanca = "Africa/Casablanca";
        QTest::newRow("they go back for Ramadan") << Zone(casablanca, 1, 0) << "2027-02-17 10:00"
                                                  << "20270217 1000";
        QTest::newRow("a zone that was entered then") << Zone(casablanca, 0, 0) << "2027-07-01 10:00"
                                                      << "20270701 0900";
    }
    void times() {
        QFETCH(Zone, zone);
        QFETCH(QString, start);
        Database db(file);
        TimeItem item = fair(zone);
        item.timUID = "KavettaTIM2024Jan02";
        item.timID = addTimeItem(db, Root::TimeItems, item).id;
        const QDateTime entered = QDateTime::fromString(start, "yyyy-MM-dd HH:mm");
        item.starts = item.ends = zone.at(entered.date(), entered.time());
        saveTimeItem(db, item, zone);
        QTEST(db.value("select timStartDate || ' ' || timStartTime from TIMObj").toString(), "stored");
        QCOMPARE(text(readTimeItem(db, item.timID, zone)->starts, "yyyy-MM-dd HH:mm"), start);
        QCOMPARE(timeItemsOf(db, entered.date(), zone).value(0).starts, entered.time());
    }

    void whatEarlierVersionsStoredKeepsItsHours_data() {
        QTest::addColumn<QString>("UID");
        QTest::addColumn<QString>("day");
        QTest::addColumn<QString>("time");
        QTest::addColumn<QString>("timTZ");
        QTest::newRow("typed in summer for winter") << "KavettaTIM2026Jul04"
                                                    << "20270104"
                                                    << "0800"
                                                    << "2,0";
        QTest::newRow("typed in winter for summer") << "KavettaTIM2027Jan04"
                                                    << "20270705"
                                                    << "0900"
                                                    << "1,0";
        QTest::newRow("invited from outside") << "launch@example.org"
                                              << "20270104"
                                              << "0900"
                                              << "2,0";
        QTest::newRow("invited by another user") << "KavettaTIM2026Jul04"
                                                 << "20270104"
                                                 << "090000"
                                                 << "2,0";
    }
    void whatEarlierVersionsStoredKeepsItsHours() {
        QFETCH(QString, UID);
        QFETCH(QString, day);
        QFETCH(QString, time);
        QFETCH(QString, timTZ);
        Database db(file);
        db.insert("TIMObj", {{"timID", 2000},
                             {"timProjectID", 2000},
                             {"timUID", UID},
                             {"timTZ", timTZ},
                             {"timStartDate", day},
                             {"timEndDate", day},
                             {"timStartTime", time},
                             {"timEndTime", time}});
        const Zone berlin("Europe/Berlin", 1, 0);
        TimeItem item = *readTimeItem(db, 2000, berlin);
        QCOMPARE(text(item.starts, "HH:mm"), "10:00");
        saveTimeItem(db, item, berlin);
        QCOMPARE(text(readTimeItem(db, 2000, berlin)->starts, "HH:mm"), "10:00");
    }

    void daysOfEarlierVersionsAreOneItem() {
        Database db(file);
        for (const int day : {7, 8, 9, 20}) {
            const QString date = QString("202403%1").arg(day, 2, 10, QChar('0'));
            db.insert("TIMObj", {{"timID", 2000 + day},
                                 {"timType", Entry::TimeItem},
                                 {"timProjectID", 2007},
                                 {"timUID", "KavettaTIM2024Jan04"},
                                 {"timSubject", QString("2024 Mar %1, Trip").arg(day, 2, 10, QChar('0'))},
                                 {"timTZ", "1,0"},
                                 {"timStartDate", date},
                                 {"timEndDate", date},
                                 {"timStartTime", "0700"},
                                 {"timEndTime", "1600"}});
        }
        const Zone berlin("Europe/Berlin", 1, 0);
        TimeItem item = *readTimeItem(db, 2007, berlin);
        QCOMPARE(text(item.ends, "MM-dd HH:mm"), "03-09 17:00");
        item.starts = item.starts.addDays(3);
        item.ends = item.ends.addDays(3);
        QVERIFY(saveTimeItem(db, item, berlin)->added.isEmpty());
        const QVector<Row> days = db.rows("select timStartDate from TIMObj order by timStartDate");
        QCOMPARE(days, (QVector<Row>{{"20240310"}, {"20240311"}, {"20240312"}, {"20240320"}}));  // one was moved before

        // What has become shorter since then stays so, though something hangs below the days that it has left.
        for (const Zone &zone : {berlin, Zone("Asia/Kolkata", 5, 30), Zone("", 5, 30)}) {
            item.ends = zone.at(QDate(2024, 3, 12), QTime(17, 0));
            saveTimeItem(db, item, zone);
            item.ends = item.ends.addDays(-2);
            saveTimeItem(db, item, zone);
            QCOMPARE(text(readTimeItem(db, 2007, zone)->ends, "MM-dd HH:mm"), "03-10 17:00");
        }
    }

    void invitationsFromOutsideAreFoundOnAllTheirDays() {
        Database db(file);
        const auto add = [&](const char *start, const char *end, int day) {
            db.insert("TIMObj", {{"timID", 2000 + day},
                                 {"timProjectID", 2000 + day},
                                 {"timYear", 2024},
                                 {"timMonth", 1},
                                 {"timDay", day},
                                 {"timStartDate", start},
                                 {"timEndDate", end},
                                 {"timStartTime", "000000"},
                                 {"timEndTime", "235959"}});
        };
        add("20240130", "20240202", 30);
        add("20241345", "20241345", 1);  // no date
        const Zone zone("", 2, 0);
        const QSet<QDate> days = daysWithItems(db, 2024, 2, zone);
        QVERIFY(days.contains(QDate(2024, 2, 2)) && !days.contains(QDate(2024, 2, 3)));
        const QVector<DayEntry> entries = timeItemsOf(db, QDate(2024, 2, 1), zone);
        QCOMPARE(entries.size(), 1);
        QCOMPARE(entries[0].starts, QTime(0, 0));
        QCOMPARE(entries[0].ends, QTime(23, 59));
        add("20240305T080000Z", "99991231T080000Z", 5);  // for ever
        QCOMPARE(daysWithItems(db, 2031, 2, zone).size(), 14 + 31 + 14 + 1);
        QCOMPARE(timeItemsOf(db, QDate(2031, 2, 1), zone).size(), 1);
    }

    void amounts_data() {
        QTest::addColumn<QString>("price");
        QTest::addColumn<QString>("units");
        QTest::addColumn<QString>("VAT");
        QTest::addColumn<QString>("amounts");
        QTest::newRow("plain") << "10.00"
                               << "3"
                               << "19"
                               << "30.00 5.70 35.70";
        QTest::newRow("a half goes to the even neighbour") << "0.25"
                                                           << "0.5"
                                                           << "0"
                                                           << "0.12 0.00 0.12";
        QTest::newRow("up") << "1.25"
                            << "1.5"
                            << "0"
                            << "1.88 0.00 1.88";
        QTest::newRow("VAT of what was rounded") << "1.85"
                                                 << "0.5"
                                                 << "19"
                                                 << "0.92 0.17 1.09";
        QTest::newRow("0.1 is no binary fraction") << "0.1"
                                                   << "3"
                                                   << "5"
                                                   << "0.30 0.02 0.32";
        QTest::newRow("credit") << "-0.01"
                                << "1"
                                << "19"
                                << "-0.01 -0.00 -0.01";
        QTest::newRow("exponent") << "1E2"
                                  << " 1. "
                                  << ".5"
                                  << "100.00 0.50 100.50";
        QTest::newRow("no price") << ""
                                  << "3"
                                  << "19"
                                  << "  0";
        QTest::newRow("large") << "99999999999999.99"
                               << "99999999999.99"
                               << "100"
                               << "9999999999998999000000000.00 9999999999998999000000000.00 "
                                  "19999999999997998000000000.00";
        for (const char *price : {"12,50", "1 000", " ", "ten", "nan", "1E30", "0x10", "1E999999", "."})
            QTest::newRow(price) << price << "1"
                                 << "19"
                                 << "no number";
        QTest::newRow("no VAT") << "1"
                                << "1"
                                << ""
                                << "no number";
    }
    void amounts() {
        QFETCH(QString, price);
        QFETCH(QString, units);
        QFETCH(QString, VAT);
        InvoiceRecord invoice;
        invoice.lines[1] = {"", price, units, "old", VAT, "old"};
        QString amounts = "no number";
        try {
            calculate(invoice);
            amounts = invoice.lines[1].base + ' ' + invoice.lines[1].VATAmount + ' ' + invoice.invTotal;
        } catch (const Failure &) {
        }
        QTEST(amounts, "amounts");
    }

    void typedNumbers_data() {
        QTest::addColumn<QString>("number");
        for (const auto &[typed, number] :
             std::initializer_list<std::pair<const char *, const char *>>{{"12,50", "12.50"},
                                                                          {"-0,125", "-0.125"},
                                                                          {"0.125", "0.125"},
                                                                          {".5", "0.5"},
                                                                          {"1E2", "1E2"},
                                                                          {"1.234,50 €", "1234.50"},
                                                                          {"-1.234.567,5", "-1234567.5"},
                                                                          {"EUR 1.250,--", "1250"},
                                                                          {"CHF 1'250.00\r\n", "1250.00"},
                                                                          {"Fr. −1’250.–", "-1250"},
                                                                          {"1\u202f250,00\u00a0€\n", "1250.00"},
                                                                          {"- 12 500", "-12500"},
                                                                          {"-£1,234.50", "-1234.50"},
                                                                          {" $    -1,234,567 ", "-1234567"},
                                                                          {"₹ 1,25,000.50", "125000.50"},
                                                                          {"Rs.12,50,000", "1250000"},
                                                                          {"۱۲٫۵", "none"},
                                                                          {"۱۲.۵", "12.5"},
                                                                          {"12,345", "12.345, or thousands"},
                                                                          {"-1.200 €", "-1.200, or thousands"},
                                                                          {"1234.500", "1234.500"},
                                                                          {"1.23,456.7", "none"},
                                                                          {"1/4", "none"},
                                                                          {"10-2", "none"},
                                                                          {"12 50", "none"},
                                                                          {"12\n500", "none"},
                                                                          {"(12.50)", "none"},
                                                                          {"12.50-", "none"},
                                                                          {"19 %", "none"},
                                                                          {"5 Mio", "none"},
                                                                          {"€", "none"},
                                                                          {" ", "none"}})
            QTest::newRow(typed) << number;
    }
    void typedNumbers() {
        const auto number = readNumber(QTest::currentDataTag());
        QTEST(number ? number->text + (number->isUnclear ? ", or thousands" : "") : "none", "number");
    }
    void typedPercentages() {
        QCOMPARE(readNumber("8.875 %", Typed::Percent)->text, "8.875");
        QVERIFY(!readNumber("8.875 %", Typed::Percent)->isUnclear);
    }

    void theTotalAddsRoundedAmounts() {
        InvoiceRecord invoice;
        invoice.lines[0] = invoice.lines[3] = {"", "10.50", "1", "", "5", ""};
        calculate(invoice);
        QCOMPARE(invoice.invVATTotal, "1.04");
    }

    void anInvoiceStaysWhenItsCustomerIsDeleted() {
        Database db(file);
        const int id = addInvoice(db, Root::Invoices).id;
        QVERIFY(readInvoice(db, id)->isNew);
        db.run("update Invoices set invHTMLBody='<p>Tea</p>', invTotal='5.00'");  // an older version has deleted him
        QCOMPARE(readInvoice(db, id)->invTotal, "5.00");
        QCOMPARE(readInvoice(db, id)->invForMailID, "");
    }

    void linesKeepEveryDescription() {
        for (const char *description : {"", "Consulting", "Plan; build; test", ";;;;;;"}) {
            const InvoiceLine read = unpackLine(packLine({description, "80.00", "2.5", "200.00", "19", "38.00"}));
            QCOMPARE(read.description, description);
            QCOMPARE(read.price + read.units + read.base + read.VAT + read.VATAmount, "80.002.5200.001938.00");
        }
        QCOMPARE(packLine({"", "50", "1", "", "20", ""}), ";50;1;;20;");
    }

    void aTemplateTakesValuesAsTheyAre() {
        QTextDocument address, page;
        address.setHtml("<p>To</p><p><b>Ann</b></p><p>Main Street</p>");
        page.setHtml("<p align=right>_ContactData_</p><p>__Desc1_: <i>_InvoiceTotal_</i> _Unknown_</p>");
        fillTemplate(page, {{"_ContactData_", {{}, &address}},
                            {"_Desc1_", {"a < b, _InvoiceTotal_\nand more"}},
                            {"_InvoiceTotal_", {"35.70"}}});
        QCOMPARE(page.toPlainText(), "To\nAnn\nMain Street\n_a < b, _InvoiceTotal_\nand more: 35.70 _Unknown_");
        const QTextBlockFormat inner = page.findBlockByNumber(1).blockFormat();
        QVERIFY(inner.alignment().testFlag(Qt::AlignRight) && inner.topMargin() + inner.bottomMargin() == 0);
        QTextDocument lines;
        lines.setHtml("<table><tr><td>Tea</td></tr></table><p>_Desc2_: _Units2_</p>");
        fillTemplate(lines, {{"_Desc2_", {}}, {"_Units2_", {}}});
        QVERIFY(lines.toPlainText().contains("Tea") && !lines.toPlainText().contains(':'));
        lines.setPlainText(
            "_Desc1_: _Units1_\n\n_Desc2_: _Units2_\n_Desc3_: _Units3_\n_Desc2_\nRoom _Room2_\nThank you! _Desc3_");
        fillTemplate(lines, {{"_Desc1_", {"Tea"}},
                             {"_Units1_", {"2"}},
                             {"_Desc2_", {}},
                             {"_Units2_", {}},
                             {"_Desc3_", {}},
                             {"_Units3_", {}}});
        QCOMPARE(lines.toPlainText(), "Tea: 2\n\n\nRoom _Room2_\nThank you! ");
        lines.setHtml("<a href='https://pay.example/?ref=_InvoiceID_'>Pay _InvoiceID_</a>");
        fillTemplate(lines, {{"_InvoiceID_", {"A 1"}}});
        QCOMPARE(lines.find("Pay A 1").charFormat().anchorHref(), "https://pay.example/?ref=A%201");
        QVERIFY(page.find("35.70").charFormat().fontItalic());
        QVERIFY(page.find("Ann").charFormat().fontWeight() > QFont::Normal);
    }

    void aMonthWithThousandsOfItemsIsThereAtOnce() {
        Database db(file);
        const QString body(5000, 'x');
        db.transaction([&] {
            db.insertAll("TIMObj",
                         {"timID", "timYear", "timMonth", "timDay", "timStartDate", "timEndDate", "timHTMLBody"}, 5000,
                         [&](int i) {
                             const QString day = text(QDate(2024, 3, 1 + i % 31), "yyyyMMdd");
                             return Row{2000 + i, 2024, 3, 1 + i % 31, day, day, body};
                         });
        });
        OwnTime timer;
        timer.start();
        QCOMPARE(daysWithItems(db, 2024, 3, Zone()).size(), 31);
        QVERIFY2(timer.elapsed() < 100, qPrintable(QString::number(timer.elapsed())));
    }
};

QTEST_MAIN(Planning)
#include "planning.moc"
