/*
 * Turns the command line into settings and works out two places for the window: one by the chosen
 * position, for before it is shown, and one near the top left, for when its frame is known. Both
 * use 1366 by 720, cut down to the room there is.
 */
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

static QSize windowSize(QSize room) { return QSize(1366, 720).boundedTo(room); }

QRect startGeometry(const StartSettings &settings, QRect screen) {
    QRect window(screen.topLeft(), windowSize(screen.size()));
    if (settings.ShowPosition == "ShowCentered") window.moveCenter(screen.center());
    // "ShowTopLeft" needs no step, as the rectangle starts out there.
    if (settings.ShowPosition.endsWith("Right")) window.moveRight(screen.right());
    if (settings.ShowPosition == "ShowBottomRight") window.moveBottom(screen.bottom());
    return window;
}

QRect settledGeometry(QRect screen, QMargins frame) {
    // The frame lies outside the geometry, so it comes off first. A screen of 1920 by 1040 at 0,0
    // with a title bar of 30 leaves 1920 by 1010, and the window goes to 30,90.
    const QRect room = screen.marginsRemoved(frame);
    const QSize size = windowSize(room.size()), spare = room.size() - size;
    return {room.topLeft() + QPoint(qMin(30, spare.width() / 2), qMin(60, spare.height() / 2)), size};
}
