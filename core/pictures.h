#pragma once

#include <QImage>

// Every picture is read here, wherever it comes from: upright, as the camera was held, and null when it is none.
// Drawings (svg) are refused, as they can name other files, and so are pictures whose points would fill the memory.
QImage decodePicture(const QByteArray &data, qint64 mostPixels = 200'000'000);

// In a text, which shows many at once
constexpr qint64 mostPixelsInText = 50'000'000;
