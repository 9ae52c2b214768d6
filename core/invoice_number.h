#pragma once

#include "core/database.h"

// What an invoice has for itself, a copy of another one too: its number, which comes first, and its dates
Values numberAndDates(int invoice);
