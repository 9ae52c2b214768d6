/*
 * Tests the database code against real SQLite files in a temporary folder, among them files left
 * by a process killed in the middle of a write. The program plays two parts: with "take",
 * "remove", "merge" or "optimize" as first argument, main does that one job and exits, otherwise
 * it hands over to Qt Test. Tests that need a second process start this same executable with such
 * an argument, then read its output or kill it and look at what the file holds. Before each test,
 * init makes the main database anew, while the folder itself is shared by all of them.
 */
#include <QtTest>
#include <csignal>
#include <future>
#include <sys/resource.h>

#include "core/belongings.h"
#include "core/ids.h"
#include "core/kinds.h"
#include "core/maintenance.h"
#include "core/objects.h"
#include "core/package_file.h"
#include "core/paths.h"
#include "core/references.h"
#include "core/schema.h"
#include "core/secrets.h"

// Qt Test runs the private slots in the order of their declaration and calls init before each of
// them, and before each row of a data-driven one. The helpers above the slots are not run as
// tests. As the class with Q_OBJECT stands in a .cpp file, the moc output has to be included at
// the end.
class DatabaseFile : public QObject {
    Q_OBJECT

    QTemporaryDir folder;
    // Path of the main database, set by init. Tests open their own connections to it, often in an
    // inner block, so that the connection is closed before another process or a file operation
    // takes over.
    QString file;

    // Takes the type before the owner, the other way round than addObject does. The objects share
    // one name, so tests tell them apart by the returned number.
    static int add(Database &db, int type, int owner) { return addObject(db, owner, type, "It").id; }
    // A second program: this one, started anew.
    static std::unique_ptr<QProcess> start(const QStringList &arguments) {
        // The caller owns the process. QProcess kills a child that still runs when it is
        // destroyed, so a test that returns early leaves none behind.
        auto process = std::make_unique<QProcess>();
        // Errors of the child show up in the test's own output, while its standard output stays
        // separate for readAll.
        process->setProcessChannelMode(QProcess::ForwardedErrorChannel);
        process->start(QCoreApplication::applicationFilePath(), arguments);
        return process;
    }
    // Ends a child in the middle of a transaction. It works only if something in the database,
    // such as a trigger with an endless query, keeps the child from finishing by itself.
    void killWhileWriting(QProcess &process) {
        // SQLite creates the rollback journal when a transaction begins to change the file, so its
        // presence shows that writing is under way.
        QTRY_VERIFY(QFile::exists(file + "-journal"));
        // Gives the child time to get from its first change into the endless query. If it still
        // runs after that, it is caught there and has not just finished.
        QTest::qWait(200);
        QCOMPARE(process.state(), QProcess::Running);
        // On Unix this is SIGKILL: no destructor and no rollback runs in the child, so the journal
        // stays for the next one who opens the file.
        process.kill();
        QVERIFY(process.waitForFinished());
    }
    // The view counts up without end, so the maximum is never found. The text serves both as a
    // subquery and as the body of a trigger.
    const QString neverEnds = "select max(i) from numbers";
    // Turns a thrown Failure into its message, and success into an empty string, so that tests can
    // check both in one expression. Exceptions of other types pass through.
    static QString failureOf(const std::function<void()> &work) {
        try {
            work();
        } catch (const Failure &failure) {
            return QString::fromUtf8(failure.what());
        }
        return QString();
    }

private slots:
    void init() {
        file = folder.filePath("Notes.db");
        // createEmptyDatabase refuses a path that already exists, so the file of the test before
        // has to go first.
        QFile::remove(file);
        createEmptyDatabase(file);
        // An endless source of rows for neverEnds. It has to be a view, since SQLite does not
        // accept a with clause in the statements of a trigger.
        Database(file).run(
            "create view numbers as with recursive n(i) as (select 1 union all select i + 1 from n) select i from n");
    }

    void twoProgramsTakeIdentifiers() {
        const auto one = start({"take", file}), two = start({"take", file});
        // Waits without a time limit, as both compete for the same write lock 500 times each.
        // QProcess keeps what they print until it is read.
        QVERIFY(one->waitForFinished(-1) && two->waitForFinished(-1));
        const QList<QByteArray> ids = (one->readAll() + two->readAll()).split('\n');
        QCOMPARE(ids.size(), 1001);  // with the empty text after the last one
        // 1000 different numbers and the one empty text make 1001. A number given to both programs
        // would make the set smaller.
        QCOMPARE(QSet<QByteArray>(ids.begin(), ids.end()).size(), 1001);
        Database db(file);
        // A counter that starts at 1000 and moves by one for each of the 1000 numbers ends here.
        // Lost updates would leave it lower.
        QCOMPARE(db.value("select NextIDToUse from Kavetta").toInt(), 2000);
    }

