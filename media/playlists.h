#pragma once

#include "core/references.h"

class KavettaM;
struct Ui_Kavetta;

// The list of what plays one after another. Playlists are kept as small files of the database.
namespace Playlist {

void CreateNewPlaylist(KavettaM &w);  // with what was gathered while none was open
void LoadPlaylist(KavettaM &w, int DBID);
void SavePlaylist(KavettaM &w);  // and closes it
void AddEntry(const Ui_Kavetta &gui, const PlaylistEntry &entry);
void playFrom(KavettaM &w, int row);
void connectPage(KavettaM &w);

}  // namespace Playlist
