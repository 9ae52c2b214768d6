#include "editor/richtext.h"

#include <QTextBlock>
#include <QTextCursor>
#include <QTextEdit>
#include <QTextTable>

RichText::RichText(QTextEdit *editor) : QTextDocument(editor) {
    if (!editor) return;
    setDefaultFont(editor->font());
    setDocumentMargin(editor->document()->documentMargin());
}

QVariant RichText::loadResource(int type, const QUrl &name) {
    return name.scheme() == "data" ? QTextDocument::loadResource(type, name) : QVariant();
}

static bool isSafeLink(const QString &address) {
    static const QStringList schemes = {"http", "https", "ftp", "mailto", "cid"};
    return schemes.contains(QUrl(address).scheme());
}

template <class Format>
static Format withoutBackgroundImage(Format format) {
    format.clearProperty(QTextFormat::BackgroundImageUrl);
    return format;
}

QTextDocumentFragment harmless(const QString &html) {
    RichText page;
    page.setHtml(html);
    struct Piece {
        int start, end;
        QTextCharFormat format;
    };
    QVector<Piece> pieces;
    QTextCursor cursor(&page);
    for (QTextBlock block = page.begin(); block.isValid(); block = block.next()) {
        for (auto it = block.begin(); !it.atEnd(); ++it)
            pieces.prepend({it.fragment().position(), it.fragment().position() + it.fragment().length(),
                            it.fragment().charFormat()});
        cursor.setPosition(block.position());
        cursor.setBlockFormat(withoutBackgroundImage(block.blockFormat()));
        cursor.setBlockCharFormat(withoutBackgroundImage(block.charFormat()));
    }
    for (const Piece &piece : pieces) {  // from the end, where text gets shorter
        QTextCharFormat format = withoutBackgroundImage(piece.format);
        if (format.isAnchor() && !isSafeLink(format.anchorHref())) {
            format.clearProperty(QTextFormat::AnchorHref);
            format.clearProperty(QTextFormat::IsAnchor);
        }
        cursor.setPosition(piece.start);
        cursor.setPosition(piece.end, QTextCursor::KeepAnchor);
        const QString picture = QUrl(format.toImageFormat().name()).scheme();
        if (!format.isImageFormat() || picture == "cid" || picture == "data")
            cursor.setCharFormat(format);
        else
            cursor.removeSelectedText();
    }
    return QTextDocumentFragment(&page);
}
