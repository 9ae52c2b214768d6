#include "editor/show_html.h"

#include <QTextBlock>
#include <QTextEdit>
#include <QTextList>

#include "core/references.h"
#include "core/richtext.h"
#include "editor/fitted_pictures.h"
#include "editor/images.h"

void prepareEditor(QTextEdit *editor) {
    auto *document = new RichText(editor);
    document->setDefaultFont(editor->font());
    document->setDocumentMargin(editor->document()->documentMargin());
    fitPictures(document);
    editor->setDocument(document);
}

// The pictures come first: they are looked up while the text is set.
void showHtml(KavettaM &w, QTextEdit *page, const QString &html) {
    page->clear();                   // with the pictures that were there
    page->setCurrentCharFormat({});  // an empty page doesn't go on in the letters of the one before
    Image::InsertAsResource(w, ScanForCIDs(html), page->document());
    page->setHtml(tamed(html));
}

void showHtml(KavettaM &w, const QTextCursor &place, const QString &html) {
    Image::InsertAsResource(w, ScanForCIDs(html), place.document());
    QTextCursor(place).insertHtml(tamed(html));
}

void showHtml(KavettaM &w, const QTextCursor &place, const QTextDocumentFragment &text) {
    Image::InsertAsResource(w, ScanForCIDs(text.toHtml()), place.document());
    QTextCursor(place).insertFragment(text);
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
    RichText page(html, Pictures::Enclosed);
    useOwnSizes(page);
    // A piece of one paragraph joins the line where it is pasted. As an item of a list it would tear it.
    if (QTextList *list = page.blockCount() == 1 ? page.begin().textList() : nullptr) {
        list->remove(page.begin());
        QTextCursor(&page).setBlockFormat({});
    }
    return QTextDocumentFragment(&page);
}
