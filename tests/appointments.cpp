#include <QCalendarWidget>
#include <QClipboard>

#include "core/ical.h"
#include "core/zone.h"
#include "mail/contacts.h"
#include "mail/received.h"
#include "planning/time_page.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/tree.h"

// Takes the place of the system's, so that the program can be left open over midnight.
static int daysLater = 0;
extern "C" int gettimeofday(timeval *now, void *) noexcept {
    timespec time;
    clock_gettime(CLOCK_REALTIME, &time);
    *now = {time.tv_sec + daysLater * 24 * 60 * 60, time.tv_nsec / 1000};
    return 0;
}

// A person plans, finds what is planned, and invites others.
class Appointments : public QObject, protected Program {
    Q_OBJECT

    void create(const QString &name, const QDate &day) {
        gui().calTIMEdit->setSelectedDate(day);
        DialogAnswers answers({name});
        gui().btnCreateNewTIM->click();
    }
    void click(QCalendarWidget *calendar, const QDate &day) {
        calendar->setSelectedDate(day);
        emit calendar->clicked(day);
    }
    bool isMarked(const QDate &day) { return gui().calTIMEdit->dateTextFormat(day).fontStrikeOut(); }
    void addAccount(const QString &name, const QString &address) {
        db().insert("MailAccounts",
                    {{"maID", 1}, {"maNickName", name}, {"maIsDefault", "Y"}, {"maMailAddress", address}});
    }

    void openFirst() {
        gui().lstTIMView->setCurrentRow(0);
        emit gui().lstTIMView->clicked(gui().lstTIMView->model()->index(0, 0));
    }
    // As the receive program does
    static void deliver(const QString &file, const QString &address, const QString &sender,
                        const QByteArray &calendar) {
        Database db(file);
        Received::Inbox inbox(db, address);
        const QByteArray head = "From: " + sender.toUtf8() + "\nSubject: Launch\nContent-Type: text/calendar\n\n";
        db.transaction([&] { inbox.store(Received::prepare(head + calendar, {})); });
        db.transaction([&] { inbox.changeTree(); });
    }

    void planWithBob(const QString &name) {  // on 2 January 2030; he isn't invited yet
        start();
        addAccount("Ann", "ann@example.org");
        restart();
        create(name, QDate(2030, 1, 2));
        gui().cbxTIMType->setCurrentIndex(3);
        gui().txtTIMInvite->setText("Bob, bob@example.org");
    }

private slots:
    void aFairIsPlannedMovedAndFound() {
        start();
        create("Trade fair", QDate(2024, 3, 7));
        QCOMPARE(gui().dteTIMStarts->text(), "2024_Mar_07_08:00");
        QCOMPARE(gui().cbxTIMStatus->currentText(), "Pending");
        gui().dteTIMEnds->setDate(QDate(2024, 3, 9));
        gui().btnSaveTIM->click();
        gui().btnSaveTIM->click();
        QCOMPARE(db().value("select count(*) from TIMObj").toInt(), 3);
        const QTreeWidgetItem *fair = gui().tvKavetta->currentItem();
        QCOMPARE(fair->childCount(), 2);
        QCOMPARE(fair->child(1)->text(0), "2024 Mar 09, Trade fair");
        QVERIFY(isMarked(QDate(2024, 3, 9)) && !isMarked(QDate(2024, 3, 10)));

        // Another day is looked at: no question, and nothing moves
        click(gui().calTIMEdit, QDate(2024, 3, 20));
        QCOMPARE(gui().dteTIMStarts->text(), "2024_Mar_07_08:00");
        create("Dentist", QDate(2024, 3, 8));
        click(gui().calTIMView, QDate(2024, 3, 8));
        QCOMPARE(gui().lstTIMView->count(), 8);
        QCOMPARE(gui().lstTIMView->item(1)->text(), "    2024 Mar 08, Trade fair");

        // The fair becomes shorter; the day that it leaves is free again
        gui().stabTIM->setCurrentWidget(gui().stabTIMView);
        click(gui().calTIMView, QDate(2024, 3, 7));
        openFirst();
        QCOMPARE(gui().dteTIMEnds->text(), "2024_Mar_09_17:00");
        gui().dteTIMEnds->setDate(QDate(2024, 3, 8));
        gui().btnSaveTIM->click();
        QVERIFY(!isMarked(QDate(2024, 3, 9)));

        restart();
        QCOMPARE(db().value("select count(*) from TIMObj").toInt(), 3);
        const int DBID = db().value("select timID from TIMObj where timDay=7").toInt();
        QCOMPARE(KVTree::TreeViewNodeSearchByID(w(), DBID)->childCount(), 1);

        db().run("update TIMObj set timSendByID='anna@example.org'");
        gui().btnEmailInboxShowToDay->click();
        const auto listed = gui().tvInbox->findItems("2024 Mar 08, Trade fair", Qt::MatchExactly | Qt::MatchRecursive);
        QCOMPARE(listed.size(), 1);
    }

