/*
 * Drives the real main window against database files and checks that what the tree shows outlives
 * saving, reading again, crashes and mail runs. One window serves the whole class, while init
 * gives a test its own database and reads it in. New items go into a journal and into the shown
 * tree; SaveTreeWidget writes the tree out, ReadInTreeWidget shows what is stored, and
 * CheckTreeviewLog restores what the journal has beyond that. A crash is played by reading without
 * saving. Deleting, searching, the orphan scan and the history are tested on the same ground.
 */
#include <QtTest>
#include <optional>

#include "core/ids.h"
#include "core/kinds.h"
#include "core/readable_text.h"
#include "core/schema.h"
#include "core/secrets.h"
#include "mail/received.h"
#include "mail/received_items.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/saver.h"
#include "program/open_database.h"
#include "tests/dialogs.h"
#include "tree/navigate.h"
#include "tree/orphans.h"
#include "tree/removal.h"
#include "tree/search.h"
#include "tree/stored_tree.h"
#include "tree/tree.h"

class Tree : public QObject {
    Q_OBJECT

    QTemporaryDir folder;
    // Made in initTestCase and dropped in cleanupTestCase; w(), tree() and db() follow this
    // pointer and work only in between.
    std::unique_ptr<KavettaM> window;
    int files = 0;

    KavettaM &w() { return *window; }
    ObjectTree &tree() { return *window->KVGui.tvKavetta; }
    Database db() { return Database(window->DBName); }

    // Writes a journal line and shows the item. The stored tree stays as it is until
    // SaveTreeWidget, and tests that need a row in a table such as DocObj insert it themselves.
    QTreeWidgetItem *add(int parent, int id, const QString &name, int type = Entry::Document) {
        const Object object = {id, parent, type, name};
        Database db(w().DBName);
        journal(db, object);
        return showNew(w(), object, {});
    }
    // What a person sees, and what a click would open
    QStringList lines() {
        // One line for each item, in the order shown: a space for each level, then name, id, type,
        // flags and a hash of the drawn icon. Two equal lists therefore mean the same nesting and
        // the same look.
        QStringList all;
        for (QTreeWidgetItemIterator it(&tree()); *it; ++it) {
            const QTreeWidgetItem *item = *it;
            int level = 0;
            for (const QTreeWidgetItem *above = item->parent(); above; above = above->parent()) ++level;
            const QImage icon = item->icon(0).pixmap(22, 22).toImage().convertToFormat(QImage::Format_ARGB32);
            all << QString("%1%2 %3 %4 %5 icon %6")
                       .arg(QString(level, ' '), item->text(0), item->data(0, IdRole).toString(),
                            item->data(0, TypeRole).toString())
                       .arg(int(item->flags()))
                       .arg(qHashBits(icon.constBits(), icon.sizeInBytes()));
        }
        return all;
    }
    QString parentOf(int id) {
        const QTreeWidgetItem *item = tree().find(id);
        return item && item->parent() ? item->parent()->text(0) : QString();
    }

private slots:
    void initTestCase() { window = std::make_unique<KavettaM>(); }
    void init() {
        w().DBName = folder.filePath(QString::number(++files) + ".db");
        createEmptyDatabase(w().DBName);
        w().DBOpenWentFine = true;
        DB::ReadInTreeWidget(w());
        KVTree::CheckTreeviewLog(w());
    }
    void cleanupTestCase() { window.reset(); }

    void comesBackAsItWasSaved() {
        QPixmap red(22, 22);
        red.fill(Qt::red);
        QPixmap small(9, 7);
        small.fill(Qt::blue);
        // Quotes, a percent sign, a character beyond 16 bits and markup must come back as typed,
        // and the next name must not turn into the number 7.
        add(Root::Documents, 1001, "It's 100% \"mine\" \u4f60 \U0001F600 <b>&")->setIcon(0, QIcon(red));
        add(1001, 1002, "007")->setIcon(0, QIcon(small));
        add(Root::Documents, 1003, "");
        // Item 1003 is at level 1, so the chain from 1004 to 1042 reaches level 40, which the
        // maximum below confirms.
        for (int depth = 2, parent = 1003; depth <= 40; ++depth, ++parent) add(parent, parent + 1, "deep");
        const QStringList before = lines();

        KVTree::SaveTreeWidget(w());
        add(1001, 5000, "not saved");
        DB::ReadInTreeWidget(w());
        QCOMPARE(lines(), before);
        QCOMPARE(db().value("select max(tiLevel) from TreeItems").toInt(), 40);
        QCOMPARE(tree().find(1002)->parent(), tree().find(1001));

        tree().find(1003)->setIcon(0, {});
        KVTree::SaveTreeWidget(w());
        QCOMPARE(db().value("select typeof(tiIconData) from TreeItems where tiID = 1003").toString(), "text");
        DB::ReadInTreeWidget(w());
        QCOMPARE(lines(), before);  // whatever has no icon of its own shows that of its kind
    }

