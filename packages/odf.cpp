// Qt writes a text as it finds it, which other programs then show in tiny or black letters, with cells and pictures
// missing. So it gets a copy that has none of what it can't write.
#include "packages/odf.h"

#include <zlib.h>

#include <QAbstractTextDocumentLayout>
#include <QBuffer>
#include <QFontInfo>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QStyle>
#include <QTextBlock>
#include <QTextDocumentWriter>
#include <QTextList>
#include <QTextTable>
#include <QtEndian>

#include "core/failure.h"
#include "core/richtext.h"
#include "editor/fitted_pictures.h"
#include "editor/styles.h"

namespace {

// What a sheet holds between its margins, in points of a printer. On the screen there are more of them to the inch.
constexpr double paperWidth = 482, paperHeight = 728, screenPoint = 0.75;

bool isSeen(const QBrush &brush) { return brush.style() != Qt::NoBrush && brush.color().alpha() > 0; }

void dropTransparent(QTextFormat &format) {
    for (const int property : {QTextFormat::BackgroundBrush, QTextFormat::ForegroundBrush})
        if (!isSeen(format.brushProperty(property))) format.clearProperty(property);
}

// One that holds no other. Pictures are frames, too.
QTextTable *innermostTable(const QTextFrame &frame) {
    for (QTextFrame *inner : frame.childFrames()) {
        if (QTextTable *table = innermostTable(*inner)) return table;
        if (auto *table = qobject_cast<QTextTable *>(inner)) return table;
    }
    return nullptr;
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
        while (QTextTable *inner = innermostTable(*table)) unfold(*inner);
        setBorder(*table);
        // Right behind a list it would be written into it, where nobody reads it.
        QTextCursor before(&page);
        before.setPosition(table->firstPosition() - 1);
        if (!before.currentList()) continue;
        before.insertBlock();
        before.currentList()->remove(before.block());
        before.setBlockFormat({});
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
        if (block.textDirection() == Qt::RightToLeft) {  // other programs would begin it on the left
            paragraph.setLayoutDirection(Qt::RightToLeft);
            paragraph.setAlignment(QStyle::visualAlignment(Qt::RightToLeft, paragraph.alignment()));
        }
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

// Each paragraph would become a cell.
void joinParagraphs(const QTextTableCell &cell) {
    QVector<std::pair<QTextCursor, QString>> signs;  // all first: what leaves a list is counted no more
    QTextCursor cursor = cell.firstCursorPosition();
    for (QTextBlock block = cursor.block(); block.isValid() && block.position() <= cell.lastPosition();
         block = block.next())
        if (const QTextList *list = block.textList()) {
            const QTextListFormat format = list->format();
            const bool isCounted = format.style() <= QTextListFormat::ListDecimal;
            signs << std::pair(QTextCursor(block), QString(qMax(0, format.indent() - 1) * 4, QChar::Nbsp) +
                                                       (isCounted ? list->itemText(block) : "\u2022") + ' ');
        }
    for (auto &[item, sign] : signs) {
        item.currentList()->remove(item.block());
        item.insertText(sign);
    }
    for (;;) {
        cursor.movePosition(QTextCursor::EndOfBlock);
        if (cursor.position() >= cell.lastPosition()) return;
        cursor.deleteChar();
        cursor.insertText(QString(QChar(QChar::LineSeparator)), prepared(cursor.blockCharFormat()));
    }
}

void prepareCells(QTextDocument &page) {
    for (QTextFrame *frame : page.rootFrame()->childFrames()) {
        const auto *table = qobject_cast<QTextTable *>(frame);
        for (int i = 0; table && i < table->rows() * table->columns(); ++i) {
            const int row = i / table->columns(), column = i % table->columns();
            const QTextTableCell cell = table->cellAt(row, column);
            if (cell.row() == row && cell.column() == column) joinParagraphs(cell);
        }
    }
}

// The signs of Qt's lists are empty squares and touch the words, whose second line begins below the sign. And the size
// and weight of letters hold for those of Europe alone, unless the others are named, too.
QString withFullFormats(QString xml) {
    static const QRegularExpression letters("fo:(font-(?:family|size|style|weight))=(\"[^\"]*\")");
    return xml.replace("bullet-char=\"\u25a1\"", "bullet-char=\"\u25aa\"")
        .replace("bullet-char=\"\u25cf\"", "bullet-char=\"\u2022\"")
        .replace("text:space-before=",
                 "text:min-label-width=\"5mm\" text:min-label-distance=\"1mm\" text:space-before=")
        .replace(letters, "fo:\\1=\\2 style:\\1-asian=\\2 style:\\1-complex=\\2");
}

// Qt knows no headings there, from which a table of contents is made, no horizontal lines, nor which way a paragraph
// runs, and gives a pasted picture all its data as name.
QByteArray adapted(const QTextDocument &page, const QByteArray &xml) {
    QHash<QString, int> headings;  // by the names that Qt gives their formats
    QHash<QString, QString> missing;
    for (QTextBlock block = page.begin(); block.isValid(); block = block.next()) {
        const QString name = "p" + QString::number(block.blockFormatIndex());
        if (const int level = block.blockFormat().headingLevel(); level > 0) headings[name] = level;
        if (block.blockFormat().layoutDirection() == Qt::RightToLeft) missing[name] = " style:writing-mode=\"rl-tb\"";
        if (block.blockFormat().hasProperty(QTextFormat::BlockTrailingHorizontalRulerWidth))
            missing[name] = " fo:border-bottom=\"0.75pt solid #808080\"";
    }
    static const QRegularExpression changed(
        "<text:p text:style-name=\"(p[0-9]+)\"|</text:p>|draw:name=\"[^\"]*\"|"
        "<style:style style:name=\"(p[0-9]+)\" style:family=\"paragraph\">\\s*<style:paragraph-properties");
    const QString text = withFullFormats(QString::fromUtf8(xml));
    QString result;
    int done = 0, pictures = 0;
    bool isHeading = false;
    for (auto places = changed.globalMatch(text); places.hasNext();) {
        const QRegularExpressionMatch place = places.next();
        result += text.midRef(done, place.capturedStart() - done);
        done = place.capturedEnd();
        const QString style = place.captured(1), format = place.captured(2);
        if (!style.isEmpty()) isHeading = headings.contains(style);
        if (place.capturedRef().startsWith("draw:"))
            result += QString("draw:name=\"Picture%1\"").arg(++pictures);  // as the file is called
        else if (!format.isEmpty())
            result += place.captured() + missing.value(format);
        else if (!isHeading)
            result += place.capturedRef();
        else if (style.isEmpty())
            result += "</text:h>";
        else
            result +=
                QString("<text:h text:style-name=\"%1\" text:outline-level=\"%2\"").arg(style).arg(headings[style]);
    }
    return (result + text.midRef(done)).toUtf8();
}

// All at once, without the frame of a zlib file
QByteArray run(int (*step)(z_stream *, int), z_stream &stream, const QByteArray &from, qint64 room) {
    QByteArray to(int(room), Qt::Uninitialized);
    stream.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(from.data()));
    stream.avail_in = uInt(from.size());
    stream.next_out = reinterpret_cast<Bytef *>(to.data());
    stream.avail_out = uInt(to.size());
    if (step(&stream, Z_FINISH) != Z_STREAM_END) throw Failure("The text could not be turned into ODF.");
    to.truncate(int(stream.total_out));
    return to;
}

// The text is the last file in the archive that Qt makes, so the others stay where they are.
QByteArray withText(const QByteArray &archive, const std::function<QByteArray(const QByteArray &xml)> &change) {
    const auto number = [&](int place) { return int(qFromLittleEndian<quint32>(archive.constData() + place)); };
    const auto length = [&](int place) { return int(qFromLittleEndian<quint16>(archive.constData() + place)); };
    const int end = archive.size() - 22, list = number(end + 16), entry = archive.lastIndexOf("PK\1\2");
    const int file = number(entry + 42), data = file + 30 + length(file + 26) + length(file + 28);

    z_stream stream = {};
    inflateInit2(&stream, -MAX_WBITS);
    const auto endInflate = qScopeGuard([&] { inflateEnd(&stream); });
    const QByteArray text = change(run(inflate, stream, archive.mid(data, number(entry + 20)), number(entry + 24)));
    z_stream packing = {};
    deflateInit2(&packing, Z_DEFAULT_COMPRESSION, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
    const auto endDeflate = qScopeGuard([&] { deflateEnd(&packing); });
    const QByteArray packed = run(deflate, packing, text, deflateBound(&packing, uLong(text.size())));

    QByteArray header = archive.mid(file, data - file), entries = archive.mid(list);
    const auto put = [](QByteArray &bytes, int place, quint32 value) { qToLittleEndian(value, bytes.data() + place); };
    const quint32 sum = quint32(crc32(0, reinterpret_cast<const Bytef *>(text.data()), uInt(text.size())));
    for (const auto &[bytes, place] : {std::pair(&header, 14), std::pair(&entries, entry - list + 16)}) {
        put(*bytes, place, sum);
        put(*bytes, place + 4, quint32(packed.size()));
        put(*bytes, place + 8, quint32(text.size()));
    }
    put(entries, entries.size() - 6, quint32(file + header.size() + packed.size()));
    return archive.left(file) + header + packed + entries;
}

}  // namespace

QByteArray odfOf(const KavettaM &w, RichText &document) {
    const auto page = document.copy(document.toHtml());  // without the marks of the spell check
    StyleMngr::findHeadings(w, *page);
    prepareTables(*page);
    prepareFormats(*page);
    setWidths(*page);
    prepareCells(*page);  // last: its lines belong to the width of a column one by one
    QBuffer file;
    if (!QTextDocumentWriter(&file, "ODF").write(page.get())) throw Failure("The text could not be turned into ODF.");
    return withText(file.data(), [&](const QByteArray &xml) { return adapted(*page, xml); });
}
