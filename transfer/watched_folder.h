#pragma once

#include <QDateTime>

class KavettaM;

// A file of the watched import folder, as it was at the last look
struct WatchedFile {
    qint64 size = -1;
    QDateTime modified;
    int DBID = 0;          // the object that another program has open by this file; 0 for a file to be imported
    bool waits = true;     // it is new or was changed: stored by the first look that finds it the same again
    bool refused = false;  // it can't be stored as it is, which the user knows
    bool failed = false;   // nor could the database take it, which he knows too; the next look tries again
};

// Objects that are open in other programs. What is saved there comes back into them.
void watchExport(KavettaM &w, const QString &path, int DBID);
void storeEditsOf(KavettaM &w, int DBID);  // at once; throws when that fails

// For a file that the program itself made in the watched folder, whatever its name.
void importWhenWritten(KavettaM &w, const QString &path);

// Stores all that the watched folder still holds of the user's and that goes with this program. False when something
// can't be stored and the user stays to rescue it.
bool storeLastFiles(KavettaM &w);

// After a crash other programs went on saving into the temporary folder of that run. Brings that in as new objects.
void recoverEdits(KavettaM &w);

// A file that carries the mark of an object without being watched gets a name of its own, so that it is imported.
// Gives its new path.
QString setAside(const QString &path);
int markedObject(const QString &fileName);  // 12 for "_tmpKV_12_Report.odt", 0 for a name without such a mark
