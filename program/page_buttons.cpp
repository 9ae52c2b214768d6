/*
 * Answers clicks on the main window's buttons, mostly by passing them on to a menu, a tab or a
 * routine of the window, and gives the checkable buttons of the bar a second way in through the
 * view menu. listPages needs the window's widgets and the filled view menu, and should run once,
 * because each run inserts its entries and a separator again. A chosen entry clicks the button
 * itself, so the page changes by the same path as with the mouse, and then the keyboard focus
 * moves into the page.
 */
#include <QKeyEvent>
#include <QShortcut>

#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/popup.h"
#include "program/context_menus.h"
#include "tree/removal.h"

void KavettaM::on_btnToggleTreeviewMode_clicked(bool) { TogglePreviewMode(); }
void KavettaM::on_btnMenu_clicked(bool) { popFileMenu(); }
void KavettaM::on_btnRecent_clicked(bool) { popRecentMenu(); }
void KavettaM::on_btnSpellCheck_clicked(bool) { popUp(KVGui.menuSpellCheck, KVGui.btnSpellCheck); }
void KavettaM::on_btnShowMostRecent_clicked(bool) { ShowMostRecent(); }
void KavettaM::on_xbtnShowMostRecent_clicked(bool) { ShowMostRecent(); }

// Its key means "redo" to most people, so it deletes only in a list, and there what is marked.
void KavettaM::on_xbtnDeleteTreeItem_clicked(bool) {
    if (KVGui.tvKavetta->hasFocus()) KVObject::DeleteObj(*this);
    if (KVGui.tvInbox->hasFocus()) on_btnEmailInboxDelete_clicked();
}

void KavettaM::on_btnShowTabContacts_clicked(bool) { KVGui.tabMainR->setCurrentIndex(tabContacts); }
void KavettaM::on_btnShowTabEmail_clicked(bool) { KVGui.tabMainR->setCurrentIndex(tabEmail); }
void KavettaM::on_btnShowTabDocs_clicked(bool) { KVGui.tabMainR->setCurrentIndex(tabDocs); }
void KavettaM::on_btnShowTabImages_clicked(bool) { KVGui.tabMainR->setCurrentIndex(tabImages); }
void KavettaM::on_btnShowTabMultiMedia_clicked(bool) { KVGui.tabMainR->setCurrentIndex(tabMultiMedia); }
void KavettaM::on_btnShowTabWeb_clicked(bool) { KVGui.tabMainR->setCurrentIndex(tabInternet); }
void KavettaM::on_btnShowTabTIM_clicked(bool) { KVGui.tabMainR->setCurrentIndex(tabTIM); }
void KavettaM::on_btnShowTabPackager_clicked(bool) { KVGui.tabMainR->setCurrentIndex(tabPackager); }
void KavettaM::on_btnShowTabInvoices_clicked(bool) { KVGui.tabMainR->setCurrentIndex(tabInvoicer); }
void KavettaM::on_btnShowTabSetup_clicked(bool) { KVGui.tabMainR->setCurrentIndex(tabSetup); }

void KavettaM::on_actionAboutKavetta_triggered(bool) {
    messageHtml(*this,
                GetMsgHTML(3138).replace("_ProgramName_", ProgramName).replace("_ProgramVersion_", ProgramVersion));
}

void KavettaM::on_btnTest_clicked(bool) { QTextStream(stdout) << "Test....\n"; }

// The buttons take no focus, so that the words typed next still go to the page. By keys, the menu leads to the pages,
// and into them.
void listPages(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    // Taken before anything is inserted: each page goes in front of this one action, so the pages
    // keep the order of the buttons and stand above what the menu had. The menu must not be empty
    // here.
    QAction *const first = gui.menuView->actions().first();
    for (QToolButton *button : gui.fraVButtonBar->findChildren<QToolButton *>()) {
        // A button counts as hidden when it was hidden itself, not when its parent merely isn't
        // shown yet.
        if (!button->isCheckable() || button->isHidden()) continue;
        auto *page = new QAction(button->icon(), button->text(), gui.menuView);
        QObject::connect(page, &QAction::triggered, button, [&gui, button] {
            button->click();
            QWidget *field = gui.tabMainR->currentWidget();
            // Starts at the page itself and stops at the first widget that Tab can reach, that is
            // shown and that is enabled. The click has to come before, since fields on a tab that
            // isn't in front are not visible.
            while (field && !(field->focusPolicy() & Qt::TabFocus && field->isVisible() && field->isEnabled()))
                field = field->nextInFocusChain();
            field->setFocus(Qt::TabFocusReason);
        });
        gui.menuView->insertAction(first, page);
    }
    // Also goes in front of the old first action, and so lands between the pages and the older
    // entries.
    gui.menuView->insertSeparator(first);
    auto *open = new QShortcut(Qt::Key_F10, &w);
    QObject::connect(open, &QShortcut::activated, &w, [&w] {
        w.popFileMenu();
        // A menu opened from code has no entry marked. The Down key marks the first, so that the
        // arrows and Enter work at once.
        QKeyEvent toFirst(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
        QApplication::sendEvent(w.KVGui.menuFile, &toFirst);
    });
}
