#pragma once

#include <QHash>
#include <QString>
#include <QVector>

#include "core/html.h"

// Rich text names other objects, mostly its images, as "cid:1234". All this is about texts as they are stored. An
// encrypted one tells in front of it what it names, but not which of that are links.

QVector<int> shownIn(const QString &stored);  // pictures, each once, in order
QVector<int> namedIn(const QString &stored);  // where links lead, too

// The same text, in which the objects have new numbers. Those that have none stay in a text of the user's own. In that
// of a stranger they would mean other objects here, whose pictures an answer would send out: there they go, and the
// words of such a link are plain ones.
enum class Others { Stay, Go };
QString renumbered(const QString &stored, const QHash<int, int> &newIDs, Others others);

// For each object that the text named when it was encrypted, its number now; 0 for those that didn't come along
QVector<int> remarkedIn(const QString &encrypted);

// A closed text of somebody else says so in a remark for as long as it stays closed. Without one it counts as the
// user's own, which shows his pictures and is opened for others when he gives it to them.
inline const QString foreignRemark = "\nComment: It came locked from somebody else";
QString markedAsForeign(QString text);

// For texts from other programs, which can't name objects here
QString withoutObjects(const QString &html, Pictures pictures);

// A playlist is stored as "name,kind,identifier;" for each entry.
struct PlaylistEntry {
    QString name;  // "Audio: Song"
    QString kind;  // "Audio", "Video" or "Bookmark"
    int DBID;
};
QString playlistText(const QVector<PlaylistEntry> &entries);
QVector<PlaylistEntry> readPlaylist(const QString &text);
