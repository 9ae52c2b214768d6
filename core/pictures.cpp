#include "core/pictures.h"

#include <QBuffer>
#include <QDataStream>
#include <QImageReader>
#include <QSet>
#include <QtEndian>

#include "core/paths.h"

namespace {

// A TIFF may come in tiles. Each is unpacked whole, however small the picture is.
bool hasHugeTiles(const QByteArray &tiff) {
    QDataStream file(tiff);
    file.setByteOrder(tiff.startsWith('I') ? QDataStream::LittleEndian : QDataStream::BigEndian);
    quint16 version, count, tag, type, few;
    quint32 start, number, value;
    file.skipRawData(2);
    file >> version >> start;
    if (version != 42 || !file.device()->seek(start)) return true;  // the other version is for gigabytes
    for (file >> count; count > 0 && !file.atEnd(); --count) {
        file >> tag >> type >> number;
        if (type == 3) {
            file >> few;
            file.skipRawData(2);
            value = few;
        } else {
            file >> value;
        }
        const bool isSide = tag == 322 || tag == 323;
        if (isSide && value > 4096) return true;
    }
    return false;
}

// A file may hold far more than the picture whose size it tells. Gives it without that, or nothing.
QByteArray harmless(QByteArray file) {
    const QByteArray png = "\x89PNG\r\n\x1a\n";
    // The sizes in an icon file say nothing about a PNG in it.
    if (file.startsWith(QByteArray("\0\0\1\0", 4)) && file.contains(png)) file.remove(0, file.indexOf(png));
    if (file.startsWith(png)) {
        // Packed remarks of a few letters unfold to megabytes. Nobody reads them here, so they get a name that nobody
        // knows.
        for (qint64 part = png.size(); part + 8 < file.size();
             part += 12 + qint64(qFromBigEndian<quint32>(file.constData() + part)))
            if (const QByteArray name = file.mid(int(part) + 4, 4); name == "zTXt" || name == "iTXt")
                file[int(part) + 7] = 'x';
    } else if (file.startsWith("\xff\xd8")) {
        const int mostScans = 100;               // each takes as long as the whole picture
        const QByteArray scan("\xff\xda\0", 3);  // with a part of its length: phones put a film behind a photo
        if (file.count(scan) > mostScans) return {};
    } else if ((file.startsWith("II") || file.startsWith("MM")) && hasHugeTiles(file)) {
        return {};
    }
    return file;
}

// A picture whose size was read, and nothing else yet
struct Begun {
    QBuffer buffer;
    QImageReader reader{&buffer};
    QSize size;         // as it will be read; none when it may not be
    double factor = 1;  // of its own size
    bool isTooLarge = false;

    Begun(const QByteArray &data, int widest) {
        static const QSet<QByteArray> formats = {"bmp", "gif", "ico", "jpeg", "png", "tiff", "webp"};
        constexpr qint64 mostPixels = 200'000'000;
        buffer.setData(harmless(data));
        if (!formats.contains(reader.format())) return;
        const QSize stored = reader.size();
        isTooLarge = qint64(stored.width()) * stored.height() > mostPixels;
        if (!stored.isValid() || isTooLarge) return;
        reader.setAutoTransform(true);
        const bool lies = reader.transformation() & QImageIOHandler::TransformationRotate90;
        size = stored;
        if (const int width = lies ? stored.height() : stored.width(); width > widest) {
            factor = double(widest) / width;
            size = (stored * factor).expandedTo({1, 1});
            reader.setScaledSize(size);
        }
        if (lies) size.transpose();
    }
};

}  // namespace

QImage decodePicture(const QByteArray &data, int widest) {
    Begun begun(data, widest);
    if (!begun.size.isValid()) return {};
    QImage picture = begun.reader.read();
    picture.setDevicePixelRatio(begun.factor);
    return picture;
}

QString whyNoPicture(const QByteArray &data) {
    return Begun(data, widestInText).isTooLarge
               ? "It has more than 200 million points. Export it and open it in another program."
               : "It is empty, damaged or of a kind that Kavetta doesn't know.";
}

static QImage room(QSize size) {
    QImage room(size, QImage::Format_Mono);
    room.setText(stillToCome, "yes");
    return room;
}

QImage roomFor(const QByteArray &data, int widest) {
    const Begun begun(data, widest);
    if (!begun.size.isValid()) return {};
    QImage picture = room(begun.size);
    picture.setDevicePixelRatio(begun.factor);
    return picture;
}

QImage roomForAny() { return room({widestInText, widestInText * 3 / 4}); }

QImage missingPicture() {
    static const QImage icon = [] {
        QImage file(GetKavettaPath() + "images/treeview/_image.png");
        if (file.isNull()) file = QImage(1, 1, QImage::Format_Mono);  // anything: for none, Qt opens files
        file.setText(ownSizeOnly, "yes");
        return file;
    }();
    return icon;
}
