#include "tree/navigate.h"

#include "core/kinds.h"
#include "mainwindow/kavettam.h"
#include "tree/objects.h"
#include "tree/tree.h"

static void fillRecentMenu(KavettaM &w) {
    const QList<QAction *> actions = w.KVGui.menuRecent->actions();
    for (int i = 0; i < actions.size(); ++i) actions[i]->setVisible(i < w.NavList.size());
    const int first = qMax(0, w.NavList.size() - actions.size());
    for (int i = first; i < w.NavList.size(); ++i) {
        QString name = w.NavList[i].DisplayName;
        actions[i - first]->setText(name.replace('&', "&&"));
        actions[i - first]->setWhatsThis(QString::number(w.NavList[i].DBID));
    }
}

void Navigate::Update(KavettaM &w, int DBID) {
    if (w.PreviousType == Entry::Bookmark) return;
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item) item = w.KVGui.tvKavetta->currentItem();
    if (!item) return;
    for (const VisitedObject &visited : w.NavList)
        if (visited.DBID == DBID) return;
    w.NavList << VisitedObject{DBID, item->text(0)};
    w.idxHist = w.NavList.size();  // so that Back first shows the object itself again
    fillRecentMenu(w);
}

static void showEntry(KavettaM &w, int position) {
    w.idxHist = position;
    if (!w.NavList.isEmpty()) Navigate::ShowObject(w, w.NavList[position].DBID);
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
