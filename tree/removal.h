#pragma once

#include <QString>
#include <QVector>

class KavettaM;
class QTreeWidgetItem;

// Deleting goes from the database to the tree: first the rows of an object and of all that it owns, then the items of
// everything that was removed, wherever they hang.

namespace DB {
void RemoveTreeItemFromDB(KavettaM &w, int DBID, int EntryType);
}

namespace KVTree {

struct Descendant {
    int DBID;
    int EntryType;
    QString DisplayName;
};
QVector<Descendant> TraverseTreeItem(const QTreeWidgetItem *start);  // all below it, parents before their children

void RemoveTreeItems(KavettaM &w);

}  // namespace KVTree

namespace KVObject {

// The current item with all below it, unless a page shows one of them.
void DeleteObj(KavettaM &w);

}  // namespace KVObject
