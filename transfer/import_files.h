#pragma once

#include <QStringList>

#include "core/database.h"
#include "core/kinds.h"

// A file of the disk as a stored object. Each import gives the new object or throws, and then nothing was stored: a
// Refused when it lies with the file, so that others can still be imported.
class Refused : public Failure {
public:
    using Failure::Failure;
    QStringList files;  // those that were refused, when several were to be imported
};

struct Imported {
    int DBID;
    int EntryType;
    QString DisplayName;
};
// A file of any kind
Imported ImportImageFile(Database &db, const QString &path, int owner = Root::Images);
Imported ImportAudioTrack(Database &db, const QString &path, int owner = Root::Tracks);  // named by its tags
Imported ImportVideoTrack(Database &db, const QString &path);                            // the tracks' root owns it
void MakeBinDataBelongTo(Database &db, int binID, int binBelongsToID);

// The whole file, unless it is too large for the database or another program is still writing to it.
constexpr qint64 largestFile = 980123456;
QByteArray readWholeFile(const QString &path, qint64 limit = largestFile);
