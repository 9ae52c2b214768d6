#include "tree/removal.h"

#include "core/kinds.h"
#include "core/removal.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "planning/calendar.h"
#include "tree/tags.h"
#include "tree/tree.h"

void DB::RemoveTreeItemFromDB(KavettaM &w, int DBID, int EntryType) {
    Database db(w.DBName);
    for (qint64 removed : RemoveObject(db, EntryType, DBID)) w.DBIDsRemovedFromDB << int(removed);
    if (EntryType == Entry::TimeItem) {
        TIM::RefreshEditorView(w);
        TIM::RefreshViewerView(w);
    }
}

QVector<KVTree::Descendant> KVTree::TraverseTreeItem(const QTreeWidgetItem *start) {
    QVector<Descendant> found;
    for (int i = 0; i < start->childCount(); ++i) {
        const QTreeWidgetItem *child = start->child(i);
        found << Descendant{itemId(child), itemType(child), child->text(0)};
        found += TraverseTreeItem(child);
    }
    return found;
}

void KVTree::RemoveTreeItems(KavettaM &w) {
    // The mail program does not know of them and writes them into its tree again.
    if (w.RecvMailStatTimer.isActive()) w.RemovedDuringMailRun += w.DBIDsRemovedFromDB;
    for (int DBID : std::exchange(w.DBIDsRemovedFromDB, {})) {
        while (QTreeWidgetItem *item = TreeViewNodeSearchByID(w, DBID)) {
            QTreeWidgetItem *parent = item->parent() ? item->parent() : w.KVGui.tvKavetta->invisibleRootItem();
            // What hangs here without being removed itself must not leave the tree unseen.
            if (item->childCount()) parent->insertChildren(parent->indexOfChild(item), item->takeChildren());
            delete item;
        }
    }
}

void KVObject::DeleteObj(KavettaM &w) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    const QTreeWidgetItem *item = tree.currentItem();
    if (!item) return;
    const int DBID = itemId(item);
    if (isRoot(DBID)) return message(w, 3022);
    const QTreeWidgetItem *below = tree.itemBelow(item);
    const int next = below ? itemId(below) : -1;

    auto branch = KVTree::TraverseTreeItem(item);
    branch << KVTree::Descendant{DBID, itemType(item), item->text(0)};
    QSet<int> open;
    for (const QString &shown : w.GetActiveIDs()) open << shown.toInt();
    for (const auto &entry : branch)
        if (entry.DBID > 0 && open.contains(entry.DBID)) return message(w, 3021);

    const BusyCursor busy;
    for (const auto &entry : branch) {
        DB::RemoveTreeItemFromDB(w, entry.DBID, entry.EntryType);
        TagMngr::RemoveTags(w, entry.DBID);
    }
    KVTree::RemoveTreeItems(w);
    TagMngr::ReadInTags(w);
    w.KVGui.lstSearchFor->clear();
    tree.setCurrentItem(KVTree::TreeViewNodeSearchByID(w, next));
}
