#include "tree/place.h"

#include "core/belongings.h"
#include "core/formats.h"
#include "core/kinds.h"
#include "mainwindow/kavettam.h"
#include "tree/tree.h"

static bool isPage(const QTreeWidgetItem *item) {
    return kindOf(itemType(item)).table == kindOf(Entry::Document).table;
}
static bool isFile(const QTreeWidgetItem *item) { return !kindOf(itemType(item)).data.isEmpty(); }

// Whoever opens one wants to put things there: a main folder, a page that holds other things than files, which are a
// part of it, or one that was made as a folder, which while it is empty can only be told by its icon.
static bool isFolder(const QTreeWidgetItem *item) {
    if (isRoot(itemId(item)) || itemType(item) < 0) return true;
    if (!isPage(item)) return false;
    for (int i = 0; i < item->childCount(); ++i)
        if (!isFile(item->child(i))) return true;
    const auto picture = [](const QIcon &icon) {
        return icon.pixmap(22, 22).toImage().convertToFormat(QImage::Format_ARGB32_Premultiplied);
    };
    return picture(item->icon(0)) == picture(KVTree::icon("_folder.png"));
}

// The main folder of a kind; "New..." for what has none
static int homeOf(int type) {
    const int root = type == Entry::Note    ? int(Root::Documents)
                     : type == Entry::Email ? int(Root::Contacts)
                                            : placeOf(type).root;
    return root ? root : int(Root::New);
}

// Whether the user has made this for such things: "New..." is for all, another main folder for its kind, and a page for
// what it holds already.
static bool isFor(int home, const QTreeWidgetItem *folder) {
    if (!folder || itemId(folder) == Root::New) return folder;
    if (!folder->parent()) return itemId(folder) == home;
    if (itemType(folder) >= 0 && !isPage(folder)) return false;
    for (int i = 0; i < folder->childCount(); ++i)
        if (homeOf(itemType(folder->child(i))) == home) return true;
    return false;
}

// Beside an attachment would be below its mail, beside a picture inside its text, and beside a station below the file
// that it was read from.
static bool isPart(KavettaM &w, const QTreeWidgetItem *item) {
    const QTreeWidgetItem *whole = item->parent();
    if (!whole || isRoot(itemId(whole))) return false;
    if (isFile(whole) || !isFile(item)) return isFile(whole);
    if (!isPage(whole)) return true;
    Database db(w.DBName);
    return namedBy(db, {objectOf(whole)}).contains(itemId(item));
}

int markedPlace(const KavettaM &w) {
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    return item ? itemId(item) : int(Root::New);
}

int placeForNew(KavettaM &w, int home) {
    const ObjectTree &tree = *w.KVGui.tvKavetta;
    const QTreeWidgetItem *item = tree.currentItem();
    if (!item) return home;
    if (tree.isChosen()) return itemId(item);
    while (!isFolder(item) && isPart(w, item)) item = item->parent();
    if (isFolder(item) && item->parent()) return itemId(item);
    if (item->parent()) item = item->parent();
    return isFor(home, item) ? itemId(item) : home;
}

int placeForFile(KavettaM &w, const QString &name) {
    return placeForNew(w, homeOf(GetFormatType(GetFileExtension(name).remove('.')).EntryType));
}

int placeForLater(KavettaM &w, int home) {
    try {
        const int place = placeForNew(w, home);
        Database db(w.DBName);
        return isLetter(db, place) ? home : place;
    } catch (const Failure &) {  // the database is in use, and this can't wait
        return home;
    }
}
