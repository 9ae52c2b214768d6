#pragma once

#include <QByteArray>

// What a camera notes in a photo besides the picture: when and where it was taken, and with what. A photo that was
// changed gets those of the stored one. Stands as it is when either isn't a JPEG, or there are none.
QByteArray withCameraNotes(const QByteArray &changed, const QByteArray &stored);
