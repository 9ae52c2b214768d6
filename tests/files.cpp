/*
 * Brings files into the database by import, drop and watched folder, hands them to outside
 * programs, and checks what comes back, also after an end or a crash. A test sets up files in
 * folder, which init() replaces before each run, acts on the window, and compares rows read
 * straight from the tables. What the timer brings is awaited with QTRY macros; what quitting must
 * bring home is checked right after restart(). The watched folder is written to the database
 * first, and a restart follows before it is used.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDropEvent>
#include <QMimeData>
#include <atomic>
#include <future>
#include <thread>

#include "core/formats.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "core/trust.h"
#include "encryption/encryption.h"
#include "mainwindow/saver.h"
#include "tests/window.h"
#include "transfer/watched_folder.h"
#include "tree/tree.h"

// Files on their way into the database and out to their own programs
class Files : public QObject, protected Program {
    Q_OBJECT

private slots:
    void init() { folder.reset(new QTemporaryDir); }
    void filesOfAllKindsArrive();
    void theWatchedFolderLosesNothing();
    void othersCantSwapAFileForALink();
    void editsInOtherProgramsComeBack();
    void nothingGoesWithTheFolderOfARun();
    void editsOutliveTheEnd();
    void whoQuitsWaitsForOtherPrograms();
    void editsOutliveACrash();
    void otherProgramsAreFound_data();
    void otherProgramsAreFound();
    void programsAreOpenedAsWhatTheyAre();
    void aFileWithoutAProgramSaysSo();
    void quittingNamesWhatOtherProgramsStillHave();

private:
    void watchFolder() {
        Database file(database);
        saveSettings(file, "ImportSettings", {{"WatchDir", folder->path()}});
        trustSetting(file, "WatchDir", folder->path());
    }
    // The interval is set on the window that runs after restart(), so the order matters. With 60
    // ms, a wait of 300 ms spans about five rounds of the timer.
    void openWithFastWatch() {
        restart();
        w().WatchDirTimer.setInterval(60);
    }
    // Gives the path back so that calls can be nested. WriteOnly empties an existing file, Append
    // keeps it. A failed open or a short write ends the whole run through qFatal().
    QString write(const QString &path, const QByteArray &bytes, QFile::OpenMode mode = QFile::WriteOnly) {
        QFile file(path);
        if (!file.open(mode) || file.write(bytes) != bytes.size()) qFatal("%s", qPrintable(file.errorString()));
        return path;
    }
    QString tooLarge(const QString &path) {
        QFile file(write(path, "x"));
        file.resize(980123457);
        return path;
    }
    // Both events are handled inside sendEvent(), so the data can live on the stack. A failed
    // comparison leaves only this helper: the calling test is marked as failed but goes on.
    void drop(QWidget *target, const QStringList &paths) {
        QMimeData data;
        QList<QUrl> urls;
        for (const QString &path : paths) urls << QUrl::fromLocalFile(path);
        data.setUrls(urls);
        QDragEnterEvent enter(QPoint(5, 5), Qt::MoveAction | Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(target, &enter);
        QDropEvent event(QPointF(5, 5), Qt::MoveAction | Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(target, &event);
        // Move is offered too, and a program that is told its files were moved may delete them, so
        // the answer has to be copy.
        QCOMPARE(event.dropAction(), Qt::CopyAction);
    }
    // The data of the object that was imported from the path
    Row stored(const QString &path) {
        // The columns come in the same order in all three queries: data, parent, type, identifier.
        // So row[3] is the identifier whichever table has the path. An empty row means that none
        // of them has it.
        for (const char *sql : {"select binData, binBelongsToID, binType, binID from binObj where binOrgFileName=:path",
                                "select toData, toBelongsToID, toType, toID from TrackObj where toOrgFileName=:path",
                                "select voData, voBelongsToID, voType, voID from VideoObj where voOrgFileName=:path"})
            if (const Row row = db().row(sql, {{"path", path}}); !row.isEmpty()) return row;
        return {};
    }
    QByteArray data(int DBID) {
        return db().value("select binData from binObj where binID=:id", {{"id", DBID}}).toByteArray();
    }
    QTreeWidgetItem *imported(const QString &name) { return KVTree::TreeViewNodeSearchByText(w(), name); }
    // Imports a text and opens it with a program that does nothing; gives the identifier and the file it lies in.
    std::pair<int, QString> openOutside(const QString &name, const QByteArray &text) {
        gui().cbxOSEnvAppFileExtRelation->addItem(".txt -> /bin/true");
        gui().cbxOSEnvAppFileExtRelation->addItem(".kra -> /bin/true");
        gui().btnOSEnvApply->click();
        w().ImportFiles({write(folder->filePath(name), text)}, false, false, Root::New);
        const int DBID = itemId(gui().tvKavetta->currentItem());
        gui().actionView->trigger();
        // The underscore after the number keeps 12 from matching the file of 123. If nothing is
        // found, the path returned is just the folder.
        const QStringList files = QDir(tmpDir()).entryList({QString("_tmpKV_%1_*").arg(DBID)});
        return {DBID, tmpDir() + files.value(0)};
    }

    struct Patience : QTimer {  // accepts all boxes
        // The timer also runs in the event loop of a modal dialog, so a box that blocks the test
        // is accepted after about 20 ms. The count in alive stays raised for as long as this
        // object lives.
        Patience() {
            ++DialogAnswers::alive;
            callOnTimeout([] {
                if (auto *box = qobject_cast<QDialog *>(QApplication::activeModalWidget())) box->accept();
            });
            start(20);
        }
        ~Patience() override { --DialogAnswers::alive; }
    };

    std::unique_ptr<QTemporaryDir> folder;
};

void Files::quittingNamesWhatOtherProgramsStillHave() {
    start();
    // The editor is a script that runs until the file closing appears, so the test decides when
    // the outside program ends.
    const QString closing = folder->filePath("closing"),
                  editor = write(folder->filePath("editor"),
                                 "#!/bin/sh\nwhile [ ! -e " + closing.toUtf8() + " ]; do sleep 0.1; done\n");
    QFile::setPermissions(editor, QFile::ReadOwner | QFile::ExeOwner);
    gui().cbxOSEnvAppFileExtRelation->addItem(".txt -> " + editor);
    gui().btnOSEnvApply->click();
    w().ImportFiles({write(folder->filePath("Plan.txt"), "Words")}, false, false, Root::New);
    gui().actionView->trigger();
    {
        DialogAnswers answers({"cancel"});
        QVERIFY(!w().close());
        QVERIFY2(answers.said[0].contains("Plan.txt"), qPrintable(answers.said[0]));
    }
    QVERIFY(w().isVisible() && QFile::exists(tmpDir()));
    write(closing, "");
    // The script needs up to a tenth of a second to see its file. quit() comes after that, since
    // no answer is ready for another question.
    QTRY_VERIFY(openElsewhere().isEmpty());
    quit();
}

void Files::filesOfAllKindsArrive() {
    start();
    // Names that are easily damaged on the way: a percent code that must not become a space, a
    // line break, a leading dot, 204 characters, quotes and markup.
    QStringList names = {"a%20b.txt",
                         "two\nlines.txt",
                         "no ending",
                         ".hidden",
                         "back\\slash.doc",
                         "Grüße 你好.PDF",
                         QString(200, 'x') + ".odt",
                         "archive.tar.gz",
                         "it's \"quoted\" & <b>.html"};
    for (const Format &format : formatTable())
        if (const QString name = "file." + format.extension; !names.contains(name)) names << name;
    for (int i = 0; names.size() < 200; ++i) names << QString("picture %1.jpg").arg(i);
    QHash<QString, QByteArray> files;
    for (const QString &name : names) {
        // The length grows by 37 with each file already made: 1, 38, then 75, which is emptied
        // again for the name without an ending. No two lengths are equal, so swapped contents show
        // in the comparison.
        QByteArray bytes(1 + files.size() * 37, '\0');
        for (int i = 0; i < bytes.size(); ++i) bytes[i] = char(i * 31 + files.size());
        if (name == "no ending") bytes.clear();
        files.insert(write(folder->filePath(name), bytes), bytes);
    }
    // Builds the 128 bytes of an ID3v1 tag, which lies at the end of a file: 3 for TAG, three
    // fields of 30, 4 for the year, 30 for the comment, 1 for the genre. Short texts are filled up
    // with zero bytes.
    const auto field = [](const char *text) { return QByteArray(text).leftJustified(30, '\0'); };
    const QByteArray song =
        "sound TAG" + field("Song*") + field("") + field("Album") + "1999" + field("Live") + char(17);
    const QString tagged = write(folder->filePath("Track 1.MP3"), song);
    files.insert(tagged, song);
    const QString large = tooLarge(folder->filePath("large.iso"));
    QStringList dropped = files.keys();
    dropped << large << folder->filePath("gone.txt") << folder->path();

    click(gui().tvKavetta->find(Root::Documents));
    {
        DialogAnswers answers({"ok"});
        drop(gui().txtSearchFor, dropped);
        QTRY_COMPARE_WITH_TIMEOUT(answers.said.size(), 1, 60000);
        for (const char *word : {"large.iso", "980 MB", "gone.txt", "not there any more", "folder"})
            QVERIFY2(answers.said[0].contains(word), word);
    }
    {
        DialogAnswers answers({"Letter", "ok"});
        gui().actionNewDocument->trigger();
        drop(gui().txtDocEditor->viewport(), {large});
        QCOMPARE(answers.said.size(), 1);  // the program that it comes from has waited until now
        QTRY_COMPARE(answers.said.size(), 2);
    }
    QVERIFY(!gui().pbarKavetta->isVisible());
    QCOMPARE(gui().lstDroppedFiles->count() + w().DroppedFiles.size(), 0);
    QVERIFY(stored(large).isEmpty());
    for (auto it = files.cbegin(); it != files.cend(); ++it) {
        const Row row = stored(it.key());
        QVERIFY2(!row.isEmpty(), qPrintable(it.key()));
        const Kind &kind = kindOf(row[2].toInt());  // tells every command where the object lies
        const QString sql = QString("select %1 from %2 where %3=:id").arg(kind.data, kind.table, kind.key);
        QVERIFY2(db().value(sql, {{"id", row[3]}}).toByteArray() == it.value(), qPrintable(it.key()));
        // Films go below Tracks although Documents was clicked before the drop; the rest, the song
        // included, stays below Documents.
        QCOMPARE(row[1].toInt(), isMovie(row[2].toInt()) ? int(Root::Tracks) : int(Root::Documents));
        QCOMPARE(itemType(gui().tvKavetta->find(row[3].toInt())), row[2].toInt());
        QVERIFY(QFile::exists(it.key()));
    }
    // The artist is empty in the tag, so the file name stands in for it. The star in the title
    // becomes an underscore, and genre byte 17 comes back as Rock.
    QCOMPARE(
        db().row("select toDisplayName, toArtist, toAlbum, toGenre, toNotes from TrackObj where toOrgFileName=:path",
                 {{"path", tagged}}),
        Row({"Song_", "Track 1.MP3", "Album", "Rock", "Live"}));
}

void Files::theWatchedFolderLosesNothing() {
    start();
    watchFolder();
    openWithFastWatch();
    // Only the first is a lock file. The second has the letters lock in its name as well and must
    // arrive all the same.
    const QString lock = write(folder->filePath("clock.lock"), "12:00"),
                  work = write(folder->filePath("Clockwork, list.txt"), "Springs");
    const QString backup = folder->filePath("notes of 2031");
    QVERIFY(QFile::copy(database, backup));
    const QString packed = write(folder->filePath("notes.db.zip"), "PK");
    mkfifo(QFile::encodeName(folder->filePath(".pipe")), 0600);  // whoever opens it waits for ever
    QVERIFY(QFile::link(folder->filePath(".pipe"), folder->filePath("pipe.txt")));
    const QTemporaryDir home;  // of the user, while others may write to the watched folder
    QVERIFY(QFile::link(write(home.filePath("diary"), "Dear diary"), folder->filePath("diary.txt")));
    const QString growing = write(folder->filePath("growing.txt"), "");
    // A line comes about every 40 ms and the timer every 60, so the file has grown between two
    // looks and must not be taken yet.
    for (int i = 0; i < 10; ++i) {
        write(growing, "line\n", QFile::Append);
        QTest::qWait(40);
        QVERIFY(!imported("growing.txt"));
    }
    {
        QFile slow(growing);  // a copy that makes a pause
        QVERIFY(slow.open(QFile::Append));
        // For about five rounds the size stays the same while the file is still open for writing,
        // so an unchanged size alone must not be enough.
        QTest::qWait(300);
        QVERIFY(!imported("growing.txt"));
    }
    QTRY_VERIFY(!QFile::exists(growing) && !QFile::exists(work));
    QCOMPARE(stored(work)[0].toByteArray(), QByteArray("Springs"));
    QCOMPARE(stored(growing)[0].toByteArray(), QByteArray("line\n").repeated(10));
    QCOMPARE(itemId(imported("growing.txt")->parent()), int(Root::New));
    tooLarge(folder->filePath("large.iso"));
    QVERIFY(notice().contains("980 MB"));
    QTest::qWait(300);
    QVERIFY(!gui().btnNotice->isVisible());  // told once, although the folder is looked at again and again
    // With the timer stopped, late.txt appears while nobody is looking. The next run has to find
    // it, and tells of the large file once more.
    w().WatchDirTimer.stop();
    write(folder->filePath("late.txt"), "late");
    openWithFastWatch();
    QTRY_VERIFY(imported("late.txt"));
    QVERIFY(notice().contains("980 MB"));
    QVERIFY(!imported("diary.txt"));
    for (const QString &left : {lock, backup, packed, folder->filePath("large.iso")})
        QVERIFY2(QFile::exists(left), qPrintable(left));
}

void Files::othersCantSwapAFileForALink() {
    start();
    watchFolder();
    const QTemporaryDir home, others;
    // Both texts are 10 bytes long and get the same time below, so neither size nor date tells one
    // from the other.
    const QByteArray diary = QFile::encodeName(write(home.filePath("diary"), "Dear diary")),
                     letter = QFile::encodeName(write(others.filePath("letter"), "Dear Anna ")),
                     next = QFile::encodeName(others.filePath("next"));
    const timespec longAgo[2] = {{1'000'000'000, 0}, {1'000'000'000, 0}};
    for (const QByteArray &file : {diary, letter}) utimensat(AT_FDCWD, file, longAgo, 0);
    std::atomic<bool> over = false;
    std::thread thief([&] {
        // Odd turns put the letter in place, even turns a link to the diary. The name changes
        // every 99 turns: 0 to 98 fight over "letter 0.txt", 99 to 197 over "letter 1.txt", and
        // turn 9801 begins again with 0.
        for (int i = 0; !over; ++i) {
            unlink(next);
            i % 2 ? link(letter, next) : symlink(diary, next);
            rename(next, QFile::encodeName(folder->filePath(QString("letter %1.txt").arg(i / 99 % 99))));
        }
    });
    // Runs on every return, also when a check fails, because destroying a thread that was not
    // joined would end the process. Declared after over and thief, it is destroyed before them.
    const auto end = qScopeGuard([&] { over = true, thief.join(); });
    const Patience patience;  // with the boxes that tell of it
    openWithFastWatch();
    const auto count = [&](const char *text) {
        return db().value("select count(*) from binObj where binData = :text", {{"text", QByteArray(text)}}).toInt();
    };
    QTRY_VERIFY_WITH_TIMEOUT(count("Dear Anna ") > 9, 30000);
    QCOMPARE(count("Dear diary"), 0);
}

void Files::editsInOtherProgramsComeBack() {
    start();
    openWithFastWatch();
    const auto [DBID, file] = openOutside("clock, list.txt", "Milk");
    QCOMPARE(QFileInfo(file).fileName(), QString("_tmpKV_%1_clock__list.txt").arg(DBID));
    write(file, "Milk\nEggs");
    QTRY_COMPARE(data(DBID), QByteArray("Milk\nEggs"));

    // Opening again before the edit is back, while the program still has the file
    w().WatchDirTimer.stop();
    // With the timer stopped, only the View action can bring this edit back, and it has to do so
    // before it returns. Without flush() the bytes would still lie in this handle's buffer.
    QFile program(file);
    QVERIFY(program.open(QFile::Append));
    program.write("\nBread");
    program.flush();
    gui().actionView->trigger();
    QCOMPARE(data(DBID), QByteArray("Milk\nEggs\nBread"));
    // The program writes on through the handle it had before. Had the View action put a new file
    // in its place, these bytes would go to the old one and be lost.
    program.write("\nTea");
    program.close();
    w().WatchDirTimer.start();
    QTRY_COMPARE(data(DBID), QByteArray("Milk\nEggs\nBread\nTea"));
    QCOMPARE(db().value("select binSize = length(binData) from binObj where binID = :DBID", {{"DBID", DBID}}).toInt(),
             1);

    // Saved as PDF beside it: a new object with a name of its own
    write(w().WatchDir + QString("_tmpKV_%1_list.pdf").arg(DBID), "%PDF");
    QTRY_VERIFY(imported("list.pdf"));

    // Encrypted meanwhile: the edit must not uncover it
    w().PasswdPrivate = "secret";
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(DBID));
    QVERIFY(Encrypt::EncryptTreeItem(w(), DBID, 600, "secret"));
    write(file, "Cheese");
    // Read before the event loop runs again, so the timer has not yet brought Cheese in and this
    // is still the encrypted old text.
    const QByteArray before = data(DBID);
    QTRY_VERIFY(data(DBID) != before);
    QVERIFY(Encrypt::isEncrypted(data(DBID)));
    QCOMPARE(Decrypt::DecryptData(w(), data(DBID)).value_or(""), QByteArray("Cheese"));

    // Opened encrypted, it can be read only, since its changes would not come back
    gui().actionView->trigger();
    const QString readable = w().WatchDir + QString("_tmpKV_Encrypt_%1_clock__list.txt").arg(DBID);
    QCOMPARE(QFileInfo(readable).permissions() & (QFile::WriteOwner | QFile::ReadGroup | QFile::ReadOther), 0);
}

// The program's own folder goes at the end, but nothing that was put there.
void Files::nothingGoesWithTheFolderOfARun() {
    start();
    const QString photos = tmpDir() + "Photos/2031/";
    QVERIFY(QDir().mkpath(photos) && QDir().mkpath(tmpDir() + "Empty"));
    QStringList put;
    // Each file contains its own relative path, so the loop after the restart can compare the data
    // with what follows the old folder in the path.
    for (const char *name : {"Measurements.dat", "List#", "~Draft.txt", ".hidden", "key.asc", "Photos/2031/sea.jpg",
                             "Photos/2031/Words.dic", "Photos/no ending"})
        put << write(tmpDir() + name, name);
    write(tmpDir() + ".~lock.List.odt#", "Ann");
    const QString before = tmpDir(), large = tooLarge(before + "Photos/large.iso");
    {
        // The first answer is for close(), the second for restart(), so both have to happen in
        // this block. The question must name the file that is too large, but not List#, which can
        // be stored.
        DialogAnswers answers({"cancel", "yes"});
        QVERIFY(!w().close());
        QVERIFY2(answers.said[0].contains("Photos/large.iso") && !answers.said[0].contains("List"),
                 qPrintable(answers.said[0]));
        restart();
    }
    for (const QString &path : qAsConst(put)) QCOMPARE(stored(path)[0].toByteArray(), path.mid(before.size()).toUtf8());
    QCOMPARE(imported("sea.jpg")->parent()->text(0), QString("/2031"));
    QVERIFY(!imported(".~lock.List.odt#"));
    QVERIFY(!QFile::exists(before) && QFile::exists(tmpDir() + "Photos/large.iso"));  // tried again
    QFile::remove(tmpDir() + "Photos/large.iso");
}

void Files::editsOutliveTheEnd() {
    start();
    watchFolder();
    restart();
    const auto [DBID, file] = openOutside("drawing.kra", "one");
    QVERIFY(file.endsWith("_drawing.kra"));
    QVERIFY(!file.startsWith(folder->path()));  // where others may write
    write(file, "two");
    // A second file, as an outside program might save it beside the first. Quitting itself has to
    // pick up both, as the test does not wait for the timer.
    write(QFileInfo(file).path() + QString("/_tmpKV_%1_plan.pdf").arg(DBID), "%PDF");
    restart();  // at once
    QCOMPARE(data(DBID), QByteArray("two"));
    QVERIFY(imported("plan.pdf"));
    QVERIFY(!QFile::exists(file));
}

void Files::whoQuitsWaitsForOtherPrograms() {
    start();
    const auto [DBID, file] = openOutside("plan.txt", "one");
    write(file, "two");
    std::promise<void> begun;
    const auto other = std::async(std::launch::async, [&] {
        Database backup(database);
        // In SQLite a plain begin takes no lock yet. The select does, and the open transaction
        // keeps it for the 7 seconds.
        backup.command("begin");
        backup.value("select count(*) from binObj");
        begun.set_value();
        QThread::sleep(7);
    });
    begun.get_future().wait();
    restart();  // without a question
    QCOMPARE(data(DBID), QByteArray("two"));

    const QScopedValueRollback<int> patience(Database::patience, 100);
    Database endless(database);
    endless.command("begin immediate");
    // The first close finds nothing unsaved. The round then leaves a changed text behind, so the
    // second close has to warn of a loss.
    for (const char *const atStake : {"Everything is saved", "will be lost"}) {
        DialogAnswers answers({"cancel"});
        QVERIFY(!w().close());
        QVERIFY2(answers.said[0].contains(atStake), qPrintable(answers.said[0]));
        gui().txtDF->setPlainText("Milk");
        gui().txtDF->document()->setModified(true);
    }
    endless.command("rollback");
    restart();
    QCOMPARE(gui().txtDF->toPlainText(), QString("Milk"));
}

void Files::editsOutliveACrash() {
    start();
    const auto [DBID, file] = openOutside("letter.txt", "Dear Ann");
    const auto [same, unchanged] = openOutside("same.txt", "same");
    const int number = db().value("select DBID from Kavetta").toInt();
    // What killed runs left: one with this database, which was renamed since, and one with another
    const QTemporaryDir crash(QDir::tempPath() + "/_kvtmpXXXXXX"), other(QDir::tempPath() + "/_kvtmpXXXXXX");
    const QString crashed = crash.path() + '/', others = other.path() + '/';
    // The name is that of the file opened in this run, so its number leads to the same object. The
    // changed text has to arrive as a new object beside Dear Ann; the unchanged one must add
    // nothing.
    write(crashed + QFileInfo(file).fileName(), "Dear Ann, hello");
    write(crashed + QFileInfo(unchanged).fileName(), "same");
    write(crashed + "copy.txt", "copy");
    QVERIFY(QDir(crashed).mkdir("Photos"));
    write(crashed + "Photos/sea.jpg", "waves");
    // The first line is the number of the database, the second its path. That path is not the one
    // in use now, so the number has to decide.
    write(crashed + ".run", QByteArray::number(number) + "\n/gone/before.db");
    const QString theirs = write(others + "_tmpKV_1003_theirs.txt", "theirs");
    const QString song = write(others + "_tmpKV_NowPlaying_1004_song.mp3", "decrypted");
    // One more than our number, so the folder belongs to another database: its edit stays, but the
    // decrypted song has to go.
    write(others + ".run", QByteArray::number(number + 1) + "\n/gone/other.db");
    restart();
    w().WatchDirTimer.setInterval(60);
    QTRY_VERIFY(imported("copy.txt"));
    QCOMPARE(data(DBID), QByteArray("Dear Ann"));
    QCOMPARE(db().rows("select binData from binObj where binID > :id order by binData", {{"id", same}}),
             QVector<Row>({{"Dear Ann, hello"}, {"copy"}}));
    QVERIFY(!QDir(crashed).exists());
    QVERIFY(QFile::exists(tmpDir() + "Photos/sea.jpg"));
    QVERIFY(QFile::exists(theirs) && !QFile::exists(song));
}

// The rows show the order of the search: the ending of the name, then that of the source, then the
// second field of the format. Nothing is set for gz, so archive.zip leads to unzip; where the
// source has no ending, pdf from the format decides.
void Files::otherProgramsAreFound_data() {
    QTest::addColumn<QString>("name");
    QTest::addColumn<QString>("source");
    QTest::addColumn<QString>("format");
    QTest::addColumn<QString>("program");
    QTest::newRow("last entry holds") << "a.pdf"
                                      << ""
                                      << "application/pdf,pdf,210,0"
                                      << "/opt/my viewer";
    QTest::newRow("capitals in the name") << "a.PDF"
                                          << ""
                                          << ""
                                          << "/opt/my viewer";
    QTest::newRow("capitals in the list") << "a.xyz"
                                          << ""
                                          << "a/b,xyz,1,0"
                                          << "_none_";
    QTest::newRow("by source") << "archive.tar.gz"
                               << "/home/archive.zip"
                               << "a/b,pdf,1,0"
                               << "/bin/unzip";
    QTest::newRow("by format") << "archive.tar.gz"
                               << "/home/archive"
                               << "a/b,pdf,1,0"
                               << "/opt/my viewer";
}

void Files::otherProgramsAreFound() {
    QFETCH(QString, name);
    QFETCH(QString, source);
    QFETCH(QString, format);
    // compare() gives 0 for equal texts, so the program starts in this row only and serves the
    // rows after it. The row has to stay first.
    if (!QString(QTest::currentDataTag()).compare("last entry holds")) start();
    gui().cbxOSEnvAppFileExtRelation->clear();
    gui().cbxOSEnvAppFileExtRelation->addItems(
        {".pdf -> /bin/first", ".XYZ -> /bin/x", ".zip -> /bin/unzip", ".pdf -> /opt/my viewer"});
    gui().btnOSEnvApply->click();
    QTEST(w().DetectAppToStart(name, source, format).first, "program");
}

// A stranger's package can call a program "Bill.pdf", and that is what a double click would start.
void Files::programsAreOpenedAsWhatTheyAre() {
    start();
    const QString opened = folder->filePath("opened"),
                  viewer = write(folder->filePath("viewer"), "#!/bin/sh\ntouch " + opened.toUtf8());
    QFile::setPermissions(viewer, QFile::ReadOwner | QFile::ExeOwner);
    gui().cbxOSEnvAppFileExtRelation->addItem(".pdf -> " + viewer);
    gui().btnOSEnvApply->click();
    // The jar has to come first: once the viewer has run for the pdf, its mark exists and could no
    // longer show that nothing was started.
    for (const char *source : {"Bill.jar", "Bill.pdf"}) {
        Database file(database);
        const Object bill =
            SaveBinData(file, Root::New, "Bill.pdf", source, 603, "application/octet-stream,bin,603,0", "x");
        gui().tvKavetta->setCurrentItem(showNew(w(), bill, {}));
        const bool isProgram = QString(source).endsWith("jar");
        DialogAnswers answers(isProgram ? QStringList{"ok"} : QStringList());
        gui().actionView->trigger();
        // That nothing starts can only be shown by waiting a while. For the pdf the wait ends as
        // soon as the viewer has left its mark.
        isProgram ? QTest::qWait(500) : void(QTest::qWaitFor([&] { return QFile::exists(opened); }, 10000));
        QCOMPARE(QFile::exists(opened), !isProgram);
    }
}

void Files::aFileWithoutAProgramSaysSo() {
    start();
    // Leads the search for desktop entries and a browser nowhere, so that programs installed on
    // the machine do not matter. The variables stay set for the rest of the process.
    for (const char *where : {"XDG_DATA_HOME", "XDG_DATA_DIRS", "BROWSER"}) qputenv(where, "/none");
    Database file(database);
    const Object backup =
        SaveBinData(file, Root::New, "Backup.7zp", "Backup.7zp", 900, "application/octet-stream,7zp,900,0", "x");
    gui().tvKavetta->setCurrentItem(showNew(w(), backup, {}));
    DialogAnswers answers({"ok"});
    gui().actionView->trigger();
    QTRY_VERIFY_WITH_TIMEOUT(answers.said[0].contains("No program on this computer opens “Backup.7zp”"), 10000);
}

JOURNEY(Files)
#include "files.moc"
