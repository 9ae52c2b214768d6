/*
 * Adds, copies and deletes objects, whose rows lie in a table for each kind, and notes each step
 * in TreeviewLog. kindOf() turns a type into table and columns, from which the SQL is put
 * together. addObject(), copyObject() and removeObjects() do their work in a transaction, so that
 * rows and notes belong together. New numbers come from SetIDToUse(). What deletions note there is
 * what deletedObjects() reads.
 */
#include "core/objects.h"

#include "core/belongings.h"
#include "core/ids.h"
#include "core/invoice.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/references.h"
#include "core/schema.h"

// The parent is where the object hangs in the tree and, unless the columns say otherwise, its
// owner too. The returned Object has the name and parent of the arguments, even where a column
// replaced them in the row.
Object addObject(Database &db, int parent, int type, const QString &wholeName, const Values &columns) {
    const Kind &kind = kindOf(type);
    const QString name = named(cutName(wholeName));
    return db.transaction([&] {
        Values row = {{kind.type, type}, {kind.owner, parent}};
        for (const QString &column : kind.names) row << std::pair(column, QVariant(name));
        Object object = {0, parent, type, name};
        // A given column replaces the default of the same name instead of being added, as an
        // insert can't name a column twice. Names given this way are cut like the main one. A
        // given key is used as the object's number, and then no new one is drawn.
        for (auto column : columns) {
            if (kind.names.contains(column.first)) column.second = cutName(column.second.toString());
            if (column.first == kind.key) object.id = column.second.toInt();
            const auto known =
                std::find_if(row.begin(), row.end(), [&](const auto &other) { return other.first == column.first; });
            known == row.end() ? row << column : (*known = column, row);
        }
        if (object.id == 0) row << std::pair(kind.key, QVariant(object.id = SetIDToUse(db)));
        createTable(db, kind.table);  // a database made elsewhere may lack it
        db.insert(kind.table, row);
        journal(db, object);
        return object;
    });
}

// The owner in the row is the root of the images, whatever the parent is; the parent goes just
// into the journal and the result. The type has to be one that kindOf() leads to binObj, or these
// columns would be written to another table.
Object SaveBinData(Database &db, int parent, const QString &binDisplayName, const QString &binOrgFileName, int binType,
                   const QString &binFormatType, const QByteArray &binData) {
    const QString now = timeStamp();
    return addObject(db, parent, binType, binDisplayName,
                     {{"binBelongsToID", Root::Images},
                      {"binOrgFileName", binOrgFileName},
                      {"binFormatType", binFormatType},
                      {"binCrDate", now},
                      {"binModDate", now},
                      {"binSize", binData.size()},
                      {"binData", binData}});
}

// Callers read an invalid value as "no mail has this number", which makes this the test for a mail
// as well.
static QVariant statusOfMail(Database &db, int id) { return valueOf(db, kindOf(Entry::Email), id, "moMStatus"); }
static bool cameOrWent(const QVariant &status) { return status == "R" || status == "S"; }

bool isLetter(Database &db, int id) {
    const QVariant status = statusOfMail(db, id);
    return status.isValid() && !cameOrWent(status);
}

// A file dropped on a mail that came or went isn't made a part of it: a track of type 405 gets the
// root of the tracks instead. A kind without a data column, such as a document, keeps the item as
// its owner.
int ownerBelow(Database &db, int item, int type) {
    const bool isFile = !kindOf(type).data.isEmpty();
    if (!isFile || !cameOrWent(statusOfMail(db, item))) return item;
    return isTrack(type) ? Root::Tracks : isMovie(type) ? Root::Movies : Root::Images;
}

