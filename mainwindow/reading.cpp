#include "mainwindow/reading.h"

#include "core/belongings.h"
#include "core/kinds.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"

using Store = void (*)(KavettaM &, const QSet<int> &);

static QVector<Store> &table() {
    static QVector<Store> stores;
    return stores;
}

HoldsNewer::HoldsNewer(Store store) { table() << store; }

// With their pictures and files
static QSet<int> wholeOf(KavettaM &w, const QSet<int> &ids) {
    QVector<Object> objects;
    for (const int id : ids)
        if (const QTreeWidgetItem *item = w.KVGui.tvKavetta->find(id)) objects << objectOf(item);
    QSet<int> whole = ids;
    Database db(w.DBName);
    for (const Object &object : belongingsOf(db, objects)) whole << object.id;
    const Kind &files = kindOf(Entry::AnyFile);
    const QString owned = QString("select %1 from %2 where %3 in ").arg(files.key, files.table, files.owner);
    for (const Row &file : db.rows(owned + idSet(db, "Owners", ids))) whole << file[0].toInt();
    return whole;
}

bool readyToRead(KavettaM &w, const QSet<int> &objects) {
    const QSet<int> whole = wholeOf(w, objects);
    for (const Store store : qAsConst(table())) store(w, whole);
    return unsavedPages(w, whole).isEmpty() || saveFirst(w, whole);
}

bool readyToRead(KavettaM &w) {
    QSet<int> all;
    for (const QTreeWidgetItem *item : w.KVGui.tvKavetta->items()) all << itemId(item);
    for (const Store store : qAsConst(table())) store(w, all);
    return saveFirst(w);
}
