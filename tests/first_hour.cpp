/*
 * Plays through whole tasks with simulated clicks, keys, drops and menu actions, then checks the
 * tree and the database. init() starts the program for each test, while the folder disk is shared
 * by them all, so their files need different names. Objects are found by the name shown in the
 * tree, which is mostly the name a test gave in a dialog. Those answers are queued before the
 * action that asks, in the order of the questions. Some tests restart midway to see what was
 * really stored.
 */
#include <QCompleter>
#include <QDropEvent>
#include <QMimeData>
#include <QScrollBar>

#include "core/kinds.h"
#include "core/paths.h"
#include "encryption/encryption.h"
#include "mainwindow/messages.h"
#include "tests/window.h"
#include "tree/tree.h"

// What a person does on the first evening, with mouse and keys. Afterwards everything is there, where he put it.
class FirstHour : public QObject, protected Program {
    Q_OBJECT

    QTemporaryDir disk;

    ObjectTree &tree() { return *gui().tvKavetta; }
    int idOf(const QString &name) {
        const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByText(w(), name);
        return item ? itemId(item) : -1;
    }
    // An empty text means either that the name is not in the tree or that the item lies at the
    // top.
    QString placeOf(const QString &name) {
        const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByText(w(), name);
        return item && item->parent() ? item->parent()->text(0) : QString();
    }
    // This overload hides the one of Program, hence the qualified call. A missing name fails here,
    // before a null item can be passed on.
    void click(const QString &name) {
        QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByText(w(), name);
        QVERIFY2(item, qPrintable(name));
        Program::click(item);
    }
    // Goes to whatever has the focus, so the tests also notice when an action leaves the focus in
    // the wrong place.
    void type(const QString &text) { QTest::keyClicks(w().focusWidget(), text); }
    // Reads what was saved, not what the editor shows. The HTML goes through a QTextDocument so
    // that only the words are compared; if it cannot be decrypted, the result is empty.
    QString textOf(const QString &name) {
        const QByteArray stored =
            db().value("select docData from DocObj where docID=:id", {{"id", idOf(name)}}).toByteArray();
        QTextDocument page;
        page.setHtml(QString::fromUtf8(Decrypt::DecryptData(w(), stored).value_or("")));
        return page.toPlainText();
    }

