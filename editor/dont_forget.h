#pragma once

class KavettaM;

// The page of the left pane on which a person notes what must not be forgotten, and the scratch pad. A database has one
// of each.
namespace DFMngr {

void AddDontForget(KavettaM &w);  // a dated heading at the cursor
void GetDontForget(KavettaM &w);
void SaveDontForget(KavettaM &w);    // what was changed, and only over the page that was loaded from this very file
void saveWhileWriting(KavettaM &w);  // from now on, soon after each change

}  // namespace DFMngr
