#pragma once

#include <QImage>
#include <limits>

// What the window and Taskpicture, which reads pictures for it, tell each other. Both run on the same computer, so the
// bytes go as they are.

struct PictureQuestion {
    qint64 length;      // of the file, which follows
    qint64 mostPoints;  // one that has more is read smaller,
    int widest;         // as is one that is wider
    bool isSizeEnough;
};

struct PictureAnswer {
    QSize own, size;  // upright; its own one alone when it isn't read, and none when it is no picture
    QImage::Format format;
    int colors, dotsPerMeterX, dotsPerMeterY;
    int profile;  // the length of what tells how its colors are meant
    // The colors of its table follow, the profile and the points.
};

constexpr int anyWidth = std::numeric_limits<int>::max();
constexpr qint64 mostPicturePoints = 200'000'000;  // more would fill the memory
inline qint64 pointsOf(QSize size) { return qint64(size.width()) * size.height(); }
