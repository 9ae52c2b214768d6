#include "tree/removal.h"

#include "core/kinds.h"
#include "lang/texts.h"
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

static QString nameOf(const QTreeWidgetItem *item) {
    return item->text(0).isEmpty() ? "Untitled" : item->text(0).toHtmlEscaped();
}

// The names of all that hangs in a branch, but for pictures, attachments and answers to an invitation: those are a part
// of what they hang below.
static void addOthers(Database &db, const QTreeWidgetItem *branch, QStringList &names) {
    if (branch->childCount() == 0) return;
    const int owner = itemId(branch);
    const bool isMail = itemType(branch) == Entry::Email;
    QSet<int> parts = {owner, -1};  // older answers and notices are mere lines
    if (!KVTree::isFolder(branch))
        for (const Row &part : db.rows("select binID from binObj where binBelongsToID = :owner union "
                                       "select timID from TIMObj where timBelongsToID = :owner and timStartDate = ''",
                                       {{"owner", owner}}))
            parts << part["binID"].toInt();
    for (int i = 0; i < branch->childCount(); ++i) {
        const QTreeWidgetItem *item = branch->child(i);
        if (!parts.contains(itemId(item)) && !(isMail && isTrack(itemType(item)))) names << nameOf(item);
        addOthers(db, item, names);
    }
}

// One saved object goes without a question. The user is asked when more would be gone than he may think of.
static bool mayDelete(KavettaM &w, const QTreeWidgetItem *item, const QSet<int> &going) {
    Database db(w.DBName);
    QStringList others, warnings;
    addOthers(db, item, others);
    if (!others.isEmpty()) warnings << GetMsgHTML(3201) + firstLines(others);
    for (const QString &page : unsavedPages(w, going))
        warnings << GetMsgHTML(3202).replace("_Page_", page.toHtmlEscaped());
    const int selected = w.KVGui.tvKavetta->selectedItems().size();
    if (selected > 1) warnings << GetMsgHTML(3203).replace("_Count_", QString::number(selected));
    if (warnings.isEmpty()) return true;
    warnings.prepend(GetMsgHTML(3200).replace("_Title_", nameOf(item)));
    return askToDelete(w, warnings.join("<br><br>"));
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
    if (!mayDelete(w, item, going)) return;

    const BusyCursor busy;
    closePages(w, going);
    Remove(w, branch);
    tree.goTo(KVTree::TreeViewNodeSearchByID(w, next));
}

void deleteShown(KavettaM &w, const QWidget *page) {
    const int DBID = openObject(page);
    if (DBID < 0) return;
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item) throw Failure("This has no place in the tree, where it could be deleted.");
    w.KVGui.tvKavetta->goTo(item);
    KVObject::DeleteObj(w);
}
