/*
 * Drives the main window through clicks, keys and triggered actions, then checks the outcome in
 * both the tree and the database. The helpers add objects under ids the test picks, choose()
 * clicks an item, and the triggered action works on that item. A DialogAnswers must exist before
 * the action that opens a dialog; it supplies the replies, and its said list holds what the user
 * was told. Objects made by a command get ids no test knows beforehand, so they are read from the
 * current item or the database.
 */
#include <fcntl.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <QTextBlock>
#include <future>

#include "core/kinds.h"
#include "core/names.h"
#include "core/pictures.h"
#include "core/richtext.h"
#include "core/tree_rows.h"
#include "mail/mail_pages.h"
#include "mainwindow/messages.h"
#include "mainwindow/saver.h"
#include "program/unsaved_text.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/place.h"
#include "tree/stored_tree.h"
#include "tree/tree.h"

// What a person does with the items of the tree: copy, move, delete, rename, change, import
class TreeItems : public QObject, protected Program {
    Q_OBJECT

    ObjectTree &tree() { return *gui().tvKavetta; }
    // Clicks instead of calling goTo(), because commands tell an item the user has marked from one
    // that is merely open.
    void choose(int DBID) { click(tree().find(DBID)); }
    // Gives the tree an item without writing an object through addObject(). A test that also needs
    // stored data inserts the row itself, as for note 5021.
    QTreeWidgetItem *add(int parent, int DBID, const QString &name, int type = Entry::Document) {
        return AddItemToTree(w(), tree().find(parent), DBID, name, type);
    }
    // Stores the object first and then shows what addObject() returned, so tree and database
    // agree. The bytes go in as they are; only type 503 gets a format text, other types get an
    // empty one.
    void addFile(int DBID, int owner, const QString &name, int type, const QByteArray &data) {
        Database file(database);
        showNew(w(),
                addObject(file, owner, type, name,
                          {{"binID", DBID},
                           {"binOrgFileName", name},
                           {"binFormatType", type == 503 ? "image/png,png,503,1" : ""},
                           {"binData", data}}),
                {});
    }
    // The picture is really encoded, so the viewer can decode it and pictures() can count it.
    // QImage::save() opens the closed buffer itself.
    void addPhoto(int DBID, int owner, const QString &name) {
        QBuffer png;
        QImage image(20, 10, QImage::Format_RGB32);
        image.fill(Qt::red);
        image.save(&png, "PNG");
        addFile(DBID, owner, name, 503, png.data());
    }
    // Pictures in the html are named as cid: and an id, so a photo added later must be given
    // exactly that id.
    void addDocument(int DBID, const QString &title, const QString &html) {
        Database file(database);
        showNew(w(), addObject(file, Root::Documents, Entry::Document, title, {{"docID", DBID}, {"docData", html}}),
                {});
    }
    // Opens the document in the viewer and counts image fragments, so a picture used in two places
    // counts twice. The page is turned to 0 at the end, so the next call doesn't start with this
    // document still open.
    int pictures(int DBID) {  // that a reader of the document sees
        turnTo(w(), gui().stabDocView, DBID);
        int seen = 0;
        auto *page = static_cast<RichText *>(gui().txtDocViewer->document());
        // Pictures may still be loading when the page opens; counting before they are done would
        // give a result that depends on timing.
        page->waitForPictures();
        for (QTextBlock block = page->begin(); block.isValid(); block = block.next())
            for (auto it = block.begin(); !it.atEnd(); ++it) {
                // A fragment of ordinary text gives an invalid image format and is passed over.
                const QTextImageFormat image = it.fragment().charFormat().toImageFormat();
                if (!image.isValid()) continue;
                const QVariant found = page->resource(QTextDocument::ImageResource, image.name());
                // An image that carries the ownSizeOnly text is not counted. The comparison adds 1
                // or 0.
                seen += found.value<QImage>().text(ownSizeOnly).isEmpty();
            }
        turnTo(w(), gui().stabDocView, 0);
        return seen;
    }

private slots:
    void init() { start(); }

    void aCopyOutlivesItsOriginal() {
        // The ids are prefixes of each other on purpose. If copying replaced cid:5001 as bare
        // text, cid:50012 would become the new id followed by a 2, and the second picture would be
        // lost. The cid:500 in the words is no picture and must not disturb the other two.
        addDocument(5000, "Trip", "<p>Two: <img src=\"cid:5001\"> <img src=\"cid:50012\"> and cid:500</p>");
        addPhoto(5001, 5000, "Beach");
        addPhoto(50012, 5000, "Hills");
        QCOMPARE(pictures(5000), 2);

        choose(5000);
        press(QKeySequence::Copy);
        choose(Root::Bookmarks);
        press(QKeySequence::Paste);
        // Pasting leaves the new copy as the current item, which is the only way to learn its id
        // here.
        const int copy = itemId(tree().currentItem());
        QVERIFY(copy != 5000);
        // The copy has two photos of its own below it; this is why it can outlive the original.
        QCOMPARE(tree().currentItem()->childCount(), 2);
        choose(5000);
        gui().actionRemove->trigger();
        QVERIFY(!tree().find(5000) && !tree().find(5001));
        // Deleting the document takes its photos along, so what the copy shows next can't come
        // from the old rows.
        QCOMPARE(db().value("select count(*) from binObj where binID in (5001, 50012)").toInt(), 0);
        QCOMPARE(pictures(copy), 2);
        // After a restart the tree is built anew, which proves that the place of the copy was
        // stored and not only shown.
        restart();
        QCOMPARE(tree().find(copy)->parent(), tree().find(Root::Bookmarks));
        QCOMPARE(pictures(copy), 2);
    }

