#pragma once

#include "media/playing.h"

// Music and other sound: rows of TrackObj, which play in the window
namespace Track {

void CreateNewTrack(KavettaM &w);          // from a file that the user chooses
void GetTrackData(KavettaM &w, int DBID);  // on the track page
void SaveTrack(KavettaM &w);               // what the page holds
Play PlayTrack(KavettaM &w, int DBID);     // goes on where it was paused

}  // namespace Track
