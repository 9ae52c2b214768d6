#pragma once

#include <QSet>
#include <QString>
#include <QVector>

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

// How objects of some kinds are opened. Each subject tells it once, beside its own code:
//
//     static const Opens tracks({Entry::Track, {400, 420}}, play, edit);
class Opens {
public:
    struct Types {
        int first, last;
        Types(int only) : first(only), last(only) {}
        Types(int first, int last) : first(first), last(last) {}
    };
    using Command = void (*)(KavettaM &, int DBID);
    // Without an `edit`, editing is showing. `append` puts the object behind what is open in the editor.
    Opens(const QVector<Types> &types, Command show, Command edit = nullptr, Command append = nullptr);
    static void nothing(KavettaM &, int) {}  // of what leads elsewhere: editing would play or make something
};

// Lists and calendars that show all objects of some kinds, told beside their own code too. Code that adds or
// removes objects calls fillAgain() with their kinds, which shows the open ones anew, too.
class ShowsAll {
public:
    ShowsAll(int type, void (*fill)(KavettaM &));
};
void fillAgain(KavettaM &w, const QSet<int> &types);

// What a person does with an object of the tree, whatever its kind.
namespace KVObject {

void GetDataForViewOrPlay(KavettaM &w, int EntryType, int DBID);
void ViewSelected(KavettaM &w);  // the current item of the tree, or the current search result while those are shown
// The current tree item on its editing page; with AppendMode behind the text that is open there.
void EditObj(KavettaM &w, bool AppendMode);
void Properties(KavettaM &w);  // of the current tree item
void Rename(KavettaM &w, int DBID, const QString &name);

}  // namespace KVObject
