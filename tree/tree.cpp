/*
 * Makes tree items, hangs them into the tree, finds them again and gives them icons. Items are
 * made by newItem, which hands them the index that they belong to. Single objects go through
 * AddItemToTree, lists through showBelow or the second showNew, and where the wished parent is not
 * in the tree, another place is taken, in the end the top level. showMade and AddFileToTree also
 * go to the new item. The rest moves the current item or closes branches.
 */
#include "tree/tree.h"

#include <QFileDialog>

#include "core/formats.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"
#include "tree/navigate.h"

// Roots take drops but cannot be dragged themselves; objects can do both.
static const Qt::ItemFlags rootFlags = Qt::ItemIsSelectable | Qt::ItemIsDropEnabled | Qt::ItemIsEnabled;
static const Qt::ItemFlags objectFlags = rootFlags | Qt::ItemIsDragEnabled;

QTreeWidgetItem *newItem(ItemIndex &index, const TreeRow &row) {
    auto *item = new TreeItem(index, row.id, row.type, row.name);
    item->setFlags(row.id <= Root::New ? rootFlags : objectFlags);
    // A row that names its own icon gets none here; the others get the one for their type and
    // name.
    if (row.icon.isEmpty()) item->setIcon(0, KVTree::icon(iconOf(itemType(item), row.name)));
    return item;
}

// Gives null for an id that is not above 0, so callers that use the item at once must pass a real
// one. Without a parent it goes below Root::New, or to the top level if that is missing.
QTreeWidgetItem *AddItemToTree(KavettaM &w, QTreeWidgetItem *tvParentNode, int DBID, const QString &DisplayName,
                               int EntryType) {
    if (DBID <= 0) return nullptr;
    // Only a null string gets the placeholder; an empty one stays empty.
    const QString name = DisplayName.isNull() ? "RenameOrRemoveMe" : DisplayName;
    ObjectTree &tree = *w.KVGui.tvKavetta;
    if (!tvParentNode) tvParentNode = KVTree::TreeViewNodeSearchByID(w, Root::New);
    if (!tvParentNode) tvParentNode = tree.invisibleRootItem();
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

void showBelow(KavettaM &w, const QVector<NewTreeRow> &rows) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    QVector<TreeRow> single;
    for (const NewTreeRow &row : rows) {
        single << row.row;
        // With all levels at 0 no row nests below another, so items[i] belongs to rows[i] in the
        // loop below.
        single.last().level = 0;
    }
    const auto items =
        (KVTree::ItemsFor([&](const TreeRow &row) { return newItem(*tree.index, row); }) << single).take();
    for (int i = 0; i < items.size(); ++i) {
        QTreeWidgetItem *parent = tree.find(rows[i].parent);
        // The parent may have left the tree since the row was written.
        if (!parent) parent = tree.find(placeWithoutParent(rows[i].row));
        (parent ? parent : tree.invisibleRootItem())->addChild(items[i]);
    }
}

// Here the levels count: rows at 0, 1, 1, 0 give two top items, the first with two children. Only
// the top ones are hung in, and bring the others along.
void showNew(KavettaM &w, const QVector<TreeRow> &rows) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    KVTree::ItemsFor items([&](const TreeRow &row) { return newItem(*tree.index, row); });
    const auto top = (items << rows).take();
    QTreeWidgetItem *parent = KVTree::TreeViewNodeSearchByID(w, Root::New);
    (parent ? parent : tree.invisibleRootItem())->addChildren(top);
    if (!top.isEmpty()) tree.goTo(top.first());
}

int AddFileToTree(KavettaM &w, int parent, const QString &name, const QByteArray &data, const QString &IconFile) {
    const Format format = GetFormatType(name);
    Database db(w.DBName);
    // Stored before it is shown, as the item needs the id that comes back from here.
    const Object file = SaveBinData(db, parent, name, tmpDir() + name, format.EntryType, format.FormatData, data);
    showMade(w, file, IconFile);
    return file.id;
}

QTreeWidgetItem *KVTree::TreeViewNodeSearchByID(KavettaM &w, int DBID) { return w.KVGui.tvKavetta->find(DBID); }

// Names need not be unique: the first exact match in the order of items() is taken, and null means
// none.
QTreeWidgetItem *KVTree::TreeViewNodeSearchByText(KavettaM &w, const QString &text) {
    for (QTreeWidgetItem *item : w.KVGui.tvKavetta->items())
        if (item->text(0) == text) return item;
    return nullptr;
}

static QString iconFolder() { return GetKavettaPath() + "images/treeview/"; }

QIcon KVTree::icon(const QString &IconFile) {
    static QHash<QString, QIcon> icons;  // one for all items, so that it is stored and drawn fast
    QIcon &icon = icons[IconFile];
    // An icon that could not be loaded stays null in the hash, so the next call tries the file
    // again.
    if (icon.isNull()) {
        const QPixmap pixmap(iconFolder() + IconFile);
        if (!pixmap.isNull()) icon = pixmap;
    }
    return icon;
}

void KVTree::ChangeIcon(KavettaM &w, const QString &IconFile) {
    // A name with "_ask_" lets the user choose an image; any other is taken as a file in the icon
    // folder.
    if (!IconFile.contains("_ask_")) {
        if (QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem()) item->setIcon(0, icon(IconFile));
        return;
    }
    QFileDialog dialog(&w, {}, iconFolder(), "Images (*.png)");
    dialog.setFileMode(QFileDialog::ExistingFile);
    if (dialog.exec() != QDialog::Accepted || dialog.selectedFiles().isEmpty()) return;
    const QPixmap pixmap(dialog.selectedFiles().first());
    // Asked for only after the dialog, whose event loop may have changed the current item. An
    // unreadable image takes the icon away.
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
    // The parent becomes current, as the item itself is now hidden in the closed branch.
    w.KVGui.tvKavetta->goTo(item->parent());
}

void KVTree::CollapseAll(KavettaM &w) { w.KVGui.tvKavetta->collapseAll(); }
