#pragma once

#include <QString>

class KavettaM;

// What plays: tracks and stations in the player of the window, films and video streams in a program of their own.

enum class Play {
    Begins,
    Missing,  // nothing is stored there
    Refused   // the user has read why
};

bool playerIsThere(KavettaM &w);  // tells the user when the media library is missing

// The type is "track" or "radiostream".
void playHere(KavettaM &w, const QString &type, const QString &media);
// The type is "movie" or "moviestream". The window doesn't wait for the program.
void playOutside(KavettaM &w, const QString &type, const QString &media);
void setPaused(KavettaM &w, bool paused);
void stopPlaying(KavettaM &w);  // the queue too
bool isPlaying(KavettaM &w);    // also while it is paused, and as long as a film's window is open

// Writes a stored track or film to the file that it is played from, and gives its path.
QString writePlayFile(KavettaM &w, int DBID, const QString &name, const QString &format, const QByteArray &data);
