// Qt writes a text as it finds it, which other programs then show in tiny or black letters, with cells and pictures
// missing. So it gets a copy that has none of what it can't write.
#include "packages/odf.h"

#include <QBuffer>
#include <QFontInfo>
#include <QTextBlock>
#include <QTextDocument>
#include <QTextDocumentWriter>
#include <QTextList>
#include <QTextTable>
#include <algorithm>
#include <memory>
#include <numeric>

#include "core/failure.h"
#include "editor/fitted_pictures.h"

namespace {

// What a sheet holds between its margins, in points of a printer. On the screen there are more of them to the inch.
constexpr double paperWidth = 482, paperHeight = 728, screenPoint = 0.75;

bool isSeen(const QBrush &brush) { return brush.style() != Qt::NoBrush && brush.color().alpha() > 0; }

void dropTransparent(QTextFormat &format) {
    for (const int property : {QTextFormat::BackgroundBrush, QTextFormat::ForegroundBrush})
        if (!isSeen(format.brushProperty(property))) format.clearProperty(property);
}

// A table within a table becomes its words.
void unfold(QTextTable &table) {
    QStringList rows;
    for (int row = 0; row < table.rows(); ++row) {
        QStringList cells;
        for (int column = 0; column < table.columns(); ++column) {
            const QTextTableCell cell = table.cellAt(row, column);
            QTextCursor words = cell.firstCursorPosition();
            words.setPosition(cell.lastPosition(), QTextCursor::KeepAnchor);
            if (cell.row() == row && cell.column() == column) cells << words.selectedText();
        }
        rows << cells.join(' ');
    }
    QTextCursor place(table.document());
    place.setPosition(table.firstPosition() - 1);
    table.removeRows(0, table.rows());
    place.insertText(QChar(QChar::LineSeparator) + rows.join(QChar(QChar::LineSeparator)));
}

// Each paragraph would become a cell.
void joinParagraphs(const QTextTableCell &cell) {
    QTextCursor cursor = cell.firstCursorPosition();
    for (;;) {
        if (QTextList *list = cursor.currentList()) {
            const QString number = list->itemText(cursor.block());
            list->remove(cursor.block());
            cursor.insertText(number + ' ');
        }
        cursor.movePosition(QTextCursor::EndOfBlock);
        if (cursor.position() >= cell.lastPosition()) return;
        cursor.deleteChar();
        cursor.insertText(QString(QChar(QChar::LineSeparator)));
    }
}

double widthOf(const QTextLength &length, double whole) {
    if (length.type() == QTextLength::PercentageLength) return length.rawValue() * whole / 100;
    return length.type() == QTextLength::FixedLength ? length.rawValue() * screenPoint : 0;
}

void setWidths(QTextTable &table) {
    QTextTableFormat format = table.format();
    const double chosen = widthOf(format.width(), paperWidth);
    double whole = chosen > 0 ? chosen : paperWidth;
    QVector<double> widths;
    for (const QTextLength &length : format.columnWidthConstraints()) widths << widthOf(length, whole);
    const double taken = std::accumulate(widths.begin(), widths.end(), 0.0);
    if (taken > 0) {
        const double rest = qMax(whole - taken, whole / 10) / qMax(1, widths.count(0));
        std::replace(widths.begin(), widths.end(), 0.0, rest);
        whole = std::accumulate(widths.begin(), widths.end(), 0.0);
    }
    const double factor = qMin(1.0, paperWidth / whole);
    QVector<QTextLength> columns;
    for (const double width : widths) columns << QTextLength(QTextLength::FixedLength, width * factor);
    format.setColumnWidthConstraints(taken > 0 ? columns : QVector<QTextLength>());
    format.setWidth(QTextLength(QTextLength::FixedLength, whole * factor));
    format.setAlignment(format.alignment() ? format.alignment() : Qt::AlignLeft);
    table.setFormat(format);
}

void prepareTables(QTextDocument &page) {
    for (QTextFrame *frame : page.rootFrame()->childFrames()) {
        auto *table = qobject_cast<QTextTable *>(frame);
        if (!table) continue;
        while (!table->childFrames().isEmpty()) {
            QTextFrame *inner = table->childFrames().first();
            while (!inner->childFrames().isEmpty()) inner = inner->childFrames().first();
            auto *innerTable = qobject_cast<QTextTable *>(inner);
            if (!innerTable) break;
            unfold(*innerTable);
        }
        for (int row = 0; row < table->rows(); ++row)
            for (int column = 0; column < table->columns(); ++column)
                if (const QTextTableCell cell = table->cellAt(row, column);
                    cell.row() == row && cell.column() == column)
                    joinParagraphs(cell);
        setWidths(*table);
    }
}

QTextCharFormat prepared(QTextCharFormat format) {
    const QFont font = format.font();
    dropTransparent(format);
    format.setFontFamily(font.family());
    format.setFontPointSize(qRound(2 * QFontInfo(font).pointSizeF()) / 2.0);
    if (font.weight() > QFont::Normal) format.setFontWeight(QFont::Bold);
    const auto place = format.verticalAlignment();  // that of a cell would lift the words off their line
    if (place != QTextCharFormat::AlignSuperScript && place != QTextCharFormat::AlignSubScript)
        format.clearProperty(QTextFormat::TextVerticalAlignment);
    if (format.anchorHref().startsWith("cid:")) format.clearProperty(QTextFormat::AnchorHref);  // leads nowhere there
    return format;
}

QTextCharFormat prepared(const QTextCursor &place, QTextImageFormat picture) {
    const QTextTable *table = place.currentTable();
    const QSizeF room = QSizeF(paperWidth / (table ? table->columns() : 1), paperHeight) / screenPoint;
    QSizeF size = pictureSize(place.document(), picture);
    if (size.width() > room.width() || size.height() > room.height()) size.scale(room, Qt::KeepAspectRatio);
    picture.setWidth(size.width());
    picture.setHeight(size.height());
    picture.setQuality(90);  // a photo needs no more
    picture.clearProperty(QTextFormat::AnchorHref);
    return picture;
}

void prepareFormats(QTextDocument &page) {
    struct Piece {
        int start, end;
        QTextCharFormat format;
    };
    QVector<Piece> pieces;
    QTextCursor cursor(&page);
    for (QTextBlock block = page.begin(); block.isValid(); block = block.next()) {
        QTextBlockFormat paragraph = block.blockFormat();
        dropTransparent(paragraph);
        cursor.setPosition(block.position());
        // The color of a cell would be missing, too.
        if (const QTextTable *table = cursor.currentTable())
            if (const QBrush color = table->cellAt(cursor).format().background(); isSeen(color))
                paragraph.setBackground(color);
        cursor.setBlockFormat(paragraph);
        for (auto i = block.begin(); !i.atEnd(); ++i) {
            const QTextFragment piece = i.fragment();
            const QTextCharFormat format = piece.charFormat();
            pieces << Piece{piece.position(), piece.position() + piece.length(),
                            format.isImageFormat() ? prepared(cursor, format.toImageFormat()) : prepared(format)};
        }
    }
    for (const Piece &piece : pieces) {
        cursor.setPosition(piece.start);
        cursor.setPosition(piece.end, QTextCursor::KeepAnchor);
        cursor.setCharFormat(piece.format);
    }
}

}  // namespace

QByteArray odfOf(QTextDocument &document) {
    // A copy, which has the pictures; by way of HTML it loses the marks of the spell check.
    const std::unique_ptr<QTextDocument> page(document.clone(&document));
    page->setHtml(document.toHtml());
    prepareTables(*page);
    prepareFormats(*page);
    QBuffer file;
    if (!QTextDocumentWriter(&file, "ODF").write(page.get())) throw Failure("The text could not be turned into ODF.");
    return file.data();
}
