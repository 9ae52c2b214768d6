/*
 * Runs the program's window against a local web server and a proxy, both started as child
 * processes, and judges it by page titles, tab texts, status messages and rows of the table
 * binObj. initTestCase has to succeed first: it finds out the server's port, puts the proxy in
 * front and writes the program's proxy file. A test then writes its pages into the shared folder,
 * starts the program, mostly through goOnline, and loads them by name. Pages and downloads finish
 * later, so the tests wait with QTRY macros, and with fixed pauses where something must not
 * happen. Modal boxes block the code that opens them, so their answers are prepared beforehand.
 */
#include <QCheckBox>
#include <QClipboard>
#include <QDesktopServices>
#include <QScopeGuard>
#include <QStatusBar>
#include <QTcpServer>
#include <QWebEngineSettings>
#include <QWebEngineView>

#include "core/kinds.h"
#include "core/names.h"
#include "mainwindow/messages.h"
#include "mainwindow/web.h"
#include "tests/endless_server.h"
#include "tests/window.h"
#include "tree/tree.h"

// Web pages and downloads, through a proxy that wants a login: every address is one of the test's own server.
class Web : public QObject, protected Program {
    Q_OBJECT

public slots:
    // QDesktopServices calls this by its name as a string, so it has to stay an invokable slot
    // with a QUrl parameter. The count is expected to stay 0.
    void openOutside(const QUrl &) { ++openedOutside; }

private slots:
    void initTestCase();
    void aServerAtHomeNeedsNoWeb();
    void theFirstAnswerHasAnEnd_data();
    void theFirstAnswerHasAnEnd();
    void endlessAnswersEndADownload();
    void pagesAreShown();
    void pagesStartNoProgramsAndReadNoFiles();
    void answersOfFormsKeepTheirRules();
    void aLargeFileArrivesWhileTheUserWrites();
    void everyClickGetsOneFile_data();
    void everyClickGetsOneFile();
    void boxesWithoutEndAreSilenced_data();
    void boxesWithoutEndAreSilenced();
    void aPageTakesNoWordsFromOtherBoxes();
    void aSiteMayWantALogin();
    void whoHasLoggedInGetsHisFiles();
    void whatPagesStoreGoesWithTheCache();
    void aPageIsPrintedBeforeItGoes();
    void whoQuitsMayGiveADownloadUp();
    void failuresLeaveNothingBehind_data();
    void failuresLeaveNothingBehind();
    void cleanupTestCase();

private:
    // The server gets this folder as its argument, and the program works in its subfolder
    // "program". Pages written by one test are still there for the next, unless a file of the same
    // name replaces them.
    QTemporaryDir folder;
    QProcess server, proxy;
    int port = 0;  // of the server
    int openedOutside = 0;

    // Names are relative to the folder, and an older file of that name is replaced. A failure ends
    // the whole run, because a missing page would look like a fault of the program.
    void write(const QString &name, const QByteArray &bytes) {
        QFile file(folder.filePath(name));
        if (!file.open(QFile::WriteOnly) || file.write(bytes) != bytes.size()) qFatal("%s", qPrintable(name));
    }
    // The file name is relative, so this works only once the program's folder is the current one.
    // The result must be kept in a variable: the guard acts when it is destroyed, removing
    // whatever proxy file the test wrote itself and putting the usual one back.
    [[nodiscard]] static auto withoutProxy() {  // until the end of the test
        const QString file = "KavettaProxy.cfg";
        if (!QFile::rename(file, "later")) qFatal("There is no proxy file");
        return qScopeGuard([file] { QFile::remove(file), QFile::rename("later", file); });
    }
    void goOnline() {
        start();
        QTRY_VERIFY_WITH_TIMEOUT(w().InternetConnection, 15000);
        gui().btnShowTabWeb->click();  // pages that nobody sees ask nothing
    }
    // As a click on a link to a file: the page doesn't change, the file is downloaded.
    void load(const QString &address) { gui().wkit1->load(QUrl("http://files.example/" + address)); }
    // The boxes that web pages open, each answered by the test
    struct Boxes : QTimer {
        // A modal box runs an event loop of its own, in which this timer still fires. Every 20 ms
        // it looks for a visible box, lets the test fill it in and accepts it; without a box it
        // does nothing. The object has to be created before the page that opens the boxes is
        // loaded.
        explicit Boxes(const std::function<void(QDialog *)> &fill) {
            ++DialogAnswers::alive;
            callOnTimeout([fill] {
                auto *box = qobject_cast<QDialog *>(QApplication::activeModalWidget());
                if (!box || !box->isVisible()) return;
                fill(box);
                box->accept();
            });
            start(20);
        }
        ~Boxes() override { --DialogAnswers::alive; }
    };
    // What the list of processes and their environments tell
    QByteArray processes() {
        QByteArray all;
        for (const QString &process : QDir("/proc").entryList(QDir::Dirs))
            for (const char *part : {"/cmdline", "/environ"}) {
                QFile file("/proc/" + process + part);
                // Directories such as "self" give 0 as a number and are skipped. What can't be
                // opened, like the environment of another user's process, is left out.
                if (process.toInt() && file.open(QFile::ReadOnly)) all += file.readAll() + '\n';
            }
        return all;
    }
};

