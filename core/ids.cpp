/*
 * Counts up the one row of Kavetta to give out identifiers, and reads the database's number there.
 */
#include "core/ids.h"

int SetIDToUse(Database &db, int count) {
    const QVariant id = db.transaction([&] {
        // From 100 with a count of 3, it stores 103 and gives 100.
        return db.value("update Kavetta set NextIDToUse = NextIDToUse + :count returning NextIDToUse - :count",
                        {{"count", count}});
    });
    if (id.isNull()) throw Failure("The database has lost its counter of identifiers. Nothing was stored.");
    return id.toInt();
}

int nextID(Database &db) { return db.value("select NextIDToUse from Kavetta").toInt(); }

int ownNumber(Database &db) { return db.value("select DBID from Kavetta").toInt(); }
