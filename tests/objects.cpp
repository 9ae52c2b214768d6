/*
 * Drives the main window through its actions, buttons and signals, then compares what the tree,
 * the pages and the database hold. Each test but the first calls start() before it uses gui(),
 * db() or w(). DialogAnswers holds the replies for the dialogs to come, so their order must follow
 * the steps of the test, and its said list tells what the dialogs asked. Where an object only has
 * to exist, a test writes its row with SQL, numbered from 5000, and adds the tree item by hand.
 */
#include <QToolTip>

#include "core/kinds.h"
#include "lang/widget_texts.h"
#include "mainwindow/messages.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/tree.h"

// Objects as a person makes, saves, opens and follows them
class Objects : public QObject, protected Program {
    Q_OBJECT

private slots:
    void theWindowIsWhole();
    void whatIsWrittenIsThereAgain();
    void savingLosesNothing();
    void whatCantBeMadeCostsNothing();
    void asksBeforeUnsavedTextGoes();
    void deletingAsksFirst();
    void opensObjectsByTheirKind_data();
    void opensObjectsByTheirKind();
    void linksLeadToObjects();
    void renamingReachesTheStoredObject();
};

// A slot whose widget or signal has another name is never called, and a text that is missing shows as its number.
void Objects::theWindowIsWhole() {
    // Static, because Qt takes a plain function as message handler and a lambda that captures
    // something can't be one.
    static QStringList warnings;
    const auto before =
        qInstallMessageHandler([](QtMsgType, const QMessageLogContext &, const QString &text) { warnings << text; });
    KavettaM window;
    // Qt complains about slots without a signal while the window is being built, so the handler is
    // needed only that long. It is put back before the first comparison, or later messages would
    // still end up in the list.
    qInstallMessageHandler(before);
    // Lists are compared as joined text, so that a failure prints the names at fault.
    QCOMPARE(warnings.filter("No matching signal").join('\n'), QString());
    QCOMPARE(SetLang(window).join('\n'), QString());

    QStringList numbers;
    // Four digits and nothing else, with tags around them or not: "<b>1234</b>" is a missing text,
    // "Page 1234" is not.
    const QRegularExpression number("^(<[^>]*>)*[0-9]{4}(<[^>]*>)*$");
    for (const QObject *object : window.findChildren<QObject *>(QRegularExpression("^(?!qt_)")))  // years of calendars
        for (const char *property : {"text", "title", "toolTip", "placeholderText"}) {
            if (qobject_cast<const QLineEdit *>(object) && !qstrcmp(property, "text")) continue;  // ports and the like
            // An object without this property gives an empty string, which doesn't match, so any
            // kind of object can be asked.
            if (object->property(property).toString().contains(number))
                numbers << object->objectName() + '.' + property;
        }
    // The title of a tab belongs to the tab widget and is no property of its page, so the loop
    // above can't see it.
    for (const QTabWidget *tabs : window.findChildren<QTabWidget *>())
        for (int i = 0; i < tabs->count(); ++i)
            if (tabs->tabText(i).contains(number)) numbers << tabs->objectName();
    QCOMPARE(numbers.join('\n'), QString());
}

