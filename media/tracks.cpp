/*
 * Ties the rows of sound to the track page and to the player. The static objects describe the page
 * and say how a track is opened; showing, saving and deleting go through the helpers that pages
 * share. A new track is imported from a file, gets its notes in the form of the editor and appears
 * in the tree. To play one, its sound is read, decrypted if need be and written to a file for the
 * player. The window keeps what is playing, which lets a paused track go on without all this.
 */
#include "media/tracks.h"

#include <QFileDialog>

#include "core/formats.h"
#include "core/kinds.h"
#include "editor/edit.h"
#include "encryption/encryption.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "media/media_page.h"
#include "transfer/import_files.h"
#include "tree/objects.h"
#include "tree/place.h"
#include "tree/removal.h"
#include "tree/tree.h"

// SaveTrack names only the page, so the columns that belong to it are told here, each with its
// widget. Designated initializers must keep the order in which MediaPage declares its members.
static MediaPage trackPage(const Ui_Kavetta &gui) {
    return {.type = Entry::Track,
            .widget = gui.stabAudioTracks,
            .fields = {{"toDisplayName", gui.txtTrackName},
                       {"toArtist", gui.txtTrackArtist},
                       {"toGenre", gui.txtTrackGenre}},
            .notes = gui.txtTrackNotes,
            .encrypt = gui.chkTrackEncrypt,
            .modified = "toModDate"};
}

static const HoldsObject page(holdsMedia<trackPage>);

// The track plays only when the page really turned to it.
static void openTrack(KavettaM &w, int DBID) {
    if (turnTo(w, w.KVGui.stabAudioTracks, DBID)) Track::PlayTrack(w, DBID);
}

static const Opens tracks({Entry::Track, {400, 420}}, openTrack, Track::GetTrackData);

// turnToNew gets two steps: `ask` chooses the file and gives none when the user cancels, and the
// second makes the track from the path.
void Track::CreateNewTrack(KavettaM &w) {
    const auto ask = [&]() -> std::optional<QString> {
        const QString folder = firstFolder(w.LastUsedTrackDir, QStandardPaths::MusicLocation);
        const QString path =
            QFileDialog::getOpenFileName(&w, "Choose an audio file", folder, "Audio (*.aac *.mp3 *.ogg)");
        if (path.isEmpty()) return {};
        // "/music/a.mp3" leaves "/music/". The folder is remembered even when the file is refused
        // below.
        w.LastUsedTrackDir = path.left(path.lastIndexOf('/') + 1);
        // The filter of the dialog is no guarantee, since a name can also be typed in. The
        // extension decides.
        if (!isTrack(GetFormatType(GetFileExtension(path)).EntryType)) throw Refused("This is no audio file.");
        return path;
    };
    turnToNew(w, w.KVGui.stabAudioTracks, ask, [&](const QString &path) {
        const int place = placeForNew(w, Root::Tracks);
        Object track;
        LongWork(w).run([&] {
            Database db(w.DBName);
            track = ImportAudioTrack(db, path, place);
        });
        Database db(w.DBName);
        const Row row = db.row("select toDisplayName, toNotes from TrackObj where toID=:id", {{"id", track.id}});
        // The import leaves plain text in the notes. It is converted before it becomes rich text,
        // so that a "<" in it stays a character.
        const QString notes = Edit::newText(w, Qt::convertFromPlainText(row["toNotes"].toString()));
        db.update("TrackObj", {"toID", track.id}, {{"toNotes", notes}});
        track.type = Entry::Track;
        track.name = row["toDisplayName"].toString();
        showMade(w, track, "_media-audio.png");
        return track;
    });
}

void Track::GetTrackData(KavettaM &w, int DBID) { turnTo(w, w.KVGui.stabAudioTracks, DBID); }

void Track::SaveTrack(KavettaM &w) { savePage(w, w.KVGui.stabAudioTracks); }

// Refused means that no database is open, no player is there or the sound couldn't be decrypted;
// Missing, that the row is gone.
Play Track::PlayTrack(KavettaM &w, int DBID) {
    if (!databaseIsOpen(w) || !playerIsThere(w)) return Play::Refused;
    // The type has to match as well: NowPlayingTrack may still hold the number of an earlier track
    // while something else is paused.
    if (w.NowPlayingIsPaused && w.NowPlayingType == "track" && w.NowPlayingTrack == DBID) {
        setPaused(w, false);
        return Play::Begins;
    }
    Row row;
    // Only the reading runs as long work. DecryptData may show a message and therefore comes after
    // it.
    LongWork(w).run([&] {
        row = Database(w.DBName).row("select toFormat, toData from TrackObj where toID = :DBID limit 1",
                                     {{"DBID", DBID}});
    });
    if (row.isEmpty()) return Play::Missing;
    const auto sound = Decrypt::DecryptData(w, row["toData"].toByteArray());
    if (!sound) return Play::Refused;
    // The tree may have no current item. The name of the file then rests on the identifier alone.
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    playHere(w, "track", writePlayFile(w, DBID, item ? item->text(0) : QString(), row["toFormat"].toString(), *sound));
    // By this number the next call recognises the track when it is paused.
    w.NowPlayingTrack = DBID;
    return Play::Begins;
}

void KavettaM::on_actionNewTrack_triggered(bool) { Track::CreateNewTrack(*this); }
void KavettaM::on_btnCreateNewTrack_clicked(bool) { Track::CreateNewTrack(*this); }
void KavettaM::on_btnNewTrack_clicked(bool) { Track::CreateNewTrack(*this); }
void KavettaM::on_btnSaveTrack_clicked(bool) { Track::SaveTrack(*this); }
void KavettaM::on_btnTrackDelete_clicked(bool) { deleteShown(*this, KVGui.stabAudioTracks); }
