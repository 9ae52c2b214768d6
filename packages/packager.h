#pragma once

#include <QString>
#include <optional>

class KavettaM;

// The page on which the user puts a package together for somebody else, or looks into one that he got before he takes
// it over. A package is stored as one encrypted file.
namespace PackageMngr {

void CreateNewPackage(KavettaM &w);
void GetPackage(KavettaM &w, int DBID);  // opens a stored one; asks for its password
void CancelPackage(KavettaM &w);
void SavePackage(KavettaM &w);  // in the place of the one that was opened

// A file that can be merged: a plain copy, which goes with the temporary folder. None when the user has no password for
// it, and has been told.
std::optional<QString> PreparePackageForMerge(KavettaM &w, const QString &file);
// Into the open database, where it hangs below "New..."; false when it could not be, and the user has been told.
bool MergePackage(KavettaM &w, const QString &PackageDB);
void MergePackageIntoDB(KavettaM &w);  // the one that is open on the page

}  // namespace PackageMngr
