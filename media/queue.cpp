// The list of what plays one after another: filling it, and playing on
#include <QDropEvent>
#include <QShortcut>

#include "core/kinds.h"
#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "media/movies.h"
#include "media/playlists.h"
#include "media/tracks.h"
#include "tree/objects.h"

static QString kindInQueue(int type) {
    if (isTrack(type)) return "Audio";
    if (type == Entry::Movie || (type >= 700 && type <= 799)) return "Video";
    return type == Entry::MovieStream ? "Bookmark" : "";
}

// The item, or all that can be played below it: an album, a folder of films, all tracks.
static void queue(const Ui_Kavetta &gui, const QTreeWidgetItem *item) {
    const QString kind = isRoot(itemId(item)) ? QString() : kindInQueue(itemType(item));
    if (!kind.isEmpty()) return Playlist::AddEntry(gui, {kind + ": " + item->text(0), kind, itemId(item)});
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

// Looks every two seconds whether the next entry's turn has come. The user does other things meanwhile: only pages that
// he doesn't see follow what plays.
void KavettaM::PlayList() {
    if (::isPlaying(*this) || !Database::canBeRead(DBName)) return;  // then the next look does it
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
    if (play == Play::Begins) {
        QWidget *page = kind == "Audio" ? KVGui.stabAudioTracks : KVGui.stabMovieStreams;
        // Who looks at another song there may be about to delete it.
        if (!isByItself() || !page->isVisible())
            address.isEmpty() ? follow(*this, page, DBID) : Movie::ShowStream(*this, name, address);
        statusBar()->showMessage(GetMsgText(4452).replace("_Title_", name), 10000);
    }
    if (play == Play::Refused && !isByItself()) return;
    if (play == Play::Refused) messageHtml(*this, GetMsgHTML(4451).replace("_Title_", name.toHtmlEscaped()));
    PlayListTimer.start();
}
