#include <QtTest>

#include "core/formats.h"
#include "core/names.h"
#include "core/references.h"

class Lookups : public QObject {
    Q_OBJECT

private slots:
    void formats_data() {
        QTest::addColumn<QString>("key");
        QTest::addColumn<QString>("row");
        QTest::addColumn<QString>("extension");
        const char *const cases[][3] = {
            {"Photo.JPG", "image/jpeg,jpg,502,1", ".jpg"},
            {"c:/pictures/holiday.jpeg", "image/jpeg,jpg,502,1", ".jpg"},
            {"jpeg", "image/jpeg,jpg,502,1", ".jpg"},
            {"report.docx", "application/msword,doc,200,0", ".doc"},
            {"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document,docx,234,0", ".doc"},
            {"page.html", "text/html,htm,602,0", ".htm"},
            {"html", "text/html,html,603,0", ".htm"},
            {"_kvpackage", "kavetta/package,_kvpackage,13,0", "._kvpackage"},
            {" Image/PNG ", "image/png,png,503,1", ".png"},
            {"text/plain,and more", "text/plain,bat,604,0", ".bat"},
            {"text/html; charset=utf-8", "unknown/binary,bin,900,0", ".bin"},
            {"application/vnd.openxmlformats-officedocument.wordprocessingml.document", "application/msword,doc,200,0",
             ".doc"},
            {"m3u", "audio/x-mpegurl,m3u,450,0", ".m3u"},
            {"asx", "audio/x-asx,asx,450,1", ".asx"},
            {"", "unknown/binary,bin,900,0", ".bin"},
        };
        for (const auto &[key, row, extension] : cases) QTest::newRow(key) << key << row << extension;
    }
    void formats() {
        QFETCH(QString, key);
        const Format format = GetFormatType(key);
        QTEST(format.FormatData, "row");
        QTEST(format.FileExt, "extension");
        QCOMPARE(format.EntryType, format.FormatData.section(',', 2, 2).toInt());
        QCOMPARE(format.flgCIDSearch, format.FormatData.endsWith(",1"));
    }

    void extensions() {
        QCOMPARE(GetFileExtension("archive.tar.GZ"), "gz");
        QCOMPARE(GetFileExtension("name."), "");
        QCOMPARE(GetFileExtension("README"), ".bin");
        QCOMPARE(GetFileExtension("c:/old.data/readme"), "data/readme");
    }

    void safeNames() {
        const QString text = " Letter: plan (copy 2)/final? ";
        QCOMPARE(FileSanatize(text), "Letter_ plan _copy 2__final?");
        QCOMPARE(NameSanatize(text), "Letter: plan (copy 2)/final?");
        QCOMPARE(FileSanatize("x,y;\\\"'"), "x_y____");
        QCOMPARE(NameSanatize("x,y;\\\"'"), "x,y_\\__");
        QCOMPARE(FileSanatize("  "), "");
        QCOMPARE(FileSanatize(QString::fromUtf8("photo\u202efdp.sh")), "photofdp.sh");  // read as photohs.pdf
        QCOMPARE(cutName(QString(3'000'000, 'x')), QString(longestName, 'x'));
    }

    void namesOfFiles() {
        const char *const cases[][3] = {
            {"Photo2.JPG", ".jpg", "Photo2.JPG"},
            {"photo.jpeg", ".jpg", "photo.jpeg"},
            {"Invoice 1.3", ".pdf", "Invoice 1.3.pdf"},
            {"run.sh", ".txt", "run.sh.txt"},
            {".xsessionrc", "", "xsessionrc"},
            {"../../.profile", ".jpg", "_.._.profile.jpg"},
            {" .. ", ".txt", "Unnamed.txt"},
            {"Notes.db-journal", ".bin", "Notes.db_journal"},
        };
        for (const auto &[name, ending, file] : cases) QCOMPARE(fileName(name, ending), file);
        QCOMPARE(fileName(QString(3'000'000, QChar(0xe4)) + ".html"), QString(100, QChar(0xe4)));
        QCOMPARE(fileName(QString(300, QChar(0xe4)) + ".html", ".html"), QString(100, QChar(0xe4)) + ".html");

        const QTemporaryDir folder;
        for (const char *name : {"/a.b.txt", "/a.b 2.txt", "/a.b 3.txt"}) {
            const QString path = freePath(folder.path() + '/', "a.b.txt");
            QCOMPARE(path, folder.path() + name);
            QVERIFY(QFile(path).open(QFile::WriteOnly));
        }
    }