// It goes into the proxy's settings and into the program's file, which must agree, and is later
// searched for in the list of processes.
static const char *const password = "open-sesame";

void Web::initTestCase() {
    // The title tells whether scripts ran: "Plain" without them, "With scripts" with them.
    write("index.html", "<title>Plain</title><script>document.title = 'With scripts'</script><p>Hello world</p>");
    // The server's first line of output is its port. If nothing comes for 20 seconds or the
    // process ends, the loop stops, the empty line becomes 0 and the check below fails.
    server.start("/usr/bin/python3", {QFINDTESTDATA("web_server.py"), folder.path()});
    while (!server.canReadLine() && server.waitForReadyRead(20000)) continue;
    port = server.readLine().trimmed().toInt();
    QVERIFY(port > 0);
    // Listening without naming a port lets the system choose a free one. It is closed again at
    // once so that the proxy can take it.
    QTcpServer free;
    free.listen(QHostAddress::LocalHost);
    const int proxyPort = free.serverPort();
    free.close();
    // The upstream line sends each request to the test's server whatever its host is, so names
    // like files.example need no DNS.
    write("proxy.conf", QString("Port %1\nListen 127.0.0.1\nTimeout 600\nAllow 127.0.0.1\nLogLevel Critical\n"
                                "BasicAuth kim %2\nUpstream http 127.0.0.1:%3\n")
                            .arg(proxyPort)
                            .arg(password)
                            .arg(port)
                            .toUtf8());
    // With -d tinyproxy stays in the foreground, so that this QProcess is the proxy itself and
    // cleanupTestCase can end it.
    proxy.start("tinyproxy", {"-d", "-c", folder.filePath("proxy.conf")});
    QVERIFY(proxy.waitForStarted());

    // The folder has to exist before the program is told to work in it and before the proxy file
    // is written there.
    QDir(folder.path()).mkdir("program");
    workIn(folder.filePath("program"));
    write("program/KavettaProxy.cfg", QString("kim,%1,127.0.0.1,%2\n").arg(password).arg(proxyPort).toUtf8());
}

// Nor does a computer that finds its network only after the start.
void Web::aServerAtHomeNeedsNoWeb() {
    const auto back = withoutProxy();
    // The tests give their files different sizes, here 2345 bytes, so that a query by size finds
    // the right download.
    write("home.bin", QByteArray(2345, 'x'));
    start();
    const QString home = QString("http://127.0.0.1:%1/").arg(port);
    gui().wkit1->load(home);
    QTRY_COMPARE_WITH_TIMEOUT(gui().wkit1->title(), QString("With scripts"), 15000);
    gui().wkit1->load(home + "home.bin");
    QTRY_COMPARE_WITH_TIMEOUT(db().value("select count(*) from binObj where binSize = 2345"), QVariant(1), 15000);
}