    void whatWasCutMovesAndThenCopies() {
        QStringList said;
        // Clicks the target and pastes, adding whatever was said to the shared list. The checks
        // use takeLast(), so each looks at the latest message and removes it.
        const auto paste = [&](int target, const QStringList &answers = {}) {
            choose(target);
            DialogAnswers dialogs(answers);
            gui().actionPaste->trigger();
            said << dialogs.said;
        };
        addDocument(5000, "Box", "<p>box</p>");
        addDocument(5001, "In it", "");
        addDocument(5002, "Shelf", "");
        add(Root::Contacts, 5003, "Ann", Entry::Contact);
        // Nothing has been cut or copied yet, so there is only a message to confirm.
        paste(5000, {"ok"});
        QVERIFY(said.takeLast().contains("nothing to paste"));

        choose(5001);
        gui().actionCut->trigger();
        // Puts 5001 below 5000. The next step cuts 5000 and tries to paste it into 5001, which
        // would make a ring, and must be refused.
        paste(5000);
        choose(5000);
        gui().actionCut->trigger();
        QVERIFY(tree().find(5000)->isDisabled());
        paste(5001, {"ok"});
        QVERIFY(said.takeLast().contains("into itself"));
        // The tree is saved before it is read again, or the new place of 5001 below 5000 would be
        // lost. What was cut must be remembered by id, since a pointer to the old item would no
        // longer be good. The refused paste must not have forgotten it either.
        KVTree::SaveTreeWidget(w());
        DB::ReadInTreeWidget(w());  // as after new mail: other items now stand for the same objects
        paste(5002);
        // Going up twice from 5001 leads over 5000 to 5002, so the box moved together with its
        // contents.
        QCOMPARE(tree().find(5001)->parent()->parent(), tree().find(5002));
        QVERIFY(!tree().find(5000)->isDisabled() && !tree().find(5001)->isDisabled());

        paste(Root::Documents, {"ok"});  // once moved, it is copied, but not what hangs below it
        QVERIFY(said.takeLast().contains("Only “Box” itself was copied"));
        const int copy = itemId(tree().currentItem());
        QCOMPARE(db().value("select docData from DocObj where docID = " + QString::number(copy)).toString(),
                 "<p>box</p>");
        QCOMPARE(tree().find(copy)->childCount(), 0);
        // Here the cut item is deleted before it is pasted, and the paste must then find nothing
        // instead of an id that is gone.
        choose(copy);
        gui().actionCut->trigger();
        choose(copy);
        gui().actionRemove->trigger();
        paste(5002, {"ok"});
        QVERIFY(said.takeLast().contains("nothing to paste"));

        const int items = tree().items().size();
        // Neither a contact nor a root item may be copied. Whichever step refuses, the number of
        // items has to stay the same.
        for (int refused : {5003, int(Root::Documents)}) {
            choose(refused);
            gui().actionCopy->trigger();
            paste(5002, {"ok"});
        }
        QCOMPARE(tree().items().size(), items);
    }

    // The first paste goes into the open item 5001 and makes the copy current. The second must
    // land beside that copy, which gives 5001 two children. Only when the user clicks the copy
    // does it become the target, and then it gets a child of its own.
    void pastedCopiesStandTogetherBelowTheMarkedItem() {
        addDocument(5000, "Letter", "");
        addDocument(5001, "Box", "");
        choose(5000);
        gui().actionCopy->trigger();
        tree().goTo(tree().find(5001));  // it is merely open
        for (int i = 0; i < 2; ++i) gui().actionPaste->trigger();
        QCOMPARE(tree().find(5001)->childCount(), 2);
        const int copy = itemId(tree().currentItem());
        choose(copy);
        gui().actionPaste->trigger();
        QCOMPARE(tree().find(copy)->childCount(), 1);
    }

