#include <QCursor>

#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

void KavettaM::on_btnToggleTreeviewMode_clicked(bool) { TogglePreviewMode(); }
void KavettaM::on_btnMenu_clicked(bool) { popFileMenu(); }
void KavettaM::on_btnRecent_clicked(bool) { popRecentMenu(); }
void KavettaM::on_btnSpellCheck_clicked(bool) { KVGui.menuSpellCheck->popup(QCursor::pos()); }
void KavettaM::on_btnShowMostRecent_clicked(bool) { ShowMostRecent(); }
void KavettaM::on_xbtnShowMostRecent_clicked(bool) { ShowMostRecent(); }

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
