#include <QApplication>
#include <QKeyEvent>
#include <QTextBlock>
#include <QWebEngineView>

#include "editor/edit.h"
#include "mainwindow/kavettam.h"

namespace {

// Undo takes back what was typed word by word, together with the marks of the spell check, which would be steps of
// their own otherwise. Enter in an empty item ends its list.
class WritingKeys : public QObject {
public:
    explicit WritingKeys(QTextEdit *editor) : QObject(editor), editor(editor) {}

    bool eventFilter(QObject *target, QEvent *event) override {
        if (event->type() != QEvent::KeyPress || editor->isReadOnly()) return false;
        const auto *key = static_cast<QKeyEvent *>(event);
        QTextCursor caret = editor->textCursor();
        if (key->matches(QKeySequence::InsertParagraphSeparator) && caret.currentList() &&
            caret.block().length() == 1) {
            caret.beginEditBlock();
            Edit::leaveLists(caret);
            caret.endEditBlock();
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
        target->event(event);
        caret.endEditBlock();
        editor->ensureCursorVisible();
        revision = document->revision();
        position = editor->textCursor().position();
        return true;
    }

private:
    QTextEdit *editor;
    int revision = -1, position = -1;  // where the last letter left the text
};

}  // namespace

void Edit::connectWritingKeys(QTextEdit *editor) { editor->installEventFilter(new WritingKeys(editor)); }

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
