/*
 * Keeps the history of shown objects as a list of ids, NavList, with idxHist as the position in
 * it. Back and Forward move that position and open the object through KVObject::ViewSelected(),
 * which leads to Update() again; as the id is already listed, the position stays. Objects are
 * looked up in the tree at each use, so one that is gone is passed over.
 */
#include "tree/navigate.h"

#include "core/kinds.h"
#include "mainwindow/kavettam.h"
#include "tree/objects.h"
#include "tree/tree.h"

void Navigate::fillRecentMenu(KavettaM &w) {
    const QList<QAction *> actions = w.KVGui.menuRecent->actions();
    QVector<const QTreeWidgetItem *> recent;
    for (const int DBID : qAsConst(w.NavList))
        if (const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID)) recent << item;
    // Keeps the newest when there are more than the menu has actions: of 12 objects and 10
    // actions, mid(2) leaves the last ten, oldest first. What is gone was dropped before, so it
    // takes up no entry.
    recent = recent.mid(qMax(0, recent.size() - actions.size()));
    for (int i = 0; i < actions.size(); ++i) {
        actions[i]->setVisible(i < recent.size());
        if (i >= recent.size()) continue;
        // Qt takes a single & in an action's text as the mark of a shortcut key.
        actions[i]->setText(recent[i]->text(0).replace('&', "&&"));
        actions[i]->setWhatsThis(QString::number(itemId(recent[i])));
    }
}

void Navigate::Update(KavettaM &w, int DBID) {
    if (w.PreviousType == Entry::Bookmark || w.NavList.contains(DBID)) return;
    w.NavList << DBID;
    w.idxHist = w.NavList.size();  // so that Back first shows the object itself again
}

// With an empty list Forward passes -1 and Back 0; neither is used as an index, and the next
// Update() sets idxHist anew.
static void showEntry(KavettaM &w, int position) {
    w.idxHist = position;
    if (!w.NavList.isEmpty()) Navigate::ShowObject(w, w.NavList[position]);
}

void Navigate::Back(KavettaM &w) { showEntry(w, qMax(0, w.idxHist - 1)); }

void Navigate::Forward(KavettaM &w) { showEntry(w, qMin(w.idxHist + 1, w.NavList.size() - 1)); }

void Navigate::ShowObject(KavettaM &w, int DBID) {
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item) return;
    w.KVGui.tabMainL->setCurrentWidget(w.KVGui.tabTreeView);  // or the current search hit would be shown
    w.KVGui.tvKavetta->goTo(item);
    KVObject::ViewSelected(w);
}
