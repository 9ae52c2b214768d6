/*
 * Turns what the user has in view into a PDF. Writer is the way in. A web page goes to the engine,
 * which prints on its own and reports by a signal, and only then is the file imported. A text goes
 * through Render, which lays out a copy on the chosen paper, fits pictures and tables, moves
 * headings and prints into memory. Writer then encrypts the result if the text is secret, and
 * stores it below the text's item.
 */
#include "editor/pdf.h"

#include <QAbstractTextDocumentLayout>
#include <QBuffer>
#include <QEventLoop>
#include <QPdfWriter>
#include <QTextBlock>
#include <QTextTable>
#include <QTimer>
#include <memory>

#include "core/database.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/paths.h"
#include "core/richtext.h"
#include "core/text_piece.h"
#include "editor/edit.h"
#include "editor/fitted_pictures.h"
#include "encryption/encryption.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "transfer/watched_folder.h"
#include "tree/tree.h"

namespace {

struct Paper {
    const char *name;
    QPageSize::PageSizeId size;
};

// An exact name wins over the title. Any other name, such as _none_, leads to the markers in the
// title, and without one of those to A4.
QPageSize::PageSizeId paperOf(const QString &PaperSize, const QString &title) {
    for (const Paper &paper : std::initializer_list<Paper>{{"A1", QPageSize::A1},
                                                           {"A2", QPageSize::A2},
                                                           {"A3", QPageSize::A3},
                                                           {"A3Extra", QPageSize::A3Extra},
                                                           {"A4", QPageSize::A4},
                                                           {"A4Plus", QPageSize::A4Plus},
                                                           {"A4Extra", QPageSize::A4Extra},
                                                           {"B1", QPageSize::B1},
                                                           {"B2", QPageSize::B2},
                                                           {"B3", QPageSize::B3},
                                                           {"B4", QPageSize::B4},
                                                           {"Folio", QPageSize::Folio},
                                                           {"Ledger", QPageSize::Ledger},
                                                           {"Legal", QPageSize::Legal},
                                                           {"LegalExtra", QPageSize::LegalExtra},
                                                           {"USLetter", QPageSize::Letter},
                                                           {"USLetterPlus", QPageSize::LetterPlus},
                                                           {"USLetterExtra", QPageSize::LetterExtra},
                                                           {"Tabloid", QPageSize::Tabloid},
                                                           {"TabloidExtra", QPageSize::TabloidExtra}})
        if (PaperSize == paper.name) return paper.size;
    // The first marker in this order decides, not the first in the title: "Plan_A4_A2" gives A2.
    // Case counts, so _a3 is no marker.
    for (const Paper &marker : std::initializer_list<Paper>{{"_A2", QPageSize::A2},
                                                            {"_A3", QPageSize::A3},
                                                            {"_A4", QPageSize::A4},
                                                            {"_A5", QPageSize::A5},
                                                            {"_USLetter", QPageSize::Letter}})
        if (title.contains(marker.name)) return marker.size;
    return QPageSize::A4;
}

// A table may be as wide as the user made it. Where its words need more room than the paper has, all gets smaller.
void fitTables(QTextDocument &pages) {
    // Kept from the start, because the loop at the end changes the page size and multiplies this
    // one each time.
    const QSizeF paper = pages.pageSize();
    const auto isTooWide = [&] {
        return pages.documentLayout()->documentSize().width() > pages.pageSize().width() + 1;
    };
    if (!isTooWide()) return;
    QVector<QTextFrame *> frames = {pages.rootFrame()};
    // The list grows while it is walked, so tables inside tables get their turn, too.
    for (int i = 0; i < frames.size(); ++i) {
        frames += frames[i]->childFrames().toVector();
        auto *table = qobject_cast<QTextTable *>(frames[i]);
        if (!table) continue;
        QTextTableFormat format = table->format();
        // The widths of the table and of its columns both give way, so that the columns can share
        // the width of the page.
        format.setWidth(QTextLength(QTextLength::PercentageLength, 100));
        format.clearColumnWidthConstraints();
        table->setFormat(format);
    }
    constexpr int smallest = 4;  // a quarter of the size: nobody reads less
    // A larger page holds more, and printing shrinks it to the paper: at a factor of 1.21 the
    // letters come out at about 83 percent. Both sides grow alike, so the page keeps its shape.
    // The last factor tried is about 3.8, after 14 steps; what is still too wide then stays so.
    for (double factor = 1.1; isTooWide() && factor < smallest; factor *= 1.1) pages.setPageSize(paper * factor);
}

// Older pages have headings that are known by their letters alone.
bool isHeading(const QTextBlock &block) {
    // An empty paragraph has to drop out here, since the letters are read from its first piece
    // below.
    if (!block.isValid() || block.textList() || QTextCursor(block).currentTable() || block.begin().atEnd())
        return false;
    if (block.blockFormat().headingLevel() > 0) return true;
    // Only the first piece of the paragraph is judged. With a default of 10 points, bold letters
    // of 14 make a heading; bold ones of 10 don't, unless a tag adjusts their size upwards.
    const QTextCharFormat letters = block.begin().fragment().charFormat();
    const double usual = block.document()->defaultFont().pointSizeF();
    return letters.fontWeight() > QFont::Normal &&
           (letters.fontPointSize() > usual || letters.intProperty(QTextFormat::FontSizeAdjustment) > 0);
}

// A heading at the foot of a page goes to the next one, where its text begins.
void keepHeadings(QTextDocument &pages) {
    // Counts pages from 0 by the first line, not by the top of the block, since a line without
    // room moves down within its block. On pages 1000 high, a top of 980 and a line at 30 make
    // 1010, which is page 1.
    const auto pageOf = [&](const QTextBlock &block) {
        const double top = pages.documentLayout()->blockBoundingRect(block).top();  // this also lays out its lines
        const double line = block.layout()->lineCount() ? block.layout()->lineAt(0).y() : 0;
        return int((top + line) / pages.pageSize().height());
    };
    // From front to back, since a break moves what follows it, and later headings must be measured
    // where they then stand.
    for (QTextBlock block = pages.begin(); block.isValid(); block = block.next()) {
        if (!isHeading(block)) continue;
        // Headings in a row move as one: the break goes before the first, and its page is compared
        // with that of the text after the last.
        const QTextBlock heading = block;
        while (isHeading(block.next())) block = block.next();
        const QTextBlock text = block.next();
        if (!text.isValid() || pageOf(heading) == pageOf(text)) continue;
        const QTextBlockFormat before = heading.blockFormat();
        QTextBlockFormat format = before;
        format.setPageBreakPolicy(QTextFormat::PageBreak_AlwaysBefore);
        QTextCursor(heading).setBlockFormat(format);
        if (pageOf(heading) != pageOf(text)) QTextCursor(heading).setBlockFormat(before);  // a picture fills that page
    }
}

// A break before the first paragraph, with which a selected part may begin, would leave an empty
// page in front.
void beginOnFirstPage(QTextDocument &pages) {
    QTextBlockFormat format = pages.begin().blockFormat();
    format.clearProperty(QTextFormat::PageBreakPolicy);
    QTextCursor(&pages).setBlockFormat(format);
}

// The text as it is stored, which tells whether it is encrypted, and with which password
QByteArray storedText(KavettaM &w, int DBID) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    const Kind &kind = kindOf(item ? itemType(item) : int(Entry::Document));
    Database db(w.DBName);
    return kind.html.isEmpty() ? QByteArray() : valueOf(db, kind, DBID, kind.html).toByteArray();
}

