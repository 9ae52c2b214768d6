#pragma once

#include "core/database.h"

// The tree as it is stored: each item followed by all that hangs below it. What hangs where follows from the levels.
struct TreeRow {
    int id;
    QVariant type;  // a number, but "_0" for the root of the pages
    int level;      // 0 at the top
    QString name;
    QByteArray icon;   // a PNG of 22 x 22 pixels at most
    qint64 place = 0;  // in the table; 0 for one that isn't there yet
    bool isMended = false;  // the table has it on a level where nothing can hang
};
Q_DECLARE_TYPEINFO(TreeRow, Q_MOVABLE_TYPE);

QByteArray iconData(const QString &file);  // the icon as it is stored; nothing when there is no such file

QVector<TreeRow> readTree(Database &db);
// In the place of the old one, which stays when it fails. Writes only what differs from `stored`, the rows as they
// stand there: the caller has read or compared them in the same transaction. Gives them as they are stored now.
QVector<TreeRow> writeTree(Database &db, QVector<TreeRow> rows, const QVector<TreeRow> &stored = {});
bool isStored(Database &db, const QVector<TreeRow> &rows);  // still, or has another program written the tree meanwhile?

int placeWithoutParent(const TreeRow &row);  // below which an item hangs when its parent is gone

// Hangs new items below others, after what hangs there already. One new item may be the parent of another one.
struct NewTreeRow {
    int parent;
    TreeRow row;  // its level doesn't matter
};
void addBelow(QVector<TreeRow> &rows, const QVector<NewTreeRow> &added);