    void deletesAllOrNothing() {
        addDocument(5000, "Folder", "");
        addDocument(5001, "Open letter", "");
        // Hangs 5001 below 5000 directly. This counts on the letter just added being the last
        // child of Documents; takeChild() gives up ownership and addChild() takes it over.
        tree().find(5000)->addChild(
            tree().find(Root::Documents)->takeChild(tree().find(Root::Documents)->childCount() - 1));
        // The tag belongs to the child, so it shows whether deleting the folder also clears what
        // is attached to objects below it.
        db().insert("Tags", {{"tagID", 5001}, {"Tagword", "secret"}});
        QString said;
        // Unlike the paste helper above, this one overwrites said, so a check sees only the
        // messages of the latest call.
        const auto remove = [&](int DBID, const QStringList &answers) {
            choose(DBID);
            DialogAnswers dialogs(answers);
            gui().actionRemove->trigger();
            said = dialogs.said.join('\n');
        };
        // The folder is open in the viewer and its child in the editor with unsaved words. The
        // question must therefore name the folder, the letter below it and the page where it is
        // being edited.
        QVERIFY(turnTo(w(), gui().stabDocView, 5000) && turnTo(w(), gui().stabDocEdit, 5001));
        gui().txtDocEditor->insertPlainText("Unsaved");
        remove(5000, {"cancel"});
        QVERIFY2(said.contains("Delete “Folder”") && said.contains("Open letter") && said.contains("Edit"),
                 qPrintable(said));
        remove(Root::Documents, {"ok"});
        // Covers two attempts at once: the one that was cancelled and the one on a root item,
        // which is not deleted even though the dialog is confirmed.
        QCOMPARE(db().value("select count(*) from DocObj where docID in (5000, 5001)").toInt(), 2);
        QCOMPARE(openObject(gui().stabDocView), 5000);
        {  // while somebody else writes for long, nothing goes, and no word either
            // With so little patience the deletion soon gives up. The old value returns at the end
            // of the block, so the deletion after it waits as usual.
            const QScopedValueRollback<int> patience(Database::patience, 100);
            Database other(database);
            // The deletion runs inside the other connection's transaction, on the same thread, so
            // the lock can't be released before it returns. It needs a second answer for the
            // message that it failed.
            other.transaction([&] { remove(5000, {"yes", "ok"}); });
            QCOMPARE(openObject(gui().stabDocEdit), 5001);
            QVERIFY(gui().txtDocEditor->toPlainText().contains("Unsaved"));
        }
        remove(5000, {"yes"});
        // The viewer is left with no object open, which openObject() reports as -1.
        QCOMPARE(openObject(gui().stabDocView), -1);
        QCOMPARE(db().value("select count(*) from DocObj where docID in (5000, 5001)").toInt(), 0);
        QCOMPARE(db().value("select count(*) from Tags").toInt(), 0);
        QVERIFY(!tree().find(5000) && !tree().find(5001));
    }

    // Of a diary with a photo of its own and one that hangs elsewhere
    void aDiaryKeepsItsPhotos_data() {
        // The test tells the rows apart by how their names begin, so renaming one can silently
        // skip its branch. "tidy up" has no branch: it goes straight to the question about the
        // original photo.
        QTest::addColumn<QString>("act");
        for (const char *act : {"copy it", "pack it for a friend", "bring it back after a crash",
                                "make it look like a folder", "tidy up"})
            QTest::newRow(act) << act;
    }
    void aDiaryKeepsItsPhotos() {
        QFETCH(QString, act);
        addDocument(5000, "Diary", "<img src=\"cid:5001\" /><img src=\"cid:5003\" />");
        addDocument(5002, "Album", "<p>All photos</p>");
        addPhoto(5001, 5000, "Beach");
        addPhoto(5003, 5002, "Hills");
        QCOMPARE(pictures(5000), 2);
        // The id of the diary whose pictures must survive. The branches that make a second diary
        // replace it; otherwise it remains the original.
        int kept = 5000;
        if (act.startsWith("copy")) {
            choose(5000);
            gui().actionCopy->trigger();
            choose(Root::Bookmarks);
            gui().actionPaste->trigger();
            kept = itemId(tree().currentItem());
        } else if (act.startsWith("pack")) {
            choose(Root::Bookmarks);
            // The list lasts for the whole branch: it answers the dialogs for making, saving and
            // merging the package, in that order.
            DialogAnswers answers({"For Ben", "secret", "ok", "secret", "ok"});
            gui().btnNewPackage->click();
            choose(5000);
            gui().tvPackager->add(tree());
            const int package = openObject(gui().tabPackager);
            gui().btnPackagerSave->click();
            KVObject::GetDataForViewOrPlay(w(), Entry::Package, package);
            gui().btnPackagerMerge->click();
            // The merged diary has the same title as the original, so only an id other than 5000
            // tells them apart.
            for (const QTreeWidgetItem *item : tree().items())
                if (item->text(0) == "Diary" && itemId(item) != 5000) kept = itemId(item);
        } else if (act.startsWith("bring")) {
            {
                // Plays the crash by writing the row a running editor would have left behind. The
                // text also links to a file that is no picture, because links have to be carried
                // over just like images. The inner block closes this connection before the text is
                // brought back.
                Database file(database);
                createTable(file, "UnsavedText");
                file.insert(
                    "UnsavedText",
                    {{"utPage", "stabDocEdit"},
                     {"utTitle", "Diary"},
                     {"utHTML", "<img src=\"cid:5001\" /><img src=\"cid:5003\" /><a href=\"cid:5004\">plan</a>"}});
                file.insert("binObj", {{"binID", 5004}, {"binType", 900}, {"binDisplayName", "Plan.pdf"}});
            }
            bringBackUnsavedText(w());
            kept = db().value("select docID from DocObj where docDisplayName = 'Diary, not saved'").toInt();
            // The recovered diary must own a file of type 900, and its link must name that file's
            // id. The closing quote in the check keeps a longer id with the same beginning from
            // passing.
            const int plan =
                db().value("select binID from binObj where binBelongsToID = :kept and binType = 900", {{"kept", kept}})
                    .toInt();
            QVERIFY(db().value("select docData from DocObj where docID = :kept", {{"kept", kept}})
                        .toString()
                        .contains("cid:" + QString::number(plan) + '"'));
        } else if (act.startsWith("make")) {
            choose(5000);
            KVTree::ChangeIcon(w(), "_folder.png");
        }
        // The originals go. While the diary still needs one, the user is told so before.
        const bool isOther = kept != 5000;
        // Makes sure the branch did its work: had the merged diary not been found, kept would
        // still be 5000 and the rest would test the wrong document.
        QCOMPARE(isOther, !act.startsWith("make") && !act.startsWith("tidy"));
        // With a second diary, the album goes and takes Hills along, which the original diary
        // still shows, so the question names both. Without one, the diary's own Beach is chosen
        // and the deletion cancelled, so its two pictures must still be there at the end.
        choose(isOther ? 5002 : 5001);
        DialogAnswers answers({isOther ? "yes" : "cancel"});
        gui().actionRemove->trigger();
        for (const char *words : {isOther ? "Hills" : "“Beach”", "missing", "Diary"})
            QVERIFY2(answers.said[0].contains(words), qPrintable(answers.said[0]));
        if (isOther) {
            choose(5000);
            gui().actionRemove->trigger();  // with its own photo, and without a question
            QVERIFY(!tree().find(5001) && !tree().find(5003));
        }
        QCOMPARE(pictures(kept), 2);
    }

