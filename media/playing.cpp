/*
 * Starts, pauses and stops what plays, in two ways: tracks and stations in the window's own
 * player, films and video streams in a separate process for each. The window's state ties them
 * together: the type of what plays, whether it is paused, the file of the current track and the
 * processes of films with their files. isPlaying asks both ways, and the queue waits for its
 * answer. Files written for playing are deleted once nothing here needs them.
 */
#include "media/playing.h"

#include <QFile>
#include <QScopeGuard>

#include "core/background.h"
#include "core/paths.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "media/player.h"
#include "media/records.h"

// A button says what a press will do.
static void showPaused(KavettaM &w, bool paused) {
    w.NowPlayingIsPaused = paused;
    for (QPushButton *button : {w.KVGui.btnTrackPause, w.KVGui.btnMoviePause})
        button->setText(paused ? "Resume" : "Pause");
}

static void showStart(KavettaM &w) {
    showPaused(w, false);
    for (QSlider *position : {w.KVGui.TrackTimeSlider, w.KVGui.MovieTimeSlider}) position->setValue(0);
}

// Films whose windows were closed
static void removePlayed(KavettaM &w) {
    // keys() gives a copy, so entries can be taken out during the loop.
    for (const qint64 process : w.MoviesPlaying.keys()) {
        if (isRunning(process)) continue;
        const QString file = w.MoviesPlaying.take(process);
        // Two windows may show the same film from one file; it goes only when the last of them has
        // closed. Streams have an empty name here and no file to delete.
        if (!file.isEmpty() && !w.MoviesPlaying.values().contains(file)) QFile::remove(file);
    }
}

bool playerIsThere(KavettaM &w) {
    if (!w.flgVLCFound) messageHtml(w, w.VLCMessage);
    return w.flgVLCFound;
}

void playHere(KavettaM &w, const QString &type, const QString &media) {
    w.VLCPlayer->open(media);
    w.VLCPlayer->play();
    // Only now, since open() has stopped the program that was reading the old file. When the same
    // track plays again, its file is the new one too and has to stay.
    if (!w.TrackFile.isEmpty() && w.TrackFile != media) QFile::remove(w.TrackFile);
    w.TrackFile = type == "track" ? media : QString();
    w.NowPlayingType = type;
    w.KVGui.lblOnlineRadioNowPlaying->setText(type == "radiostream" ? "Connecting…" : "Nothing is playing");
    // Also ends a pause left from the media before; with it, VLCCheckAndUpdate would return at
    // every look.
    showStart(w);
    w.VLCTimer.start();
}

void playOutside(KavettaM &w, const QString &type, const QString &media) {
    w.VLCPlayer->stop();
    showPaused(w, false);
    // An address and the way through a proxy may hold a password, which anybody could read in the list of processes. So
    // variables tell them, and to this program alone.
    const auto forget = qScopeGuard([] {
        for (const char *variable : {"KAVETTAMP_PROXY", "KAVETTAMP_MEDIA", "KAVETTAMP_IN_THE_BACK"})
            qunsetenv(variable);
    });
    qputenv("KAVETTAMP_MEDIA", media.toUtf8());
    qunsetenv("KAVETTAMP_PROXY");
    // A proxy text of one character or none counts as no proxy.
    if (w.VLCProxy.size() > 1) qputenv("KAVETTAMP_PROXY", w.VLCProxy.trimmed().toUtf8());
    isByItself() ? qputenv("KAVETTAMP_IN_THE_BACK", "yes") : qunsetenv("KAVETTAMP_IN_THE_BACK");
    const qint64 process = startBackground("KavettaMP", {});
    // Streams are entered too, without a file, so that isPlaying knows of their windows.
    w.MoviesPlaying[process] = type == "movie" ? media : QString();
    // The timer may still run for the track that was stopped above. With the new type its next
    // look ends it without a message about silence.
    w.NowPlayingType = type;
}

void setPaused(KavettaM &w, bool paused) {
    // A pause needs something that plays. Resuming can't ask for that, as isPlaying is false as
    // long as the pause lasts.
    if (!w.flgVLCFound || w.NowPlayingIsPaused == paused || (paused && !w.VLCPlayer->isPlaying())) return;
    w.VLCPlayer->setPaused(paused);
    showPaused(w, paused);
}

void stopPlaying(KavettaM &w) {
    // The queue's timer has to stop too, or its next look would find silence and begin the next
    // entry.
    w.PlayListTimer.stop();
    w.VLCTimer.stop();
    if (w.flgVLCFound) w.VLCPlayer->stop();
    w.KVGui.lblOnlineRadioNowPlaying->setText("Nothing is playing");
    showStart(w);
}

bool isPlaying(KavettaM &w) {
    removePlayed(w);
    // The pause is asked for separately because the player doesn't count it as playing; the queue
    // would otherwise move on during it.
    return !w.MoviesPlaying.isEmpty() || w.NowPlayingIsPaused || w.VLCPlayer->isPlaying();
}

// If a closed film's entry still named this path, a later removePlayed would delete the file that
// is written here. Hence the entries are cleared before the writing.
QString writePlayFile(KavettaM &w, int DBID, const QString &name, const QString &format, const QByteArray &data) {
    removePlayed(w);  // first: the same film has the same file again
    const QString path = w.KVGui.txtOSEnvTmpDir->text() + playFileName(DBID, name, format);
    QFile::remove(path);
    LongWork(w).run([&] { fillFile(path, data); });
    return path;
}
