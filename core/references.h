#pragma once

#include <QHash>
#include <QSet>
#include <QStringList>
#include <QVector>

// Rich text names other objects, mostly its images, as "cid:1234".

QStringList ScanForCIDs(const QString &HTMLBody);  // the identifiers as written, each once, in order
// The pictures among them: not where links lead. An encrypted text tells its numbers, too, but not which are links.
QVector<int> shownIn(const QString &HTMLBody);

// For texts of strangers, which may show what came with them and nothing else: the HTML, as a QTextDocument writes it,
// without references to other objects than these. The words of a link that would lead nowhere are ordinary ones.
QString keepReferences(const QString &HTMLBody, const QSet<int> &own);

// Gives every reference its new number in one pass, so that 1234 is never taken for 12345, nor a new number for an old
// one. References to objects that the map lacks stay.
QString rewriteReferences(const QString &HTMLBody, const QHash<int, int> &newIDs);

// A playlist is stored as "name,kind,identifier;" for each entry.
struct PlaylistEntry {
    QString name;  // "Audio: Song"
    QString kind;  // "Audio", "Video" or "Bookmark"
    int DBID;
};
QString playlistText(const QVector<PlaylistEntry> &entries);
QVector<PlaylistEntry> readPlaylist(const QString &text);