void Web::theFirstAnswerHasAnEnd_data() {
    QTest::addColumn<QByteArray>("answer");  // of a proxy, at its beginning
    QTest::addColumn<bool>("isOnline");
    // The first two answers promise or begin more than can sensibly be read, yet they are HTTP and
    // count as online. Bytes that are no HTTP don't, nor does a refused Basic login, while a
    // refusal that asks for another kind of login does.
    QTest::newRow("a page") << QByteArray("HTTP/1.1 200 OK\r\nContent-Length: 99999999999\r\n\r\n") << true;
    QTest::newRow("a header") << QByteArray("HTTP/1.1 200 OK\r\nX: ") << true;
    QTest::newRow("no web") << QByteArray("xxxx") << false;
    const char *const refused = "407 No\r\nProxy";
    QTest::newRow("a wrong password") << EndlessServer::refusal(refused, "Basic realm=\"a\"") << false;
    QTest::newRow("a login of another kind") << EndlessServer::refusal(refused, "NTLM") << true;
}

void Web::theFirstAnswerHasAnEnd() {
    QFETCH(QByteArray, answer);
    QFETCH(bool, isOnline);
    // It has to listen before the proxy file is written, because its port goes into that file, and
    // the file has to be there before the program starts.
    EndlessServer endless(answer);
    const auto back = withoutProxy();
    write("program/KavettaProxy.cfg", QString("kim,secret,127.0.0.1,%1").arg(endless.serverPort()).toUtf8());
    start();
    if (isOnline) QTRY_VERIFY(w().InternetConnection);
    if (!isOnline) QVERIFY(!notice().isEmpty());
    QCOMPARE(gui().stabWeb->tabText(0) == "No Internet connection", !isOnline);
    // A full address in the request line is how a proxy is asked, and the login has to come with
    // this request.
    QVERIFY(endless.asked.startsWith("GET http://"));
    QVERIFY(endless.asked.contains("\r\nProxy-Authorization: Basic " + QByteArray("kim:secret").toBase64()));
    QTest::qWait(500);
    // The half second before gives an unbounded reader time to give itself away. The limit is 20 *
    // 1048576 = 20971520 bytes.
    QVERIFY2(endless.sent < 20 << 20, qPrintable(QString::number(endless.sent)));
}

void Web::endlessAnswersEndADownload() {
    const auto back = withoutProxy();
    start();
    EndlessServer endless(EndlessServer::refusal("401 No\r\nWWW", "Basic realm=\"a\""));
    DialogAnswers answers({"ok"});
    w().WebDownload(QUrl(endless.address() + "plan.pdf"));
    // Nothing waits here, so WebDownload has to return only after the user has been told, and
    // exactly once.
    QCOMPARE(answers.said.size(), 1);
    QVERIFY2(endless.sent < 400 << 20, qPrintable(QString::number(endless.sent)));
}

void Web::pagesAreShown() {
    goOnline();
    {
        DialogAnswers answers({"http://start.example/"});
        gui().btnWebGotoURL->click();
    }
    QTRY_COMPARE_WITH_TIMEOUT(gui().stabWeb->tabText(0), QString("start.example"), 15000);
    QVERIFY(gui().wkit1->isAncestorOf(w().focusWidget()));
    QCOMPARE(gui().tabMainR->currentWidget(), gui().tabInternet);
    // The selection is made in the page's own process, so its text arrives here some time later
    // and has to be waited for.
    gui().wkit1->page()->runJavaScript("getSelection().selectAllChildren(document.body)");
    QTRY_COMPARE(gui().wkit1->selectedText(), QString("Hello world"));
    gui().actionWebCopyText->trigger();
    QVERIFY(QApplication::clipboard()->text().contains("Hello world"));

    QCOMPARE(gui().wkit1->title(), QString("With scripts"));
    gui().actionWebToggleJS->trigger();
    // The old title was set by a script, so "Plain" shows that the page was loaded anew without
    // scripts.
    QTRY_COMPARE_WITH_TIMEOUT(gui().wkit1->title(), QString("Plain"), 15000);
    QCOMPARE(gui().actionWebToggleJS->text(), QString("JavaScript: off"));

    load("to/file:///etc/hostname");
    // toPlainText hands over the text later through a callback. The inner event loop waits for it,
    // so that the macro below can simply ask again until the message is there.
    const auto text = [&] {
        QString shown;
        QEventLoop answer;
        gui().wkit1->page()->toPlainText([&](const QString &all) {
            shown = all;
            answer.quit();
        });
        answer.exec();
        return shown;
    };
    QTRY_VERIFY_WITH_TIMEOUT(text().contains("could not be downloaded"), 15000);
    gui().btnWebPageBack->click();
    QTRY_COMPARE_WITH_TIMEOUT(gui().stabWeb->tabText(0), QString("start.example"), 15000);

    // Each change of the mode opens a box. After both, scripts have to be off still in every view,
    // as they were switched off above.
    for (int i = 0; i < 2; ++i) {
        DialogAnswers answers({"ok"});
        gui().actionWebToggleBrowsingMode->trigger();
    }
    for (const QWebEngineView *view : webViews(gui()))
        QVERIFY(!view->settings()->testAttribute(QWebEngineSettings::JavascriptEnabled));
    QCOMPARE(shownSite(QUrl("http://m\u00fcller.de")), QString("m\u00fcller.de"));
    QCOMPARE(shownSite(QUrl("http://myb\u0430nk.com")), QString("xn--mybnk-6ve.com"));  // no "a"

    gui().actionWebStop->trigger();
    QTRY_COMPARE(gui().stabWeb->tabText(0), QString("Web browser 1"));
    gui().btnWebPageBack->click();
    QTRY_COMPARE(gui().stabWeb->tabText(0), QString("start.example"));
}

