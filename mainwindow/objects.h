#pragma once

#include <QString>

class KavettaM;

// One stored file, bookmark or package: a row of binObj with its data in plain form.
struct BinData {
    int binID = -1, binType = -1, binBelongsToID = -1;  // -1 when there is no such row
    QString binDisplayName, binOrgFileName, binFormatType, binCrDate, binModDate;
    int binSize = -1;
    QByteArray binData;
    bool unreadable = false;  // it is encrypted and no password opens it
};
BinData GetBinData(KavettaM &w, int DBID);

// What a person does with an object of the tree, whatever its kind.
namespace KVObject {

void GetDataForViewOrPlay(KavettaM &w, int EntryType, int DBID);
void ViewSelected(KavettaM &w);  // the current item of the tree, or the current search result while those are shown
// The current tree item on its editing page; with AppendMode behind the text that is open there.
void EditObj(KavettaM &w, bool AppendMode);
void Properties(KavettaM &w);  // of the current tree item

}  // namespace KVObject