    void onlyChangesAreWritten() {
        // rows is the tree wanted; stored is what the last writeTree returned, with the place each
        // row got. Handing it back is what lets writeTree tell changed rows from the others.
        QVector<TreeRow> rows, stored;
        Database file(w().DBName);
        QRandomGenerator random(1);
        const auto any = [&] { return random.bounded(rows.size()); };
        // The list grows by one each round up to 41 rows. From then on a round renames, moves and,
        // two times in three, removes a row before inserting one, so it does not end a round below
        // 41 and the indexes used after the loop exist.
        for (int id = 1000; id < 1600; ++id) {
            if (rows.size() > 40) {
                rows[any()].name += '!';
                rows.move(any(), any());
                if (id % 3) rows.remove(any());
            }
            rows.insert(random.bounded(rows.size() + 1), {id % 20 ? id : 1000, Entry::Document, id % 4, "It", "icon"});
            // A row can be at most one level deeper than the one before it, and the first is at
            // the top. Levels 0, 3, 3 become 0, 1, 2.
            for (int i = 0; i < rows.size(); ++i) rows[i].level = qMin(rows[i].level, i ? rows[i - 1].level + 1 : 0);
            stored = writeTree(file, rows, stored);
            const QVector<TreeRow> read = readTree(file);
            QCOMPARE(read.size(), rows.size());
            for (int i = 0; i < rows.size(); ++i)
                QVERIFY2(read[i].id == rows[i].id && read[i].level == rows[i].level && read[i].name == rows[i].name &&
                             read[i].place == stored[i].place,
                         qPrintable(QString("item %1 of %2").arg(i).arg(id)));
        }
        rows.insert(20, {2000, Entry::Document, 0, "New", "icon"});
        const QVector<TreeRow> now = writeTree(file, rows, stored);
        // The rows on both sides of the new one keep their places: the old row 20 is at 21 now. An
        // insertion must find room between them instead of numbering the others again.
        QCOMPARE(now[19].place, stored[19].place);
        QCOMPARE(now[21].place, stored[20].place);

        QVERIFY(isStored(file, now));

        rows[20].id = 2001;  // by another program: one item in the place of another
        writeTree(file, rows, now);
        QVERIFY(!isStored(file, now));
    }

    void whatHangsBelowNothingHangsBelowTheItemBefore() {
        Database file(w().DBName);
        writeTree(file, {{1000, 3, 0, "A", "icon"}, {1001, 3, 1, "B", "icon"}, {1002, 3, 1, "C", "icon"}});
        // Level 9 behind an item at level 1 is read as 2, the deepest that has a parent, and the
        // row is marked as mended.
        file.run("update TreeItems set tiLevel = 9 where tiID = 1002");
        const QVector<TreeRow> read = readTree(file);
        QCOMPARE(read.last().level, 2);
        QVERIFY(read.last().isMended && !read[1].isMended);
    }

