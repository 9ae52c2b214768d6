#include <QApplication>
#include <QCloseEvent>

#include "core/paths.h"
#include "editor/dont_forget.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "mainwindow/web.h"
#include "media/player.h"
#include "media/recording.h"
#include "packages/packager.h"
#include "program/unsaved_text.h"
#include "transfer/downloads.h"
#include "transfer/watched_folder.h"
#include "tree/stored_tree.h"

// A mail goes on without the window, and its writer should know. What is being received comes in at the next start.
static bool leavesMails(KavettaM &w) {
    if (w.SendMailStatTimer.isActive()) w.SendMailStatus();  // it may have ended since the last look
    return !w.SendMailStatTimer.isActive() || endAllTheSame(w, GetMsgHTML(3303));
}

// Other programs go on, too, with files that are gone by then.
static bool leavesOpenFiles(KavettaM &w) {
    QStringList names;
    for (const QString &name : openElsewhere()) names << name.toHtmlEscaped();
    return names.isEmpty() || endAllTheSame(w, GetMsgHTML(4252) + firstLines(names));
}

// What came by itself is gone with the window.
static bool leavesNothingUnread(KavettaM &w) {
    if (w.KVGui.btnNotice->isHidden()) return true;
    w.KVGui.btnNotice->hide();
    return endAllTheSame(w, w.KVGui.btnNotice->toolTip());
}

// Saves all and ends the program. False when it has to go on: nothing was stopped then.
static bool SaveAndQuit(KavettaM &w) {
    if (w.flgImportDirIsRunning) {
        message(w, 3118);
        if (w.DBOpenWentFine) {
            KVTree::SaveTreeWidget(w);
            DFMngr::SaveDontForget(w);
        }
        return false;
    }
    if (w.Download) {
        if (!ask(w, 3510)) return false;
        if (w.Download) return w.Download->giveUp(), false;  // the window closes when the command has ended
    }
    if (!leavesMails(w) || !leavesOpenFiles(w) || !leavesNothingUnread(w)) return false;
    if (w.DBOpenWentFine) {
        if (!saveFirst(w)) return false;
        if (w.RecordInProgress) w.RecordInProgress->stop();
        w.Saves->waitUntilFree();
        if (!storeLastFiles(w)) return false;
        const PausedTimers pause(w);
        w.Saves->stop();  // or what is saved now would come back as unsaved
        w.Saves->finish();
        try {
            PackageMngr::CancelPackage(w);  // one that was only begun leaves nothing in the tree
            KVTree::SaveTreeWidget(w);
            DFMngr::SaveDontForget(w);
            Database db(w.DBName);
            forgetUnsavedText(db);
            db.run("update Kavetta set DBName=:flgDBName", {{"flgDBName", w.DBName}});
        } catch (const Failure &failure) {  // the disk may be gone for good
            const int atStake = w.Saves->isAllStored() ? 9107 : 9104;
            if (!endAllTheSame(w, failure.html + "<br><br>" + GetMsgHTML(atStake))) return w.Saves->start(), false;
        }
        w.DBOpenWentFine = false;
        Database::keepTo({});
    }
    for (QTimer *timer : {&w.WatchDirTimer, &w.TreePreviewTimer, &w.PlayListTimer, &w.VLCTimer, &w.SlideShowTimer})
        timer->stop();
    if (w.flgVLCFound) w.VLCPlayer->stop();
    forgetVisits(w.KVGui);
    w.RemoveTempFiles();
    QApplication::quit();
    return true;
}

void KavettaM::on_actionQuit_triggered(bool) { close(); }

void KavettaM::closeEvent(QCloseEvent *qtEvent) {
    bool quits = false;
    guard(*this, [&] { quits = SaveAndQuit(*this); });
    qtEvent->setAccepted(quits);
}

void KavettaM::RemoveTempFiles() { RemoveTempDir(); }
