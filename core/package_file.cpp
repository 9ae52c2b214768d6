#include "core/package_file.h"

#include <QFileInfo>

#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/objects.h"
#include "core/references.h"
#include "core/schema.h"
#include "core/secrets.h"

namespace {

// Objects on their way from one database to another, by their old numbers
struct Moved {
    int target;
    int type;
};
using Moving = QHash<int, Moved>;

void add(Moving &moving, const TreeRow &row, int target) {
    if (!moving.contains(row.id)) moving[row.id] = {target, row.type.toInt()};
}

void list(Database &db, const Moving &moving) {
    db.run("create temp table Moved (number integer primary key, target integer, type integer, kind text)");
    auto next = moving.begin();
    db.insertAll("Moved", {"number", "target", "type", "kind"}, moving.size(), [&](int) {
        const Row row = {next.key(), next->target, next->type, kindOf(next->type).table};
        ++next;
        return row;
    });
}

void attach(Database &db, const QString &file) {
    Database(file).distrust();
    db.command("attach :file as SourceDB", {{"file", file}});
}

// The folders where a file lay are nobody else's business. That it was made of the page above it, its path tells, too.
QString withoutFolders(const QString &path) {
    QString name = path;
    for (const char *separator : {"/", "\\"})
        name = QString("substr(%1, 1 + length(rtrim(%1, replace(%1, '%2', ''))))").arg(name, separator);
    return QString(
               "case when %1 glob '*/_kvtmp*' then '/_kvtmp/' || %2 "
               "when %1 glob '[/\\]*' or %1 glob '?:[/\\]*' then %2 else %1 end")
        .arg(path, name);
}

// None of them takes the place of the introduction.
const QString fromPackage = " (from a package)";
bool isIntroduction(const QString &title) { return title == introductionTitle || title == ownIntroductionTitle; }

// What a column of the new row is filled with
QString valueOf(const Kind &kind, const Database::Column &column, bool renumber) {
    // A text such as "+1500" is a number as soon as it stands here.
    const QString value = "source." + column.inSQL, number = "cast(" + value + " as integer)",
                  other = "(select target from temp.Moved where number = " + number + ")";
    const auto isAmong = [&](const QStringList &columns) { return columns.contains(column.name, Qt::CaseInsensitive); };
    if (column.is(kind.key)) return "moved.target";
    if (column.is(kind.original)) return withoutFolders(value);
    if (column.is("docDisplayName") && renumber)
        return QString("case when %1 in ('%2', '%3') then %1 || '%4' else substr(%1, 1, %5) end")
            .arg(value, introductionTitle, ownIntroductionTitle, fromPackage)
            .arg(longestName);
    if (isAmong(kind.names)) return QString("substr(%1, 1, %2)").arg(value).arg(longestName);
    if (!renumber) return value;
    if (column.is(kind.type)) return "moved.type";  // or a file could be a playlist as well, with any number in it
    if (column.is(kind.owner))                      // the roots are the same everywhere
        return QString("case when %1 between 0 and 999 then %1 else coalesce(%2, %3) end")
            .arg(number, other)
            .arg(Root::New);
    if (isAmong(kind.links)) return QString("iif(%1 glob '*[1-9]*', coalesce(%2, -1), %1)").arg(value, other);
    // Nobody has sent these to the user, whatever they say.
    if (column.is("moMsgID") || column.is("mcCanSendChats")) return '\'' + cameInPackage + '\'';
    if (column.is("timDateSend") || column.is("timDateReceived")) return "''";
    // As large as it came: it wasn't encrypted here.
    if (column.is(kind.size)) return "length(source." + kind.data + ")";
    return value;
}

void copyRows(Database &db, const Kind &kind, bool renumber) {
    QStringList there, columns, values;
    for (const Database::Column &column : db.columns(kind.table, "SourceDB")) there << column.name;
    if (!there.contains(kind.key, Qt::CaseInsensitive)) return;  // the file was made before there were such objects
    for (const Database::Column &column : db.columns(kind.table, "main")) {
        columns << column.inSQL;
        values << (there.contains(column.name, Qt::CaseInsensitive) ? valueOf(kind, column, renumber) : column.empty);
    }
    // Each object once, also when the file holds it twice
    db.run(QString("insert into main.%1 (%2) select %3 from SourceDB.%1 as source "
                   "cross join temp.Moved as moved on moved.number = source.%4 "
                   "where source.rowid in (select min(rowid) from SourceDB.%1 where %4 in "
                   "(select number from temp.Moved where kind = :kind) group by %4)")
               .arg(kind.table, columns.join(", "), values.join(", "), kind.key),
           {{"kind", kind.table}});
}

// The new rows' references follow the objects that came along. All others would mean objects of this database, whose
// pictures the text would show and a forwarded mail send out.
void rewriteTexts(Database &db, const Kind &kind, qint64 lastBefore, const QHash<int, int> &newIDs) {
    for (const QString &column : kind.alsoHtml + QStringList(kind.html)) {
        if (column.isEmpty()) continue;
        const QString found = "select rowid as row from main.%1 where rowid > :last and length(%2) > 0",
                      read = "select %2 from main.%1 where rowid = :row",
                      write = "update main.%1 set %2 = :html where rowid = :row";
        for (const Row &row : db.rows(found.arg(kind.table, column), {{"last", lastBefore}})) {
            const QVariant html = db.value(read.arg(kind.table, column), {{"row", row["row"]}});
            const QString text = markedAsForeign(renumbered(QString::fromUtf8(html.toByteArray()), newIDs, Others::Go));
            const bool isText = html.type() == QVariant::String;
            db.run(write.arg(kind.table, column),
                   {{"html", isText ? QVariant(text) : text.toUtf8()}, {"row", row["row"]}});
        }
    }
}

// Playlists and bookmarks hold nothing but numbers. What didn't come along would mean another object here.
void rewriteNumbers(Database &db, const Moving &moving) {
    for (const Moved &moved : moving) {
        if (moved.type != Entry::Playlist && moved.type != Entry::Bookmark) continue;
        const QVariant stored = db.value("select binData from main.binObj where binID = :id", {{"id", moved.target}});
        const QString text = QString::fromUtf8(stored.toByteArray());
        QString rewritten = text;
        if (moved.type == Entry::Playlist) {
            QVector<PlaylistEntry> arrived;
            for (const PlaylistEntry &entry : readPlaylist(text))
                if (moving.contains(entry.DBID)) arrived << entry, arrived.last().DBID = moving[entry.DBID].target;
            rewritten = playlistText(arrived);
        } else if (!isRoot(text.toInt())) {
            rewritten = QString::number(moving.value(text.toInt()).target);
        }
        db.update("binObj", {"binID", moved.target}, {{"binData", rewritten.toUtf8()}});
    }
}

// From the attached database, in one pass over each table
void copyObjects(Database &db, const Moving &moving, bool renumber) {
    QHash<int, int> newIDs;
    for (auto it = moving.begin(); renumber && it != moving.end(); ++it) newIDs[it.key()] = it->target;
    for (const Kind &kind : allKinds()) {
        createTable(db, kind.table);
        const qint64 last = db.value("select coalesce(max(rowid), 0) from main." + kind.table).toLongLong();
        copyRows(db, kind, renumber);
        if (renumber) rewriteTexts(db, kind, last, newIDs);
    }
    if (renumber) rewriteNumbers(db, moving);
}

}  // namespace