    void keysDeleteOnlyWhatIsMarkedInAList() {
        const auto letters = [&] { return db().value("select count(*) from MailObj").toInt(); };
        for (int DBID : {5000, 5001, 5002}) {
            Database file(database);
            showNew(w(),
                    addObject(file, Root::Contacts, Entry::Email, "Letter",
                              {{"moID", DBID}, {"moMStatus", "R"}, {"moDateReceived", timeStamp()}}),
                    {});
        }
        Mail::ShowInbox(w(), Mail::Show::AllMonth);
        // The number left is the total after that row, not the loss in it, so the order counts:
        // eight widgets leave all three letters, the tree then takes one and the inbox another.
        const struct {
            QWidget *focus;
            int left;
        } cases[] = {{gui().chkDocEditEncrypt, 3}, {gui().btnSaveDoc, 3},
                     {gui().txtDocViewer, 3},      {gui().dteSearchInbox, 3},
                     {gui().tvOutbox, 3},          {gui().txtDocEditor, 3},
                     {gui().txtDocEditTitle, 3},   {gui().cbxSearchIn, 3},
                     {gui().tvKavetta, 2},         {gui().tvInbox, 1}};
        for (const auto &[focus, left] : cases) {
            choose(5001);
            // Whatever has the focus, a letter is marked in the inbox as well, so a key that
            // reached the wrong command would find something to delete.
            gui().tvInbox->setCurrentItem(
                gui().tvInbox->findItems("Letter", Qt::MatchExactly | Qt::MatchRecursive).value(0));
            showPage(w(), focus);
            focus->setFocus();
            // The focus may arrive only after some events, so the test waits for it; keys sent too
            // early would prove nothing.
            QTRY_VERIFY2(focus->hasFocus(), qPrintable(focus->objectName()));
            // One real press and two repeats, as from a key held down. Even with both keys, six
            // events in all, a list may lose only one letter. simulateEvent() is used because
            // keyClick() can't mark a key as repeated.
            for (const bool isHeld : {false, true, true}) {
                QTest::simulateEvent(focus, true, Qt::Key_Delete, Qt::NoModifier, {}, isHeld);
                QTest::simulateEvent(focus, true, Qt::Key_Y, Qt::ControlModifier, {}, isHeld);
            }
            QTest::qWait(300);  // a button shows that it was pressed
            QVERIFY2(letters() == left, qPrintable(focus->objectName()));
        }
    }

