#pragma once

#include "core/database.h"

class KavettaM;

// The database file of the running program: at most one a run.
namespace DB {

enum class Opening { Opened, Cancelled, EndProgram };
Opening OpenDB(KavettaM &w);
// Opens it and starts what runs with an open database. False when the program is to end.
bool openAndStart(KavettaM &w);
void CreateDB(KavettaM &w);

void GetAboutDBDoc(KavettaM &w);
void ReadInMailAccounts(KavettaM &w);
void ReadInMailContacts(KavettaM &w);

}  // namespace DB
