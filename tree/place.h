#pragma once

#include "core/kinds.h"

class KavettaM;

// Below which comes what the user puts into the tree by hand: the marked item, whatever it is
int markedPlace(const KavettaM &w);
// Below which a new object goes: the item that the user chose, or a folder that was opened or just made. What is merely
// open gets it beside itself in a folder that holds such things already; from anywhere else it goes to the main folder
// of its kind, its home.
int placeForNew(KavettaM &w, int home = Root::New);
int placeForFile(KavettaM &w, const QString &name);  // the same for an imported one
// The same, asked when it begins, for what takes time to arrive. That never goes into a letter, which would take it
// along unseen.
int placeForLater(KavettaM &w, int home = Root::New);
