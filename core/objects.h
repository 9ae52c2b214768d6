#pragma once

#include <QSet>
#include <functional>

#include "core/database.h"

// The life of objects in the database. Whatever is done here is done whole or not at all, and is noted in the journal,
// which brings the tree up to date after a crash.

struct Kind;

struct Object {
    int id;
    int parent;  // the tree item below which it hangs
    int type;
    QString name;
};

// Stores a new object: its identifier, its row and its place in the tree. The row's type, owner and name are filled in;
// the columns add to them or differ. An identifier that was taken before can be among them.
Object addObject(Database &db, int parent, int type, const QString &name, const Values &columns = {});

// The same for a file, or for something as small as a bookmark or a playlist, whose text is stored as UTF-8. Its owner
// is the images' root, wherever the tree shows it.
Object SaveBinData(Database &db, int parent, const QString &binDisplayName, const QString &binOrgFileName, int binType,
                   const QString &binFormatType, const QByteArray &binData);

// A mail that is being written: its files go out with it.
bool isLetter(Database &db, int id);
// Whose it is what the user puts below an item: the item's. But a mail that came or went is finished, and what is filed
// below it stays his own, as the things in the main folders.
int ownerBelow(Database &db, int item, int type);

// Copies an object with what belongs to it and what else it owns. The text of the copy shows the copied pictures, so
// the original can go. The copy comes first. With `inText`, the text of its parent is to show it, and owns it.
struct Copy : Object {
    int original;
};
QVector<Copy> copyObject(Database &db, int id, int type, const QString &name, int parent, bool inText = false);

// Removes objects with their tags and what belongs to them. What they own may have found a new place: newOwner gives
// it for an identifier, or 0 when there is none. A contact's mails only go when they are among the objects: others have
// just arrived, and stay with the contacts. Gives the identifiers of all that was removed.
QSet<int> removeObjects(
    Database &db, const QVector<Object> &objects, const std::function<int(int)> &newOwner = [](int) { return 0; });

// What stands in a column of an object, or what SQL makes of it; invalid when there is no such object
QVariant valueOf(Database &db, const Kind &kind, int id, const QString &what);

// The journal of what the stored tree doesn't know yet
void journal(Database &db, const Object &added);
QSet<int> deletedObjects(Database &db);
