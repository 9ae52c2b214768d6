#include <QApplication>
#include <QStorageInfo>

#include "core/maintenance.h"
#include "editor/dont_forget.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "program/open_database.h"
#include "tree/stored_tree.h"
#include "tree/tree.h"

// Works on the whole database, which fills the disks of these folders with about as much as it has itself.
static void workOnAll(KavettaM &w, const QStringList &folders, const std::function<void()> &work) {
    const auto room = [&] {
        qint64 free = 0;
        for (const QString &folder : folders) free += QStorageInfo(folder).bytesAvailable();
        return free;
    };
    w.Saves->finish();
    const double before = room(), needed = folders.size() * double(QFileInfo(w.DBName).size() + 1);
    LongWork(w).run(work, [&] { return qBound(0.0, (before - room()) / needed, 1.0); });
}

void KavettaM::on_actionCreateDB_triggered(bool) { DB::CreateDB(*this); }

void KavettaM::on_actionOpenDB_triggered(bool) {
    if (!DB::openAndStart(*this)) close();
}

static void saveTree(KavettaM &w) {
    if (!w.DBOpenWentFine) return;
    const bool hadCurrent = w.KVGui.tvKavetta->currentItem();
    const PausedTimers pause(w);
    KVTree::SaveTreeWidget(w);
    if (hadCurrent) KVTree::WhereAmI(w);
}

// "View" shows the words that are being written on "Edit".
static QWidget *pageInFront(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    QWidget *shown = shownPage(w);
    return shown == gui.stabDocView && openObject(shown) == openObject(gui.stabDocEdit) ? gui.stabDocEdit : shown;
}

// Ctrl+S: whoever presses it while writing means the text, and goes on writing.
void KavettaM::on_xbtnSaveTreeview_clicked(bool) {
    if (!DBOpenWentFine) return;
    QWidget *page = KVGui.tabMainL->currentWidget(), *writing = focusWidget();
    const bool isNote = writing && KVGui.tabDontForget->isAncestorOf(writing);
    if (writing && (writing == KVGui.txtPasswdPrivate || writing == KVGui.txtPasswdPublic))
        on_btnKVSaveEncryptionPasswords_clicked();
    else if (QWidget *shown = pageInFront(*this);
             !isNote && shown && isChanged(*this, shown) && !savePage(*this, shown))
        return;  // the user was told why, and is where he can mend it
    if (!Saves->answers()) return statusBar()->showMessage(GetMsgText(4762));  // these are saved soon in any case
    if (isNote) DFMngr::SaveDontForget(*this);
    saveTree(*this);
    KVGui.tabMainL->setCurrentWidget(page);
    if (writing) writing->setFocus();
}
void KavettaM::on_actionSaveTreeview_triggered(bool) { on_xbtnSaveTreeview_clicked(); }  // its menu names the key

void KavettaM::on_actionOptimizeDB_triggered(bool) {
    if (!DBOpenWentFine || !ask(*this, 2963)) return;
    message(*this, 3012);
    QApplication::processEvents();  // the message leaves the screen
    const QString temporary = KVGui.txtOSEnvTmpDir->text();
    try {
        // The copy in the temporary folder is written back over the database, whose old content is kept beside it.
        workOnAll(*this, {temporary, QFileInfo(DBName).path()}, [&] { DB::OptimizeDB(DBName, temporary); });
    } catch (const Failure &failure) {
        return messageHtml(*this, GetMsgHTML(3013) + "<br><br>" + failure.html);
    }
    message(*this, 3014);
}

void KavettaM::on_actionMakeDBDist_triggered(bool) {
    if (!databaseIsOpen(*this) || !ask(*this, 3015)) return;
    QSet<int> elsewhere;  // open in other programs
    for (const WatchedFile &file : qAsConst(FilesFromWatchDir))
        if (file.DBID) elsewhere << file.DBID;
    if (!saveFirst(*this, elsewhere) || !saveFirst(*this)) return;
    saveTree(*this);  // or the copy would still name what was deleted since the last save
    QString copy;
    workOnAll(*this, {QFileInfo(DBName).path()}, [&] { copy = DB::MakeDBDist(DBName); });
    messageHtml(*this, GetMsgText(2992) + copy.toHtmlEscaped());
}
