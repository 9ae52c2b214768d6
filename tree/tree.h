#pragma once

#include <QIcon>

#include "core/kinds.h"
#include "core/objects.h"
#include "mainwindow/layout/objecttree.h"

class KavettaM;

QTreeWidgetItem *newItem(ItemIndex &index, const TreeRow &row);  // as all of the tree are; it hangs nowhere yet

// Hangs a new item into the tree, below New... when there is no parent. Gives it, or nullptr for an identifier that is
// none. Until the tree is saved, only the journal knows of it, which addObject() has told.
QTreeWidgetItem *AddItemToTree(KavettaM &w, QTreeWidgetItem *tvParentNode, int DBID, const QString &DisplayName,
                               int EntryType);
// The same for an object that was just stored
QTreeWidgetItem *showNew(KavettaM &w, const Object &object, const QString &IconFile);
// The same for what the user has just made: he is there now, and finds it among the recent ones
void showMade(KavettaM &w, const Object &object, const QString &IconFile);
// The same for many at once, each below its own parent, which can be one of them
void showBelow(KavettaM &w, const QVector<NewTreeRow> &rows);
// And each with what hangs below it, in "New..."
void showNew(KavettaM &w, const QVector<TreeRow> &rows);
// Stores a file that the program has made and hangs it below an item, where it becomes the current one. Its identifier.
int AddFileToTree(KavettaM &w, int parent, const QString &name, const QByteArray &data, const QString &IconFile);

namespace KVTree {

// Lookups; nullptr when there is none
QTreeWidgetItem *TreeViewNodeSearchByID(KavettaM &w, int DBID);
QTreeWidgetItem *TreeViewNodeSearchByText(KavettaM &w, const QString &text);

// Icons, by the names of the files in images/treeview
QIcon icon(const QString &IconFile);
void ChangeIcon(KavettaM &w, const QString &IconFile);  // of the current item; "_ask_" lets the user choose

// Gives the stored file behind the current item another format; a track or a movie becomes a new object.
void ChangeDataType(KavettaM &w);

// The view
void WhereAmI(KavettaM &w);  // goes to the object that the page on the right shows
void CollapseParent(KavettaM &w);
void CollapseAll(KavettaM &w);

}  // namespace KVTree
