/*
 * Compares the objects in the database with the tree and hangs up again what has no item. The rows
 * of all kinds are read first, then missing main folders are made, then each row without an item
 * gets one below its owner, its kind's main folder or a Lost+Found folder. The names collected on
 * the way become the message at the end.
 */
#include "tree/orphans.h"

#include <QScopeGuard>

#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "tree/tree.h"

namespace {

const struct {
    int id;
    const char *name;
    int type;
    const char *icon;
} roots[] = {
    {Root::Contacts, "Contacts & Email", 1, "_contact.png"},
    {Root::Documents, "Documents", 3, "_document.png"},
    {Root::Images, "Images", 4, "_image.png"},
    {Root::Tracks, "Tracks", 5, "_media-audio.png"},
    {Root::Bookmarks, "Bookmarks", 7, "_folder.png"},
    {Root::TimeItems, "TIM/Agenda", 9, "_tim.png"},
    {Root::Invoices, "Invoices", 10, "_folder.png"},
    {Root::Streams, "Online Radio Streams", 11, "_folder.png"},
    {Root::Movies, "Movies", 12, "_media-video.png"},
    {Root::New, "New...", 16, "_folder-new.png"},
    {Root::Binaries, "Binaries", 99, "_folder.png"},
};

// Can be run at any time, as a main folder that is there is left alone; a new one goes to the end
// of the top level. The flags replace Qt's defaults and leave out those for dragging and dropping.
void repairRoots(KavettaM &w) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    for (const auto &root : roots) {
        if (KVTree::TreeViewNodeSearchByID(w, root.id)) continue;
        auto *item = new TreeItem(*tree.index, root.id, root.type, root.name);
        item->setFlags(Qt::ItemIsSelectable | Qt::ItemIsEnabled);
        item->setIcon(0, KVTree::icon(root.icon));
        tree.addTopLevelItem(item);
    }
}

// Gives the names of what had no item, and where it hangs now.
QStringList bringBack(KavettaM &w) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    Database db(w.DBName);
    QVector<Row> rows;
    for (const Kind &kind : allKinds())  // an invoice is called by its number
        rows += db.rows(QString("select %1 as id, %2 as type, %3 as owner, %4 as name from %5")
                            .arg(kind.key, kind.type, kind.owner, kind.names.value(0, "invInvoiceID"), kind.table));
    QProgressBar &progress = *w.KVGui.pbarKavetta;
    // Runs on every way out, also when the database throws; otherwise the tree would stay frozen
    // and the bar visible.
    const auto restore = qScopeGuard([&] {
        tree.setUpdatesEnabled(true);
        progress.hide();
    });
    tree.setUpdatesEnabled(false);
    progress.setRange(0, rows.size());
    progress.show();

    // Must come before the loop, which looks up main folders as parents, and before folder(),
    // which needs Root::New.
    repairRoots(w);
    QTreeWidgetItem *lost = nullptr, *latest = nullptr;
    // Made at the first need and then reused, so a run leaves at most one such folder, and none
    // when every object finds a place.
    const auto folder = [&] {  // for what has no place of its own
        if (lost) return lost;
        lost = AddItemToTree(w, KVTree::TreeViewNodeSearchByID(w, Root::New), SetIDToUse(db),
                             "Lost+Found " + timeStamp(), -1);
        lost->setIcon(0, KVTree::icon("_folder.png"));
        return lost;
    };
    QStringList found;
    for (int i = 0; i < rows.size(); ++i) {
        if (i % 1000 == 0) progress.setValue(i);
        const int DBID = rows[i]["id"].toInt(), type = rows[i]["type"].toInt();
        const QString name = rows[i]["name"].toString();
        // Asks the tree as it is now, so items added earlier in this loop count too, and an id
        // that comes twice gets one item.
        if (KVTree::TreeViewNodeSearchByID(w, DBID)) continue;
        // What belongs to a main folder belongs to that of its kind: films name the one of the tracks.
        const int owner = rows[i]["owner"].toInt(), root = placeOf(type).root;
        // If the owner is a main folder and the kind has its own, the latter is taken. An ordinary
        // owner is looked up itself, and so is any owner when the kind has no main folder, where
        // root is 0.
        QTreeWidgetItem *parent = KVTree::TreeViewNodeSearchByID(w, root && isRoot(owner) ? root : owner);
        if (!parent) parent = root ? KVTree::TreeViewNodeSearchByID(w, root) : folder();
        QTreeWidgetItem *item = AddItemToTree(w, parent, DBID, name, type);
        if (!item) continue;
        latest = item;
        // One arg() call fills in both, so a "%2" within a name isn't replaced. Names are escaped
        // because the message is HTML.
        found << QString("“%1” in “%2”").arg(name, parent->text(0)).toHtmlEscaped();
    }
    if (latest) tree.goTo(latest);
    return found;
}

}  // namespace

// When the message appears, bringBack() has returned and its guard has run, so the tree behind it
// is drawn again.
void DB::ScanDBForOrphans(KavettaM &w) {
    const QStringList found = bringBack(w);
    messageHtml(w, found.isEmpty() ? GetMsgHTML(3205) : GetMsgHTML(3206) + firstLines(found));
}
