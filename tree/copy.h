#pragma once

#include "core/objects.h"

class KavettaM;
class QTreeWidgetItem;

// Hangs what copyObject() has stored into the tree, with the icons of the originals
void showCopies(KavettaM &w, const QVector<Copy> &copies);

// The HTML for a page that shows the pictures of another one: they are copied, so that the other one can go.
QString withOwnPictures(KavettaM &w, int page, const QString &html);

// Copies an object with the files that it owns below a tree item, to whose object the copy then belongs. The text of
// the copy shows the copied pictures, so the original can go. The new item gets the given name and the icon of the
// original. Gives the identifier of the copy, or 0 when the user goes on with the original first; throws, with nothing
// copied, when there is no such object.
int CopyObject(KavettaM &w, QTreeWidgetItem *tvTargetNode, int DBID, const QString &DisplayName, int EntryType);

void freeCutItem(KavettaM &w);  // it stays where it is
