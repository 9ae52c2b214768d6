#include "core/track_tags.h"

#include <QFile>
#include <QTextCodec>
#include <QtEndian>
#include <algorithm>
#include <cstdio>
#include <memory>
#include <zlib.h>

namespace KavettaL1 {

namespace {

// A few kilobytes can be made to unfold to gigabytes. No honest tag comes near these limits.
constexpr qint64 maxInflated = 64 << 20;
constexpr int maxPieces = 1 << 16;

// By their numbers, from 0.
const QList<QByteArray> _genres =
    QByteArray(
        "Blues|Classic Rock|Country|Dance|Disco|Funk|Grunge|Hip - Hop|Jazz|Metal|New Age|Oldies|Other|Pop|R&B|Rap|"
        "Reggae|Rock|Techno|Industrial|Alternative|Ska|Death Metal|Pranks|Soundtrack|Euro - Techno|Ambient|"
        "Trip - Hop|Vocal|Jazz + Funk|Fusion|Trance|Classical|Instrumental|Acid|House|Game|Sound Clip|Gospel|Noise|"
        "Alt Rock|Bass|Soul|Punk|Space|Meditative|Instrumental Pop|Instrumental Rock|Ethnic|Gothic|Darkwave|"
        "Techno - Industrial|Electronic|Pop - Folk|Eurodance|Dream|Southern Rock|Comedy|Cult|Gangsta Rap|Top 40|"
        "Christian Rap|Pop / Funk|Jungle|Native American|Cabaret|New Wave|Psychedelic|Rave|Showtunes|Trailer|Lo - Fi|"
        "Tribal|Acid Punk|Acid Jazz|Polka|Retro|Musical|Rock & Roll|Hard Rock|Folk|Folk / Rock|National Folk|Swing|"
        "Fast - Fusion|Bebob|Latin|Revival|Celtic|Bluegrass|Avantgarde|Gothic Rock|Progressive Rock|Psychedelic Rock|"
        "Symphonic Rock|Slow Rock|Big Band|Chorus|Easy Listening|Acoustic|Humour|Speech|Chanson|Opera|Chamber Music|"
        "Sonata|Symphony|Booty Bass|Primus|Porn Groove|Satire|Slow Jam|Club|Tango|Samba|Folklore|Ballad|Power Ballad|"
        "Rhythmic Soul|Freestyle|Duet|Punk Rock|Drum Solo|A Cappella|Euro - House|Dance Hall|Goa|Drum & Bass|"
        "Club - House|Hardcore|Terror|Indie|BritPop|Afro-Punk|Polsk Punk|Beat|Christian Gangsta Rap|Heavy Metal|"
        "Black Metal|Crossover|Contemporary Christian|Christian Rock|Merengue|Salsa|Thrash Metal|Anime|JPop|Synthpop")
        .split('|');

const struct {
    const char *name;
    QList<QByteArray> ids;  // the first that has something to say counts
} _simpleDataMapping[] = {
    {"album", {"TALB", "TAL", "v1album", "TOAL"}},
    {"comment", {"COMM", "COM", "v1comment"}},
    {"performer", {"TPE1", "TP1", "v1performer", "TOPE"}},
    {"title", {"TIT2", "TT2", "v1title"}},
    {"track", {"TRCK", "TRK", "v1track"}},
    {"year", {"TYER", "TYE", "v1year"}},
    {"genre", {"TCON", "TCO", "v1genre"}},
};

qint64 _getInteger(const QByteArray &bytes) {
    qint64 number = 0;
    for (char byte : bytes) number = number * 256 + uchar(byte);
    return number;
}

// Seven bits a byte. Writers that use the eighth are taken at their word.
qint64 _getSyncSafeInt(const QByteArray &bytes) {
    qint64 number = 0;
    for (char byte : bytes) number = number * 128 + uchar(byte);
    return number;
}

bool _isValidId(const QByteArray &id) {
    return std::all_of(id.begin(), id.end(), [](char c) { return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9'); });
}

bool isComment(const Frame &frame) { return frame.id == "COMM" || frame.id == "COM"; }

bool hasValue(const Frame &frame) { return !std::holds_alternative<std::monostate>(frame.value); }

bool isEmpty(const FrameValue &value) {
    return std::visit(
        [](const auto &v) {
            if constexpr (std::is_same_v<decltype(v), const std::monostate &>)
                return true;
            else
                return v.isEmpty();
        },
        value);
}

// Qt's own stops at the first zero.
QString fromLatin1(const QByteArray &bytes) { return QString::fromLatin1(bytes.constData(), bytes.size()); }

// None when the bytes are no UTF-8.
std::optional<QString> fromUtf8(const QByteArray &bytes) {
    QTextCodec::ConverterState state(QTextCodec::IgnoreHeader);
    const QString text = QTextCodec::codecForName("UTF-8")->toUnicode(bytes.constData(), bytes.size(), &state);
    if (state.invalidChars || state.remainingChars) return {};
    return text;
}

std::optional<QString> fromUtf16(QByteArray bytes, bool bigEndian) {
    if (bytes.size() % 2) return {};
    if (!bigEndian && (bytes.startsWith("\xff\xfe") || bytes.startsWith("\xfe\xff"))) {
        bigEndian = bytes.startsWith('\xfe');
        bytes.remove(0, 2);
    }
    QString text(bytes.size() / 2, Qt::Uninitialized);
    if (bigEndian)
        qFromBigEndian<quint16>(bytes.constData(), text.size(), text.data());
    else
        qFromLittleEndian<quint16>(bytes.constData(), text.size(), text.data());
    return text.isValidUtf16() ? std::optional(text) : std::nullopt;
}

// By the byte that opens a text frame; none when the bytes are not in that encoding.
std::optional<QString> decode(char encoding, const QByteArray &bytes) {
    switch (encoding) {
        case 0:
            return fromLatin1(bytes);
        case 1:
            return fromUtf16(bytes, false);
        case 2:
            return fromUtf16(bytes, true);
        case 3:
            return fromUtf8(bytes);
    }
    return {};
}

// Old tags don't tell their encoding.
QString readable(const QByteArray &bytes) { return fromUtf8(bytes).value_or(fromLatin1(bytes)); }

// Encoding, language, description and text. The frame's value is a guess at the text that fails for UTF-8 and UTF-16.
QString commentText(const QByteArray &rawData) {
    if (rawData.isEmpty()) return {};
    const char encoding = rawData[0];
    const bool wide = encoding == 1 || encoding == 2;
    int end = rawData.indexOf('\0', 4);
    if (wide)
        for (end = 4; end + 1 < rawData.size() && (rawData[end] || rawData[end + 1]);) end += 2;
    QByteArray bytes = rawData.mid(end < 0 ? 4 : end + (wide ? 2 : 1));
    if (wide && bytes.size() % 2) bytes.chop(1);
    const QString text = decode(encoding, bytes).value_or(wide ? QString() : readable(bytes));
    return text.section(QChar(0), 0, 0);
}

template <class String, class Char>
String withoutOuterZeros(const String &string, Char zero) {
    int begin = 0, end = string.size();
    while (begin < end && string.at(begin) == zero) ++begin;
    while (end > begin && string.at(end - 1) == zero) --end;
    return string.mid(begin, end - begin);
}

QString quoted(const QByteArray &bytes) {
    QString text = "'";
    for (char c : bytes) {
        if (c == '\'' || c == '\\')
            text += QString("\\") + c;
        else if (c >= ' ' && c <= '~')
            text += c;
        else
            text += QString("\\x%1").arg(uchar(c), 2, 16, QChar('0'));
    }
    return text + "'";
}
QString quoted(const QString &text) { return "'" + QString(text).replace("\\", "\\\\").replace("'", "\\'") + "'"; }

template <class Strings>
QString listed(const Strings &strings) {
    QStringList texts;
    for (const auto &string : strings) texts += quoted(string);
    return "[" + texts.join(", ") + "]";
}

QString shown(std::monostate) { return "None"; }
QString shown(bool flag) { return flag ? "true" : "false"; }
QString shown(qint64 number) { return QString::number(number); }
QString shown(const QByteArray &bytes) { return quoted(bytes); }
QString shown(const QString &text) { return quoted(text); }
QString shown(const QStringList &texts) { return listed(texts); }
QString shown(const QList<QByteArray> &strings) { return listed(strings); }

// "{size: 5, flags: 0}": the fields that are there.
class Fields {
public:
    template <class Value>
    Fields &add(const char *name, const Value &value) {
        fields += QString("%1: %2").arg(name, shown(value));
        return *this;
    }
    template <class Value>
    Fields &add(const char *name, const std::optional<Value> &value) {
        return value ? add(name, *value) : *this;
    }
    QString text() const { return "{" + fields.join(", ") + "}"; }

private:
    QStringList fields;
};

QString textForm(const Header &header) {
    return Fields()
        .add("majorVersion", qint64(header.majorVersion))
        .add("revision", qint64(header.revision))
        .add("flags", qint64(header.flags))
        .add("size", header.size)
        .add("bUnsynchronized", header.bUnsynchronized)
        .add("bExperimental", header.bExperimental)
        .add("bFooter", header.bFooter)
        .add("bCompressed", header.bCompressed)
        .text();
}

QString textForm(const Frame &frame) {
    Fields fields;
    fields.add("id", frame.id)
        .add("size", frame.size)
        .add("flags", qint64(frame.flags))
        .add("rawData", frame.rawData)
        .add("bTagAlterPreserve", frame.bTagAlterPreserve)
        .add("bFileAlterPreserve", frame.bFileAlterPreserve)
        .add("bReadOnly", frame.bReadOnly)
        .add("bCompressed", frame.bCompressed)
        .add("bEncrypted", frame.bEncrypted)
        .add("bInGroup", frame.bInGroup)
        .add("decompressedSize", frame.decompressedSize)
        .add("encryptionMethod", frame.encryptionMethod)
        .add("groupid", frame.groupid)
        .add("bUnsynchronized", frame.bUnsynchronized)
        .add("datalen", frame.datalen);
    if (hasValue(frame)) std::visit([&](const auto &value) { fields.add("value", value); }, frame.value);
    return fields.text();
}

}  // namespace

TrackTags readTrackTags(QIODevice &file) {
    try {
        const Reader tag(file);
        // A comment becomes the notes of the track, where a stranger's HTML could lead to files of the user's.
        const QString comment = tag.text("comment").left(100'000);
        return {tag.text("performer"), tag.text("title"), tag.text("album"), tag.text("genre"),
                comment.contains('<') ? comment.toHtmlEscaped() : comment};
    } catch (const std::exception &) {
        return {};
    }
}

Reader::Reader(const QString &path) {
    QFile input(path);
    if (!input.open(QIODevice::ReadOnly)) throw Failure(path + ": " + input.errorString());
    file = &input;
    _readId3();
    file = nullptr;
}

Reader::Reader(QIODevice &input) : file(&input) {
    _readId3();
    file = nullptr;
}

void Reader::_readId3() {
    const QByteArray start = _readFile(10);
    if (start.size() < 10) return;
    if (!start.startsWith("ID3")) return _readId3v1();

    header.emplace();
    header->majorVersion = uchar(start[3]);
    header->revision = uchar(start[4]);
    header->flags = uchar(start[5]);
    header->size = bytesLeft = _getSyncSafeInt(start.mid(6));
    switch (header->majorVersion) {
        case 2:
            _readFrame = &Reader::_readFrame_rev2;
            break;
        case 3:
            _readFrame = &Reader::_readFrame_rev3;
            break;
        case 4:
            _readFrame = &Reader::_readFrame_rev4;
            break;
        default:
            throw Id3Error(QString("Unsupported major version: %1").arg(header->majorVersion));
    }
    _interpretFlags();
    (this->*_readExtHeader)();
    while (bytesLeft > 0) {
        std::optional<Frame> frame = (this->*_readFrame)();
        if (!frame) break;  // padding
        _interpret(*frame);
        _addFrame(*frame);
    }
}

void Reader::_interpretFlags() {
    const int flags = header->flags, version = header->majorVersion;
    header->bUnsynchronized = flags & 0x80;
    if (version == 2) {
        if (flags & 0x40) header->bCompressed = true;
        return;
    }
    if (flags & 0x40) _readExtHeader = version == 3 ? &Reader::_readExtHeader_rev3 : &Reader::_readExtHeader_rev4;
    header->bExperimental = flags & 0x20;
    header->bFooter = version == 4 && flags & 0x10;
}

void Reader::_readExtHeader_rev3() { _readBytes(_getInteger(_readBytes(4, "rev3ehlen")), "rev3ehdata"); }

void Reader::_readExtHeader_rev4() { _readBytes(_getSyncSafeInt(_readBytes(4, "rev4ehlen")) - 4, "rev4ehdata"); }

std::optional<QByteArray> Reader::_readId(int length, const char *desc) {
    const QByteArray id = _readBytes(length, desc);
    if (id.size() == length && _isValidId(id)) return id;
    _unreadBytes(id.size());
    return {};
}

std::optional<Frame> Reader::_readFrame_rev2() {
    if (bytesLeft < 6) return {};
    const auto id = _readId(3, "rev2id");
    if (!id) return {};
    Frame frame;
    frame.id = *id;
    frame.size = _getInteger(_readBytes(3, "rev2len"));
    frame.rawData = _readBytes(frame.size, "rev2data");
    return frame;
}

std::optional<Frame> Reader::_readFrame_rev3() {
    if (bytesLeft < 10) return {};
    const auto id = _readId(4, "rev3id");
    if (!id) return {};
    const QByteArray head = _readBytes(6, "rev3head");
    Frame frame;
    frame.id = *id;
    frame.size = _getInteger(head.left(4));
    const int flags = int(_getInteger(head.mid(4)));
    frame.flags = qint16(flags);
    frame.bTagAlterPreserve = flags & 0x8000;
    frame.bFileAlterPreserve = flags & 0x4000;
    frame.bReadOnly = flags & 0x2000;
    frame.bCompressed = flags & 0x0080;
    frame.bEncrypted = flags & 0x0040;
    frame.bInGroup = flags & 0x0020;

    qint64 count = frame.size;
    if (frame.bCompressed) {
        frame.decompressedSize = _getInteger(_readBytes(4, "decompsize"));
        count -= 4;
    }
    if (frame.bEncrypted) {
        frame.encryptionMethod = _readBytes(1, "encrmethod");
        --count;
    }
    if (frame.bInGroup) {
        frame.groupid = _readBytes(1, "groupid");
        --count;
    }
    frame.rawData = _readBytes(count, "rev3data");
    return frame;
}

std::optional<Frame> Reader::_readFrame_rev4() {
    if (bytesLeft < 10) return {};
    const auto id = _readId(4, "rev4id");
    if (!id) return {};
    const QByteArray head = _readBytes(6, "rev4head");
    Frame frame;
    frame.id = *id;
    frame.size = _getSyncSafeInt(head.left(4));
    const int flags = int(_getInteger(head.mid(4)));
    frame.flags = qint16(flags);
    frame.bTagAlterPreserve = flags & 0x4000;
    frame.bFileAlterPreserve = flags & 0x2000;
    frame.bReadOnly = flags & 0x1000;
    frame.bInGroup = flags & 0x0040;
    frame.bCompressed = flags & 0x0008;
    frame.bEncrypted = flags & 0x0004;
    frame.bUnsynchronized = bool(flags & 0x0002);

    qint64 count = frame.size;
    if (frame.bInGroup) {
        frame.groupid = _readBytes(1, "groupid");
        --count;
    }
    if (frame.bEncrypted) {
        frame.encryptionMethod = _readBytes(1, "encrmethod");
        --count;
    }
    if (flags & 0x0001) {
        frame.datalen = _getSyncSafeInt(_readBytes(4, "datalen"));
        count -= 4;
    }
    frame.rawData = _readBytes(count, "rev3data");
    return frame;
}

void Reader::_interpret(Frame &frame) {
    QByteArray &raw = frame.rawData;
    if (raw.isEmpty()) return;
    if (frame.bCompressed) raw = _inflate(raw);

    const auto setList = [&](const auto &value, auto zero) {
        _count(value.count(zero));
        frame.value = value.split(zero);
    };
    const auto setText = [&](const auto &text, auto zero) {
        const auto value = withoutOuterZeros(text, zero);
        if (value.contains(zero))
            setList(value, zero);
        else
            frame.value = value;
    };
    if (frame.id.startsWith('T')) {
        if (raw.isEmpty()) throw Id3Error(QString("Empty text (%1)").arg(QString(frame.id)));
        if (uchar(raw[0]) > 3)
            setText(raw.mid(1), '\0');
        else if (const auto text = decode(raw[0], raw.mid(1)))
            setText(*text, QChar(0));
        else
            throw Failure(QString("Broken text (%1)").arg(QString(frame.id)));
    } else if (frame.id.startsWith('W')) {
        const QByteArray value = withoutOuterZeros(raw, '\0');
        if (frame.id == "WXXX")
            setList(value, '\0');
        else
            frame.value = value;
    } else if (frame.id == "CDM") {
        if (!raw.startsWith('z'))
            throw Id3Error(QString("Unknown CDM compression: %1").arg(uchar(raw.at(0)), 2, 16, QChar('0')));
        raw = _inflate(raw.mid(5));
    } else if (isComment(frame)) {
        // Behind the second zero byte: in ISO-8859-1 these are the encoding and the end of the description.
        const int second = raw.indexOf('\0', raw.indexOf('\0') + 1);
        const int begin = second < 0 ? 1 : second + 1;
        QByteArray text = raw;
        if (begin < raw.size()) {
            text = raw.mid(begin);
            if (text.endsWith('\0')) text.chop(1);
        }
        frame.value = text;
    }
}

void Reader::_readId3v1() {
    if (file->size() < 128) return;
    if (!file->seek(file->size() - 128)) throw Failure(file->errorString());
    const QByteArray block = _readFile(128);
    if (block.size() < 128 || !block.startsWith("TAG")) return;
    header.emplace();
    header->majorVersion = 1;
    _addV1Frame("v1title", block.mid(3, 30));
    _addV1Frame("v1performer", block.mid(33, 30));
    _addV1Frame("v1album", block.mid(63, 30));
    _addV1Frame("v1year", block.mid(93, 4));
    _addV1Frame("v1comment", block.mid(97, 30));
    _addV1Frame("v1genre", block.mid(127));
    if (!block[125] && block[126]) {
        header->revision = 1;
        _addV1Frame("v1track", QByteArray::number(uchar(block[126])));
    }
}

void Reader::_addV1Frame(const QByteArray &id, const QByteArray &rawData) {
    QByteArray value;
    if (id == "v1genre") {
        const int code = uchar(rawData[0]);
        value = _genres.value(code, "(" + QByteArray::number(code) + ")");
    } else {
        // Blanks go before the cut: those that stand before the filling zeros stay.
        const auto isBlank = [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; };
        const auto begin = std::find_if_not(rawData.begin(), rawData.end(), isBlank);
        const auto end = std::find_if_not(rawData.rbegin(), std::make_reverse_iterator(begin), isBlank).base();
        value = QByteArray(begin, int(std::find(begin, end, '\0') - begin));
    }
    if (value.isEmpty()) return;
    Frame frame;
    frame.id = id;
    frame.rawData = rawData;
    frame.value = value;
    _addFrame(frame);
}

void Reader::_addFrame(const Frame &frame) {
    _count(1);
    frames[frame.id] = frame;
    allFrames.push_back(frame);
}

void Reader::_count(int more) {
    pieces += more;
    if (pieces > maxPieces) throw Id3Error("Too many frames or values");
}

QByteArray Reader::_readFile(qint64 num) {
    // What the file can't hold is not worth any memory, whatever the tag says.
    QByteArray bytes(int(qBound(qint64(0), num, file->bytesAvailable())), Qt::Uninitialized);
    const qint64 received = file->read(bytes.data(), bytes.size());
    if (received < 0) throw Failure(file->errorString());
    bytes.truncate(int(received));
    return bytes;
}

QByteArray Reader::_readBytes(qint64 num, const char *desc) {
    if (num < 0) throw Id3Error(QString("Bad length (%1): %2").arg(desc).arg(num));
    if (num > bytesLeft) throw Id3Error(QString("Long read (%1): (%2 > %3)").arg(desc).arg(num).arg(bytesLeft));
    QByteArray stored = _readFile(num);
    bytesLeft -= num;
    if (stored.size() < num)
        throw Id3Error(QString("Short read (%1): (%2 < %3)").arg(desc).arg(stored.size()).arg(num));
    if (!header->bUnsynchronized) return stored;

    // A zero behind an FF was stuffed in by the writer. Each one dropped is made up for by a further byte of the file.
    QByteArray bytes;
    bytes.reserve(int(num));
    for (bool stuffed = false; !stored.isEmpty(); stored = _readFile(num - bytes.size())) {
        for (char byte : qAsConst(stored)) {
            if (stuffed && !byte) {
                --bytesLeft;
                stuffed = false;
            } else {
                bytes += byte;
                stuffed = byte == '\xff';
            }
        }
    }
    return bytes;
}

void Reader::_unreadBytes(qint64 num) {
    if (!file->seek(file->pos() - num)) throw Failure(file->errorString());
    bytesLeft += num;
}

QByteArray Reader::_inflate(const QByteArray &data) {
    z_stream stream = {};
    if (inflateInit(&stream) != Z_OK) throw Failure("No memory for a compressed frame");
    const std::unique_ptr<z_stream, decltype(&inflateEnd)> end(&stream, inflateEnd);
    stream.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(data.constData()));
    stream.avail_in = uInt(data.size());

    QByteArray result;
    char buffer[1 << 16];
    for (int status = Z_OK; status != Z_STREAM_END;) {
        stream.next_out = reinterpret_cast<Bytef *>(buffer);
        stream.avail_out = sizeof buffer;
        status = inflate(&stream, Z_NO_FLUSH);
        if (status != Z_OK && status != Z_STREAM_END) throw Failure("Broken compressed frame");
        const int size = int(sizeof buffer - stream.avail_out);
        inflated += size;
        if (inflated > maxInflated) throw Id3Error("Compressed frames are too large");
        result.append(buffer, size);
    }
    return result;
}

const Frame *Reader::_findFrame(const QByteArray &id) const {
    const auto frame = frames.find(id);
    if (frame != frames.end() && hasValue(*frame)) return &*frame;
    for (const auto &simple : _simpleDataMapping) {
        if (id != simple.name) continue;
        for (const QByteArray &frameId : simple.ids) {
            const auto candidate = frames.find(frameId);
            if (candidate != frames.end() && !isEmpty(candidate->value)) return &*candidate;
        }
    }
    return nullptr;
}

FrameValue Reader::getValue(const QByteArray &id) const {
    const Frame *frame = _findFrame(id);
    return frame ? frame->value : FrameValue();
}

QString Reader::text(const QByteArray &id) const {
    const Frame *frame = _findFrame(id);
    if (!frame) return {};
    if (isComment(*frame)) return commentText(frame->rawData);
    if (const auto text = std::get_if<QString>(&frame->value)) return *text;
    if (const auto bytes = std::get_if<QByteArray>(&frame->value)) return readable(*bytes);
    if (const auto texts = std::get_if<QStringList>(&frame->value)) return texts->join(", ");
    return readable(std::get<QList<QByteArray>>(frame->value).join(", "));
}

std::optional<QByteArray> Reader::getRawData(const QByteArray &id) const {
    const auto frame = frames.find(id);
    return frame == frames.end() ? std::nullopt : std::optional(frame->rawData);
}

void Reader::dump() {
    _trace("Header:");
    _trace(header ? textForm(*header) : "None");
    _trace("Frames:");
    for (Frame &frame : frames) frame.rawData.truncate(30);
    QStringList forms;
    for (Frame &frame : allFrames) {
        frame.rawData.truncate(30);
        forms += textForm(frame);
    }
    const QString line = "[" + forms.join(", ") + "]";
    _trace(line.size() <= 80 ? line : "[" + forms.join(",\n ") + "]");
    for (const Frame &frame : allFrames)
        _trace(frame.id + (hasValue(frame) ? ": " + _safestr(frame.value) : "= " + _safestr(frame.rawData)));
    for (const auto &simple : _simpleDataMapping) {
        const FrameValue value = getValue(simple.name);
        if (!isEmpty(value)) _trace(QString("Label %1: %2").arg(simple.name, _safestr(value)));
    }
}

void Reader::dumpCoverage() {
    for (auto feature = _features.cbegin(); feature != _features.cend(); ++feature)
        _trace(QString("Feature %1: %2").arg(feature.key(), -12).arg(feature.value()));
}

void _trace(const QString &msg) {
    const QByteArray line = msg.toUtf8() + '\n';
    std::fwrite(line.constData(), 1, size_t(line.size()), stdout);
}

void _coverage(const QString &feat) { ++_features[feat]; }

QString _safestr(const FrameValue &s) {
    if (const auto text = std::get_if<QString>(&s)) return *text;
    if (const auto bytes = std::get_if<QByteArray>(&s)) return fromUtf8(*bytes).value_or("?: " + quoted(*bytes));
    return std::visit([](const auto &value) { return shown(value); }, s);
}

}  // namespace KavettaL1
