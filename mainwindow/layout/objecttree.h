#pragma once

#include <QMultiHash>
#include <QTreeWidget>
#include <functional>
#include <memory>

#include "core/objects.h"
#include "core/tree_rows.h"

class TreeItem;

// What column 0 of an item holds beside its text and icon
enum ItemRole { IdRole = 32, TypeRole = 33, SourceFolderRole = 34, NeedsAddressRole = 35 };
int itemId(const QTreeWidgetItem *item);
int itemType(const QTreeWidgetItem *item);  // -1 when it stands for no object
Object objectOf(const QTreeWidgetItem *item);

namespace KVTree {

bool isWithin(const QTreeWidgetItem *item, const QTreeWidgetItem *branch);  // or its top
QVector<Object> TraverseTreeItem(const QTreeWidgetItem *start);  // all below it, parents before their children

// The rows of a tree as they are stored, also that of a package
QVector<TreeRow> TravelDownRootTree(const QTreeWidget &tree);
TreeRow TreeItemRecordFill(const QTreeWidgetItem *item, int level);

// And back: `make` gives an item for each row, which gets its icon and its place.
class ItemsFor {
public:
    explicit ItemsFor(std::function<QTreeWidgetItem *(const TreeRow &)> make) : make(std::move(make)) {}
    ~ItemsFor() { qDeleteAll(top); }
    ItemsFor &operator<<(const TreeRow &row);
    ItemsFor &operator<<(const QVector<TreeRow> &rows);
    QList<QTreeWidgetItem *> take() { return std::exchange(top, {}); }  // those at the top, with all that hangs below

private:
    const std::function<QTreeWidgetItem *(const TreeRow &)> make;
    QHash<const char *, std::pair<QByteArray, QIcon>> icons;  // found by where their bytes lie, as most rows share them
    int patience = 5000;                                      // milliseconds for reading them
    QList<QTreeWidgetItem *> top;
    QVector<QTreeWidgetItem *> above;
};

}  // namespace KVTree

// Knows its items from their making to their deletion, whether they are shown yet or not.
struct ItemIndex {
    QMultiHash<int, TreeItem *> byId;
    QVector<TreeItem *> made;  // nullptr where an item was deleted
};

// The tree of all objects. It finds its items by identifier at once, however many there are, and a drag never takes
// one out of it: inside the tree items move, every other place only learns what was dropped.
class ObjectTree : public QTreeWidget {
    Q_OBJECT

public:
    explicit ObjectTree(QWidget *parent = nullptr);
    ~ObjectTree() override;

    // Shows others in place of all that are there.
    void replaceItems(const QList<QTreeWidgetItem *> &top, std::unique_ptr<ItemIndex> ofThem);
    int changes = 0;  // only rises

    // Asked before items move below another one. Gives those that stay where they are, each with the copy that went
    // there in its place, or with itself.
    std::function<QHash<int, int>(int target, const QVector<int> &moved)> staying;

    std::unique_ptr<ItemIndex> index = std::make_unique<ItemIndex>();
    QTreeWidgetItem *find(int DBID) const;     // the one made first; nullptr when there is none
    QVector<QTreeWidgetItem *> items() const;  // all, in the order in which they were made

    // Makes an item current that the program has made, opened, saved, found ... The user has not chosen it by that.
    void goTo(QTreeWidgetItem *item);
    bool isChosen() const;  // whether the current item is the one that the user clicked or went to with the arrow keys

    // Brings the user back, at the end of its scope, to where he was in the tree, with what he had chosen there.
    class ComesBack {
    public:
        explicit ComesBack(ObjectTree &tree);
        ~ComesBack();

    private:
        ObjectTree &tree;
        const int current, chosen;
        QVector<int> marked;
    };

    QVariant inputMethodQuery(Qt::InputMethodQuery query) const override;  // menus that a key opens ask where

protected:
    bool viewportEvent(QEvent *event) override;
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    void mousePressEvent(QMouseEvent *event) override;
    void startDrag(Qt::DropActions supportedActions) override;
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dropEvent(QDropEvent *event) override;

private:
    int chosen = -1;
};

// An item of the object tree
class TreeItem : public QTreeWidgetItem {
public:
    TreeItem(ItemIndex &index, int DBID, const QVariant &EntryType, const QString &DisplayName);
    ~TreeItem() override;
    QVariant data(int column, int role) const override;
    void setData(int column, int role, const QVariant &value) override;  // the tree follows a new identifier
    bool operator<(const QTreeWidgetItem &other) const override;         // as a person sorts: apple, Äpfel, Zebra

private:
    friend class ObjectTree;
    ItemIndex &index;
    int DBID;
    const int place;  // in the order of making
    // There can be a million items, and Qt's own lists take much longer to fill.
    QVariant EntryType;
    QString name;
    QIcon icon;
};