    void aStrangersTreeOfManyLevelsCanBeClosed() {
        QVector<TreeRow> rows;
        // Each item is the child of the one before, 200,000 deep. Code that calls itself once for
        // each level could run out of stack, in reading and saving as well as in taking the tree
        // down.
        for (int i = 0; i < 200'000; ++i) rows << TreeRow{1000 + i, Entry::Document, i, "It", {}};
        Database file(w().DBName);
        writeTree(file, rows);
        DB::ReadInTreeWidget(w());
        KVTree::SaveTreeWidget(w());
        QCOMPARE(file.value("select count(*) from TreeItems").toInt(), rows.size());
        tree().clear();
    }

    void whatChangesIsSavedSoon() {
        w().Saves->start();
        // Stops the saving on leaving the test, also when a check fails and returns early; other
        // tests count on nothing being saved by itself.
        const auto stop = qScopeGuard([this] { w().Saves->stop(); });
        QTreeWidgetItem *item = add(Root::Documents, 1001, "Draft");
        KVTree::SaveTreeWidget(w());
        // From here no save is asked for: the rename and the move to another parent have to be
        // noticed without it.
        item->setText(0, "Sent");
        tree().find(Root::Documents)->removeChild(item);
        tree().find(Root::New)->addChild(item);
        Database file(w().DBName);
        // In the journal but not in the tree, like an object between being stored and being shown.
        // The save must leave this line, and this line alone, in the journal.
        journal(file, {1002, Root::Documents, Entry::Document, "Stored, and about to be shown"});
        QTRY_COMPARE_WITH_TIMEOUT(
            file.value("select tiDisplayName || tiParentName from TreeItems where tiID = 1001").toString(),
            "SentNew...", 60000);
        QCOMPARE(file.value("select group_concat(tlType) from TreeviewLog").toString(), "1002");
    }

    void whatWasAddedSinceTheSaveIsBackOnceAfterACrash() {
        add(Root::Documents, 1001, "Saved");
        add(1001, 1006, "Saved and then deleted");
        KVTree::SaveTreeWidget(w());
        KVObject::Remove(w(), {{1006, 1001, Entry::Document, ""}});
        add(1001, 1002, "7");
        add(1002, 1003, "Below the new one");
        // The journal has the old name; the restored item must take the one in the object's table.
        db().insert("DocObj", {{"docID", 1003}, {"docDisplayName", "Renamed since"}});
        add(1002, 1005, "Deleted again");
        KVObject::Remove(w(), {{1005, 1002, Entry::Document, ""}});
        add(4711, 1004, "Its parent is gone");

        // What is restored is not saved in the loop, so the second round starts from the same
        // stored tree and must come to the same three items, not to six.
        for (int crash = 0; crash < 2; ++crash) {
            DB::ReadInTreeWidget(w());
            QVERIFY(!tree().find(1002));
            DialogAnswers told({"ok"});
            KVTree::CheckTreeviewLog(w());
            QVERIFY(told.waiting.isEmpty());
            QCOMPARE(parentOf(1002), "Saved");
            QCOMPARE(tree().find(1002)->text(0), "7 (restored)");
            QCOMPARE(parentOf(1003), "7 (restored)");
            QCOMPARE(tree().find(1003)->text(0), "Renamed since (restored)");
            QCOMPARE(tree().find(1004)->parent(), tree().find(Root::New));
            QCOMPARE(lines().filter("(restored)").size(), 3);
            QCOMPARE(lines().filter("eleted").join('\n'), QString());
        }
        // Once the restored items are saved, a further look at the journal must add none.
        KVTree::SaveTreeWidget(w());
        DB::ReadInTreeWidget(w());
        KVTree::CheckTreeviewLog(w());
        QCOMPARE(lines().filter("(restored)").size(), 3);
    }

    void aTreeThatWasNeverReadIsNotSaved() {
        add(Root::Documents, 1001, "Years of work");
        KVTree::SaveTreeWidget(w());
        const int rows = db().value("select count(*) from TreeItems").toInt();
        const QString locked = w().DBName;
        Database other(locked);
        saveSettings(other, "KVEncryption",
                     {{"PasswdPrivate", passwordVerifier("secret")}, {"PasswdPublic", "_none_"}});

        init();  // another one is shown
        // The window now names the locked file while it still shows the other tree. Saving after
        // the cancelled password would put that tree in the place of the locked one, which the
        // count of rows would tell.
        w().DBName = locked;
        DialogAnswers refused({"cancel"});
        QCOMPARE(DB::OpenDB(w()), DB::Opening::Cancelled);
        KVTree::SaveTreeWidget(w());
        QCOMPARE(Database(locked).value("select count(*) from TreeItems").toInt(), rows);
    }

    // Older mail programs write the tree as it was when they began. Today's only adds to what stands there.
    void aMailRunKeepsWhatHappenedMeanwhile() {
        add(Root::Documents, 1001, "Deleted meanwhile");
        add(Root::Documents, 1004, "Before");
        add(Root::New, 1005, "ERROR in message", Entry::Email);
        add(Root::Contacts, 1006, "Ann", Entry::Contact);
        add(Root::TimeItems, 1008, "Jan 5, Trip Requested by Ann", Entry::TimeItem);
        db().insert("TIMObj", {{"timID", 1008}, {"timSubject", "Jan 7, Trip"}});
        KVTree::SaveTreeWidget(w());
        Database file(w().DBName);
        // The tree as the mail program knows it: a copy from the beginning of its run, blind to
        // what follows.
        QVector<TreeRow> rows = readTree(file);
        // The running timer stands for a mail run; its interval of 1000 seconds keeps it from
        // firing during the test.
        w().RecvMailStatTimer.start(1000000);
        QPixmap red(22, 22);
        red.fill(Qt::red);
        add(Root::Documents, 1002, "Written meanwhile")->setIcon(0, QIcon(red));
        KVObject::Remove(w(),
                         {{1001, Root::Documents, Entry::Document, ""}, {1006, Root::Contacts, Entry::Contact, ""}});
        QTreeWidgetItem *moved = tree().find(1004);
        moved->parent()->removeChild(moved);
        tree().find(1002)->addChild(moved);
        moved->setText(0, "Moved and renamed meanwhile");
        KVTree::SaveTreeWidget(w());
        QCOMPARE(file.value("select tiParentName from TreeItems where tiID = 1004"), "Written meanwhile");

        for (int i = rows.size() - 1; i >= 0; --i) {
            if (rows[i].id == 1005) rows.remove(i);  // this time the mail came
            if (rows[i].id == 1008) rows[i].name = "Jan 7, Trip Requested by Ann";
        }
        // One mail goes below contact 1006, deleted meanwhile, and has to end up in the root where
        // that contact was.
        addBelow(rows, {{1006, {1007, Entry::Email, 0, "From Ann", {}}}, {Root::New, {1003, 2, 0, "New mail", {}}}});
        // Writes the old copy over what the window saved meanwhile, deleted items included;
        // takeInMails has to bring both sides together again.
        writeTree(file, rows);
        for (const int mail : {1003, 1007}) file.insert("MailObj", {{"moID", mail}});
        w().RecvMailStatTimer.stop();
        KVTree::takeInMails(w());
        const QStringList now = lines();
        QVERIFY(!tree().find(1001) && !tree().find(1006));
        QCOMPARE(tree().find(1007)->parent(), tree().find(Root::Contacts));
        QVERIFY(tree().find(1003));
        QCOMPARE(lines().filter("Written meanwhile").size(), 1);
        QVERIFY(!tree().find(1002)->icon(0).isNull());
        QCOMPARE(parentOf(1004), "Written meanwhile");
        QVERIFY(!tree().find(1005));
        QCOMPARE(tree().find(1008)->text(0), "Jan 7, Trip Requested by Ann");
        KVTree::SaveTreeWidget(w());
        DB::ReadInTreeWidget(w());
        QCOMPARE(lines(), now);
    }

    // A window and a mail run work on the same tree, and each can be killed. Whatever happens in which order, each
    // object has one item in the end.
    void anyOrderOfThingsKeepsAllItems() {
        const QTemporaryDir memory("/dev/shm/XXXXXX");  // a disk would take minutes
        QTimer reader;                                  // of the message that items were restored
        reader.callOnTimeout([] {
            if (auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget())) dialog->accept();
        });
        // At interval 0 the timer also fires in the event loop of an open dialog and accepts it;
        // otherwise the test would wait there for an answer.
        reader.start(0);
        for (int round = 0; round < 100; ++round) {
            // The round is the seed, so a failing round named in the message plays the same steps
            // again.
            QRandomGenerator random(round);
            w().DBName = memory.filePath(QString::number(round));
            createEmptyDatabase(w().DBName);
            w().DBOpenWentFine = false;  // it is saved by the steps below
            Database file(w().DBName);
            createTable(file, "MsgIDs");
            // Holds a value while a mail run is alive. Ending and killing both reset it; a kill
            // leaves out changeTree, so mails are stored that the run did not put into the tree.
            std::optional<Received::Inbox> run;

            // Reading again without saving is what a killed and restarted window does. Missing
            // items are hung into the file before that, but not during a run, and the timer is
            // started again if a run still goes on.
            const auto openWindow = [&] {
                w().RecvMailStatTimer.stop();
                if (!run) Received::hangMissingItems(file);
                DB::ReadInTreeWidget(w());
                if (run) w().RecvMailStatTimer.start(1000000);
                KVTree::CheckTreeviewLog(w());
            };
            // The missing items must be in the file before takeInMails brings them into the shown
            // tree.
            const auto seeEndOfRun = [&] {
                w().RecvMailStatTimer.stop();
                Received::hangMissingItems(file);
                KVTree::takeInMails(w());
            };
            // Roots are left out, so no step moves or deletes them; with no other item the result
            // is null and the steps that ask for one do nothing.
            const auto any = [&]() -> QTreeWidgetItem * {
                QVector<QTreeWidgetItem *> items;
                for (QTreeWidgetItem *item : tree().items())
                    if (!isRoot(itemId(item))) items << item;
                return items.isEmpty() ? nullptr : items[random.bounded(items.size())];
            };
            const std::pair<const char *, std::function<void()>> steps[] = {
                {"a page is made",
                 [&] { showNew(w(), addObject(file, Root::Documents, Entry::Document, "Page"), {}); }},
                {"one is moved",
                 [&] {
                     // An item cannot go below itself or one of its own descendants, which would
                     // cut the branch off the tree. If the first draw is null, isWithin is not
                     // reached.
                     QTreeWidgetItem *item = any(), *target = any();
                     if (!item || KVTree::isWithin(target, item)) return;
                     item->parent()->removeChild(item);
                     target->addChild(item);
                 }},
                {"one is deleted",
                 [&] {
                     if (QTreeWidgetItem *item = any())
                         KVObject::Remove(w(), KVTree::TraverseTreeItem(item) << objectOf(item));
                 }},
                {"the tree is saved", [&] { KVTree::SaveTreeWidget(w()); }},
                {"new mails are looked at",
                 [&] {
                     QVector<NewTreeRow> missing;
                     for (const NewTreeRow &item : Received::missingItems(file))
                         if (!tree().find(item.row.id)) missing << item;
                     showBelow(w(), missing);
                 }},
                {"the window is killed", openWindow},
                {"a run begins",
                 [&] {
                     if (run) return;
                     run.emplace(file, "me@x.org");
                     w().RecvMailStatTimer.start(1000000);
                 }},
                {"a mail comes",
                 [&] {
                     if (!run) return;
                     // Three senders share the mails of a round, so a mail can come from a new
                     // contact or from one already known.
                     const QByteArray sender = QByteArray::number(random.bounded(3));
                     file.transaction([&] {
                         const int id = run->store(Received::prepare(
                             "From: " + sender + "@x.org\nContent-Type: application/pdf; name=a.pdf\n\nHi", {}));
                         file.insert("MsgIDs", {{"moID", id}, {"kvMsgID", id}});
                     });
                 }},
                {"the run ends",
                 [&] {
                     if (!run) return;
                     file.transaction([&] { run->changeTree(); });
                     run.reset();
                     random.bounded(2) ? openWindow() : seeEndOfRun();
                 }},
                {"the run is killed", [&] {
                     run.reset();
                     random.bounded(2) ? openWindow() : seeEndOfRun();
                 }}};
            openWindow();
            QStringList done;
            for (int i = 0; i < 60; ++i) {
                const auto &[name, act] = steps[random.bounded(int(std::size(steps)))];
                act();
                done << name;
            }
            run.reset();
            seeEndOfRun();
            KVTree::SaveTreeWidget(w());
            // The union drops repeated ids on the side of the objects, while the list of items
            // keeps them. A second item for one object therefore makes the lists differ just as a
            // missing one does.
            QStringList items, objects;
            for (const TreeRow &row : readTree(file))
                if (!isRoot(row.id)) items << QString::number(row.id);
            for (const Row &row : file.rows("select moID from MailObj union select mcID from MailContacts union "
                                            "select docID from DocObj union select binID from binObj"))
                objects << row[0].toString();
            items.sort();
            objects.sort();
            QVERIFY2(items == objects, qPrintable(QString("Round %1: ").arg(round) + done.join(", ")));
        }
    }

