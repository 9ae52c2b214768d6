#pragma once

#include "core/objects.h"
#include "core/package_file.h"

class KavettaM;

// The page on which the user puts a package together for somebody else, or looks into one that he got before he takes
// it over. A package is stored as one encrypted file.
namespace PackageMngr {

void CreateNewPackage(KavettaM &w);
void GetPackage(KavettaM &w, int DBID);  // opens a stored one; asks for its password
void CancelPackage(KavettaM &w);
void SavePackage(KavettaM &w);
void MergePackageIntoDB(KavettaM &w);  // what the page shows of the one that is open there

// A package itself, without the page: an empty one, and what it holds from now on. False when the user would rather not
// open for others what came closed.
Object begin(KavettaM &w, const QString &name);
bool store(KavettaM &w, const QVector<PackageItem> &items, const Object &package, const QString &password);
// The same into a temporary file that anybody can read, which whoever calls removes
void writePlain(KavettaM &w, const QString &plain, const QVector<PackageItem> &items, qint64 size);

QVector<Object> ownObjects(const QVector<PackageItem> &items);  // those of this database
// With all that they need, but for these; it comes below the first one that needs it.
QVector<PackageItem> complete(KavettaM &w, Database &db, const QVector<PackageItem> &items,
                              const QVariantList &unwanted);
// The names of what the texts show or name and others won't find in the package
QStringList leftOut(KavettaM &w, Database &db, const QVector<PackageItem> &items);
QStringList closedPlaylists(Database &db, const QVector<PackageItem> &items);  // nobody can tell what they play

}  // namespace PackageMngr
