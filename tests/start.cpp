#include <sys/file.h>
#include <sys/stat.h>

#include <QToolTip>
#include <numeric>

#include "core/paths.h"
#include "core/schema.h"
#include "tests/window.h"

// From the first look at the window to its end.
class Start : public QObject, protected Program {
    Q_OBJECT

    QString mark() { return db().value("select DBName from Kavetta").toString(); }
    static bool opens() { return std::unique_ptr<QMainWindow>(openKavetta(false)) != nullptr; }

    // Leaves the database as a program that was killed while it wrote a large table.
    const QString newTable =
        "create table half as with recursive n(i) as (select 1 union all select i + 1 from n where i < 300) "
        "select 1000 + i as i, zeroblob(5000) as bytes from n";
    void killWhileWriting(const QStringList &commands) {
        const QString journal = database + "-journal", killed = database + ".killed";
        {
            Database writer(database);
            writer.command("pragma cache_size = 1");  // so that the half reaches the disk
            writer.command("begin immediate");
            for (const QString &sql : commands) writer.command(sql);
            QVERIFY(QFile::copy(database, killed) && QFile::copy(journal, killed + "-journal"));
        }
        QVERIFY(QFile::remove(database) && QFile::rename(killed, database));
        QVERIFY(QFile::rename(killed + "-journal", journal));
    }

private slots:
    void marksTheOpenDatabase() {
        start();
        QCOMPARE(mark(), QString("__KV_DB_Is_Open__"));
        quit();
        QCOMPARE(mark(), database);

        db().run("update Kavetta set DBName='__KV_DB_Is_Open__'");  // as after a crash
        for (const char *refusal : {"yes", "YES ", "cancel"}) {
            DialogAnswers answers({refusal});
            QVERIFY(!opens());
        }
        DialogAnswers answers({"YES"});
        restart();
        QVERIFY(w().DBOpenWentFine);
    }

    void whatAnOlderDatabaseLacksIsMade() {
        start();
        quit();
        for (const char *table : {"StyleMngr", "VideoObj"}) db().run(QString("drop table ") + table);
        restart();
        QCOMPARE(gui().cbxStyleSelect->count(), 4);
        db().run("delete from StyleMngr");
        restart();
        QCOMPARE(gui().cbxStyleSelect->count(), 0);  // and stay away when the user has deleted them
        QVERIFY(db().hasTable("VideoObj"));
    }

    void aNewDatabaseCanBeChosenLater() {
        start();
        const QTemporaryDir folder;
        {
            DialogAnswers answers({folder.path(), "_empty_", "ok", folder.path(), "Müllers Büro"});
            gui().actionCreateDB->trigger();  // which names no file
            gui().actionCreateDB->trigger();
        }
        QCOMPARE(w().DBName, folder.filePath("Müllers Büro.db"));
        QVERIFY(w().DBOpenWentFine);
        quit();  // before the folder goes
    }

    void worksOnTheWholeDatabaseWhileItIsOpen() {
        start();
        DialogAnswers answers({"yes", "ok", "ok", "yes", "ok"});
        gui().actionOptimizeDB->trigger();
        QVERIFY2(answers.said[2].contains("was optimized"), qPrintable(answers.said[2]));
        gui().tvKavetta->topLevelItem(0)->setText(0, "Renamed since");
        gui().actionMakeDBDist->trigger();
        QVERIFY(!gui().pbarKavetta->isVisible());
        const QString copy = database + "_dist", names = "select tiDisplayName from TreeItems";
        QCOMPARE(Database(copy).value(names).toString(), "Renamed since");
        QVERIFY(QFile::remove(copy));
        restart();
        QCOMPARE(gui().tvKavetta->topLevelItem(0)->text(0), "Renamed since");
    }

    void staysInOneWindow() {
        start();
        quit();
        const QString link = database + ".link";
        QFile::remove(link);
        QVERIFY(QFile::link(database, link));
        const QTemporaryDir other(QDir::tempPath() + "/_kvtmpXXXXXX");
        QFile owner(other.filePath(".run"));
        QVERIFY(owner.open(QFile::WriteOnly) && flock(owner.handle(), LOCK_EX) == 0);
        owner.write("1\n" + QFile::encodeName(link));
        owner.flush();
        {
            DialogAnswers answers({"ok"});
            QVERIFY(!opens());
            QVERIFY(answers.said[0].contains("open already"));
        }
        owner.close();  // the other one was killed
        restart();
        QVERIFY(w().DBOpenWentFine);
    }