    void noNumberIsGivenTwice() {
        Database db(file);
        const int mine = add(db, Entry::Document, Root::Documents);
        // The counter is set too low, then to a number already in use, then to the end of the int
        // range. After raiseCounter, the next object must in each case get the number right after
        // the highest one in use.
        for (const qint64 counter : {qint64(3), qint64(mine), qint64(INT_MAX)}) {
            db.run("update Kavetta set NextIDToUse = :counter", {{"counter", counter}});
            raiseCounter(db);
            const int before = db.value("select max(docID) from DocObj").toInt();
            QCOMPARE(add(db, Entry::Document, Root::Documents), before + 1);
        }
        // No object has the number 1'000'000 yet. If the file kept this owner, it would fall to
        // whichever object is given that number later, so raiseCounter has to move it to
        // Root::New.
        const int ofNextMail = add(db, Entry::AnyFile, 1'000'000);
        raiseCounter(db);
        QCOMPARE(valueOf(db, kindOf(Entry::AnyFile), ofNextMail, "binBelongsToID").toInt(), int(Root::New));
    }

    // Nor do they wait for who writes. Only a change raises the number by which others see it.
    void questionsWriteNothing() {
        Database db(file), other(file);
        // The number is read anew at each call, through the connection that does the work.
        const auto number = [&] { return db.value("pragma user_version").toInt(); };
        const int note = add(db, Entry::Note, 3), before = number();
        // Takes the write lock at once, without changing anything. If one of the next two calls on
        // db tried to write, it would meet this lock.
        other.command("begin immediate");
        belongingsOf(db, {{note, 3, Entry::Note, "It"}});
        // The table exists already, so the call has to find that out by reading alone.
        createTable(db, "TreeviewLog");
        other.command("rollback");
        QCOMPARE(number(), before);
        SetIDToUse(db);
        QCOMPARE(number(), before + 1);
    }

    void whatCanWaitGivesWay() {
        Database::keepTo(file);
        // keepTo applies to the whole process, so it is undone on every way out, also when a check
        // fails and returns early.
        const auto closes = qScopeGuard([] { Database::keepTo({}); });
        // Declared before the future: the destructor of a future from std::async waits for its
        // thread, so the flag outlives the thread that sets it.
        std::atomic<bool> writes = false;
        auto later = std::async(std::launch::async, [&] {
            return failureOf([&] {
                // This connection is the one that has to yield. It holds an open transaction with
                // one added note and is then stuck in a query that would not end by itself.
                Database db(file, Database::GivesWay);
                db.transaction([&] {
                    add(db, Entry::Note, 3);
                    writes = true;
                    db.run(QString("update DocObj set docDisplayName = (%1)").arg(neverEnds));
                });
            });
        });
        QTRY_VERIFY(writes);
        // The note added by the other thread is not committed, so a reader sees 0 rows, and sees
        // them without waiting.
        QCOMPARE(Database(file).value("select count(*) from DocObj").toInt(), 0);  // nobody waits to read
        QVERIFY(!Database::isFree(file));
        Database db(file);
        // Asking for this transaction is what makes the other one stop. Its endless query ends
        // with a Failure and its note is rolled back.
        db.transaction([&] {
            QVERIFY(later.get().contains("another program"));
            add(db, Entry::Note, 3);
            QElapsedTimer waited;
            waited.start();
            // With the roles exchanged, the one that gives way must fail soon, and not wait for a
            // transaction that cannot end before this very call returns.
            QVERIFY(!failureOf([&] { Database(file, Database::GivesWay).run("delete from DocObj"); }).isEmpty());
            QVERIFY(waited.elapsed() < 2000);
        });
        // Only the note of this transaction counts: the first was rolled back and the delete never
        // took place.
        QCOMPARE(db.value("select count(*) from DocObj").toInt(), 1);
        QVERIFY(Database::isFree(file));
    }

