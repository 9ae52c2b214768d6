#pragma once

#include "core/objects.h"

class KavettaM;
class QTreeWidgetItem;

namespace KVTree {

QVector<Object> TraverseTreeItem(const QTreeWidgetItem *start);  // all below it, parents before their children
void RemoveTreeItems(KavettaM &w, const QSet<int> &removed);     // of objects that are gone, wherever they hang

}  // namespace KVTree

namespace KVObject {

// From the database, with all that they own, and then from the tree. What the user has moved out of the branch stays,
// and belongs to the item that it hangs below now.
void Remove(KavettaM &w, const QVector<Object> &objects);

// The current item with all below it. Asks first when a page has unsaved work on one of them.
void DeleteObj(KavettaM &w);

}  // namespace KVObject
