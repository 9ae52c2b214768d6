#pragma once

#include "core/database.h"

// Stores a small object without a file of its own, such as a bookmark or a playlist, and gives its identifier. Text is
// stored as UTF-8. Its owner is the images' root, wherever the tree shows it.
qint64 SaveBinData(Database &db, const QString &binDisplayName, const QString &binFileName, int binType,
                   const QString &binFormatType, const QByteArray &binData);
