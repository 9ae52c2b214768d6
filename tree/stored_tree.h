#pragma once

class KavettaM;

// The tree in the database: a copy of the one on the screen, which is what counts. A mail run hangs its items into the
// copy at its end; whatever others have written there is taken in before it is saved over.

namespace DB {
void ReadInTreeWidget(KavettaM &w);  // the stored tree; on failure the tree stays as it was
}

namespace KVTree {

void saveWhileWorking(KavettaM &w);  // from now on, soon after each change
void SaveTreeWidget(KavettaM &w);    // now; closes the branches
void CheckTreeviewLog(KavettaM &w);  // after a crash: what was added and deleted since the last save
void takeInMails(KavettaM &w);       // shows what mail runs have hung into the stored tree

}  // namespace KVTree
