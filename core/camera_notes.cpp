#include "core/camera_notes.h"

#include <QDataStream>
#include <QIODevice>

namespace {

const QByteArray jpeg("\xff\xd8"), notesMark("\xff\xe1");
constexpr int numbers = 10;  // the places told in the notes count from here

// With their mark and length, as they stand in the file
QByteArray notesIn(const QByteArray &photo) {
    if (!photo.startsWith(jpeg)) return {};
    QDataStream in(photo);
    in.skipRawData(jpeg.size());
    quint16 mark = 0, length = 0;
    for (int at = jpeg.size();; at += 2 + length) {
        in >> mark >> length;
        if (mark < 0xff00 || length < 2 || in.skipRawData(length - 2) != length - 2) return {};
        const QByteArray part = photo.mid(at, 2 + length);
        if (part.startsWith(notesMark) && part.mid(4, 6) == QByteArray("Exif\0\0", 6)) return part;
    }
}

// The new picture is upright already, and the small one that may follow shows the photo as it was. Nothing when they
// can't be read: they would turn the photo once more.
QByteArray forUpright(QByteArray notes) {
    const bool smallFirst = notes.mid(numbers, 2) == "II";
    QDataStream in(notes);
    in.setByteOrder(smallFirst ? QDataStream::LittleEndian : QDataStream::BigEndian);
    quint32 place = 0;
    quint16 entries = 0, entry = 0;
    in.skipRawData(numbers + 4);
    in >> place;
    if (numbers + qint64(place) > notes.size() || !in.device()->seek(numbers + qint64(place))) return {};
    for (in >> entries; entries > 0; --entries) {
        in >> entry;
        const int value = int(in.device()->pos()) + 6;
        if (in.skipRawData(10) != 10) return {};
        constexpr int howItWasHeld = 0x112;
        if (entry == howItWasHeld) notes.replace(value, 2, smallFirst ? QByteArray("\1\0", 2) : QByteArray("\0\1", 2));
    }
    const int next = int(in.device()->pos());
    return next + 4 <= notes.size() ? notes.replace(next, 4, QByteArray(4, '\0')) : QByteArray();
}

}  // namespace

QByteArray withCameraNotes(const QByteArray &changed, const QByteArray &stored) {
    return changed.startsWith(jpeg) ? jpeg + forUpright(notesIn(stored)) + changed.mid(jpeg.size()) : changed;
}
