#pragma once

class KavettaM;

// Small objects that lead somewhere else: to a web page, or to another object of the tree.
namespace BookmarkMngr {

void CreateWebBookmark(KavettaM &w);       // for the page of the current web view
void CreateTreeItemBookmark(KavettaM &w);  // for the current tree item, below which it hangs

}  // namespace BookmarkMngr
