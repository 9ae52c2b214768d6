#include "core/tree_rows.h"

#include <QBuffer>
#include <QImage>
#include <QRandomGenerator>
#include <QSet>
#include <QSqlQuery>
#include <algorithm>
#include <limits>
#include <numeric>

#include "core/kinds.h"
#include "core/names.h"

namespace {

// The table keeps no other order than that of its places. What comes between two items later finds room there.
constexpr qint64 room = qint64(1) << 32;

// A tree is walked and deleted level by level, which takes room on the stack. Nobody makes as many folders by hand.
constexpr int deepestLevel = 1000;

QVector<const TreeRow *> parentsOf(const QVector<TreeRow> &rows) {
    QVector<const TreeRow *> parents, above;
    parents.reserve(rows.size());
    for (const TreeRow &row : rows) {
        above.resize(row.level);
        parents << (above.isEmpty() ? nullptr : above.last());
        above << &row;
    }
    return parents;
}

bool isSame(const TreeRow &one, const TreeRow &other) {
    return one.type == other.type && one.level == other.level && one.name == other.name && one.icon == other.icon;
}
bool hasSameName(const TreeRow *parent, const TreeRow *other) {
    return parent && other ? parent->id == other->id && parent->name == other->name : parent == other;
}

// For each row the number of that with the same identifier in another tree; -1 for none
QVector<int> sameItems(const QVector<TreeRow> &rows, const QVector<TreeRow> &others) {
    QHash<int, int> numbers;
    numbers.reserve(others.size());
    for (int i = others.size() - 1; i >= 0; --i) numbers[others[i].id] = i;
    QVector<int> found;
    found.reserve(rows.size());
    for (const TreeRow &row : rows) {
        const auto number = numbers.find(row.id);
        found << (number == numbers.end() ? -1 : *number);
        if (number != numbers.end()) numbers.erase(number);  // the next one with this identifier is another item
    }
    return found;
}

// Takes the places of all rows that stand before another one than in the table, but of as few as possible.
void leaveWhatMoved(QVector<TreeRow> &rows) {
    QVector<int> ends, before(rows.size(), -1);  // the last row of the longest sequences, by their length
    for (int i = 0; i < rows.size(); ++i) {
        if (!rows[i].place) continue;
        const auto end = std::lower_bound(ends.begin(), ends.end(), rows[i].place,
                                          [&](int row, qint64 place) { return rows[row].place < place; });
        if (end != ends.begin()) before[i] = *(end - 1);
        end == ends.end() ? void(ends << i) : void(*end = i);
    }
    int stays = ends.isEmpty() ? -1 : ends.last();
    for (int i = rows.size() - 1; i >= 0; --i)
        if (i == stays)
            stays = before[i];
        else
            rows[i].place = 0;
}

// For the rows that have none. False when there is no room left between two others. Each is a place that no row had
// before, by which isStored() sees the change.
bool findPlaces(QVector<TreeRow> &rows) {
    for (int next = 0; next < rows.size(); ++next) {
        if (rows[next].place) continue;
        int end = next;
        while (end < rows.size() && !rows[end].place) ++end;
        qint64 place = next ? rows[next - 1].place : 0;
        // Near the one before: most things are added behind what is there already.
        const qint64 free = end < rows.size() ? rows[end].place - place : 64 * room * (end - next);
        const qint64 step = free / (64 * (end - next));
        if (step < 1000 || place > std::numeric_limits<qint64>::max() / 2) return false;
        for (; next < end; ++next)
            rows[next].place = place += step - qint64(QRandomGenerator::global()->generate64() % quint64(step / 2));
    }
    return true;
}

}  // namespace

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
    QSet<QByteArray> icons;  // thousands of items share the bytes of a few
    int deepest = 0;         // nobody hangs deeper than one level below the item before
    db.each("select tiID, tiType, tiLevel, tiDisplayName, tiIconData, rowid from TreeItems order by rowid", {},
            [&](const QSqlQuery &row) {
                QByteArray icon = row.value(4).toByteArray();
                icon = !rows.isEmpty() && rows.last().icon == icon ? rows.last().icon : *icons.insert(icon);
                const int level = row.value(2).toInt();
                rows << TreeRow{row.value(0).toInt(),
                                row.value(1),
                                qBound(0, level, deepest),
                                cutName(row.value(3).toString()),
                                icon,
                                row.value(5).toLongLong()};
                rows.last().isMended = rows.last().level != level;
                deepest = qMin(rows.last().level + 1, deepestLevel);
            });
    return rows;
}

