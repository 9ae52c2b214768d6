/*
 * Follows the ties between objects of the database: files that HTML names or shows, files and
 * tracks that a mail owns, and entries of playlists. texts() reads the HTML columns that may name
 * something, and the functions above it in the call chain let namedIn() or shownIn() decide what
 * really is named. withOwn() goes the other way and gives a text its own copies of files, with the
 * ids in its HTML changed to match. Larger sets of ids reach the SQL through idSet(), whose
 * temporary tables are shared by name, so a set must be used before the same name is filled again.
 */
#include "core/belongings.h"

#include "core/kinds.h"
#include "core/references.h"

namespace {

// A text that names others
struct Text : Object {
    QString html;
};

// Each HTML column is read by itself, so an object with two such columns can come twice. The
// condition goes into the SQL as it is. The owner is left at 0.
QVector<Text> texts(Database &db, const Kind &kind, const QString &which) {
    QVector<Text> found;
    for (const QString &column : kind.alsoHtml + QStringList(kind.html)) {
        if (column.isEmpty()) continue;
        // Strangers can write "cid:" in other letters, and by their numbers.
        const QString sql =
            "select %1 as id, %2 as type, %3 as name, %4 as html from %5 where %6 and "
            "(instr(lower(%4), 'cid:') or instr(%4, '&#'))";
        // The search in SQL just narrows the rows: "&#" also finds texts that name nothing. A kind
        // without a name column gives its invInvoiceID as the name.
        for (const Row &row :
             db.rows(sql.arg(kind.key, kind.type, kind.names.value(0, "invInvoiceID"), column, kind.table, which)))
            found << Text{{row["id"].toInt(), 0, row["type"].toInt(), row["name"].toString()},
                          QString::fromUtf8(row["html"].toByteArray())};
    }
    return found;
}

QVector<Text> textsOf(Database &db, const QVector<Object> &objects) {
    QVector<Text> found;
    for (const Kind &kind : allKinds()) {
        QSet<int> ids;
        // Compared by table and not by type, as objects of several types can lie in one table.
        for (const Object &object : objects)
            if (kindOf(object.type).table == kind.table) ids << object.id;
        // "Texts" is filled anew for each kind, which works because texts() has read its rows
        // before the next round.
        if (!ids.isEmpty()) found += texts(db, kind, kind.key + " in " + idSet(db, "Texts", ids));
    }
    return found;
}

}  // namespace

// An id named in several texts comes once. Whether there is such an object isn't looked up here.
QSet<int> namedBy(Database &db, const QVector<Object> &objects) {
    QSet<int> named;
    for (const Text &text : textsOf(db, objects))
        for (const int id : namedIn(text.html)) named << id;
    return named;
}

QVector<Object> belongingsOf(Database &db, const QVector<Object> &objects) {
    const Kind &files = kindOf(Entry::AnyFile), &tracks = kindOf(Entry::Track);
    QSet<int> mails, shown;
    QVector<Object> others, found;
    // Mails go another way than the rest: they bring what they own, the others what their text
    // shows.
    for (const Object &object : objects)
        object.type == Entry::Email ? void(mails << object.id) : void(others << object);
    const auto add = [&](const Kind &kind, const QString &which) {
        const QString sql = "select %1 as id, %2 as owner, %3 as type, %4 as name from %5 where %6";
        for (const Row &row : db.rows(sql.arg(kind.key, kind.owner, kind.type, kind.names[0], kind.table, which)))
            found << Object{row["id"].toInt(), row["owner"].toInt(), row["type"].toInt(), row["name"].toString()};
    };
    for (const Text &text : textsOf(db, others))
        for (const int picture : shownIn(text.html)) shown << picture;
    // Ids that a text shows but the table doesn't have drop out here.
    if (!shown.isEmpty()) add(files, files.key + " in " + idSet(db, "Shown", shown));
    const auto isNone = [](const Object &file) { return !isImage(file.type); };  // encrypted texts name links, too
    // Has to come before the files of mails are added, or attachments that aren't images would be
    // removed, too.
    found.erase(std::remove_if(found.begin(), found.end(), isNone), found.end());
    // A mail shows what came with it, whatever its text names.
    if (!mails.isEmpty()) {
        // Both calls below read this set, so "Mails" must not be filled again between them.
        const QString these = idSet(db, "Mails", mails);
        add(files, files.owner + " in " + these);
        // Voice messages are often stored as if nobody owned them. They hang below their mail and are as old; what the
        // user has put there is his.
        add(tracks, QString("%1 in %2 or %1 = %3 and (toID, toCrDate) in (select tiID, moDateReceived from TreeItems "
                            "join MailObj on moID = tiBelongsToID where moID in %2)")
                        .arg(tracks.owner, these)
                        .arg(Root::Tracks));
    }
    return found;
}

