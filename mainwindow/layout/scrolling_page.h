#pragma once

#include <QApplication>
#include <QLayout>
#include <QScrollArea>
#include <QTextEdit>

// Where the window is too low for all fields of a page, they can be scrolled in place of covering each other.
class ScrollingPage : public QScrollArea {
public:
    static void make(QWidget *page) { new ScrollingPage(page); }
    ~ScrollingPage() override { qApp->disconnect(this); }  // its fields go later, and the keyboard moves on

    QSize minimumSizeHint() const override {
        return {widget()->layout()->minimumSize().width(), QScrollArea::minimumSizeHint().height()};
    }

protected:
    bool eventFilter(QObject *fields, QEvent *event) override {
        if (event->type() == QEvent::LayoutRequest) updateGeometry();  // they may need more room beside each other
        return QScrollArea::eventFilter(fields, event);
    }

private:
    struct Fields : QWidget {
        using QWidget::QWidget;
        // Columns get narrower in place of a second bar.
        QSize minimumSizeHint() const override { return {0, layout()->minimumSize().height()}; }
    };

    explicit ScrollingPage(QWidget *page) : QScrollArea(page) {
        auto *fields = new Fields(this);
        fields->setLayout(page->layout());
        setWidget(fields);
        for (auto *text : fields->findChildren<QTextEdit *>())  // they get lower before anything is scrolled
            text->setSizeAdjustPolicy(AdjustToContentsOnFirstShow);
        fields->setAutoFillBackground(false);
        viewport()->setAutoFillBackground(false);
        setWidgetResizable(true);
        setFrameShape(NoFrame);
        setFocusPolicy(Qt::NoFocus);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        // Where the next key writes, it is seen. Nothing moves away from under a click.
        connect(qApp, &QApplication::focusChanged, this, [this](QWidget *, QWidget *now) {
            if (now && isAncestorOf(now) && !QGuiApplication::mouseButtons()) ensureWidgetVisible(now);
        });
        auto *whole = new QVBoxLayout(page);
        whole->setContentsMargins(0, 0, 0, 0);
        whole->addWidget(this);
    }
};
