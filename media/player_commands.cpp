// Play, pause, stop, position and volume. Every page of music, films and radio has its own buttons for the one player.

#include "core/kinds.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"
#include "media/player.h"
#include "media/playlists.h"
#include "media/tracks.h"
#include "tree/objects.h"

// Goes on after a pause; otherwise it starts the open media from the beginning. While the player's
// program still runs, Player::play does nothing, so a second press doesn't start the song anew.
void KavettaM::on_actionMediaPlay_triggered(bool) {
    if (!playerIsThere(*this)) return;
    if (NowPlayingIsPaused) return setPaused(*this, false);
    VLCPlayer->play();
    VLCTimer.start();
}
void KavettaM::on_actionMediaPause_triggered(bool) { setPaused(*this, !NowPlayingIsPaused); }
void KavettaM::on_btnTrackPause_clicked(bool) { setPaused(*this, !NowPlayingIsPaused); }
void KavettaM::on_btnMoviePause_clicked(bool) { setPaused(*this, !NowPlayingIsPaused); }
void KavettaM::on_btnOnlineRadioStreamPause_clicked(bool) { setPaused(*this, !NowPlayingIsPaused); }
void KavettaM::on_actionMediaStop_triggered(bool) { stopPlaying(*this); }
void KavettaM::on_btnTrackStop_clicked(bool) { stopPlaying(*this); }
void KavettaM::on_btnMovieStop_clicked(bool) { stopPlaying(*this); }

void KavettaM::on_btnTrackPlay_clicked(bool) {
    if (KVGui.lstPlaylist->count() == 0) {
        // With an empty queue the track open on the page is played. A number of 0 or less means
        // that no stored one is open, and nothing happens.
        if (const int DBID = openObject(KVGui.stabAudioTracks); DBID > 0) Track::PlayTrack(*this, DBID);
        return;
    }
    NowPlayingIsPaused ? setPaused(*this, false) : Playlist::playFrom(*this, 0);
}

// While it is dragged, a slider's value is still the last one.
void KavettaM::on_TrackTimeSlider_sliderMoved() {
    // The slider counts in thousandths and the player from 0 to 1: a handle at 250 asks for the
    // position 0.25.
    if (flgVLCFound) VLCPlayer->setPosition(KVGui.TrackTimeSlider->sliderPosition() / 1000.0);
}
void KavettaM::on_MovieTimeSlider_sliderMoved() {
    if (flgVLCFound) VLCPlayer->setPosition(KVGui.MovieTimeSlider->sliderPosition() / 1000.0);
}
void KavettaM::on_vsVolumeSlider_valueChanged() {
    if (flgVLCFound) VLCPlayer->setVolume(KVGui.vsVolumeSlider->value());
}

// Called once the player has ended: a track of which nothing was heard couldn't be played, and the
// status bar names it for 15 seconds. The track may be gone from the tree by now, which leaves the
// name empty.
static void tellSilence(KavettaM &w) {
    if (w.VLCPlayer->wasHeard()) return;
    const QTreeWidgetItem *track = w.KVGui.tvKavetta->find(w.NowPlayingTrack);
    w.statusBar()->showMessage(GetMsgText(3513).arg(track ? track->text(0) : QString()), 15000);
}

void KavettaM::VLCCheckAndUpdate() {
    // Player::isPlaying is false during a pause too. Without this line a pause would be taken for
    // the end and stop the timer.
    if (NowPlayingIsPaused) return;
    if (!VLCPlayer->isPlaying()) {
        // Stopped before the messages, so that the end is told once and not at each further look.
        VLCTimer.stop();
        if (NowPlayingType == "radiostream") KVGui.lblOnlineRadioNowPlaying->setText("The station sends nothing.");
        if (NowPlayingType == "track") tellSilence(*this);
    } else if (NowPlayingType == "radiostream") {
        ShowMetaData();
    } else if (!KVGui.TrackTimeSlider->isSliderDown()) {
        // Skipped while the user holds the handle, which would otherwise jump away under the
        // mouse. setValue doesn't emit sliderMoved, so following the song never seeks in it.
        KVGui.TrackTimeSlider->setValue(int(VLCPlayer->position() * 1000));
    }
}

void KavettaM::ShowMetaData() {
    QString playing;
    // Fields that the station leaves out come back empty from Player::meta and add no gap to the
    // line.
    for (int field = Player::Title; field <= Player::ArtworkURL; ++field)
        if (const QString text = VLCPlayer->meta(field); !text.isEmpty()) playing += text + "  ";
    KVGui.lblOnlineRadioNowPlaying->setText(playing);
}

void KavettaM::on_actionPlay_triggered(bool) {
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    if (!item) return;
    const int type = itemType(item);
    // The name decides before the type: an item of whatever kind with "slideshow" in its name, in
    // capitals or not, starts the slide show.
    if (item->text(0).contains("slideshow", Qt::CaseInsensitive)) {
        LoadSlideShow();
        SlideShow();
    } else if (isTrack(type) || isMovie(type) || isImage(type) || type == Entry::RadioStream ||
               type == Entry::MovieStream || type == Entry::StreamPlaylist) {
        KVObject::GetDataForViewOrPlay(*this, type, itemId(item));
    }
}
