#include "mainwindow/layout/objecttree.h"

#include <QBuffer>
#include <QDrag>
#include <QDropEvent>
#include <QElapsedTimer>
#include <QStyledItemDelegate>

#include "core/names.h"
#include "core/pictures.h"

int itemId(const QTreeWidgetItem *item) { return item->data(0, IdRole).toInt(); }

int itemType(const QTreeWidgetItem *item) {
    bool isNumber = false;
    const int type = item->data(0, TypeRole).toInt(&isNumber);
    return isNumber ? type : -1;  // stored trees hold "_0" for the root of the pages
}

Object objectOf(const QTreeWidgetItem *item) {
    return {itemId(item), item->parent() ? itemId(item->parent()) : 0, itemType(item), item->text(0)};
}

bool KVTree::isWithin(const QTreeWidgetItem *item, const QTreeWidgetItem *branch) {
    while (item && item != branch) item = item->parent();
    return item;
}

QVector<Object> KVTree::TraverseTreeItem(const QTreeWidgetItem *start) {
    QVector<Object> found;
    for (int i = 0; i < start->childCount(); ++i) {
        found << objectOf(start->child(i));
        found += TraverseTreeItem(start->child(i));
    }
    return found;
}

// Those of a stranger's tree may be of any size, and take their time.
static QIcon readIcon(const QByteArray &stored, int &patience) {
    constexpr int shown = 22, largest = 256;
    if (stored.isEmpty() || patience <= 0) return {};
    QElapsedTimer time;
    time.start();
    QImage picture = decodePicture(stored, shown);
    patience -= int(time.elapsed());
    const QSizeF size = naturalSize(picture);
    if (picture.isNull() || qMax(size.width(), size.height()) > largest) return {};
    picture.setDevicePixelRatio(1);
    return QIcon(QPixmap::fromImage(picture));
}

KVTree::ItemsFor &KVTree::ItemsFor::operator<<(const TreeRow &row) {
    auto known = icons.constFind(row.icon.constData());
    if (known == icons.cend()) known = icons.insert(row.icon.constData(), {row.icon, readIcon(row.icon, patience)});
    const QIcon &icon = known->second;
    QTreeWidgetItem *item = icon.isNull() ? make({row.id, row.type, row.level, row.name, {}}) : make(row);
    if (!icon.isNull()) item->setIcon(0, icon);
    above.resize(row.level);
    above.isEmpty() ? void(top << item) : above.last()->addChild(item);
    above << item;
    return *this;
}

KVTree::ItemsFor &KVTree::ItemsFor::operator<<(const QVector<TreeRow> &rows) {
    for (const TreeRow &row : rows) *this << row;
    return *this;
}

// As PNG, encoded once for all items that share it; an empty text for none.
static QByteArray imageOf(const QIcon &icon) {
    if (icon.isNull()) return {};
    static QHash<qint64, QByteArray> encoded;
    if (encoded.size() > 1000) encoded.clear();
    QByteArray &png = encoded[icon.cacheKey()];
    if (png.isEmpty()) {
        QImage image = icon.pixmap(22, 22).toImage();
        if (image.width() > 22 || image.height() > 22)  // of a screen with small pixels
            image = image.scaled(22, 22, Qt::KeepAspectRatio, Qt::SmoothTransformation);
        QBuffer buffer(&png);
        image.save(&buffer, "PNG");
    }
    return png;
}

TreeRow KVTree::TreeItemRecordFill(const QTreeWidgetItem *item, int level) {
    return {itemId(item), item->data(0, TypeRole), level, item->text(0), imageOf(item->icon(0))};
}

static void addBranch(const QTreeWidgetItem *item, int level, QVector<TreeRow> &rows) {
    rows << KVTree::TreeItemRecordFill(item, level);
    for (int i = 0; i < item->childCount(); ++i) addBranch(item->child(i), level + 1, rows);
}

QVector<TreeRow> KVTree::TravelDownRootTree(const QTreeWidget &tree) {
    QVector<TreeRow> rows;
    for (int i = 0; i < tree.topLevelItemCount(); ++i) addBranch(tree.topLevelItem(i), 0, rows);
    return rows;
}

class NamesAll : public QStyledItemDelegate {
    using QStyledItemDelegate::QStyledItemDelegate;
    void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        if (!option->text.isEmpty()) return;
        option->text = named({});
        option->features |= QStyleOptionViewItem::HasDisplay;
    }
};