// A new row that differs from its source only in identifier and owner. Large files never leave the database for it.
static bool copyRow(Database &db, const Kind &kind, int id, int newID, int owner) {
    // The columns are read from the database itself, so those that this program doesn't know are
    // copied too. For binObj the statement selects ":newID" in place of binID, ":owner" in place
    // of binBelongsToID, and the rest by name. False means that no row had the number.
    QStringList columns, values;
    for (const Database::Column &column : db.columns(kind.table)) {
        columns << column.inSQL;
        values << (column.is(kind.key) ? ":newID" : column.is(kind.owner) ? ":owner" : column.inSQL);
    }
    return db.run(QString("insert into %1 (%2) select %3 from %1 where %4 = :id limit 1")
                      .arg(kind.table, columns.join(", "), values.join(", "), kind.key),
                  {{"newID", newID}, {"owner", owner}, {"id", id}}) == 1;
}

// The first of the copies is the object itself, the others are its files, each with the number of
// its source. With inText the parent becomes the owner as it is, without the detour through
// ownerBelow().
QVector<Copy> copyObject(Database &db, int id, int type, const QString &name, int parent, bool inText) {
    const Kind &kind = kindOf(type);
    return db.transaction([&] {
        const int copy = SetIDToUse(db);
        QVector<Copy> copies = {{{copy, parent, type, name}, id}};
        if (!copyRow(db, kind, id, copy, inText ? parent : ownerBelow(db, parent, type)))
            throw Failure("Nothing is stored behind \"" + name + "\", so there is nothing to copy.");
        // Has to come before the files are gathered, which for an invoice are looked up by the
        // number of the copy.
        if (type == Entry::Invoice) copies[0].name = beginAnew(db, copy, valueOf(db, kind, id, kind.owner).toInt());
        const int whole = type == Entry::Invoice ? copy : id;  // a new one has no finished page yet, with its pictures
        QVector<Object> owned = belongingsOf(db, {{whole, parent, type, name}});
        for (const Row &file :
             db.rows("select binID, binType, binDisplayName from binObj where binBelongsToID = :id", {{"id", whole}}))
            owned << Object{file["binID"].toInt(), id, file["binType"].toInt(), file["binDisplayName"].toString()};
        QHash<int, int> newIDs;
        for (const Object &file : qAsConst(owned)) {
            // A file can be both among the belongings and in the rows owned, but it needs one copy
            // and one new number.
            if (newIDs.contains(file.id)) continue;
            const int newID = newIDs[file.id] = SetIDToUse(db);
            copyRow(db, kindOf(file.type), file.id, newID, copy);
            copies << Copy{{newID, copy, file.type, file.name}, file.id};
        }
        for (const Copy &made : copies) journal(db, made);
        // The copied text still refers to the old files. If 1200 was copied as 1350, its
        // references to 1200 become 1350, so that deleting the source doesn't empty the copy.
        // References to objects that weren't copied stay.
        for (const QString &column : kind.alsoHtml + QStringList(kind.html)) {
            if (column.isEmpty() || newIDs.isEmpty()) continue;
            const QString html = valueOf(db, kind, copy, column).toString(),
                          rewritten = renumbered(html, newIDs, Others::Stay);
            if (rewritten != html) db.update(kind.table, {kind.key, copy}, {{column, rewritten}});
        }
        return copies;
    });
}

