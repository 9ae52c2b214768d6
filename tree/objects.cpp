/*
 * Opens, edits and describes objects of any kind without knowing the kinds itself. Opens and
 * ShowsAll objects put functions into two lists when they are constructed; open() and fillAgain()
 * later pick from these by type. Viewing runs through GetDataForViewOrPlay(), whether it starts
 * from the tree, a search result or a bookmark: it calls the opener, then looks at which page is
 * shown and notes the object for Navigate. Editing calls the opener directly and leaves the
 * history alone.
 */
#include "tree/objects.h"

#include <QWebEngineCookieStore>
#include <QWebEngineProfile>
#include <QScopeGuard>

#include "core/kinds.h"
#include "core/references.h"
#include "encryption/encryption.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/web.h"
#include "tree/bookmarks.h"
#include "tree/navigate.h"
#include "tree/tree.h"

// Without a row the defaults come back: binID is -1 and unreadable is false. When decrypting
// fails, the other fields are filled but binData is empty and unreadable is true, so a caller has
// to check that before he takes the data for an empty file.
BinData GetBinData(KavettaM &w, int DBID) {
    const Row row = Database(w.DBName).row("select * from binObj where binID=:DBID limit 1", {{"DBID", DBID}});
    if (row.isEmpty()) return {};
    const auto plain = Decrypt::DecryptData(w, row["binData"].toByteArray());
    return {row["binID"].toInt(),
            row["binType"].toInt(),
            row["binBelongsToID"].toInt(),
            row["binDisplayName"].toString(),
            row["binOrgFileName"].toString(),
            row["binFormatType"].toString(),
            row["binCrDate"].toString(),
            row["binModDate"].toString(),
            row["binSize"].toInt(),
            plain.value_or(""),
            !plain};
}

struct Opener {
    QVector<Opens::Types> types;
    Opens::Command show, edit, append;
};

// Opens objects are constructed before main() in several source files, in an order that C++ leaves
// open. A static inside a function exists from its first call on, so the list is there for
// whichever comes first.
static QVector<Opener> &openers() {
    static QVector<Opener> all;
    return all;
}

// What is missing falls back: append to edit, edit to show. With only a show command all three are
// the same; with Opens::nothing as edit, appending does nothing either.
Opens::Opens(const QVector<Types> &types, Command show, Command edit, Command append) {
    openers() << Opener{types, show, edit ? edit : show, append ? append : edit ? edit : show};
}

// A multi-hash, as several lists may show the same type. It is a static inside a function for the
// same reason as openers().
static QMultiHash<int, void (*)(KavettaM &)> &fillers() {
    static QMultiHash<int, void (*)(KavettaM &)> all;
    return all;
}

ShowsAll::ShowsAll(int type, void (*fill)(KavettaM &)) { fillers().insert(type, fill); }

void fillAgain(KavettaM &w, const QSet<int> &types) {
    // A function registered for two of the given types runs twice here, so it has to build its
    // list afresh instead of adding to it.
    for (int type : types)
        for (const auto fill : fillers().values(type)) fill(w);
    showAnew(w);
}

namespace {

bool between(int type, int first, int last) { return type >= first && type <= last; }

// The member pointer says which of the three commands to run. The first range that holds the type
// wins, in the order of registration; for a type in no range nothing happens.
void open(KavettaM &w, int type, int DBID, Opens::Command Opener::*how) {
    for (const Opener &opener : openers())
        for (const auto &[first, last] : opener.types)
            if (between(type, first, last)) return (opener.*how)(w, DBID);
}

void showWebBookmark(KavettaM &w, int DBID) {
    const BinData bookmark = GetBinData(w, DBID);
    // Leaves before the cookies are deleted and before empty data would be shown as an address.
    if (bookmark.unreadable) return;
    w.GetActiveWeb().second->page()->profile()->cookieStore()->deleteAllCookies();
    showOnWebPage(w, QUrl(QString::fromUtf8(bookmark.binData)), Whose::Stored);
}

// The target is opened by its own kind through GetDataForViewOrPlay(), so a bookmark that leads to
// another bookmark is followed further.
void followBookmark(KavettaM &w, int DBID) {
    QTreeWidgetItem *item = BookmarkMngr::target(w, DBID);
    if (!item) return;
    if (itemId(item) > Root::New) return KVObject::GetDataForViewOrPlay(w, itemType(item), itemId(item));
    w.KVGui.tvKavetta->goTo(item);  // a main folder has no page of its own
    item->setExpanded(true);
}

const Opens webAddresses({Entry::WebAddress}, showWebBookmark, Opens::nothing);
const Opens bookmarks({Entry::Bookmark}, followBookmark, Opens::nothing);

}  // namespace

void KVObject::GetDataForViewOrPlay(KavettaM &w, int EntryType, int DBID) {
    w.PreviewID = -1;
    // Has to come before shownPage(): only afterwards can the page tell whether it holds this
    // object.
    open(w, EntryType, DBID, &Opener::show);
    // Files that open outside leave another object on the page, which the next "Delete" isn't meant for.
    const QWidget *page = shownPage(w);
    if (page && openObject(page) == DBID) KVTree::WhereAmI(w);
    // Once more, a list of stations would make another station.
    const bool isList = EntryType == Entry::StreamPlaylist && page && openObject(page) > 0;
    Navigate::Update(w, isList ? openObject(page) : DBID);
    // Set last, as Update() still needs the earlier value.
    w.PreviousType = EntryType;
}

