#include "editor/edit.h"

#include <QColorDialog>
#include <QFontInfo>
#include <QTextBlock>
#include <QTextList>
#include <QTextTable>

#include "editor/marked.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/layout/objecttree.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/web.h"

// In the font that surrounds it
static void insertMarked(QTextEdit *editor, const QString &text, const QString &address = {}) {
    const QTextCharFormat typing = editor->currentCharFormat();
    QTextCharFormat format;
    format.setFontFamily(typing.font().family());
    format.setFontPointSize(QFontInfo(typing.font()).pointSize());
    format.setFontWeight(85);
    format.setForeground(markedColor);
    if (!address.isEmpty()) {
        format.setAnchor(true);
        format.setAnchorHref(address);
        format.setFontUnderline(true);
    }
    editor->textCursor().insertText(text, format);
    editor->setCurrentCharFormat(typing);
    editor->setFocus();  // the user has chosen in the tree what to insert, and writes on here
}

Edit::ActiveEditor Edit::GetActiveEditor(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;

    // The focus within the window, which stays where it is while a dialog is open or has just closed
    if (w.DBOpenWentFine && gui.tabMainL->currentIndex() == w.tabDontForget && w.focusWidget() == gui.txtDF)
        return {16, gui.txtDF};

    if (gui.tabMainR->currentWidget() == gui.tabInternet) return {-2, nullptr};
    const bool isTime = gui.tabMainR->currentWidget() == gui.tabTIM;  // whichever of its tabs is in front
    const Page page = pageOf(w, isTime ? gui.stabTIMCreateEdit : shownPage(w));
    if (page.widget == gui.stabStyleMngr) return {99, gui.txtStyleMngrPreview};
    if (!page.editor) return {-1, nullptr};
    const int DBID = page.widget->whatsThis().toInt();  // 0 on an empty page
    if (page.widget != gui.stabInvoices) return {DBID, page.editor};
    QTextEdit *const editors[] = {page.editor, gui.txtCreateInvoiceDesc_4, gui.txtInvoiceViewer};
    return {DBID, editors[gui.stabInvoices->currentIndex()]};
}

QTextEdit *Edit::editorAbove(KavettaM &w, int limit) {
    const ActiveEditor active = GetActiveEditor(w);
    return active.DBID > limit ? active.txtEditor : nullptr;
}

QTextEdit *Edit::editorToWrite(KavettaM &w) {
    QTextEdit *editor = editorAbove(w);
    if (!editor || !editor->isReadOnly()) return editor;
    message(w, 3404);
    return nullptr;
}

QTextEdit *Edit::editorToFormat(KavettaM &w, int limit) {
    QTextEdit *editor = editorAbove(w, limit);
    if (editor && editor->isReadOnly()) tellOfText(w, GetMsgText(3405));
    return editor;
}

QTextCharFormat Edit::formatOf(const QTextEdit &editor) {
    QTextCursor selection = editor.textCursor();
    if (!selection.hasSelection()) return editor.currentCharFormat();
    int end = selection.selectionEnd();  // a line may be chosen with its end: the next one begins there
    while (end > selection.selectionStart() && selection.document()->findBlock(end).position() == end) --end;
    selection.setPosition(end);
    return selection.charFormat();
}

QColor Edit::askColor(KavettaM &w, const QString &title, const QBrush &now) {
    QColor first = now.style() == Qt::NoBrush ? Qt::white : now.color();
    if (first.value() == 0) first = markedColor;  // on black, all that is picked from the dialog's rainbow stays black
    QColorDialog dialog(first, &w);
    dialog.setOption(QColorDialog::DontUseNativeDialog);
    dialog.setWindowTitle(title);
    return dialog.exec() == QDialog::Accepted ? dialog.selectedColor() : QColor();
}

void Edit::ChangeTextColor(KavettaM &w) {
    QTextEdit *editor = editorToFormat(w);
    if (!editor) return;
    const QColor color = askColor(w, GetMsgText(3047), formatOf(*editor).foreground().color());
    if (color.isValid()) editor->setTextColor(color);
}

void Edit::ChangeTextBackgroundColor(KavettaM &w) {
    QTextEdit *editor = editorToFormat(w);
    if (!editor) return;
    const QColor color = askColor(w, GetMsgText(3046), formatOf(*editor).background());
    if (!color.isValid()) return;
    QTextCursor cursor = editor->textCursor();
    cursor.beginEditBlock();
    editor->setTextBackgroundColor(color);
    if (QTextTable *table = cursor.currentTable()) {
        const QTextTableCell at = table->cellAt(cursor);
        int row, rows, column, columns;
        cursor.selectedTableCells(&row, &rows, &column, &columns);
        if (row < 0) row = at.row(), rows = 1, column = at.column(), columns = 1;
        for (int i = 0; i < rows * columns; ++i) {
            QTextTableCell cell = table->cellAt(row + i / columns, column + i % columns);
            QTextCharFormat format = cell.format();
            format.setBackground(color);
            cell.setFormat(format);
        }
    }
    cursor.endEditBlock();
}

void Edit::ChangePageBackgroundColor(KavettaM &w) {
    QTextEdit *editor = editorToFormat(w);
    if (!editor) return;
    QTextFrame *page = editor->document()->rootFrame();
    QTextFrameFormat format = page->frameFormat();
    const QColor color = askColor(w, GetMsgText(3045), format.background());
    if (!color.isValid()) return;
    format.setBackground(color);
    page->setFrameFormat(format);
}