QVector<TreeRow> writeTree(Database &db, QVector<TreeRow> rows, const QVector<TreeRow> &stored) {
    const QVector<int> before = sameItems(rows, stored);
    for (int i = 0; i < rows.size(); ++i) {
        rows[i].place = before[i] < 0 ? 0 : stored[before[i]].place;
        rows[i].isMended = false;
    }
    leaveWhatMoved(rows);

    const auto parents = parentsOf(rows), parentsBefore = parentsOf(stored);
    QSet<qint64> stays;
    QVector<int> changed;
    for (int i = 0; i < rows.size(); ++i) {
        qint64 &place = rows[i].place;
        if (place && !stored[before[i]].isMended && isSame(rows[i], stored[before[i]]) &&
            hasSameName(parents[i], parentsBefore[before[i]])) {
            stays << place;
        } else {
            changed << i;
            place = 0;
        }
    }

    db.transaction([&] {
        if (changed.size() > rows.size() / 4 || !findPlaces(rows)) {
            stays.clear();
            changed.resize(rows.size());
            std::iota(changed.begin(), changed.end(), 0);
            for (TreeRow &row : rows) row.place = 0;
            findPlaces(rows);
        }
        if (stays.isEmpty()) db.run("delete from TreeItems where true");  // its condition lets it be stopped
        for (const TreeRow &row : stored)
            if (!stays.isEmpty() && !stays.contains(row.place))
                db.run("delete from TreeItems where rowid = :place", {{"place", row.place}});
        db.insertAll("TreeItems",
                     {"rowid", "tiID", "tiType", "tiBelongsToID", "tiLevel", "tiParentLevel", "tiDisplayName",
                      "tiParentName", "tiIconData"},
                     changed.size(), [&](int i) -> Row {
                         const TreeRow &row = rows[changed[i]], *parent = parents[changed[i]];
                         return {row.place,
                                 row.id,
                                 row.type,
                                 parent ? parent->id : 0,
                                 row.level,
                                 qMax(0, row.level - 1),
                                 row.name,
                                 parent ? parent->name : QString("root"),
                                 row.icon.isEmpty() ? QVariant("") : row.icon};
                     });
    });
    return rows;
}

bool isStored(Database &db, const QVector<TreeRow> &rows) {
    constexpr qint64 prime = 1000000007;  // which keeps the sum small
    qint64 sum = 0;
    for (const TreeRow &row : rows) sum += row.place % prime;
    const Row table = db.row("select count(*) as count, sum(rowid % :prime) as sum from TreeItems", {{"prime", prime}});
    return table["count"].toInt() == rows.size() && table["sum"].toLongLong() == sum;
}

int placeWithoutParent(const TreeRow &row) { return row.type == Entry::Email ? Root::Contacts : Root::New; }

void addBelow(QVector<TreeRow> &rows, const QVector<NewTreeRow> &added) {
    QSet<int> known;
    for (const TreeRow &row : rows) known << row.id;
    for (const NewTreeRow &item : added) known << item.row.id;
    QHash<int, QVector<TreeRow>> children;
    for (const NewTreeRow &item : added)
        children[known.contains(item.parent) ? item.parent : placeWithoutParent(item.row)] << item.row;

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
    for (const int root : {Root::Contacts, Root::New}) append(root, 0);  // a tree that lacks them
    rows = all;
}