void writeWebPage(KavettaM &w) {
    QWebEnginePage *page = w.GetActiveWeb().second->page();
    const QString file = freePath(tmpDir(), fileName(page->title(), ".pdf"));
    // Lives until the printing is reported or the page is gone, as the page owns it. The
    // connection ends with it, and so does the wait below.
    const QPointer<QObject> once = new QObject(page);
    QObject::connect(page, &QWebEnginePage::pdfPrintingFinished, once, [=, &w](const QString &path, bool written) {
        if (path != file) return;
        // Not deleted at once: the function that is running belongs to the connection that would
        // go with it.
        once->deleteLater();
        guard(w, [&] {
            if (!written) throw Failure("The web page could not be saved as a PDF.");
            importWhenWritten(w, file);
        });
    });
    // Returns before the file is written, so the connection has to stand by now.
    page->printToPdf(file, QPageLayout(QPageSize(QPageSize::A4), QPageLayout::Portrait, {}));
    message(w, 3114);

    // Led to another address the engine would forget the file, so the user's next command waits for it.
    if (!once) return;
    const BusyCursor busy;
    QEventLoop printing;
    QObject::connect(once, &QObject::destroyed, &printing, &QEventLoop::quit);
    QTimer::singleShot(20000, &printing, &QEventLoop::quit);  // a page may hang
    // A PDF that is finished after the 20 seconds is still imported while the page lives, as the
    // connection stays.
    printing.exec(QEventLoop::ExcludeUserInputEvents);
}

}  // namespace

