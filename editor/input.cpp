#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QScrollBar>
#include <QTextBlock>
#include <QTextTable>
#include <QWebEngineView>

#include "editor/edit.h"
#include "editor/marked.h"
#include "editor/styles.h"
#include "mainwindow/kavettam.h"

namespace {

// How the words around a link or a stamp look; without any, as that does, but plain
QTextCharFormat besideMarked(const QTextCursor &caret) {
    QTextCharFormat look = caret.charFormat();
    look.clearProperty(QTextFormat::ForegroundBrush);
    look.setFontWeight(QFont::Normal);
    look.setFontUnderline(false);
    const QTextBlock block = caret.block();
    bool found = false;
    for (auto i = block.begin(); !i.atEnd(); ++i) {
        const QTextCharFormat format = i.fragment().charFormat();
        if (isMarked(format) || format.isImageFormat()) continue;
        if (found && i.fragment().position() >= caret.position()) break;
        found = true;
        look = format;
    }
    for (const int property : {QTextFormat::IsAnchor, QTextFormat::AnchorHref, QTextFormat::AnchorName})
        look.clearProperty(property);
    return look;
}

// Qt would let what is written at the end of a link or a stamp, or before one that begins the paragraph, join it.
void leaveMarked(QTextEdit *editor) {
    const QTextCursor caret = editor->textCursor();
    if (editor->isReadOnly() || caret.hasSelection() || !isMarked(editor->currentCharFormat())) return;
    const auto formatAt = [&](int position) {
        const QTextBlock block = caret.block();
        for (auto i = block.begin(); !i.atEnd(); ++i)
            if (i.fragment().contains(position)) return i.fragment().charFormat();
        return QTextCharFormat();
    };
    const QTextCharFormat before = formatAt(caret.position() - 1), after = formatAt(caret.position());
    const bool within = isMarked(before) && isMarked(after) && before.anchorHref() == after.anchorHref();
    if (!within) editor->setCurrentCharFormat(besideMarked(caret));
}

bool isChosen(const QTextCursor &selection, const QTextCursor &place) {
    int row, rows, column, columns;
    selection.selectedTableCells(&row, &rows, &column, &columns);
    if (row < 0) return place.position() >= selection.selectionStart() && place.position() <= selection.selectionEnd();
    const QTextTableCell cell = selection.currentTable()->cellAt(place);
    return cell.isValid() && cell.row() >= row && cell.row() < row + rows && cell.column() >= column &&
           cell.column() < column + columns;
}

// Tab at the beginning of an item, or with several chosen, puts it below the one above, Shift+Tab takes it back. In a
// table both lead from cell to cell.
int levelStep(const QKeyEvent &key, const QTextCursor &caret) {
    if (!caret.currentList() || caret.currentTable()) return 0;
    if (key.key() == Qt::Key_Backtab) return -1;
    const QTextDocument &text = *caret.document();
    const bool several = text.findBlock(caret.selectionStart()) != text.findBlock(caret.selectionEnd());
    return key.key() == Qt::Key_Tab && (several || (caret.atBlockStart() && !caret.hasSelection())) ? +1 : 0;
}

void removePageBreak(QTextCursor &caret) {
    QTextBlockFormat format = caret.blockFormat();
    format.clearProperty(QTextFormat::PageBreakPolicy);
    caret.setBlockFormat(format);
}

// What people know from other editors and Qt's does not do
class EditorInput : public QObject {
public:
    EditorInput(KavettaM &w, QTextEdit *editor) : QObject(editor), w(w), editor(editor) {
        editor->installEventFilter(this);
        editor->viewport()->installEventFilter(this);
    }

    bool eventFilter(QObject *target, QEvent *event) override {
        const bool isKey = event->type() == QEvent::KeyPress && target == editor;
        const bool isMouse = event->type() == QEvent::MouseButtonPress && target != editor;
        if (!(isKey || isMouse) || editor->isReadOnly()) return false;
        if (isMouse) moveCaret(*static_cast<QMouseEvent *>(event));
        return isKey && write(static_cast<QKeyEvent *>(event));
    }

private:
    // The menu that opens is for the place under the mouse: its word, its table. What was clicked can be seen, but Qt
    // shows the whole line, and one with a photo may be higher than the page, which would jump away.
    void moveCaret(const QMouseEvent &press) {
        const auto stay = [this, top = editor->verticalScrollBar()->value()] {
            editor->verticalScrollBar()->setValue(top);
        };
        const QTextCursor clicked = editor->cursorForPosition(press.pos());
        if (press.button() == Qt::RightButton && !isChosen(editor->textCursor(), clicked))
            editor->setTextCursor(clicked);
        stay();
        QMetaObject::invokeMethod(this, stay, Qt::QueuedConnection);  // before anything is drawn
    }

