// Qt writes a text as it finds it, which other programs then show in tiny or black letters, with cells and pictures
// missing. So it gets a copy that has none of what it can't write.
#include "packages/odf.h"

#include <QAbstractTextDocumentLayout>
#include <QBuffer>
#include <QFontInfo>
#include <QTextBlock>
#include <QTextDocumentWriter>
#include <QTextList>
#include <QTextTable>

#include "core/failure.h"
#include "core/richtext.h"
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

// The lines around the cells, which Qt writes only if they are those of the table
void setBorder(QTextTable &table) {
    QTextTableFormat format = table.format();
    for (int row = 0; row < table.rows(); ++row)
        for (int column = 0; column < table.columns(); ++column) {
            const QTextTableCellFormat cell = table.cellAt(row, column).format().toTableCellFormat();
            const double line =
                qMax(qMax(cell.topBorder(), cell.bottomBorder()), qMax(cell.leftBorder(), cell.rightBorder()));
            if (line <= format.border()) continue;
            format.setBorder(line);
            format.setBorderStyle(QTextFrameFormat::BorderStyle_Solid);
            format.setBorderBrush(Qt::black);
        }
    if (format.border() > 0) format.setCellPadding(qMax(2.0, format.cellPadding()));
    table.setFormat(format);
}

// Where each column begins, and where the last one ends
QVector<double> edges(const QTextTable &table) {
    const QAbstractTextDocumentLayout *layout = table.document()->documentLayout();
    const QRectF frame = layout->frameBoundingRect(const_cast<QTextTable *>(&table));
    QVector<double> left(table.columns() + 1, frame.right());
    for (int row = 0; row < table.rows(); ++row)
        for (int column = 0; column < table.columns(); ++column) {
            const QTextTableCell cell = table.cellAt(row, column);
            if (cell.row() != row || cell.column() != column) continue;
            const QRectF words = layout->blockBoundingRect(cell.firstCursorPosition().block());
            left[column] = qMin(left[column], words.left());
        }
    const double padding = left[0] - frame.left();
    for (int column = table.columns() - 1; column >= 0; --column)
        left[column] = qMin(left[column] - padding, left[column + 1] - 1);
    return left;
}

// Other programs don't look at the words to learn how wide a column must be: it gets what it has here on such paper.
void setWidths(QTextDocument &page) {
    page.setDocumentMargin(0);
    page.setTextWidth(paperWidth / screenPoint);
    QVector<std::pair<QTextTable *, QVector<double>>> tables;  // all first: each change lays the page out again
    for (QTextFrame *frame : page.rootFrame()->childFrames())
        if (auto *table = qobject_cast<QTextTable *>(frame)) tables << std::pair(table, edges(*table));
    for (const auto &[table, edge] : tables) {
        const double whole = (edge.last() - edge.first()) * screenPoint, factor = qMin(1.0, paperWidth / whole);
        QVector<QTextLength> columns;
        for (int i = 1; i < edge.size(); ++i)
            columns << QTextLength(QTextLength::FixedLength, (edge[i] - edge[i - 1]) * screenPoint * factor);
        QTextTableFormat format = table->format();
        format.setColumnWidthConstraints(columns);
        format.setWidth(QTextLength(QTextLength::FixedLength, whole * factor));
        format.setAlignment(format.alignment() ? format.alignment() : Qt::AlignLeft);
        table->setFormat(format);
    }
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
        setBorder(*table);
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

QByteArray odfOf(RichText &document) {
    const auto page = document.copy(document.toHtml());  // without the marks of the spell check
    prepareTables(*page);
    prepareFormats(*page);
    setWidths(*page);
    QBuffer file;
    if (!QTextDocumentWriter(&file, "ODF").write(page.get())) throw Failure("The text could not be turned into ODF.");
    return file.data();
}
