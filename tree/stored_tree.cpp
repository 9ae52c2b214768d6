#include "tree/stored_tree.h"

#include <QElapsedTimer>
#include <QTimer>
#include <future>

#include "core/kinds.h"
#include "core/schema.h"
#include "core/tree_rows.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "tree/removal.h"
#include "tree/tree.h"

using Rows = QVector<TreeRow>;

static bool maySave(const KavettaM &w) { return !w.RecvMailStatTimer.isActive() && w.TreeReadFrom == w.DBName; }

// Gives the rows as they are stored now.
static Rows store(Database &db, const Rows &rows, const Rows &stored) {
    return db.transaction([&] {
        // The journal needs to tell no more what the tree has taken in, and only that: somebody may be about to show
        // what he has just stored.
        createTable(db, "TreeviewLog");
        const QVector<Row> log = db.rows("select rowid as row, tlType, tlDBID from TreeviewLog");
        QSet<int> held;
        if (!log.isEmpty())
            for (const TreeRow &row : rows) held << row.id;
        for (const Row &noted : log) {
            const int id = noted["tlType"].toInt();
            if (id > 0 ? held.contains(id) : !held.contains(noted["tlDBID"].toInt()))
                db.run("delete from TreeviewLog where rowid = :row", {{"row", noted["row"]}});
        }
        return writeTree(db, rows, stored);
    });
}

// Saves the tree soon after each change, in a thread: a sorted one is written anew.
class TreeSaver : public QTimer {
public:
    explicit TreeSaver(KavettaM &w) : QTimer(&w), w(w) {
        setObjectName("treeSaver");
        callOnTimeout([this] { look(); });
        start(interval);
    }
    static TreeSaver &of(const KavettaM &w) {
        return *static_cast<TreeSaver *>(w.findChild<QTimer *>("treeSaver", Qt::FindDirectChildrenOnly));
    }