    void deletingAnAnswerKeepsTheInvitation() {
        db().run("insert into TIMObj (timID, timType) values (1001, 9)");
        add(Root::TimeItems, 1001, "Trip", Entry::TimeItem);
        // The answer has the same id as the invitation above it, so deleting by id would take
        // both. The current item decides which one goes, and the row in TIMObj that they share
        // must stay.
        tree().setCurrentItem(add(1001, 1001, "Accepted by Ann", Entry::TimeItem));
        KVObject::DeleteObj(w());
        QCOMPARE(lines().filter("Ann").size(), 0);
        QCOMPARE(parentOf(1001), tree().find(Root::TimeItems)->text(0));
        QCOMPARE(db().value("select count(*) from TIMObj").toInt(), 1);
    }

    void deletingAContactTakesWhatTheTreeShowsAndNothingElse() {
        db().run("insert into MailContacts (mcID, mcType) values (1001, 1)");
        db().run("insert into MailObj (moID, moType, moBelongsToID) values (1002, 2, 1001)");
        db().run("insert into DocObj (docID, docType) values (1003, 3)");
        add(Root::Contacts, 1001, "Ann", Entry::Contact);
        add(1001, 1002, "Her mail", Entry::Email);
        add(1002, 1003, "My notes on it");
        // Belongs to the contact in the table but is shown under Documents, so it must survive and
        // belong there afterwards.
        db().run("insert into MailObj (moID, moType, moBelongsToID) values (1004, 2, 1001)");
        add(Root::Documents, 1004, "A mail to keep", Entry::Email);
        db().run("insert into MailObj (moID, moType, moBelongsToID) values (1005, 2, 1001)");  // arrives meanwhile
        // The list names the contact and her mail, not the notes below the mail; those must move
        // up to the Contacts root.
        KVObject::Remove(w(), {{1001, Root::Contacts, Entry::Contact, "Ann"}, {1002, 1001, Entry::Email, "Her mail"}});
        QVERIFY(!tree().find(1001) && !tree().find(1002));
        QCOMPARE(tree().find(1003)->parent(), tree().find(Root::Contacts));
        QCOMPARE(db().rows("select moID, moBelongsToID from MailObj"),
                 QVector<Row>({{1004, Root::Documents}, {1005, Root::Contacts}}));
    }