    void aJourneyIsOneAppointmentFromEachOfItsDays() {
        start();
        w().PasswdPrivate = "secret";
        create("Holiday", QDate(2027, 1, 1));
        gui().dteTIMEnds->setDate(QDate(2027, 1, 4));
        gui().btnSaveTIM->click();
        const int first = openObject(gui().stabTIMCreateEdit);
        const QTreeWidgetItem *item = gui().tvKavetta->find(first);
        const auto shown = [&](const QString &name) {
            QStringList days = {item->text(0)};
            for (int i = 0; i < item->childCount(); ++i) days << item->child(i)->text(0);
            for (QString &day : days) day.remove("2027 Jan ").remove(", " + name);
            days.sort();
            return days.join(' ');
        };
        const auto open = [&](int day) { KVObject::GetDataForViewOrPlay(w(), 9, itemId(item->child(day))); };

        KVObject::Rename(w(), itemId(item->child(1)), "2027 Jan 03, Holiday in Rome");
        QCOMPARE(shown("Holiday in Rome"), "01 02 03 04");
        open(0);
        gui().dteTIMEnds->setDate(QDate(2027, 1, 5));
        gui().btnSaveTIM->click();
        QCOMPARE(shown("Holiday in Rome"), "01 02 03 04 05");
        QCOMPARE(openObject(gui().stabTIMCreateEdit), first);  // which shows what became longer
        QCOMPARE(gui().dteTIMEnds->text(), "2027_Jan_05_17:00");
        QVERIFY(!isChanged(w(), gui().stabTIMCreateEdit));
        open(1);
        gui().dteTIMStarts->setDate(QDate(2027, 1, 13));
        gui().txtTIMSubject->setText("2027 Jan 03, Rome");
        gui().btnSaveTIM->click();
        QCOMPARE(shown("Rome"), "11 12 13 14 15");
        QVERIFY(!isMarked(QDate(2027, 1, 4)) && isMarked(QDate(2027, 1, 15)));
        gui().tvKavetta->goTo(item->child(3));
        gui().actionRemove->trigger();
        QVERIFY(!isMarked(QDate(2027, 1, 15)));

        db().insert("binObj", {{"binID", 9000}, {"binBelongsToID", first}, {"binData", QByteArray("a picture")}});
        open(2);
        gui().chkTIMEncrypt->setChecked(true);
        gui().btnSaveTIM->click();
        QVERIFY(db().value("select binData from binObj where binID=9000").toByteArray().startsWith("<encrypted>"));
        QCOMPARE(db().value("select count(distinct timHTMLBody) from TIMObj"), 1);
        QVERIFY(db().value("select min(timHTMLBody) from TIMObj").toString().startsWith("<encrypted>"));
    }

    void aNightShiftEndsOnTheNextDay() {
        start();
        create("Night shift", QDate(2024, 3, 7));
        gui().dteTIMStarts->setTime(QTime(22, 0));
        gui().dteTIMEnds->setDateTime(QDateTime(QDate(2024, 3, 8), QTime(6, 0)));
        gui().dteTIMStarts->setDate(QDate(2024, 3, 14));
        gui().btnSaveTIM->click();
        QCOMPARE(gui().dteTIMEnds->text(), "2024_Mar_15_06:00");
        QCOMPARE(gui().calTIMEdit->selectedDate(), QDate(2024, 3, 14));
        click(gui().calTIMView, QDate(2024, 3, 15));
        QCOMPARE(gui().lstTIMView->item(0)->text() + gui().lstTIMView->item(2)->text(), "00000600");
    }

    void theEndIsNotLeftBehind() {
        start();
        create("Meeting", QDate(2026, 1, 13));
        QDateTimeEdit *starts = gui().dteTIMStarts, *ends = gui().dteTIMEnds;
        QTRY_VERIFY((w().activateWindow(), starts->hasFocus()));
        const auto begin = [&](int section, const char *typed) {
            starts->setSelectedSection(QDateTimeEdit::Section(section));
            QTest::keyClicks(starts, typed);
            QTest::keyClick(starts, Qt::Key_Return);
        };
        ends->setTime(QTime(9, 30));
        begin(QDateTimeEdit::HourSection, "14");
        QCOMPARE(ends->text(), "2026_Jan_13_15:30");
        begin(QDateTimeEdit::DaySection, "14");
        QCOMPARE(ends->text(), "2026_Jan_14_15:30");
        begin(QDateTimeEdit::HourSection, "15");  // still before its end
        QCOMPARE(ends->text(), "2026_Jan_14_15:30");
        begin(QDateTimeEdit::MinuteSection, "30");
        QCOMPARE(ends->text(), "2026_Jan_14_16:00");
        ends->setFocus(Qt::TabFocusReason);  // where the hour comes next
        QCoreApplication::processEvents();
        QTest::keyClicks(ends, "1645");
        QCOMPARE(ends->text(), "2026_Jan_14_16:45");
        auto *line = ends->findChild<QLineEdit *>();
        QPoint hour(0, line->height() / 2);
        while (line->cursorPositionAt(hour) < 13) ++hour.rx();
        QTest::mouseClick(line, Qt::LeftButton, {}, hour);
        QCoreApplication::processEvents();
        QTest::keyClicks(ends, "17");
        QCOMPARE(ends->text(), "2026_Jan_14_17:45");
        ends->setTime(QTime(23, 0));
        begin(QDateTimeEdit::HourSection, "23");
        begin(QDateTimeEdit::MinuteSection, "30");
        QCOMPARE(ends->text(), "2026_Jan_15_00:30");

        // Of several days, all move, and only once the date is whole
        starts->setFocus();
        starts->setSelectedSection(QDateTimeEdit::YearSection);
        QTest::keyClicks(starts, "2026-02-2");
        QCOMPARE(ends->text(), "2026_Jan_15_00:30");
        QTest::keyClicks(starts, "0 8:00");
        gui().btnSaveTIM->click();
        QCOMPARE(ends->text(), "2026_Feb_21_00:30");
    }

