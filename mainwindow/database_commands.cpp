#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/open_database.h"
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

void KavettaM::on_xbtnSaveTreeview_clicked(bool) { on_actionSaveTreeview_triggered(); }
