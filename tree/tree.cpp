#include "tree/tree.h"

#include <QBuffer>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QTimer>
#include <future>

#include "core/belongings.h"
#include "core/formats.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "core/pictures.h"
#include "core/schema.h"
#include "core/tree_rows.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/navigate.h"
#include "tree/removal.h"

static const Qt::ItemFlags rootFlags = Qt::ItemIsSelectable | Qt::ItemIsDropEnabled | Qt::ItemIsEnabled;
static const Qt::ItemFlags objectFlags = rootFlags | Qt::ItemIsDragEnabled;

static QTreeWidgetItem *newItem(ItemIndex &index, const TreeRow &row) {
    auto *item = new TreeItem(index, row.id, row.type, row.name);
    item->setFlags(row.id <= Root::New ? rootFlags : objectFlags);
    if (row.icon.isEmpty()) item->setIcon(0, KVTree::icon(iconOf(itemType(item), row.name)));
    return item;
}

QTreeWidgetItem *AddItemToTree(KavettaM &w, QTreeWidgetItem *tvParentNode, int DBID, const QString &DisplayName,
                               int EntryType) {
    if (DBID <= 0) return nullptr;
    const QString name = DisplayName.isNull() ? "RenameOrRemoveMe" : DisplayName;
    ObjectTree &tree = *w.KVGui.tvKavetta;
    if (!tvParentNode) tvParentNode = KVTree::TreeViewNodeSearchByID(w, Root::New);
    if (!tvParentNode) tvParentNode = tree.invisibleRootItem();
    if (w.RecvMailStatTimer.isActive()) w.AddToTreeDelayed << Object{DBID, itemId(tvParentNode), EntryType, name};
    QTreeWidgetItem *item = newItem(*tree.index, {DBID, EntryType, 0, name, {}});
    tvParentNode->addChild(item);
    return item;
}

QTreeWidgetItem *showNew(KavettaM &w, const Object &object, const QString &IconFile) {
    QTreeWidgetItem *parent = KVTree::TreeViewNodeSearchByID(w, object.parent);
    QTreeWidgetItem *item = AddItemToTree(w, parent, object.id, object.name, object.type);
    if (!IconFile.isEmpty()) item->setIcon(0, KVTree::icon(IconFile));
    return item;
}

void showMade(KavettaM &w, const Object &object, const QString &IconFile) {
    w.KVGui.tvKavetta->goTo(showNew(w, object, IconFile));
    Navigate::Update(w, object.id);
}

void showNew(KavettaM &w, const QVector<TreeRow> &rows) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    KVTree::ItemsFor items([&](const TreeRow &row) { return newItem(*tree.index, row); });
    const auto top = (items << rows).take();
    QTreeWidgetItem *parent = KVTree::TreeViewNodeSearchByID(w, Root::New);
    (parent ? parent : tree.invisibleRootItem())->addChildren(top);
    if (!top.isEmpty()) tree.goTo(top.first());
}

static bool isPage(const QTreeWidgetItem *item) {
    return kindOf(itemType(item)).table == kindOf(Entry::Document).table;
}
static bool isFile(const QTreeWidgetItem *item) { return !kindOf(itemType(item)).data.isEmpty(); }

// Whoever opens one wants to put things there: a main folder, a page that holds other things than files, which are a
// part of it, or one that was made as a folder, which while it is empty can only be told by its icon.
static bool isFolder(const QTreeWidgetItem *item) {
    if (isRoot(itemId(item)) || itemType(item) < 0) return true;
    if (!isPage(item)) return false;
    for (int i = 0; i < item->childCount(); ++i)
        if (!isFile(item->child(i))) return true;
    const auto picture = [](const QIcon &icon) {
        return icon.pixmap(22, 22).toImage().convertToFormat(QImage::Format_ARGB32_Premultiplied);
    };
    return picture(item->icon(0)) == picture(KVTree::icon("_folder.png"));
}

// The main folder of a kind; "New..." for what has none
static int homeOf(int type) {
    const int root = type == Entry::Note    ? int(Root::Documents)
                     : type == Entry::Email ? int(Root::Contacts)
                                            : placeOf(type).root;
    return root ? root : int(Root::New);
}