    void aDateThatNobodyCanReadIsNotTheOneOfTheItemBefore() {
        start();
        create("Dentist", QDate(2026, 1, 13));
        const int DBID = openObject(gui().stabTIMCreateEdit);
        create("Meeting", QDate(2026, 1, 14));
        db().run("update TIMObj set timStartDate='soon' where timID=:id", {{"id", DBID}});
        KVObject::GetDataForViewOrPlay(w(), 9, DBID);
        QCOMPARE(gui().dteTIMStarts->text(), "No date");
        DialogAnswers answers({"ok"});
        gui().btnSaveTIM->click();
        QVERIFY(answers.said.value(0).contains("no date"));
        gui().dteTIMStarts->setDateTime(QDateTime(QDate(2026, 1, 13), QTime(8, 0)));
        gui().btnSaveTIM->click();
        QCOMPARE(db().value("select timStartDate from TIMObj where timID=:id", {{"id", DBID}}), "20260113");
    }

    void aDateIsTypedAsItIsWritten() {
        start();
        create("Retreat", QDate(2026, 12, 31));
        QDateTimeEdit *starts = gui().dteTIMStarts;
        QTRY_VERIFY((w().activateWindow(), starts->hasFocus()));
        const QDateTime before(QDate(2026, 12, 31), QTime(8, 0));
        constexpr auto All = QDateTimeEdit::NoSection, Year = QDateTimeEdit::YearSection,
                       Month = QDateTimeEdit::MonthSection, Day = QDateTimeEdit::DaySection,
                       Hour = QDateTimeEdit::HourSection, Minute = QDateTimeEdit::MinuteSection;
        struct Case {
            QDateTimeEdit::Section from;
            const char *keys, *date;  // none when it is refused
        };
        const auto type = [&](std::initializer_list<Case> cases) {
            for (const Case &typed : cases) {
                starts->setDateTime(before);
                starts->setFocus();
                typed.from == All ? starts->selectAll() : starts->setSelectedSection(typed.from);
                for (const char *key = typed.keys; *key; ++key)
                    *key == '\t' ? QTest::keyClick(starts, Qt::Key_Tab) : QTest::keyClick(starts, *key);
                w().statusBar()->clearMessage();
                gui().txtTIMSubject->setFocus();
                const QString date = typed.date ? typed.date : "2026_Dec_31_08:00";
                QVERIFY2(starts->text() == date, qPrintable(QString(typed.keys) + " gives " + starts->text()));
                QVERIFY2(w().statusBar()->currentMessage().isEmpty() == !!typed.date, typed.keys);
            }
        };
        type({{Year, "2027_Jan_02_17:00", "2027_Jan_02_17:00"},
              {Hour, "2027_Jan_02_17:00", "2027_Jan_02_17:00"},
              {Day, "2027_feb_03_09:05", "2027_Feb_03_09:05"},
              {Month, "2028-02-29 7:30", "2028_Feb_29_07:30"},
              {Minute, "2027-01-02T17:00", "2027_Jan_02_17:00"},
              {Year, "2027\tJanuary\t02\t17\t45", "2027_Jan_02_17:45"},
              {Year, "202711021745", "2027_Nov_02_17:45"},
              {Year, "2031Feb27", "2031_Feb_27_08:00"},
              {Year, "2028", "2028_Dec_31_08:00"},
              {Year, "28", nullptr},
              {Month, "mar151630", "2026_Mar_15_16:30"},
              {Month, "feb", "2026_Feb_28_08:00"},
              {Month, "1", nullptr},
              {Day, "4", "2026_Dec_04_08:00"},
              {Day, "41630", "2026_Dec_04_16:30"},
              {Day, "14:30", "2026_Dec_31_14:30"},
              {Hour, "1730", "2026_Dec_31_17:30"},
              {Hour, "9:30", "2026_Dec_31_09:30"},
              {Hour, "930", "2026_Dec_31_09:30"},
              {Hour, "1", "2026_Dec_31_01:00"},
              {Hour, "24", nullptr},
              {Hour, "2pm", "2026_Dec_31_14:00"},
              {Hour, "2027_01_02", "2027_Jan_02_08:00"},
              {Hour, "3.1.28", "2028_Jan_03_08:00"},
              {Hour, "30/4/2027", "2027_Apr_30_08:00"},
              {Hour, "30 April 2027", "2027_Apr_30_08:00"},
              {Day, "24. December 2027", "2027_Dec_24_08:00"},
              {Year, "24.12.2027 14.30 Uhr", "2027_Dec_24_14:30"},
              {All, "24.12.", "2026_Dec_24_08:00"},
              {All, "24.12. 14:30", "2026_Dec_24_14:30"},
              {All, "3. May 9 Uhr", "2026_May_03_09:00"},
              {All, "9.10 Uhr", "2026_Dec_31_09:10"},
              {All, "930", "2026_Dec_31_09:30"},
              {All, "12:15 am", "2026_Dec_31_00:15"},
              {All, "2027/4/30", "2027_Apr_30_08:00"},
              {All, "30/4/2027", "2027_Apr_30_08:00"},
              {All, "4/30/2027 2:30 p.m.", "2027_Apr_30_14:30"},
              {All, "31/12/2027", "2027_Dec_31_08:00"},
              {All, "30-04-2027", "2027_Apr_30_08:00"},
              {All, "30 4 2027", "2027_Apr_30_08:00"},
              {All, "30/4\t1430", "2026_Apr_30_14:30"},
              {All, "30th of April 27", "2027_Apr_30_08:00"},
              {All, "April 30", "2026_Apr_30_08:00"},
              {All, "Sept 3rd, 2027 11pm", "2027_Sep_03_23:00"},
              {All, "12/01/2027", "2027_Jan_12_08:00"},
              {All, "31.4.2027", nullptr},
              {All, "2027-02-30", nullptr},
              {All, "30.4.202", nullptr},
              {All, "30/4/2", nullptr},
              {All, "30 Ma 2027", nullptr},
              {All, "30 Juk", nullptr},
              {All, "25:00", nullptr},
              {All, "13 am", nullptr},
              {All, "1/2/0030", nullptr},
              {All, "soon", nullptr}});
        const auto back = qScopeGuard([language = QLocale()] { QLocale::setDefault(language); });
        QLocale::setDefault({QLocale::English, QLocale::UnitedStates});
        type({{All, "12/01/2027", "2027_Dec_01_08:00"},
              {All, "13/01/2027", "2027_Jan_13_08:00"},
              {All, "3.1.2027", "2027_Jan_03_08:00"},
              {All, "9.30", "2026_Dec_31_09:30"}});
        QLocale::setDefault(QLocale::French);
        type({{Day, "14 juillet 2027", "2027_Jul_14_08:00"},
              {All, "14 jui 2027", nullptr},
              {Month, "mai", "2026_May_31_08:00"}});

        // Saving takes what was typed, and tells what it couldn't take.
        starts->setFocus();
        starts->selectAll();
        QTest::keyClicks(starts, "31.4.2027");
        gui().btnSaveTIM->click();
        const QString told = w().statusBar()->currentMessage();
        QVERIFY2(told.contains("31.4.2027") && told.contains("was saved"), qPrintable(told));
        starts->selectAll();
        QTest::keyClicks(starts, "30.4.2027");
        gui().btnSaveTIM->click();
        QCOMPARE(db().value("select timStartDate from TIMObj"), "20270430");

        gui().txtTIMSubject->setFocus();
        starts->setFocus();
        starts->setSelectedSection(QDateTimeEdit::HourSection);
        for (const QChar key : QString("۲۸.۳.۲۰۲۷ ۱۱:۳۰"))
            QTest::sendKeyEvent(QTest::Click, starts, Qt::Key_unknown, key, Qt::NoModifier);
        QTest::keyClick(starts, Qt::Key_Return);
        QCOMPARE(starts->text(), "2027_Mar_28_11:30");
        for (const char *text : {"2027_Jan_02_17:00", " 2027-01-02 17:00\n", "2 elephants"}) {
            QGuiApplication::clipboard()->setText(text);
            QTest::keyClick(starts, Qt::Key_V, Qt::ControlModifier);
        }
        QCOMPARE(starts->text(), "2027_Jan_02_17:00");
    }

