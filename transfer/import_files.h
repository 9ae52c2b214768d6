#pragma once

#include "core/database.h"

// A file of the disk as a stored object. Each import gives the new object or throws, and then nothing was stored: a
// Refused when it lies with the file, so that others can still be imported.
class Refused : public Failure {
public:
    using Failure::Failure;
};

struct Imported {
    int DBID;
    int EntryType;
    QString DisplayName;
};
Imported ImportImageFile(Database &db, const QString &path);   // a file of any kind; the images' root owns it
Imported ImportAudioTrack(Database &db, const QString &path);  // named by its tags; the tracks' root owns it
Imported ImportVideoTrack(Database &db, const QString &path);  // the tracks' root owns it too

void MakeBinDataBelongTo(Database &db, int binID, int binBelongsToID);
void MakeTrackDataBelongTo(Database &db, int toID, int toBelongsToID);

// The whole file, unless it is too large for the database or another program is still writing to it.
constexpr qint64 largestFile = 980123456;
QByteArray readWholeFile(const QString &path, qint64 limit = largestFile);