void Web::pagesStartNoProgramsAndReadNoFiles() {
    goOnline();
    QDesktopServices::setUrlHandler("odd", this, "openOutside");
    for (const QByteArray way : {"", "target=_blank"}) {
        // The link covers the whole view, so a click at 30, 30 hits it. The way is also part of
        // the address and title, which tells the second round from the first.
        write("odd.html", "<title>Odd" + way + "</title><a href='odd:" + way + "' " + way +
                              " style='position:fixed; inset:0'>here</a>");
        load("odd.html");
        QTRY_COMPARE_WITH_TIMEOUT(gui().wkit1->title(), "Odd" + QString(way), 15000);
        gui().btnShowTabWeb->click();
        QTest::qWait(500);
        QTest::mouseClick(gui().wkit1->focusProxy(), Qt::LeftButton, {}, {30, 30});
        // The message proves that the click arrived; without it a count of 0 could just mean that
        // the link was missed.
        QTRY_VERIFY(w().statusBar()->currentMessage().contains("odd:" + way));
        QTest::qWait(300);
        QCOMPARE(openedOutside, 0);
    }
    // The handler holds for the whole application, so it is taken back before other tests run.
    QDesktopServices::unsetUrlHandler("odd");

    // One that was saved
    write("diary.txt", "secret");
    // onloadend comes after failure as well as success. A refused file leaves an empty text and
    // the title "Read 0"; the six letters of the diary would make it "Read 6".
    write("saved.html",
          "<script>const file = new XMLHttpRequest; file.onloadend = () => document.title = 'Read ' + "
          "file.responseText.length; file.open('GET', 'diary.txt'); file.send()</script>");
    gui().wkit1->load(QUrl::fromLocalFile(folder.filePath("saved.html")));
    QTRY_COMPARE_WITH_TIMEOUT(gui().wkit1->title(), QString("Read 0"), 15000);
}

// What somebody has uploaded to a site is not to read what the user has there, whoever sends him to it.
void Web::answersOfFormsKeepTheirRules() {
    write("cats.html",
          "<title>Cats</title><form action=upload/cat.html method=post target=_blank>"
          "<button style='position:fixed; left:0; top:0; width:100%; height:100%'>more</button></form>");
    // If its script ran, the title would begin with "Has read". It is expected to stay "Cat",
    // while the link must still work.
    write("cat.html",
          "<title>Cat</title><script>document.title = 'Has read ' + document.cookie</script>"
          "<a href=/cat.bin style='position:fixed; inset:0'>all</a>");
    write("cat.bin", QByteArray(7654, 'x'));
    goOnline();
    load("cats.html");
    QTRY_COMPARE_WITH_TIMEOUT(gui().wkit1->title(), QString("Cats"), 15000);
    gui().btnShowTabWeb->click();
    QTest::qWait(500);
    QTest::mouseClick(gui().wkit1->focusProxy(), Qt::LeftButton, {}, {30, 30});
    QTRY_VERIFY_WITH_TIMEOUT(gui().wkit1->title() != "Cats", 15000);
    // Gives a script time to change the title before it is compared.
    QTest::qWait(500);
    QCOMPARE(gui().wkit1->title(), QString("Cat"));
    QTest::mouseClick(gui().wkit1->focusProxy(), Qt::LeftButton, {}, {30, 30});
    QTRY_COMPARE_WITH_TIMEOUT(db().value("select count(*) from binObj where binSize = 7654"), QVariant(1), 15000);
    gui().btnShowTabWeb->click();
    // One step back leads to the form, so the answer meant for a new window was shown in this view
    // and joined its history.
    gui().btnWebPageBack->click();
    QTRY_COMPARE(gui().wkit1->title(), QString("Cats"));
}

