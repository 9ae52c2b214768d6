#include <QApplication>

#include "core/maintenance.h"
#include "editor/dont_forget.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "program/open_database.h"
#include "tree/tree.h"

void KavettaM::on_actionCreateDB_triggered(bool) { DB::CreateDB(*this); }

void KavettaM::on_actionOpenDB_triggered(bool) {
    if (!DB::openAndStart(*this)) close();
}

void KavettaM::on_actionSaveTreeview_triggered(bool) {
    if (!DBOpenWentFine) return;
    const bool hadCurrent = KVGui.tvKavetta->currentItem();
    const PausedTimers pause(*this);
    KVTree::SaveTreeWidget(*this);
    if (hadCurrent) KVTree::WhereAmI(*this);
}

// Ctrl+S: whoever presses it while writing means the text, and goes on writing.
void KavettaM::on_xbtnSaveTreeview_clicked(bool) {
    QWidget *page = KVGui.tabMainL->currentWidget(), *writing = focusWidget();
    if (DBOpenWentFine) DFMngr::SaveDontForget(*this);
    saveChanged(*this);
    on_actionSaveTreeview_triggered();
    KVGui.tabMainL->setCurrentWidget(page);
    if (writing) writing->setFocus();
}

void KavettaM::on_actionOptimizeDB_triggered(bool) {
    if (!DBOpenWentFine || !ask(*this, 2963)) return;
    message(*this, 3012);
    QApplication::processEvents();  // the message leaves the screen
    try {
        const BusyCursor busy;
        DB::OptimizeDB(DBName, KVGui.txtOSEnvTmpDir->text());
    } catch (const Failure &failure) {
        return messageHtml(*this, GetMsgHTML(3013) + "<br><br>" + failure.html);
    }
    message(*this, 3014);
}

void KavettaM::on_actionMakeDBDist_triggered(bool) {
    if (!databaseIsOpen(*this) || !ask(*this, 3015)) return;
    on_actionSaveTreeview_triggered();  // or the copy would still name what was deleted since the last save
    const QString copy = [&] {
        const BusyCursor busy;
        return DB::MakeDBDist(DBName);
    }();
    messageHtml(*this, GetMsgText(2992) + copy.toHtmlEscaped());
}
