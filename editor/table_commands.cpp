// Each command works on the innermost table that holds the caret.
#include <QInputDialog>
#include <QKeyEvent>
#include <QRegularExpression>
#include <QTextTable>
#include <cmath>

#include "editor/edit.h"
#include "editor/format_commands.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

namespace {

constexpr int mostColumns = 64, mostRows = 256;

struct Place {
    QTextEdit *editor = nullptr;
    QTextTable *table = nullptr;
    QTextTableCell cell;
    explicit operator bool() const { return table; }
};

Place caret(QTextEdit *editor) {
    QTextTable *table = editor ? editor->textCursor().currentTable() : nullptr;
    return {editor, table, table ? table->cellAt(editor->textCursor()) : QTextTableCell()};
}

Place caret(KavettaM &w) { return caret(Edit::editorToFormat(w)); }

// What is added to a table takes a caret at the end of a cell along. It stays with its words.
class StaysInCell {
public:
    explicit StaysInCell(const Place &at)
        : at(at), inCell(at.editor->textCursor().position() - at.cell.firstPosition()), cell(at.cell) {}
    ~StaysInCell() {
        QTextCursor caret = at.editor->textCursor();
        caret.setPosition(cell.firstPosition() + inCell);
        at.editor->setTextCursor(caret);
    }

private:
    const Place &at;
    const int inCell;
    const QTextTableCell cell;
};

// A whole number in decimal digits of any script; none when cancelled or anything else. Never above 1000.
std::optional<int> askCount(KavettaM &w, const QString &label) {
    const auto text = prompt(w, label, "2");
    if (!text || text->isEmpty()) return {};
    int count = 0;
    for (const QChar digit : *text) {
        if (digit.category() != QChar::Number_DecimalDigit) return {};
        count = qMin(10 * count + digit.digitValue(), 1000);
    }
    return count;
}

std::optional<int> askSize(KavettaM &w, const QString &label, int proposal, int most) {
    QInputDialog dialog(&w);
    dialog.setWindowTitle(w.ProgramName);
    dialog.setInputMode(QInputDialog::IntInput);
    dialog.setIntRange(1, most);
    dialog.setIntValue(proposal);
    dialog.setLabelText(label);
    dialog.resize(400, 100);
    if (dialog.exec() != QDialog::Accepted) return {};
    return dialog.intValue();
}

QTextTableFormat withBorder(QTextTableFormat format) {
    format.setBorder(1);
    format.setBorderBrush(QBrush(Qt::black));
    format.setBorderStyle(QTextFrameFormat::BorderStyle_Solid);
    if (format.cellSpacing() == 2) format.setCellSpacing(-1);
    if (format.cellPadding() == 0) format.setCellPadding(2);
    return format;
}

// Tables from office programs have lines around their cells.
QTextCharFormat withoutBorder(QTextCharFormat cell) {
    for (int property = QTextFormat::TableCellTopBorder; property <= QTextFormat::TableCellRightBorderBrush; ++property)
        cell.clearProperty(property);
    return cell;
}

void showBorders(const QTextFrame *frame) {
    for (QTextFrame *child : frame->childFrames()) {
        if (auto *table = qobject_cast<QTextTable *>(child)) table->setFormat(withBorder(table->format()));
        showBorders(child);
    }
}

class CellKeys : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject *editor, QEvent *event) override {
        if (event->type() != QEvent::KeyPress) return false;
        const int key = static_cast<QKeyEvent *>(event)->key();
        if (key != Qt::Key_Tab && key != Qt::Key_Backtab) return false;
        const Place at = caret(static_cast<QTextEdit *>(editor));
        if (!at || at.editor->isReadOnly()) return false;
        QTextCursor cursor = key == Qt::Key_Tab ? at.cell.lastCursorPosition() : at.cell.firstCursorPosition();
        cursor.movePosition(key == Qt::Key_Tab ? QTextCursor::NextCharacter : QTextCursor::PreviousCharacter);
        at.editor->setTextCursor(cursor);
        return true;
    }
};

}  // namespace

// How wide the column must be, or the words in this cell break. An address that fills half the page may do so.
static double widthOfWords(const QTextTableCell &cell) {
    constexpr double most = 300;
    const QTextTableCellFormat format = cell.format().toTableCellFormat();
    double widest = 0;
    for (auto block = cell.begin(); !block.atEnd(); ++block)
        for (auto i = block.currentBlock().begin(); !i.atEnd(); ++i) {
            const QFontMetricsF metrics(i.fragment().charFormat().font());
            for (const QString &word : i.fragment().text().split(QRegularExpression("\\s")))
                if (const double width = metrics.horizontalAdvance(word); width < most) widest = qMax(widest, width);
        }
    return widest + format.leftPadding() + format.rightPadding();
}

