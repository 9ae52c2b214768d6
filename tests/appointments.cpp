#include <QCalendarWidget>

#include "tests/window.h"
#include "tree/tree.h"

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
        create("Dentist", QDate(2024, 3, 8));
        click(gui().calTIMView, QDate(2024, 3, 8));
        QCOMPARE(gui().lstTIMView->count(), 8);
        QCOMPARE(gui().lstTIMView->item(1)->text(), "    2024 Mar 08, Trade fair");

        // The fair becomes shorter; the day that it leaves is free again
        gui().stabTIM->setCurrentWidget(gui().stabTIMView);
        click(gui().calTIMView, QDate(2024, 3, 7));
        gui().lstTIMView->setCurrentRow(0);
        emit gui().lstTIMView->clicked(gui().lstTIMView->model()->index(0, 0));
        QCOMPARE(gui().dteTIMEnds->text(), "2024_Mar_09_17:00");
        gui().dteTIMEnds->setDate(QDate(2024, 3, 8));
        gui().btnSaveTIM->click();
        QVERIFY(!isMarked(QDate(2024, 3, 9)));

        restart();
        QCOMPARE(db().value("select count(*) from TIMObj").toInt(), 3);
        const int DBID = db().value("select timID from TIMObj where timDay=7").toInt();
        QCOMPARE(KVTree::TreeViewNodeSearchByID(w(), DBID)->childCount(), 1);
    }
};

JOURNEY(Appointments)
#include "appointments.moc"
