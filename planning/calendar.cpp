#include "planning/calendar.h"

#include <QTextCharFormat>

#include "core/database.h"
#include "mainwindow/kavettam.h"

static void markDays(KavettaM &w, QCalendarWidget *calendar) {
    calendar->setDateTextFormat(QDate(), QTextCharFormat());  // takes all marks away
    QTextCharFormat mark;
    mark.setFontItalic(true);
    mark.setFontStrikeOut(true);
    for (const Row &row : Database(w.DBName).rows(
             "select timStartDate, timEndDate from TIMObj where timYear=:SelYear and timMonth=:SelMonth",
             {{"SelYear", calendar->yearShown()}, {"SelMonth", calendar->monthShown()}})) {
        const QDate first = QDate::fromString(row[0].toString(), "yyyyMMdd");
        const QDate last = QDate::fromString(row[1].toString(), "yyyyMMdd");
        if (!first.isValid()) continue;
        calendar->setDateTextFormat(first, mark);
        for (QDate day = first.addDays(1); day <= last; day = day.addDays(1)) calendar->setDateTextFormat(day, mark);
    }
}

void TIM::RefreshEditorView(KavettaM &w) { markDays(w, w.KVGui.calTIMEdit); }
void TIM::RefreshViewerView(KavettaM &w) { markDays(w, w.KVGui.calTIMView); }
