#include "tree/copy.h"

#include "core/kinds.h"
#include "core/references.h"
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
    QHash<int, int> newIDs;
    QVector<Copy> copies;
    db.transaction([&] {
        for (const QString &id : ScanForCIDs(html)) {
            if (!html.contains("src=\"cid:" + id + '"')) continue;  // a link
            const Row file = db.row("select binType, binDisplayName, binBelongsToID from binObj where binID=:id",
                                    {{"id", id.toInt()}});
            if (file.isEmpty() || !isImage(file["binType"].toInt()) || file["binBelongsToID"].toInt() == page) continue;
            copies += copyObject(db, id.toInt(), file["binType"].toInt(), file["binDisplayName"].toString(), page);
            newIDs[id.toInt()] = copies.last().id;
        }
    });
    showCopies(w, copies);
    return rewriteReferences(html, newIDs);
}