void Edit::insertLine(QTextCursor cursor) {
    const QTextBlockFormat paragraph = cursor.blockFormat();
    const QTextCharFormat typing = cursor.charFormat();
    QTextBlockFormat line;
    line.setProperty(QTextFormat::BlockTrailingHorizontalRulerWidth, QTextLength());
    cursor.beginEditBlock();
    cursor.removeSelectedText();
    if (cursor.block().length() == 1)
        cursor.setBlockFormat(line);
    else
        cursor.insertBlock(line);
    cursor.insertBlock(paragraph, typing);
    cursor.endEditBlock();
}

void Edit::keepOffLine(QTextEdit *editor) {
    const auto isLine = [](const QTextBlock &block) {
        return block.blockFormat().hasProperty(QTextFormat::BlockTrailingHorizontalRulerWidth);
    };
    const QTextDocument *document = editor->document();
    if (!document->isUndoAvailable() || document->isRedoAvailable()) return;  // a page was loaded, or a step taken back
    QTextCursor cursor = editor->textCursor();
    const QTextBlock written = cursor.block();
    if (!isLine(written)) return;
    QTextBlock block = written;  // a new paragraph made on a line is one, too
    while (isLine(block.previous())) block = block.previous();
    if (block == written && written.length() == 1) return;

    const int caret = cursor.position();
    const QTextBlockFormat line = written.blockFormat();
    QTextBlockFormat paragraph = line;
    paragraph.clearProperty(QTextFormat::BlockTrailingHorizontalRulerWidth);
    bool lineIsLeft = false;
    cursor.beginEditBlock();
    for (; block.isValid() && block.position() <= written.position(); block = block.next()) {
        if (block != written && block.length() == 1) {
            lineIsLeft = true;
            continue;
        }
        cursor.setPosition(block.position());
        cursor.setBlockFormat(paragraph);
    }
    if (!lineIsLeft) {
        cursor.movePosition(QTextCursor::EndOfBlock);
        cursor.insertBlock(line);
    }
    cursor.endEditBlock();
    cursor.setPosition(caret);
    editor->setTextCursor(cursor);
}

QTextListFormat Edit::listFormat(QTextListFormat::Style style) {
    QTextListFormat format;
    format.setStyle(style);
    if (style <= QTextListFormat::ListDecimal) format.setNumberSuffix(")");
    return format;
}

void Edit::leaveLists(QTextCursor cursor) {
    for (const QTextBlock &block : blocks(cursor))
        if (QTextList *list = block.textList()) list->remove(block);
    QTextBlockFormat atMargin;
    atMargin.setIndent(0);
    cursor.mergeBlockFormat(atMargin);
}

QTextCursor Edit::paragraphs(const QTextEdit *editor) {
    QTextCursor cursor = editor->textCursor();
    const int start = cursor.selectionStart(), end = cursor.selectionEnd();
    if (start == end || cursor.hasComplexSelection() || cursor.document()->findBlock(end).position() != end)
        return cursor;
    cursor.setPosition(start);
    cursor.setPosition(end - 1, QTextCursor::KeepAnchor);
    return cursor;
}

QVector<QTextBlock> Edit::blocks(const QTextCursor &paragraphs) {
    QVector<QTextBlock> all;
    const auto add = [&](QTextBlock block, int end) {
        for (; block.isValid() && block.position() <= end; block = block.next()) all << block;
    };
    int row, rows, column, columns;
    paragraphs.selectedTableCells(&row, &rows, &column, &columns);
    if (row < 0) add(paragraphs.document()->findBlock(paragraphs.selectionStart()), paragraphs.selectionEnd());
    for (int i = 0; row >= 0 && i < rows * columns; ++i) {
        const int atRow = row + i / columns, atColumn = column + i % columns;
        const QTextTableCell cell = paragraphs.currentTable()->cellAt(atRow, atColumn);
        if (cell.row() == atRow && cell.column() == atColumn)  // a merged one stands at several places
            add(cell.firstCursorPosition().block(), cell.lastPosition());
    }
    return all;
}

void Edit::InsertAsLink(KavettaM &w) { linkTo(w, w.KVGui.tvKavetta->currentItem()); }

void Edit::linkTo(KavettaM &w, const QTreeWidgetItem *item) {
    QTextEdit *editor = item ? editorToWrite(w) : nullptr;
    if (!editor) return;
    for (const Page &page : pages(w))
        if (page.editor == editor && page.attach) return page.attach(w, itemId(item));
    QTextCursor before(editor->document());
    before.setPosition(editor->textCursor().position());
    if (!before.atBlockStart() && before.charFormat().isAnchor()) editor->insertPlainText(" ");
    insertMarked(editor, item->text(0).simplified(), "cid:" + QString::number(itemId(item)));
}

void Edit::InsertAsURL(KavettaM &w) {
    QTextEdit *editor = editorToWrite(w);
    if (!editor) return;
    const auto enter = [&w](int label, const QString &proposal) {
        return prompt(w, GetMsgText(label), proposal, {400, 100}, QLineEdit::Normal, GetMsgText(3048));
    };
    const auto address = enter(3049, "http://");
    if (!address) return;
    const QString chosen = editor->textCursor().selectedText().section(QChar::ParagraphSeparator, 0, 0);
    const auto text = enter(3050, chosen.isEmpty() ? *address : chosen);
    if (!text) return;
    const QUrl meant = QUrl::fromUserInput(*address);
    const bool isWhole = QUrl(*address).isValid();  // not so "192.168.1.2:5000", which nobody could follow
    insertMarked(editor, *text, isWhole || !meant.isValid() ? *address : meant.toString());
    rememberOwn(w, meant);
}

void Edit::InsertDateTimeStamp(KavettaM &w) {
    const QString stamp = QLocale::c().toString(QDateTime::currentDateTime(), "yyyyMMMdd_HH:mm");
    if (QTextEdit *editor = editorToWrite(w)) insertMarked(editor, QChar(QChar::LineSeparator) + stamp);
}