    void theOrphanScanBringsBackWhatNoItemShows() {
        // None of these objects has an item: 1002 sits in 1001, while 1003 and 1004 name an owner
        // that does not exist.
        db().run("insert into DocObj (docID, docType, docBelongsToID, docDisplayName) values (1001, 3, 3, 'Letter')");
        db().run(
            "insert into binObj (binID, binType, binBelongsToID, binDisplayName) values"
            "(1002, 503, 1001, 'Picture in it'), (1003, 210, 4711, 'Bill.PDF'), (1004, 6, 4711, 'Note')");
        // Even these roots are gone, and the scan has to bring back those it needs.
        for (int root : {Root::Documents, Root::New, Root::Binaries}) delete tree().find(root);
        db().run("insert into VideoObj (voID, voType, voBelongsToID, voDisplayName) values (1005, 700, 5, 'Film')");
        DialogAnswers answers({"ok", "ok"});
        DB::ScanDBForOrphans(w());
        QVERIFY2(answers.said[0].contains("“Picture in it” in “Letter”"), qPrintable(answers.said[0]));
        QCOMPARE(parentOf(1005), "Movies");
        QCOMPARE(parentOf(1001), "Documents");
        QCOMPARE(parentOf(1002), "Letter");
        QCOMPARE(parentOf(1003), "Binaries");
        QVERIFY(parentOf(1004).startsWith("Lost+Found 2"));
        const int items = lines().size();
        DB::ScanDBForOrphans(w());
        QVERIFY(answers.said[1].contains("Nothing was lost"));
        QCOMPARE(lines().size(), items);
    }