    void theMouseDeletesWhatItPointsAt() {
        for (int DBID : {5000, 5001, 5002}) addDocument(DBID, "Letter", "");
        // Within this test the name hides the press() that takes a key sequence.
        const auto press = [&](Qt::MouseButton button, const QPoint &place, Qt::KeyboardModifiers keys = {}) {
            QTest::mouseClick(tree().viewport(), button, keys, place);
        };
        // Scrolls first, because the rectangle is relative to the visible part and a click outside
        // it would hit nothing.
        const auto placeOf = [&](int DBID) {
            tree().scrollToItem(tree().find(DBID));
            return tree().visualItemRect(tree().find(DBID)).center();
        };
        // A spot just above the lower edge, below the last item as long as the items don't fill
        // the view.
        const QPoint nowhere(5, tree().viewport()->height() - 3);
        choose(5000);
        press(Qt::RightButton, nowhere);
        gui().actionRemove->trigger();
        choose(5000);
        press(Qt::LeftButton, placeOf(5000), Qt::ControlModifier);  // marked no more
        gui().actionRemove->trigger();
        // Neither the right click on empty space nor the Ctrl+click that took the mark away may
        // leave 5000 as the target, so all three letters remain.
        QCOMPARE(db().value("select count(*) from DocObj where docID >= 5000").toInt(), 3);
        choose(5002);
        gui().actionCut->trigger();
        choose(5000);
        // A cut item is disabled, and Qt doesn't select disabled items by a click. The command
        // must still go by the place pointed at, or it would delete 5000, which was chosen before.
        press(Qt::RightButton, placeOf(5002));  // grey
        gui().actionRemove->trigger();
        QVERIFY(!tree().find(5002) && tree().find(5000));
        choose(5001);
        gui().actionCut->trigger();
        // Escape takes back the cut, so the item is enabled again.
        QTest::keyClick(&tree(), Qt::Key_Escape);
        QVERIFY(!tree().find(5001)->isDisabled());
    }

    void whoHasSelectedSeveralHearsThatOneIsMeant() {
        w().PasswdPrivate = w().PasswdPublic = "secret";
        // The commands share the same three photos, so the answers refuse whatever would change
        // them, and cutting comes last.
        const struct {
            QAction *command;
            QStringList answers;
        } cases[] = {{gui().actionCopy, {}},
                     {gui().actionEncryptForPersonalUse, {"no"}},
                     {gui().actionExport, {"ok", "cancel"}},
                     {gui().actionAddAsEmailAttachment, {"ok"}},  // no email is open
                     {gui().actionRemove, {"cancel"}},
                     {gui().actionCut, {}}};
        for (int DBID : {5000, 5001, 5002}) addPhoto(DBID, Root::Documents, "Beach");
        for (const auto &[command, answers] : cases) {
            choose(5000);
            w().statusBar()->clearMessage();
            // A check the other way round: with one item selected, copying says nothing in the
            // status bar.
            gui().actionCopy->trigger();
            QCOMPARE(w().statusBar()->currentMessage(), QString());
            // Shift extends the selection from 5000 to 5002, which makes three items.
            QTest::mouseClick(tree().viewport(), Qt::LeftButton, Qt::ShiftModifier,
                              tree().visualItemRect(tree().find(5002)).center());
            DialogAnswers dialogs(answers);
            command->trigger();
            // Some commands tell it in a dialog and others in the status bar, so both are
            // searched.
            const QString said = dialogs.said.join(' ') + w().statusBar()->currentMessage();
            QVERIFY2(said.contains("3 items are selected"), qPrintable(command->text() + ": " + said));
        }
    }

    void ctrlYRedoesInEveryText() {
        // The widgets share no common way to read their text, so each row names the property to
        // read. The font size is changed with Backspace, as a letter might not be accepted there.
        const struct {
            QWidget *text;
            const char *property;
            Qt::Key key;
        } cases[] = {{gui().txtDocEditor, "plainText", Qt::Key_A},
                     {gui().txtDocEditTitle, "text", Qt::Key_A},
                     {gui().txtScratchPad, "plainText", Qt::Key_A},
                     {gui().cbxFontsPropFSize, "currentText", Qt::Key_Backspace}};
        for (const auto &[text, property, key] : cases) {
            showPage(w(), text);
            text->setFocus();
            const QVariant before = text->property(property);
            QTest::keyClick(text, key);
            const QVariant written = text->property(property);
            // Without this check a key that changed nothing would let undo and redo pass as well.
            QVERIFY2(written != before, qPrintable(text->objectName()));
            QTest::keyClick(text, Qt::Key_Z, Qt::ControlModifier);
            QCOMPARE(text->property(property), before);
            QTest::keyClick(text, Qt::Key_Y, Qt::ControlModifier);
            QCOMPARE(text->property(property), written);
        }
    }