// Makes a folder, a document and a note, closes the program and looks for them in the database, in
// the tree and on the page. The block ends the answers before the restart.
void Objects::whatIsWrittenIsThereAgain() {
    start();
    {
        DialogAnswers answers({"Trips", "Packing \"list\"", "Socks"});
        gui().actionNewFolder->trigger();
        gui().actionNewDocument->trigger();
        gui().txtDocEditor->insertPlainText("for the sea: \u4f60 \U0001F600 <b>&amp;");
        gui().btnSaveDoc->click();
        gui().actionNewNote->trigger();
        gui().btnSaveDoc->click();
    }
    restart();

    // Numbers up to 1000 are left out, such as the welcome page 1000. Ordered by number, the rows
    // come as they were made: folder, document, note.
    const auto stored = db().rows(
        "select docDisplayName, docType, docBelongsToID, docnofAttachments, docID from DocObj "
        "where docID > 1000 order by docID");
    QCOMPARE(stored.size(), 3);
    const int folder = stored[0][4].toInt(), list = stored[1][4].toInt(), note = stored[2][4].toInt();
    // Quotes in a name become underscores in the database and the tree, while the heading of the
    // page keeps them, as the viewer shows below.
    QCOMPARE(stored[1].mid(0, 4), Row({"Packing _list_", 3, folder, 0}));
    // The note was made while the document was open, but it belongs to the folder, beside the
    // document and not under it.
    QCOMPARE(stored[2].mid(0, 4), Row({"Socks", 6, folder, 0}));
    const QTreeWidgetItem *item = gui().tvKavetta->find(list);
    QCOMPARE(item->text(0), "Packing _list_");
    QCOMPARE(itemId(item->parent()), folder);
    QCOMPARE(itemType(gui().tvKavetta->find(note)), 6);

    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(list));
    emit gui().tvKavetta->itemDoubleClicked(gui().tvKavetta->find(list), 0);
    QVERIFY(gui().txtDocViewer->isVisible());
    // Text that looks like markup must come back as the letters that were typed, and so must a
    // character beyond 16 bits.
    QCOMPARE(gui().txtDocViewer->toPlainText(), "Packing \"list\"\nfor the sea: \u4f60 \U0001F600 <b>&amp;");
    gui().actionDocViewEdit->trigger();
    QVERIFY(gui().txtDocEditor->isVisible());
    QVERIFY(!gui().chkDocEditSaveAsNote->isChecked());
    gui().txtDocEditTitle->setText("Bags");
    gui().btnDocEditViewAndTest->click();
    QCOMPARE(item->text(0), "Bags");
    QCOMPARE(db().value("select docnofAttachments from DocObj where docID=:id", {{"id", list}}).toInt(), 0);

    // "View" shows what was written, saved or not, and after a deletion one begins anew, not in the heading that is
    // gone.
    gui().stabDocs->setCurrentWidget(gui().stabDocEdit);
    gui().txtDocEditor->setHtml("<h1>Towels</h1>");
    // setHtml() leaves the document unmodified, so without this the page wouldn't count as
    // unsaved.
    gui().txtDocEditor->document()->setModified();
    gui().stabDocs->setCurrentWidget(gui().stabDocView);
    QCOMPARE(gui().txtDocViewer->toPlainText(), "Towels");
    {  // what was thrown away is seen no longer
        DialogAnswers answers({"discard"});
        // True means that one may go on. Throwing the text away is such an answer, "cancel" would
        // not be.
        QVERIFY(saveFirst(w(), {list}));
    }
    // Asks again while events are handled, so the view may catch up a little later than
    // saveFirst() returns.
    QTRY_VERIFY(gui().txtDocViewer->toPlainText().startsWith("Packing"));
    gui().stabDocs->setCurrentWidget(gui().stabDocEdit);
    gui().txtDocEditor->setHtml("<h1>Towels</h1>");
    gui().btnSaveDoc->click();
    gui().stabDocs->setCurrentWidget(gui().stabDocEdit);
    gui().btnDocumentEditDelete->click();
    QCOMPARE(gui().txtDocEditor->fontWeight(), int(QFont::Normal));
}

void Objects::savingLosesNothing() {
    start();
    DialogAnswers answers({"cancel", "Diary", "ok", "cancel"});
    gui().actionNewFolder->trigger();
    // -1 means that the editor holds no object: a cancelled name makes nothing.
    QCOMPARE(openObject(gui().stabDocEdit), -1);
    gui().btnCreateNewDocument->click();
    QVERIFY2(answers.said.last().contains("document"), "The cancelled folder still counts");

    // Dragged to the top of the tree
    QTreeWidgetItem *item = gui().tvKavetta->currentItem();
    const int DBID = itemId(item);
    // removeChild() hands the item over without deleting it, so it must go back into the tree at
    // once. It then has no parent, and saving has to manage without one.
    item->parent()->removeChild(item);
    gui().tvKavetta->addTopLevelItem(item);
    gui().txtDocEditor->setPlainText("Monday");
    gui().btnSaveDoc->click();
    // Reads the database anew at each call, so that it shows what is stored and not what the
    // editor holds.
    const auto stored = [&] {
        return db().value("select docData from DocObj where docID=:id", {{"id", DBID}}).toString();
    };
    QVERIFY(stored().contains("Monday"));

    // To be encrypted, but there is no password: nothing may be stored in the clear, nor the old page be lost.
    gui().txtDocEditor->setPlainText("Secret");
    gui().chkDocEditEncrypt->setChecked(true);
    gui().btnSaveDoc->click();
    QVERIFY(stored().contains("Monday"));
    QCOMPARE(gui().txtDocEditor->toPlainText(), "Secret");

    // With a password it is stored, and stays encrypted when a plain page is added to it.
    w().PasswdPrivate = "it's secret";
    gui().btnSaveDoc->click();
    QVERIFY(stored().startsWith("<encrypted>-----BEGIN PGP MESSAGE"));
    // Page 1000 is a plain one. Its text is added below "Secret" in the editor, and saving must
    // keep the encryption of the page that is open, not take over that of the added one.
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(1000));
    gui().actionEditAppend->trigger();
    QVERIFY(gui().txtDocEditor->toPlainText().startsWith("Secret\nWelcome"));
    gui().btnSaveDoc->click();
    QVERIFY(stored().startsWith("<encrypted>"));
    w().PasswdPrivate = "PasswdDidNotMatch";

    // An encrypted page that can't be read must not leave this one under its name.
    db().run("insert into DocObj (docID, docType, docData) values (5000, 3, '<encrypted>x')");
    gui().tvKavetta->setCurrentItem(AddItemToTree(w(), nullptr, 5000, "Locked", 3));
    gui().actionEdit->trigger();
    // The editor still holds the diary, with its own number and its tick for encryption. Had the
    // number changed alone, the next save would have written the diary over page 5000.
    QCOMPARE(openObject(gui().stabDocEdit), DBID);
    QVERIFY(gui().chkDocEditEncrypt->isChecked());
}