QVector<TreeRow> readPackage(const QString &file) {
    Database db(file);
    db.distrust();
    if (!Database::isWhole(file)) throw Failure("This package is damaged.");
    if (!db.hasTable("TreeItems")) throw Failure("This is no package: it has no tree.");
    QVector<TreeRow> rows = readTree(db);
    QHash<int, int> types;
    QVector<int> above, left;  // the rows above; the levels of those that are left out
    QVector<TreeRow> once;
    for (TreeRow &row : rows) {
        row.type = row.type.toInt();
        // What is a file in one place and a playlist in another would keep numbers that mean objects here.
        if (types.value(row.id, row.type.toInt()) != row.type.toInt())
            throw Failure("This package is damaged: it holds two things with one number.");
        while (!left.isEmpty() && left.last() >= row.level) left.removeLast();
        const int level = qMin(row.level - left.size(), 31);  // a chain of thousands would end every program
        above.resize(level);
        // Earlier versions let an object in twice. Whoever deleted it in one place would lose it in the other. Answers
        // below a meeting have its number, too, and older ones have none.
        const bool isAnswer = row.type == Entry::TimeItem && level > 0 && above.last() == row.id;
        if (row.id > 0 && types.contains(row.id) && !isAnswer) {
            left << row.level;
            continue;
        }
        types[row.id] = row.type.toInt();
        above << row.id;
        row.level = level;
        once << row;
    }
    return once;
}

