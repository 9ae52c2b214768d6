#include <QCursor>
#include <QToolTip>

#include "mainwindow/kavettam.h"

static void popUp(QMenu *menu) {
    QToolTip::hideText();
    menu->popup(QCursor::pos());
}

void KavettaM::popPDFMenu() { popUp(KVGui.menuPDF); }
void KavettaM::popFileMenu() { popUp(KVGui.menuFile); }
void KavettaM::popRecentMenu() { popUp(KVGui.menuRecent); }
void KavettaM::popSpellCheckMenu() { popUp(KVGui.menuEdit); }
void KavettaM::popPackagerMenu() { popUp(KVGui.menuPackager); }
void KavettaM::popDocViewMenu() { popUp(KVGui.menuDocView); }
void KavettaM::popScratchPadMenu() { popUp(KVGui.menuScratchPad); }
void KavettaM::popImageMenu() { popUp(KVGui.menuImage); }
void KavettaM::popWebKitMenu() { popUp(KVGui.menuWeb); }
void KavettaM::popDFMenu() { popUp(KVGui.menuDF); }
void KavettaM::popMediaPlayerMenu() { popUp(KVGui.menuMediaPlayer); }
