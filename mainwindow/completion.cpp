#include "mainwindow/completion.h"

#include <QApplication>
#include <QMouseEvent>

namespace {

class ClosingClick : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject *target, QEvent *event) override {
        auto *popup = static_cast<QWidget *>(target);
        if (event->type() != QEvent::MouseButtonPress || popup->underMouse()) return false;
        const auto *press = static_cast<QMouseEvent *>(event);
        popup->hide();
        QWidget *below = QApplication::widgetAt(press->globalPos());
        if (!below) return true;
        if (below->focusPolicy() & Qt::ClickFocus) below->setFocus(Qt::MouseFocusReason);
        // The popup still gets the release.
        for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease})
            QCoreApplication::postEvent(
                below, new QMouseEvent(type, below->mapFromGlobal(press->globalPos()), press->globalPos(),
                                       press->button(), press->buttons(), press->modifiers()));
        return true;
    }
};

}  // namespace

void passClosingClick(QCompleter *completer) { completer->popup()->installEventFilter(new ClosingClick(completer)); }
