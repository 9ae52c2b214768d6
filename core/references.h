#pragma once

#include <QHash>
#include <QStringList>

// Rich text names other objects, mostly its images, as "cid:1234".

QStringList ScanForCIDs(const QString &HTMLBody);  // the identifiers as written, each once, in order

// Gives every reference its new number in one pass, so that 1234 is never taken for 12345, nor a new number for an old
// one. References to objects that the map lacks stay.
QString rewriteReferences(const QString &HTMLBody, const QHash<int, int> &newIDs);
