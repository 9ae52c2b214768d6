#include "mainwindow/layout/package_tree.h"

#include <QDropEvent>
#include <QTreeWidgetItemIterator>

#include "core/kinds.h"
#include "mainwindow/layout/objecttree.h"
#include "mainwindow/pages.h"

static const int ReceivedRole = 35;  // set for what came with the package

void PackageTree::show(const QVector<TreeRow> &received) {
    clear();
    KVTree::ItemsFor items([](const TreeRow &row) {
        auto *item = new QTreeWidgetItem({row.name});
        item->setData(0, IdRole, row.id);
        item->setData(0, TypeRole, row.type);
        item->setData(0, ReceivedRole, true);
        return item;
    });
    addTopLevelItems((items << received).take());
    expandAll();
}

QVector<PackageItem> PackageTree::contents() const {
    QVector<PackageItem> items;
    auto item = QTreeWidgetItemIterator(const_cast<PackageTree *>(this));
    for (const TreeRow &row : KVTree::TravelDownRootTree(*this)) {
        items << PackageItem{row, (*item)->data(0, ReceivedRole).toBool()};
        ++item;
    }
    return items;
}

static void copyBranch(const QTreeWidgetItem *item, QTreeWidgetItem *parent, int index, QSet<int> &packed) {
    if (packed.contains(itemId(item))) return;
    packed << itemId(item);
    auto *copy = new QTreeWidgetItem({item->text(0)});
    for (int role : {int(IdRole), int(TypeRole)}) copy->setData(0, role, item->data(0, role));
    copy->setIcon(0, item->icon(0));
    parent->insertChild(index, copy);
    for (int i = 0; i < item->childCount(); ++i) {
        // Whoever passes on an address doesn't mean all mails of that person.
        const QTreeWidgetItem *child = item->child(i);
        const bool isMail = itemType(item) == Entry::Contact && itemType(child) == Entry::Email;
        if (!isMail || child->isSelected()) copyBranch(child, copy, copy->childCount(), packed);
    }
}

void PackageTree::add(const ObjectTree &objects, QTreeWidgetItem *parent, int index) {
    if (!parent) parent = invisibleRootItem();
    QSet<int> packed = {openObject(parentWidget())};  // a package can't hold itself
    for (const PackageItem &item : contents())
        if (!item.isReceived) packed << item.row.id;
    const auto depth = [](const QTreeWidgetItem *item) {
        int depth = 0;
        while ((item = item->parent())) ++depth;
        return depth;
    };
    QList<QTreeWidgetItem *> selected = objects.selectedItems();  // those above others first, which come with them
    std::stable_sort(selected.begin(), selected.end(), [&](auto *a, auto *b) { return depth(a) < depth(b); });
    for (const QTreeWidgetItem *item : qAsConst(selected)) {
        if (!(item->flags() & Qt::ItemIsDragEnabled)) continue;
        const int before = parent->childCount();
        copyBranch(item, parent, index, packed);
        index += parent->childCount() - before;
    }
    expandAll();  // nothing goes along unseen
}

void PackageTree::dragEnterEvent(QDragEnterEvent *event) {
    if (event->source() == this || qobject_cast<ObjectTree *>(event->source()))
        QTreeWidget::dragEnterEvent(event);
    else
        event->ignore();  // rows of other lists stand for nothing here
}

void PackageTree::dropEvent(QDropEvent *event) {
    const auto *objects = qobject_cast<ObjectTree *>(event->source());
    if (!objects) {
        event->setDropAction(Qt::MoveAction);  // a copy would be the same object twice
        return QTreeWidget::dropEvent(event);
    }
    QTreeWidgetItem *at = itemAt(event->pos());
    if (!at)
        add(*objects, nullptr, topLevelItemCount());
    else if (dropIndicatorPosition() == OnItem)
        add(*objects, at, at->childCount());
    else
        add(*objects, at->parent(), indexFromItem(at).row() + (dropIndicatorPosition() == BelowItem));
    event->setDropAction(Qt::CopyAction);
    event->accept();
    stopAutoScroll();
    setState(NoState);
    viewport()->update();
}