// newOwner is asked for each mail and file that loses its owner, and 0 means that it knows none.
// The result can hold more than was asked for, since belongings go along.
QSet<int> removeObjects(Database &db, const QVector<Object> &objects, const std::function<int(int)> &newOwner) {
    return db.transaction([&] {
        QHash<QString, QSet<int>> byTable;
        QSet<int> going;
        for (const Object &object : objects) {
            byTable[kindOf(object.type).table] << object.id;
            going << object.id;
        }
        // What is itself about to be deleted is left out, so a mail chosen together with its
        // contact isn't given to somebody first.
        const auto ownedBy = [&](const QSet<int> &owners, const Kind &kind) -> QSet<int> {
            if (owners.isEmpty()) return {};
            const QString sql = QString("select %1 from %2 where %3 in ").arg(kind.key, kind.table, kind.owner);
            QSet<int> owned;
            for (const Row &row : db.rows(sql + idSet(db, "Owners", owners))) owned << row[kind.key].toInt();
            return owned - byTable.value(kind.table);
        };
        const auto give = [&](int id, const Kind &kind, int owner) {
            db.run(QString("update %1 set %2 = :owner where %3 = :id").arg(kind.table, kind.owner, kind.key),
                   {{"owner", owner}, {"id", id}});
        };
        const Kind &contacts = kindOf(Entry::Contact), &mails = kindOf(Entry::Email), &files = kindOf(Entry::AnyFile);
        // Mails outlive their contact: without a new owner they go to the root of the contacts.
        for (int mail : ownedBy(byTable.value(contacts.table), mails)) {
            const int owner = newOwner(mail);
            give(mail, mails, owner ? owner : int(Root::Contacts));
        }
        if (const QSet<int> owned = ownedBy(going, files); !owned.isEmpty()) {
            QSet<int> belongings;
            for (const Object &file : belongingsOf(db, objects)) belongings << file.id;
            // Each file takes one of three ways: to its new owner, into the deletion with the
            // object it belongs to, or to the root for new things. Added to byTable here, it is
            // deleted in the loop below, which therefore has to come later.
            for (int file : owned)
                if (const int owner = newOwner(file))
                    // Only the user attaches something to a mail.
                    give(file, files, statusOfMail(db, owner).isValid() ? int(Root::Images) : owner);
                else if (belongings.contains(file))
                    byTable[files.table] << file;
                else  // nobody has agreed to lose it
                    give(file, files, Root::New);
        }

        QSet<int> removed;
        // Each table gets its own set of numbers, so that a row of another table with the same
        // number isn't touched.
        for (const Kind &kind : allKinds()) {
            const QSet<int> ids = byTable.value(kind.table);
            if (ids.isEmpty()) continue;
            db.run(QString("delete from %1 where %2 in ").arg(kind.table, kind.key) + idSet(db, "Removed", ids));
            removed += ids;
        }
        // Has to be the last set named "Removed": the insert below reads that temporary table
        // directly, and the loop has filled it with one table's numbers at a time.
        const QString all = idSet(db, "Removed", removed);
        if (db.hasTable("Tags")) db.run("delete from Tags where tagID in " + all);
        // After a crash the tree would show them again, as empty items, and so would a mail run that has brought them.
        createTable(db, "TreeviewLog");
        // In the note of an addition tlType holds the object's number, in that of a deletion
        // tlDBID does. Object 1200 added below 3 is noted as 3, 1200; once deleted, that row goes
        // and 1200, -1 comes.
        db.run("delete from TreeviewLog where tlType in " + all);
        db.run("insert into TreeviewLog select id, -1, '', -1 from temp.Removed");  // rows that add nothing
        return removed;
    });
}

// The -1 marks the notes of removeObjects(); additions have the number of an object in that place.
QSet<int> deletedObjects(Database &db) {
    createTable(db, "TreeviewLog");
    QSet<int> deleted;
    for (const Row &noted : db.rows("select tlDBID from TreeviewLog where tlType = -1 and tlDBID > 0"))
        deleted << noted[0].toInt();
    return deleted;
}

// The names become part of the SQL, so they have to be columns known to the program and no text
// from outside; just the number is bound.
QVariant valueOf(Database &db, const Kind &kind, int id, const QString &what) {
    return db.value(QString("select %1 from %2 where %3 = :id").arg(what, kind.table, kind.key), {{"id", id}});
}

// The columns' names and types are those of stored journals, whatever they hold.
void journal(Database &db, const Object &added) {
    // A document 1200 called "Plan" below root 3 is stored as 3, 1200, "Plan", 3: parent, number,
    // name and type, in this order.
    db.insert(
        "TreeviewLog",
        {{"tlDBID", added.parent}, {"tlType", added.id}, {"tlBelongsToID", added.name}, {"tlDisplayName", added.type}});
}
