#include "media/playlists.h"

#include <QDropEvent>
#include <QShortcut>

#include "core/kinds.h"
#include "core/references.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "media/movies.h"
#include "media/tracks.h"
#include "tree/objects.h"
#include "tree/tree.h"

static void open(KavettaM &w, int DBID) {
    showPage(w, w.KVGui.stabPlaylist);
    Playlist::LoadPlaylist(w, DBID);
}
static const Opens playlists({Entry::Playlist}, open);

static void addEntry(const Ui_Kavetta &gui, const PlaylistEntry &entry) {
    auto *row = new QListWidgetItem(entry.name, gui.lstPlaylist);
    row->setData(IdRole, entry.DBID);
    row->setData(TypeRole, entry.kind);
}

static QByteArray listedText(const Ui_Kavetta &gui) {
    QVector<PlaylistEntry> entries;
    for (int i = 0; i < gui.lstPlaylist->count(); ++i) {
        const QListWidgetItem *row = gui.lstPlaylist->item(i);
        entries << PlaylistEntry{row->text(), row->data(TypeRole).toString(), row->data(IdRole).toInt()};
    }
    return playlistText(entries).toUtf8();
}

void Playlist::CreateNewPlaylist(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    const auto name = prompt(w, GetMsgText(3089).toHtmlEscaped());
    if (!name) return;
    if (openObject(gui.stabPlaylist) > 0) {
        if (!mayLeave(w, gui.stabPlaylist)) return;
        gui.lstPlaylist->clear();
    }
    if (w.PreviewMode) w.TogglePreviewMode();  // it would cover what is dragged out of the tree
    Database db(w.DBName);
    const QByteArray entries = gui.lstPlaylist->count() > 0 ? listedText(gui) : "xxx";
    const Object playlist = SaveBinData(db, Root::New, *name, *name, Entry::Playlist, "playlist", entries);
    showMade(w, playlist, "_multimedia.png");
    showPage(w, gui.stabPlaylist);
    gui.txtPlaylistName->setText(*name);
    setOpenObject(gui.stabPlaylist, playlist.id);
}

void Playlist::LoadPlaylist(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!mayLeave(w, gui.stabPlaylist)) return;
    const BinData playlist = GetBinData(w, DBID);
    if (playlist.unreadable) return;
    gui.lstPlaylist->clear();
    for (const PlaylistEntry &entry : readPlaylist(QString::fromUtf8(playlist.binData))) addEntry(gui, entry);
    gui.txtPlaylistName->setText(playlist.binDisplayName);
    setOpenObject(gui.stabPlaylist, playlist.binID);
}

static void store(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const int DBID = openObject(gui.stabPlaylist);
    if (DBID < 0) return Playlist::CreateNewPlaylist(w);
    Database db(w.DBName);
    const QByteArray before = db.value("select binData from binObj where binID=:DBID", {{"DBID", DBID}}).toByteArray();
    QByteArray entries = listedText(gui);
    if (Encrypt::isEncrypted(before)) entries = Encrypt::EncryptData(entries, Encrypt::passwordOf(w, before));
    db.update("binObj", {"binID", DBID}, {{"binData", entries}});
    setOpenObject(gui.stabPlaylist, DBID);
    tellSaved(w, gui.txtPlaylistName->text());
}

static const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabPlaylist, .title = gui.txtPlaylistName, .savesItself = store, .lists = {gui.lstPlaylist}};
});

void Playlist::SavePlaylist(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    store(w);
    if (openObject(gui.stabPlaylist) < 0) return;
    KVTree::WhereAmI(w);
    gui.txtPlaylistName->clear();
    gui.lstPlaylist->clear();
    setOpenObject(gui.stabPlaylist, 0);
}

void KavettaM::on_btnCreateNewPlaylist_clicked(bool) { Playlist::CreateNewPlaylist(*this); }
void KavettaM::on_btnSavePlaylist_clicked(bool) { Playlist::SavePlaylist(*this); }

// The queue

static QString kindInQueue(int type) {
    if (isTrack(type)) return "Audio";
    if (type == Entry::Movie || (type >= 700 && type <= 799)) return "Video";
    return type == Entry::MovieStream ? "Bookmark" : "";
}

// The item, or all that can be played below it: an album, a folder of films, all tracks.
static void queue(const Ui_Kavetta &gui, const QTreeWidgetItem *item) {
    const QString kind = isRoot(itemId(item)) ? QString() : kindInQueue(itemType(item));
    if (!kind.isEmpty()) return addEntry(gui, {kind + ": " + item->text(0), kind, itemId(item)});
    for (int i = 0; i < item->childCount(); ++i) queue(gui, item->child(i));
}