void KVObject::ViewSelected(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    if (gui.tabMainL->currentWidget() == gui.tabTreeView) {
        QTreeWidgetItem *item = gui.tvKavetta->currentItem();
        if (!item || itemId(item) <= Root::New) return;
        // Both are read from the item again after goTo(), which changes the tree's state but not
        // which object is meant.
        gui.tvKavetta->goTo(item);  // it was chosen to be opened, not to hold what comes next
        return GetDataForViewOrPlay(w, itemType(item), itemId(item));
    }
    const QListWidgetItem *hit = gui.lstSearchFor->currentItem();
    if (!hit || hit->data(IdRole).toInt() < 0) return;  // a heading
    const int DBID = hit->data(IdRole).toInt();
    bool isNumber = false;
    // Without a number toInt() gives 0, which could pass for a kind. The flag turns that into -1
    // below.
    const int type = hit->data(TypeRole).toInt(&isNumber);
    // A result that has an item is shown in the tree as well. One without an item is opened all
    // the same, and the results stay in front.
    if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID)) {
        gui.tvKavetta->goTo(item);
        gui.tabMainL->setCurrentWidget(gui.tabTreeView);
    }
    GetDataForViewOrPlay(w, isNumber ? type : -1, DBID);
}

// Works on the tree's current item even while search results are shown, unlike ViewSelected().
void KVObject::EditObj(KavettaM &w, bool AppendMode) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    QTreeWidgetItem *item = gui.tvKavetta->currentItem();
    if (!item || itemId(item) <= Root::New) return;
    gui.tvKavetta->goTo(item);
    const int DBID = itemId(item);
    // Must precede open(), which changes what is in the editor; when saveFirst() returns false,
    // nothing is opened.
    if (AppendMode && !saveFirst(w, {DBID})) return;
    open(w, itemType(item), DBID, AppendMode ? &Opener::append : &Opener::edit);
    const Page page = pageOf(w, shownPage(w));
    // The next words are for it.
    if (page.editor && openObject(page.widget) == DBID && gui.tvKavetta->hasFocus()) writeIn(w, page.editor);
}

void KVObject::Properties(KavettaM &w) {
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    if (!item) return;
    const int type = itemType(item);
    struct Range {
        int first, last;
        const char *label;
    };
    // Also serves as the mark that no range below matched; then the format stored in the row is
    // shown.
    QString format = "_none_";
    for (const Range &range : std::initializer_list<Range>{{1, 1, "Native Kavetta MailContact type"},
                                                           {2, 2, "Native Kavetta MailObj type"},
                                                           {3, 3, "Native Kavetta DocObj type"},
                                                           {4, 4, "Generic binObj type"},
                                                           {5, 5, "Generic TrackObj type"},
                                                           {6, 6, "Native Kavetta DocObj type"},
                                                           {9, 9, "Native Kavetta TIMObj type"},
                                                           {10, 10, "Native Kavetta Invoices type"},
                                                           {11, 11, "Native Kavetta radio stream type"},
                                                           {12, 12, "Native Kavetta video type"},
                                                           {13, 13, "Kavetta Package type"},
                                                           {200, 399, "Common office binary type"},
                                                           {400, 420, "Native Kavetta audio type"},
                                                           {500, 699, "Native Kavetta image type"},
                                                           {700, 716, "Native Kavetta video type"}})
        if (between(type, range.first, range.last)) format = range.label;

    const Kind &kind = kindOf(type);
    Database db(w.DBName);
    QStringList sizes;  // told by the database, without reading a film
    // Builds one SQL term per column: the length of a text or blob, 4 for anything else, NULL
    // included. A row of one integer and a blob of 1000 bytes gives 1004.
    for (const Database::Column &column : db.columns(kind.table))
        sizes << QString("iif(typeof(%1) in ('text', 'blob'), length(%1), 4)").arg(column.inSQL);
    // Names of tables and columns can't be bound as values, so they are put into the text; only
    // the id is bound. A kind without a format column selects an empty string instead, which keeps
    // the result's shape.
    const Row row = db.row(
        QString("select %1 as id, %2 as owner, %3 as format, %4 as size from %5 where %1=:DBID limit 1")
            .arg(kind.key, kind.owner, kind.format.isEmpty() ? "''" : kind.format, sizes.join(" + "), kind.table),
        {{"DBID", itemId(item)}});
    // From type 200 on, and for tracks, the stored format replaces the label found above: type 410
    // shows its label only when there is no row.
    const bool isFile = format == "_none_" || type == Entry::Track || type >= 200;
    if (!row.isEmpty() && isFile) format = row["format"].toString();

    messageHtml(w,
                QString("<b>Display name:</b> %1<br><b>DBID:</b> %2<br><b>Belongs or is child of DBID:</b> %3<br>"
                        "<b>FormatType:</b> %4<br><b>DBSize in bytes:</b> %5")
                    .arg(item->text(0).toHtmlEscaped(), QString::number(row["id"].toInt()),
                         QString::number(row["owner"].toInt()), format.toHtmlEscaped(),
                         QString::number(row["size"].toLongLong())),
                "\t\t\t\t Properties \t\t\t\t");
}

void KavettaM::on_tvKavetta_itemDoubleClicked() { KVObject::ViewSelected(*this); }
void KavettaM::on_lstSearchFor_itemDoubleClicked() { KVObject::ViewSelected(*this); }

// The current object of the tree
void KavettaM::on_actionView_triggered(bool) {
    KVGui.tabMainL->show();
    KVObject::ViewSelected(*this);
}
void KavettaM::on_actionEdit_triggered(bool) { KVObject::EditObj(*this, false); }
void KavettaM::on_actionEditAppend_triggered(bool) { KVObject::EditObj(*this, true); }
void KavettaM::on_actionProperties_triggered(bool) { KVObject::Properties(*this); }
