#pragma once

#include "core/picture_program.h"

// Every picture is read here, wherever it comes from: upright, as the camera was held, and null when it is none.
// Drawings (svg) are refused, as they can name other files, and so are pictures whose points would fill the memory.
// One that is wider than told, or has more points, is read smaller, and naturalSize() still gives its own size.
//
// Strangers send pictures, too, so a program of its own reads them. One that takes it too long is none. Throws when it
// can't be started.
QImage decodePicture(const QByteArray &data, int widest = anyWidth, qint64 mostPoints = mostPicturePoints);
// Nothing but its size, which is known at once. Null when it is none.
QImage roomFor(const QByteArray &data, int widest = anyWidth);
// Why there is nothing to show, as a sentence for the user
QString whyNoPicture(const QByteArray &data);
QImage roomForAny();  // of unknown size: most are photos
inline QSizeF naturalSize(const QImage &picture) { return QSizeF(picture.size()) / picture.devicePixelRatio(); }

inline const QString stillToCome = "StillToCome";  // the text of an image that roomFor() gave
// An image with this text stands for a picture that isn't there, and is never shown larger than it is.
inline const QString ownSizeOnly = "OwnSizeOnly";
QImage missingPicture();

// A text shows many at once, and none wider than a screen or a sheet of paper.
constexpr int widestInText = 2000;