    void aDayWhoseFirstHourIsLeftOut() {
        const QByteArray zone = qgetenv("TZ");
        const auto move = [](const QByteArray &to) {
            to.isEmpty() ? qunsetenv("TZ") : qputenv("TZ", to);
            tzset();
        };
        move("Africa/Cairo");
        const auto back = qScopeGuard([&] { move(zone); });
        start();
        create("Holiday", QDate(2027, 4, 30));
        gui().dteTIMStarts->setTime(QTime(0, 0));
        gui().btnSaveTIM->click();
        QCOMPARE(gui().dteTIMStarts->text(), "2027_Apr_30_00:00");
        QCOMPARE(db().value("select timStartDate from TIMObj"), "20270430");
        QVERIFY(gui().lblTIMZone->isHidden());

        db().insert("OSEnv", {{"OSTZLocation", "Europe/Berlin"}, {"OSTZHourOffset", "1"}, {"OSTZMinuteOffset", "0"}});
        move("Asia/Tokyo");
        restart();
        QVERIFY(gui().lblTIMZone->text().contains("Europe/Berlin"));
        create("Call", QDate(2027, 4, 30));
        gui().btnGetCurrentDateTime->click();
        const QTimeZone berlin("Europe/Berlin");
        const QDateTime shown = gui().dteTIMStarts->dateTime();
        QVERIFY(qAbs(QDateTime(shown.date(), shown.time(), berlin).secsTo(QDateTime::currentDateTime())) < 100);
        gui().btnSaveTIM->click();
        emit gui().lblTIMZone->linkActivated("#");
        QVERIFY(gui().lblTIMZone->isHidden());
        QCOMPARE(db().value("select OSTZLocation || OSTZHourOffset from OSEnv"), "Asia/Tokyo9");

        move("CET-1CEST");  // a rule, and no place
        QCOMPARE(Zone::here().at(QDate(2027, 7, 1), QTime(9, 0)).toUTC().time(), QTime(7, 0));
        QCOMPARE(Zone().named(Zone::here().name()).at(QDate(2027, 1, 1), QTime(9, 0)).toUTC().time(), QTime(8, 0));
    }

