#pragma once

class KavettaM;

// The page of the left pane on which a person notes what must not be forgotten. A database has one.
namespace DFMngr {

void AddDontForget(KavettaM &w);  // a dated heading at the cursor
void GetDontForget(KavettaM &w);
void SaveDontForget(KavettaM &w);  // only over the page that was loaded from this very file

}  // namespace DFMngr
