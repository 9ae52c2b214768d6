#pragma once

#include <QStringList>
#include <QVector>

// Every run of the program has a temporary folder. A file in it stays locked until the run has ended, in whatever way,
// and tells the other runs which database is open there.
struct Run {
    QString folder;    // with its closing separator
    QString database;  // empty for none
    int DBID = 0;      // the database's own number, which it keeps when it is renamed
    bool lives = false;
};

void beginRun(const QString &folder);
QString folderOfThisRun();
void endRun();
void tellDatabase(const QString &database, int DBID);  // that this run has open
QVector<Run> otherRuns();                              // of this user on this computer
// What others have put there stays, and the folder with it.
void removeFolderOfRun(const QString &folder);
QStringList filesOfOthers(const QString &folder);  // their names, and those of folders that hold any
bool isMadeHere(const QString &name);              // by this program, or by an editor beside a file that it has open

// The files in this folder that makeFile() was writing when its program was killed. They can be as large as a database.
void removeUnfinished(const QString &folder);
