#pragma once

#include <QString>

// Work on a whole database file
namespace DB {

// Rebuilds it without gaps; SQLite needs the temporary folder for a second copy of it.
void OptimizeDB(const QString &file, const QString &temporaryFolder);

// A copy to pass on, beside the database and without its mail accounts and passwords. Replaces the one of before and
// gives its path.
QString MakeDBDist(const QString &file);

}  // namespace DB