void Edit::fitColumns(QTextDocument *document) {
    constexpr int lines = 8;  // around the cells
    QList<QTextFrame *> frames = {document->rootFrame()};
    for (int next = 0; next < frames.size(); ++next) {
        frames += frames[next]->childFrames();
        auto *table = qobject_cast<QTextTable *>(frames[next]);
        if (!table) continue;
        QTextTableFormat format = table->format();
        QVector<QTextLength> widths = format.columnWidthConstraints();
        for (int column = 0; column < qMin(widths.size(), table->columns()); ++column) {
            if (widths[column].type() != QTextLength::FixedLength) continue;
            double needed = widths[column].rawValue();
            for (int row = 0; row < table->rows(); ++row)
                if (const QTextTableCell cell = table->cellAt(row, column); cell.columnSpan() == 1)
                    needed = qMax(needed, std::ceil(widthOfWords(cell) + 2 * format.cellPadding()) + lines);
            widths[column] = QTextLength(QTextLength::FixedLength, needed);
        }
        if (widths == format.columnWidthConstraints()) continue;
        format.setColumnWidthConstraints(widths);
        table->setFormat(format);
    }
}

void connectCellKeys(QTextEdit *editor) { editor->installEventFilter(new CellKeys(editor)); }

void KavettaM::on_btnNewTable_clicked(bool) {
    QTextEdit *editor = Edit::editorToWrite(*this);
    if (!editor) return;
    const auto rows = askSize(*this, GetMsgHTML(3165), 8, mostRows);
    if (!rows) return;
    const auto columns = askSize(*this, GetMsgHTML(3166), 4, mostColumns);
    if (!columns) return;
    QTextTableFormat format = withBorder({});
    format.setWidth(QTextLength(QTextLength::PercentageLength, 99));  // with 100, Qt may be a pixel off the page
    const QTextTable *table = editor->textCursor().insertTable(*rows, *columns, format);
    editor->setTextCursor(table->firstCursorPosition());
}

void KavettaM::on_actionAppendTableColumns_triggered(bool) {
    QTextEdit *editor = Edit::editorToFormat(*this);
    const auto count = editor ? askCount(*this, GetMsgHTML(3151)) : std::nullopt;
    if (const Place at = caret(editor); at && count) {
        const StaysInCell stays(at);
        at.table->appendColumns(qBound(1, *count, mostColumns));
    }
}

void KavettaM::on_actionAppendTableRows_triggered(bool) {
    QTextEdit *editor = Edit::editorToFormat(*this);
    const auto count = editor ? askCount(*this, GetMsgHTML(3152)) : std::nullopt;
    if (const Place at = caret(editor); at && count) {
        const StaysInCell stays(at);
        at.table->appendRows(qBound(1, *count, 64));
    }
}

void KavettaM::on_actionInsertTableColumns_triggered(bool) {
    QTextEdit *editor = Edit::editorToFormat(*this);
    const auto count = editor ? askCount(*this, GetMsgHTML(3155)) : std::nullopt;
    if (const Place at = caret(editor); at && count)
        at.table->insertColumns(at.cell.column(), *count > mostColumns ? 2 : *count);
}

void KavettaM::on_actionInsertTableRows_triggered(bool) {
    QTextEdit *editor = Edit::editorToFormat(*this);
    const auto count = editor ? askCount(*this, GetMsgHTML(3156)) : std::nullopt;
    if (const Place at = caret(editor); at && count)
        at.table->insertRows(at.cell.row(), *count > mostRows ? 2 : *count);
}

void KavettaM::on_actionRemoveTableColumns_triggered(bool) {
    if (const Place at = caret(*this)) at.table->removeColumns(at.cell.column(), 1);
}

void KavettaM::on_actionRemoveTableRows_triggered(bool) {
    if (const Place at = caret(*this)) at.table->removeRows(at.cell.row(), 1);
}

void KavettaM::on_actionMergeTableCells_triggered(bool) {
    const Place at = caret(*this);
    if (!at) return;
    QTextCursor cells = at.editor->textCursor();
    int row = -1, rows, column, columns;
    cells.selectedTableCells(&row, &rows, &column, &columns);
    if (row < 0) return;
    at.table->mergeCells(cells);
    // Still chosen, the next key would empty them and those beside them.
    at.editor->setTextCursor(at.table->cellAt(row, column).lastCursorPosition());
}

void KavettaM::on_actionSplitTableCell_triggered(bool) {
    const Place at = caret(*this);
    if (at && at.cell.columnSpan() == 1 && at.cell.rowSpan() == 1) return;
    const auto columns = at ? askCount(*this, GetMsgHTML(3158)) : std::nullopt;
    if (!columns) return;
    const int kept = qMax(1, at.cell.columnSpan() - qMax(1, *columns) + 1);  // the width of the first part
    at.table->splitCell(at.cell.row(), at.cell.column(), 1, kept);
}

void KavettaM::on_actionTableBordersHide_triggered(bool) {
    const Place at = caret(*this);
    if (!at) return;
    QTextCursor step = at.editor->textCursor();
    step.beginEditBlock();
    QTextTableFormat format = at.table->format();
    format.setBorder(0);
    at.table->setFormat(format);
    for (int row = 0; row < at.table->rows(); ++row)
        for (int column = 0; column < at.table->columns(); ++column) {
            QTextTableCell cell = at.table->cellAt(row, column);
            cell.setFormat(withoutBorder(cell.format()));
        }
    step.endEditBlock();
}

void KavettaM::on_actionTableBordersShow_triggered(bool) {
    const Place at = caret(*this);
    if (!at) return;
    QTextCursor step = at.editor->textCursor();
    step.beginEditBlock();
    showBorders(at.editor->document()->rootFrame());  // every table of the page
    step.endEditBlock();
}
