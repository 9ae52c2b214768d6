#pragma once

#include <QTextDocument>
#include <QTextDocumentFragment>

class QTextEdit;

// The document of every editor. Its HTML may come from anybody, so it opens no file that the HTML names: it shows only
// the pictures that it was given (addResource) and those that the HTML holds itself. Set it as setHtml(tamed(html)).
class RichText : public QTextDocument {
public:
    explicit RichText(QTextEdit *editor = nullptr);  // in the editor's font

protected:
    QVariant loadResource(int type, const QUrl &name) override;  // Qt's printing asks for it, too
};

// Qt would give the words the look of what the caret stood in before, and a mail that of the link in the one before.
void setWords(QTextEdit *editor, const QString &text);

// What may be taken over from a web page or another program: text, formats, tables and pictures that lie in the HTML,
// but nothing that would be fetched from elsewhere when the text is shown or sent, and no link that runs something.
QTextDocumentFragment harmless(const QString &html);
