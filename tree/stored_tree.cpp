#include "tree/stored_tree.h"

#include "core/kinds.h"
#include "core/schema.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/saver.h"
#include "tree/removal.h"
#include "tree/tree.h"

using Rows = QVector<TreeRow>;

namespace {

// What others have changed in the stored tree. Mail runs add to it, and older mail programs write all of it as it was
// when they began.
struct News {
    Rows now;
    QVector<NewTreeRow> added;
    struct NewName {
        int id;
        QString before, now;
    };
    QVector<NewName> renamed;
    QSet<int> settled;  // told of mails that could not be received and now were, or days that a meeting has left
};

QHash<int, int> countsOf(const Rows &rows) {
    QHash<int, int> counts;
    counts.reserve(rows.size());
    for (const TreeRow &row : rows) ++counts[row.id];
    return counts;
}

// What neither the window shows nor the table had before
QVector<NewTreeRow> addedTo(const Rows &now, const Rows &shown, const Rows &stored, const QSet<int> &deleted) {
    QHash<int, int> known = countsOf(shown);
    const QHash<int, int> before = countsOf(stored);
    for (auto id = before.begin(); id != before.end(); ++id) known[id.key()] = qMax(known[id.key()], *id);
    QVector<NewTreeRow> added;
    QVector<int> above;
    for (const TreeRow &row : now) {
        above.resize(row.level);
        if (known[row.id]-- <= 0 && !deleted.contains(row.id))
            added << NewTreeRow{above.isEmpty() ? int(Root::New) : above.last(), row};
        above << row.id;
    }
    return added;
}

// An appointment that its organizer has moved has a new name. One that the user has renamed meanwhile keeps his, which
// is in the database, too.
QVector<News::NewName> renamedIn(Database &db, const Rows &now, const Rows &shown) {
    QHash<int, QString> names;
    for (const TreeRow &row : now)
        if (row.type == Entry::TimeItem && !names.contains(row.id)) names[row.id] = row.name;
    QVector<News::NewName> renamed;
    for (const TreeRow &row : shown) {
        const QString name = names.take(row.id);
        if (name.isEmpty() || name == row.name) continue;
        const QString subject = db.value("select timSubject from TIMObj where timID=:id", {{"id", row.id}}).toString();
        if (name.startsWith(subject) && !row.name.startsWith(subject)) renamed << News::NewName{row.id, row.name, name};
    }
    return renamed;
}

// Whatever the user has made has its row in the database.
QSet<int> settledIn(Database &db, const Rows &now, const Rows &shown) {
    QSet<int> settled;
    for (const TreeRow &row : shown)
        if (row.type == Entry::Email || row.type == Entry::TimeItem) settled << row.id;
    for (const TreeRow &row : now) settled.remove(row.id);
    for (const int id : QSet<int>(settled))
        if (!db.row("select 1 from MailObj where moID=:id union select 1 from TIMObj where timID=:id", {{"id", id}})
                 .isEmpty())
            settled.remove(id);
    return settled;
}

// Nothing when the table is as it was stored.
std::optional<News> newsFor(Database &db, const Rows &shown, const Rows &stored) {
    if (isStored(db, stored)) return {};
    const Rows now = readTree(db);
    return News{now, addedTo(now, shown, stored, deletedObjects(db)), renamedIn(db, now, shown),
                settledIn(db, now, shown)};
}

// The journal needs to tell no more what the tree has taken in, and only that: somebody may be about to show what he
// has just stored. A mail run must still learn what was deleted, or it would hang it into the tree again.
void shortenJournal(Database &db, const Rows &saved, bool isReceiving) {
    createTable(db, "TreeviewLog");
    const QVector<Row> log = db.rows("select rowid as row, tlType, tlDBID from TreeviewLog");
    QSet<int> held;
    if (!log.isEmpty())
        for (const TreeRow &row : saved) held << row.id;
    for (const Row &noted : log) {
        const int id = noted["tlType"].toInt();
        if (id > 0 ? held.contains(id) : !isReceiving && !held.contains(noted["tlDBID"].toInt()))
            db.run("delete from TreeviewLog where rowid = :row", {{"row", noted["row"]}});
    }
}

}  // namespace

class StoredTree : public QObject {
public:
    explicit StoredTree(KavettaM &w) : QObject(&w), w(w) {}

    QString file;  // that the tree was read from; it is saved into no other
    Rows rows;     // as that file has them

    // Differs from the last one when there is something to store, and is empty when nothing may be stored.
    QVariantList state() const {
        if (file != w.DBName) return {};
        return {w.KVGui.tvKavetta->changes};
    }
    Saver::Write copy();
    void takeIn();

private:
    void show(const News &news);

