#pragma once

#include <QString>
#include <optional>

class KavettaM;

// Packages of other people, taken into the open database
namespace PackageMngr {

// The plain database in a stored package, as a temporary file. Asks for its password; none when the user has none that
// fits, which he has read in the message of this number.
std::optional<QString> plainCopy(KavettaM &w, const QByteArray &package, int refusal);
// The same for a file that can be merged
std::optional<QString> PreparePackageForMerge(KavettaM &w, const QString &file);
// Hangs what is in it below "New..."; false when it could not be, and the user has been told.
bool MergePackage(KavettaM &w, const QString &PackageDB);

}  // namespace PackageMngr
