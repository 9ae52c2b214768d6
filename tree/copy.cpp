#include "tree/copy.h"

#include "core/belongings.h"
#include "mainwindow/kavettam.h"
#include "tree/tree.h"

void showCopies(KavettaM &w, const QVector<Copy> &copies) {
    for (const Copy &copy : copies) {
        QTreeWidgetItem *item = showNew(w, copy, {});
        if (const QTreeWidgetItem *original = KVTree::TreeViewNodeSearchByID(w, copy.original))
            item->setIcon(0, original->icon(0));
    }
}

int CopyObject(KavettaM &w, QTreeWidgetItem *tvTargetNode, int DBID, const QString &DisplayName, int EntryType) {
    Database db(w.DBName);
    const QVector<Copy> copies = copyObject(db, DBID, EntryType, DisplayName, itemId(tvTargetNode));
    showCopies(w, copies);
    return copies.first().id;
}

QString withOwnPictures(KavettaM &w, int page, const QString &html) {
    if (!KVTree::TreeViewNodeSearchByID(w, page)) return html;
    Database db(w.DBName);
    const OwnText text = withOwnPictures(db, page, html);
    showCopies(w, text.pictures);
    return text.html;
}