    void theChosenDayIsListedWithoutAClick() {
        start();
        const QDate today = gui().calTIMView->selectedDate();
        create("Dentist", today);
        QCOMPARE(gui().lstTIMView->count(), 4);
        click(gui().calTIMEdit, today.addDays(1));
        QCOMPARE(gui().lstTIMView->count(), 4);
        restart();
        QCOMPARE(gui().lstTIMView->item(0)->text(), "0800");
        gui().calTIMView->setSelectedDate(today.addDays(1));
        QCOMPARE(gui().lstTIMView->count(), 0);
    }

    void whoLeavesTheProgramOpenFindsTodayInTheMorning() {
        start();
        const auto back = qScopeGuard([] { daysLater = 0; });
        const QDate yesterday = QDate::currentDate(), chosen = yesterday.addDays(40);
        gui().calTIMView->setSelectedDate(chosen);
        gui().btnEmailInboxShowAll->click();
        daysLater = 40;
        const QDate today = QDate::currentDate();
        QCOMPARE(today, chosen);
        db().insert("MailObj", {{"moID", 5000},
                                {"moMStatus", "R"},
                                {"moSubject", "Happy new year"},
                                {"moDateReceived", QLocale::c().toString(today, "yyyy_MMM_dd_10:00")}});
        QTRY_COMPARE(gui().calTIMEdit->selectedDate(), today);
        for (const QDateTimeEdit *date : std::initializer_list<QDateTimeEdit *>{
                 gui().dteSearchInbox, gui().dteSearchOutbox, gui().dteTIMCurrentDateTime, gui().dteTIMStarts})
            QCOMPARE(date->date(), today);
        QCOMPARE(gui().tvInbox->findItems("Happy new year", Qt::MatchExactly | Qt::MatchRecursive).size(), 1);

        create("Holiday", today.addDays(100));
        daysLater = 41;
        QTRY_COMPARE(gui().dteSearchInbox->date(), today.addDays(1));
        QCOMPARE(gui().dteTIMStarts->date(), today.addDays(100));
        QCOMPARE(gui().calTIMEdit->selectedDate(), today.addDays(100));
        gui().tabMainR->setCurrentWidget(gui().tabDocs);
        DialogAnswers answers({"Call"});
        gui().xbtnNewTIM->click();
        QCOMPARE(gui().dteTIMStarts->date(), today.addDays(1));
    }

    void whatIsEncryptedIsNeverStoredInTheClear() {
        start();
        addAccount("Ann", "ann@example.org");
        restart();
        create("Surprise", QDate(2024, 5, 1));
        const int DBID = db().value("select timID from TIMObj").toInt();
        db().insert("binObj", {{"binID", 9000}, {"binBelongsToID", DBID}, {"binData", QByteArray("a picture")}});
        gui().chkTIMEncrypt->setChecked(true);
        gui().txtTIMEditor->setPlainText("A cake for Bob");
        {
            DialogAnswers answers({"ok"});  // there is no password yet
            gui().btnSaveTIM->click();
        }
        QVERIFY(!db().value("select timTextBody || timHTMLBody from TIMObj").toString().contains("cake"));
        w().PasswdPrivate = "secret";
        gui().btnSaveTIM->click();
        const Row stored = db().row("select timTextBody, timHTMLBody, binData from TIMObj, binObj where binID=9000");
        for (const QVariant &value : stored) QVERIFY(value.toByteArray().startsWith("<encrypted>"));
        closePages(w(), {DBID});
        click(gui().calTIMView, QDate(2024, 5, 1));
        openFirst();
        QCOMPARE(gui().txtTIMEditor->toPlainText(), "A cake for Bob");
        QVERIFY(gui().chkTIMEncrypt->isChecked());

        // Whoever is invited learns when and where.
        gui().cbxTIMType->setCurrentIndex(3);
        gui().txtTIMInvite->setText("Bob, bob@example.org");
        QTest::keyClick(gui().txtTIMInvite, Qt::Key_Return);
        gui().btnSendAndSaveTIM->click();
        const Row sent =
            db().row("select moHTMLBody, moTextBody, binData from MailObj join binObj on binBelongsToID = moID");
        const QString calendar = readCalendar(sent.value(2).toString(), Zone("", 0, 0)).description;
        for (const QString &text : {sent.value(0).toString(), sent.value(1).toString(), calendar})
            QVERIFY2(text.contains("01 May 2024") && !text.contains("cake"), qPrintable(text));
    }

