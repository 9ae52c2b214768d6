#include "tree/bookmarks.h"

#include <QWebEngineView>

#include "core/kinds.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/saver.h"
#include "mainwindow/web.h"
#include "tree/objects.h"
#include "tree/place.h"
#include "tree/tree.h"

static Object create(KavettaM &w, const QString &name, int type, const QString &format, const QString &target) {
    w.Saves->waitUntilFree();  // or its name would have to be typed again
    Database db(w.DBName);
    return SaveBinData(db, placeForNew(w, Root::Bookmarks), name, name, type, format, target.toUtf8());
}

void BookmarkMngr::CreateWebBookmark(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const QWebEngineView *view = w.GetActiveWeb().second;
    const QUrl page = view->url();
    const QString address = page.toString(), title = view->title().simplified();
    const auto name = prompt(w, GetMsgHTML(3124), title.isEmpty() ? address : title);
    if (!name || address.isEmpty()) return;
    showMade(w, create(w, *name, Entry::WebAddress, "text/url,url,7,0", address), "_web.png");
    rememberOwn(w, page);
}

void BookmarkMngr::CreateTreeItemBookmark(KavettaM &w) {
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    if (!item) return;
    const int DBID = itemId(item);
    const auto name = prompt(w, GetMsgHTML(3125), item->text(0));
    if (!name) return;
    const Object bookmark = create(w, *name, Entry::Bookmark, "text/bookmark,bmark,17,0", QString::number(DBID));
    // The next command is meant for what the user works on.
    showNew(w, bookmark, "_where-am-i.png")->parent()->setExpanded(true);
}

QTreeWidgetItem *BookmarkMngr::target(KavettaM &w, int DBID) {
    QSet<int> followed;
    while (!followed.contains(DBID)) {
        followed << DBID;
        const BinData bookmark = GetBinData(w, DBID);
        // Earlier versions took files of mails for bookmarks, which their senders lead to any object.
        Database db(w.DBName);
        const bool isOfMail = valueOf(db, kindOf(Entry::Email), bookmark.binBelongsToID, "moID").isValid();
        DBID = isOfMail && bookmark.binOrgFileName.isEmpty() ? -1 : bookmark.binData.toInt();
        QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
        if (!item) return message(w, 3406), nullptr;
        if (itemType(item) != Entry::Bookmark) return item;
    }
    return nullptr;  // they lead to each other
}
