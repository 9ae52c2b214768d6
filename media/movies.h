#pragma once

#include "media/playing.h"

// Films: rows of VideoObj, which play in a window of their own. Video streams play there too and are only bookmarked.
namespace Movie {

void CreateNewMovie(KavettaM &w);          // from a file that the user chooses
bool GetMovieData(KavettaM &w, int DBID);  // on the movie page; false when it shows something else
void SaveMovie(KavettaM &w);               // what the page holds
Play PlayMovie(KavettaM &w, int DBID);
// Stores a file as a film below the current item of the tree.
void SaveNewMovie(KavettaM &w, const QString &name, const QString &path);
Play PlayStream(KavettaM &w, const QString &name, const QString &address);  // and shows it on the page

}  // namespace Movie