    // Packages copy whole rows from one to the other.
    void templateHasTheSameTables() {
        const QString copy = folder.filePath("copy.db");
        createDatabaseFromTemplate(copy);
        Database bare(file), full(copy);
        // Sorted by cid, the position of the column. Whole rows are copied, so the same columns in
        // another order would be a difference too.
        const char *const columns =
            "select m.name, c.name, c.type from sqlite_master m, pragma_table_info(m.name) c "
            "where m.type = 'table' and m.name = :table order by c.cid";
        const auto tables = bare.rows("select name from sqlite_master where type = 'table'");
        // Keeps the loop below from passing on an empty or short list. The view made by init is no
        // table and does not appear in it.
        QVERIFY(tables.size() >= 17);
        for (const Row &table : tables)
            QCOMPARE(full.rows(columns, {{"table", table[0]}}), bare.rows(columns, {{"table", table[0]}}));
        QCOMPARE(full.value("select count(*) from DocObj where docDisplayName = 'Welcome to Kavetta'").toInt(), 1);
        // The next number given out must lie above those that the template's tree already uses.
        QVERIFY(full.value("select NextIDToUse from Kavetta").toInt() >
                full.value("select max(tiID) from TreeItems").toInt());
        QCOMPARE(bare.value("select group_concat(tiID) from TreeItems").toString(), "0,1,3,4,5,9,11,12,16");
        QCOMPARE(bare.value("select tiType from TreeItems").toString(), "_0");
        QCOMPARE(bare.value("select DBName from Kavetta").toString(), file);
    }

    void removalTakesWhatTheObjectOwns() {
        Database db(file);
        const int contact = add(db, Entry::Contact, 1), picture = add(db, 503, contact);
        const int mail1 = add(db, Entry::Email, contact), mail2 = add(db, Entry::Email, contact);
        const int arrived = add(db, Entry::Email, contact);  // since the user was asked
        const int attachment2 = add(db, 503, mail2), attachment1 = add(db, 503, mail1);
        // The note's text will show only image. The second picture, other, belongs to the note as
        // well but is not named in it.
        const int note = add(db, Entry::Note, 3), image = add(db, 503, note), other = add(db, 503, note);
        db.update("DocObj", {"docID", note}, {{"docData", QString("<img src=\"cid:%1\" />").arg(image)}});

        // Only what the text shows goes along with the note; other stays in binObj and is found
        // again in the list below.
        QCOMPARE(removeObjects(db, {{note, 0, Entry::Note, ""}}), QSet<int>({note, image}));
        // One of the attachments was moved into the note's folder before.
        QCOMPARE(removeObjects(
                     db, {{contact, 0, Entry::Contact, ""}, {mail1, 0, Entry::Email, ""}, {mail2, 0, Entry::Email, ""}},
                     [&](int id) { return id == attachment1 ? 3 : 0; }),
                 QSet<int>({attachment2, mail1, mail2, contact}));
        QCOMPARE(db.value("select binBelongsToID from binObj where binID = :id", {{"id", attachment1}}).toInt(), 3);
        removeObjects(db, {{attachment1, 0, 503, ""}});
        QCOMPARE(db.value("select group_concat(binID) from binObj").toString(),
                 QString("%1,%2").arg(picture).arg(other));
        // The mail that was not in the list survives its contact and is moved to Root::Contacts.
        QCOMPARE(db.rows("select moID, moBelongsToID from MailObj"), QVector<Row>({{arrived, int(Root::Contacts)}}));
        QCOMPARE(removeObjects(db, {{4711, 0, 421, ""}}), QSet<int>({4711}));  // no such row, no error
    }

