#pragma once

class KavettaM;

namespace DB {

// Makes the root items that are missing and hangs every object that no item shows: below its owner, else below the root
// of its kind, else into a new Lost+Found folder. Changes only the tree, which is not saved, and tells what it found.
void ScanDBForOrphans(KavettaM &w);

}  // namespace DB
