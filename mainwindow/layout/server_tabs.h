#pragma once

#include <QTabWidget>

// Tab leads from the last field of a page to the first one of the next page, so that a form of several pages can be
// filled in without the mouse.
class ServerTabs : public QTabWidget {
public:
    using QTabWidget::QTabWidget;

protected:
    bool focusNextPrevChild(bool next) override {
        QWidget *from = focusWidget();
        const int page = currentIndex() + (next ? 1 : -1);
        // Qt also asks when the focus is on a page that is being hidden: then another tab was chosen.
        if (!from->isVisible() || !currentWidget()->isAncestorOf(from) ||
            currentWidget()->isAncestorOf(neighbour(from, next)) || !widget(page))
            return QTabWidget::focusNextPrevChild(next);
        setCurrentIndex(page);
        neighbour(from, next)->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
        return true;
    }

private:
    static QWidget *neighbour(QWidget *from, bool next) {
        QWidget *to = from;
        do to = next ? to->nextInFocusChain() : to->previousInFocusChain();
        while (to != from && !(to->isVisible() && to->isEnabled() && to->focusPolicy() & Qt::TabFocus));
        return to;
    }
};