    void textsTakeAlongWhatTheyShow_data() {
        QTest::addColumn<int>("type");
        QTest::addColumn<QString>("column");
        QTest::addColumn<QString>("text");
        QTest::addColumn<QString>("belongings");  // A is its own, B another's, C its own, too, but not in the text
        // A and B are shown as images. C is only written out and linked to, which does not count
        // as showing it.
        const QString page = "<p>cid:C</p><img src=\"cid:A\" /><img src=\"cid:B\" /><a href=\"cid:C\">see</a>";
        QTest::newRow("document") << int(Entry::Document) << "docData" << page << "AB";
        // The pictures of an encrypted text can be told only from the Comment lines ahead of its
        // body, and they must be found there.
        QTest::newRow("encrypted") << int(Entry::Note) << "docData"
                                   << "<encrypted>-----BEGIN\nComment: \"cid:A\"\nComment: \"cid:B\"\n\njA0E"
                                   << "AB";
        QTest::newRow("contact") << int(Entry::Contact) << "mcNotes" << page << "AB";
        QTest::newRow("appointment") << int(Entry::TimeItem) << "timHTMLBody" << page << "AB";
        QTest::newRow("invoice") << int(Entry::Invoice) << "invHTMLBody" << page << "AB";
        QTest::newRow("song") << int(Entry::Track) << "toNotes" << page << "AB";
        QTest::newRow("mail") << int(Entry::Email) << "moHTMLBody" << page << "AC";  // never what it names of others
        QTest::newRow("folder") << int(Entry::Document) << "docData"
                                << "<p>My photos</p>"
                                << "";
    }

    void textsTakeAlongWhatTheyShow() {
        QFETCH(int, type);
        QFETCH(QString, column);
        QFETCH(QString, text);
        QFETCH(QString, belongings);
        Database db(file);
        const Kind &kind = kindOf(type);
        // The object under test owns A and C. B belongs to a document of its own, so that showing
        // and owning can be told apart.
        const int object = add(db, type, 3), another = add(db, Entry::Document, 3);
        const QMap<QChar, int> pictures = {
            {'A', add(db, 503, object)}, {'B', add(db, 503, another)}, {'C', add(db, 503, object)}};
        // Puts the real numbers in place of the letters: with A stored as 1005, "cid:A" becomes
        // "cid:1005".
        for (auto picture = pictures.begin(); picture != pictures.end(); ++picture)
            text.replace(QString("cid:") + picture.key(), "cid:" + QString::number(*picture));
        db.update(kind.table, {kind.key, object}, {{column, text}});
        const auto named = [&](const QVector<Object> &objects) {
            QString names;
            // An object that is none of the three gives '?', so an unexpected find fails the
            // comparison and is not passed over.
            for (const Object &object : objects) names += pictures.key(object.id, '?');
            return names;
        };
        QCOMPARE(named(belongingsOf(db, {{object, 3, type, "It"}})), belongings);
        const QVector<Object> shows = textsThatShow(db, {pictures['A']});
        // The search the other way round, from picture to text, must find just this object, and
        // none for the row whose text shows nothing.
        QCOMPARE(shows.size(), belongings.isEmpty() ? 0 : 1);

        // A page that is made anew from another one gets its pictures once.
        db.update("binObj", {"binID", pictures['B']}, {{"binData", "other"}});
        if (type == Entry::Invoice)
            for (const int copies : {1, 0}) QCOMPARE(withOwnPictures(db, object, text).pictures.size(), copies);

        // The copy lives on when all that it came from is gone.
        const int copy = copyObject(db, object, type, "Copy", 3).first().id;
        // The original, the owner of B and B itself all go, so whatever the copy still shows has
        // to be its own.
        removeObjects(db,
                      {{object, 3, type, "It"}, {another, 3, Entry::Document, "It"}, {pictures['B'], 3, 503, "It"}});
        const QString copied =
            db.value("select " + column + " from " + kind.table + " where " + kind.key + " = :id", {{"id", copy}})
                .toString();
        for (const int id : shownIn(copied))
            if (type != Entry::Email || id != pictures['B'])
                QCOMPARE(db.value("select binBelongsToID from binObj where binID = :id", {{"id", id}}).toInt(), copy);
        // What nobody has seen there is not gone with it.
        QCOMPARE(db.row("select 1 from binObj where binID = :id", {{"id", pictures['C']}}).isEmpty(),
                 belongings.contains('C'));
    }

    void removalKilledHalfWay() {
        int mail;
        {
            Database db(file);
            mail = add(db, Entry::Email, Root::Contacts);
            for (int i = 0; i < 3; ++i) add(db, 503, mail);
            // After the mail has gone
            db.run("create trigger slow before delete on binObj begin " + neverEnds + "; end");
        }
        const auto other = start({"remove", file, QString::number(mail)});
        killWhileWriting(*other);
        Database db(file);
        // The two counts are joined as text: 1 mail and 3 attachments give "13". SQLite has rolled
        // the file back from the journal, so the mail is there again.
        QCOMPARE(db.value("select (select count(*) from MailObj) || (select count(*) from binObj)").toString(), "13");
    }

