#include <libical/ical.h>

#include <QtTest>

#include "core/failure.h"
#include "core/ical.h"
#include "core/names.h"
#include "core/zone.h"
#include "tests/own_time.h"

Q_DECLARE_METATYPE(Zone)

namespace {

QString calendar(const QString &event, const QString &before = "") {
    return "BEGIN:VCALENDAR\r\nVERSION:2.0\r\nPRODID:x\r\nMETHOD:REQUEST\r\n" + before +
           "BEGIN:VEVENT\r\nUID:a@b\r\nDTSTAMP:20240101T000000Z\r\n" + event + "END:VEVENT\r\nEND:VCALENDAR\r\n";
}

}  // namespace

class Invitations : public QObject {
    Q_OBJECT

private slots:
    // What colleagues' programs send, and where it stands in the user's own calendar
    void received_data() {
        QTest::addColumn<QString>("text");
        QTest::addColumn<Zone>("zone");
        QTest::addColumn<QString>("from");
        QTest::addColumn<QString>("to");
        QTest::addColumn<QString>("stored");
        const Zone berlin("Europe/Berlin", 1, 0), india("", 5, 30), utc("", 0, 0);
        QTest::newRow("UTC") << calendar("DTSTART:20240105T140000Z\r\nDTEND:20240105T153000Z\r\n") << utc
                             << "2024-01-05 14:00"
                             << "2024-01-05 15:30"
                             << "2024-1-5 20240105T140000Z 140000 20240105T153000Z 153000 0,0,";
        QTest::newRow("late in UTC, early in the user's next day")
            << calendar("DTSTART:20240101T193000Z\r\nDTEND:20240101T203000Z\r\n") << india << "2024-01-02 01:00"
            << "2024-01-02 02:00"
            << "2024-1-2 20240102T193000Z 193000 20240102T203000Z 203000 5,30,";
        QTest::newRow("a summer meeting, read in any season")
            << calendar("DTSTART:20240705T120000Z\r\nDTEND:20240705T130000Z\r\n") << berlin << "2024-07-05 14:00"
            << "2024-07-05 15:00"
            << "2024-7-5 20240705T120000Z 120000 20240705T130000Z 130000 1,0,Europe/Berlin";
        QTest::newRow("the clocks go back, and half past ten in UTC comes twice on that day")
            << calendar("DTSTART:20241026T223000Z\r\nDTEND:20241026T233000Z\r\n") << berlin << "2024-10-27 00:30"
            << "2024-10-27 01:30"
            << "2024-10-27 20241027T223000Z 223001 20241027T233000Z 233000 1,0,Europe/Berlin";
        QTest::newRow("the user's own zone by name")
            << calendar("DTSTART;TZID=Europe/Berlin:20240705T140000\r\nDTEND;TZID=Europe/Berlin:20240705T150000\r\n")
            << berlin << "2024-07-05 14:00"
            << "2024-07-05 15:00"
            << "2024-7-5 20240705T120000Z 120000 20240705T130000Z 130000 1,0,Europe/Berlin";
        QTest::newRow("the same time of day everywhere")
            << calendar("DTSTART:20240705T140000\r\n") << berlin << "2024-07-05 14:00"
            << "2024-07-05 14:00"
            << "2024-7-5 20240705T140000 140000 20240705T140000 140000 "
               "NonCUTBased";
        QTest::newRow("a zone named as on Windows")
            << calendar("DTSTART;TZID=Eastern Standard Time:20240105T200000\r\nDURATION:PT1H\r\n") << berlin
            << "2024-01-06 02:00"
            << "2024-01-06 03:00"
            << "2024-1-6 20240106T010000Z 010000 20240106T020000Z 020000 1,0,Europe/Berlin";
        QTest::newRow("a zone that only the text knows")
            << calendar("DTSTART;TZID=Ship:20240705T080000\r\n",
                        "BEGIN:VTIMEZONE\r\nTZID:Ship\r\nBEGIN:STANDARD\r\nDTSTART:19700101T000000\r\n"
                        "TZOFFSETFROM:-0300\r\nTZOFFSETTO:-0300\r\nEND:STANDARD\r\nEND:VTIMEZONE\r\n")
            << utc << "2024-07-05 11:00"
            << "2024-07-05 11:00"
            << "2024-7-5 20240705T110000Z 110000 20240705T110000Z 110000 0,0,";
        QTest::newRow("whole days, the end not included")
            << calendar("DTSTART;VALUE=DATE:20240307\r\nDTEND;VALUE=DATE:20240310\r\n") << india << "2024-03-07 00:00"
            << "2024-03-09 23:59"
            << "2024-3-7 20240307 000000 20240309 235959 5,30,";
        QTest::newRow("an end before the start")
            << calendar("DTSTART:20240105T140000Z\r\nDTEND:20230105T153000Z\r\n") << utc << "2024-01-05 14:00"
            << "2024-01-05 14:00"
            << "2024-1-5 20240105T140000Z 140000 20240105T140000Z 140000 0,0,";
    }
    void received() {
        QFETCH(QString, text);
        QFETCH(Zone, zone);
        const CalendarEvent event = readCalendar(text, zone);
        QTEST(QLocale::c().toString(event.start, "yyyy-MM-dd HH:mm"), "from");
        QTEST(QLocale::c().toString(event.end, "yyyy-MM-dd HH:mm"), "to");
        const StoredTimes times = storedTimes(event, zone);
        const QStringList columns{times.timStartDate, times.timStartTime, times.timEndDate, times.timEndTime,
                                  times.timTZ};
        const QString day = QString("%1-%2-%3 ").arg(times.timYear).arg(times.timMonth).arg(times.timDay);
        QTEST(day + columns.join(' '), "stored");
    }