void Web::aLargeFileArrivesWhileTheUserWrites() {
    QByteArray bytes(200 << 20, Qt::Uninitialized);
    // Random bytes make lost, repeated or swapped blocks show up in the comparison, and the fixed
    // seed gives the same file each time. The range is filled in units of four bytes, hence the
    // division.
    QRandomGenerator(7).fillRange(reinterpret_cast<quint32 *>(bytes.data()), bytes.size() / 4);
    write("holiday.bin", bytes);
    goOnline();
    {
        DialogAnswers answers({"Letter", "Diary"});
        gui().actionNewEmail->trigger();
        gui().actionNewNote->trigger();
    }
    // A letter that is clicked would take along what comes below it.
    ObjectTree &tree = *gui().tvKavetta;
    QTreeWidgetItem *letter = KVTree::TreeViewNodeSearchByText(w(), "Letter");
    tree.scrollToItem(letter);
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualItemRect(letter).center());
    QVERIFY(tree.isChosen());
    QString written;
    bool secret = true, progress = false;
    // The connection ends with this object. It is declared after the flag that the lambda changes,
    // so it is destroyed before it.
    const QObject here;
    connect(gui().pbarKavetta, &QProgressBar::valueChanged, &here, [&](int value) { progress |= value > 1 << 20; });
    QTimer user;
    // Plays the user while the macro below waits in the event loop. The other file is asked for
    // only on the first turn, when nothing is written yet.
    user.callOnTimeout([&] {
        if (!w().DownloadInProgress) return;
        if (written.isEmpty()) load("second.bin");  // is not taken
        QTest::keyClicks(gui().txtDocEditor, "word ");
        written += "word ";
        secret = secret && !processes().contains(password);
    });
    user.start(20);
    load("slow/holiday.bin?from=page");
    // Something must have been written, or the test would pass before the download had begun.
    QTRY_VERIFY_WITH_TIMEOUT(!written.isEmpty() && !w().DownloadInProgress, 60000);
    user.stop();
    QVERIFY(secret);
    QVERIFY(progress);
    QTRY_VERIFY_WITH_TIMEOUT(!gui().pbarKavetta->isVisible(), 20000);
    // The words have to stand there unbroken: a lost key or a moved cursor would split them.
    QVERIFY(gui().txtDocEditor->toPlainText().contains(written));
    const Row file =
        db().row("select binDisplayName, binData, binID from binObj where binSize = :size", {{"size", bytes.size()}});
    QVERIFY(!file.isEmpty());
    // The letter is still the chosen item, but the file has to lie under New and not below it.
    QCOMPARE(itemId(tree.find(file[2].toInt())->parent()), int(Root::New));
    // A copy that was written and deleted again would leave free pages in the SQLite file.
    QCOMPARE(db().value("pragma freelist_count"), QVariant(0));  // it was written once
    QCOMPARE(file[0].toString(), QString("holiday.bin"));
    QVERIFY(file[1].toByteArray() == bytes);
    QVERIFY(QDir(w().WatchDir).entryList({"_tmpKV_Down*"}).isEmpty());
}

