#pragma once

#include <QEvent>
#include <QFrame>
#include <QToolButton>

// The buttons of the pages, one below the other. Where the window isn't high enough for them, their icons are small.
class PageBar : public QFrame {
public:
    using QFrame::QFrame;

    QSize minimumSizeHint() const override { return {QFrame::minimumSizeHint().width(), heightWith(small)}; }

protected:
    bool event(QEvent *event) override {
        const bool done = QFrame::event(event);
        if (event->type() == QEvent::Resize || event->type() == QEvent::LayoutRequest) {
            const int icon = height() < heightWith(large) ? small : large;
            for (QToolButton *page : pages()) page->setIconSize({icon, icon});
        }
        return done;
    }

private:
    static constexpr int small = 16, large = 24;

    QList<QToolButton *> pages() const {
        QList<QToolButton *> shown;
        for (QToolButton *button : findChildren<QToolButton *>())
            if (!button->isHidden() && button->toolButtonStyle() == Qt::ToolButtonTextUnderIcon) shown << button;
        return shown;
    }

    int heightWith(int icon) const {
        int height = QFrame::minimumSizeHint().height();
        for (const QToolButton *page : pages()) height += icon - page->iconSize().height();
        return height;
    }
};
