#include "editor/richtext.h"

#include <QTextEdit>

#include "core/html.h"
#include "core/pictures.h"
#include "editor/fitted_pictures.h"

RichText::RichText(QTextEdit *editor) : QTextDocument(editor) {
    if (!editor) return;
    setDefaultFont(editor->font());
    setDocumentMargin(editor->document()->documentMargin());
    fitPictures(this);
}

QVariant RichText::loadResource(int type, const QUrl &name) {
    if (type != ImageResource) return QString();
    if (name.scheme() == "data") {
        const QByteArray address = name.toEncoded(), data = address.mid(address.indexOf(',') + 1);
        const bool isBase64 = address.left(address.indexOf(',')).endsWith(";base64");
        const QByteArray bytes = QByteArray::fromPercentEncoding(data);
        const QImage picture = decodePicture(isBase64 ? QByteArray::fromBase64(bytes) : bytes, widestInText);
        if (!picture.isNull()) {
            addResource(type, name, picture);
            return picture;
        }
    }
    // Without any, Qt would open the file of that name.
    static const QImage missing(":/qt-project.org/styles/commonstyle/images/file-16.png");
    return missing;
}

void setWords(QTextEdit *editor, const QString &text) {
    editor->clear();  // first, or the look would change for what is chosen there
    editor->setCurrentCharFormat({});
    editor->setPlainText(text);
}

QTextDocumentFragment harmless(const QString &html) {
    RichText page;
    page.setHtml(tamed(html, Pictures::Enclosed));
    return QTextDocumentFragment(&page);
}