    // All comes with the next attempt, and nothing twice.
    void mergingKilledHalfWay() {
        const QString package = folder.filePath("package");
        createEmptyDatabase(package);
        {
            Database source(package);
            const Object note = addObject(source, Root::Documents, Entry::Document, "Note");
            const Object picture = addObject(source, note.id, 503, "Picture");
            // The fourth value of the tree is preceded by the depth: the picture at 1 lies below
            // the note at 0.
            writeTree(source, {{note.id, note.type, 0, "Note", {}}, {picture.id, picture.type, 1, "Picture", {}}});
            // Set on the target and not on the package: the merge gets stuck after inserting the
            // picture, when the note may already be written.
            Database(file).run("create trigger slow after insert on binObj begin " + neverEnds + "; end");
        }
        const auto merge = start({"merge", file, package});
        killWhileWriting(*merge);
        const QString count =
            "select (select count(*) from DocObj) || (select count(*) from binObj) || (select count(*) from "
            "TreeviewLog)";
        // No document, no picture and no log entry is left of the attempt that was killed.
        QCOMPARE(Database(file).value(count).toString(), "000");
        Database(file).run("drop trigger slow");
        copyFromPackage(file, package);
        // One document, one picture and two log entries, one for each object. Remains of the first
        // attempt would make these numbers higher.
        QCOMPARE(Database(file).value(count).toString(), "112");
        QFile::remove(package);
    }

    void optimizingKilledHalfWay() {
        {
            Database db(file);
            db.transaction([&] {
                // 300 pictures of 50000 bytes are about 15 MB, enough to make the work last a
                // while. One transaction spares a commit for each row.
                for (int i = 0; i < 300; ++i) add(db, 503, Root::Images);
                db.run("update binObj set binData = randomblob(50000)");
            });
        }
        // Five rounds, killed 0, 20, 40, 60 and 80 ms after the journal is seen, so that different
        // stages are hit. Each round goes on with the file that the one before left.
        for (int wait = 0; wait < 100; wait += 20) {
            const auto optimize = start({"optimize", file, folder.path()});
            // The second condition covers a child that is done before its journal could be
            // noticed.
            QTRY_VERIFY(QFile::exists(file + "-journal") || optimize->state() == QProcess::NotRunning);
            QTest::qWait(wait);
            optimize->kill();  // unless it was quicker
            QTRY_COMPARE(optimize->state(), QProcess::NotRunning);
            Database db(file);
            // Wherever the kill fell, all rows, all indexes and the structure of the file must be
            // intact.
            QCOMPARE(db.value("select count(*) from binObj where length(binData) = 50000").toInt(), 300);
            QCOMPARE(db.value("select count(*) from sqlite_master where type = 'index'").toInt(), 11);
            QCOMPARE(db.value("pragma integrity_check").toString(), "ok");
        }
    }