void Web::everyClickGetsOneFile_data() {
    QTest::addColumn<QString>("page");
    // It fills the page, so that every click hits it.
    const QString link = "<a id=link href=part.bin %1 style='position:fixed; inset:0'>part</a>";
    QTest::newRow("a link to a file") << link.arg("");
    QTest::newRow("a link for downloads") << link.arg("download");
    QTest::newRow("a link in a new window") << link.arg("target=_blank");
    const QString form =
        "<form action=form/part.bin method=post %1><button style='position:fixed; left:0; top:0; width:100%; "
        "height:100%'>part</button></form>";
    QTest::newRow("a form") << form.arg("");
    QTest::newRow("a form for a new window") << form.arg("target=_blank");
    // The blob has 1234 bytes like part.bin, so the same query counts both.
    const QString made =
        "<script>link.href = URL.createObjectURL(new Blob([new Uint8Array(1234)], {type: 'application/pdf'}))</script>";
    QTest::newRow("what the page has made") << link.arg("download=part.bin") + made;
    QTest::newRow("what it has made for a new window") << link.arg("target=_blank") + made;
    // Every 200 ms the page tries to get a file without any click. The random number below makes
    // each address a new one.
    const QString greedy = "<script>setInterval(() => %1, 200)</script>";
    QTest::newRow("a page that goes to files") << "<p>Hello</p>" + greedy.arg("location = 'part.bin?' + Math.random()");
    QTest::newRow("a page that clicks") << link.arg("download") + greedy.arg("link.click()");
}

void Web::everyClickGetsOneFile() {
    QFETCH(QString, page);
    write("links.html", page.toUtf8());
    write("part.bin", QByteArray(1234, 'x'));
    goOnline();
    load("links.html");
    QTRY_COMPARE_WITH_TIMEOUT(gui().stabWeb->tabText(0), QString("files.example"), 15000);
    gui().btnShowTabWeb->click();
    const auto stored = [&] { return db().value("select count(*) from binObj where binSize = 1234").toInt(); };
    // Six of the greedy pages' turns fit into 1200 ms, and none may store a file before the user
    // clicks.
    QTest::qWait(1200);
    QCOMPARE(stored(), 0);
    QCOMPARE(w().statusBar()->currentMessage().contains("by itself"), page.contains("setInterval"));
    for (int clicks = 1; clicks <= 2; ++clicks) {
        QTest::mouseClick(gui().wkit1->focusProxy(), Qt::LeftButton, {}, {30, 30});
        QTRY_COMPARE_WITH_TIMEOUT(stored(), clicks, 15000);
        // The same pause after a click shows whether a second file follows the first.
        QTest::qWait(1200);
        QCOMPARE(stored(), clicks);
    }
}

void Web::boxesWithoutEndAreSilenced_data() {
    QTest::addColumn<QString>("script");
    QTest::newRow("alarms") << "setTimeout(() => { while (1) { alert('Alarm!'); confirm('Alarm?') } }, 100)";
    QTest::newRow("alarms at once")
        << "for (let i = 0; i < 50; ++i) alert('Alarm!'); setInterval(() => alert('More'), 50)";
    // Each address is new, so every second another request wants a login.
    QTest::newRow("logins") << "setInterval(() => fetch('closed/index.html?' + Math.random()), 1000)";
}

void Web::boxesWithoutEndAreSilenced() {
    QFETCH(QString, script);
    write("calm.html", "<title>Calm</title>");
    write("alarm.html", "<script>" + script.toUtf8() + "</script>");
    goOnline();
    int count = 0;
    // The first box has its check box hidden: 1 > 1 is false. The second shows it, as 2 > 1, and
    // it gets ticked. From then on no box may come, so the count stays at 2.
    const Boxes boxes([&](QDialog *box) {
        auto *quiet = box->findChild<QCheckBox *>();
        QCOMPARE(quiet->isVisible(), ++count > 1);
        quiet->setChecked(quiet->isVisible());
    });
    load("alarm.html");
    QTRY_COMPARE_WITH_TIMEOUT(count, 2, 15000);
    QTest::qWait(3000);  // one that asks without end is ended meanwhile
    const auto isCalm = [&] { return gui().wkit1->title() == "Calm"; };
    for (int attempt = 0; attempt < 4; ++attempt) {  // on a busy computer it is being ended only now
        load("calm.html");                           // of the same site, so it is the same process that has to answer
        if (QTest::qWaitFor(isCalm, 8000)) break;
    }
    QVERIFY(isCalm());
    QCOMPARE(count, 2);
}

