// What a radio station sends becomes tracks below it.
#include <QTimer>

#include "core/formats.h"
#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "media/player.h"
#include "media/playing.h"
#include "media/radio.h"
#include "media/recording.h"
#include "transfer/import_files.h"
#include "transfer/watched_folder.h"
#include "tree/tree.h"

// The first letters of a long title name the track everywhere but in the tree.
static void storeTrack(KavettaM &w, int parent, const QString &title, const QString &file) {
    // The time is taken once, so that the two dates and the note of a track agree. A title of 100
    // letters stands whole in the tree, while the columns get its first 64.
    const QString name = title.left(64), now = timeStamp();
    const Format format = GetFormatType(GetFileExtension(file));
    // The sound goes into the row in one piece and is held in memory until then. Recording begins
    // a new file once one has passed 400 << 20 bytes, which bounds what is read here.
    const QByteArray sound = readWholeFile(file);
    constexpr int type = 403;
    Database db(w.DBName);
    const Object track = addObject(db, parent, type, title,
                                   {{"toBelongsToID", Root::Tracks},
                                    {"toDisplayName", name},
                                    {"toOrgFileName", "Kavetta_RadioStream" + format.FileExt},
                                    {"toFormat", format.FormatData},
                                    {"toArtist", name},
                                    {"toAlbum", name},
                                    {"toGenre", "Internet audio stream"},
                                    {"toCrDate", now},
                                    {"toModDate", now},
                                    {"toSize", sound.size()},
                                    {"toNotes", "Recorded by Kavetta on " + now},
                                    {"toData", sound}});
    // The loop starts at the parent, so that the track comes into view without being expanded
    // itself.
    const QTreeWidgetItem *item = showNew(w, track, "_media-audio.png");
    for (QTreeWidgetItem *above = item->parent(); above; above = above->parent()) above->setExpanded(true);
}

// One recording runs at a time: RecordInProgress stays set until `end` clears it, and a click in
// between does nothing.
void KavettaM::on_btnRecord_clicked(bool) {
    if (RecordInProgress || !databaseIsOpen(*this) || !playerIsThere(*this)) return;
    const QString address = RadioStream::addressOnPage(*this);
    // Asked once, at the start: later tracks still go below this station when the page shows
    // another one by then. Without a stored station they go below Root::New.
    const int station = openObject(KVGui.stabOnlineRadioStreams);
    // Who records one station may listen to something else.
    const auto title = [this, address, last = QString()]() mutable {
        // While the player is paused or plays another address, the last title is given again.
        // Recording then sees no change and doesn't cut.
        if (VLCPlayer->isOpen(address) && VLCPlayer->isPlaying() && VLCPlayer->wasHeard())
            last = VLCPlayer->meta(Player::NowPlaying);
        return last;
    };
    auto *recording = new Recording(address, title, this);
    RecordInProgress = recording;
    recording->asOneTrack = KVGui.chkOnlineRadioStreamRecAsOneTrack->isChecked();
    // This runs inside a signal of the recording, hence deleteLater instead of delete. The last
    // track is stored by then, because Recording::stop emits `recorded` before `ended`.
    const auto end = [this, recording] {
        recording->disconnect(this);
        recording->deleteLater();
        RecordInProgress.clear();
        KVGui.lblRecording->hide();
    };
    // The label waits for sound. A station that refuses never shows it.
    connect(recording, &Recording::started, KVGui.lblRecording, &QWidget::show);
    // The night is long: it goes on, and the user reads once where the first one is that the database didn't take.
    const auto store = [=, this, told = false](const QString &title, const QString &file) mutable {
        // A failure must not leave this slot, or one track that can't be stored would break into
        // the recording. The timer raises the first one again after the slot has returned; later
        // ones find `told` set and are dropped.
        try {
            storeArrived(*this, file, title,
                         [&] { storeTrack(*this, station > 0 ? station : int(Root::New), title, file); });
        } catch (const Failure &failure) {
            if (std::exchange(told, true)) return;
            QTimer::singleShot(0, this, [=, this] { byItself(*this, [&] { throw failure; }); });
        }
    };
    connect(recording, &Recording::recorded, this, store);
    // Who recorded a whole evening wants to know why there is less. It stands there until something else is told.
    connect(recording, &Recording::brokenOff, this,
            [this] { statusBar()->showMessage(GetMsgText(3516).arg(QTime::currentTime().toString("HH:mm"))); });
    const WhenDone whenDone(*this);
    // At most one of the two messages appears: a fault is set only after sound has begun, and then
    // `refused` is false. When the user stops a running recording, there is neither.
    connect(recording, &Recording::ended, this, [=, this](bool refused, const QString &fault) {
        end();
        whenDone([&] {
            if (refused) messageHtml(*this, address.toHtmlEscaped() + GetMsgHTML(3044));
            if (!fault.isEmpty()) messageHtml(*this, GetMsgHTML(3512).replace("_Reason_", fault.toHtmlEscaped()));
        });
    });
}

// Recording reads the flag whenever sound arrives, so a change counts from the next piece on.
void KavettaM::on_chkOnlineRadioStreamRecAsOneTrack_stateChanged() {
    if (RecordInProgress) RecordInProgress->asOneTrack = KVGui.chkOnlineRadioStreamRecAsOneTrack->isChecked();
}

// Recording::stop hands over the last track and reports its end before it returns, so
// RecordInProgress is empty again when the player is stopped.
void KavettaM::on_btnOnlineRadioStreamStop_clicked(bool) {
    if (RecordInProgress) RecordInProgress->stop();
    stopPlaying(*this);
}
