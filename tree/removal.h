#pragma once

#include "core/objects.h"

class KavettaM;
class QTreeWidgetItem;
class QWidget;

namespace KVTree {

void RemoveTreeItems(KavettaM &w, const QSet<int> &removed);  // of objects that are gone, wherever they hang

}  // namespace KVTree

namespace KVObject {

// From the database, with all that they own, and then from the tree. What the user has moved out of the branch stays,
// and belongs to the item that it hangs below now.
void Remove(KavettaM &w, const QVector<Object> &objects);

// The current item with all below it. Asks first when others go along, or what is open for writing: not on the page
// whose own button it was.
void DeleteObj(KavettaM &w, const QWidget *askedOn = nullptr);

}  // namespace KVObject

void deleteShown(KavettaM &w, const QWidget *page);  // the object of a page, by the page's own button