    // Whatever is open, new things are found where a person would look for them.
    void newThingsStayAmongTheirKind() {
        add(Root::Contacts, 5000, "Ann", Entry::Contact);
        add(5000, 5001, "Hello", Entry::Email);
        add(5001, 5002, "Report.pdf", 210);
        add(Root::TimeItems, 5003, "Dentist", Entry::TimeItem);
        add(Root::Streams, 5004, "Radio", Entry::RadioStream);
        add(Root::Documents, 5010, "Album");
        add(5010, 5011, "Beach", 503);
        add(Root::Documents, 5020, "Recipes");
        add(5020, 5021, "Soup", Entry::Note);
        add(5021, 5022, "Its photo", 503);
        add(Root::New, 5030, "Just in");
        // This text makes photo 5022 part of the note that shows it. Unlike Beach in the album, it
        // must not draw new pictures to its own place.
        db().insert("DocObj", {{"docID", 5021}, {"docType", Entry::Note}, {"docData", "<img src=\"cid:5022\" />"}});
        // The places where new documents, pictures, bookmarks and streams go by default. Each row
        // below lists, in this order, where they should go while the given item is open. With
        // Beach (5011) open, a new picture joins it in album 5010, but a new document goes to
        // Documents.
        const QVector<int> homes = {Root::Documents, Root::Images, Root::Bookmarks, Root::Streams};
        const struct {
            int open;
            QVector<int> places;
        } cases[] = {{5000, homes},
                     {5001, homes},
                     {5002, homes},
                     {5003, homes},
                     {5004, homes},
                     {5011, {Root::Documents, 5010, Root::Bookmarks, Root::Streams}},
                     {5021, {5020, Root::Images, Root::Bookmarks, Root::Streams}},
                     {5022, {5020, Root::Images, Root::Bookmarks, Root::Streams}},
                     {5020, {5020, 5020, 5020, 5020}},  // a folder that was opened
                     {5030, {Root::New, Root::New, Root::New, Root::New}}};
        for (const auto &[open, places] : cases) {
            tree().goTo(tree().find(open));
            QVector<int> found;
            for (const int home : homes) found << placeForNew(w(), home);
            QVERIFY2(found == places, qPrintable(tree().find(open)->text(0)));
        }

        tree().goTo(tree().find(5022));
        const QTemporaryDir disk;
        for (const char *name : {"Song.mp3", "Sea.png", "Plan.pdf"}) {
            QFile file(disk.filePath(name));
            // Each file holds nothing but its own name, so Sea.png is no real picture and the kind
            // can only come from the ending.
            QVERIFY(file.open(QFile::WriteOnly) && file.write(name) > 0);
            w().DroppedFiles << file.fileName();
        }
        gui().btnImportDropped->click();
        for (const auto &[name, root] : std::initializer_list<std::pair<const char *, int>>{
                 {"Song.mp3", Root::Tracks}, {"Sea.png", Root::Images}, {"Plan.pdf", Root::Binaries}})
            QCOMPARE(itemId(KVTree::TreeViewNodeSearchByText(w(), name)->parent()), root);
    }

    void aRenamedItemMayBeGoneWhenTheDialogCloses() {
        addDocument(5000, "Old", "");
        KVTree::SaveTreeWidget(w());
        choose(5000);
        // The timer fires only when events are next handled, which is while the rename dialog is
        // open. The tree is then rebuilt and the item the command began with is gone, so the
        // command has to find it again by id.
        QTimer::singleShot(0, [this] { DB::ReadInTreeWidget(w()); });
        // Percent sign, quotes, a line separator and a character outside the basic plane: each
        // could be damaged by formatting, SQL or conversion, and all must reach tree and database
        // unchanged.
        DialogAnswers dialogs({"It's 100% \"new\"\u2028\U0001F600"});
        gui().actionRename->trigger();
        QCOMPARE(tree().find(5000)->text(0), "It's 100% \"new\"\u2028\U0001F600");
        QCOMPARE(db().value("select docDisplayName from DocObj where docID = 5000").toString(),
                 tree().find(5000)->text(0));
    }

    void changesTheTypeOfFiles_data() {
        QTest::addColumn<QString>("choice");
        QTest::addColumn<QString>("name");
        QTest::addColumn<int>("type");
        // The query names the table where the content must be after the change: movies and tracks
        // move to tables of their own, the other two stay in binObj. The toSize of 4 is the length
        // of the test data.
        QTest::addColumn<QString>("stored");
        QTest::newRow("movie") << "video, mp4"
                               << "clip.mp4" << 702 << "select voData from VideoObj where voType = 702";
        QTest::newRow("track") << "audio, mp3"
                               << "clip.mp3" << 403 << "select toData from TrackObj where toSize = 4";
        QTest::newRow("file") << "application, docx"
                              << "clip.doc" << 234 << "select binData from binObj where binID = 5000";
        QTest::newRow("playlist") << "audio, pls"
                                  << "clip.pls" << 450 << "select binData from binObj where binType = 450";
    }
    void changesTheTypeOfFiles() {
        QFETCH(QString, choice);
        QFETCH(QString, name);
        QFETCH(int, type);
        QFETCH(QString, stored);
        // The length is given because the data contains a zero byte. Code that treated it as text
        // would keep only the first letter.
        addFile(5000, Root::New, "clip.bin", Entry::AnyFile, QByteArray("d\0ta", 4));
        choose(5000);
        DialogAnswers dialogs({"ok", choice});
        gui().actionChangeDataType->trigger();
        const QTreeWidgetItem *item = tree().currentItem();
        QCOMPARE(item->text(0), name);
        QCOMPARE(itemType(item), type);
        // The object may have got a new id in another table, so the tree must find the item under
        // the id it carries now.
        QCOMPARE(tree().find(itemId(item)), item);
        QCOMPARE(db().value(stored).toByteArray(), QByteArray("d\0ta", 4));
    }

