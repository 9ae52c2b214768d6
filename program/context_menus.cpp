/*
 * Opens the context menus of the window and keeps their commands in step with what there is to
 * work on. Most slots only hand a menu to popUp. The menu "Edit" is rebuilt at each opening,
 * because popEditMenu may have left spelling suggestions in it. connectMenus ties the rebuilding
 * and the greying out to aboutToShow and aboutToHide, so it has to run once, when the menus
 * already hold their actions.
 */
#include "core/kinds.h"
#include "editor/edit.h"
#include "editor/spell_check.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/popup.h"
#include "program/context_menus.h"

void KavettaM::popPDFMenu() { popUp(KVGui.menuPDF, KVGui.btnPDFGenerate); }
void KavettaM::popFileMenu() { popUp(KVGui.menuFile, KVGui.btnMenu); }
void KavettaM::popRecentMenu() { popUp(KVGui.menuRecent, KVGui.btnRecent); }
// Shares the menu "Edit", since popEditMenu itself decides between suggestions and commands.
void KavettaM::popSpellCheckMenu() { popEditMenu(); }
void KavettaM::popPackagerMenu() { popUp(KVGui.menuPackager); }
void KavettaM::popDocViewMenu() { popUp(KVGui.menuDocView); }
void KavettaM::popScratchPadMenu() { popUp(KVGui.menuScratchPad); }
void KavettaM::popImageMenu() { popUp(KVGui.menuImage); }
void KavettaM::popWebKitMenu() {
    // A web page asks for it a moment later, when the mouse button may be up again.
    KVGui.stabWeb->underMouse() ? KVGui.menuWeb->popup(QCursor::pos()) : popUp(KVGui.menuWeb);
}
void KavettaM::popDFMenu() { popUp(KVGui.menuDF); }
void KavettaM::popMediaPlayerMenu() { popUp(KVGui.menuMediaPlayer); }

// Starts from an empty menu. QMenu deletes the actions that it owns when it is cleared, so the
// separators and suggestions of the last time don't pile up.
static void fillEditMenu(const Ui_Kavetta &gui) {
    QMenu &menu = *gui.menuEdit;
    menu.clear();
    menu.addActions({gui.actionEditCopy, gui.actionEditCut});
    menu.addSeparator();
    menu.addAction(gui.actionCopySourceToClipboard);
    menu.addSeparator();
    menu.addActions({gui.actionEditPasteImage, gui.actionEditPasteText});
    menu.addSeparator();
    menu.addActions({gui.actionEditFind, gui.actionEditFindNext, gui.actionEditReplace});
    menu.addSeparator();
    menu.addActions({gui.actionInsertSignature, gui.actionInsertPageBreak, gui.actionInsertHorizontalLine,
                     gui.actionInsertDateTimeStamp, gui.actionInsertURL});
    menu.addSeparator();
    menu.addMenu(gui.menuColors);
    menu.addSeparator();
    menu.addMenu(gui.menuTable);
    menu.addAction(gui.actionEnforceSelectedFontSettings);
}

// The commands for the active editor or, at a misspelled word, what it may have been meant to be
void KavettaM::popEditMenu() {
    if (!Edit::editorAbove(*this)) return;
    const QStringList words = suggestionsAtCaret(*this);
    if (words.isEmpty())
        fillEditMenu(KVGui);
    else
        KVGui.menuEdit->clear();
    // The position in the list picks the slot: the first word gets the name actionAltWord1 and
    // SpellCheckInsertAltWord1, the second one the next pair.
    static const char *const insert[] = {SLOT(SpellCheckInsertAltWord1()), SLOT(SpellCheckInsertAltWord2()),
                                         SLOT(SpellCheckInsertAltWord3()), SLOT(SpellCheckInsertAltWord4()),
                                         SLOT(SpellCheckInsertAltWord5()), SLOT(SpellCheckInsertAltWord6())};
    for (int i = 0; i < words.size(); ++i) {
        // A single & would mark a shortcut letter and vanish, so "R&D" is given as "R&&D" and
        // reads "R&D". The data keep the word as it is.
        QAction *action = KVGui.menuEdit->addAction(QString(words[i]).replace('&', "&&"));
        action->setObjectName("actionAltWord" + QString::number(i + 1));
        action->setData(words[i]);
        connect(action, SIGNAL(triggered()), this, insert[i]);
    }
    // Showing the menu emits aboutToShow, at which connectMenus has fillEditMenu run. Unblocked,
    // that would replace the suggestions just added.
    const QSignalBlocker asItIs(KVGui.menuEdit);  // opened from the menu bar, it always gets the commands
    popUp(KVGui.menuEdit);
}

// Greys out commands that have nothing to work on. Only for the time that the menu shows: a disabled command has no
// shortcut.
static void offerIf(QMenu *menu, const QList<QAction *> &commands, const std::function<bool()> &fits) {
    // The condition is asked anew at each opening. One menu can have several such groups, as
    // menuImage has, provided that no command is in two of them: the last answer would win.
    QObject::connect(menu, &QMenu::aboutToShow, [commands, fits] {
        const bool offered = fits();
        for (QAction *command : commands) command->setEnabled(offered);
    });
    QObject::connect(menu, &QMenu::aboutToHide, [commands] {
        for (QAction *command : commands) command->setEnabled(true);
    });
}

void connectMenus(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    QObject::connect(gui.menuEdit, &QMenu::aboutToShow, &w, [&w] { fillEditMenu(w.KVGui); });
    // The actions are listed here, once. One added to the table menu later would not be greyed
    // out.
    offerIf(gui.menuTable, gui.menuTable->actions(), [&w] {
        const QTextEdit *editor = Edit::editorAbove(w);
        return editor && editor->textCursor().currentTable();
    });
    offerIf(gui.menuImage,
            {gui.actionImageZoomIn, gui.actionImageZoomOut, gui.actionImageRotate, gui.actionImageResizeToFitOnPaper,
             gui.actionImageCopy, gui.actionSaveImageAs, gui.actionImageOpenWithExtApp, gui.actionImageEncrypt},
            [&w] { return openObject(w.KVGui.tabImages) > 0; });
    // Resizing goes by the item selected in the tree, the commands above by the picture that is
    // open.
    offerIf(gui.menuImage, {gui.actionImageResize}, [&w] {
        const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
        return item && isImage(itemType(item));
    });
    for (const auto &[menu, command] :
         {std::pair(gui.menuImage, gui.actionImageStopSlideShow), std::pair(gui.menuSpecials, gui.actionStopSlideShow)})
        offerIf(menu, {command}, [&w] { return !w.SlideList.isEmpty(); });
}
