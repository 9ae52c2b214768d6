#pragma once

#include <QIcon>

#include "core/database.h"
#include "tree/objecttree.h"

class KavettaM;
struct TreeAddition;

// Hangs a new object into the tree, below New... when there is no parent, and notes it in the journal. Gives the new
// item, or nullptr for an identifier that is none.
QTreeWidgetItem *AddItemToTree(KavettaM &w, QTreeWidgetItem *tvParentNode, int DBID, const QString &DisplayName,
                               int EntryType);
// Stores a file that the program has made and hangs it below an item, where it becomes the current one. Its identifier.
int AddFileToTree(KavettaM &w, int parent, const QString &name, const QByteArray &data, const QString &IconFile);

// The journal brings items back that were added after the last save of the tree.
void journal(Database &db, const TreeAddition &added);
// Switches it off in its scope: for additions that are journalled otherwise or saved with the tree at their end.
class JournalOff {
public:
    explicit JournalOff(KavettaM &w);
    ~JournalOff();

private:
    KavettaM &w;
    const bool before;
};

namespace DB {
void ReadInTreeWidget(KavettaM &w);  // the stored tree; on failure the tree stays as it was
}

namespace KVTree {

// Storage. Nothing is saved while mails are received, nor into a file that the tree was not read from.
void SaveTreeWidget(KavettaM &w);
void CheckTreeviewLog(KavettaM &w);    // after a crash: what was added and deleted since the last save
void ReloadAfterMailRun(KavettaM &w);  // the tree that the mail program wrote, and what happened here meanwhile

// The rows of a stored tree, also that of a package: every item is followed by what hangs below it.
struct Walked {
    QTreeWidgetItem *item;
    int level;
};
QVector<Walked> TravelDownRootTree(const QTreeWidget &tree);
void TravelDownChildTree(QTreeWidgetItem *item, int level, QVector<Walked> &found);
Row TreeItemRecordFill(const QTreeWidgetItem *item, int level);

// Lookups; nullptr when there is none
QTreeWidgetItem *TreeViewNodeSearchByID(KavettaM &w, int DBID);
QTreeWidgetItem *TreeViewNodeSearchByText(KavettaM &w, const QString &text);

// Icons, by the names of the files in images/treeview
QIcon icon(const QString &IconFile);
QString iconOfFile(const QString &name);                // the one for a kind of file; empty for most
void ChangeIcon(KavettaM &w, const QString &IconFile);  // of the current item; "_ask_" lets the user choose

// Gives the stored file behind the current item another format; a track or a movie becomes a new object.
void ChangeDataType(KavettaM &w);

// The view
void WhereAmI(KavettaM &w);  // goes to the object that the page on the right shows
void CollapseParent(KavettaM &w);
void CollapseAll(KavettaM &w);

}  // namespace KVTree
