#include "launcher/placement.h"

StartSettings startSettings(int argc, char **argv) {
    StartSettings settings;
    for (int i = 0; i < argc; ++i) {
        const QString option = argv[i];
        if (option == "--UseWidgetMode") settings.UseWidgetMode = true;
        if (option == "--HideTreeView") settings.HideTreeView = true;
        for (const char *position : {"ShowTopRight", "ShowBottomRight", "ShowTopLeft", "ShowCentered"})
            if (option == QString("--") + position) settings.ShowPosition = position;
        for (const char *style : {"fusion", "gtk2", "kde"})
            if (option == QString("--") + style) settings.StyleMode = style;
        for (const auto &[name, opacity] : {std::pair("--UseTransparacy1", 0.9), std::pair("--UseTransparacy2", 0.8),
                                            std::pair("--UseTransparacy3", 0.7), std::pair("--UseTransparacy4", 1.0)})
            if (option == name) settings.opacity = opacity;
    }
    return settings;
}

QRect startGeometry(const StartSettings &settings, QSize screen) {
    const int right = screen.width() - 1366, bottom = screen.height() - 720;
    const auto half = [](int space) { return space >= 0 ? space / 2 : (space - 1) / 2; };  // towards the top left
    int x = 0, y = 0;
    if (settings.ShowPosition == "ShowCentered") x = half(right), y = half(bottom);
    if (settings.ShowPosition.endsWith("Right")) x = right;
    if (settings.ShowPosition == "ShowBottomRight") y = bottom;
    return {x, y, 1366, 720};
}

QRect settledGeometry(QSize screen) {
    const int frame = 24, y = qBound(frame, screen.height() - 720, 60);
    return {qBound(0, screen.width() - 1366, 30), y, 1366, qMin(720, screen.height() - y)};
}
