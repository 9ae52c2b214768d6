#include "tree/orphans.h"

#include <QScopeGuard>
#include <QTextStream>

#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "mainwindow/kavettam.h"
#include "tree/tree.h"

namespace {

// Identifier, entry type, owner and name of every object. Owners come before what they own.
const char *const objects[] = {
    "select mcID, mcType, mcBelongsToID, mcNickName from MailContacts",
    "select docID, docType, docBelongsToID, docDisplayName from DocObj",
    "select moID, moType, moBelongsToID, moDisplayName from MailObj",
    "select toID, toType, toBelongsToID, toDisplayName from TrackObj",
    "select voID, voType, voBelongsToID, voDisplayName from VideoObj",
    "select orsID, orsType, orsBelongsToID, orsDisplayName from OnlineRadioStreams",
    "select invID, invType, invBelongsToID, invInvoiceID from Invoices",
    "select timID, timType, timBelongsToID, timProjectName from timObj",
    "select binID, binType, binBelongsToID, binDisplayName from binObj",
};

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

constexpr int lostAndFound = -1;
const char *const byName = "";

// The icon of a type, and where its objects go without their owner
const struct {
    int first, last;
    const char *icon;
    int parent;
} types[] = {
    {Entry::DatabaseFile, Entry::DatabaseFile, "_Kavetta.png", Root::Binaries},
    {Entry::Contact, Entry::Contact, "_folder.png", Root::Contacts},
    {Entry::Email, Entry::Email, "_mail-received.png", lostAndFound},
    {Entry::Document, Entry::Document, "_document.png", Root::Documents},
    {Entry::Image, Entry::Image, "_image.png", Root::Images},
    {Entry::Track, Entry::Track, "_multimedia.png", Root::Tracks},
    {Entry::Note, Entry::Note, "_note.png", lostAndFound},
    {Entry::WebAddress, Entry::WebAddress, "_web.png", Root::Bookmarks},
    {Entry::Dictionary, Entry::Dictionary, "_system-help.png", lostAndFound},
    {Entry::TimeItem, Entry::TimeItem, "_tim.png", Root::TimeItems},
    {Entry::Invoice, Entry::Invoice, "_invoice.png", Root::Invoices},
    {Entry::RadioStream, Entry::RadioStream, "_multimedia.png", Root::Streams},
    {Entry::Movie, Entry::Movie, "_multimedia.png", Root::Movies},
    {Entry::Package, Entry::Package, "_Kavetta.png", lostAndFound},
    {Entry::MovieStream, Entry::MovieStream, "_web.png", Root::Bookmarks},
    {Entry::Playlist, Entry::Playlist, "_multimedia.png", lostAndFound},
    {Entry::Bookmark, Entry::Bookmark, "_where-am-i.png", Root::Bookmarks},
    {200, 399, byName, Root::Binaries},
    {400, 420, "_multimedia.png", Root::Tracks},
    {Entry::StreamPlaylist, Entry::StreamPlaylist, "_multimedia.png", lostAndFound},
    {500, 508, "_image.png", Root::Images},
    {700, 716, "_multimedia.png", Root::Movies},
};

struct Place {
    QString icon;
    int parent;
};

Place placeOf(int type, const QString &name) {
    Place place = {byName, lostAndFound};
    for (const auto &rule : types)
        if (type >= rule.first && type <= rule.last) place = {rule.icon, rule.parent};
    if (type == Entry::Email && name.contains("SENT:")) place.icon = "_mail-sent.png";
    if (place.icon == byName) place.icon = KVTree::iconOfFile(name);
    return place;
}

void repairRoots(KavettaM &w) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    for (const auto &root : roots) {
        if (KVTree::TreeViewNodeSearchByID(w, root.id)) continue;
        auto *item = new TreeItem(tree, root.id, root.type, root.name);
        item->setFlags(Qt::ItemIsSelectable | Qt::ItemIsEnabled);
        item->setIcon(0, KVTree::icon(root.icon));
        tree.addTopLevelItem(item);
    }
}

}  // namespace

void DB::ScanDBForOrphans(KavettaM &w) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    QVector<Row> rows;
    int lostID;
    {
        Database db(w.DBName);
        for (const char *sql : objects) rows += db.rows(sql);
        lostID = int(SetIDToUse(db));
    }
    QProgressBar &progress = *w.KVGui.pbarKavetta;
    const auto restore = qScopeGuard([&] {
        tree.setUpdatesEnabled(true);
        progress.hide();
    });
    tree.setUpdatesEnabled(false);
    progress.setRange(0, rows.size());
    progress.show();

    repairRoots(w);
    QTreeWidgetItem *lost =
        AddItemToTree(w, KVTree::TreeViewNodeSearchByID(w, Root::New), lostID, "Lost+Found " + timeStamp(), -1);
    lost->setIcon(0, KVTree::icon("_folder.png"));
    QTreeWidgetItem *latest = lost;
    QTextStream out(stdout);
    for (int i = 0; i < rows.size(); ++i) {
        if (i % 1000 == 0) progress.setValue(i);
        const int DBID = rows[i][0].toInt(), type = rows[i][1].toInt();
        const QString name = rows[i][3].toString();
        if (KVTree::TreeViewNodeSearchByID(w, DBID)) continue;
        const Place place = placeOf(type, name);
        QTreeWidgetItem *parent = KVTree::TreeViewNodeSearchByID(w, rows[i][2].toInt());
        out << (parent ? "Found parent, adding item: " : "Lost parent, adding item: ") << name << '\n';
        if (!parent) parent = place.parent == lostAndFound ? lost : KVTree::TreeViewNodeSearchByID(w, place.parent);
        QTreeWidgetItem *item = AddItemToTree(w, parent, DBID, name, type);
        if (!item) continue;
        if (!place.icon.isEmpty()) item->setIcon(0, KVTree::icon(place.icon));
        latest = item;
    }
    tree.setCurrentItem(latest);
}
