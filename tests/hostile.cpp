#include <sys/inotify.h>
#include <unistd.h>

#include <QDrag>
#include <QDragEnterEvent>
#include <QClipboard>
#include <QImageWriter>
#include <QTextBlock>
#include <QToolTip>
#include <QWebEngineView>
#include <ctime>

#include "core/kinds.h"
#include "core/names.h"
#include "core/paths.h"
#include "core/pictures.h"
#include "core/richtext.h"
#include "core/spelling.h"
#include "editor/show_html.h"
#include "mail/accounts.h"
#include "mail/outgoing.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/stored_tree.h"
#include "tree/tree.h"

// Texts, pictures and addresses from people who mean harm: they open no file, and the program stays quick.
class Hostile : public QObject, protected Program {
    Q_OBJECT

private slots:
    void comesIn_data();
    void comesIn();
    void longNamesAreCut();
    void pagesDragNoFileOut();
    void textReadsNoFile();
    void textKeepsNobodyWaiting_data();
    void textKeepsNobodyWaiting();
    void noPageIsEndless();
    void longWordsKeepEveryLetter();
    void longTextKeepsItsEnd();
    void goodTextStays();
    void takenOverTextFetchesNothing();
    void pictures();
    void picturesHoldNoMoreThanTheySay();
    void picturesKeepNobodyWaiting_data();
    void picturesKeepNobodyWaiting();
    void ownPicturesStayAtHome_data();
    void ownPicturesStayAtHome();
    void noFloodIsPasted();
    void dictionaries();
};

// Tells whether anybody opened a file of the folder.
class Guarded {
public:
    Guarded() : watch(inotify_init1(IN_NONBLOCK)) {
        QImage secret(8, 8, QImage::Format_RGB32);
        secret.fill(Qt::red);
        secret.save(file("secret.png"));
        QFile style(file("secret.css"));
        style.open(QFile::WriteOnly);
        style.write("p { color: red }");
        style.close();
        inotify_add_watch(watch, QFile::encodeName(folder.path()), IN_OPEN);
    }
    ~Guarded() { close(watch); }
    QString file(const char *name) const { return folder.filePath(name); }
    bool wasRead() const {
        char events[4096];
        return read(watch, events, sizeof events) > 0;
    }

private:
    const QTemporaryDir folder;
    const int watch;
};

// What comes in, by which way, and what becomes of it
void Hostile::comesIn_data() {
    QTest::addColumn<QString>("way");
    QTest::addColumn<QString>("what");
    QTest::addColumn<QString>("becomes");
    const auto row = [](const char *way, const char *what, const char *becomes) {
        QTest::addRow("%s: %s", way, what) << way << what << becomes;
    };
    const char *const file = "file:///etc/hostname", *const script = "javascript:document.title='Mine'";
    for (const char *way : {"bookmark", "station's page", "link in a document", "link in a mail", "link of a web page",
                            "typed address"}) {
        row(way, "http://localhost:1/File:cid:7", "a web page");
        row(way, script, "refused");
        row(way, "chrome://quit", "refused");
        row(way, "view-source:file:///etc/hostname", "refused");
    }
    row("link of a web page", "blob:http://localhost:1/7", "a web page");
    row("link of a web page", "blob:file:///7", "refused");
    row("bookmark", file, "a web page after a question");
    row("station's page", file, "a web page after a question");
    row("link in a document", file, "a question");
    row("link in a mail", file, "refused");
    row("link of a web page", file, "refused");
    row("typed address", file, "a web page");
    row("link in a mail", "FILE:/etc/hostname", "refused");
    row("link in a mail", "dbid://5000", "refused");
    row("link in a document", "dbid://5000", "a document");
    row("link in a mail", "cid:5001", "a question");
    row("link in a mail", "cid:5002", "a question");
}

