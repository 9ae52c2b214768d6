#pragma once

#include <QMargins>
#include <QRect>
#include <QString>

// What the options of the command line say; a later one overrides an earlier one.
struct StartSettings {
    QString StyleMode = "fusion";
    bool UseWidgetMode = false;
    bool HideTreeView = false;
    QString ShowPosition = "ShowCentered";
    double opacity = 1;
};

StartSettings startSettings(int argc, char **argv);

// Where the window is first shown, and where it settles: a little off the corner of the screen's free part, unless that
// would cut it off.
QRect startGeometry(const StartSettings &settings, QRect screen);
QRect settledGeometry(QRect screen, QMargins frame);  // the frame is the title bar and what the desktop adds to it
