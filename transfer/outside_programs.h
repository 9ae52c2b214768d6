#pragma once

#include <QStringList>

// The desktop's own way for all usual files, as the settings page lists programs: ".pdf -> /usr/bin/xdg-open"
QStringList defaultPrograms();
bool opensOutside(int type);  // whether objects of this kind are opened in other programs