void Web::aPageTakesNoWordsFromOtherBoxes() {
    write("curious.html", "<script>setTimeout(() => document.title = 'Got ' + prompt('Name?'), 500)</script>");
    goOnline();
    load("curious.html");
    bool asks = false;
    QTimer look;
    // The program's own box is a QInputDialog; any other modal box must come from the page and is
    // remembered in asks. The box is closed once the page has got null for its question or has
    // opened a box itself, which lets the blocked prompt below return.
    look.callOnTimeout([&] {
        QWidget *box = QApplication::activeModalWidget();
        asks |= box && !qobject_cast<QInputDialog *>(box);
        if (box && (asks || gui().wkit1->title() == "Got null")) box->close();
    });
    // The timer has to run before the prompt opens, because that call returns only when its box is
    // closed.
    look.start(20);
    ++DialogAnswers::alive;
    prompt(w(), "Password");
    --DialogAnswers::alive;
    QVERIFY(!asks);
}

void Web::aSiteMayWantALogin() {
    write("inside.html", "<title>Inside</title>");
    goOnline();
    // One password for each box: the wrong one has to bring up a second box, and after the right
    // one there is none left to give.
    QStringList passwords = {"wrong", "open"};
    const Boxes boxes([&](QDialog *box) {
        QCOMPARE(box->windowTitle(), "files.example");
        const auto lines = box->findChildren<QLineEdit *>();
        lines[0]->setText("anna");
        lines[1]->setText(passwords.takeFirst());
    });
    load("closed/inside.html");
    QTRY_COMPARE_WITH_TIMEOUT(gui().wkit1->title(), QString("Inside"), 15000);
    write("backup.bin", QByteArray(4321, 'x'));
    load("closed/backup.bin");  // is not asked for again
    QTRY_COMPARE_WITH_TIMEOUT(db().value("select count(*) from binObj where binSize = 4321"), QVariant(1), 15000);
}

void Web::whoHasLoggedInGetsHisFiles() {
    write("member.html", "<title>Member</title><script>document.cookie = 'card=anna; path=/'</script>");
    write("7.bin", QByteArray(5432, 'x'));
    goOnline();
    load("member.html");
    QTRY_COMPARE_WITH_TIMEOUT(gui().wkit1->title(), QString("Member"), 15000);
    load("member/7.bin");
    // The address ends in 7.bin, so this name and the pdf type can't have been taken from it.
    QTRY_COMPARE_WITH_TIMEOUT(gui().tvKavetta->currentItem()->text(0), QString("Year_s account.pdf"), 15000);
    const Row file = db().row("select binSize, binFormatType from binObj order by binID desc limit 1");
    QCOMPARE(file[0].toInt(), 5432);
    QVERIFY(file[1].toString().contains("pdf"));
    // Many files lie with somebody else, whom the card is nothing to.
    write("8.bin", QByteArray(6543, 'x'));
    load("to/http://other.example/8.bin");
    QTRY_COMPARE_WITH_TIMEOUT(db().value("select count(*) from binObj where binSize = 6543"), QVariant(1), 15000);
}

void Web::whatPagesStoreGoesWithTheCache() {
    // Each visit adds one record to the page's database and shows how many there are. A third
    // visit would read "Visit 3" if clearing the cache had left the database alone.
    write("visits.html",
          "<script>const stored = indexedDB.open('visits'); stored.onupgradeneeded = () => "
          "stored.result.createObjectStore('all', {autoIncrement: true}); stored.onsuccess = () => { const all = "
          "stored.result.transaction('all', 'readwrite').objectStore('all'); all.add(1); all.count().onsuccess = "
          "count => document.title = 'Visit ' + count.target.result }</script>");
    goOnline();
    const auto visit = [this](const QString &title) {
        load("visits.html");
        QTRY_COMPARE_WITH_TIMEOUT(gui().wkit1->title(), title, 15000);
    };
    visit("Visit 1");
    visit("Visit 2");
    DialogAnswers answers({"ok"});
    gui().actionWebClearLocalCache->trigger();
    QTest::qWait(4000);  // the engine keeps it open for a while
    visit("Visit 1");
}

