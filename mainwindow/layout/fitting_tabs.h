#pragma once

#include <QTabBar>
#include <QTabWidget>

// Tabs that are all in sight: where their names don't fit beside each other, these take two lines, then smaller
// letters.
class FittingTabs : public QTabWidget {
public:
    explicit FittingTabs(QWidget *parent = nullptr) : QTabWidget(parent) { setTabBar(new Bar); }

protected:
    void resizeEvent(QResizeEvent *event) override {
        tabBar()->ensurePolished();  // the style sheet tells how wide a tab is
        if (!fit(8, 1))
            for (qreal points = 8; !fit(points, 2) && points > 5.5;) points -= 0.5;
        QTabWidget::resizeEvent(event);
    }

private:
    struct Bar : QTabBar {
        int lines = 1;
        QSize tabSizeHint(int index) const override {
            return QTabBar::tabSizeHint(index) + QSize(0, (lines - 1) * fontMetrics().lineSpacing());
        }
    };

    bool fit(qreal points, int lines) {
        auto *bar = static_cast<Bar *>(tabBar());
        bar->lines = lines;
        QFont font = bar->font();
        font.setPointSizeF(points);
        bar->setFont(font);
        const auto [before, between] = lines == 1 ? std::pair('\n', ' ') : std::pair(' ', '\n');
        for (int i = 0; i < count(); ++i) setTabText(i, tabText(i).replace(before, between));
        return bar->sizeHint().width() <= width();
    }
};