void KavettaM::AddTrackToQueue() {
    if (!KVGui.tvKavetta->currentItem()) return;
    const int before = KVGui.lstPlaylist->count();
    for (QTreeWidgetItemIterator item(KVGui.tvKavetta, QTreeWidgetItemIterator::Selected); *item; ++item)
        queue(KVGui, *item);
    if (KVGui.lstPlaylist->count() == before) throw Failure(GetMsgHTML(3008), Failure::Html);
}

void KavettaM::on_actionAddTrackToQueue_triggered(bool) { AddTrackToQueue(); }
void KavettaM::on_actionMediaRemoveFromQueue_triggered(bool) {
    const int row = KVGui.lstPlaylist->currentRow();
    if (row < 0) return;
    delete KVGui.lstPlaylist->takeItem(row);
    if (row <= idxPlayList) --idxPlayList;  // what follows the playing entry is still next
}

// What comes from elsewhere, such as a file, would add what is chosen in the tree.
void KavettaM::lstPlaylist_dragEnterEvent(QDragEnterEvent *event) {
    event->setAccepted(event->source() == KVGui.tvKavetta);
}
void KavettaM::lstPlaylist_dragMoveEvent(QDragMoveEvent *event) { event->accept(); }
void KavettaM::lstPlaylist_dropEvent(QDropEvent *event) {
    event->ignore();  // nothing was taken away from where it came from
    AddTrackToQueue();
}

void Playlist::playFrom(KavettaM &w, int row) {
    if (!playerIsThere(w)) return;
    stopPlaying(w);
    w.idxPlayList = row - 1;
    w.PlayListTimer.start();
    w.PlayList();
}

void Playlist::connectPage(KavettaM &w) {
    QObject::connect(w.KVGui.lstPlaylist, &QListWidget::doubleClicked, &w,
                     [&w](const QModelIndex &entry) { guard(w, [&] { playFrom(w, entry.row()); }); });
    new QShortcut(
        QKeySequence::Delete, w.KVGui.lstPlaylist, &w, [&w] { w.on_actionMediaRemoveFromQueue_triggered(); },
        Qt::WidgetShortcut);
}

void KavettaM::on_btnPlaylistPlay_clicked(bool) { on_btnTrackPlay_clicked(); }
void KavettaM::on_btnPlaylistStop_clicked(bool) { stopPlaying(*this); }
void KavettaM::on_btnPlaylistPause_clicked(bool) { setPaused(*this, true); }

// Looks every two seconds whether the next entry's turn has come. The user does other things meanwhile: he is never
// taken from his page, nor from what he writes. Only the pages of what plays follow it.
void KavettaM::PlayList() {
    if (::isPlaying(*this)) return;
    PlayListTimer.stop();  // a message may be waiting for an answer
    const QListWidgetItem *entry = KVGui.lstPlaylist->item(++idxPlayList);
    if (!entry) return;
    KVGui.lstPlaylist->setCurrentRow(idxPlayList);
    const int DBID = entry->data(IdRole).toInt();
    const QString kind = entry->data(TypeRole).toString(), name = entry->text().mid(kind.size() + 2);

    const bool inFront = KVGui.tabMainR->currentIndex() == tabMultiMedia;
    const bool writing = inFront && focusWidget() && focusWidget()->testAttribute(Qt::WA_InputMethodEnabled);
    const auto follow = [&](QWidget *page, bool (*show)(KavettaM &, int)) {
        if (writing || isChanged(*this, page)) return;
        if (inFront && KVGui.stabMultiMedia->currentWidget() != KVGui.stabPlaylist) showPage(*this, page);
        if (show) show(*this, DBID);
    };
    Play play = Play::Missing;
    if (kind == "Audio") {
        play = Track::PlayTrack(*this, DBID);
        if (play == Play::Begins) follow(KVGui.stabAudioTracks, Track::GetTrackData);
    } else if (kind == "Video") {
        play = Movie::PlayMovie(*this, DBID);
        if (play == Play::Begins) follow(KVGui.stabMovieStreams, Movie::GetMovieData);
    } else if (const BinData bookmark = GetBinData(*this, DBID); bookmark.binID > 0) {
        follow(KVGui.stabMovieStreams, nullptr);
        play = Movie::PlayStream(*this, name, QString::fromUtf8(bookmark.binData));
    }
    if (play != Play::Refused) PlayListTimer.start();
}
