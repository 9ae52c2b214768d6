#pragma once

#include "core/database.h"

class KavettaM;
struct Ui_Kavetta;

// The widgets of the setup pages hold the live settings; they are read from the database once, when it is opened.
void readSettings(KavettaM &w, Database &db);

// A place that is known gives the hours: guests read its name in an invitation, and their programs the hours.
void setHoursOfPlace(const Ui_Kavetta &gui);

// After a journey the stored time zone is another one. The page of appointments says so and offers this computer's.
void takeZoneOfComputer(KavettaM &w);