    void drop(QWidget *target, const QString &path) {
        QMimeData data;
        data.setUrls({QUrl::fromLocalFile(path)});
        QDragEnterEvent enter(QPoint(5, 5), Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(target, &enter);
        QDropEvent event(target->rect().center(), Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(target, &event);
    }

private slots:
    void init() { start(); }

    void threeNotesInARow() {
        click("Documents");
        // A new note asks for its name, but first whether the one before should be saved. That
        // makes three names with two times save between them; the last note is saved by the
        // button.
        DialogAnswers answers({"Milk", "save", "Bread", "save", "Eggs"});
        for (const char *words : {"two bottles", "dark", "ten"}) {
            gui().actionNewNote->trigger();
            type(words);
        }
        // Escape must not take the caret out of the note: the words typed next have to follow
        // "ten".
        QTest::keyClick(w().focusWidget(), Qt::Key_Escape);
        type(" or twelve");
        gui().btnSaveDoc->click();
        for (const auto &[name, text] : std::initializer_list<std::pair<QString, QString>>{
                 {"Milk", "Milk\ntwo bottles"}, {"Bread", "Bread\ndark"}, {"Eggs", "Eggs\nten or twelve"}}) {
            QCOMPARE(placeOf(name), "Documents");
            QCOMPARE(textOf(name), text);
        }
        click("Eggs");  // now it is the user who wants it there
        answers.waiting << "Boiled";
        gui().actionNewNote->trigger();
        QCOMPARE(placeOf("Boiled"), "Eggs");
    }

    void newThingsGoWhereTheUserIs() {
        click("Documents");
        DialogAnswers answers({"Trip", "Tickets", "Packing", "Hotel", "Shoes", "Empty"});
        gui().actionNewFolder->trigger();
        gui().actionNewNote->trigger();  // into the folder that was just made
        gui().actionNewNote->trigger();
        click("Tickets");
        press(Qt::Key_Return);  // opened to be read
        QCOMPARE(gui().stabDocs->currentWidget(), gui().stabDocView);
        // Tickets is only open to be read, so the new note has to land beside it in Trip and not
        // inside it.
        gui().actionNewNote->trigger();
        QCOMPARE(placeOf("Tickets"), "Trip");
        QCOMPARE(placeOf("Packing"), "Trip");
        QCOMPARE(placeOf("Hotel"), "Trip");
        // With the key the user picks Packing himself, so this time the new note goes inside the
        // selected one.
        QTest::keyClick(&tree(), Qt::Key_Up);
        gui().actionNewNote->trigger();
        QCOMPARE(placeOf("Shoes"), "Packing");

        Database database(w().DBName);
        showNew(w(),
                SaveBinData(database, idOf("Trip"), "Timetable", "", Entry::WebAddress, "text/url,url,7,0",
                            "http://localhost:1/trains"),
                "_web.png");
        click("Timetable");
        gui().actionView->trigger();
        // Empty is still waiting for the folder made further down, so this answer has to go in
        // front of it.
        answers.waiting.prepend("Seats");
        gui().actionNewNote->trigger();
        QCOMPARE(placeOf("Seats"), "Trip");
        click("Documents");
        gui().actionNewFolder->trigger();

        restart();
        // Rows in a folded branch are not on the screen and could not be clicked.
        tree().expandAll();
        click("Empty");
        gui().actionView->trigger();
        answers.waiting << "Full";
        gui().actionNewNote->trigger();
        QCOMPARE(placeOf("Full"), "Empty");
    }

    void aPhotoBehindWords() {
        QImage photo(3000, 2000, QImage::Format_RGB32);
        photo.fill(Qt::darkCyan);
        const QString path = disk.filePath("Beach.jpg");
        QVERIFY(photo.save(path));
        DialogAnswers answers({"Diary"});
        gui().actionNewDocument->trigger();
        type("We were at the sea.");
        drop(gui().txtDocEditor->viewport(), path);
        type("And back.");
        gui().btnSaveDoc->click();
        // 0xfffc is the character that stands for an embedded object in plain text. The picture
        // has to get a paragraph of its own between the two sentences.
        QCOMPARE(textOf("Diary"), QString("Diary\nWe were at the sea.\n%1\nAnd back.").arg(QChar(0xfffc)));
        QCOMPARE(placeOf("Beach.jpg"), "Diary");
        click("Diary");
        gui().actionView->trigger();
        // The photo is 3000 by 2000, so a page that fits the width and stays below 1000 in height
        // shows it scaled down. The stored picture must keep its full width, as the next check
        // shows.
        for (const QTextEdit *page : std::initializer_list<QTextEdit *>{gui().txtDocEditor, gui().txtDocViewer}) {
            QVERIFY(page->document()->size().width() <= page->viewport()->width());
            QVERIFY(page->document()->size().height() < 1000);
        }
        QCOMPARE(
            QImage::fromData(
                db().value("select binData from binObj where binID=:id", {{"id", idOf("Beach.jpg")}}).toByteArray())
                .width(),
            3000);

        // The picture lives on in a text that took it over.
        answers.waiting << "Album";
        click("Documents");
        gui().actionNewDocument->trigger();
        click("Diary");
        gui().actionEditAppend->trigger();
        gui().btnSaveDoc->click();
        // With Diary gone, the picture moves below Album, because the text there shows it too.
        click("Diary");
        gui().actionRemove->trigger();
        QCOMPARE(placeOf("Beach.jpg"), "Album");
        // The quote after the number makes the match exact: without it, 12 would also be found in
        // 123.
        QVERIFY(db().value("select docData from DocObj where docID=:id", {{"id", idOf("Album")}})
                    .toString()
                    .contains(QString("cid:%1\"").arg(idOf("Beach.jpg"))));
    }

    void theOldFolderGoes() {
        const QString path = disk.filePath("ticket.txt");
        QFile file(path);
        QVERIFY(file.open(QFile::WriteOnly) && file.write("Seat 12") > 0);
        file.close();
        {
            DialogAnswers answers({"Trip", "Keep"});
            for (int i = 0; i < 2; ++i) {
                // Selecting Documents each time keeps the second folder from being made inside the
                // first.
                click("Documents");
                gui().actionNewFolder->trigger();
            }
        }
        click("Trip");
        // Another tab lies in front of the tree, yet the dropped file has to go into Trip, which
        // is still selected there.
        gui().tabMainL->setCurrentWidget(gui().tabDontForget);
        drop(gui().txtSearchFor, path);
        QTRY_COMPARE(placeOf("ticket.txt"), "Trip");
        click("ticket.txt");
        // After the move, removing Trip must not take the ticket along. The restart then shows
        // that this holds in the database and not just in the tree.
        gui().actionCut->trigger();
        click("Keep");
        gui().actionPaste->trigger();
        click("Trip");
        gui().actionRemove->trigger();
        restart();
        QCOMPARE(idOf("Trip"), -1);
        QCOMPARE(placeOf("ticket.txt"), "Keep");
        QCOMPARE(db().value("select binData from binObj where binID=:id", {{"id", idOf("ticket.txt")}}).toByteArray(),
                 QByteArray("Seat 12"));
    }

    void aSecretIsSharedEditedAndExported() {
        gui().txtPasswdPrivate->setText("mine");
        gui().txtPasswdPublic->setText("ours");
        // The answers follow the steps below: saving the passwords, naming the note, encrypting
        // it, and last the folder for the export and the box after it.
        DialogAnswers answers({"ok", "Treasure", "ok", disk.path(), "ok"});
        gui().btnKVSaveEncryptionPasswords->click();
        gui().actionNewNote->trigger();
        type("Three steps north");
        gui().btnSaveDoc->click();
        click("Treasure");
        gui().actionEncryptForSharing->trigger();
        gui().actionEdit->trigger();
        type(" at noon");  // the page stayed open, and the caret where it was
        gui().btnSaveDoc->click();
        const QByteArray stored =
            db().value("select docData from DocObj where docID=:id", {{"id", idOf("Treasure")}}).toByteArray();
        QVERIFY(Encrypt::isEncrypted(stored));
        QCOMPARE(textOf("Treasure"), "Treasure\nThree steps north at noon");
        gui().btnSaveDocEditorAsHTML->click();
        QFile file(disk.filePath(QString("Treasure_%1.html").arg(idOf("Treasure"))));
        QVERIFY(file.open(QFile::ReadOnly));
        QVERIFY(file.readAll().contains("Three steps north"));
    }

    void aTagLeadsBack() {
        {
            DialogAnswers answers({"Eggs"});
            gui().actionNewNote->trigger();
        }
        gui().actionAddOrChangeTags->trigger();
        type("breakfast");
        QTest::keyClick(gui().txtTagMngrTag, Qt::Key_Return);
        // No Return follows, so this word is still only typed when the selection changes.
        // Answering save has to keep it, which makes two tags in the count.
        type("market");
        {
            DialogAnswers answers({"save"});
            click("Documents");
            gui().actionAddOrChangeTags->trigger();  // the words for the other one are not lost
        }
        QCOMPARE(db().value("select count(*) from Tags where tagID=:id", {{"id", idOf("Eggs")}}).toInt(), 2);
        gui().txtSearchFor->setFocus();
        QTest::keyClicks(gui().txtSearchFor, "break");
        QAbstractItemView *offered = gui().txtSearchFor->completer()->popup();
        QTRY_VERIFY(offered->isVisible());
        QVERIFY(offered->model()->index(0, 0).data().toString().contains("Eggs"));  // other things have the same tag
        // An open popup receives the mouse even outside its own area. The click is therefore sent
        // to its window, at the spot where the search button lies, and still has to start the
        // search.
        QTest::mouseClick(offered->window()->windowHandle(), Qt::LeftButton, {},
                          offered->mapFromGlobal(gui().btnSearchFor->mapToGlobal(gui().btnSearchFor->rect().center())));
        QTRY_VERIFY(gui().tabSearchView->isVisible());
        gui().txtSearchFor->selectAll();
        QTest::keyClicks(gui().txtSearchFor, "break");
        QTRY_VERIFY(offered->isVisible());
        emit offered->clicked(offered->model()->index(0, 0));
        QTRY_COMPARE(openObject(gui().stabDocView), idOf("Eggs"));
        QCOMPARE(gui().txtSearchFor->text(), QString());

        // With the keys, too, it opens once: two editors on one file would undo each other's work.
        const QString log = disk.filePath("opened"), file = disk.filePath("list.txt"), editor = disk.filePath("editor");
        writeFile(file, "Milk");
        // Adds a line at each start, so a second start would make the log "once", "once" and fail
        // the comparison at the end.
        writeFile(editor, "#!/bin/sh\necho once >> " + log.toUtf8());
        QFile::setPermissions(editor, QFile::ReadOwner | QFile::ExeOwner);
        gui().cbxOSEnvAppFileExtRelation->addItem(".txt -> " + editor);
        gui().btnOSEnvApply->click();
        w().ImportFiles({file}, false, false, Root::New);
        gui().actionAddOrChangeTags->trigger();
        type("shop");
        QTest::keyClick(gui().txtTagMngrTag, Qt::Key_Return);
        gui().btnTagMngrSave->click();
        gui().txtSearchFor->setFocus();
        QTest::keyClicks(gui().txtSearchFor, "shop");
        offered = gui().txtSearchFor->completer()->popup();
        QTRY_VERIFY(offered->isVisible());
        QTest::keyClick(offered, Qt::Key_Down);
        QTest::keyClick(offered, Qt::Key_Return);
        QTRY_VERIFY(QFile::exists(log));
        // The log exists after the first start; the extra time gives a second one the chance to
        // show.
        QTest::qWait(300);
        QFile opened(log);
        QVERIFY(opened.open(QFile::ReadOnly));
        QCOMPARE(opened.readAll(), QByteArray("once\n"));
    }

    void noKeyIsLostAfterEscape() {
        tree().setFocus();
        QTest::keyClick(&tree(), Qt::Key_Escape);
        gui().txtSearchFor->setFocus();
        QTest::keyClicks(gui().txtSearchFor, "ben");
        QCOMPARE(gui().txtSearchFor->text(), "ben");
        // In the tree, Escape and then 1 switches the preview, as the end of this test shows. In
        // the search field the same keys must leave the text alone and add the 1 to it.
        QTest::keyClick(gui().txtSearchFor, Qt::Key_Escape);
        QTest::keyClicks(gui().txtSearchFor, "1");
        QCOMPARE(gui().txtSearchFor->text(), "ben1");
        gui().cbxSearchIn->showPopup();
        QTRY_VERIFY(QApplication::activePopupWidget());
        QTest::keyClick(gui().cbxSearchIn->view(), Qt::Key_Escape);
        QVERIFY(!QApplication::activePopupWidget());
        const bool preview = w().PreviewMode;
        tree().setFocus();
        QTest::keyClick(&tree(), Qt::Key_Escape);
        QTest::keyClick(&tree(), Qt::Key_1);
        QCOMPARE(w().PreviewMode, !preview);
    }

    void aFileThatTookItsPlaceStaysAsItIs() {
        // QFile::copy() does not overwrite, so a copy left from before has to go first.
        QFile::remove(database + ".backup");
        QVERIFY(QFile::copy(database, database + ".backup"));  // while it is open
        {
            DialogAnswers answers({"Found?"});
            tree().setCurrentItem(tree().find(Root::Documents)->child(0));
            gui().actionRename->trigger();
        }
        QFile backup(database + ".backup"), now(database);
        // Truncating and writing again keeps the same file under the same path, so only its
        // content tells that it is another one. The rename above made sure that the backup differs
        // from it.
        QVERIFY(backup.open(QFile::ReadOnly) && now.open(QFile::ReadWrite | QFile::Truncate));
        const QByteArray old = backup.readAll();
        now.write(old);  // in the same place of the disk
        now.close();
        {
            DialogAnswers answers({"Lost?", "ok"});
            gui().actionNewNote->trigger();
            QVERIFY2(answers.said.last().contains("Another file has taken the place"), qPrintable(answers.said.last()));
        }
        {
            // The note cannot be stored in the other file, so the end asks once more and gets a
            // yes. Afterwards the file must still equal the backup byte for byte.
            DialogAnswers answers({"yes"});
            discard();
        }
        QVERIFY(now.open(QFile::ReadOnly));
        QVERIFY(now.readAll() == old);
    }
};

JOURNEY(FirstHour)
#include "first_hour.moc"