bool isPackage(const QByteArray &beginning) {
    return Encrypt::isEncrypted(beginning) && beginning.contains(QByteArray("Comment: ") + packageRemark);
}

qint64 sizeOf(const QVector<PackageItem> &items, const QString &DBName, const QString &earlierPackage) {
    qint64 size = earlierPackage.isEmpty() ? 0 : QFileInfo(earlierPackage).size();
    Database db(DBName);
    for (const PackageItem &item : items) {
        const Kind &kind = kindOf(item.row.type.toInt());
        if (!item.isReceived && !kind.data.isEmpty())
            size += ::valueOf(db, kind, item.row.id, "length(" + kind.data + ")").toLongLong();
    }
    return size;
}

void writePackage(const QString &file, const QVector<PackageItem> &items, const QString &DBName,
                  const QString &earlierPackage) {
    const int received = std::count_if(items.begin(), items.end(), [](const auto &item) { return item.isReceived; });
    int next = 0;
    if (received > 0) {
        Database own(DBName);
        next = SetIDToUse(own, received);
    }
    Moving ownObjects, receivedObjects;
    QVector<TreeRow> rows;
    for (const PackageItem &item : items) {
        Moving &moving = item.isReceived ? receivedObjects : ownObjects;
        add(moving, item.row, item.isReceived ? next++ : item.row.id);
        rows << item.row;
        if (item.row.id > 0) rows.last().id = moving[item.row.id].target;  // older answers are mere lines
    }

    copyTemplate(file);
    {
        Database db(file);
        db.transaction([&] {
            for (const char *table : {"ChatObj", "MailAccounts"}) db.run(QString("delete from ") + table);
            for (const Kind &kind : allKinds()) db.run("delete from " + kind.table);
            writeTree(db, rows);
        });
        db.command("vacuum");  // or what the template held would travel along
    }
    const auto fetch = [&](const QString &from, const Moving &moving, bool renumber) {
        if (moving.isEmpty()) return;
        Database db(file);
        for (const char *setting : {"synchronous", "journal_mode"})  // after a crash nobody misses this file
            db.command(QString("pragma main.%1 = off").arg(setting));
        db.transaction([&] { list(db, moving); });
        attach(db, from);  // and no transaction, which would keep the mail programs from writing
        copyObjects(db, moving, renumber);
    };
    fetch(DBName, ownObjects, false);
    fetch(earlierPackage, receivedObjects, true);
}

QVector<TreeRow> copyFromPackage(const QString &DBName, const QString &file) {
    QVector<TreeRow> rows = readPackage(file);
    Database db(DBName);
    attach(db, file);
    db.transaction([&] {
        if (rows.isEmpty()) return;
        int next = SetIDToUse(db, rows.size());
        Moving moving;
        for (TreeRow &row : rows) {
            if (row.id > 0) add(moving, row, next++);
            row.id = row.id > 0 ? moving[row.id].target : -1;  // older answers are mere lines
            if (isIntroduction(row.name)) row.name += fromPackage;
        }
        list(db, moving);
        copyObjects(db, moving, true);

        // Until the tree is saved, the journal alone knows where they hang.
        createTable(db, "TreeviewLog");
        QVector<int> above;
        db.insertAll("TreeviewLog", {"tlDBID", "tlType", "tlBelongsToID", "tlDisplayName"}, rows.size(), [&](int i) {
            above.resize(rows[i].level);
            const int parent = above.isEmpty() ? int(Root::New) : above.last();
            above << rows[i].id;
            return Row{parent, qMax(0, rows[i].id), rows[i].name, rows[i].type};  // -1 stands for a deletion
        });
    });
    return rows;
}
