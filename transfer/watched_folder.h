#pragma once

#include <QStringList>
#include <functional>

class KavettaM;

// What lies in the watched folder is taken in and removed, so it can't be any folder. Gives the number of the message
// that tells why not, or 0.
int refusalToWatch(const QString &folder, const QString &DBName);

// Objects that are open in other programs. What is saved there comes back into them. Their files lie in the temporary
// folder, which is watched, too: others may write to the user's.
void watchExport(KavettaM &w, const QString &path, int DBID);
// Where an object is to lie for other programs. They may have it open by the name that it had before.
QString pathForOthers(const KavettaM &w, int DBID, const QString &fileName);

// What stays as it is, whatever other programs make of it: that becomes an object of its own. Told beside its code:
//
//     static const Stays files(cameWithMail);
class Stays {
public:
    explicit Stays(bool (*test)(KavettaM &, int DBID));
};

// For a file that the program itself made in its temporary folder, whatever its name.
void importWhenWritten(KavettaM &w, const QString &path);
// For a file that has arrived and lies nowhere else: a download, a recording. It goes when `store` has brought it into
// the database. What the database doesn't take now comes in later, under this name; throws what the user should know.
void storeArrived(KavettaM &w, const QString &path, const QString &name, const std::function<void()> &store);

// Stores all that the watched folder still holds of the user's and that goes with this program. False when something
// can't be stored and the user stays to rescue it.
bool storeLastFiles(KavettaM &w);

// The names of objects whose files other programs still have open. These files go when the program ends.
QStringList openElsewhere();

// After a crash other programs went on saving into the temporary folder of that run. Brings that in as new objects,
// each into its own database, and removes whatever else killed runs have left.
void recoverEdits(KavettaM &w);

int markedObject(const QString &fileName);  // 12 for "_tmpKV_12_Report.odt", 0 for a name without such a mark
