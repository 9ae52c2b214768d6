#include "core/removal.h"

#include "core/kinds.h"

QVector<qint64> RemoveObject(Database &db, int EntryType, qint64 DBID) {
    const Kind &kind = kindOf(EntryType);
    return db.transaction([&] {
        QVector<qint64> removed;
        const auto removeFilesOf = [&](qint64 owner) {
            for (const Row &file : db.rows("select binID from binObj where binBelongsToID = :id", {{"id", owner}}))
                removed << file[0].toLongLong();
            db.run("delete from binObj where binBelongsToID = :id", {{"id", owner}});
        };
        if (EntryType == Entry::Contact) {
            const auto mails = db.rows("select moID from MailObj where moBelongsToID = :id", {{"id", DBID}});
            for (const Row &mail : mails) removeFilesOf(mail[0].toLongLong());
            for (const Row &mail : mails) removed << mail[0].toLongLong();
            db.run("delete from MailObj where moBelongsToID = :id", {{"id", DBID}});
        }
        removed << DBID;
        db.run(QString("delete from %1 where %2 = :id").arg(kind.table, kind.key), {{"id", DBID}});
        if (kind.ownsFiles) removeFilesOf(DBID);
        // After a crash the tree would show them again, as empty items. The journal forgets those that were added since
        // the last save of the tree, and notes the others in rows that add nothing.
        if (db.hasTable("TreeviewLog"))
            for (qint64 id : removed)
                if (db.run("delete from TreeviewLog where tlType = :id", {{"id", id}}) == 0)
                    db.insert("TreeviewLog", {id, -1, "", -1});
        return removed;
    });
}
