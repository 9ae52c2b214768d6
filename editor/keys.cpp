#include <QApplication>
#include <QKeyEvent>
#include <QWebEngineView>

#include "mainwindow/kavettam.h"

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
