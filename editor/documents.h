#pragma once

#include <QString>
#include <QTextFormat>
#include <optional>

class KavettaM;
class QTextEdit;

// Documents, folders and notes: one row of DocObj each, with the page as HTML.
namespace Doc {

QString GetDocDataOnly(KavettaM &w, int DBID);  // its text as HTML, or a sentence why it stays closed
void GetDocDataForMailEdit(KavettaM &w, int DBID);  // behind what is written there
// Adds the text of another page behind that of an object, which gets pictures of its own, and shows where it begins.
void append(KavettaM &w, QTextEdit *editor, const QString &html, const QTextBlockFormat &first = {});

enum class New { Document, Note, Folder };
// Asks for the title and opens the new page in the editor. Unless told, the editor's box for notes says what it is.
void CreateNewDocument(KavettaM &w, std::optional<New> kind = {});

void connectPage(KavettaM &w);

}  // namespace Doc
