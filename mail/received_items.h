#pragma once

#include "core/tree_rows.h"

// The tree items of received mails
namespace Received {

// The icon is a file of images/treeview.
NewTreeRow itemFor(int parent, int id, int type, const QString &name, const QString &icon = {});
QString iconOf(const QString &FormatData);

// A run hangs its mails into the tree at its end. These are still without an item, as one was ended before.
QVector<NewTreeRow> missingItems(Database &db);
bool hangMissingItems(Database &db);  // into the stored tree; false when there are none

}  // namespace Received
