#pragma once

class KavettaM;

// The page on which the user puts a package together for somebody else, or looks into one that he got before he takes
// it over. A package is stored as one encrypted file.
namespace PackageMngr {

void CreateNewPackage(KavettaM &w);
void GetPackage(KavettaM &w, int DBID);  // opens a stored one; asks for its password
void CancelPackage(KavettaM &w);
void SavePackage(KavettaM &w);  // in the place of the one that was opened

void MergePackageIntoDB(KavettaM &w);  // the one that is open on the page

}  // namespace PackageMngr