    void onlyTheNewestInvitationWaitsToBeSent() {
        planWithBob("Launch");
        const auto drafts = [&] {
            QStringList names;
            for (const Row &mail : db().rows("select moDisplayName from MailObj order by moID"))
                names << mail.value(0).toString();
            return names.join('|');
        };
        doubleClick(gui().btnSendAndSaveTIM);
        gui().btnSaveEmail->click();
        gui().dteTIMStarts->setTime(QTime(9, 0));
        gui().btnSendAndSaveTIM->click();
        QCOMPARE(drafts(), "2030 Jan 02, Launch");
        QCOMPARE(db().value("select count(*) from binObj where binType=600").toInt(), 1);
        QVERIFY(gui().txtEmailEditor->toPlainText().contains("09:00"));

        QTest::keyClicks(gui().txtEmailEditor, "Dear Bob");
        gui().btnSaveEmail->click();
        gui().btnSendAndSaveTIM->click();
        QCOMPARE(drafts(), "Older draft: 2030 Jan 02, Launch|2030 Jan 02, Launch");
        Database file = db();
        const int mail = openObject(gui().stabEmailSend);
        SaveBinData(file, mail, "Map.pdf", "Map.pdf", 210, "application/pdf,pdf,210,0", "a map");
        file.run("update binObj set binBelongsToID=:mail where binDisplayName='Map.pdf'", {{"mail", mail}});
        gui().btnSendAndSaveTIM->click();
        QCOMPARE(drafts().count("Older"), 2);

        w().RepositionID = openObject(gui().stabEmailSend);  // this one is being sent
        w().SendMailStatTimer.start();
        gui().btnSendAndSaveTIM->click();
        w().SendMailStatTimer.stop();
        QCOMPARE(drafts().count("Launch"), 4);
        QCOMPARE(drafts().count("Older"), 2);
    }

    void guestsOfOneDayKeepTheOthers() {
        planWithBob("Trade fair");
        gui().dteTIMEnds->setDate(QDate(2030, 1, 4));
        gui().btnSendAndSaveTIM->click();
        gui().btnSaveEmail->click();
        TIM::ShowTIM(w(), db().value("select timID from TIMObj where timDay=3").toInt());
        gui().btnSendAndSaveTIM->click();
        QStringList sent;
        for (const Row &mail : db().rows("select binData from binObj where binType=600 order by binID"))
            sent << readCalendar(mail[0].toString(), Zone()).UID;
        QCOMPARE(sent.size(), 2);
        QVERIFY(sent[0] != sent[1]);
        const QString invited = "select timDay from TIMObj where timUID=:UID order by timDay";
        QCOMPARE(db().rows(invited, {{"UID", sent[0]}}), (QVector<Row>{{2}, {4}}));
        QCOMPARE(db().rows(invited, {{"UID", sent[1]}}), (QVector<Row>{{3}}));

        // Both say what holds when the whole fair is moved from its last day.
        QTest::keyClicks(gui().txtEmailEditor, "Dear Bob");
        TIM::ShowTIM(w(), db().value("select timID from TIMObj where timDay=4").toInt());
        gui().dteTIMStarts->setDate(QDate(2030, 1, 11));
        {
            DialogAnswers answers({"save"});
            gui().btnSaveTIM->click();
        }
        QVector<int> days;
        for (const Row &mail : db().rows("select binData from binObj where binType=600 order by binID"))
            days << readCalendar(mail[0].toString(), Zone()).start.date().day();
        QCOMPARE(days, (QVector<int>{9, 10}));
        const QString shown = gui().txtEmailEditor->toPlainText();
        QVERIFY2(shown.contains("Dear Bob") && shown.contains("When: 10 Jan 2030"), qPrintable(shown));
    }

    void anUnsentInvitationSaysWhatHoldsNow() {
        planWithBob("Launch");
        gui().btnSendAndSaveTIM->click();
        QTest::keyClicks(gui().txtEmailEditor, "Dear Bob");
        gui().btnSaveEmail->click();

        gui().dteTIMStarts->setDate(QDate(2030, 1, 9));
        gui().txtTIMLocation->setText("Hall 5");
        gui().txtTIMInvite->setText("Carl <carl@example.org>");
        QTest::keyClick(gui().txtTIMInvite, Qt::Key_Return);
        gui().btnSaveTIM->click();
        const QString shown = gui().txtEmailEditor->toPlainText(),
                      calendar = db().value("select binData from binObj where binType=600").toString();
        QVERIFY2(
            shown.contains("Dear Bob") && shown.contains("When: 09 Jan 2030, 08:00") && shown.contains("Where: Hall 5"),
            qPrintable(shown));
        QCOMPARE(gui().txtEmailSendSubject->text(), "2030 Jan 09, Launch");
        QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Bob,bob@example.org;Carl,carl@example.org");
        QVERIFY2(calendar.contains("DTSTART:20300109T080000Z") && calendar.contains("LOCATION:Hall 5") &&
                     calendar.contains("UID:KavettaTIM") && calendar.contains("When: 09 Jan 2030") &&
                     calendar.contains("SEQUENCE:3"),
                 qPrintable(calendar));
    }

