#pragma once

class KavettaM;
class QTreeWidgetItem;

// Small objects that lead somewhere else: to a web page, or to another object of the tree.
namespace BookmarkMngr {

void CreateWebBookmark(KavettaM &w);       // for the page of the current web view
void CreateTreeItemBookmark(KavettaM &w);  // for the current tree item, below which it hangs

// What such a bookmark leads to; nothing, which the user is told, when that is gone
QTreeWidgetItem *target(KavettaM &w, int DBID);

}  // namespace BookmarkMngr