    // Enter in an empty item ends its list. Undo takes back what was typed word by word, together with the marks of the
    // spell check, which would be steps of their own otherwise.
    bool write(QKeyEvent *key) {
        QTextCursor caret = editor->textCursor();
        if (key->matches(QKeySequence::InsertParagraphSeparator) && caret.currentList() &&
            caret.block().length() == 1) {
            caret.beginEditBlock();
            Edit::leaveLists(caret);
            caret.endEditBlock();
            return true;
        }
        if (const int step = levelStep(*key, caret); step && !editor->tabChangesFocus()) {
            Edit::indent(editor, step);
            return true;
        }
        if (key->matches(QKeySequence::InsertParagraphSeparator) && StyleMngr::endHeading(w, *editor)) return true;
        if (key->matches(QKeySequence::InsertParagraphSeparator) && caret.blockFormat().pageBreakPolicy()) {
            caret.beginEditBlock();
            caret.insertBlock();  // only the first of the two begins a page
            removePageBreak(caret);
            caret.endEditBlock();
            editor->setTextCursor(caret);
            editor->ensureCursorVisible();
            return true;
        }
        if (key->key() == Qt::Key_Backspace && !caret.hasSelection() && caret.atBlockStart() &&
            caret.blockFormat().pageBreakPolicy()) {
            removePageBreak(caret);
            return true;
        }
        const QString text = key->text();
        if (text.isEmpty() || !text[0].isPrint() || key->modifiers() & (Qt::ControlModifier | Qt::MetaModifier))
            return false;

        const QTextDocument *document = editor->document();
        const bool isBlank = text[0].isSpace();
        const bool goesOn = !caret.hasSelection() && document->revision() == revision && caret.position() == position;
        const bool newWord = hasWord && !isBlank && document->characterAt(caret.position() - 1).isSpace();
        if (newWord || !goesOn) {
            caret.beginEditBlock();
            hasWord = false;
        } else {
            caret.joinPreviousEditBlock();
        }
        hasWord |= !isBlank;
        static_cast<QObject *>(editor)->event(key);
        caret.endEditBlock();
        editor->ensureCursorVisible();
        revision = document->revision();
        position = editor->textCursor().position();
        return true;
    }

    KavettaM &w;
    QTextEdit *editor;
    int revision = -1, position = -1;  // where the last letter left the text
    bool hasWord = false;              // nobody sees a blank that is taken back alone
};

}  // namespace

void Edit::connectInput(KavettaM &w, QTextEdit *editor) {
    new EditorInput(w, editor);
    const auto leave = [editor] { leaveMarked(editor); };
    QObject::connect(editor, &QTextEdit::cursorPositionChanged, editor, leave);
    QObject::connect(editor, &QTextEdit::currentCharFormatChanged, editor, leave);  // End pressed at the end does that
}

// The line in which the user writes, also that of a date or a list
static QLineEdit *lineOf(QWidget *focus) {
    const bool hasLine = qobject_cast<QAbstractSpinBox *>(focus) || qobject_cast<QComboBox *>(focus);
    return hasLine ? focus->findChild<QLineEdit *>() : qobject_cast<QLineEdit *>(focus);
}

static bool isText(const QWidget *focus) {
    return qobject_cast<const QTextEdit *>(focus) || qobject_cast<const QPlainTextEdit *>(focus);
}

static bool isWriting(QWidget *focus) {
    if (const QLineEdit *line = lineOf(focus)) return !line->isReadOnly();
    if (isText(focus)) return !focus->property("readOnly").toBool();
    while (focus && !qobject_cast<const QWebEngineView *>(focus)) focus = focus->parentWidget();
    return focus;
}

// Ctrl+Y deletes what is marked in the tree, once for each press, however long it is held. Whoever presses it while
// writing wants to redo, which Qt's editors know on Linux under another key only: the window keeps it from the
// shortcuts and redoes itself. A web page does so on its own.
bool KavettaM::event(QEvent *event) {
    if (event->type() == QEvent::ShortcutOverride || event->type() == QEvent::KeyPress) {
        const auto *key = static_cast<QKeyEvent *>(event);
        QWidget *focus = QApplication::focusWidget();
        if (key->key() == Qt::Key_Y && key->modifiers() == Qt::ControlModifier &&
            (key->isAutoRepeat() || isWriting(focus))) {
            event->accept();
            if (event->type() == QEvent::ShortcutOverride) return true;
            if (QLineEdit *line = lineOf(focus)) line->redo();
            if (isText(focus) && isWriting(focus)) QMetaObject::invokeMethod(focus, "redo");
            return true;
        }
    }
    return QMainWindow::event(event);
}
