#pragma once

#include <QString>
#include <optional>

class KavettaM;

// Packages of other people, taken into the open database
namespace PackageMngr {

// The plain database in a stored package, as a temporary file; none when it stays closed, and the user knows why.
std::optional<QString> plainCopy(KavettaM &w, const QByteArray &package);
// The same for a file that can be merged
std::optional<QString> PreparePackageForMerge(KavettaM &w, const QString &file);
// Hangs what is in it below "New..."; false when it could not be, and the user has been told.
bool MergePackage(KavettaM &w, const QString &PackageDB);

}  // namespace PackageMngr
