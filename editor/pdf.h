#pragma once

#include <QByteArray>
#include <QPageSize>

class KavettaM;
class QTextEdit;

namespace PDF {

// What the page on the right shows, as a PDF. That of a text is stored below the text's item in the tree; that of a web
// page goes into the temporary folder. "_none_" takes the size from the title, where "_A3" means A3.
void Writer(KavettaM &w, const QString &PaperSize);

// The editor's text, or the part that the user has selected.
QByteArray Render(const QTextEdit &editor, QPageSize::PageSizeId size, const QString &title);

}  // namespace PDF
