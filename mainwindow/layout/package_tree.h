#pragma once

#include <QTreeWidget>

#include "core/package_file.h"

class ObjectTree;

// The contents of a package that is being put together. What is dragged here from the tree of all objects is copied
// with all that hangs below it; that tree keeps it.
class PackageTree : public QTreeWidget {
    Q_OBJECT

public:
    using QTreeWidget::QTreeWidget;

    void show(const QVector<TreeRow> &received);
    QVector<PackageItem> contents() const;
    // Copies what is selected in the other tree below an item, or to the top. No object goes in twice.
    void add(const ObjectTree &objects, QTreeWidgetItem *parent = nullptr, int index = 0);

protected:
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dropEvent(QDropEvent *event) override;
};