    // Comes before anybody else reads or writes the stored tree.
    void finish() {
        if (!written.valid()) return;
        try {
            w.StoredTree = written.get();
        } catch (const Failure &) {  // saving by hand and quitting tell the reason
            w.KVGui.tvKavetta->isChanged = true;
        }
    }

private:
    void look() {
        if (written.valid() && written.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
        finish();
        ObjectTree &tree = *w.KVGui.tvKavetta;
        if (!w.DBOpenWentFine || !tree.isChanged || !maySave(w)) return;
        QElapsedTimer needed;
        needed.start();
        const auto save = [file = w.DBName, rows = KVTree::TravelDownRootTree(tree), stored = w.StoredTree] {
            Database db(file);
            db.command("pragma busy_timeout = 100");  // nobody waits for what can be done later
            return store(db, rows, stored);
        };
        tree.isChanged = false;
        written = std::async(std::launch::async, save);
        start(qMax(interval, 50 * int(needed.elapsed())));  // a huge tree isn't noticed either
    }

    static constexpr int interval = 2000;
    KavettaM &w;
    std::future<Rows> written;
};

void KVTree::saveWhileWorking(KavettaM &w) { new TreeSaver(w); }

void DB::ReadInTreeWidget(KavettaM &w) {
    if (w.RecvMailStatTimer.isActive()) return;
    TreeSaver::of(w).finish();
    Database db(w.DBName);
    auto index = std::make_unique<ItemIndex>();
    KVTree::ItemsFor items([&](const TreeRow &row) { return newItem(*index, row); });
    w.StoredTree = readTree(db, [&](const TreeRow &row) { items << row; });
    w.KVGui.tvKavetta->replaceItems(items.take(), std::move(index));
    w.TreeReadFrom = w.DBName;
    w.KVGui.tvKavetta->isChanged = false;
}

void KVTree::SaveTreeWidget(KavettaM &w) {
    TreeSaver::of(w).finish();
    if (!maySave(w)) return;
    ObjectTree &tree = *w.KVGui.tvKavetta;
    tree.collapseAll();
    Database db(w.DBName);
    if (tree.isChanged) w.StoredTree = store(db, TravelDownRootTree(tree), w.StoredTree);
    tree.isChanged = false;
    createTable(db, "TreeviewLog");
    db.run("delete from TreeviewLog");
}

// An object may have a new name since the journal noted it: an appointment was moved, a mail has been sent.
static QString nameNow(Database &db, const Object &added) {
    const Kind &kind = kindOf(added.type);
    if (kind.names.isEmpty()) return added.name;
    const QString sql = QString("select %1 from %2 where %3=:id").arg(kind.names.first(), kind.table, kind.key);
    const QString name = db.value(sql, {{"id", added.id}}).toString();
    return name.isEmpty() ? added.name : name;
}

void KVTree::CheckTreeviewLog(KavettaM &w) {
    QVector<Object> added;
    QSet<int> removed;
    {
        Database db(w.DBName);
        createTable(db, "TreeviewLog");
        // The columns are named after what they held once.
        for (const Row &row : db.rows("select * from TreeviewLog")) {
            Object object{row["tlType"].toInt(), row["tlDBID"].toInt(), row["tlDisplayName"].toInt(),
                          row["tlBelongsToID"].toString()};
            if (object.id < 0) removed << object.parent;
            if (object.id <= 0 || TreeViewNodeSearchByID(w, object.id)) continue;
            object.name = nameNow(db, object) + " (restored)";
            added << object;
        }
    }
    QTreeWidgetItem *restored = nullptr;
    for (const Object &object : added)
        if (!TreeViewNodeSearchByID(w, object.id)) restored = showNew(w, object, "_red.png");
    RemoveTreeItems(w, removed);
    if (!restored) return;
    w.KVGui.tvKavetta->goTo(restored);
    message(w, 3042);
}

// An appointment that its organizer has moved has a new name. One that the user has renamed meanwhile keeps his, which
// is in the database, too.
static void takeNewNames(Database &db, const QVector<TreeRow> &stored, const QVector<QTreeWidgetItem *> &shown) {
    QHash<int, QString> names;
    for (const TreeRow &row : stored)
        if (row.type == Entry::TimeItem && !names.contains(row.id)) names[row.id] = row.name;
    for (QTreeWidgetItem *item : shown) {
        const QString name = names.take(itemId(item));
        if (name.isEmpty() || name == item->text(0)) continue;
        const QString subject =
            db.value("select timSubject from TIMObj where timID=:id", {{"id", itemId(item)}}).toString();
        if (name.startsWith(subject) && !item->text(0).startsWith(subject)) item->setText(0, name);
    }
}

void KVTree::takeInMails(KavettaM &w) {
    TreeSaver::of(w).finish();
    LongWork(w).run([&] {
        Database db(w.DBName);
        if (!isStored(db, w.StoredTree)) w.StoredTree = readTree(db);
    });
    ObjectTree &tree = *w.KVGui.tvKavetta;
    Database db(w.DBName);
    QHash<int, int> shown;  // how often: the answers to an invitation have its identifier
    const QVector<QTreeWidgetItem *> before = tree.items();
    for (const QTreeWidgetItem *item : before) ++shown[itemId(item)];
    const QSet<int> removed = std::exchange(w.RemovedDuringMailRun, {});
    QSet<int> known;  // to the mail program, or made meanwhile
    for (const Object &added : std::exchange(w.AddToTreeDelayed, {})) known << added.id;
    QVector<TreeRow> received;
    QVector<int> parents, above;
    for (const TreeRow &row : qAsConst(w.StoredTree)) {
        known << row.id;
        above.resize(row.level);
        if (shown[row.id]-- <= 0 && !removed.contains(row.id)) {
            parents << (above.isEmpty() ? int(Root::New) : above.last());
            received << row;
            received.last().level = 0;  // each is hung into the tree by itself
        }
        above << row.id;
    }
    const auto items = (ItemsFor([&](const TreeRow &row) { return newItem(*tree.index, row); }) << received).take();
    for (int i = 0; i < items.size(); ++i) {
        QTreeWidgetItem *parent = tree.find(parents[i]);
        if (!parent) parent = tree.find(itemType(items[i]) == Entry::Email ? Root::Contacts : Root::New);
        (parent ? parent : tree.invisibleRootItem())->addChild(items[i]);
    }
    takeNewNames(db, w.StoredTree, before);

    QSet<int> settled;  // told of mails that could not be received and now were, or days that a meeting has left
    for (const QTreeWidgetItem *item : before) {
        const bool canGo = itemType(item) == Entry::Email || itemType(item) == Entry::TimeItem;
        if (canGo && !known.contains(itemId(item)) &&
            db.row("select 1 from MailObj where moID=:id union select 1 from TIMObj where timID=:id",
                   {{"id", itemId(item)}})
                .isEmpty())
            settled << itemId(item);
    }
    RemoveTreeItems(w, settled);
}
