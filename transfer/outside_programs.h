#pragma once

#include <QStringList>

class Database;

// The desktop's own way for all usual files, as the settings page lists programs: ".pdf -> /usr/bin/xdg-open"
QStringList defaultPrograms();
QStringList listedPrograms(Database &db);  // those of the settings, or the usual ones
bool opensOutside(int type);               // whether objects of this kind are opened in other programs