// As on a full disk: all words stay where they are, and no older object is taken for a page that was emptied.
void Objects::whatCantBeMadeCostsNothing() {
    start();
    DialogAnswers answers({"My words", "Old letter", "Old day", "Diary", "ok", "New letter", "ok", "New day", "ok"});
    gui().actionNewDocument->trigger();
    gui().actionNewEmail->trigger();
    gui().actionNewTIM->trigger();
    const int letter = openObject(gui().stabEmailSend), day = openObject(gui().stabTIMCreateEdit);
    // Both must be real objects, or the comparisons below could succeed with two equal signs of
    // failure.
    QVERIFY(letter > 0 && day > 0);
    // The triggers make each insert into these tables fail, while reading and updating go on as
    // before. Each attempt below thus uses up a name and then an "ok".
    for (const QString table : {"DocObj", "MailObj", "TIMObj"})
        db().run("create trigger full_" + table + " before insert on " + table +
                 " begin select raise(abort, 'disk is full'); end");

    gui().actionNewDocument->trigger();
    QCOMPARE(gui().txtDocEditTitle->text(), "My words");
    gui().actionNewEmail->trigger();
    QCOMPARE(openObject(gui().stabEmailSend), letter);
    gui().actionNewTIM->trigger();
    QCOMPARE(openObject(gui().stabTIMCreateEdit), day);
    discard();
}

// The first answers go in this order: "First" names the document, "cancel" keeps it open, "save"
// stores it, and "Second" and "Third" name the two pages after it.
void Objects::asksBeforeUnsavedTextGoes() {
    start();
    const auto stored = [&] {
        return db().value("select docData from DocObj where docDisplayName='First'").toString();
    };
    {
        DialogAnswers answers({"First", "cancel", "save", "Second", "Third"});
        gui().actionNewDocument->trigger();
        gui().txtDocEditor->insertPlainText(" draft");
        gui().actionNewNote->trigger();  // no, stay
        QCOMPARE(gui().txtDocEditTitle->text(), "First");
        QVERIFY(!stored().contains("draft"));
        // A new object goes where the tree stands, so this decides the parent that is checked
        // below.
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(Root::Documents));
        gui().actionNewNote->trigger();  // save it, as the document that it is
        QVERIFY(stored().contains("draft"));
        // The page is saved before the editor turns to the note. In the other order, "First" would
        // be stored as type 6.
        QCOMPARE(db().value("select docType from DocObj where docDisplayName='First'").toInt(), 3);
        QVERIFY(gui().chkDocEditSaveAsNote->isChecked());
        QCOMPARE(itemId(gui().tvKavetta->currentItem()->parent()), int(Root::Documents));
        // A page without changes must not ask, or the question would take the answer "Third" and
        // the name would be missing.
        gui().actionNewDocument->trigger();  // nothing was written
        QCOMPARE(gui().tvKavetta->find(w().NavList.last())->text(0), "Third");
    }
    DialogAnswers answers({"save"});
    gui().txtDocEditor->insertPlainText(" next to");
    // Must not load the stored text over the new words. The restart below then has to save what is
    // in the editor by then.
    gui().actionEdit->trigger();  // the page that is open already
    QVERIFY(gui().txtDocEditor->toPlainText().contains("next to"));
    gui().txtDocEditor->insertPlainText(" last words");
    restart();
    QVERIFY(db().value("select docData from DocObj where docDisplayName='Third'").toString().contains("last words"));
}

