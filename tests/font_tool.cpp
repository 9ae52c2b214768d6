#include <QProcess>
#include <QTemporaryDir>
#include <QTextDocument>
#include <QtTest>

#include "core/schema.h"

// The console tool on a real database
class FontTool : public QObject {
    Q_OBJECT

    QTemporaryDir folder;
    const QString database = folder.filePath("notes.db");

    struct Run {
        int exitCode;
        QString output;
    };
    Run run(const QByteArray &answer, const QStringList &arguments) {
        QProcess tool;
        tool.start("./Taskfonts", arguments);
        tool.write(answer);
        tool.closeWriteChannel();
        if (!tool.waitForFinished(60000)) tool.kill();
        return {tool.exitStatus() == QProcess::NormalExit ? tool.exitCode() : -1, tool.readAllStandardOutput()};
    }
    Run run(const QByteArray &answer) { return run(answer, {database, "Arial", "11", "Fira Code", "9"}); }

    // Everything that the file holds, but for the pages
    QVector<Row> allElse() {
        Database db(database, Database::ReadOnly);
        QVector<Row> all;
        for (const Row &table : db.rows("select name from sqlite_master where type='table' and name<>'DocObj'"))
            all += db.rows("select * from " + table[0].toString());
        return all + db.rows("select docID, docType, docDisplayName, docModDate, typeof(docData) from DocObj");
    }
    QString page(int DBID) {
        return Database(database).value("select docData from DocObj where docID=:DBID", {{"DBID", DBID}}).toString();
    }
    void add(int DBID, const QVariant &docData) {
        Database(database).insert(
            "DocObj", {{"docID", DBID}, {"docType", 3}, {"docDisplayName", "Page \u4f60"}, {"docData", docData}});
    }

private slots:
    void init() {
        QFile::remove(database);
        createDatabaseFromTemplate(database);
    }
    void restyles_data();
    void restyles();
    void changesFontsAndNothingElse();
    void changesNothingUnlessToldTo();
};

void FontTool::restyles_data() {
    QTest::addColumn<QString>("before");
    QTest::addColumn<QString>("after");
    const char *const rows[][3] = {
        {"proportional", "font-family:'Verdana'; font-size:8pt; color:red;",
         "font-family:'Arial'; font-size:11pt; color:red;"},
        {"monospace", "font-family:'Lucida Console'; font-size:8pt;", "font-family:'Fira Code'; font-size:9pt; "},
        {"only directly followed by a size", "font-family:'Verdana'; color:red; font-size:8pt;", nullptr},
        {"family alone", "font-family:'Verdana'", nullptr},
        {"size by word", "font-size:small;", "font-size:9pt;"},
        {"line height", "line-height:90%;", "dummytag:90%;"},
        {"margins", "margin-top:12px; margin-bottom:12px;", "margin-top:1px; margin-bottom:1px;"},
    };
    for (const auto &[name, before, after] : rows) QTest::newRow(name) << before << (after ? after : before);
}
void FontTool::restyles() {
    QFETCH(QString, before);
    QFETCH(QString, after);
    // The user's own words stay, also where they speak of fonts.
    const QString html = "<p><span style=\"%1\">Set line-height and font-family:'Courier'; font-size:8pt;</span></p>";
    add(5000, html.arg(before));
    QCOMPARE(run("Yes\n").exitCode, 0);
    QCOMPARE(page(5000), html.arg(after));
}

void FontTool::changesFontsAndNothingElse() {
    const auto text = [](const QString &html) {
        QTextDocument document;
        document.setHtml(html);
        return document.toPlainText();
    };
    QStringList before;
    {
        Database db(database);
        db.transaction([&] {
            for (int i = 0; i < 1000; ++i) {
                QString html = "<html><body>";
                for (int line = 0; line < 100; ++line)
                    html +=
                        QString("<p><span style=\" font-family:'%1'; font-size:10pt;\">%2 \u4f60 &lt;%3&gt;</span></p>")
                            .arg(line % 2 ? "Courier New" : "Times")
                            .arg(i)
                            .arg(line);
                before << html + "</body></html>";
                db.insert("DocObj", {{"docID", 5000 + i},
                                     {"docType", i % 2 ? 3 : 6},
                                     {"docData", i % 2 ? QVariant(before.last()) : QVariant(before.last().toUtf8())}});
            }
        });
    }
    const QString locked = "<encrypted>-----BEGIN PGP MESSAGE-----\nline\n";
    add(9000, locked);
    const QVector<Row> rest = allElse();
    const Run done = run("Yes\n");
    QCOMPARE(done.exitCode, 0);
    QVERIFY(done.output.endsWith("Updating:  Page \u4f60\nDone!\n"));
    QCOMPARE(allElse(), rest);
    QCOMPARE(page(9000), locked);
    for (int i = 0; i < 1000; ++i) {
        const QString after = page(5000 + i);
        QCOMPARE(after.count("font-family:'Arial'; font-size:11pt;"), 50);
        QCOMPARE(after.count("font-family:'Fira Code'; font-size:9pt;"), 50);
        if (i < 10) QCOMPARE(text(after), text(before[i]));
    }
}

void FontTool::changesNothingUnlessToldTo() {
    add(5000, "<p style=\"font-family:'Verdana'; font-size:8pt;\">");
    const QString before = page(5000);
    QCOMPARE(run("yes\n").exitCode, 0);
    QCOMPARE(run("").exitCode, 1);
    QVERIFY(run("Yes\n", {database, "Arial", "11", "Fira Code"}).output.startsWith("\nCommand line util"));
    QCOMPARE(page(5000), before);

    const Run failed = run("Yes\n", {folder.filePath("none.db"), "Arial", "11", "Fira Code", "9"});
    QCOMPARE(failed.exitCode, 1);
    QVERIFY(failed.output.contains("Error opening DB"));
    QVERIFY(!QFile::exists(folder.filePath("none.db")));
}

QTEST_GUILESS_MAIN(FontTool)

#include "font_tool.moc"