    void search_data() {
        QTest::addColumn<QString>("scope");
        QTest::addColumn<QString>("target");
        QTest::addColumn<QStringList>("found");
        const QString a = "\n   From Ann", x = "\n   From x@y.org", mail = "        ";
        const QStringList nothing = {"    Nothing found.",
                                     "\n    Titles are found under \"Treeview\"\n    beside the search field."
                                     "\n\n    What is encrypted was not searched."};
        QTest::newRow("tree") << "treeview"
                              << " \u00c4PFEL " << QStringList{"    Gr\u00fcne \u00e4pfel"};
        // The percent sign is taken as itself, not as the wildcard of a database search.
        QTest::newRow("documents") << "documents"
                                   << "100%" << QStringList{"    Plan"};
        QTest::newRow("quote") << "documents"
                               << "'" << nothing;
        // In the data of a document _none_ must not be found, while in the notes of a track it
        // counts as text.
        QTest::newRow("placeholder") << "documents"
                                     << "none" << nothing;
        QTest::newRow("placeholder that counts") << "tracks"
                                                 << "none" << QStringList{"    Artist Bach - :\n         Suites"};
        QTest::newRow("title") << "tracks"
                               << "gigue" << QStringList{"    Artist Bach - :\n         Suites"};
        // Stored names may have an underscore where an apostrophe was, so the target matches
        // either.
        QTest::newRow("apostrophe") << "tracks"
                                    << "AIN'T" << QStringList{"    Artist Bill - :\n         Ain_t No Sunshine"};
        QTest::newRow("apostrophe in the tree") << "treeview"
                                                << "Mum's" << QStringList{"    Mum_s poems", "    Mum's songs"};
        // Mails come with the highest number first, and a line with the sender is put in whenever
        // the sender changes: 6 has none, then follow 4, 3, and 2 with 1. That is why Ann stands
        // there twice. Mail 2 is found by its HTML alone.
        QTest::newRow("senders") << "email"
                                 << "hello" << QStringList{mail + "draft", a, mail + "4", x,
                                                           mail + "3",     a, mail + "2", mail + "1"};
        QTest::newRow("without a subject") << "email"
                                           << "soon" << QStringList{mail + "Untitled"};
        QTest::newRow("address") << "documents"
                                 << "ANN@" << QStringList{"    ann"};
    }
    void search() {
        QFETCH(QString, scope);
        QFETCH(QString, target);
        QFETCH(QStringList, found);
        add(Root::Documents, 1001, "Gr\u00fcne \u00e4pfel");
        add(Root::Documents, 1008, "Mum_s poems");
        add(Root::Documents, 1009, "Mum's songs");
        db().run(
            "insert into DocObj (docID, docDisplayName, docData) values"
            "(1002, 'Plan', '<p>100% SURE</p>'), (1003, 'Empty', cast('_none_' as blob))");
        db().run(
            "insert into TrackObj (toID, toDisplayName, toArtist, toAlbum, toNotes) values"
            "(1004, 'Gigue', 'Bach', 'Suites', '_none_'), (1007, 'Lovely Day', 'Bill', 'Ain_t No Sunshine', '')");
        db().run("insert into MailContacts (mcID, mcNickName, mcMailAddress) values (1005, 'Ann', 'ann@x.org')");
        db().run(
            "insert into MailObj (moID, moDisplayName, moSendByID, moTextBody, moHTMLBody) values"
            "(1, '1', 'ann@x.org', 'Hello', '_none_'), (2, '2', 'ann@x.org', '_none_', '<b>hello</b>'),"
            "(3, '3', 'x@y.org', 'hello', ''), (6, 'draft', '', 'hello', ''), (7, '', '', 'soon', ''), (5, '5', "
            "'x@y.org', 'bye', ''), (4, '4', "
            "'ann@x.org', 'hello', '')");
        QComboBox &scopes = *w().KVGui.cbxSearchIn;
        // In an emptied box the first entry added becomes the current one, so the search runs in
        // this scope.
        scopes.clear();
        scopes.addItem(scope, scope);
        w().KVGui.txtSearchFor->setText(target);
        KVSearch::SearchFor(w());
        QStringList rows;
        for (int i = 1; i < w().KVGui.lstSearchFor->count(); ++i) rows << w().KVGui.lstSearchFor->item(i)->text();
        QCOMPARE(rows, found);
    }

