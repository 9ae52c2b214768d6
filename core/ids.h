#pragma once

#include "core/database.h"

// Hands out the next object identifier. Every kind of object takes its own from the one counter, and two programs
// that work on the same file never get the same one.
int SetIDToUse(Database &db, int count = 1);  // the first of so many
int nextID(Database &db);                     // for a name that tells it, before anything is stored

// The number of the database itself, which it keeps when its file is renamed
int ownNumber(Database &db);
