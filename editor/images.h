#pragma once

#include <QStringList>

class KavettaM;
class QTextDocument;

namespace Image {

// Gives the document the stored pictures of these identifiers, for HTML that names them by reference.
void InsertAsResource(KavettaM &w, const QStringList &CIDList, QTextDocument *document);
QByteArray GetImageDataOnly(KavettaM &w, int DBID);  // decrypted; empty when there is none

}  // namespace Image