void Web::aPageIsPrintedBeforeItGoes() {
    // 20000 paragraphs keep the printing busy long enough for the page to be stopped meanwhile.
    write("long.html", "<title>Long</title>" + QByteArray("<p>All work and no play</p>").repeated(20000));
    goOnline();
    load("long.html");
    QTRY_COMPARE_WITH_TIMEOUT(gui().wkit1->title(), QString("Long"), 15000);
    gui().btnShowTabWeb->click();
    QTest::qWait(500);
    DialogAnswers answers({"ok"});
    // It has to be set before the click: it fires as soon as an event loop runs, which may be
    // inside the handling of the click.
    QTimer::singleShot(0, &w(), [this] { gui().actionWebStop->trigger(); });  // in the middle of it
    gui().btnPDFGenerate->click();
    QTRY_VERIFY_WITH_TIMEOUT(KVTree::TreeViewNodeSearchByText(w(), "Long.pdf"), 30000);
}

void Web::whoQuitsMayGiveADownloadUp() {
    write("part.bin", QByteArray(1 << 20, 'x'));
    goOnline();
    bool goesOn = false;
    QTimer user;
    user.callOnTimeout([&] {
        if (gui().pbarKavetta->value() < 1000) return;
        // Closing opens a box with its own event loop, in which this timer would fire again and
        // close the window a second time.
        user.stop();
        // The answers are used in turn: after "no" the window stays and the download goes on,
        // which goesOn records, and after "yes" the window closes and the download is given up.
        DialogAnswers answers({"no", "yes"});
        w().close();
        goesOn = w().DownloadInProgress;
        w().close();
    });
    user.start(100);
    load("drip/part.bin");
    QTRY_VERIFY_WITH_TIMEOUT(!w().isVisible(), 30000);
    QVERIFY(goesOn && !w().DownloadInProgress);
}

void Web::failuresLeaveNothingBehind_data() {
    QTest::addColumn<QString>("address");
    QTest::addColumn<QString>("stored");  // or none, and the user is told
    QTest::addColumn<bool>("fromPage");
    // The parentheses of "Big plan (new).pdf" become underscores in the stored name.
    const char *const name = "Big plan _new_.pdf";
    for (const bool fromPage : {false, true}) {
        const char *const way = fromPage ? "a link" : "an address";
        QTest::addRow("%s without a length", way) << "nolength/Big plan (new).pdf" << name << fromPage;
        QTest::addRow("%s led elsewhere", way) << "to/http://other.example/Big plan (new).pdf" << name << fromPage;
        QTest::addRow("%s cut off", way) << "cut/Big plan (new).pdf"
                                         << "" << fromPage;
    }
    QTest::newRow("an address led to a file of this computer") << "to/file:///etc/hostname"
                                                               << "" << false;
}

void Web::failuresLeaveNothingBehind() {
    QFETCH(QString, address);
    QFETCH(QString, stored);
    QFETCH(bool, fromPage);
    write("Big plan (new).pdf", QByteArray(3 << 20, 'x'));
    goOnline();
    const auto count = [&] { return db().value("select count(*) from binObj").toInt(); };
    const int before = count();
    w().DownloadURL = "";
    {
        // Where nothing is to be stored, one box is expected and answered; otherwise no answer is
        // ready, as no box should come.
        DialogAnswers answers(stored.isEmpty() ? QStringList{"ok"} : QStringList());
        fromPage ? load(address) : w().WebDownload(QUrl("http://files.example/" + address));
        // Waits for one event in either case: the one message about a failure, or the one new row.
        QTRY_COMPARE_WITH_TIMEOUT(stored.isEmpty() ? answers.said.size() : count() - before, 1, 20000);
        if (stored.isEmpty()) QVERIFY(answers.said[0].contains("files.example"));
    }
    QTRY_VERIFY(!w().DownloadInProgress && !gui().pbarKavetta->isVisible());
    QVERIFY(QDir(w().WatchDir).entryList({"_tmpKV_Down*"}).isEmpty());
    // Counted again after the download has ended, so that a late second row is noticed. The
    // condition adds 1 or 0.
    QCOMPARE(count(), before + !stored.isEmpty());
    if (!stored.isEmpty()) QCOMPARE(gui().tvKavetta->currentItem()->text(0), stored);
    // A running download would make the window ask first, so closing at once shows that none is
    // left.
    QVERIFY(w().close());
}

void Web::cleanupTestCase() {
    discard();
    proxy.terminate();
    // The server isn't killed: the end of its input is its signal to stop, and the wait below
    // gives it time to do so.
    server.closeWriteChannel();
    proxy.waitForFinished();
    server.waitForFinished();
}

JOURNEY(Web)
#include "web.moc"
