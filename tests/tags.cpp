/*
 * Builds ID3 tags byte by byte in memory, has them read back through a buffer and compares the
 * result with a table of expected values. The small builders nest: notation becomes data, data
 * becomes a frame, frames become a tag, and an ID3v1 block may follow music or a tag. A refusal to
 * read is turned into text, so broken input stands in the same table as good input. Besides the
 * table there are tests of size limits, of a file tagged by an outside program and of helpers for
 * file names.
 */
#include <QtTest>

#include "core/track_names.h"
#include "core/track_tags.h"

using namespace KavettaL1;
using Bytes = QByteArray;
Q_DECLARE_METATYPE(FrameValue)

namespace {

// "4142 'text' 00": hexadecimal bytes and quoted characters.
Bytes bytes(const char *notation) {
    Bytes result;
    // Cutting at the quotes leaves hexadecimal at even places and literal text at odd ones: "00
    // 'Song' 00" becomes 00, Song, 00. Spaces between the digits do not matter because fromHex
    // skips them.
    const QList<Bytes> parts = Bytes(notation).split('\'');
    for (int i = 0; i < parts.size(); ++i) result += i % 2 ? parts[i] : Bytes::fromHex(parts[i]);
    return result;
}

// Writes the value as length digits of the given number of bits, highest first, one digit to a
// byte. With 7 bits the top bit of a byte stays clear, as ID3 wants some of its sizes: 200 in four
// digits is 00 00 01 48, while with 8 bits it is 00 00 00 C8. Higher bits that find no room are
// dropped.
Bytes number(qint64 value, int length, int bits) {
    Bytes result;
    while (length--) result += char((value >> (length * bits)) & ((1 << bits) - 1));
    return result;
}

Bytes tag(int version, const Bytes &body, int flags = 0) {
    return Bytes("ID3") + char(version) + '\0' + char(flags) + number(body.size(), 4, 7) + body;
}

// Version 2 has three-letter names, a three-byte size and no flags, so flags given for it are
// dropped. Versions 3 and 4 differ in the size alone: 8 bits to a byte against 7.
Bytes frame(int version, const Bytes &id, const Bytes &data, int flags = 0) {
    if (version == 2) return id + number(data.size(), 3, 8) + data;
    return id + number(data.size(), 4, version == 3 ? 8 : 7) + number(flags, 2, 8) + data;
}

// qCompress puts the unfolded length in four bytes before the zlib stream; a frame wants the
// stream without them.
Bytes zipped(const Bytes &data) { return qCompress(data, 9).mid(4); }

// Makes the 128 bytes that end a file: 3 + 30 + 30 + 30 + 4 + 30 + 1. leftJustified fills up but
// does not cut, so a title or comment of more than 30 bytes would shift the rest.
Bytes v1(const Bytes &title, const Bytes &comment, int genre) {
    return "TAG" + title.leftJustified(30, '\0') + Bytes("Singer").leftJustified(30, ' ') + Bytes(30, ' ') + "2001" +
           comment.leftJustified(30, '\0') + char(genre);
}

// What the reader makes of a file; a refusal is the text of the failure.
FrameValue read(const Bytes &content, const Bytes &id) {
    QBuffer file;
    file.setData(content);
    file.open(QIODevice::ReadOnly);
    try {
        return Reader(file).getValue(id);
    } catch (const Failure &failure) {
        return QString("! ") + failure.what();
    }
}

}  // namespace

