#pragma once

#include <QFile>
#include <QStandardPaths>
#include <QStringList>

#include "core/kinds.h"
#include "core/objects.h"

class KavettaM;

// A file of the disk as a stored object. Each import gives the new object or throws, and then nothing was stored: a
// Refused when it lies with the file, so that others can still be imported.
class Refused : public Failure {
    using Failure::Failure;
};

// Where the user is shown files to choose from: the folder that he used last, or else one of his own. The program works
// in a folder that he has never seen.
QString firstFolder(const QString &lastUsed, QStandardPaths::StandardLocation otherwise = QStandardPaths::HomeLocation);

// Where others can write, a file may become a link to somewhere else just before it is read.
struct FileToRead {
    FileToRead(const QString &path, bool mayBeLink = true, const QString &name = {})
        : path(path), mayBeLink(mayBeLink), name(name) {}
    QString path;
    bool mayBeLink;
    QString name;  // what it is called here, when that isn't the file's own name
};
bool openFile(QFile &file);  // to read it; false for a link and for what is no file, say a pipe without an end

// Each hangs below its parent in the tree, which needn't be its owner.
Object ImportImageFile(Database &db, const FileToRead &file, int parent, int owner = Root::Images);  // of any kind
Object ImportAudioTrack(Database &db, const FileToRead &file, int parent,
                        int owner = Root::Tracks);                          // named by its tags
Object ImportVideoTrack(Database &db, const FileToRead &file, int parent);  // the tracks' root owns it
void MakeBinDataBelongTo(Database &db, int binID, int binBelongsToID);

// The whole file, unless it is too large for the database or another program is still writing to it.
QByteArray readWholeFile(const FileToRead &toRead, qint64 limit = largestFile);

// A folder as "Import folder" brings it in, but with all that is in it, whatever the settings leave out
void importWholeFolder(KavettaM &w, const QString &path, int parent);

// Which files the import of a folder takes
struct ImportRules {
    bool needsExtension = false;
    int megabytes = 100;   // at most
    QStringList excluded;  // words in their names
};
ImportRules readImportRules(Database &db);
