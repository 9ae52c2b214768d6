#pragma once

#include "core/database.h"

class KavettaM;

// The widgets of the setup pages hold the live settings; they are read from the database once, when it is opened.
void readSettings(KavettaM &w, Database &db);