// Whether the user has made this for such things: "New..." is for all, another main folder for its kind, and a page for
// what it holds already.
static bool isFor(int home, const QTreeWidgetItem *folder) {
    if (!folder || itemId(folder) == Root::New) return folder;
    if (!folder->parent()) return itemId(folder) == home;
    if (itemType(folder) >= 0 && !isPage(folder)) return false;
    for (int i = 0; i < folder->childCount(); ++i)
        if (homeOf(itemType(folder->child(i))) == home) return true;
    return false;
}

// Beside an attachment would be below its mail, beside a picture inside its text, and beside a station below the file
// that it was read from.
static bool isPart(KavettaM &w, const QTreeWidgetItem *item) {
    const QTreeWidgetItem *whole = item->parent();
    if (!whole || isRoot(itemId(whole))) return false;
    if (isFile(whole) || !isFile(item)) return isFile(whole);
    if (!isPage(whole)) return true;
    Database db(w.DBName);
    return namedBy(db, {objectOf(whole)}).contains(itemId(item));
}

int placeForNew(KavettaM &w, int home) {
    const ObjectTree &tree = *w.KVGui.tvKavetta;
    const QTreeWidgetItem *item = tree.currentItem();
    if (!item) return home;
    if (tree.isChosen()) return itemId(item);
    while (!isFolder(item) && isPart(w, item)) item = item->parent();
    if (isFolder(item) && item->parent()) return itemId(item);
    if (item->parent()) item = item->parent();
    return isFor(home, item) ? itemId(item) : home;
}

int placeForFile(KavettaM &w, const QString &name) {
    return placeForNew(w, homeOf(GetFormatType(GetFileExtension(name).remove('.')).EntryType));
}

int AddFileToTree(KavettaM &w, int parent, const QString &name, const QByteArray &data, const QString &IconFile) {
    const Format format = GetFormatType(name);
    Database db(w.DBName);
    const Object file = SaveBinData(db, parent, name, tmpDir() + name, format.EntryType, format.FormatData, data);
    showMade(w, file, IconFile);
    return file.id;
}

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

void KVTree::ReloadAfterMailRun(KavettaM &w) {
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

QTreeWidgetItem *KVTree::TreeViewNodeSearchByID(KavettaM &w, int DBID) { return w.KVGui.tvKavetta->find(DBID); }

QTreeWidgetItem *KVTree::TreeViewNodeSearchByText(KavettaM &w, const QString &text) {
    for (QTreeWidgetItem *item : w.KVGui.tvKavetta->items())
        if (item->text(0) == text) return item;
    return nullptr;
}

static QString iconFolder() { return GetKavettaPath() + "images/treeview/"; }

QIcon KVTree::icon(const QString &IconFile) {
    static QHash<QString, QIcon> icons;  // one for all items, so that it is stored and drawn fast
    QIcon &icon = icons[IconFile];
    if (icon.isNull()) {
        const QPixmap pixmap(iconFolder() + IconFile);
        if (!pixmap.isNull()) icon = pixmap;
    }
    return icon;
}

void KVTree::ChangeIcon(KavettaM &w, const QString &IconFile) {
    if (!IconFile.contains("_ask_")) {
        if (QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem()) item->setIcon(0, icon(IconFile));
        return;
    }
    QFileDialog dialog(&w, {}, iconFolder(), "Images (*.png)");
    dialog.setFileMode(QFileDialog::ExistingFile);
    if (dialog.exec() != QDialog::Accepted || dialog.selectedFiles().isEmpty()) return;
    const QPixmap pixmap(dialog.selectedFiles().first());
    if (QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem())
        item->setIcon(0, pixmap.isNull() ? QIcon() : QIcon(pixmap));
}

void KVTree::WhereAmI(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const QWidget *page = shownPage(w);
    const int DBID = page ? openObject(page) : -1;
    if (DBID <= Root::New) return;
    QTreeWidgetItem *item = TreeViewNodeSearchByID(w, DBID);
    if (!item) return;
    gui.tabMainL->setCurrentWidget(gui.tabTreeView);
    gui.tvKavetta->goTo(item);
    gui.tvKavetta->scrollToItem(item);
}

void KVTree::CollapseParent(KavettaM &w) {
    QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    if (!item || !item->parent()) return;
    item->parent()->setExpanded(false);
    w.KVGui.tvKavetta->goTo(item->parent());
}

void KVTree::CollapseAll(KavettaM &w) { w.KVGui.tvKavetta->collapseAll(); }
