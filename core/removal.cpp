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
        // Or they would be back as empty items after a crash. The journal keeps identifiers in the column called type.
        if (db.hasTable("TreeviewLog"))
            for (qint64 id : removed) db.run("delete from TreeviewLog where tlType = :id", {{"id", id}});
        return removed;
    });
}
