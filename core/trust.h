#pragma once

#include "core/database.h"

// Settings that move files or start programs count only on the computer and for the user that saved them there, as a
// database may come from a stranger. What was saved is remembered in the user's configuration folder, for each database
// and as a hash with the key of the sealed passwords.
void trustSetting(Database &db, const QString &setting, const QString &value);
bool isTrusted(Database &db, const QString &setting, const QString &value);
