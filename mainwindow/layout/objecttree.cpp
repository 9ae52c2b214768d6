#include "mainwindow/layout/objecttree.h"

#include <QDrag>
#include <QDropEvent>

int itemId(const QTreeWidgetItem *item) { return item->data(0, IdRole).toInt(); }

int itemType(const QTreeWidgetItem *item) {
    bool isNumber = false;
    const int type = item->data(0, TypeRole).toInt(&isNumber);
    return isNumber ? type : -1;  // stored trees hold "_0" for the root of the pages
}

Object objectOf(const QTreeWidgetItem *item) {
    return {itemId(item), item->parent() ? itemId(item->parent()) : 0, itemType(item), item->text(0)};
}

ObjectTree::ObjectTree(QWidget *parent) : QTreeWidget(parent) {
    const auto change = [this] { isChanged = true; };
    connect(model(), &QAbstractItemModel::dataChanged, this, change);
    connect(model(), &QAbstractItemModel::rowsInserted, this, change);
    connect(model(), &QAbstractItemModel::rowsRemoved, this, change);
    connect(model(), &QAbstractItemModel::rowsMoved, this, change);
    connect(model(), &QAbstractItemModel::modelReset, this, change);
    connect(model(), &QAbstractItemModel::layoutChanged, this, change);
}

ObjectTree::~ObjectTree() {
    clear();  // while the index is still there
}

QTreeWidgetItem *ObjectTree::find(int DBID) const {
    if (DBID < 0) return nullptr;
    TreeItem *first = nullptr;
    for (auto it = byId.constFind(DBID); it != byId.cend() && it.key() == DBID; ++it)
        if (!first || it.value()->place < first->place) first = it.value();
    return first;
}

QVector<QTreeWidgetItem *> ObjectTree::items() const {
    QVector<QTreeWidgetItem *> all;
    all.reserve(byId.size());
    for (TreeItem *item : made)
        if (item) all << item;
    return all;
}

void ObjectTree::goTo(QTreeWidgetItem *item) {
    if (item != currentItem()) wentTo = item ? itemId(item) : -1;
    setCurrentItem(item, 0,
                   QItemSelectionModel::ClearAndSelect);  // alone, even while Ctrl is held down for the command
}

QTreeWidgetItem *ObjectTree::placeForNew() const {
    QTreeWidgetItem *item = currentItem();
    return item && item->parent() && itemId(item) == wentTo ? item->parent() : item;
}

void ObjectTree::mousePressEvent(QMouseEvent *event) {
    if (itemAt(event->pos())) wentTo = -1;
    QTreeWidget::mousePressEvent(event);
}

void ObjectTree::startDrag(Qt::DropActions supportedActions) {
    QModelIndexList dragged;
    for (const QModelIndex &index : selectedIndexes())
        if (index.flags() & Qt::ItemIsDragEnabled) dragged << index;
    if (dragged.isEmpty()) return;
    auto *drag = new QDrag(this);
    drag->setMimeData(model()->mimeData(dragged));
    drag->setPixmap(viewport()->grab(visualRect(dragged.contains(currentIndex()) ? currentIndex() : dragged.first())));
    // Qt's own version deletes the items when their new place calls it a move.
    drag->exec(supportedActions, defaultDropAction());
}

void ObjectTree::dragEnterEvent(QDragEnterEvent *event) {
    if (event->source() == this)
        QTreeWidget::dragEnterEvent(event);
    else
        event->ignore();  // rows of other lists would become items that stand for nothing
}

void ObjectTree::dropEvent(QDropEvent *event) {
    event->setDropAction(Qt::MoveAction);  // a copy would be a second item for the same object
    const int dragged = currentItem() ? itemId(currentItem()) : -1;
    QTreeWidget::dropEvent(event);
    if (QTreeWidgetItem *item = find(dragged)) setCurrentItem(item);  // in a closed folder it would be gone from sight
}

TreeItem::TreeItem(ObjectTree &tree, int DBID, const QVariant &EntryType, const QString &DisplayName)
    : tree(tree), place(tree.made.size()) {
    tree.made << this;
    setText(0, DisplayName);
    TreeItem::setData(0, IdRole, DBID);
    TreeItem::setData(0, TypeRole, EntryType);
}

void TreeItem::setData(int column, int role, const QVariant &value) {
    if (column == 0 && role == IdRole) {
        tree.byId.remove(DBID, this);
        DBID = value.toInt();
        tree.byId.insert(DBID, this);
    }
    QTreeWidgetItem::setData(column, role, value);
}

TreeItem::~TreeItem() {
    tree.made[place] = nullptr;
    tree.byId.remove(DBID, this);
    if (tree.byId.isEmpty()) tree.made.clear();
}