    void aMeetingAtNightIsTheSameInstantForEverybody() {
        start();
        addAccount("Ann", "ann@example.org");
        restart();
        gui().txtOSEnvTZLocation->setText("Asia/Kolkata");
        gui().btnOSEnvApply->click();
        create("Launch", QDate(2024, 1, 2));
        gui().dteTIMStarts->setTime(QTime(1, 0));
        gui().dteTIMEnds->setTime(QTime(2, 0));
        gui().cbxTIMType->setCurrentIndex(3);
        {
            DialogAnswers answers({"ok"});
            gui().btnSendAndSaveTIM->click();
            QVERIFY(answers.said.value(0).contains("recipient"));
        }
        gui().txtTIMInvite->setText("Bob, bob@example.org");
        QTest::keyClick(gui().txtTIMInvite, Qt::Key_Return);
        gui().btnSendAndSaveTIM->click();

        QCOMPARE(gui().tabMainR->currentWidget(), gui().tabEmail);
        QCOMPARE(gui().cbxEmailSendTo->currentText(), "Bob");
        QCOMPARE(gui().cbxEmailSendTo->count(), 1);
        const Row sent = db().row(
            "select binData, moID, moMStatus, binFormatType from binObj join MailObj on binBelongsToID = moID");
        const CalendarEvent event = readCalendar(sent.value(0).toString(), Zone("", -8, 0));
        QCOMPARE(event.method, CalendarEvent::Request);
        QCOMPARE(event.start.toString(Qt::ISODate).left(16), "2024-01-01T11:30");
        QCOMPARE(event.organizer, "ann@example.org");
        QCOMPARE(event.attendees.size(), 2);
        QCOMPARE(event.UID, db().value("select timUID from TIMObj").toString());
        QCOMPARE(sent.value(2), "N");  // it is only written yet
        QCOMPARE(sent.value(3), "text/calendar,ics,600,0");

        // Bob has a calendar of his own, eight hours behind UTC
        discard();
        const QString anns = database + ".ann";
        QVERIFY(QFile::rename(database, anns));
        createDatabaseFromTemplate(database);
        deliver(database, "bob@example.org", "Ann <ann@example.org>", sent.value(0).toByteArray());
        db().insert("OSEnv", {{"OSTZHourOffset", "-8"}, {"OSTZMinuteOffset", "0"}});
        addAccount("Bob", "bob@example.org");
        restart();
        gui().stabTIM->setCurrentWidget(gui().stabTIMView);
        click(gui().calTIMView, QDate(2024, 1, 1));
        openFirst();
        QCOMPARE(gui().dteTIMStarts->text(), "2024_Jan_01_11:30");
        gui().cbxTIMStatus->setCurrentText("Accepted");
        gui().btnSendAndSaveTIM->click();
        gui().btnSendAndSaveTIM->click();
        QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Ann,ann@example.org");
        const QByteArray answer =
            db().value("select binData from binObj where binDisplayName='KavettaMeetingRequest.ics'").toByteArray();

        deliver(anns, "ann@example.org", "Bob <bob@example.org>", answer);
        discard();
        QVERIFY(QFile::remove(database) && QFile::rename(anns, database));
        restart();
        const int DBID = db().value("select timID from TIMObj").toInt();
        QStringList below;
        const QTreeWidgetItem *meeting = KVTree::TreeViewNodeSearchByID(w(), DBID);
        for (int i = 0; i < meeting->childCount(); ++i) below << meeting->child(i)->text(0);
        QVERIFY2(below.contains("Accepted by Bob <bob@example.org>"), qPrintable(below.join(", ")));
        QCOMPARE(db().value("select count(*) from TIMObj where timYear > 0").toInt(), 1);
        KVObject::GetDataForViewOrPlay(w(), 9, itemId(meeting->child(meeting->childCount() - 1)));
        QCOMPARE(openObject(gui().stabTIMCreateEdit), DBID);  // an answer leads to its invitation
    }

    void anotherTimeZoneMovesNothing() {
        start();
        const auto live = [&](const char *place) {
            gui().txtOSEnvTZLocation->setText(place);
            gui().btnOSEnvApply->click();
            QCoreApplication::processEvents();
        };
        live("Asia/Kolkata");
        create("Launch", QDate(2024, 1, 2));
        gui().btnSaveTIM->click();
        const auto stored = [&] { return db().value("select timStartDate || timStartTime from TIMObj").toString(); };
        const QString before = stored();
        gui().txtTIMLocation->setText("Hall 2");
        for (const char *answer : {"cancel", "save"}) {  // it is being written
            DialogAnswers answers({answer});
            live("Asia/Tokyo");
            QVERIFY(answers.said.value(0).contains("Launch"));
        }
        QCOMPARE(gui().dteTIMStarts->text(), "2024_Jan_02_11:30");
        gui().btnSaveTIM->click();
        QCOMPARE(stored(), before);
        live("Asia/Dubai");
        QCOMPARE(gui().dteTIMStarts->text(), "2024_Jan_02_06:30");
        gui().txtOSEnvTZHourOffset->setText("0");  // typed, but never stored
        gui().txtTIMLocation->setText("Hall 3");
        gui().btnSaveTIM->click();
        QCOMPARE(stored(), before);
    }

    void aContactIsInvitedFromTheTree() {
        start();
        Database file = db();
        const Object ann = AddContact(file, {.NickName = "Ann", .MailAddress = "ann@x.org"});
        showMade(w(), ann, "_folder.png");
        create("Launch", QDate(2024, 1, 2));
        gui().txtTIMInvite->setText("Bo");
        gui().tvKavetta->setCurrentItem(KVTree::TreeViewNodeSearchByID(w(), ann.id));
        gui().actionInvite->trigger();
        QCOMPARE(w().ComboBox2List(gui().cbxTIMInvited), "Ann,ann@x.org");
        QCOMPARE(gui().cbxTIMType->currentData().toString(), "MeetingRequest");
        QCOMPARE(gui().txtTIMInvite->text(), "Bo");
    }

