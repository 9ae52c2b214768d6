// The two calendars: which days hold something, and what the chosen one holds
#include <QCalendarWidget>
#include <QListWidget>
#include <QTextCharFormat>

#include "core/time_item.h"
#include "core/zone.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "planning/time_page.h"
#include "tree/objects.h"
#include "tree/tree.h"

static const ShowsAll editorCalendar(Entry::TimeItem, TIM::RefreshEditorView);
static const ShowsAll viewerCalendar(Entry::TimeItem, TIM::RefreshViewerView);

void TIM::mark(QCalendarWidget *calendar, const QSet<QDate> &days) {
    calendar->setDateTextFormat(QDate(), QTextCharFormat());  // takes all marks away
    QTextCharFormat busy;
    busy.setFontItalic(calendar->locale().zeroDigit() == '0');  // many fonts have no other digits in italics
    busy.setFontStrikeOut(true);
    for (const QDate &day : days) calendar->setDateTextFormat(day, busy);
}

static void mark(KavettaM &w, QCalendarWidget *calendar) {
    Database db(w.DBName);
    TIM::mark(calendar, daysWithItems(db, calendar->yearShown(), calendar->monthShown(), Zone::of(db)));
}

static QString clockText(const QTime &time) { return QLocale::c().toString(time, "HHmm"); }

static void listDay(KavettaM &w, const QVector<DayEntry> &entries) {
    QListWidget *list = w.KVGui.lstTIMView;
    list->clear();
    QFont bold;
    bold.setBold(true);
    for (const DayEntry &entry : entries) {
        const QString starts = clockText(entry.starts), ends = clockText(entry.ends);
        for (const QString &text : {starts, "    " + entry.timSubject, ends, QString(91, '_')}) {
            auto *row = new QListWidgetItem(text, list);
            row->setData(IdRole, entry.timID);
            if (text == starts || text == ends) row->setFont(bold);
        }
    }
}

void TIM::RefreshEditorView(KavettaM &w) { ::mark(w, w.KVGui.calTIMEdit); }
void TIM::RefreshViewerView(KavettaM &w) {
    ::mark(w, w.KVGui.calTIMView);
    // The list stands beside the chosen day, also when nobody has clicked on it.
    Database db(w.DBName);
    listDay(w, timeItemsOf(db, w.KVGui.calTIMView->selectedDate(), Zone::of(db)));
}

void TIM::GetTIMDataForSelectedDate(KavettaM &w, Calendar calendar) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    const QDate day = (calendar == Calendar::Editor ? gui.calTIMEdit : gui.calTIMView)->selectedDate();
    Database db(w.DBName);
    const QVector<DayEntry> entries = timeItemsOf(db, day, Zone::of(db));
    if (calendar == Calendar::Viewer) listDay(w, entries);
    if (entries.isEmpty()) return;
    QTreeWidgetItem *last = KVTree::TreeViewNodeSearchByID(w, entries.last().timID);
    if (!last) return;
    gui.tabMainL->setCurrentWidget(gui.tabTreeView);
    gui.tvKavetta->goTo(last);
    gui.tvKavetta->scrollToItem(last);
    if (calendar == Calendar::Viewer) return;
    QStringList blocks;
    for (const DayEntry &entry : entries)
        blocks << clockText(entry.starts) + "<br>&nbsp;&nbsp;&nbsp;&nbsp;" + entry.timSubject.toHtmlEscaped() + "<br>" +
                      clockText(entry.ends) + "<br>" + QString(46, '_');
    const int most = 7;  // as many as a small screen holds
    QString html = blocks.mid(0, most).join("<br>");
    if (blocks.size() > most)
        html += QString("<br>and %1 more. The page View lists all of a day.").arg(blocks.size() - most);
    messageHtml(w, html, "TIM/Agenda event details");
}

void KavettaM::on_calTIMEdit_clicked() {
    TIM::GetTIMDataForSelectedDate(*this, TIM::Calendar::Editor);
    // Looking at another day moves nothing, though whoever has just made an appointment may think so.
    const QDate day = KVGui.calTIMEdit->selectedDate();
    const bool isItsDay = day >= KVGui.dteTIMStarts->date() && day <= KVGui.dteTIMEnds->date();
    if (openObject(KVGui.stabTIMCreateEdit) > 0 && !isItsDay)
        statusBar()->showMessage(GetMsgText(5100).replace("_Title_", KVGui.txtTIMSubject->text()), 10000);
}
void KavettaM::on_calTIMView_clicked() { TIM::GetTIMDataForSelectedDate(*this, TIM::Calendar::Viewer); }
void KavettaM::on_calTIMEdit_currentPageChanged() {
    if (DBOpenWentFine) TIM::RefreshEditorView(*this);
}
void KavettaM::on_calTIMView_currentPageChanged() {
    if (DBOpenWentFine) TIM::RefreshViewerView(*this);
}
void KavettaM::on_lstTIMView_clicked() {
    const QListWidgetItem *row = KVGui.lstTIMView->currentItem();
    const int DBID = row ? row->data(IdRole).toInt() : 0;
    if (DBID <= 0) return;
    TIM::ShowTIM(*this, DBID);
}
