#include "tree/copy.h"

#include "core/belongings.h"
#include "encryption/encryption.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/pages.h"
#include "tree/tree.h"

void showCopies(KavettaM &w, const QVector<Copy> &copies) {
    for (const Copy &copy : copies) {
        QTreeWidgetItem *item = showNew(w, copy, {});
        if (const QTreeWidgetItem *original = KVTree::TreeViewNodeSearchByID(w, copy.original))
            item->setIcon(0, original->icon(0));
    }
}

int CopyObject(KavettaM &w, QTreeWidgetItem *tvTargetNode, int DBID, const QString &DisplayName, int EntryType) {
    const int target = itemId(tvTargetNode);
    if (!saveFirst(w, {DBID})) return 0;
    const auto addFiles = Encrypt::filesFor(w, target);
    QVector<Copy> copies;
    LongWork(w).run([&] {  // it may be a film
        Database db(w.DBName);
        addFiles(db, [&] { copies = copyObject(db, DBID, EntryType, DisplayName, target); });
    });
    showCopies(w, copies);
    return copies.first().id;
}

QString withOwnPictures(KavettaM &w, int page, const QString &html) {
    if (!KVTree::TreeViewNodeSearchByID(w, page)) return html;
    Database db(w.DBName);
    OwnText text;
    Encrypt::filesFor(w, page)(db, [&] { text = withOwnPictures(db, page, html); });
    showCopies(w, text.pictures);
    return text.html;
}
