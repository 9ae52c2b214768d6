#include "core/text_piece.h"

#include <QTextBlock>
#include <QTextDocument>
#include <QTextList>

QTextDocumentFragment pieceOf(const QTextCursor &chosen) {
    const QTextDocumentFragment selection = chosen.selection();
    if (!chosen.hasSelection() || chosen.hasComplexSelection()) return selection;
    const int start = chosen.selectionStart(), end = chosen.selectionEnd();
    const QTextBlock first = chosen.document()->findBlock(start), last = chosen.document()->findBlock(end);
    QTextDocument piece;
    piece.setUndoRedoEnabled(false);
    QTextCursor(&piece).insertFragment(selection);
    const bool isWhole = start == first.position() && end >= start + first.length() - 1;
    if (isWhole && !first.textList()) QTextCursor(&piece).setBlockFormat(first.blockFormat());
    if (last != first && end == last.position()) QTextCursor(piece.lastBlock()).setBlockFormat({});  // it stays behind
    return QTextDocumentFragment(&piece);
}

static bool isRule(const QTextBlockFormat &look) {
    return look.hasProperty(QTextFormat::BlockTrailingHorizontalRulerWidth);
}

// Words join the line where they land, and paragraphs without a look of their own an item.
static bool hasOwnLook(const QTextDocument &piece, const QTextBlock &line) {
    const QTextBlockFormat look = piece.begin().blockFormat();
    if (look.headingLevel() || isRule(look)) return true;
    if (line.textList()) return false;
    return piece.blockCount() > 1 || look.pageBreakPolicy() || look.hasProperty(QTextFormat::BlockAlignment);
}

static void giveFirstLook(const QTextBlock &first, const QTextDocument &piece, bool beginsPage) {
    QTextBlockFormat look = piece.begin().blockFormat();
    look.setObjectIndex(-1);
    look.clearBackground();
    if (beginsPage) look.setPageBreakPolicy(QTextFormat::PageBreak_AlwaysBefore);
    QTextCursor line(first);
    line.setBlockFormat(look);
    const QTextList *list = piece.begin().textList();
    if (!list) return;
    if (piece.begin().next().textList() == list && first.next().textList())
        first.next().textList()->add(first);
    else
        line.createList(list->format());
}

void insertPiece(QTextCursor &place, const QTextDocument &piece) {
    place.beginEditBlock();
    place.removeSelectedText();
    const int from = place.position();
    const bool isAtStart = place.atBlockStart(), isAtEnd = place.atBlockEnd(), isOneLine = piece.blockCount() == 1;
    const bool endsLine = piece.lastBlock().length() == 1 && !isRule(piece.lastBlock().blockFormat());
    const bool beginsPage = isAtStart && isAtEnd && place.blockFormat().pageBreakPolicy();
    QTextBlockFormat behind = place.blockFormat();
    if (!isAtStart || isAtEnd) behind.clearProperty(QTextFormat::PageBreakPolicy);  // it stands before the piece
    place.insertFragment(QTextDocumentFragment(&piece));
    if (!isOneLine && isAtStart && !isAtEnd && !endsLine)
        place.insertBlock(behind);  // paragraphs put before another don't run into it
    else if (!isOneLine && (!isAtEnd || endsLine))
        place.setBlockFormat(behind);
    const QTextBlock first = place.document()->findBlock(from);
    if (isAtStart && first.length() < piece.begin().length())  // Qt begins a list on a line of its own
        QTextCursor(first).deleteChar();
    else if (isAtStart && (isAtEnd || !isOneLine) && hasOwnLook(piece, first))
        giveFirstLook(first, piece, beginsPage);
    place.endEditBlock();
}