void Objects::deletingAsksFirst() {
    start();
    {
        DialogAnswers answers({"Diary"});
        gui().actionNewDocument->trigger();
        gui().txtDocEditor->insertPlainText("Begun on a new page");
        gui().btnSaveDoc->click();
    }
    // Kept from here on, because after the deletion neither the editor nor the tree can tell the
    // number.
    const int diary = openObject(gui().stabDocEdit);
    const auto stored = [&] {
        return db().value("select docData from DocObj where docID=:id", {{"id", diary}}).toString();
    };
    QVERIFY(stored().contains("Begun on a new page"));

    {
        DialogAnswers answers({"cancel"});
        gui().actionRemove->trigger();  // by a slip, perhaps
        QVERIFY(answers.said[0].contains("open for writing"));
    }

    // click() sends the signals of a real click, which setChecked() would not all do.
    gui().chkDocEditSaveAsNote->click();  // every field counts, not the text alone
    {
        DialogAnswers answers({"cancel"});
        gui().btnDocumentEditDelete->click();
        QVERIFY2(answers.said.last().contains("Edit"), qPrintable(answers.said.last()));
    }
    // After "cancel" nothing may be gone, neither the text nor the tick that isn't saved yet.
    QVERIFY(gui().txtDocEditor->toPlainText().contains("Begun"));
    QVERIFY(gui().chkDocEditSaveAsNote->isChecked());
    DialogAnswers answers({"yes"});
    gui().btnDocumentEditDelete->click();
    QCOMPARE(stored(), "");
    QVERIFY(gui().txtDocEditor->document()->isEmpty());
    QVERIFY(!gui().tvKavetta->find(diary));
}

void Objects::opensObjectsByTheirKind_data() {
    QTest::addColumn<int>("type");
    QTest::addColumn<QString>("page");
    QTest::newRow("document") << 3 << "tabDocs";
    QTest::newRow("note") << 6 << "tabDocs";
    QTest::newRow("web address") << 7 << "tabInternet";
    // 200 and 399 are the two ends of the range for office files. 717 below belongs to no known
    // kind and must still open on a page.
    QTest::newRow("office file") << 200 << "tabDocs";
    QTest::newRow("last office file") << 399 << "tabDocs";
    QTest::newRow("text file") << 699 << "tabDocs";
    QTest::newRow("any file") << 900 << "tabDocs";
    QTest::newRow("unknown") << 717 << "tabDocs";
}
void Objects::opensObjectsByTheirKind() {
    QFETCH(int, type);
    QFETCH(QString, page);
    start();
    QVERIFY(openObject(gui().stabDocView) >= 1000);  // which the tree doesn't go back to
    db().run("insert into DocObj (docID, docType, docData) values (5000, 3, 'Text')");
    // The data of a bookmark, type 17, is the number of its target. 5002 and 5003 name each other,
    // which makes the circle that is followed below.
    db().run(
        "insert into binObj (binID, binType, binData) values (5001, 7, 'http://localhost:1/'), (5002, 17, '5003'), "
        "(5003, 17, "
        "'5002')");
    // Only a web address needs data of its own. The other kinds share the text of 5000, as the
    // type given to the tree item is what is tested.
    const int DBID = type == 7 ? 5001 : 5000;
    QTreeWidgetItem *item = AddItemToTree(w(), nullptr, DBID, "It", type);
    gui().tvKavetta->setCurrentItem(item);
    KVObject::ViewSelected(w());
    QCOMPARE(gui().tabMainR->currentWidget()->objectName(), page);
    QCOMPARE(itemId(gui().tvKavetta->currentItem()), DBID);
    QCOMPARE(w().NavList.last(), DBID);

    // Through bookmarks too, also when they lead round in a circle
    AddItemToTree(w(), nullptr, 5002, "Round", 17);
    AddItemToTree(w(), nullptr, 5003, "and round", 17);
    // 5002 leads to 5003 and that back to 5002. That the call returns at all is part of the test.
    KVObject::GetDataForViewOrPlay(w(), 17, 5002);
    QCOMPARE(w().PreviousType, 17);
    // Now the circle is open: 5002 leads to 5003 and that to the object, so two bookmarks are
    // followed in a row.
    db().run("update binObj set binData=:id where binID=5003", {{"id", QString::number(DBID)}});
    // Starts from another page than the web address needs, so that for type 7 the change comes
    // from the call.
    gui().tabMainR->setCurrentWidget(gui().tabDocs);
    KVObject::GetDataForViewOrPlay(w(), 17, 5002);
    QCOMPARE(gui().tabMainR->currentWidget()->objectName(), page);
}