ObjectTree::ObjectTree(QWidget *parent) : QTreeWidget(parent) {
    setItemDelegate(new NamesAll(this));
    QTreeWidgetItem *top = invisibleRootItem();
    top->setFlags(top->flags() & ~Qt::ItemIsDropEnabled);  // nothing becomes a main folder by being dropped beside one
    const auto change = [this] { ++changes; };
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

void ObjectTree::replaceItems(const QList<QTreeWidgetItem *> &top, std::unique_ptr<ItemIndex> ofThem) {
    clear();
    index = std::move(ofThem);
    addTopLevelItems(top);  // with all that hangs below them at once, which is much faster
}

QTreeWidgetItem *ObjectTree::find(int DBID) const {
    if (DBID < 0) return nullptr;
    TreeItem *first = nullptr;
    for (auto it = index->byId.constFind(DBID); it != index->byId.cend() && it.key() == DBID; ++it)
        if (!first || it.value()->place < first->place) first = it.value();
    return first;
}

QVector<QTreeWidgetItem *> ObjectTree::items() const {
    QVector<QTreeWidgetItem *> all;
    all.reserve(index->byId.size());
    for (TreeItem *item : qAsConst(index->made))
        if (item) all << item;
    return all;
}

static int idOf(const QTreeWidgetItem *item) { return item ? itemId(item) : -1; }

void ObjectTree::goTo(QTreeWidgetItem *item) {
    chosen = -1;
    setCurrentItem(item, 0,
                   QItemSelectionModel::ClearAndSelect);  // alone, even while Ctrl is held down for the command
}

bool ObjectTree::isChosen() const { return currentItem() && itemId(currentItem()) == chosen; }

ObjectTree::ComesBack::ComesBack(ObjectTree &tree)
    : tree(tree), current(idOf(tree.currentItem())), chosen(tree.chosen) {
    for (const QTreeWidgetItem *item : tree.selectedItems()) marked << itemId(item);
}

ObjectTree::ComesBack::~ComesBack() {
    if (idOf(tree.currentItem()) != current) {
        tree.goTo(tree.find(current));
        QItemSelection all;  // one by one, thousands would take a minute
        for (const int DBID : marked)
            if (const QModelIndex item = tree.indexFromItem(tree.find(DBID)); item.isValid()) all.select(item, item);
        tree.selectionModel()->select(all, QItemSelectionModel::ClearAndSelect);
    }
    tree.chosen = chosen;
}

void ObjectTree::mousePressEvent(QMouseEvent *event) {
    QTreeWidgetItem *item = itemAt(event->pos());
    QTreeWidget::mousePressEvent(event);
    // Commands are for what was pointed at, be it nothing or a grey item. Qt would leave the one before.
    if (!item || item->isDisabled()) goTo(item);
    chosen = idOf(item);
}

bool ObjectTree::viewportEvent(QEvent *event) {
    // Items have no tips, and for an empty one Qt would take the preview away.
    return event->type() == QEvent::ToolTip || QTreeWidget::viewportEvent(event);
}

QModelIndex ObjectTree::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) {
    const QModelIndex next = QTreeWidget::moveCursor(action, modifiers);
    if (const QTreeWidgetItem *item = itemFromIndex(next)) chosen = itemId(item);
    return next;
}

QVariant ObjectTree::inputMethodQuery(Qt::InputMethodQuery query) const {
    return query == Qt::ImCursorRectangle && currentItem() ? visualItemRect(currentItem())
                                                           : QTreeWidget::inputMethodQuery(query);
}

void ObjectTree::startDrag(Qt::DropActions supportedActions) {
    QModelIndexList dragged;
    for (const QModelIndex &index : selectedIndexes())
        if (index.flags() & Qt::ItemIsDragEnabled)
            dragged << index;
        else  // a main folder between two others; Qt moves all that is selected
            selectionModel()->select(index, QItemSelectionModel::Deselect);
    if (dragged.isEmpty()) return;
    chosen = -1;  // it was pressed to be taken elsewhere, not to hold what comes next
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
    const int dragged = idOf(currentItem());
    const QTreeWidgetItem *target = itemAt(event->pos());
    const int place = idOf(target && dropIndicatorPosition() != OnItem ? target->parent() : target);
    QVector<int> moved;
    for (const QTreeWidgetItem *item : selectedItems()) moved << itemId(item);
    const QHash<int, int> copies = staying ? staying(place, moved) : QHash<int, int>();
    for (const int DBID : copies.keys())
        if (QTreeWidgetItem *item = find(DBID)) item->setSelected(false);  // Qt moves all that is selected
    // What hangs below another marked item goes along with it. Beside it, a letter would have lost its files.
    for (QTreeWidgetItem *item : selectedItems())
        for (const QTreeWidgetItem *above = item->parent(); above && item->isSelected(); above = above->parent())
            if (above->isSelected()) item->setSelected(false);
    QTreeWidget::dropEvent(event);
    const int dropped = copies.value(dragged, dragged);
    if (QTreeWidgetItem *item = find(dropped)) goTo(item);  // in a closed folder it would be gone from sight
}

TreeItem::TreeItem(ItemIndex &index, int DBID, const QVariant &EntryType, const QString &DisplayName)
    : index(index), DBID(DBID), place(index.made.size()), EntryType(EntryType), name(DisplayName) {
    index.made << this;
    index.byId.insert(DBID, this);
}

bool TreeItem::operator<(const QTreeWidgetItem &other) const { return goesBefore(text(0), other.text(0)); }

static bool isName(int role) { return role == Qt::DisplayRole || role == Qt::EditRole; }

QVariant TreeItem::data(int column, int role) const {
    if (column == 0 && isName(role)) return name;
    if (column == 0 && role == IdRole) return DBID;
    if (column == 0 && role == TypeRole) return EntryType;
    if (column == 0 && role == Qt::DecorationRole) return icon.isNull() ? QVariant() : QVariant(icon);
    return QTreeWidgetItem::data(column, role);
}

void TreeItem::setData(int column, int role, const QVariant &value) {
    if (column == 0 && role == IdRole) {
        index.byId.remove(DBID, this);
        DBID = value.toInt();
        index.byId.insert(DBID, this);
    } else if (column == 0 && role == TypeRole) {
        EntryType = value;
    } else if (column == 0 && isName(role)) {
        name = value.toString();
    } else if (column == 0 && role == Qt::DecorationRole) {
        icon = value.value<QIcon>();
    } else {
        return QTreeWidgetItem::setData(column, role, value);
    }
    emitDataChanged();
}

TreeItem::~TreeItem() {
    index.made[place] = nullptr;
    index.byId.remove(DBID, this);
    if (index.byId.isEmpty()) index.made.clear();
}
