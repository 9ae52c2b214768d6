#include "tree/copy.h"

#include "core/ids.h"
#include "core/kinds.h"
#include "core/references.h"
#include "mainwindow/kavettam.h"
#include "tree/tree.h"

// A new row that differs from its source only in identifier and owner. Large files never leave the database for it.
static bool copyRow(Database &db, const Kind &kind, qint64 DBID, qint64 newID, qint64 owner) {
    QStringList columns;
    for (const Row &column : db.rows(QString("select name from pragma_table_info('%1') order by cid").arg(kind.table)))
        columns << column[0].toString();
    columns.replace(columns.indexOf(kind.key), ":newID");
    columns.replace(columns.indexOf(kind.owner), ":owner");
    const QString sql = "insert into %1 select %2 from %1 where %3 = :DBID limit 1";
    return db.run(sql.arg(kind.table, columns.join(", "), kind.key),
                  {{"newID", newID}, {"owner", owner}, {"DBID", DBID}}) == 1;
}

int CopyObject(KavettaM &w, QTreeWidgetItem *tvTargetNode, int DBID, const QString &DisplayName, int EntryType) {
    const Kind &kind = kindOf(EntryType);
    const Kind &files = allKinds().last();
    const int owner = itemId(tvTargetNode);
    Database db(w.DBName);
    QVector<Row> owned;
    if (kind.ownsFiles)
        owned =
            db.rows("select binID, binDisplayName, binType from binObj where binBelongsToID = :DBID", {{"DBID", DBID}});
    const qint64 copy = SetIDToUse(db);
    QHash<qint64, qint64> newIDs;
    for (const Row &file : owned) newIDs[file[0].toLongLong()] = SetIDToUse(db);

    db.transaction([&] {
        if (!copyRow(db, kind, DBID, copy, owner))
            throw Failure("Nothing is stored behind \"" + DisplayName + "\", so there is nothing to copy.");
        journal(db, {owner, int(copy), DisplayName, EntryType});
        for (const Row &file : owned) {
            const qint64 newID = newIDs[file[0].toLongLong()];
            copyRow(db, files, file[0].toLongLong(), newID, copy);
            journal(db, {int(copy), int(newID), file[1].toString(), file[2].toInt()});
        }
        if (newIDs.isEmpty()) return;
        const QString where = QString(" where %1 = :copy").arg(kind.key);
        const QString html =
            db.value("select " + kind.html + " from " + kind.table + where, {{"copy", copy}}).toString();
        const QString rewritten = rewriteReferences(html, newIDs);
        if (rewritten != html)
            db.run("update " + kind.table + " set " + kind.html + " = :html" + where,
                   {{"html", rewritten}, {"copy", copy}});
    });

    const JournalOff journalled(w);
    const auto show = [&](QTreeWidgetItem *parent, int source, qint64 newID, const QString &name, int type) {
        QTreeWidgetItem *item = AddItemToTree(w, parent, int(newID), name, type);
        if (const QTreeWidgetItem *original = KVTree::TreeViewNodeSearchByID(w, source))
            item->setIcon(0, original->icon(0));
        return item;
    };
    QTreeWidgetItem *item = show(tvTargetNode, DBID, copy, DisplayName, EntryType);
    for (const Row &file : owned)
        show(item, file[0].toInt(), newIDs[file[0].toLongLong()], file[1].toString(), file[2].toInt());
    return int(copy);
}