void Objects::linksLeadToObjects() {
    start();
    db().run("insert into DocObj (docID, docType, docData) values (5000, 3, 'Here'), (5001, 6, 'Short note')");
    AddItemToTree(w(), nullptr, 5000, "Target", 3);
    AddItemToTree(w(), nullptr, 5001, "Note", 6);
    for (const char *link : {"cid:5000", "dbid://5000"}) {
        emit gui().txtDF->anchorClicked(QUrl("cid:nonsense"));
        QVERIFY(gui().txtDocViewer->toPlainText() != "Here");
        emit gui().txtDF->anchorClicked(QUrl(link));
        QCOMPARE(gui().txtDocViewer->toPlainText(), "Here");
        // Takes "Here" off the page again. Otherwise the second round would still find it there
        // after the link that leads nowhere.
        QVERIFY(turnTo(w(), gui().stabDocView, 0));
    }
    emit gui().txtDF->anchorClicked(QUrl("cid:5001"));
    // A link to a note shows its text in a tooltip instead of turning the page.
    QVERIFY(QToolTip::text().contains("Short note"));
    emit gui().txtDF->anchorClicked(QUrl("http://localhost:1/"));
    QCOMPARE(gui().tabMainR->currentWidget(), gui().tabInternet);

    // Back to the documents first, or the page of the link before would make the next check
    // succeed by itself.
    gui().tabMainR->setCurrentWidget(gui().tabDocs);
    gui().txtSearchFor->setText("localhost:1/page");  // an address, not words
    emit gui().txtSearchFor->returnPressed();
    QCOMPARE(gui().tabMainR->currentWidget(), gui().tabInternet);

    gui().txtSearchFor->setText("target");
    emit gui().txtSearchFor->returnPressed();
    // A double click on the heading must leave the list open: the second round checks that before
    // it chooses the object.
    for (int row : {0, 1}) {  // a heading, which leads nowhere, and the object
        QVERIFY(gui().lstSearchFor->isVisible());
        gui().lstSearchFor->setCurrentRow(row);
        emit gui().lstSearchFor->itemDoubleClicked(gui().lstSearchFor->item(row));
    }
    QCOMPARE(gui().txtDocViewer->toPlainText(), "Here");
    QCOMPARE(itemId(gui().tvKavetta->currentItem()), 5000);
}

void Objects::renamingReachesTheStoredObject() {
    start();
    db().run("insert into MailObj (moID, moType) values (5000, 2)");
    db().run("insert into binObj (binID, binType) values (5001, 540)");
    // Each entry ends a statement, such as "select binDisplayName from binObj where binID=:id".
    // For the mail two columns are joined, and as SQL makes NULL of a join with NULL, neither may
    // be left without a value.
    for (const auto &[DBID, type, columns] : std::initializer_list<std::tuple<int, int, const char *>>{
             {5000, 2, "moDisplayName || moSubject from MailObj where moID"},
             {5001, 540, "binDisplayName from binObj where binID"}}) {
        // The apostrophe would end a string in SQL if the name were pasted into the statement.
        gui().tvKavetta->setCurrentItem(AddItemToTree(w(), nullptr, DBID, "it's", type));
        w().RenameObj();
        QVERIFY(db().value(QString("select %1=:id").arg(columns), {{"id", DBID}}).toString().startsWith("it's"));
    }
    DialogAnswers answers({"Draft", "Final", "", "ok"});
    gui().actionNewDocument->trigger();
    gui().actionRename->trigger();
    // Saving must not bring the old name back from the page.
    gui().btnSaveDoc->click();  // the page is still open and was named "Draft"
    QCOMPARE(gui().tvKavetta->currentItem()->text(0), "Final");
    gui().actionNewNote->trigger();  // what nobody names can still be found and clicked
    // Sorted downwards, the first row is the newest object, the note whose name was left empty.
    QCOMPARE(db().value("select docDisplayName from DocObj order by docID desc"), "Untitled");
    gui().tvKavetta->setCurrentItem(AddItemToTree(w(), nullptr, 5002, "2026-001", 10));
    w().RenameObj();
}

JOURNEY(Objects)

#include "objects.moc"
