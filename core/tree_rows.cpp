#include "core/tree_rows.h"

#include <QBuffer>
#include <QImage>
#include <QSet>
#include <QSqlQuery>

#include "core/kinds.h"

QByteArray iconData(const QString &file) {
    QImage icon(file);
    if (icon.isNull()) return QByteArray();
    if (icon.width() > 22 || icon.height() > 22)
        icon = icon.scaled(22, 22, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    QByteArray data;
    QBuffer buffer(&data);
    icon.save(&buffer, "PNG");
    return data;
}

QVector<TreeRow> readTree(Database &db) {
    QVector<TreeRow> rows;
    rows.reserve(db.value("select count(*) from TreeItems").toInt());
    QSet<QByteArray> icons;  // thousands of items share the bytes of a few
    db.each("select tiID, tiType, tiLevel, tiDisplayName, tiIconData from TreeItems", {}, [&](const QSqlQuery &row) {
        // Nobody hangs deeper than one level below the item before.
        const int deepest = rows.isEmpty() ? 0 : rows.last().level + 1;
        rows << TreeRow{row.value(0).toInt(), row.value(1), qBound(0, row.value(2).toInt(), deepest),
                        row.value(3).toString(), *icons.insert(row.value(4).toByteArray())};
    });
    return rows;
}

void writeTree(Database &db, const QVector<TreeRow> &rows) {
    QVector<const TreeRow *> above;  // the row and those that it hangs below
    db.transaction([&] {
        db.run("delete from TreeItems");
        db.insertAll("TreeItems",
                     {"tiID", "tiType", "tiBelongsToID", "tiLevel", "tiParentLevel", "tiDisplayName", "tiParentName",
                      "tiIconData"},
                     rows.size(), [&](int i) -> Row {
                         const TreeRow &row = rows[i];
                         above.resize(row.level);
                         const TreeRow *parent = above.isEmpty() ? nullptr : above.last();
                         above << &row;
                         return {row.id,
                                 row.type,
                                 parent ? parent->id : 0,
                                 row.level,
                                 qMax(0, row.level - 1),
                                 row.name,
                                 parent ? parent->name : QString("root"),
                                 row.icon.isEmpty() ? QVariant("") : row.icon};
                     });
    });
}

void addBelow(QVector<TreeRow> &rows, const QVector<NewTreeRow> &added) {
    QSet<int> known;
    for (const TreeRow &row : rows) known << row.id;
    for (const NewTreeRow &item : added) known << item.row.id;
    QHash<int, QVector<TreeRow>> children;
    for (const NewTreeRow &item : added) children[known.contains(item.parent) ? item.parent : Root::New] << item.row;

    QVector<TreeRow> all;
    all.reserve(rows.size() + added.size());
    const std::function<void(int, int)> append = [&](int parent, int level) {
        for (TreeRow &row : children.take(parent)) {
            row.level = level;
            all << row;
            append(row.id, level + 1);
        }
    };
    QVector<int> open;  // the items whose branch is not at its end yet
    const auto close = [&](int level) {
        while (open.size() > level) {
            append(open.last(), open.size());
            open.removeLast();
        }
    };
    for (const TreeRow &row : qAsConst(rows)) {
        close(row.level);
        all << row;
        open << row.id;
    }
    close(0);
    append(Root::New, 0);  // a tree without "New..."
    rows = all;
}