QVector<Object> playedBy(Database &db, const QVector<Object> &objects) {
    // An entry of any other kind is looked up among the files.
    const QHash<QString, int> types = {
        {"Audio", Entry::Track}, {"Video", Entry::Movie}, {"Bookmark", Entry::MovieStream}};
    const QString &files = kindOf(Entry::AnyFile).table;
    QVector<Object> found;
    for (const Object &list : objects) {
        if (list.type != Entry::Playlist) continue;
        const QVariant text = db.value("select binData from binObj where binID = :id", {{"id", list.id}});
        for (const PlaylistEntry &entry : readPlaylist(QString::fromUtf8(text.toByteArray()))) {
            const Kind &kind = kindOf(types.value(entry.kind, Entry::AnyFile));
            if (!db.hasTable(kind.table)) continue;
            // Stays invalid when the entry's object is no longer there, and the entry is then left
            // out.
            const QVariant type = valueOf(db, kind, entry.DBID, kind.type);
            // Cuts off the kind and the two characters after it: "Audio: Song" of kind "Audio"
            // loses 7 and leaves "Song".
            const QString name = entry.name.mid(entry.kind.size() + 2);
            // Of the files table just a MovieStream counts, so a list can't bring in other files
            // by their ids. The list becomes the owner of what is found.
            const bool isPlayed = kind.table != files || type.toInt() == Entry::MovieStream;  // whatever a list says
            if (type.isValid() && isPlayed) found << Object{entry.DBID, list.id, type.toInt(), name};
        }
    }
    return found;
}

QVector<Object> textsThatShow(Database &db, const QSet<int> &pictures) {
    if (pictures.isEmpty()) return {};
    const Kind &files = kindOf(Entry::AnyFile);
    // The mails that own one of the pictures, as a subquery. "Shown" must stay as it is until the
    // loop below has ended.
    const QString owners = QString("(select %1 from %2 where %3 in %4)")
                               .arg(files.owner, files.table, files.key, idSet(db, "Shown", pictures));
    QVector<Kind> kinds = allKinds();
    // These two tables are read like kinds, with constants in place of columns. Their hits have id
    // 0 and type -1, so callers can tell them apart by name only.
    kinds << Kind{.table = "DontForget",
                  .key = "0",
                  .type = "-1",
                  .owner = "0",
                  .names = {"'Don''t forget'"},
                  .html = "dfData"}
          << Kind{.table = "MailAccounts",
                  .key = "0",
                  .type = "-1",
                  .owner = "0",
                  .names = {"maNickName"},
                  .html = "maSignature"};
    QVector<Object> found;
    for (const Kind &kind : qAsConst(kinds)) {
        if (kind.html.isEmpty() || !db.hasTable(kind.table)) continue;
        // Mails show only their own, and there are many.
        const bool isMail = kind.table == kindOf(Entry::Email).table;
        // The condition "1" is true for every row, so other kinds are searched whole.
        for (const Text &text : texts(db, kind, isMail ? kind.key + " in " + owners : "1")) {
            const QVector<int> shown = shownIn(text.html);
            // Adding to a list of Object drops the HTML and keeps the rest.
            if (std::any_of(shown.begin(), shown.end(), [&](int id) { return pictures.contains(id); })) found << text;
        }
    }
    return found;
}

// isTaken is a plain function pointer, so a lambda given for it can't capture anything. The
// pictures in the result are the copies made now, without those that the owner had before.
static OwnText withOwn(Database &db, int owner, const QString &html, const QVector<int> &named, bool (*isTaken)(int)) {
    if (named.isEmpty()) return {html, {}};  // nothing to write, so nobody to wait for
    return db.transaction([&] {
        OwnText text{html, {}};
        QHash<int, int> newIDs;
        for (const int id : named) {
            const Row file =
                db.row("select binType, binDisplayName, binBelongsToID from binObj where binID = :id", {{"id", id}});
            // What the owner has already keeps its id in the text.
            if (!isTaken(file["binType"].toInt()) || file["binBelongsToID"] == owner) continue;
            // A text that is made anew each time gets them once.
            const QVariant copied = db.value(
                "select own.binID from binObj own join binObj other on own.binDisplayName = other.binDisplayName and "
                "own.binData = other.binData where own.binBelongsToID = :owner and other.binID = :id",
                {{"owner", owner}, {"id", id}});
            if (copied.isNull())
                text.pictures +=
                    copyObject(db, id, file["binType"].toInt(), file["binDisplayName"].toString(), owner, true);
            // The last object added by copyObject() counts as the copy. If file 7 was copied as
            // 12, the text then names 12 instead of 7.
            newIDs[id] = copied.isNull() ? text.pictures.last().id : copied.toInt();
        }
        // Ids that were skipped above aren't in newIDs and stay as they are.
        text.html = renumbered(html, newIDs, Others::Stay);
        return text;
    });
}

OwnText withOwnPictures(Database &db, int owner, const QString &html) {
    return withOwn(db, owner, html, shownIn(html), isImage);
}

// Takes what the text names and not just what it shows, so linked files are copied along with
// pictures.
OwnText withOwnFiles(Database &db, int owner, const QString &html) {
    const auto isFile = [](int type) { return isImage(type) || (type >= 200 && type != Entry::StreamPlaylist); };
    return withOwn(db, owner, html, namedIn(html), isFile);
}

// The name becomes part of the SQL, so it must be a plain word from the code. An empty set gives
// an empty table, in which nothing is found.
QString idSet(Database &db, const QString &name, const QSet<int> &ids) {
    db.run("create temp table if not exists " + name + " (id integer primary key)");
    db.run("delete from temp." + name);
    auto next = ids.begin();
    // The row function ignores its index and moves one iterator on, so it must be called exactly
    // once for each row.
    db.insertAll(name, {"id"}, ids.size(), [&](int) { return Row{*next++}; });
    return "(select id from temp." + name + ")";
}