    void importsAFolderWithAllBelowIt() {
        const QTemporaryDir disk;
        const QDir root(disk.path());
        root.mkpath("a/b/c");
        root.mkpath("a/d");
        for (const char *name : {"a/Song 10.txt", "a/song 9.txt", "a/b/README", "a/d/Server.log", "a/d/big.txt"}) {
            QFile file(root.filePath(name));
            QVERIFY(file.open(QIODevice::WriteOnly));
            // The limit set below is 1 MB, so files of exactly 1048576 bytes still come in and the
            // one with a byte more does not.
            file.write(QByteArray(name == QString("a/d/big.txt") ? 1048577 : 1048576, 'x'));
        }
        // The link leads back above the folder being imported; following it would never end.
        QVERIFY(QFile::link(root.path(), root.filePath("a/b/loop")));
        QVERIFY(QFile::link(root.filePath("diary"), root.filePath("a/Beach.txt")));
        QFile diary(root.filePath("diary"));
        QVERIFY(diary.open(QIODevice::WriteOnly));
        QFile oldDisk;
        // The name holds a byte that is not valid UTF-8, which no QString can express, so the file
        // is made by a system call. QFile takes over the handle and closes it.
        QVERIFY(oldDisk.open(::creat((root.path() + "/a/f").toLocal8Bit() + "\xfcr.txt", 0600), QIODevice::WriteOnly,
                             QFile::AutoCloseHandle));
        // Opening a pipe that nobody writes to would block the import for ever, so it has to be
        // recognized before it is read.
        QCOMPARE(::mkfifo(qPrintable(root.filePath("a/pipe.txt")), 0600), 0);
        gui().chkImportsNotWithoutFileExtension->setChecked(true);
        gui().spbxImportsMaxSize->setValue(1);
        gui().cbxImportsExclusionList->clear();
        // The empty entry must not shut out any file, and LOG has to match Server.log although the
        // case differs.
        gui().cbxImportsExclusionList->addItems({"", "LOG"});
        choose(Root::Documents);
        DialogAnswers dialogs({"ok", root.filePath("a"), "yes", "ok"});
        gui().btnImportsSave->click();
        bool showsProgress = true;
        // Notes whether the bar was ever hidden while it had progress to show; a look after the
        // import would come too late.
        connect(gui().pbarKavetta, &QProgressBar::valueChanged, this,
                [&](int done) { showsProgress = showsProgress && (done <= 0 || gui().pbarKavetta->isVisible()); });
        gui().actionImportDirectoryStructure->trigger();
        QVERIFY(showsProgress);
        QVERIFY2(dialogs.said.last().contains("Imported: 6 objects"), qPrintable(dialogs.said.last()));
        QVERIFY(dialogs.said.last().contains("/a/f\ufffdr.txt"));  // its name can't be read
        QVERIFY(dialogs.said.last().contains("/a/Beach.txt"));     // leads out
        QVERIFY(dialogs.said.last().endsWith("/a/d/big.txt"));     // too large
        QStringList found;
        // The pattern also matches the files that should have stayed out, so any that slipped in
        // would show up in the comparison. The indentation stands for the level.
        for (const TreeRow &row : KVTree::TravelDownRootTree(tree()))
            if (row.level > 0 && row.name.contains(QRegularExpression("^/|ong|README|log|big|pipe|Beach")))
                found << QString(row.level, ' ') + row.name;
        // Four folders and two songs make the six objects reported. Song 9 comes before Song 10,
        // so names are sorted by number and without regard to case.
        QCOMPARE(found, QStringList({" /a", "  song 9.txt", "  Song 10.txt", "  /b", "   /c", "  /d"}));
        QVERIFY(gui().tabMainR->isVisible() && !w().flgImportDirIsRunning);
    }

