#pragma once

#include "core/database.h"

// Every table of a database, defined once

void createTable(Database &db, const QString &table);  // if it is missing

// Replaces a table of settings by a new one with this row, or without any. The old one stays if that fails.
void saveSettings(Database &db, const QString &table, const Values &row);

void createIndexes(Database &db);  // those that are missing, with their tables
void dropIndexes(Database &db);
void addStyles(Database &db);  // the usual ones, once for each database

// New database files; on failure none is left behind. The first has the bare root items, the second is a copy of the
// template in the program folder, with icons, an introduction and usual settings.
void createEmptyDatabase(const QString &file);
void createDatabaseFromTemplate(const QString &file);

// Gets ahead of all identifiers in a file of somebody else: a new object with the number of an old one would overwrite
// it.
void raiseCounter(Database &db);

void giveNumber(Database &db);  // its own, when the file is a copy of the template that nobody has opened yet

// Who opens a database sees the document of one of these titles. In older ones it has the second, and so has that of
// somebody who writes an introduction of his own.
inline const QString introductionTitle = "Welcome to Kavetta", ownIntroductionTitle = "AboutThisDB";

QString templateFile();                  // "kvdbinit.dat" in the program folder
void copyTemplate(const QString &file);  // over an empty file, for packages
void createTemplate(const QString &file, const QString &iconFolder, const QString &introduction,
                    const QByteArray &dictionary);
