/*
 * Keeps the queue as a stored playlist and brings it back. The page object hands read and save to
 * the general functions for pages, and the public functions reach them through turnTo, turnToNew
 * and savePage. Entries travel as text: listedText makes it from the rows of the list, and read
 * turns it back into rows. The number 0 stands for a page without a stored playlist.
 */
#include "media/playlists.h"

#include "core/kinds.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/objects.h"
#include "tree/tree.h"

// The row shows the name and carries number and kind unseen. PlayList cuts the kind and two more
// characters off the name, so it has to begin like "Audio: Blue", where 7 characters go and "Blue"
// is left.
void Playlist::AddEntry(const Ui_Kavetta &gui, const PlaylistEntry &entry) {
    auto *row = new QListWidgetItem(entry.name, gui.lstPlaylist);
    row->setData(IdRole, entry.DBID);
    row->setData(TypeRole, entry.kind);
}

// The rows themselves are the only record of the queue, so their present order is what gets
// stored.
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

// Reads from the database at once but leaves the page alone: the function it returns fills it
// later. That one holds a copy of the playlist, since the local one is gone by then. A missing
// playlist throws; one that can't be read gives an empty Fill.
static Fill read(KavettaM &w, int DBID) {
    if (DBID == 0) return [&w] { w.KVGui.txtPlaylistName->clear(); };
    const BinData playlist = GetBinData(w, DBID);
    if (playlist.binID < 0) throw Failure("This playlist is no longer in the database.");
    if (playlist.unreadable) return {};
    return [&w, playlist] {
        w.KVGui.txtPlaylistName->setText(playlist.binDisplayName);
        for (const PlaylistEntry &entry : readPlaylist(QString::fromUtf8(playlist.binData)))
            Playlist::AddEntry(w.KVGui, entry);
    };
}

static int save(KavettaM &w, int DBID) {
    QByteArray entries = listedText(w.KVGui);
    // What was gathered without a playlist needs a name first. When the user gives none, nothing
    // is stored and the result is 0.
    if (DBID == 0) {
        const auto name = prompt(w, GetMsgText(3089).toHtmlEscaped());
        return name ? add(w, *name, entries).id : 0;
    }
    Database db(w.DBName);
    // The old content is fetched only to see whether it is encrypted. If so, the new entries are
    // encrypted with the password that belongs to it; otherwise saving would turn a protected
    // playlist into plain text.
    const QByteArray before = db.value("select binData from binObj where binID=:id", {{"id", DBID}}).toByteArray();
    if (Encrypt::isEncrypted(before)) entries = Encrypt::EncryptData(entries, Encrypt::passwordOf(w, before));
    db.update("binObj", {"binID", DBID}, {{"binData", entries}});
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
    // Entries gathered while no playlist was open are stored as the new one, and the function ends
    // here instead of turning to an empty list.
    if (openObject(page) < 0 && w.KVGui.lstPlaylist->count() > 0) return void(savePage(w, page));  // what was gathered
    const ObjectTree::ComesBack back(*w.KVGui.tvKavetta);  // to what is dragged out of the tree next
    const auto ask = [&] { return prompt(w, GetMsgText(3089).toHtmlEscaped()); };
    const auto make = [&](const QString &name) { return add(w, name, "xxx"); };
    // The preview would cover it.
    if (turnToNew(w, page, ask, make) && w.PreviewMode) w.TogglePreviewMode();
}

void Playlist::LoadPlaylist(KavettaM &w, int DBID) { turnTo(w, w.KVGui.stabPlaylist, DBID); }

void Playlist::SavePlaylist(KavettaM &w) {
    // When saving fails or is called off, the page stays as it is and the entries remain in the
    // list.
    if (!savePage(w, w.KVGui.stabPlaylist)) return;
    KVTree::WhereAmI(w);
    // Turning to 0 closes the playlist, so later additions no longer belong to it.
    turnTo(w, w.KVGui.stabPlaylist, 0);
}

void KavettaM::on_btnCreateNewPlaylist_clicked(bool) { Playlist::CreateNewPlaylist(*this); }
void KavettaM::on_btnSavePlaylist_clicked(bool) { Playlist::SavePlaylist(*this); }
