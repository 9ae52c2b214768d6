#pragma once

#include <QString>

class KavettaM;
class QTextDocument;

// Out of the database, into files that the user names. A file that exists is left as it is.

// A document or mail that is being edited. As "HTML" the files that it owns are written beside it, each under its
// number; as "ODF" it is one file for word processors.
void SaveAs(KavettaM &w, QTextDocument &pDocument, const QString &pDocTitle, int DBID, const QString &pFormat);
QString SaveAsPrepare(QString HTMLBody);  // the editor's HTML as browsers like it

// The data of a stored file, track or movie; other objects have none and are passed over. Without a folder the user is
// asked for it and for the name. False when the file was not written, say because there is one of that name.
bool SaveBinDataAs(KavettaM &w, const QString &DirName, int DBID, int tvType, const QString &DisplayName);

namespace KVObject {

// The current item of the tree, or all below it. Contacts become a card first, which stays in the tree.
void SaveAs(KavettaM &w);

}  // namespace KVObject
