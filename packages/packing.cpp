// What goes into a package, and how it is closed
#include <QFile>
#include <QFileInfo>
#include <QScopeGuard>
#include <functional>

#include "core/belongings.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/paths.h"
#include "encryption/encryption.h"
#include "encryption/gnupg.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "packages/packager.h"
#include "tree/tree.h"

QVector<Object> PackageMngr::ownObjects(const QVector<PackageItem> &items) {
    QVector<Object> own;
    for (const PackageItem &item : items)
        if (!item.isReceived) own << Object{item.row.id, 0, item.row.type.toInt(), item.row.name};
    return own;
}

// What they can't do without, wherever it hangs
static QVector<Object> neededBy(Database &db, const QVector<Object> &objects) {
    return belongingsOf(db, objects) + playedBy(db, objects);
}

QVector<PackageItem> PackageMngr::complete(KavettaM &w, Database &db, const QVector<PackageItem> &items,
                                           const QVariantList &unwanted) {
    const QVector<Object> own = ownObjects(items);
    QHash<int, Object> missing;
    const QVector<Object> played = playedBy(db, own);
    for (const Object &object : played + belongingsOf(db, own + played)) missing[object.id] = object;
    for (const Object &object : own) missing.remove(object.id);
    for (const QVariant &id : unwanted) missing.remove(id.toInt());
    QVector<PackageItem> all;
    const std::function<void(const PackageItem &)> add = [&](const PackageItem &item) {
        all << item;
        if (missing.isEmpty() || item.isReceived) return;
        for (const Object &object : neededBy(db, ownObjects({item}))) {
            if (!missing.remove(object.id)) continue;
            const int level = item.row.level + 1;
            const QTreeWidgetItem *known = w.KVGui.tvKavetta->find(object.id);  // by its name and icon there
            add({known ? KVTree::TreeItemRecordFill(known, level)
                       : TreeRow{object.id, object.type, level, object.name, {}},
                 false});
        }
    };
    for (const PackageItem &item : items) add(item);
    return all;
}

QStringList PackageMngr::leftOut(KavettaM &w, Database &db, const QVector<PackageItem> &items) {
    const QVector<Object> own = ownObjects(items);
    QSet<int> packed;
    for (const Object &object : own) packed << object.id;
    QStringList names;
    QSet<int> named = namedBy(db, own);
    for (const Object &played : playedBy(db, own)) named << played.id;
    for (const int id : named - packed)
        if (const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, id)) names << item->text(0).toHtmlEscaped();
    std::sort(names.begin(), names.end(), goesBefore);
    return names;
}

QStringList PackageMngr::closedPlaylists(Database &db, const QVector<PackageItem> &items) {
    QStringList names;
    for (const Object &list : ownObjects(items))
        if (list.type == Entry::Playlist &&
            Encrypt::isEncrypted(valueOf(db, kindOf(list.type), list.id, "substr(binData, 1, 11)").toByteArray()))
            names << list.name;
    return names;
}

void PackageMngr::writePlain(KavettaM &w, const QString &plain, const QVector<PackageItem> &items, qint64 size) {
    LongWork(w).run([&] { writePackage(plain, items, w.DBName, w.PackageDB); },
                    [&] { return qMin(1.0, double(QFileInfo(plain).size()) / double(size + 1)); });
}

bool PackageMngr::store(KavettaM &w, const QVector<PackageItem> &items, const Object &package,
                        const QString &password) {
    QSet<int> own;
    for (const Object &object : ownObjects(items)) own << object.id;
    if (!saveFirst(w, own)) return false;
    const qint64 size = sizeOf(items, w.DBName, w.PackageDB);
    if (size > GnuPG::largestValue) throw Failure(GetMsgHTML(3553), Failure::Html);
    const QString plain = CreateTempFile("_tmpKV_DBData_", "._kvpackage"), closed = plain + ".asc";
    const auto remove = qScopeGuard([&] {
        for (const QString &file : {plain, closed}) QFile::remove(file);
    });
    writePlain(w, plain, items, size);
    if (!Encrypt::EncryptForOthers(w, plain, password)) return false;

    const auto closeAndStore = [&] {
        fillFile(closed, Encrypt::mark);
        GnuPG::encryptFile(plain, closed, password, {packageRemark});
        QFile file(closed);
        uchar *bytes = file.open(QFile::ReadOnly) ? file.map(0, file.size()) : nullptr;  // it would fill the memory
        if (!bytes) throw Failure("The package could not be read: " + file.errorString() + '.');
        Database db(w.DBName);
        const bool isThere =
            db.update("binObj", {"binID", package.id},
                      {{"binDisplayName", package.name},
                       {"binOrgFileName", package.name},
                       {"binModDate", timeStamp()},
                       {"binSize", QFileInfo(plain).size()},
                       {"binData", QByteArray::fromRawData(reinterpret_cast<char *>(bytes), int(file.size()))}});
        if (!isThere) throw Failure("This package is no longer in the database, so it was not saved.");
    };
    const auto sizeOfFile = [](const QString &file) { return double(QFileInfo(file).size()); };
    const double atFirst = sizeOfFile(w.DBName), atLast = 2 * 1.36 * sizeOfFile(plain);  // it is written twice
    LongWork(w).run(closeAndStore, [&] {
        return qMin(1.0, (sizeOfFile(closed) + qMax(0.0, sizeOfFile(w.DBName) - atFirst)) / atLast);
    });
    return true;
}
