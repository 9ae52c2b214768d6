#pragma once

#include <QString>
#include <optional>

class KavettaM;

// Documents, folders and notes: one row of DocObj each, with the page as HTML.
namespace Doc {

QString GetDocDataOnly(KavettaM &w, int DBID);  // empty when there is none; "PasswdDidNotMatch" when it can't be read
// Puts the page into the editor, or behind the page that is there. False when there is no such page or it can't be
// read: the editor then still holds what it held.
bool GetDocDataForEdit(KavettaM &w, int DBID, bool AppendMode);
void GetDocDataForView(KavettaM &w, int DBID, bool InvoiceMode);
void GetDocDataForMailEdit(KavettaM &w, int DBID);

// Asks for the title of a new folder (flgCreateNewFolder), a note (when the editor's box for notes is ticked) or a
// document, and opens it in the editor.
void CreateNewDocument(KavettaM &w);
void SaveDoc(KavettaM &w);  // what the editor holds

bool isChanged(KavettaM &w);  // the page in the editor, since it was stored
// Lets the user save the page in the editor if that has changes which are not stored. False when it is to stay open.
bool mayLeavePage(KavettaM &w);

}  // namespace Doc
