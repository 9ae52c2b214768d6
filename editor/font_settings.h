#pragma once

#include <QString>

class Database;

// The fonts of text that has none of its own, and of what is written like on a typewriter
struct FontSettings {
    QString family, monospace;
    int size, monospaceSize;
};
FontSettings readFontSettings(Database &db);
