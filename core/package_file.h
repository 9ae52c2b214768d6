#pragma once

#include <QSet>

#include "core/tree_rows.h"

// A part of a tree for somebody else, as one file: a database with these tree items and the objects behind them. They
// keep the numbers that they had where they come from, until they are merged into another database.
//
// Such files come from strangers. They are only read, whatever their tables are called or do, and what can't be read
// throws and leaves everything as it was.

// What GnuPG writes into the encrypted file, which is known by it whatever it is called
inline const char packageRemark[] = "Kavetta package";
bool isPackage(const QByteArray &beginning);

QVector<TreeRow> readPackage(const QString &file);

// Into an empty file. Items can also come from an earlier package, whose numbers mean other things here: they get new
// ones.
struct PackageItem {
    TreeRow row;
    bool isReceived;  // from the earlier package
};
// Stands in the place of the Message-ID of a mail that came so, as none of a real one begins with a blank, and of what
// a contact may do, until the user saves him.
inline const QString cameInPackage = " came in a package";

// How large it gets, more or less, before anything is written
qint64 sizeOf(const QVector<PackageItem> &items, const QString &DBName, const QString &earlierPackage = {});
void writePackage(const QString &file, const QVector<PackageItem> &items, const QString &DBName,
                  const QString &earlierPackage = {});

// Stores the objects as new ones, in one commit: their numbers, owners and references follow. Gives the items with
// their new numbers, which are to hang below "New...".
QVector<TreeRow> copyFromPackage(const QString &DBName, const QString &file);