    void anOrganizerCallsTheMeetingOff() {
        start();
        create("Launch", QDate(2030, 1, 2));  // before there is an account
        addAccount("Ann", "ann@example.org");
        restart();
        click(gui().calTIMView, QDate(2030, 1, 2));
        openFirst();
        gui().txtTIMInvite->setText("Bob, bob@example.org");
        QTest::keyClick(gui().txtTIMInvite, Qt::Key_Return);
        gui().btnSendAndSaveTIM->click();
        const auto warned = [&] {  // when everything is sent
            gui().btnSaveEmail->click();
            db().run("update MailObj set moMStatus='S'");
            DialogAnswers answers({"cancel"});
            gui().btnTIMDelete->click();
            return answers.said[0].contains("guests");
        };
        QVERIFY(warned());
        gui().cbxTIMStatus->setCurrentIndex(gui().cbxTIMStatus->findText("call", Qt::MatchContains));
        QVERIFY(gui().btnSendAndSaveTIM->text().contains("call off"));
        gui().btnSendAndSaveTIM->click();
        QCOMPARE(gui().txtEmailSendSubject->text(), "Cancelled: 2030 Jan 02, Launch");
        const QTreeWidgetItem *meeting = KVTree::TreeViewNodeSearchByID(w(), openObject(gui().stabTIMCreateEdit));
        QCOMPARE(meeting->text(0), "2030 Jan 02, Cancelled: Launch");
        QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Bob,bob@example.org");
        const CalendarEvent event =
            readCalendar(db().value("select binData from binObj order by binID desc").toString(), Zone());
        QCOMPARE(event.method, CalendarEvent::Cancel);
        QCOMPARE(event.organizer, "ann@example.org");
        QCOMPARE(event.UID, db().value("select timUID from TIMObj").toString());
        QVERIFY(!warned());

        const int launch = openObject(gui().stabTIMCreateEdit);
        create("Dentist", QDate(2030, 1, 3));
        KVObject::GetDataForViewOrPlay(w(), 9, launch);
        QVERIFY(!isChanged(w(), gui().stabTIMCreateEdit));
    }

    void anInvitationIsAnsweredToItsOrganizer() {
        start();
        addAccount("Bob", "bob@example.org");
        db().insert("TIMObj", {{"timID", 5000},
                               {"timType", 9},
                               {"timBelongsToID", 9},
                               {"timEntryType", "MeetingRequest"},
                               {"timStatus", "Pending"},
                               {"timYear", 2024},
                               {"timMonth", 1},
                               {"timDay", 2},
                               {"timStartDate", "20240102T080000Z"},
                               {"timEndDate", "20240102T090000Z"},
                               {"timStartTime", "080000"},
                               {"timEndTime", "090000"},
                               {"timOrganizer", "ann@example.org"},
                               {"timSubject", "2024 Jan 2, Launch"},
                               {"timToList", "Bob,bob@example.org;Eve,eve@example.org"},
                               {"timReceivedByID", "bob@example.org"},
                               {"timHTMLBody", "Bring <cake> & tea"},
                               {"timUID", "launch@example.org"},
                               {"timProjectID", 5000},
                               {"timData",
                                "BEGIN:VCALENDAR\nMETHOD:REQUEST\nBEGIN:VEVENT\nUID:launch@example.org\n"
                                "DTSTART:20240102T080000Z\nSEQUENCE:4\nEND:VEVENT\nEND:VCALENDAR\n"}});
        restart();
        click(gui().calTIMView, QDate(2024, 1, 2));
        openFirst();
        QCOMPARE(gui().txtTIMEditor->toPlainText(), "Bring <cake> & tea");
        emit gui().cbxTIMSender->activated(0);
        {
            DialogAnswers answers({"no"});
            gui().btnSendAndSaveTIM->click();
            QVERIFY(answers.said.value(0).contains("Accepted"));
        }
        QCOMPARE(db().value("select count(*) from MailObj").toInt(), 0);
        QVERIFY(!gui().btnSendAndSaveTIM->text().contains("reply"));
        // The organizer moves it while an answer is being written
        gui().cbxTIMStatus->setCurrentText("Accepted");
        db().run("update TIMObj set timStartTime='083000', timDateSend='20240101T120000Z'");
        fillAgain(w(), {9});
        QCOMPARE(gui().cbxTIMStatus->currentText(), "Accepted");
        QVERIFY(gui().btnSendAndSaveTIM->text().contains("reply"));
        gui().btnSendAndSaveTIM->click();
        QCOMPARE(gui().txtEmailSendSubject->text(), "Accepted: 2024 Jan 2, Launch");
        QVERIFY(gui().txtEmailEditor->toPlainText().contains("Accepted by Bob"));
        QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "ann@example.org,ann@example.org");
        const CalendarEvent answer =
            readCalendar(db().value("select binData from binObj where binDisplayName like '%.ics'").toString(), Zone());
        QCOMPARE(answer.method, CalendarEvent::Reply);
        QCOMPARE(answer.start.toUTC().time(), QTime(8, 30));
        QCOMPARE(answer.UID, "launch@example.org");
        QCOMPARE(answer.sequence, 4);  // or its calendar takes the answer for one to an earlier date
        QCOMPARE(answer.organizer, "ann@example.org");
        QCOMPARE(answer.attendees.size(), 1);
        QCOMPARE(answerOf(answer, "bob@example.org"), "ACCEPTED");
    }
};

JOURNEY(Appointments)
#include "appointments.moc"
