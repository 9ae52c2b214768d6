#pragma once

#include "core/database.h"

// Removes an object with the files that it owns, a contact also with its mails and their files; all or nothing.
// Gives the identifiers removed, for the tree to drop their items: the object's own first, a contact's last.
QVector<qint64> RemoveObject(Database &db, int EntryType, qint64 DBID);
