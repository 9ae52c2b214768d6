#pragma once

#include <QEvent>
#include <QFrame>
#include <QToolButton>

// The buttons of the pages, one below the other. Their icons are as large as the window is high enough for.
class PageBar : public QFrame {
public:
    using QFrame::QFrame;

    void setLargest(int icon) {
        largest = icon;
        fit();
    }

    QSize minimumSizeHint() const override { return {QFrame::minimumSizeHint().width(), heightWith(small)}; }

protected:
    bool event(QEvent *event) override {
        const bool done = QFrame::event(event);
        if (event->type() == QEvent::Resize || event->type() == QEvent::LayoutRequest) fit();
        return done;
    }

private:
    static constexpr int small = 16, usual = 24;
    int largest = usual;

    void fit() {
        int icon = small;
        for (const int size : {usual, largest})
            if (height() >= heightWith(size)) icon = size;
        for (QToolButton *page : pages()) page->setIconSize({icon, icon});
    }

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
