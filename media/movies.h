#pragma once

#include "core/objects.h"
#include "media/playing.h"

// Films: rows of VideoObj, which play in a window of their own. Video streams play there too and are only bookmarked.
namespace Movie {

void CreateNewMovie(KavettaM &w);          // from a file or a web address that the user chooses
void GetMovieData(KavettaM &w, int DBID);  // on the movie page
void SaveMovie(KavettaM &w);               // what the page holds
Play PlayMovie(KavettaM &w, int DBID);
// Stores a file as a film below a tree item. The source is where the user has it from: a path or an address of the web.
Object SaveNewMovie(KavettaM &w, const QString &name, const QString &path, const QString &source, int place);

// A stream on the page of films; false when unsaved work is there. The web page that it comes from, if any, may have
// its sound alone.
bool ShowStream(KavettaM &w, const QString &name, const QString &address, const QString &webPage = {});
Play PlayStream(KavettaM &w, const QString &address);
// Stores the film of an address that the user types. When there is none, he reads the message of this number.
void DownloadFromAddress(KavettaM &w, const QString &question, int notFound);

}  // namespace Movie