    void commandsWaitForOtherPrograms_data() {
        QTest::addColumn<QStringList>("answers");
        QTest::newRow("a bookmark") << QStringList{"Where I was"};
        QTest::newRow("encryption") << QStringList{"ok"};
    }
    void commandsWaitForOtherPrograms() {
        QFETCH(QStringList, answers);
        const bool isBookmark = answers != QStringList{"ok"};
        w().PasswdPrivate = w().PasswdPublic = "secret";
        addDocument(5000, "Diary", "<p>Dear diary</p>");
        choose(5000);
        std::promise<void> begun;
        // Another connection takes SQLite's write lock and holds it for six seconds; the command
        // has to wait instead of failing. The future is declared after the promise and so is
        // destroyed first, waiting for the thread that still uses the promise.
        const auto other = std::async(std::launch::async, [&] {
            Database file(database);
            file.command("begin immediate");
            begun.set_value();
            QThread::sleep(6);
        });
        // The command may start only once the lock is held, or it could slip through before it.
        begun.get_future().wait();
        DialogAnswers dialogs(answers);
        (isBookmark ? gui().actionCopyToBookmark : gui().actionEncryptForPersonalUse)->trigger();
        if (isBookmark) QCOMPARE(tree().find(5000)->child(0)->text(0), answers[0]);
        QCOMPARE(itemId(tree().currentItem()), 5000);
        const QString text = db().value("select docData from DocObj where docID = 5000").toString();
        // The bookmark leaves the text readable, while encryption must have replaced it in the
        // database.
        QCOMPARE(text.contains("Dear diary"), isBookmark);
    }

    // Whoever reads that a folder came in may delete it.
    void aFolderComesInWholeOrSaysWhatIsMissing_data() {
        QTest::addColumn<QString>("hindrance");
        QTest::addColumn<bool>("isWhole");
        QTest::newRow("another program writes for long") << "lock" << true;
        QTest::newRow("another program writes for ever") << "lock" << false;
        QTest::newRow("the disk is full") << "disk" << false;
    }
    void aFolderComesInWholeOrSaysWhatIsMissing() {
        QFETCH(QString, hindrance);
        QFETCH(bool, isWhole);
        const QTemporaryDir disk;
        const int all = 45;
        for (int i = 1; i <= all; ++i) {
            QFile file(disk.filePath(QString("Photo %1.txt").arg(i)));
            QVERIFY(file.open(QIODevice::WriteOnly) && file.write(QByteArray(100'000, 'x')) > 0);
        }
        const auto stored = [&] {
            return db().value("select count(*) from binObj where binDisplayName like 'Photo%'").toInt();
        };
        // For the case that succeeds, patience far exceeds the seven seconds of the lock.
        // Otherwise it is so short that the import gives up.
        const QScopedValueRollback<int> patience(Database::patience, isWhole ? 30'000 : 100);
        rlimit limit;
        QCOMPARE(getrlimit(RLIMIT_FSIZE, &limit), 0);
        // Writing beyond the file size limit raises this signal, which would end the program.
        // Ignored, it lets the write fail with an error, much as on a full disk.
        signal(SIGXFSZ, SIG_IGN);
        std::promise<void> over;
        std::future<void> other;
        // The connection below lasts only as long as this object. As the last one declared, it
        // goes first, before the variables the lambda refers to.
        const QObject here;
        connect(gui().pbarKavetta, &QProgressBar::valueChanged, &here, [&](int done) {
            // The hindrance starts once, after twenty steps, so some files are already in. A
            // second start would also fail because a promise gives out its future only once.
            if (done < 20 || other.valid()) return;
            std::promise<void> begun;
            other = std::async(std::launch::async, [&, end = over.get_future()] {
                Database file(database);
                if (hindrance == "lock") {
                    file.command("begin immediate");
                } else {
                    // Leaves the database 500,000 bytes to grow, too little for the remaining
                    // files of 100,000 each. The limit holds for the whole process, whichever
                    // thread sets it. The hard limit stays as it was, so that the old value can be
                    // restored.
                    const rlimit full = {rlim_t(QFileInfo(database).size() + 500'000), limit.rlim_max};
                    setrlimit(RLIMIT_FSIZE, &full);
                }
                begun.set_value();
                // Seven seconds end the lock while the import is still waiting. In the other cases
                // the thread holds on until the import is over, at most a minute.
                end.wait_for(std::chrono::seconds(isWhole ? 7 : 60));
            });
            // Holds up the import inside the progress signal until the hindrance is in force.
            begun.get_future().wait();
        });
        choose(Root::Documents);
        DialogAnswers dialogs({disk.path(), "yes", "ok"});
        gui().actionImportDirectoryStructure->trigger();
        over.set_value();
        other.wait();
        setrlimit(RLIMIT_FSIZE, &limit);
        const QString said = dialogs.said.last();
        QCOMPARE(stored() == all, isWhole);
        QCOMPARE(said.contains("successfully"), isWhole);
        if (isWhole) return;
        QVERIFY(stored() >= 20);
        // Files come in by number, so the first one missing is the one after the number stored,
        // and the last one stored must not be named.
        QVERIFY2(said.contains(QString("Photo %1.txt").arg(stored() + 1)), qPrintable(said));
        QVERIFY2(!said.contains(QString("Photo %1.txt").arg(stored())), qPrintable(said));
        // The report names twelve files and counts the rest. With 20 stored, 25 are missing, so it
        // ends with "and 13 more".
        QVERIFY2(said.contains(QString("and %1 more").arg(all - stored() - 12)), qPrintable(said));
    }
};

JOURNEY(TreeItems)

#include "tree_items.moc"