class Tags : public QObject {
    Q_OBJECT

private slots:
    void values_data() {
        QTest::addColumn<Bytes>("file");
        QTest::addColumn<Bytes>("id");
        QTest::addColumn<FrameValue>("value");
        const FrameValue none;
        const auto row = [](const char *name, const Bytes &file, const char *id, const FrameValue &value) {
            QTest::newRow(name) << file << Bytes(id) << value;
        };
        // One frame of a 2.3 tag.
        const auto value = [&](const char *id, const char *data, const FrameValue &expected) {
            QTest::addRow("%s %s", id, data) << tag(3, frame(3, id, bytes(data))) << Bytes(id) << expected;
        };
        value("TIT2", "00 'Song' 00", QString("Song"));
        value("TIT2", "00 'G' FC 'nter'", QString("G\u00fcnter"));
        // FFFE and FEFF tell the byte order and are not part of the text; without either mark the
        // lower byte comes first.
        value("TIT2", "01 FFFE 'S' 00 'o' 00 0000", QString("So"));
        value("TIT2", "01 FEFF 00 'S' 00 'o'", QString("So"));
        value("TIT2", "01 'S' 00 'o' 00", QString("So"));
        value("TIT2", "02 FEFF 00 'S'", QChar(0xfeff) + QString("S"));
        value("TIT2", "03 EFBBBF C3BC", QChar(0xfeff) + QString("\u00fc"));
        value("TIT2", "07 'abc'", Bytes("abc"));
        value("TIT2", "00", QString(""));
        value("TIT2", "", none);
        // Half a character after the mark, a high surrogate D800 followed by a letter, a byte that
        // UTF-8 does not know and a sequence cut short are refused instead of being patched.
        value("TIT2", "01 FFFE 'S'", QString("! Broken text (TIT2)"));
        value("TIT2", "01 00D8 'S' 00", QString("! Broken text (TIT2)"));
        value("TIT2", "03 'a' FF", QString("! Broken text (TIT2)"));
        value("TIT2", "03 'a' C3", QString("! Broken text (TIT2)"));
        value("TPE1", "00 'A' 0000 'B'", QStringList({"A", "", "B"}));
        value("TXXX", "07 'A' 00 'B'", QList<Bytes>({"A", "B"}));
        value("WOAR", "'si' 00 'te' 00", Bytes("si\0te", 5));
        value("WXXX", "00 'desc' 00 'site'", QList<Bytes>({"desc", "site"}));
        value("WXXX", "'site'", QList<Bytes>({"site"}));
        value("COMM", "00 'eng' 'd' 00 'Nice' 00", Bytes("Nice"));
        value("COMM", "03 'eng' 00 'text'", bytes("'eng' 00 'text'"));
        value("COMM", "00 'eng' 00", bytes("00 'eng' 00"));
        value("APIC", "00 'image/png' 00", none);

        row("two frames of one name", tag(3, frame(3, "TPE1", "\3A") + frame(3, "TPE1", "\3B")), "performer",
            QString("B"));
        row("album of an earlier release", tag(3, frame(3, "TOAL", "\3Old") + frame(3, "TALB", "\3")), "album",
            QString("Old"));
        row("simple names are exact", tag(3, frame(3, "TIT2", "\3A")), "Title", none);
        row("2.2", tag(2, frame(2, "TT2", "\3Song"), 0x40), "title", QString("Song"));
        // The data is 201 bytes long, stored as 00 00 01 49; read with 8 bits to a byte that would
        // be 329.
        row("2.4", tag(4, frame(4, "TIT2", "\3" + Bytes(200, 'x'))), "title", QString(200, 'x'));
        row("behind padding", tag(3, frame(3, "TIT2", "\3A") + Bytes(10, '\0') + frame(3, "TALB", "\3B")), "album",
            none);
        row("behind a wrong name", tag(3, frame(3, "Tit2", "\3A") + frame(3, "TALB", "\3B")), "album", none);
        row("less than a frame at the end", tag(3, frame(3, "TIT2", "\3A") + "TALB\0\0\0\0"), "title", QString("A"));
        // The length of this header leaves out its own four bytes in 2.3, where 6 means six more,
        // and counts them in 2.4, where 12 means eight more.
        row("2.3 extended header", tag(3, bytes("00000006 000000000000") + frame(3, "TIT2", "\3A"), 0x40), "title",
            QString("A"));
        row("2.4 extended header", tag(4, bytes("0000000C 0000000000000000") + frame(4, "TIT2", "\3A"), 0x40), "title",
            QString("A"));
        // Each flag puts bytes before the data: four of length, one for the encryption, one for
        // the group. The length says 256 although five bytes unfold, and the text is still
        // expected.
        row("2.3 compressed, encrypted, in a group",
            tag(3, frame(3, "TIT2", bytes("00000100 01 02") + zipped("\3Song"), 0x00e0)), "title", QString("Song"));
        row("2.4 in a group, compressed, encrypted, with its length",
            tag(4, frame(4, "TIT2", bytes("01 02 00000005") + zipped("\3Song"), 0x004d)), "title", QString("Song"));
        row("CDM", tag(2, frame(2, "CDM", "z12345" + zipped("x"))), "CDM", QString("! Broken compressed frame"));
        row("unknown CDM", tag(2, frame(2, "CDM", "x")), "CDM", QString("! Unknown CDM compression: 78"));

        // Zeros behind FF are taken out as the writer put them in, once each, and count as stored.
        const Bytes stuffed =
            tag(3, "TIT2" + bytes("00000007 0000 00 'A' FF00 E0 FF0000 'x'") + frame(3, "TALB", "\3B"), 0x80);
        // Nine stored bytes become the seven that the frame announces: 00 A FF E0 FF 00 x. Of the
        // two zeros behind the second FF one stays and parts the values. The next row finds its
        // frame only if nine bytes were passed over, not seven.
        row("unsynchronised", stuffed, "title", QStringList({"A\u00ff\u00e0\u00ff", "x"}));
        row("behind an unsynchronised frame", stuffed, "album", QString("B"));

        const Bytes music(200, 'm');
        row("v1 title", music + v1("  Song  ", "", 17), "title", Bytes("Song  "));
        row("v1 performer", music + v1("", "", 17), "performer", Bytes("Singer"));
        row("v1 blank album", music + v1("", "", 17), "album", none);
        row("v1 genre", music + v1("", "", 147), "genre", Bytes("Synthpop"));
        row("v1 unknown genre", music + v1("", "", 148), "genre", Bytes("(148)"));
        // A zero in the 29th byte of the comment makes the 30th the track number; a comment that
        // fills the 30 bytes has no track.
        row("v1.1 comment", music + v1("", Bytes(28, 'c') + bytes("0007"), 1), "comment", Bytes(28, 'c'));
        row("v1.1 track", music + v1("", Bytes(28, 'c') + bytes("0007"), 1), "track", Bytes("7"));
        row("v1 has no track", music + v1("", Bytes(30, 'c'), 1), "track", none);
        row("v1 beside v2", tag(3, frame(3, "TALB", "\3B")) + v1("Song", "", 1), "title", none);

        row("nine bytes", "ID3\3\0\0\0\0\0", "title", none);
        row("no tag", music, "title", none);
        row("version 5", tag(5, ""), "title", QString("! Unsupported major version: 5"));
        row("no room for the extended header", tag(3, "", 0x40), "title", QString("! Long read (rev3ehlen): (4 > 0)"));
        row("extended header of two bytes", tag(4, bytes("00000002"), 0x40), "title",
            QString("! Bad length (rev4ehdata): -2"));
        // The size must be read without a sign, or FFFFFFFF would be -1 and pass as less than 3.
        row("frame beyond the tag", tag(3, "TIT2" + bytes("FFFFFFFF 0000") + "abc"), "title",
            QString("! Long read (rev3data): (4294967295 > 3)"));
        row("frame smaller than its own header", tag(3, "TIT2" + bytes("00000002 0080") + "abcdef"), "title",
            QString("! Bad length (rev3data): -2"));
        row("file ends in the tag", tag(3, frame(3, "TIT2", Bytes(50, '\3'))).left(40), "title",
            QString("! Short read (rev3data): (20 < 50)"));
        // The title is asked for, yet the broken PRIV frame decides: a frame is unpacked even when
        // another one is wanted.
        row("broken compression", tag(3, frame(3, "PRIV", "1234" + zipped(Bytes(99, 'x')).left(8), 0x80)), "title",
            QString("! Broken compressed frame"));
    }
    void values() {
        QFETCH(Bytes, file);
        QFETCH(Bytes, id);
        QFETCH(FrameValue, value);
        const FrameValue found = read(file, id);
        QVERIFY2(found == value, qPrintable(_safestr(found)));
    }