void PDF::Writer(KavettaM &w, const QString &PaperSize) {
    if (!w.DBOpenWentFine) return;
    KVTree::WhereAmI(w);
    if (w.KVGui.tabMainR->currentWidget() == w.KVGui.tabInternet) return writeWebPage(w);
    const Edit::ActiveEditor active = Edit::GetActiveEditor(w);
    const Page page = pageOf(w, shownPage(w));
    const bool isOfPage = page.finished && active.DBID == openObject(page.widget);  // and not what is written beside it
    const QTextEdit *editor = isOfPage ? page.finished(w) : Edit::editorAbove(w);
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, active.DBID);
    if (!item || !editor) return;
    const QString title = FileSanatize(withoutSign(item->text(0)));
    QByteArray pdf = Render(*editor, paperOf(PaperSize, title), title);
    const QByteArray text = storedText(w, active.DBID);
    bool isSecret = Encrypt::isEncrypted(text);
    // A tick on the page is enough, even where the stored text is still plain.
    for (const Page &page : pages(w)) isSecret |= page.editor == editor && Encrypt::isTicked(page);
    // Taken before the encryption: binSize is to tell the length of the PDF, not that of the
    // encrypted bytes.
    const int size = pdf.size();
    if (isSecret) pdf = Encrypt::EncryptData(pdf, Encrypt::passwordOf(w, text));
    const int file = AddFileToTree(w, itemId(item), fileName(title, ".pdf"), pdf, "_pdf.png");
    if (isSecret) Database(w.DBName).update("binObj", {"binID", file}, {{"binSize", size}});
}

QByteArray PDF::Render(const QTextEdit &editor, QPageSize::PageSizeId size, const QString &title) {
    QBuffer file;
    file.open(QBuffer::WriteOnly);
    QPdfWriter printer(&file);
    printer.setTitle(title);
    printer.setPageLayout({QPageSize(size), QPageLayout::Portrait, {10, 10, 10, 10}, QPageLayout::Millimeter});

    // By way of HTML the copy loses the marks of the spell check.
    const BusyCursor busy;
    const QTextCursor cursor = Edit::chosen(editor);
    // The cast needs an editor whose document is a RichText. All changes below are made to the
    // copy.
    const auto pages = static_cast<RichText *>(editor.document())
                           ->copy(cursor.hasSelection() ? pieceOf(cursor).toHtml() : editor.toHtml());
    beginOnFirstPage(*pages);
    fitPictures(pages.get());
    // The paper in the document's own units, or the text would be printed at another size than it has.
    pages->documentLayout()->setPaintDevice(editor.viewport());
    // At 96 dots per inch, the 538 points between the margins of an A4 page become about 718
    // units.
    pages->setPageSize(printer.pageLayout().paintRect(QPageLayout::Point).size() * editor.logicalDpiX() / 72);
    // This may enlarge the pages and so move their breaks; headings can only be placed after it.
    fitTables(*pages);
    keepHeadings(*pages);
    pages->print(&printer);
    return file.data();
}
