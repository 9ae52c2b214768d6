#pragma once

#include <QImage>

class KavettaM;
class QMimeData;

// Pictures that become objects of their own, most of them to be shown in a text.

namespace Edit {

void InsertImage(KavettaM &w);  // a copy of the picture that is selected in the tree
void PasteImage(KavettaM &w);   // whatever the clipboard holds
// What was pasted or dropped: items of the tree, files or a picture
void PasteImageFromMime(KavettaM &w, const QMimeData *mimeData);

}  // namespace Edit

namespace KVObject {

// Below New..., as "Kavetta Screenshot" when there is no name. Gives its identifier, -1 when the clipboard has none.
int SaveImageFromClipBoard(KavettaM &w, const QString &SuggestedName = {});

}  // namespace KVObject
