#include <QApplication>
#include <QKeyEvent>
#include <QTextBlock>
#include <QWebEngineView>

#include "editor/edit.h"
#include "mainwindow/kavettam.h"

namespace {

// What people know from other editors and Qt's does not do
class EditorInput : public QObject {
public:
    explicit EditorInput(QTextEdit *editor) : QObject(editor), editor(editor) {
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
    // The menu that opens is for the place under the mouse: its word, its table.
    void moveCaret(const QMouseEvent &press) {
        const QTextCursor clicked = editor->cursorForPosition(press.pos()), caret = editor->textCursor();
        const bool inSelection =
            clicked.position() >= caret.selectionStart() && clicked.position() <= caret.selectionEnd();
        if (press.button() == Qt::RightButton && !inSelection) editor->setTextCursor(clicked);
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
        if (key->matches(QKeySequence::InsertParagraphSeparator) && caret.blockFormat().pageBreakPolicy()) {
            caret.beginEditBlock();
            caret.insertBlock();  // only the first of the two begins a page
            QTextBlockFormat format = caret.blockFormat();
            format.clearProperty(QTextFormat::PageBreakPolicy);
            caret.setBlockFormat(format);
            caret.endEditBlock();
            editor->setTextCursor(caret);
            editor->ensureCursorVisible();
            return true;
        }
        const QString text = key->text();
        if (text.isEmpty() || !text[0].isPrint() || key->modifiers() & (Qt::ControlModifier | Qt::MetaModifier))
            return false;

        const QTextDocument *document = editor->document();
        const bool newWord = !text[0].isSpace() && document->characterAt(caret.position() - 1).isSpace();
        if (newWord || caret.hasSelection() || document->revision() != revision || caret.position() != position)
            caret.beginEditBlock();
        else
            caret.joinPreviousEditBlock();
        static_cast<QObject *>(editor)->event(key);
        caret.endEditBlock();
        editor->ensureCursorVisible();
        revision = document->revision();
        position = editor->textCursor().position();
        return true;
    }

    QTextEdit *editor;
    int revision = -1, position = -1;  // where the last letter left the text
};

}  // namespace

void Edit::connectInput(QTextEdit *editor) { new EditorInput(editor); }

static bool isWriting(const QWidget *focus) {
    if (const auto *line = qobject_cast<const QLineEdit *>(focus)) return !line->isReadOnly();
    if (const auto *text = qobject_cast<const QTextEdit *>(focus)) return !text->isReadOnly();
    while (focus && !qobject_cast<const QWebEngineView *>(focus)) focus = focus->parentWidget();
    return focus;
}

// Ctrl+Y deletes the current tree item. Whoever presses it while writing wants to redo, which Qt's editors know on
// Linux under another key only: the window keeps it from the shortcuts and redoes itself. A web page does so on its
// own.
bool KavettaM::event(QEvent *event) {
    if (event->type() == QEvent::ShortcutOverride || event->type() == QEvent::KeyPress) {
        const auto *key = static_cast<QKeyEvent *>(event);
        QWidget *focus = QApplication::focusWidget();
        if (key->key() == Qt::Key_Y && key->modifiers() == Qt::ControlModifier && isWriting(focus)) {
            event->accept();
            if (event->type() == QEvent::ShortcutOverride) return true;
            if (auto *line = qobject_cast<QLineEdit *>(focus)) line->redo();
            if (auto *text = qobject_cast<QTextEdit *>(focus)) text->redo();
            return true;
        }
    }
    return QMainWindow::event(event);
}