void Hostile::comesIn() {
    QFETCH(QString, way);
    QFETCH(QString, what);
    QFETCH(QString, becomes);
    start();
    db().run("insert into DocObj (docID, docType, docData) values (5000, 3, 'Diary')");
    AddItemToTree(w(), nullptr, 5000, "Diary", Entry::Document);
    AddItemToTree(w(), nullptr, 5001, "login.html", 603);
    db().run("insert into binObj (binID, binType, binData) values (5002, 17, '5001')");
    AddItemToTree(w(), nullptr, 5002, "Way to login.html", Entry::Bookmark);
    gui().txtDocViewer->clear();
    const auto comes = [&] {
        if (way == "link in a document") return gui().txtDocViewer->anchorClicked(what);
        if (way == "link in a mail") return gui().txtEmailViewer->anchorClicked(what);
        if (way == "link of a web page") {
            w().CurrentWeblink = what;
            return gui().actionWebOpenLink->trigger();
        }
        if (way == "typed address") return gui().btnWebGotoURL->click();
        if (way == "station's page") {
            gui().txtOnlineRadioPlayListURL->setText(what);
            return gui().btnOnlineRadioStreamShowPage->click();
        }
        Database file(database);
        const Object bookmark =
            SaveBinData(file, Root::Bookmarks, "Page", "", Entry::WebAddress, "text/url,url,7,0", what.toUtf8());
        gui().tvKavetta->setCurrentItem(showNew(w(), bookmark, {}));
        gui().actionView->trigger();
    };
    const auto page = [&] { return w().GetActiveWeb().second->page()->requestedUrl(); };
    const QUrl before = page();
    const QStringList typed = way == "typed address" ? QStringList{what} : QStringList();
    if (becomes == "refused" || becomes.contains("question")) {
        DialogAnswers answers(typed + QStringList{becomes == "refused" ? "ok" : "no"});
        comes();
        QCOMPARE(answers.said.last().contains("Open it?"), becomes != "refused");
        QCOMPARE(page(), before);
    }
    if (becomes.startsWith("a web page")) {
        DialogAnswers answers(becomes.contains("question") ? QStringList{"yes"} : typed);
        comes();
        QCOMPARE(page(), QUrl(what));
        if (typed.isEmpty()) comes();  // to be asked once is enough
    }
    if (becomes == "a document") {
        comes();
        QCOMPARE(gui().txtDocViewer->toPlainText(), "Diary");
    }
}

void Hostile::longNamesAreCut() {
    start();
    const QString name(3'000'000, 'W');
    const clock_t begin = clock();
    Database file(database);
    const Object page = addObject(file, Root::Documents, Entry::Document, name, {{"docData", "Words"}});
    gui().tvKavetta->setCurrentItem(showNew(w(), page, {}));
    gui().actionView->trigger();
    KVTree::SaveTreeWidget(w());
    file.run("update TreeItems set tiDisplayName = :name where tiID = :id", {{"name", name}, {"id", page.id}});
    DB::ReadInTreeWidget(w());
    QCOMPARE(gui().tvKavetta->find(page.id)->text(0), name.left(longestName));
    QVERIFY(clock() - begin < 2 * CLOCKS_PER_SEC);
}

void Hostile::pagesDragNoFileOut() {
    start();
    // The engine writes a picture into such a folder when it is dragged.
    const QTemporaryDir ofEngine, other(QDir::tempPath() + "/other-XXXXXX");
    const auto file = [](const QTemporaryDir &folder, const char *name, const QDateTime &written) {
        QFile picture(folder.filePath(name));
        const bool isWritten = picture.open(QFile::WriteOnly) && picture.write("picture") > 0 && picture.flush() &&
                               picture.setFileTime(written, QFile::FileModificationTime);
        return isWritten ? QUrl::fromLocalFile(picture.fileName()).toString() : QString();
    };
    const QDateTime now = QDateTime::currentDateTime();
    QVERIFY(QFile::link("/etc/hostname", ofEngine.filePath("link.png")));
    for (const auto &[address, isTaken] : std::initializer_list<std::pair<QString, bool>>{
             {"file:///etc/hostname", false},
             {"/etc/hostname", false},
             {"https://example.org/a.png", true},
             {file(ofEngine, "new.png", now.addSecs(1)), true},
             {file(ofEngine, "old.png", now.addDays(-1)), false},
             {file(other, "new.png", now.addSecs(1)), false},
             {QUrl::fromLocalFile(ofEngine.filePath("link.png")).toString(), false}}) {
        auto *drag = new QDrag(gui().wkit1);
        auto *data = new QMimeData;
        data->setUrls({QUrl(address)});
        drag->setMimeData(data);
        QDragEnterEvent enter({5, 5}, Qt::CopyAction, data, Qt::LeftButton, Qt::NoModifier);
        QTimer::singleShot(100, [&] {
            QApplication::sendEvent(gui().txtSearchFor, &enter);
            QDrag::cancel();
        });
        drag->exec(Qt::CopyAction);
        QVERIFY2(enter.isAccepted() == isTaken, qPrintable(address));
    }
}

