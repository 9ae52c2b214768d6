#pragma once

#include <QApplication>
#include <QProxyStyle>
#include <QStyleFactory>
#include <memory>

// The style of all windows: a click into a slider takes it there, not one step that way.
class WindowStyle : public QProxyStyle {
public:
    using QProxyStyle::QProxyStyle;

    int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
                  QStyleHintReturn *data) const override {
        if (hint == SH_Slider_AbsoluteSetButtons) return Qt::LeftButton;
        return QProxyStyle::styleHint(hint, option, widget, data);
    }
};

// The windows are drawn light. A dark desktop would give them white words on white pages otherwise.
inline void useWindowStyle(QStyle *style) {
    QApplication::setStyle(style);
    QApplication::setPalette(std::unique_ptr<QStyle>(QStyleFactory::create("fusion"))->standardPalette());
}
