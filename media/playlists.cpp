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

static Object add(KavettaM &w, const QString &name, const QByteArray &entries) {
    Database db(w.DBName);
    const Object playlist = SaveBinData(db, Root::New, name, name, Entry::Playlist, "playlist", entries);
    showMade(w, playlist, "_multimedia.png");
    return playlist;
}

static Fill read(KavettaM &w, int DBID) {
    if (DBID == 0) return [&w] { w.KVGui.txtPlaylistName->clear(); };
    const BinData playlist = GetBinData(w, DBID);
    if (playlist.binID < 0) throw Failure("This playlist is no longer in the database.");
    if (playlist.unreadable) return {};
    return [&w, playlist] {
        w.KVGui.txtPlaylistName->setText(playlist.binDisplayName);
        for (const PlaylistEntry &entry : readPlaylist(QString::fromUtf8(playlist.binData))) addEntry(w.KVGui, entry);
    };
}

static int save(KavettaM &w, int DBID) {
    QByteArray entries = listedText(w.KVGui);
    if (DBID == 0) {
        const auto name = prompt(w, GetMsgText(3089).toHtmlEscaped());
        return name ? add(w, *name, entries).id : 0;
    }
    Database db(w.DBName);
    const QByteArray before = db.value("select binData from binObj where binID=:id", {{"id", DBID}}).toByteArray();
    if (Encrypt::isEncrypted(before)) entries = Encrypt::EncryptData(entries, Encrypt::passwordOf(w, before));
    db.update("binObj", {"binID", DBID}, {{"binData", entries}});
    tellSaved(w, w.KVGui.txtPlaylistName->text());
    return DBID;
}

static const Opens playlists({Entry::Playlist}, Playlist::LoadPlaylist);
static const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabPlaylist,
            .title = gui.txtPlaylistName,
            .read = read,
            .save = save,
            .besides = {gui.txtPlaylistName},
            .lists = {gui.lstPlaylist},
            .open = {gui.lstPlaylist},
            .type = Entry::Playlist};
});

void Playlist::CreateNewPlaylist(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    QWidget *const page = w.KVGui.stabPlaylist;
    if (openObject(page) < 0 && w.KVGui.lstPlaylist->count() > 0) return void(::save(w, page));  // what was gathered
    const auto ask = [&] { return prompt(w, GetMsgText(3089).toHtmlEscaped()); };
    const auto make = [&](const QString &name) { return add(w, name, "xxx"); };
    // The preview would cover what is dragged out of the tree.
    if (turnToNew(w, page, ask, make) && w.PreviewMode) w.TogglePreviewMode();
}

void Playlist::LoadPlaylist(KavettaM &w, int DBID) { turnTo(w, w.KVGui.stabPlaylist, DBID); }

void Playlist::SavePlaylist(KavettaM &w) {
    if (!::save(w, w.KVGui.stabPlaylist)) return;
    KVTree::WhereAmI(w);
    turnTo(w, w.KVGui.stabPlaylist, 0);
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

    Play play = Play::Missing;
    QString address;
    if (kind == "Audio") {
        play = Track::PlayTrack(*this, DBID);
    } else if (kind == "Video") {
        play = Movie::PlayMovie(*this, DBID);
    } else if (const BinData bookmark = GetBinData(*this, DBID); bookmark.unreadable) {
        play = Play::Refused;
    } else if (bookmark.binID > 0) {
        address = QString::fromUtf8(bookmark.binData);
        play = Movie::PlayStream(*this, address);
    }
    const bool inFront = KVGui.tabMainR->currentIndex() == tabMultiMedia;
    const bool writing = inFront && focusWidget() && focusWidget()->testAttribute(Qt::WA_InputMethodEnabled);
    if (play == Play::Begins && !writing) {
        QWidget *page = kind == "Audio" ? KVGui.stabAudioTracks : KVGui.stabMovieStreams;
        const bool follows = address.isEmpty() ? follow(*this, page, DBID) : Movie::ShowStream(*this, name, address);
        const bool showsList = KVGui.stabMultiMedia->currentWidget() == KVGui.stabPlaylist;
        if (follows && inFront && !showsList) showPage(*this, page);
    }
    if (play != Play::Refused) PlayListTimer.start();
}
