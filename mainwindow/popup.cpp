#include "mainwindow/popup.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QCursor>
#include <QMenu>
#include <QToolTip>

void popUp(QMenu *menu) {
    QToolTip::hideText();
    const QWidget *focus = QApplication::focusWidget();
    if (QApplication::mouseButtons() || !focus) return menu->popup(QCursor::pos());
    const QPoint place = focus->inputMethodQuery(Qt::ImCursorRectangle).toRect().center();
    const auto *area = qobject_cast<const QAbstractScrollArea *>(focus);
    menu->popup((area ? area->viewport() : focus)->mapToGlobal(place));
}

void popUp(QMenu *menu, QWidget *button) {
    QToolTip::hideText();
    button->setAttribute(Qt::WA_UnderMouse, false);  // the menu gets the mouse, and Qt doesn't tell the button so
    button->update();
    menu->popup(button->isVisible() ? button->mapToGlobal(button->rect().bottomLeft()) : QCursor::pos());
}