    void utcTimes_data() {
        QTest::addColumn<QVector<int>>("time");
        QTest::addColumn<QString>("utc");
        QTest::newRow("ahead") << QVector<int>{10, 15, 2, 0} << "0815";
        QTest::newRow("midnight before") << QVector<int>{0, 30, 1, 0} << "2330";
        QTest::newRow("midnight after") << QVector<int>{22, 0, -3, 0} << "0100";
        QTest::newRow("half an hour") << QVector<int>{12, 40, 5, 30} << "0710";
        QTest::newRow("borrowed hour") << QVector<int>{10, 15, 5, 30} << "0445";
        QTest::newRow("carried hour") << QVector<int>{4, 45, -5, -30} << "1015";
    }
    void utcTimes() {
        QFETCH(QVector<int>, time);
        QTEST(CUTTime(time[0], time[1], time[2], time[3]), "utc");
    }

    void timeStamps() {
        QLocale::setDefault(QLocale::German);
        QCOMPARE(timeStamp(QDateTime({2014, 3, 7}, {9, 5})), "2014_Mar_07_09:05");
    }

    void references() {
        const QString html =
            "acid: <img src=\"cid:1234\"><img src=\"CID:1234\"><a href=\"c&#105;d:1500\">cid:12345, 007</a>"
            "<img src=\"cid:part1.x@y\"><img src=\"cid:\"><img src='cid:%37'><p title=\"cid:8\">\"cid:9\" cid:";
        QCOMPARE(namedIn(html), QVector<int>({1234, 1500, 7}));
        QCOMPARE(shownIn(html), QVector<int>({1234, 7}));
        QCOMPARE(namedIn(QString()), QVector<int>());

        // New numbers that are old ones of others are the rule when files meet.
        const QString own = "<img src=\"cid:1234\" /><img src=\"cid:1500\" /><a href=\"cid:12345\">cid:1234</a>";
        const QHash<int, int> exchanged = {{1234, 1500}, {1500, 1234}};
        QCOMPARE(renumbered(own, exchanged, Others::Stay),
                 "<img src=\"cid:1500\" /><img src=\"cid:1234\" /><a href=\"cid:12345\">cid:1234</a>");
        QCOMPARE(renumbered(own, exchanged, Others::Go), "<img src=\"cid:1500\" /><img src=\"cid:1234\" />cid:1234");
        QCOMPARE(renumbered(html, {{1, 2}}, Others::Stay), html);

        // What an encrypted text names stands in front of it, in the order of the text.
        const QString message = "<encrypted>-----BEGIN PGP MESSAGE-----\nComment: \"%1\"\nComment: \"%2\"\n\n\"cid:5\"";
        QCOMPARE(namedIn(message.arg("cid:7", "cid:1234")), QVector<int>({7, 1234}));
        QCOMPARE(renumbered(message.arg("cid:7", "cid:1234"), exchanged, Others::Stay),
                 message.arg("cid:7", "cid:1500"));
        const QString without = renumbered(message.arg("cid:7", "cid:1234"), exchanged, Others::Go);
        QCOMPARE(without, message.arg("", "cid:1500"));
        QCOMPARE(remarkedIn(without), QVector<int>({0, 1500}));
        QCOMPARE(renumbered(without, {{0, 9}}, Others::Go), message.arg("", ""));
    }
};

QTEST_GUILESS_MAIN(Lookups)
#include "lookups.moc"
