#include "editor/show_html.h"

#include <QTextBlock>
#include <QTextEdit>
#include <QTextList>
#include <QTextTable>

#include "core/references.h"
#include "editor/fitted_pictures.h"
#include "editor/images.h"
#include "mainwindow/pages.h"
#include "tree/copy.h"

void prepareEditor(QTextEdit *editor) {
    auto *document = new RichText(editor);
    document->setDefaultFont(editor->font());
    document->setDocumentMargin(editor->document()->documentMargin());
    fitPictures(document);
    editor->setDocument(document);
}

TextWithPictures readPictures(KavettaM &w, const QString &html) {
    return {html, Image::readPictures(w, namedIn(html))};
}

void showHtml(QTextEdit *page, const TextWithPictures &text) {
    auto &document = static_cast<RichText &>(*page->document());
    document.clear();
    page->setCurrentCharFormat({});  // an empty page doesn't go on in the letters of the one before
    for (const RichText::Picture &picture : text.pictures) document.addPicture(picture);  // looked up with the text
    document.setHtml(text.html);
    page->setTextCursor(QTextCursor(&document));
    document.clearUndoRedoStacks();  // nothing of the user's to take back
    document.setModified(false);
}

void showHtml(KavettaM &w, QTextEdit *page, const QString &html) {
    if (page->isReadOnly()) return showHtml(page, readPictures(w, html));
    QTextCursor all(page->document());
    all.select(QTextCursor::Document);
    showHtml(w, all, html);
    page->setTextCursor(QTextCursor(page->document()));
}

static int ownerOf(KavettaM &w, const QTextDocument *text) {
    for (const Page &page : pages(w))
        if (page.editor && page.editor->document() == text) return openObject(page.widget);
    return -1;
}

void showHtml(KavettaM &w, const QTextCursor &place, const QString &html, const Insert &insert) {
    const TextWithPictures text = readPictures(w, withOwnPictures(w, ownerOf(w, place.document()), html));
    for (const RichText::Picture &picture : text.pictures)
        static_cast<RichText *>(place.document())->addPicture(picture);
    insert(place, text.html);
}

void setWords(QTextEdit *editor, const QString &text) {
    editor->clear();  // first, or the look would change for what is chosen there
    editor->setCurrentCharFormat({});
    editor->setPlainText(text);
}

static bool isLight(const QBrush &brush, int light = 180) {
    const QColor color = brush.color();
    return brush.style() == Qt::NoBrush || 255 - (255 - qGray(color.rgb())) * color.alphaF() > light;
}

// What lies behind the words of a paragraph. The first one leaves its own behind when it joins the line where it lands.
static QBrush behind(const QTextBlock &block, const QBrush &page) {
    const QTextCursor place(block);
    QBrush found = page;
    if (const QTextTable *table = place.currentTable())
        for (const QBrush &brush : {table->format().background(), table->cellAt(place).format().background()})
            if (brush.style() != Qt::NoBrush) found = brush;
    const QBrush own = block.blockFormat().background();
    return own.style() == Qt::NoBrush || block == block.document()->begin() ? found : own;
}

// Qt shows a heading in the size of its tag, whatever size it has, until the page is stored and opened again. And light
// words of a dark page come without that: on a light one nobody could read them.
static void adaptWords(QTextDocument &page, const QBrush &around = {}, int light = 180) {
    QVector<std::pair<QTextCursor, QTextCharFormat>> changed;  // all first: what looks the same afterwards is joined
    QTextCursor words(&page);
    for (QTextBlock block = page.begin(); block.isValid(); block = block.next()) {
        const QBrush ground = behind(block, around);
        for (auto i = block.begin(); !i.atEnd(); ++i) {
            QTextCharFormat format = i.fragment().charFormat();
            const QBrush own = format.background();
            if (isLight(format.foreground(), light) && isLight(own.style() == Qt::NoBrush ? ground : own))
                format.clearForeground();
            if (format.hasProperty(QTextFormat::FontPointSize) || format.hasProperty(QTextFormat::FontPixelSize))
                format.clearProperty(QTextFormat::FontSizeAdjustment);
            if (format == i.fragment().charFormat()) continue;
            words.setPosition(i.fragment().position());
            words.setPosition(i.fragment().position() + i.fragment().length(), QTextCursor::KeepAnchor);
            changed << std::pair(words, format);
        }
        QTextCharFormat sign = block.charFormat();  // of an item, whose words take its color when it is stored
        if (!isLight(sign.foreground(), light) || !isLight(ground)) continue;
        sign.clearForeground();
        QTextCursor(block).setBlockCharFormat(sign);
    }
    for (auto &[place, format] : changed) place.setCharFormat(format);
}

void clearPageColor(QTextDocument *text) {
    QTextFrameFormat page = text->rootFrame()->frameFormat();
    if (page.background().style() == Qt::NoBrush) return;
    text->setUndoRedoEnabled(false);
    page.clearBackground();
    text->rootFrame()->setFrameFormat(page);
    adaptWords(*text);
    text->setUndoRedoEnabled(true);
}

std::unique_ptr<QTextDocument> pieceFor(const QTextCursor &place, const QString &html, Pictures pictures) {
    auto page = std::make_unique<RichText>(html, pictures);
    const QBrush ground = behind(place.block(), place.document()->rootFrame()->frameFormat().background());
    adaptWords(*page, ground, pictures == Pictures::Any ? 230 : 180);  // who chose yellow himself keeps it
    // Qt copies an item of a list with an empty paragraph before it.
    if (page->begin().length() == 1 && page->begin().next().textList()) QTextCursor(page.get()).deleteChar();
    // A piece of one paragraph joins the line where it is pasted. As an item of a list it would tear it.
    if (QTextList *list = page->blockCount() == 1 ? page->begin().textList() : nullptr) {
        list->remove(page->begin());
        QTextCursor(page.get()).setBlockFormat({});
    }
    return page;
}
