#include "tree/removal.h"

#include "core/kinds.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/objects.h"
#include "tree/tags.h"
#include "tree/tree.h"

// What hangs in a branch without being removed itself must not leave the tree unseen.
static void rescue(QTreeWidgetItem *branch, const QSet<int> &removed, QList<QTreeWidgetItem *> &rescued) {
    for (int i = branch->childCount() - 1; i >= 0; --i)
        if (removed.contains(itemId(branch->child(i))))
            rescue(branch->child(i), removed, rescued);
        else
            rescued.prepend(branch->takeChild(i));
}

void KVTree::RemoveTreeItems(KavettaM &w, const QSet<int> &removed) {
    // The mail program does not know of them and writes them into its tree again.
    if (w.RecvMailStatTimer.isActive()) w.RemovedDuringMailRun += removed;
    for (int DBID : removed) {
        while (QTreeWidgetItem *item = TreeViewNodeSearchByID(w, DBID)) {
            // A whole branch at once is much faster than item by item.
            for (QTreeWidgetItem *above = item->parent(); above && removed.contains(itemId(above));)
                item = std::exchange(above, above->parent());
            QTreeWidgetItem *parent = item->parent() ? item->parent() : w.KVGui.tvKavetta->invisibleRootItem();
            QList<QTreeWidgetItem *> rescued;
            rescue(item, removed, rescued);
            if (!rescued.isEmpty()) parent->insertChildren(parent->indexOfChild(item), rescued);
            delete item;
        }
    }
}

void KVObject::Remove(KavettaM &w, const QVector<Object> &objects) {
    QSet<int> going, types;
    for (const Object &object : objects) {
        going << object.id;
        types << object.type;
    }
    const auto newOwner = [&](int id) {
        const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, id);
        if (!item || !item->parent()) return 0;
        for (const QTreeWidgetItem *above = item; above; above = above->parent())
            if (going.contains(itemId(above))) return 0;
        return itemId(item->parent());
    };
    {
        Database db(w.DBName);
        going = removeObjects(db, objects, newOwner);
    }
    KVTree::RemoveTreeItems(w, going);
    TagMngr::ReadInTags(w);
    w.KVGui.lstSearchFor->clear();
    fillAgain(w, types);
}

void KVObject::DeleteObj(KavettaM &w) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    const QTreeWidgetItem *item = tree.currentItem();
    if (!item) return;
    const int DBID = itemId(item);
    if (isRoot(DBID)) return message(w, 3022);
    // An answer to an invitation has its identifier, and a notice of an error has none: only the line goes.
    if (item->childCount() == 0 && (DBID < 0 || tree.find(DBID) != item)) {
        delete item;
        return;
    }
    const QTreeWidgetItem *below = tree.itemBelow(item);
    const int next = below ? itemId(below) : -1;

    auto branch = KVTree::TraverseTreeItem(item);
    branch << objectOf(item);
    QSet<int> going;
    for (const Object &object : qAsConst(branch)) going << object.id;
    if (!letGo(w, going, PagesThat::Show, 3021)) return;

    const BusyCursor busy;
    Remove(w, branch);
    tree.goTo(KVTree::TreeViewNodeSearchByID(w, next));
}

void deleteShown(KavettaM &w, const QWidget *page) {
    const int DBID = openObject(page);
    if (DBID < 0) return;
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item) throw Failure("This has no place in the tree, where it could be deleted.");
    w.KVGui.tvKavetta->setCurrentItem(item);
    KVObject::DeleteObj(w);
}