    KavettaM &w;
};

// What stands in the table is only written over when the window knows all of it.
Saver::Write StoredTree::copy() {
    const int changes = w.KVGui.tvKavetta->changes;
    const bool isReceiving = w.RecvMailStatTimer.isActive();
    return
        [=, this, shown = KVTree::TravelDownRootTree(*w.KVGui.tvKavetta), stored = rows](Database &db) -> Saver::Shown {
            if (const auto news = newsFor(db, shown, stored))
                return [=, this] {  // which is for the tree as it was; otherwise the next save meets it again
                    if (w.KVGui.tvKavetta->changes == changes) show(*news);
                };
            shortenJournal(db, shown, isReceiving);
            return [this, written = writeTree(db, shown, stored)] { rows = written; };
        };
}

void StoredTree::takeIn() {
    std::optional<News> news;
    const Rows shown = KVTree::TravelDownRootTree(*w.KVGui.tvKavetta);
    LongWork(w).run([&] {
        Database db(w.DBName);
        news = newsFor(db, shown, rows);
    });
    if (news) show(*news);
}

void StoredTree::show(const News &news) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    rows = news.now;
    showBelow(w, news.added);
    for (const auto &[id, before, now] : news.renamed)
        if (QTreeWidgetItem *item = tree.find(id); item && item->text(0) == before) item->setText(0, now);
    if (!news.settled.isEmpty()) {
        const ObjectTree::ComesBack back(tree);
        KVTree::RemoveTreeItems(w, news.settled);
    }
    ++tree.changes;  // the tree on the screen is what counts, and is saved over it
}

void KVTree::saveWhileWorking(KavettaM &w) {
    StoredTree *tree = w.TreeInDB = new StoredTree(w);
    w.Saves->add(Saver::Tree, {[tree] { return tree->state(); }, [tree] { return tree->copy(); }});
}

void DB::ReadInTreeWidget(KavettaM &w) {
    w.Saves->finish();
    Database db(w.DBName);
    auto index = std::make_unique<ItemIndex>();
    KVTree::ItemsFor items([&](const TreeRow &row) { return newItem(*index, row); });
    w.TreeInDB->rows = readTree(db);
    items << w.TreeInDB->rows;
    w.KVGui.tvKavetta->replaceItems(items.take(), std::move(index));
    w.TreeInDB->file = w.DBName;
    w.Saves->setStored(Saver::Tree);
}

void KVTree::SaveTreeWidget(KavettaM &w) {
    if (w.TreeInDB->state().isEmpty()) return;
    w.KVGui.tvKavetta->collapseAll();
    w.Saves->save(Saver::Tree);
    Database db(w.DBName);
    createTable(db, "TreeviewLog");
    db.run(QString("delete from TreeviewLog") + (w.RecvMailStatTimer.isActive() ? " where tlType <> -1" : ""));
}

void KVTree::takeInMails(KavettaM &w) {
    w.Saves->finish();
    w.TreeInDB->takeIn();
}

// An object may have a new name since the journal noted it: an appointment was moved, a mail has been sent.
static QString nameNow(Database &db, const Object &added) {
    const Kind &kind = kindOf(added.type);
    if (kind.names.isEmpty()) return added.name;
    const QString name = valueOf(db, kind, added.id, kind.names.first()).toString();
    return name.isEmpty() ? added.name : name;
}

void KVTree::CheckTreeviewLog(KavettaM &w) {
    QVector<Object> added;
    QSet<int> removed, ids;
    {
        Database db(w.DBName);
        removed = deletedObjects(db);
        // The columns are named after what they held once.
        for (const Row &row : db.rows("select * from TreeviewLog where tlType > 0")) {
            Object object{row["tlType"].toInt(), row["tlDBID"].toInt(), row["tlDisplayName"].toInt(),
                          row["tlBelongsToID"].toString()};
            if (TreeViewNodeSearchByID(w, object.id)) continue;
            object.name = nameNow(db, object);
            added << object;
            ids << object.id;
        }
    }
    QTreeWidgetItem *restored = nullptr;
    for (Object &object : added) {
        if (TreeViewNodeSearchByID(w, object.id)) continue;
        const bool isFileOfRestored = kindOf(object.type).table == "binObj" && ids.contains(object.parent);
        if (isFileOfRestored) {
            showNew(w, object, {});
        } else {
            object.name += " (restored)";
            restored = showNew(w, object, "_red.png");
        }
    }
    RemoveTreeItems(w, removed);
    if (!restored) return;
    w.KVGui.tvKavetta->goTo(restored);
    message(w, 3042);
}