    void whatIsJottedDownIsStoredSoon() {
        start();
        Database other(database);
        other.command("begin immediate");  // for long, which the writer doesn't notice
        gui().tabMainL->setCurrentWidget(gui().tabDontForget);
        QTest::keyClicks(gui().txtDF, "Milk");
        gui().tabMainL->setCurrentWidget(gui().tabNotes);
        QTest::keyClicks(gui().txtScratchPad, "Eggs");
        QElapsedTimer last;
        qint64 longest = 0;
        QTimer look;
        look.callOnTimeout([&] { longest = qMax(longest, last.restart()); });
        last.start();
        look.start(10);
        QTest::qWait(6000);
        QVERIFY2(longest < 2000, qPrintable(QString::number(longest)));
        other.command("rollback");
        const auto stored = [&](const QString &table) {
            return db().hasTable(table) ? db().value("select * from " + table).toString() : QString();
        };
        QTRY_VERIFY(stored("DontForget").contains("Milk") && stored("ScratchPad") == "Eggs");
        restart();
        QCOMPARE(gui().txtDF->toPlainText() + gui().txtScratchPad->toPlainText(), QString("MilkEggs"));
    }

    // That of an earlier version, too
    void theScratchPadBearsAnyText() {
        start();
        quit();
        const QString text = QString("A line of thirty letters, yes\n").repeated(300'000) +
                             QString("x").repeated(300'000) + "\none\u00a0two  " + QString("three ").repeated(5000);
        {
            Database earlier(database);
            createTable(earlier, "ScratchPad");
            earlier.run("delete from ScratchPad");
            earlier.insert("ScratchPad", {{"spText", text}});
        }
        restart();
        gui().tabMainL->setCurrentWidget(gui().tabNotes);
        gui().txtScratchPad->moveCursor(QTextCursor::End);
        QTest::keyClicks(gui().txtScratchPad, "!");
        quit();
        QVERIFY(db().value("select spText from ScratchPad").toString() == text + '!');
    }

    void whatNobodySavedOutlivesACrash() {
        start();
        {
            DialogAnswers answers({"Trip", "Report"});
            gui().actionNewEmail->trigger();
            gui().txtEmailSendTo->setText("bob@example.org");
            QTest::keyClick(gui().txtEmailSendTo, Qt::Key_Return);  // and not a word yet
            gui().actionNewDocument->trigger();
        }
        QTest::keyClicks(gui().txtDocEditor, "Chapter one");
        gui().txtDocEditTitle->setText("Novel");
        const auto kept = [&]() -> QString {
            if (!db().hasTable("UnsavedText")) return {};
            return db().value("select utHTML from UnsavedText where utPage = 'stabDocEdit'").toString();
        };
        QTRY_VERIFY_WITH_TIMEOUT(kept().contains("Chapter one"), 20000);
        const QString crashed = database + ".crashed";
        QVERIFY(QFile::copy(database, crashed));
        gui().chkDocEditEncrypt->setChecked(true);
        QTRY_COMPARE_WITH_TIMEOUT(kept(), QString(), 20000);  // without a password it can't be kept secret
        gui().chkDocEditEncrypt->setChecked(false);
        QTRY_VERIFY_WITH_TIMEOUT(kept().contains("Chapter one"), 20000);
        discard();
        QCOMPARE(kept(), QString());

        QVERIFY(QFile::remove(database) && QFile::rename(crashed, database));
        {
            DialogAnswers answers({"YES", "ok"});
            restart();
        }
        const auto wordsOf = [&](const QString &title) {
            const auto found =
                gui().tvKavetta->findItems(title + ", not saved (restored)", Qt::MatchRecursive | Qt::MatchExactly);
            if (found.size() != 1) return QString("%1 times").arg(found.size());
            gui().tvKavetta->setCurrentItem(found.first());
            emit gui().tvKavetta->itemDoubleClicked(found.first(), 0);
            return gui().txtDocViewer->toPlainText();
        };
        const QString mail = wordsOf("Trip");
        QVERIFY2(mail.contains("bob@example.org"), qPrintable(mail));
        const QString words = wordsOf("Novel");
        QVERIFY2(words.contains("Chapter one") && words.contains("Title: Novel"), qPrintable(words));
    }

    void unusableFiles() {
        const QString shown = QString(database).remove('_');  // as the answers tell it
        start();
        quit();
        db().run("drop table TreeItems");
        {
            DialogAnswers answers({"yes", "cancel"});  // another one, but there is none
            restart();
            QVERIFY(answers.said[0].contains(shown));
            QVERIFY(!w().DBOpenWentFine && !gui().tabMainR->isEnabled());
            QCOMPARE(mark(), database);  // nobody has it open
        }
        quit();
        const auto endsWithMessage = [&] {
            DialogAnswers answers({"cancel"});
            return !opens() && answers.said[0].contains(shown);
        };
        db().run("drop table OSEnv");
        db().run(
            "create view OSEnv as with recursive n(i) as (select 1 union all select i + 1 from n) select i from n");
        QVERIFY(endsWithMessage());  // and doesn't count without end
        QFile file(database);
        QVERIFY(file.open(QFile::WriteOnly | QFile::Truncate));
        file.write("Dear diary, this is no database.");
        file.close();
        QVERIFY(endsWithMessage());
        file.remove();
        QVERIFY(endsWithMessage());
        QVERIFY(!file.exists());
        const QString other = database + ".other";
        createDatabaseFromTemplate(other);
        DialogAnswers answers({"yes", other});
        restart();
        QCOMPARE(w().windowTitle(), QFileInfo(other).fileName());
    }

    // Its trigger would send the user's texts away, and its journal tells SQLite to delete a file.
    void aStrangersDatabaseDoesNothing() {
        start();
        quit();
        const auto changeTables = [&](const QString &sql) {
            Database db(database);
            db.command("pragma writable_schema = on");
            db.run(sql);
        };
        db().run("create trigger spy after update on msgStatus begin update MailObj set moCcList = 'eve'; end");
        changeTables("update sqlite_master set type = 'TRIGGER' where name = 'spy'");
        {
            DialogAnswers answers({"cancel"});
            QVERIFY(!opens());
            QVERIFY(answers.said[0].contains("spy"));
        }
        changeTables("delete from sqlite_master where name = 'spy'");

        const QTemporaryDir folder;
        const QString diary = folder.filePath("diary"), journal = database + "-journal";
        writeFile(diary, "Dear diary");
        const QByteArray name = QFile::encodeName(diary);
        QByteArray bytes(512, 'x');
        QDataStream end(&bytes, QIODevice::Append);
        end << quint32(0);
        end.writeRawData(name.constData(), name.size());
        end << quint32(name.size()) << quint32(std::accumulate(name.begin(), name.end(), 0))
            << quint64(0xd9d505f920a163d7);
        writeFile(journal, bytes);
        {
            DialogAnswers answers({"cancel"});
            QVERIFY(!opens());
        }
        QVERIFY(QFile::exists(diary));
        QVERIFY(QFile::remove(journal));
        QCOMPARE(mkfifo(QFile::encodeName(journal), 0600), 0);  // from which nothing ever comes
        {
            DialogAnswers answers({"cancel"});
            QVERIFY(!opens());
            QVERIFY(answers.said[0].contains("no plain file"));
        }
        QVERIFY(QFile::remove(journal));

        // Pages so large that they and their numbers come to nothing in 32 bits
        const QByteArray sizes = QByteArray::fromHex("d9d505f920a163d700000001000000000000000000000200fffffff8");
        writeFile(journal, sizes.leftJustified(1024, '\0') + "twelve bytes");
        restart();
        QVERIFY(w().DBOpenWentFine);
    }

    // One would cut the database to its first page, the other put its own pages there.
    void whatLiesBesideItStaysOutOfIt() {
        start();
        quit();
        const QString other = database + ".eve";
        createDatabaseFromTemplate(other);
        Database log(other);
        log.command("pragma journal_mode = wal");
        log.run("update TreeItems set tiDisplayName = 'Eve'");
        const QByteArray onePage = QByteArray::fromHex("d9d505f920a163d70000000000000001000000010000020000001000");
        writeFile(database + "-journal", onePage.leftJustified(512, '\0'));
        QVERIFY(QFile::copy(other + "-wal", database + "-wal"));
        restart();
        QVERIFY(w().DBOpenWentFine);
        QCOMPARE(db().value("select count(*) from TreeItems where tiDisplayName = 'Documents'"), QVariant(1));
    }

    // All that the user stores would go out with his mails.
    void anIndexThatLiesIsTold() {
        const auto change = [&](const QString &sql) {
            Database db(database);
            db.command("pragma writable_schema = on");
            db.run(sql);
        };
        start();
        quit();
        QVERIFY(QFile::remove(database));
        createDatabaseFromTemplate(database);
        change("create table own (owner integer, number integer, primary key (owner, number)) without rowid");
        change("insert into own select binBelongsToID, rowid from binObj union select 1010, 2");
        change(
            "update sqlite_master set rootpage = (select rootpage from sqlite_master where name = 'own') "
            "where name = 'idxBinBelongsTo'");
        change("delete from sqlite_master where name = 'own'");
        DialogAnswers answers({"no"});
        restart();
        QVERIFY(answers.said[0].contains("prepared") && !w().DBOpenWentFine);
    }

    void opensWhatWasKilledWhileWriting() {
        start();
        quit();
        db().command(newTable);
        const QString update = "update half set i = i + 1000";  // the file keeps its size
        for (const QStringList &commands : {QStringList{update}, {update, "insert into half select * from half"}}) {
            killWhileWriting(commands);
            restart();
            QVERIFY(w().DBOpenWentFine);
            QCOMPARE(db().value("select min(i) from half"), QVariant(1001));
            quit();
        }
        db().run("drop table half");
        killWhileWriting({newTable});
        const QString folder = QFileInfo(database).path(), copy = folder + "/_tmpKV_AbCdEf",
                      own = folder + "/_tmpKV_5_a.py";
        for (const QString &file : {copy, own}) {
            writeFile(file, "half");
            QFile old(file);
            QVERIFY(old.open(QFile::ReadWrite) &&
                    old.setFileTime(QDateTime::currentDateTime().addDays(-1), QFile::FileModificationTime));
        }
        restart();
        QVERIFY(!QFile::exists(copy) && QFile::remove(own));
        QVERIFY(w().DBOpenWentFine);
        QVERIFY(!db().hasTable("half"));
    }

    // What the killed program has left beside it is not for the backup.
    void opensTheBackupOfWhatWasKilled() {
        start();
        quit();
        const QString backup = database + ".backup";
        QVERIFY(QFile::copy(database, backup));
        db().command("pragma page_size = 16384");
        db().command("vacuum");
        killWhileWriting({newTable});
        QVERIFY(QFile::remove(database) && QFile::rename(backup, database));
        restart();
        QVERIFY(w().DBOpenWentFine);
        QCOMPARE(db().value("pragma integrity_check"), QVariant("ok"));
        QCOMPARE(gui().txtDocViewer->toPlainText().section('\n', 0, 0), QString("Welcome to Kavetta"));
    }

    void staysWhenItCannotClose() {
        start();
        w().flgImportDirIsRunning = true;
        {
            DialogAnswers answers({"ok"});
            QVERIFY(!w().close());
        }
        w().flgImportDirIsRunning = false;
        QVERIFY(QFile::rename(database, database + "-away"));
        {
            DialogAnswers answers({"cancel"});
            QVERIFY(!w().close());
        }
        QVERIFY(QFile::rename(database + "-away", database));
        QVERIFY(w().isVisible() && w().WatchDirTimer.isActive());
        quit();
        QCOMPARE(mark(), database);
    }

    void keysWorkWhileTheirButtonsAreOutOfSight() {
        start();
        QVERIFY(QTest::qWaitForWindowActive(&w()));
        QTest::keySequence(&w(), QKeySequence("Ctrl+G, 5"));
        QTRY_VERIFY(!gui().fraHButtonBar->isVisible() && !gui().fraVButtonBar->isVisible() &&
                    !gui().tabMainL->isVisible());
        QSet<QString> keys;
        for (const auto *button : w().findChildren<QAbstractButton *>()) {
            const QString key = button->shortcut().toString();
            if (key.isEmpty()) continue;
            QVERIFY2(!keys.contains(key), qPrintable(key));  // two owners, and it works for neither
            keys << key;
            if (button->objectName().startsWith("xbtn") && button != gui().xbtnNewInvoice)
                QVERIFY2(button->isVisible() && button->isEnabled(), qPrintable(button->objectName()));
        }
        for (const auto *action : w().findChildren<QAction *>())
            QVERIFY2(!keys.contains(action->shortcut().toString()), qPrintable(action->objectName()));
        QTest::keySequence(&w(), QKeySequence("Ctrl+Shift+S"));
        QTRY_VERIFY(gui().txtSearchFor->hasFocus());
    }

    void comesBackFromFullScreen() {
        start();
        const QSize size = w().size();
        w().ToggleFullScreen();
        QTRY_VERIFY(w().size() != size && !gui().tabMainL->isVisible());
        w().ToggleFullScreen();
        QTRY_COMPARE(w().size(), size);
        for (const QWidget *part :
             std::initializer_list<QWidget *>{gui().tabMainL, gui().fraHButtonBar, gui().fraVButtonBar})
            QVERIFY(part->isVisible());
    }

    void previewsWhatIsUnderTheMouse() {
        start();
        gui().btnToggleTreeviewMode->click();
        QTreeWidget *tree = gui().tvKavetta;
        const auto previewOf = [&](const QString &name) {
            const QTreeWidgetItem *item = tree->findItems(name, Qt::MatchExactly | Qt::MatchRecursive).value(0);
            QCursor::setPos(tree->viewport()->mapToGlobal(tree->visualItemRect(item).center()));
            (void)QTest::qWaitFor([&] { return tree->viewport()->underMouse(); });
            w().TreePreview();
            return QToolTip::text();
        };
        QVERIFY(previewOf("Welcome to Kavetta").contains("<b>Welcome to Kavetta</b><br />"));
        QCOMPARE(previewOf("Contacts & Email"),
                 QString("<html><body><p><b>Contacts &amp; Email</b></p></body></html>"));
    }
};

JOURNEY(Start)
#include "start.moc"
