#pragma once

class KavettaM;

// The objects that were shown since the start, for the buttons Back and Forward and the Recent menu.
namespace Navigate {

void Update(KavettaM &w, int DBID);  // notes an object that was just shown
void Back(KavettaM &w);
void Forward(KavettaM &w);
void fillRecentMenu(KavettaM &w);        // with what is still there, as it is called now
void ShowObject(KavettaM &w, int DBID);  // as an entry of the Recent menu does; nothing when it is gone

}  // namespace Navigate
