// The context menu of the tree: its fixed entries, and below them what can be done with the kind of the current item
#include "core/kinds.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/layout/objecttree.h"
#include "mainwindow/popup.h"

namespace {

using Gui = Ui_Kavetta;
using Action = QAction *Gui::*;

// Both bounds count as inside, so a row for a single kind names it twice. The actions are pointers
// to members, so the table needs no window; popTreeViewMenu() applies them to KVGui. Their order
// in a row is their order in the menu.
const struct {
    int first, last;
    std::initializer_list<Action> actions;
} menus[] = {
    {Entry::Contact, Entry::Contact, {&Gui::actionWriteEmailTo, &Gui::actionInvite, &Gui::actionInsertAsLink}},
    {Entry::Email,
     Entry::Email,
     {&Gui::actionEmailReply, &Gui::actionEmailForward, &Gui::actionWriteEmailTo, &Gui::actionEmailThis,
      &Gui::actionAddAsEmailAttachment, &Gui::actionInsertAsLink, &Gui::actionEditAppend}},
    {Entry::Document,
     Entry::Document,
     {&Gui::actionEmailThis, &Gui::actionAddAsEmailAttachment, &Gui::actionUseAsInvoice, &Gui::actionInsertAsLink,
      &Gui::actionEditAppend, &Gui::actionPlay}},
    {Entry::Image,
     Entry::Image,
     {&Gui::actionEmailThis, &Gui::actionAddAsEmailAttachment, &Gui::actionInsertAsLink, &Gui::actionInsertImage}},
    {Entry::Track,
     Entry::Track,
     {&Gui::actionEmailThis, &Gui::actionAddAsEmailAttachment, &Gui::actionInsertAsLink, &Gui::actionPlay,
      &Gui::actionAddTrackToQueue}},
    {Entry::Note, Entry::WebAddress, {&Gui::actionInsertAsLink}},
    {Entry::TimeItem, Entry::Invoice, {&Gui::actionInsertAsLink}},
    {Entry::RadioStream, Entry::RadioStream, {&Gui::actionPlay, &Gui::actionInsertAsLink}},
    {Entry::Movie, Entry::Movie, {&Gui::actionPlay, &Gui::actionInsertAsLink, &Gui::actionAddTrackToQueue}},
    {Entry::Package, Entry::Package, {&Gui::actionEmailThis, &Gui::actionAddAsEmailAttachment}},
    {Entry::MovieStream, Entry::MovieStream, {&Gui::actionPlay, &Gui::actionAddTrackToQueue}},
    {200, 305, {&Gui::actionEmailThis, &Gui::actionAddAsEmailAttachment, &Gui::actionInsertAsLink}},
    {400,
     420,
     {&Gui::actionEmailThis, &Gui::actionAddAsEmailAttachment, &Gui::actionInsertAsLink, &Gui::actionPlay,
      &Gui::actionAddTrackToQueue}},
    {500,
     508,
     {&Gui::actionEmailThis, &Gui::actionAddAsEmailAttachment, &Gui::actionInsertAsLink, &Gui::actionInsertImage}},
    {600, 609, {&Gui::actionEmailThis, &Gui::actionAddAsEmailAttachment, &Gui::actionInsertAsLink}},
    {700, 716, {&Gui::actionInsertAsLink, &Gui::actionPlay, &Gui::actionAddTrackToQueue}},
};

}  // namespace

void KavettaM::popTreeViewMenu() {
    // Comes before the checks, so the preview goes away even when no menu opens.
    winPreview.hide();
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    // The entries are for the current item alone, so with several selected no menu opens.
    if (!item || KVGui.tvKavetta->selectedItems().size() > 1) return;
    const int type = itemType(item);
    const QString name = item->text(0).toLower();
    const bool isShow = name.contains("playlist") || name.contains("slideshow");

    QMenu &menu = *KVGui.menuTreeView;
    // The menu is a lasting object that still holds what the last call added. Hence the actions of
    // all rows are taken out first; removing one that isn't there does nothing, and an entry that
    // no row names stays.
    for (const auto &kind : menus)
        for (const Action action : kind.actions) menu.removeAction(KVGui.*action);
    for (const auto &kind : menus) {
        // The search goes on after a match, so overlapping rows would add up. Type 410 is passed
        // over by the row 200 to 305 and gets the five actions of the row 400 to 420.
        if (type < kind.first || type > kind.last) continue;
        for (const Action action : kind.actions) {
            // A document can be played only when its name holds one of the two words, in upper or
            // lower case: "My Slideshow" can, "Letter" can't. Other kinds keep the action whatever
            // their name.
            if (type == Entry::Document && action == Action(&Gui::actionPlay) && !isShow) continue;
            if (action == Action(&Gui::actionUseAsInvoice) && !UseInvoicer) continue;
            menu.addAction(KVGui.*action);
        }
    }
    popUp(&menu);
}
