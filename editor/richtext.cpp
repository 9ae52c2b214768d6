#include "editor/richtext.h"

#include <QTextBlock>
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

// Qt shows a heading in the size of its tag, whatever size it has, until the page is stored and opened again.
static void useOwnSizes(QTextDocument &page) {
    QVector<std::pair<QTextCursor, QTextCharFormat>> headings;  // all first: what looks the same afterwards is joined
    for (QTextBlock block = page.begin(); block.isValid(); block = block.next())
        for (auto i = block.begin(); !i.atEnd(); ++i) {
            QTextCharFormat format = i.fragment().charFormat();
            const bool hasSize =
                format.hasProperty(QTextFormat::FontPointSize) || format.hasProperty(QTextFormat::FontPixelSize);
            if (!hasSize || !format.hasProperty(QTextFormat::FontSizeAdjustment)) continue;
            format.clearProperty(QTextFormat::FontSizeAdjustment);
            QTextCursor words(&page);
            words.setPosition(i.fragment().position());
            words.setPosition(i.fragment().position() + i.fragment().length(), QTextCursor::KeepAnchor);
            headings << std::pair(words, format);
        }
    for (auto &[words, format] : headings) words.setCharFormat(format);
}

QTextDocumentFragment harmless(const QString &html) {
    RichText page;
    page.setHtml(tamed(html, Pictures::Enclosed));
    useOwnSizes(page);
    return QTextDocumentFragment(&page);
}
