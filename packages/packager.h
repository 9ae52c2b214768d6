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
void SavePackage(KavettaM &w);  // in the place of the one that was opened
// The package itself, without the page. It takes the place of the object `before`. Its number is 0 when the user would
// rather not open for others what came closed.
Object store(KavettaM &w, const QVector<PackageItem> &items, const QString &name, const QString &password, int before);

void MergePackageIntoDB(KavettaM &w);  // the one that is open on the page

}  // namespace PackageMngr