    void searchesWhatAPersonReads_data() {
        QTest::addColumn<QString>("html");
        QTest::addColumn<QString>("target");
        QTest::addColumn<bool>("found");
        // Words in the head, the style sheet and the attributes are not seen by a person; the
        // first three rows look for them.
        const QString page =
            "<html><head><title>Untitled</title><style type=\"text/css\">p { font-weight:400; }</style>"
            "</head><body style=\"font-family:'Sans'\"><p>";
        const auto row = [&](const char *html, const char *target, bool found) {
            QTest::newRow(target) << page + QString::fromUtf8(html) + "</p></body></html>" << QString::fromUtf8(target)
                                  << found;
        };
        row("Note", "weight", false);
        row("Note", "FAMILY", false);
        row("Note", "untitled", false);
        row("Mueller &amp; Sons", "mueller & sons", true);
        // Tags within a word do not divide it, line breaks and hard spaces count as spaces, and a
        // new paragraph parts words.
        row("super<b style=\"color:red\">market</b>", "Supermarket", true);
        row("the last\nword<br/>of&nbsp;all", "last word of  all", true);
        row("one</p><p>two", "onetwo", false);
        row("<a href=\"https://example.org/tea\">here</a>", "example.org/tea", true);
        row("Gr&uuml;ne &#196;pfel", "GRÜNE äpfel", true);
        row("Привет, мир", "привет", true);
        row("Hauptstra&szlig;e 7", "HAUPTSTRASSE", true);
        row("Strasse", "straße", true);
        row("Mu\u0308ller", "Müller", true);  // in two signs, as some systems write it
        // The dotted and the dotless i, large and small, count as one letter; here the small
        // dotless one and the plain capital change sides.
        row("KIZILIRMAK kıyısında", "Kızılırmak KIYISINDA", true);
        row("istanbul", "İstanbul", true);
        row("i\u0307zmir", "İZMİR", true);
        row("1 < 2 & 3", "2 & 3", true);
        row("<!-- <b> secret --> shown", "secret", false);
        row("cut <a href=\"", "cut", true);
    }
    void searchesWhatAPersonReads() {
        QFETCH(QString, html);
        QFETCH(QString, target);
        QTEST(ReadableText(target).isIn(html.toUtf8(), ReadableText::Html), "found");
    }