    // A few kilobytes that unfold to gigabytes are refused before they fill the memory.
    void bombs() {
        const Bytes bomb = frame(3, "PRIV", "1234" + zipped(Bytes(40 << 20, 'x')), 0x80);
        // 40 MiB unfolded pass and 80 MiB do not, so the limit is on the sum over the tag, not on
        // one frame.
        QCOMPARE(read(tag(3, bomb), "PRIV"), FrameValue());
        QCOMPARE(read(tag(3, bomb + bomb), "PRIV"), FrameValue(QString("! Compressed frames are too large")));
        Bytes values(1 << 20, '\0');
        for (int i = 1; i < values.size(); i += 2) values[i] = 'x';
        const FrameValue tooMany = QString("! Too many frames or values");
        QCOMPARE(read(tag(3, frame(3, "TIT2", values)), "title"), tooMany);
        QCOMPARE(read(tag(2, frame(2, "TT2", "").repeated(100000)), "title"), tooMany);
    }

    // What a person reads, of a file that a tagging program wrote.
    void taggedFile() {
        QTemporaryDir folder;
        const QString path = folder.filePath("Ein Lied.mp3");
        QFile file(path);
        QVERIFY(file.open(QIODevice::WriteOnly));
        file.write(Bytes(5000, '\0'));
        file.close();
        // The outside program must be installed: execute returns a negative number if it cannot
        // start, and the test then fails. The part of the comment before the colon is its
        // description, which must not come back.
        QCOMPARE(QProcess::execute("mid3v2", {"-a", "Die \u00c4rzte", "-t", "Zu sp\u00e4t", "-A", "Debil", "-g", "Punk",
                                              "-c", "Notiz:Sch\u00f6n \u266b", path}),
                 0);
        QVERIFY(file.open(QIODevice::ReadWrite));
        const TrackTags tags = readTrackTags(file);
        QCOMPARE(tags.performer, "Die \u00c4rzte");
        QCOMPARE(tags.title, "Zu sp\u00e4t");
        QCOMPARE(tags.album, "Debil");
        QCOMPARE(tags.genre, "Punk");
        QCOMPARE(tags.comment, "Sch\u00f6n \u266b");

        // Cuts the file inside its tag. Reader begins where the file stands, hence the seek; the
        // broken tag must give an empty title, not an exception.
        QVERIFY(file.resize(60));
        file.seek(0);
        QCOMPARE(readTrackTags(file).title, "");
    }