    void failuresLeaveNothingBehind() {
        QDir empty(folder.path());
        QVERIFY(empty.mkdir("empty") && empty.cd("empty"));
        const QString target = empty.filePath("New.db");
        // As on a full disk.
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        // Only the soft limit is lowered. The hard one stays, since an ordinary process could not
        // raise it again.
        const rlimit small{20000, limit.rlim_max};
        // Writing past the limit sends SIGXFSZ, which would end the test program. When it is
        // ignored, the write fails with an error instead.
        std::signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &small);
        const QString bare = failureOf([&] { createEmptyDatabase(target); });
        const QString copied = failureOf([&] { createDatabaseFromTemplate(target); });
        // Restored before any check: a failed check returns at once, and the tests that follow
        // would run with the small limit.
        setrlimit(RLIMIT_FSIZE, &limit);
        QVERIFY2(bare.contains(target), qPrintable(bare));
        QVERIFY2(copied.contains(target), qPrintable(copied));
        // Hidden files are listed too, so a forgotten temporary file or journal would be noticed.
        QCOMPARE(empty.entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot), QStringList());

        // Somebody else can write into this folder.
        const QString secret = empty.filePath("secret");
        writeFile(secret, "Dear diary");
        QFile::setPermissions(secret, QFile::ReadOwner);
        // Runs while makeFile fills its temporary file, and puts a symbolic link to secret in its
        // place.
        const auto swap = [&](QFile &temporary) {
            QVERIFY(QFile::remove(temporary.fileName()) && QFile::link(secret, temporary.fileName()));
        };
        QVERIFY(failureOf([&] { makeFile(file, swap, Existing::Replace); }).contains("somebody else"));
        // makeFile must neither change the permissions of secret through the link nor move the
        // link to the place of the database.
        QVERIFY(!(QFile::permissions(secret) & QFile::WriteOwner) && !QFileInfo(file).isSymLink());

        QVERIFY(failureOf([&] { createEmptyDatabase(file); }).contains("already"));
        Database db(file);
        saveSettings(db, "ImportSettings", {{"MaxSize", 100}});
        // The table has no column Size. The failed attempt must not cost the settings that were
        // saved before.
        QVERIFY(!failureOf([&] { saveSettings(db, "ImportSettings", {{"Size", 1}}); }).isEmpty());
        QCOMPARE(db.value("select MaxSize from ImportSettings").toInt(), 100);
    }

    void theCopyToPassOnHasNoPasswords() {
        const QString path = file + "_dist";
        {
            Database db(file);
            // The same word goes into several tables, so that one search of the finished copy
            // covers all of them.
            db.run("insert into MailAccounts (maID, maNickName) values (1, :secret)", {{"secret", "s3cret"}});
            saveSettings(db, "KVEncryption", {{"PasswdPrivate", "s3cret"}, {"PasswdPublic", "s3cret"}});
            createTable(db, "MsgIDs");
            db.insert("MsgIDs", {{"kvMsgID", "s3cret@x.org101"}});
            db.run("update msgStatus set ReceiveMail = 'OK!!: received for s3cret@x.org'");
            add(db, 503, Root::Images);
        }
        QFile earlier(path);
        // A file at the target path must be replaced and not stand in the way.
        QVERIFY(earlier.open(QFile::WriteOnly) && earlier.write("earlier copy") > 0);
        earlier.close();
        // Permissions unlike the usual default, so that it shows whether the copy takes them over.
        QFile::setPermissions(file, QFile::ReadOwner | QFile::WriteOwner | QFile::ReadGroup);
        QCOMPARE(DB::MakeDBDist(file), path);

        QFile copy(path);
        QVERIFY(copy.open(QFile::ReadOnly));
        // Searches the raw bytes and not the tables, since SQLite can leave deleted content in
        // unused parts of a file.
        QVERIFY(!copy.readAll().contains("s3cret"));
        QCOMPARE(copy.permissions(), QFile::permissions(file));
        QCOMPARE(Database(path).value("select DBName from Kavetta").toString(), path);
        QCOMPARE(Database(path).value("select count(*) from binObj").toInt(), 1);
        QCOMPARE(Database(file).value("select count(*) from MailAccounts").toInt(), 1);
    }

    void optimizing() {
        const auto state = [&] {
            Database db(file);
            // Indexes that SQLite makes by itself for unique and primary keys have no sql text and
            // are left out.
            return db.value("pragma page_size").toString() + " " +
                   db.value("select count(*) from sqlite_master where type = 'index' and sql is not null").toString();
        };
        // The apostrophe checks that the path is quoted properly wherever it gets into SQL. The
        // folder does not exist yet, so the first call has to fail.
        const QString temporary = folder.filePath("it's here");
        QVERIFY(!failureOf([&] { DB::OptimizeDB(file, temporary); }).isEmpty());
        QVERIFY(QDir().mkdir(temporary));
        // The second round starts from a file that is already optimized and must come to the same
        // result.
        for (int again = 0; again < 2; ++again) {
            DB::OptimizeDB(file, temporary);
            QCOMPARE(state(), "16384 11");
        }
        // rmdir removes only an empty folder, so this also shows that no temporary file was left
        // in it.
        QVERIFY(QDir().rmdir(temporary));  // later work must not depend on it
        // A vacuum needs temporary storage of its own, so it would fail if SQLite still pointed to
        // the removed folder.
        Database(file).command("vacuum");
    }

    void temporaryFiles() {
        const QString first = CreateTempDir(), second = CreateTempDir();
        QVERIFY(second.startsWith(first + "_kvtmp") && second.endsWith('/'));
        const QString name = CreateTempFile("_tmpKV_", ".png");
        // New files go into the directory made last.
        QVERIFY(name.startsWith(second + "_tmpKV_") && name.endsWith(".png") && QFile::exists(name));
        QVERIFY(CreateTempFile("_tmpKV_", ".png") != name);
        RemoveTempDir();
        // One call is enough, although CreateTempDir was called twice.
        QVERIFY(!QFile::exists(first));
    }

    void dataPasswords() {
        const QString verifier = passwordVerifier("sesame ");
        QVERIFY(isVerifier(verifier) && !isVerifier(""));
        // The space at the end is part of the password: without it, the next check must fail.
        QVERIFY(passwordMatches("sesame ", verifier));
        QVERIFY(!passwordMatches("sesame", verifier));
        // The same password gives a different verifier each time, so verifiers can only be checked
        // with passwordMatches and not compared.
        QVERIFY(verifier != passwordVerifier("sesame "));
        const QString digest = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
        QVERIFY(passwordMatches("abc", digest) && !passwordMatches("abd", digest));
        // Section 3 and what follows is kept from the real verifier, only the count before it is
        // replaced. So high a count has to be refused before any computing starts.
        QVERIFY(!passwordMatches("abc", "$pbkdf2-sha256$i=2000000000$" + verifier.section('$', 3)));  // takes an hour
    }

    void serverPasswords() {
        // Puts the key file into the test folder, so the user's own configuration is neither read
        // nor changed.
        qputenv("XDG_CONFIG_HOME", folder.filePath("config").toLocal8Bit());
        const QString sealed = sealPassword("s3cret\u00e4", {"mail.x.org"});
        QVERIFY(!sealed.contains("s3cret"));
        // The host is compared without regard to case and to spaces around it.
        QCOMPARE(openPassword(sealed, {"Mail.x.org "}), QString("s3cret\u00e4"));
        // The sealed text is bound to its host. A longer name that merely begins with the right
        // one must not open it.
        for (const char *other : {"", "mail.thief.org", "mail.x.org.thief.org"})
            QCOMPARE(openPassword(sealed, {other}), "");
        const Peer open{"mail.x.org", false};  // which whoever changes the database can make of it
        // The second value is bound as well: the same host with false does not open what was
        // sealed without it, though it opens what was sealed for just that peer.
        QCOMPARE(openPassword(sealed, open), "");
        QCOMPARE(openPassword(sealPassword("s3cret", open), open), "s3cret");
        // A text that was not sealed is returned as it is.
        QCOMPARE(openPassword("plain from before", {"mail.x.org"}), QString("plain from before"));
        const QFile::Permissions others = QFile::ReadGroup | QFile::ReadOther;
        QVERIFY(!(QFile::permissions(folder.filePath("config/Kavetta/server-passwords.key")) & others));
        // Another configuration folder means another key. The sealed text must not open there,
        // neither before a key exists nor after sealPassword has been used.
        qputenv("XDG_CONFIG_HOME", folder.filePath("another computer").toLocal8Bit());
        QCOMPARE(openPassword(sealed, {"mail.x.org"}), QString());
        sealPassword("other", {"mail.x.org"});
        QCOMPARE(openPassword(sealed, {"mail.x.org"}), QString());
    }
};

// The modes for child processes have to be checked before qExec, which would take their names for
// test functions. value(1) gives an empty string when there is no argument, so a plain start goes
// on to the tests.
int main(int argc, char **argv) {
    QCoreApplication app(argc, argv);
    const QStringList arguments = app.arguments();
    if (arguments.value(1) == "take") {
        Database db(arguments[2]);
        db.command("pragma synchronous = off");  // on a busy disk, one could wait in vain while the other hurries on
        // One number on each line, as twoProgramsTakeIdentifiers splits the output at line breaks.
        for (int i = 0; i < 500; ++i) std::printf("%d\n", SetIDToUse(db));
        return 0;
    }
    if (arguments.value(1) == "remove") {
        Database db(arguments[2]);
        removeObjects(db, {{arguments[3].toInt(), 0, Entry::Email, ""}});
        return 0;
    }
    if (arguments.value(1) == "merge") {
        copyFromPackage(arguments[2], arguments[3]);
        return 0;
    }
    if (arguments.value(1) == "optimize") {
        DB::OptimizeDB(arguments[2], arguments[3]);
        return 0;
    }
    DatabaseFile test;
    return QTest::qExec(&test, argc, argv);
}
#include "database.moc"