    void historyGoesBackAndForward() {
        for (int id : {1001, 1002, 1003}) {
            add(Root::Documents, id, "R&D " + QString::number(id));
            Navigate::Update(w(), id);
        }
        const auto current = [&] { return itemId(tree().currentItem()); };
        // The first step back goes to the last place recorded, 1003, and at the oldest it stays.
        for (int expected : {1003, 1002, 1001, 1001}) {
            Navigate::Back(w());
            QCOMPARE(current(), expected);
        }
        for (int expected : {1002, 1003, 1003}) {
            Navigate::Forward(w());
            QCOMPARE(current(), expected);
        }
        // The menu must show present names and leave out what is gone, so 1003 moves up to the
        // second place and the third entry is hidden.
        tree().find(1001)->setText(0, "Called otherwise now");
        delete tree().find(1002);
        Navigate::fillRecentMenu(w());
        QCOMPARE(w().KVGui.actionRecent1->text(), "Called otherwise now");
        // A single ampersand would mark a shortcut letter in an action's text, so it is doubled.
        QCOMPARE(w().KVGui.actionRecent2->text(), "R&&D 1003");
        QCOMPARE(w().KVGui.actionRecent2->whatsThis(), "1003");
        QVERIFY(!w().KVGui.actionRecent3->isVisible());
    }
};

int main(int argc, char **argv) {
    // Qt wants this attribute set before the application object exists, so it has to be the first
    // step here.
    QApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    QApplication application(argc, argv);
    Tree test;
    return QTest::qExec(&test, argc, argv);
}

#include "tree.moc"
