#pragma once

#include "core/database.h"

class KavettaM;

// When the database is opened: fills the pages of the setup, and begins to go by what is stored.
void readSettings(KavettaM &w, Database &db);

// After a journey the stored time zone is another one. The page of appointments says so and offers this computer's.
void takeZoneOfComputer(KavettaM &w);