void Hostile::textReadsNoFile() {
    start();
    const Guarded outside;
    const QString png = outside.file("secret.png"), css = outside.file("secret.css");
    const QByteArray drawing =
        "<svg xmlns='http://www.w3.org/2000/svg' xmlns:xlink='http://www.w3.org/1999/xlink' "
        "width='9' height='9'><image width='9' height='9' xlink:href='" +
        png.toUtf8() + "'/></svg>";
    const QString html =
        QString(
            "<html><head><link rel='stylesheet' href='%2'><style>@import '%2'; @import url(file://%2); "
            "@ximport 'file://%2'; @\\69mport 'file://%2'; "
            "p {background-image: url(%1)}</style></head><body background='%1'><p>Dear friend</p>"
            "<img src='%1'><img src='file://%1'><img src='FILE:%1'><img src='&#47;%3'>"
            "<table background='%1'><tr><td background='file://%1' style='background: url(%1)'>a</td></tr></table>"
            "<img src='data:image/png;base64,%4'></body></html>")
            .arg(png, css, png.mid(1), QString::fromLatin1(drawing.toBase64()));
    QVERIFY(wordsOf(html).contains("Dear friend") && tipOf(html).contains("Dear friend") && !outside.wasRead());
    const auto add = [&](int type, const QString &name) {
        Database file(database);
        const Object text = addObject(file, Root::Documents, type, name, {{"docData", html}});
        gui().tvKavetta->setCurrentItem(showNew(w(), text, {}));
        return text.id;
    };
    const int note = add(Entry::Note, "Note");
    const auto answersAtOnce = [&](const char *what, const std::function<void()> &step) {
        const clock_t begin = clock();
        step();
        QTest::qWait(50);
        QVERIFY2(clock() - begin < CLOCKS_PER_SEC, what);
        QVERIFY2(!outside.wasRead(), what);
    };
    answersAtOnce("link", [&] { emit gui().txtDocViewer->anchorClicked("cid:" + QString::number(note)); });
    QVERIFY(QToolTip::text().contains("Dear friend"));
    QToolTip::hideText();
    const int letter = add(Entry::Document, "Letter");
    answersAtOnce("page", [&] { emit gui().tvKavetta->itemDoubleClicked(gui().tvKavetta->currentItem(), 0); });
    QVERIFY(gui().txtDocViewer->toPlainText().contains("Dear friend"));
    answersAtOnce("PDF", [&] { gui().actionPDFA4->trigger(); });
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(letter));  // not the PDF, which opens in another program
    answersAtOnce("editor", [&] { KVObject::EditObj(w(), false); });
    for (const int type : {Entry::Note, Entry::Document}) {
        add(type, "Preview");
        QTreeWidget *tree = gui().tvKavetta;
        tree->scrollToItem(tree->currentItem());
        QCursor::setPos(tree->viewport()->mapToGlobal(tree->visualItemRect(tree->currentItem()).center()));
        QTRY_VERIFY(tree->viewport()->underMouse());
        w().PreviewMode = true;
        w().PreviewID = -1;
        answersAtOnce("preview", [&] { w().TreePreview(); });
        QVERIFY(QToolTip::text().contains("Dear friend"));
    }
    QVERIFY(!QImage(png).isNull() && outside.wasRead());
}

