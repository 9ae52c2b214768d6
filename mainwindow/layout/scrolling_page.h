#pragma once

#include <QLayout>
#include <QScrollArea>

// Where the window is too low for all fields of a page, they can be scrolled in place of covering each other.
class ScrollingPage : public QScrollArea {
public:
    static void make(QWidget *page) { new ScrollingPage(page); }

    QSize minimumSizeHint() const override {
        return {widget()->layout()->minimumSize().width(), QScrollArea::minimumSizeHint().height()};
    }

private:
    struct Fields : QWidget {
        using QWidget::QWidget;
        // Columns get narrower, and texts lower, before anything is scrolled.
        QSize minimumSizeHint() const override { return {0, layout()->minimumSize().height()}; }
        int heightForWidth(int width) const override { return layout()->minimumHeightForWidth(width); }
    };

    explicit ScrollingPage(QWidget *page) : QScrollArea(page) {
        auto *fields = new Fields(this);
        fields->setLayout(page->layout());
        setWidget(fields);
        fields->setAutoFillBackground(false);
        viewport()->setAutoFillBackground(false);
        setWidgetResizable(true);
        setFrameShape(NoFrame);
        setFocusPolicy(Qt::NoFocus);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        auto *whole = new QVBoxLayout(page);
        whole->setContentsMargins(0, 0, 0, 0);
        whole->addWidget(this);
    }
};
