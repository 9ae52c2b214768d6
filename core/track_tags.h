#pragma once

#include <QByteArray>
#include <QMap>
#include <QStringList>
#include <optional>
#include <variant>
#include <vector>

#include "core/failure.h"

class QIODevice;

// The tag reader for music files: ID3v2.2 to 2.4 at the start of a file, else ID3v1 at its end.
namespace KavettaL1 {

// What a person wants to know of a track. Empty is what the file doesn't tell; a broken tag tells nothing.
struct TrackTags {
    QString performer, title, album, genre, comment;
};
TrackTags readTrackTags(QIODevice &file);

// A tag that the reader refuses. Other failures (input, decompression, decoding) are a plain Failure.
class Id3Error : public Failure {
    using Failure::Failure;
};

// None, a text, undecoded bytes, or several of either. An empty text is a value, none is not.
using FrameValue = std::variant<std::monostate, QString, QByteArray, QStringList, QList<QByteArray>>;

struct Header {
    int majorVersion = 0;  // 2, 3, 4; 1 for an ID3v1 block
    int revision = 0;
    int flags = 0;
    qint64 size = 0;  // of all that follows the ten header bytes
    bool bUnsynchronized = false, bExperimental = false, bFooter = false;
    std::optional<bool> bCompressed;
};

struct Frame {
    QByteArray id;  // "TIT2", in ID3v2.2 "TT2"; "v1title" and the like for the fields of an ID3v1 block
    qint64 size = 0;
    qint16 flags = 0;
    QByteArray rawData;
    bool bTagAlterPreserve = false, bFileAlterPreserve = false, bReadOnly = false;
    bool bCompressed = false, bEncrypted = false, bInGroup = false;
    std::optional<qint64> decompressedSize, datalen;
    std::optional<QByteArray> encryptionMethod, groupid;
    std::optional<bool> bUnsynchronized;
    FrameValue value;
};

class Reader {
public:
    // Reads the whole tag or throws. An open file is read from where it stands and stays open.
    explicit Reader(const QString &path);
    explicit Reader(QIODevice &file);

    // By frame identifier, or by simple name: album, comment, performer, title, track, year, genre.
    FrameValue getValue(const QByteArray &id) const;
    QString text(const QByteArray &id) const;                          // the same value as a person reads it
    std::optional<QByteArray> getRawData(const QByteArray &id) const;  // by frame identifier only

    void dump();  // to standard output; cuts the raw data to 30 bytes, for good
    static void dumpCoverage();

    std::optional<Header> header;
    QMap<QByteArray, Frame> frames;  // of several with one identifier the last
    std::vector<Frame> allFrames;

private:
    void _readId3();
    void _interpretFlags();
    void _pass() {}
    void _readExtHeader_rev3();
    void _readExtHeader_rev4();
    std::optional<QByteArray> _readId(int length, const char *desc);  // none at the padding
    std::optional<Frame> _readFrame_rev2();
    std::optional<Frame> _readFrame_rev3();
    std::optional<Frame> _readFrame_rev4();
    void _interpret(Frame &frame);
    void _readId3v1();
    void _addV1Frame(const QByteArray &id, const QByteArray &rawData);
    void _addFrame(const Frame &frame);
    void _count(int more);
    const Frame *_findFrame(const QByteArray &id) const;

    QByteArray _readFile(qint64 num);
    QByteArray _readBytes(qint64 num, const char *desc);
    void _unreadBytes(qint64 num);
    QByteArray _inflate(const QByteArray &data);

    QIODevice *file = nullptr;  // only while the tag is read
    qint64 bytesLeft = 0;       // of the tag, as stored; removed stuffing can bring it below zero
    void (Reader::*_readExtHeader)() = &Reader::_pass;
    std::optional<Frame> (Reader::*_readFrame)() = nullptr;
    qint64 inflated = 0;  // bytes that compressed frames have grown to
    int pieces = 0;       // frames, and values in lists
};

// Aids for debugging the reader. Nothing is traced or counted unless a debugging session adds the calls.
inline const char *const version = "1.0";
inline bool _t = false, _c = false;  // trace, count features
inline QMap<QString, int> _features;
void _trace(const QString &msg);
void _coverage(const QString &feat);
QString _safestr(const FrameValue &s);

}  // namespace KavettaL1