void Hostile::textKeepsNobodyWaiting_data() {
    const QString cell = "<table width=100%><tr><td>";
    QTest::addColumn<QString>("html");
    QTest::newRow("tables in tables") << cell.repeated(40) + "<p>Word</p>";
    QTest::newRow("cells without a row") << QString("<table><td>Word</table>").repeated(30);
    QTest::newRow("rows without a table") << QString("<tr><table><tr><td>Word</table>").repeated(30);
    QTest::newRow("rows without an end") << QString("<table><tbody><tr><td>Word<tbody><td>Word</table>").repeated(30);
    QTest::newRow("a newsletter") << cell.repeated(8) + QString("<p>Some words and more</p>").repeated(200);
    QTest::newRow("wide cells") << "<table cellspacing=99999999 cellpadding=1e30><tr><td>Word</td></tr></table>";
    QTest::newRow("a cell across all") << QString("<table><tr><td colspan=9999 rowspan=9999>Word").repeated(20);
    QTest::newRow("a long word") << "Word" + QString("x").repeated(200'000);
    QTest::newRow("a deep page") << QString("<div><b><i>Word").repeated(5000);
    QTest::newRow("a long list") << "<ul>" + QString("<li>Word</li>").repeated(10'000);
    QTest::newRow("pictures") << QString("<img src='x'>Word").repeated(3000);
    QTest::newRow("rules") << "<style>" + QString("*{}").repeated(60'000) + "</style>" +
                                  QString("<p>Word").repeated(2600);
    QTest::newRow("names in a rule") << "<style>" + QString("p,").repeated(80'000) + "p{color:red}</style>" +
                                            QString("<p>Word").repeated(2900);
    QTest::newRow("rules in many sheets")
        << ("<style>" + QString("p{color:red}").repeated(300) + "</style>").repeated(49) +
               QString("<p>Word").repeated(2900);
    QTest::newRow("text around tables") << QString("<table align=left><tr><td>Word</td></tr></table>").repeated(1000);
    QTest::newRow("text around tables by their style")
        << QString("<table style='float:left !important'><tr><td>Word</td></tr></table>").repeated(5000);
}
void Hostile::textKeepsNobodyWaiting() {
    QFETCH(QString, html);
    QTextEdit editor;
    prepareEditor(&editor);
    editor.resize(800, 600);
    const clock_t begin = clock();
    static_cast<RichText *>(editor.document())->setHtml(html);
    editor.grab();
    const double seconds = double(clock() - begin) / CLOCKS_PER_SEC;
    QVERIFY2(seconds < 2, qPrintable(QString::number(seconds)));
    QVERIFY(editor.toPlainText().contains("Word") || editor.toPlainText().contains("words"));
}

// Where lengths grow beyond all bounds, Qt lays a page out for ever.
void Hostile::noPageIsEndless() {
    QImage tall(1, 9999, QImage::Format_Mono);
    QBuffer png;
    tall.save(&png, "PNG");
    const QString picture = "<p><img src='data:image/png;base64," + png.data().toBase64() + "'>Word";
    QTextEdit editor;
    prepareEditor(&editor);
    for (const QString &html :
         {picture.repeated(3000), QString("<td style='padding:1e9px'>Word"),
          QString("<td style='margin:nanem; line-height:-99999'>Word"),
          QString("<table cellspacing=-2147483648><tr><td>Word"),
          "<p style='font-size:9999px'>" + QString("Word ").repeated(2000),
          QString("<p style='margin-top:999em'>Word").repeated(1000),
          QString("<p style='margin-top:9999'>Word").repeated(1000),
          QString("<p style='font-size:999px; margin-top:999em'>Word").repeated(20),
          QString("<p style='font-size:+9999px'>Word").repeated(1000),
          QString("<p style='line-height:9999 !important'>Word").repeated(1000),
          QString("<table border=9999><tr><td>Word</table>").repeated(1000),
          "<style>p{font-size:999px; line-height:999%}</style>" + QString("<p>Word").repeated(2000)}) {
        static_cast<RichText *>(editor.document())->setHtml(html);
        editor.moveCursor(QTextCursor::End);
        QVERIFY(editor.toPlainText().contains("Word"));
    }
    const QString large = "<p style=\" font-size:72pt;\">Title</p><p>" + QString("Word ").repeated(100'000);
    QVERIFY(RichText(large).toHtml().contains("72pt"));
}

// Not even when it is stored and opened again
void Hostile::longWordsKeepEveryLetter() {
    for (const char *word : {"Word", "Word "}) {
        const QString text = QString(word).repeated(500'000) + "end";
        QTextEdit editor;
        prepareEditor(&editor);
        editor.resize(800, 600);
        const clock_t begin = clock();
        setWords(&editor, text);
        editor.grab();
        showHtml(&editor, {editor.toHtml(), {}});
        editor.grab();
        QVERIFY(clock() - begin < 6 * CLOCKS_PER_SEC);
        QVERIFY(editor.toPlainText() == text);
        setWords(&editor, "short again");
        QCOMPARE(editor.wordWrapMode(), QTextOption::WrapAtWordBoundaryOrAnywhere);
        QCOMPARE(editor.document()->defaultTextOption().wrapMode(), editor.wordWrapMode());
    }
}

// Qt has no room for it on one page, however narrow.
void Hostile::longTextKeepsItsEnd() {
    const QString lines = QString("Thirty letters in large print\n").repeated(100'000), html = lines.toHtmlEscaped(),
                  wrapped = "<p style='white-space:pre-wrap'>";
    const auto in = [](QTextEdit &editor) -> RichText & { return static_cast<RichText &>(*editor.document()); };
    const std::pair<const char *, std::function<void(QTextEdit &)>> ways[] = {
        {"words", [&](QTextEdit &editor) { setWords(&editor, lines); }},
        {"paragraphs", [&](QTextEdit &editor) { in(editor).setHtml(wrapped + html); }},
        {"large letters", [&](QTextEdit &editor) { in(editor).setHtml(wrapped + "<font size=7>" + html); }},
        {"breaks", [&](QTextEdit &editor) { in(editor).setHtml(QString(html).replace("\n", "<br>")); }},
        {"piece by piece", [&](QTextEdit &editor) {
             for (int i = 0; i < 4; ++i) QTextCursor(editor.document()).insertText(lines.left(lines.size() / 4));
         }}};
    for (const auto &[name, write] : ways) {
        QTextEdit editor;
        editor.setFont({"DejaVu Sans", 60});
        prepareEditor(&editor);
        const QSignalSpy told(editor.document(), SIGNAL(endIsHidden()));
        editor.resize(900, 400);
        editor.show();
        write(editor);
        editor.resize(500, 400);
        editor.grab();
        QVERIFY2(!told.isEmpty(), name);
        QCOMPARE(editor.toPlainText().count("large print"), 100'000);
        QVERIFY(editor.document()->begin().isVisible());
        editor.selectAll();
        editor.insertPlainText("short");
        editor.undo();
        editor.grab();
        QCOMPARE(editor.toPlainText().count("large print"), 100'000);
        QTextCursor most(editor.document());  // the end shows when there is room for it
        most.movePosition(QTextCursor::End);
        most.movePosition(QTextCursor::PreviousCharacter, QTextCursor::MoveAnchor, 3000);
        most.movePosition(QTextCursor::Start, QTextCursor::KeepAnchor);
        most.removeSelectedText();
        QVERIFY2(editor.document()->lastBlock().isVisible(), name);
    }
}

void Hostile::goodTextStays() {
    RichText before, after;
    before.setHtml(
        "<body bgcolor='#ffeecc'><h1>Title</h1><p style='margin-left:40px'>a &lt; b &amp; <b>bold</b> "
        "<a href='file:///home/me/plan.pdf'>plan</a><img src='cid:1001' width='40'></p><ol><li>one<ul><li>two</li></ul>"
        "</li></ol><table border='1' width='80%' cellpadding='4'><tr><td colspan='2' bgcolor='red'>x</td></tr>"
        "<tr><td>y<table><tr><td>inner</td></tr></table></td><td>z</td></tr></table><pre>  code\n  "
        "more</pre><hr></body>");
    const QString stored = before.toHtml();
    before.QTextDocument::setHtml(stored);
    after.setHtml(stored);
    QCOMPARE(after.toHtml(), before.toHtml());

    // Of a web page: all that stands in lists with margins stays where it is, however often it is stored.
    after.setHtml(
        "<ul><li style='margin:0 9px 0 40px'>one<ol><li style='margin:0 9px 0 20px'>two<ul><li>three</ul>"
        "<table><tr><td>in two</table><p>in two, too<li style='margin-left:-30px'>four</ol><li>five</ul>");
    const QString items = after.toHtml();
    QVERIFY2(items.contains("margin-left:60px; margin-right:18px"), qPrintable(items));
    after.setHtml(items);
    QCOMPARE(after.toHtml().remove(" style=\"\""), items);

    after.setHtml(
        "<P ID=x title='a>b' onclick=\"run('<p>')\">1 < 2<o:p></o:p> <![if !mso]>and<!-- no --> "
        "<script>if (a<b) no()</script>more<br/>end");
    QCOMPARE(after.toPlainText(), QString("1 < 2 and more\nend"));
    after.setHtml("<table><tr><td style='font-size:9pt; border:.5pt solid black; border-width:0pt 1pt 3pt'>x");
    QVERIFY2(after.toHtml().contains("border-right:1px; border-bottom:4px; border-left:1px;"),
             qPrintable(after.toHtml()));
    after.setHtml("<table><tr><td style='border:solid #2F5496 1.0pt; border-left:none'>x");
    QVERIFY2(after.toHtml().contains("border-top:1px; border-right:1px; border-bottom:1px;"),
             qPrintable(after.toHtml()));
    // Light words keep their dark ground, whatever picture belongs on it.
    after.setHtml("<body text=white><p style='background:#222222 url(http://x.org/a.png) center'>x");
    QCOMPARE(after.begin().blockFormat().background().color(), QColor("#222222"));
    QCOMPARE(after.begin().begin().fragment().charFormat().foreground().color(), QColor(Qt::white));
    QCOMPARE(wordsOf("<p>one</p><p>two &amp; three</p>"), QString("one\ntwo & three"));
    QCOMPARE(
        wordsOf(
            "<div style='DISPLAY: none'><div>Preview</div>...</div><p>News</p><p style='display:none !important'>all"),
        QString("News\nall"));
    QCOMPARE(wordsOf("<style>/* a { */ .big, .pre {display:none} @media print {.news {display:none}}</style>"
                     "<p class='x pre'>Preview</p><p class=news>News</p><p hidden>Code"),
             QString("News\nCode"));
}

void Hostile::takenOverTextFetchesNothing() {
    const QString html =
        "<link rel=stylesheet href=http://x.org/a.css><style>@import 'http://x.org/b'; "
        "p{background:u\\72l(http://x.org/c)}"
        "</style><body background='http://x.org/d'><img src='http://x.org/e'><img src=' cid:7'><img src='cid:8'>"
        "<p style='background:u&#114;l(http://x.org/f)'>text <a href='javascript:g()'>bad</a> "
        "<a href='https://good.org/'>good</a>";
    const QString taken = RichText(html, Pictures::Enclosed).toHtml();
    QVERIFY2(!taken.contains("x.org") && !taken.contains("javascript"), qPrintable(taken));
    QVERIFY(taken.contains("cid:8") && taken.contains("https://good.org/"));
    QVERIFY(!tipOf(html).contains("cid:8"));
    QCOMPARE(tipOf(""), QString());
}

void Hostile::pictures() {
    const auto encoded = [](QSize size, const char *format) {
        QImage picture(size, QImage::Format_Mono);
        picture.fill(0);
        QBuffer buffer;
        picture.save(&buffer, format);
        return buffer.data();
    };
    for (const char *format : {"PNG", "JPG", "BMP", "TIFF"})
        QCOMPARE(decodePicture(encoded({30, 20}, format)).size(), QSize(30, 20));
    QVERIFY(decodePicture("<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>").isNull());
    const QImage large = decodePicture(encoded({8000, 400}, "PNG"), 2000);
    QCOMPARE(large.size(), QSize(2000, 100));
    QCOMPARE(naturalSize(large), QSizeF(8000, 400));
    QVERIFY(decodePicture(encoded({15000, 15000}, "PNG"), 2000).isNull());
    QVERIFY(decodePicture("").isNull());
}

// The most memory that this program had since it was asked last, in MB
static int mostMemory() {
    QFile status("/proc/self/status"), forget("/proc/self/clear_refs");
    if (!status.open(QFile::ReadOnly) || !forget.open(QFile::WriteOnly)) return 0;
    forget.write("5");
    return QRegularExpression("VmHWM:\\s*(\\d+)").match(status.readAll()).captured(1).toInt() / 1024;
}

// They are small, or say so.
void Hostile::picturesHoldNoMoreThanTheySay() {
    const auto encoded = [](const QImage &picture, const char *format, bool inScans = false) {
        QBuffer buffer;
        QImageWriter writer(&buffer, format);
        writer.setProgressiveScanWrite(inScans);
        writer.write(picture);
        return buffer.data();
    };
    const auto image = [](int size) {
        QImage picture(size, size, QImage::Format_Mono);
        picture.fill(0);
        return picture;
    };
    const QByteArray icon = QByteArray::fromHex("00000100010010100000010020000000010016000000");
    QImage talkative = image(20);
    for (int i = 0; i < 30; ++i) talkative.setText(QString::number(i), QString(7'000'000, 'a'));
    const QByteArray remarks = encoded(talkative, "PNG"), photo = encoded(image(4000), "JPG", true);
    const int scan = photo.lastIndexOf("\xff\xda");
    const QByteArray scans = photo.left(scan) + photo.mid(scan).chopped(2).repeated(5000) + photo.right(2);
    const int side = 20'000;
    const QByteArray tile = qCompress(QByteArray(side * side, 0)).mid(4);
    const std::vector<std::pair<int, int>> fields = {{256, 16},  {257, 16},         {258, 8},    {259, 8},
                                                     {262, 1},   {277, 1},          {322, side}, {323, side},
                                                     {324, 134}, {325, tile.size()}};
    QByteArray tiff("II*\0\x08\0\0\0", 8);
    QDataStream end(&tiff, QIODevice::Append);
    end.setByteOrder(QDataStream::LittleEndian);
    end << quint16(fields.size());
    for (const auto &[tag, value] : fields) end << quint16(tag) << quint16(4) << quint32(1) << quint32(value);
    end << quint32(0);
    tiff += tile;

    QByteArray film(20'000'000, Qt::Uninitialized);  // which phones put behind a photo
    QRandomGenerator(7).fillRange(reinterpret_cast<quint32 *>(film.data()), film.size() / 4);

    mostMemory();
    const int before = mostMemory();
    const clock_t begin = clock();
    QCOMPARE(decodePicture(encoded(image(20), "JPG") + film).size(), QSize(20, 20));
    QCOMPARE(decodePicture(icon + encoded(image(20), "PNG")).size(), QSize(20, 20));
    QVERIFY(decodePicture(icon + encoded(image(15000), "PNG")).isNull());
    QVERIFY(decodePicture(remarks).isNull());
    QCOMPARE(decodePicture(encoded(image(20), "JPG", true)).size(), QSize(20, 20));
    QVERIFY(decodePicture(scans).isNull());
    decodePicture(tiff);
    QVERIFY(decodePicture(QByteArray::fromHex("89504e470d0a1a0afffffff461626364") + "xxxxxxxxxxxxxxxx").isNull());
    QVERIFY(clock() - begin < 3 * CLOCKS_PER_SEC);
    QVERIFY2(mostMemory() < before + 100, qPrintable(QString::number(mostMemory() - before)));
}

void Hostile::picturesKeepNobodyWaiting_data() {
    QTest::addColumn<int>("type");
    QTest::addColumn<bool>("inside");
    QTest::newRow("with a mail") << int(Entry::Email) << false;
    QTest::newRow("in a mail") << int(Entry::Email) << true;
    QTest::newRow("with a document") << int(Entry::Document) << false;
    QTest::newRow("in a document") << int(Entry::Document) << true;
}
void Hostile::picturesKeepNobodyWaiting() {
    QFETCH(int, type);
    QFETCH(bool, inside);
    start();
    QImage large(14000, 14000, QImage::Format_Mono);
    large.fill(0);
    QBuffer file;
    large.save(&file, "PNG");
    const QByteArray png = file.data();
    QString html = "<p>Dear friend</p>";
    const int text = 5000;
    for (int id = text + 1; id <= text + 40; ++id) {
        const QByteArray other = png + QByteArray::number(id);  // each is read for itself
        const QString name = "cid:" + QString::number(id), data = "data:image/png;base64," + other.toBase64();
        html += "<p><img src=\"" + (inside ? data : name) + "\"></p>";
        db().insert("binObj", {{"binID", id},
                               {"binType", 503},
                               {"binBelongsToID", text},
                               {"binFormatType", "image/png,png,503,1"},
                               {"binData", other}});
    }
    const bool isMail = type == Entry::Email;
    if (isMail)
        db().insert("MailObj", {{"moID", text}, {"moType", type}, {"moMStatus", "R"}, {"moHTMLBody", html}});
    else
        db().insert("DocObj", {{"docID", text}, {"docType", type}, {"docData", html}});
    AddItemToTree(w(), nullptr, text, "Text", type);

    const auto cpu = [] {  // of this thread
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) + time.tv_nsec / 1e9;
    };
    const double begin = cpu();
    KVObject::GetDataForViewOrPlay(w(), type, text);
    const QTextEdit *page = isMail ? gui().txtEmailViewer : gui().txtDocViewer;
    page->window()->grab();
    QTest::qWait(500);
    const double seconds = cpu() - begin;
    QVERIFY2(seconds < 1, qPrintable(QString::number(seconds)));
    QVERIFY(page->toPlainText().startsWith("Dear friend"));
}

// Texts that name a picture of the user's, and whether a mail then takes it along
void Hostile::ownPicturesStayAtHome_data() {
    QTest::addColumn<bool>("goesAlong");
    QTest::newRow("a pasted web page") << false;
    QTest::newRow("a web page pasted with the middle button") << false;
    QTest::newRow("a mail as it is stored") << false;
    QTest::newRow("the user's own text") << true;
}
void Hostile::ownPicturesStayAtHome() {
    QFETCH(bool, goesAlong);
    const QByteArray way = QTest::currentDataTag();
    start();
    QImage photo(30, 20, QImage::Format_RGB32);
    photo.fill(Qt::red);
    QBuffer png;
    photo.save(&png, "PNG");
    Database file(database);
    showNew(w(),
            addObject(file, Root::Images, 503, "Photo",
                      {{"binID", 5000}, {"binFormatType", "image/png,png,503,1"}, {"binData", png.data()}}),
            {});
    const QString html = "<p>Look<img src=\"cid:5000\"></p>";
    {
        DialogAnswers answers({"Hello"});
        gui().actionNewEmail->trigger();
    }
    const int mail = openObject(gui().stabEmailSend);
    QTextEdit *editor = gui().txtEmailEditor;
    const auto copied = [&] {
        auto *page = new QMimeData;
        page->setHtml(html);
        return page;
    };
    QClipboard &clipboard = *QApplication::clipboard();
    if (way == "a pasted web page") {
        clipboard.setMimeData(copied());
        QTest::keyClick(editor, Qt::Key_V, Qt::ControlModifier);
    } else if (way.contains("middle")) {
        clipboard.setMimeData(copied(), QClipboard::Selection);
        QTest::mouseClick(editor->viewport(), Qt::MiddleButton, {}, {20, 20});
    } else if (way == "the user's own text") {
        showHtml(gui().txtDocEditor, readPictures(w(), html));
        gui().txtDocEditor->selectAll();
        gui().txtDocEditor->copy();
        QVERIFY(clipboard.mimeData()->html().contains(png.data().toBase64()));  // other programs get it, too
        editor->paste();
    }
    QCOMPARE(editor->toPlainText().startsWith("Look"), !way.contains("stored"));
    gui().btnSaveEmail->click();
    if (way.contains("stored"))
        file.run("update MailObj set moHTMLBody = :html where moID = :id", {{"html", html}, {"id", mail}});
    file.run("update MailObj set moToList = 'Ann,ann@example.org;', moSendByID = 'me@example.org' where moID = :id",
             {{"id", mail}});
    Account account;
    account.address = "me@example.org";
    QCOMPARE(composeMail(file, mail, account).message.contains(png.data().toBase64().left(60)), goesAlong);
}

void Hostile::noFloodIsPasted() {
    start();
    DialogAnswers answers({"Diary"});
    gui().actionNewDocument->trigger();
    gui().txtDocEditor->setPlainText("Before");
    auto *page = new QMimeData;
    page->setHtml(QString("<br>").repeated(5'000'000));
    QApplication::clipboard()->setMimeData(page);
    gui().txtDocEditor->paste();
    QCOMPARE(gui().txtDocEditor->toPlainText(), "Before");
    QVERIFY(w().statusBar()->currentMessage().contains("not pasted"));
}

void Hostile::dictionaries() {
    const QTemporaryDir folder;
    const QString path = folder.path() + '/';
    writeFile(path + "xx.aff", "PHONE 2\n");
    writeFile(path + "xx.dic", "1\nword\n");
    QVERIFY_EXCEPTION_THROWN(SpellDictionary(path, "xx"), Failure);

    QVERIFY(QFile::resize(path + "xx.dic", 5'000'000'000));
    QCOMPARE(QProcess::execute("tar", {"-C", path, "-cSzf", path + "bomb.tar", "xx.dic"}), 0);
    try {
        unpackDictionary(path + "bomb.tar", "xx", path);
        QFAIL("unpacked");
    } catch (const Failure &failure) {
        QVERIFY(QString(failure.what()).contains("too large"));
    }
}

JOURNEY(Hostile)
#include "hostile.moc"
