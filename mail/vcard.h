#pragma once

#include <QString>

class KavettaM;

namespace Contact {

// The card that other programs read: its lines end with a line feed, the last one with nothing. The notes are empty
// when they can't be decrypted.
QString CreateVCFData(KavettaM &w, int DBID);

}  // namespace Contact

namespace Import {

void Contacts(KavettaM &w);  // from files of such cards; people whose address is known already are left alone

}  // namespace Import