    void commentsAsText_data() {
        QTest::addColumn<Bytes>("data");
        QTest::addColumn<QString>("text");
        // Unlike the COMM rows above, these expect the bare text behind language and description,
        // and an empty one where the frame ends too early. The seventh is no valid UTF-8 and is
        // read as Latin-1 instead.
        const char *const cases[][2] = {
            {"00 'eng' 'd' 00 'Nice' 00", "Nice"},
            {"00 'eng' 00", ""},
            {"03 'eng' 00 'Nice'", "Nice"},
            {"01 'eng' FFFE 'd' 00 0000 FFFE 'N' 00 'o' 00", "No"},
            {"02 'eng' 0000 00 'N' 00 'o' 0000", "No"},
            {"01 'eng' FFFE 'd' 00", ""},
            {"03 'eng' 00 'G' FC", "G\u00fc"},
            {"00 'eng'", ""},
            {"01", ""},
        };
        for (const auto &[data, text] : cases) QTest::newRow(data) << bytes(data) << text;
    }
    void commentsAsText() {
        QFETCH(Bytes, data);
        QBuffer file;
        file.setData(tag(3, frame(3, "COMM", data)));
        file.open(QIODevice::ReadOnly);
        QTEST(Reader(file).text("comment"), "text");
    }

    void openFile() {
        QBuffer file;
        file.setData("before" + tag(3, frame(3, "TIT2", "\3A") + Bytes(20, '\0')) + "music");
        file.open(QIODevice::ReadOnly);
        file.seek(6);
        QCOMPARE(Reader(file).text("title"), "A");
        // 6 bytes before the tag, 10 of its header and 12 of the frame: the file must stand at the
        // padding, not behind it.
        QCOMPARE(file.pos(), 6 + 10 + 12);
    }

    void fileNames() {
        QCOMPARE(replace_illegal_chars("AC/DC: Live?"), "AC_DC_ Live_");
        QVERIFY(has_chars("a/b", illegal_chars) && !has_chars("ab", illegal_chars));
        QVERIFY(has_chars("song.mp3", QStringList({"x", MP3})) && !has_chars("a", QStringList()));
        const struct {
            const char *old, *now;
            bool same;
        } pairs[] = {
            {"01 - Song[2].mp3", "01 - Song.mp3", true},
            {"song.MP3", "SONG.mp3", true},
            {"Abc.mp3", "abcd.mp3", false},
            {"x.mp3", ".mp3", false},
            {"a.b/song", "a.b/so", true},
        };
        for (const auto &[old, now, same] : pairs) QVERIFY2(is_dupe(old, now) == same, old);
        using Indexed = QPair<QString, QVariant>;
        QCOMPARE(parse_index("song[02]"), Indexed("song", "02"));
        QCOMPARE(parse_index("a[1][2]"), Indexed("a[1]", "2"));
        for (const char *name : {"song", "[2]", "a[x]", "a[2] "}) QCOMPARE(parse_index(name), Indexed(name, 0));
    }
};

QTEST_GUILESS_MAIN(Tags)
#include "tags.moc"