    void whatIsWrittenIsReadBack() {
        const Zone zone("", 5, 30);
        CalendarEvent event;
        event.UID = "KavettaTIM2024Jan02";
        event.summary = "Plans; \"A\", B \\ C\nand more";
        event.location = QString("Café, ").repeated(60) + "1";
        event.description = QString("Grüße 😀").repeated(40) + "\n\nYours";
        event.organizer = "ann@example.org";
        event.start = zone.at(QDate(2024, 1, 2), QTime(1, 0));
        event.end = event.start.addSecs(3600);
        event.stamp = event.start;
        event.attendees = {{"Ann", "ann@example.org", "NEEDS-ACTION", true},
                           {"Doe, \"Bob\": x", "bob@example.org\r\nX-EVIL:1", "NEEDS-ACTION"}};
        for (const auto method : {CalendarEvent::Request, CalendarEvent::Cancel, CalendarEvent::Reply}) {
            event.method = method;
            if (method == CalendarEvent::Reply) event.attendees = {{"Bob", "bob@example.org", "ACCEPTED", true}};
            const QString text = calendarText(event);
            QVERIFY(text.contains("\r\nDTSTART:20240101T193000Z\r\nDTEND:20240101T203000Z\r\n"));
            icalcomponent *parsed = icalparser_parse_string(text.toUtf8());
            QVERIFY2(icalrestriction_check(parsed) && !strstr(icalcomponent_as_ical_string(parsed), "X-LIC-ERROR"),
                     icalcomponent_as_ical_string(parsed));
            icalcomponent_free(parsed);

            const CalendarEvent read = readCalendar(text, zone);
            QCOMPARE(read.method, method);
            QCOMPARE(read.UID, event.UID);
            QCOMPARE(read.summary, cutName(event.summary));  // on one line
            QCOMPARE(read.location, event.location);
            QCOMPARE(read.description, event.description);
            QCOMPARE(read.organizer, event.organizer);
            QCOMPARE(read.start, event.start);
            QCOMPARE(read.attendees.size(), event.attendees.size());
        }
        QCOMPARE(answerOf(readCalendar(calendarText(event), zone), "Bob@Example.org"), "ACCEPTED");

        event.allDay = true;  // the same days for everybody
        event.start = zone.at(QDate(2024, 1, 2), QTime(0, 0));
        event.end = zone.at(QDate(2024, 1, 3), QTime(23, 59));
        const CalendarEvent abroad = readCalendar(calendarText(event), Zone("", -8, 0));
        QCOMPARE(QLocale::c().toString(abroad.start, "MM-dd HH:mm"), "01-02 00:00");
        QCOMPARE(QLocale::c().toString(abroad.end, "MM-dd HH:mm"), "01-03 23:59");
    }

    void hostile_data() {
        QTest::addColumn<QString>("text");
        QTest::newRow("nothing") << "";
        QTest::newRow("no calendar") << "Dear all,\r\nsee you on Monday\r\n";
        QTest::newRow("no start") << calendar("");
        QTest::newRow("an impossible date") << calendar("DTSTART:20241345T140000Z\r\n");
        QTest::newRow("a start in words") << calendar("DTSTART:Monday\r\n");
        QTest::newRow("nested without end") << QString("BEGIN:VEVENT\r\n").repeated(200000);
        QTest::newRow("nested on one line") << QString("BEGIN:VEVENT\r").repeated(200000);
    }
    void hostile() {
        QFETCH(QString, text);
        QVERIFY_EXCEPTION_THROWN(readCalendar(text, Zone("", 0, 0)), Failure);
    }

    void aZoneThatChangesItsClocksEverySecondTakesNoTime() {
        const QString zone =
            "BEGIN:VTIMEZONE\r\nTZID:Mad\r\nBEGIN:STANDARD\r\nDTSTART:19700101T000000\r\nTZOFFSETFROM:-0300\r\n"
            "TZOFFSETTO:-0300\r\nRRULE:FREQ=%1\r\nEND:STANDARD\r\nEND:VTIMEZONE\r\n";
        OwnTime timer;
        timer.start();
        for (const char *rule : {"SECONDLY", "YEARLY;BYHOUR=1,2,3,4,5;BYMINUTE=1,2,3,4,5", "YEARLY;BYDAY=SU"})
            QCOMPARE(readCalendar(calendar("DTSTART;TZID=Mad:20300705T080000\r\n", zone.arg(rule)), Zone("", 0, 0))
                         .start.date(),
                     QDate(2030, 7, 5));
        QVERIFY(timer.elapsed() < 2000);
    }
};

QTEST_GUILESS_MAIN(Invitations)
#include "invitations.moc"
