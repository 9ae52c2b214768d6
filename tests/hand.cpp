#include "core/kinds.h"
#include "mail/accounts.h"
#include "mail/mail_pages.h"
#include "mainwindow/hand.h"
#include "mainwindow/messages.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/tree.h"

// Whoever is quick, clicks twice or writes on gets what he saw, and nothing else.
class Hand : public QObject, protected Program {
    Q_OBJECT

    // The window judges what is meant, so it gets the keys, and the clicks with the time that lies between them.
    void type(const QString &words, QWidget *window = nullptr) {
        for (const QChar letter : words) QTest::keyClick((window ? window : &w())->windowHandle(), letter.toLatin1());
    }
    void click(const QWidget *widget, int pause = 1000, QPoint slip = {}) {
        QTest::lastMouseTimestamp += pause - QTest::mouseDoubleClickInterval;
        QWidget *window = widget->window();
        const QPoint place = widget->mapTo(window, widget->rect().center());
        QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, place + slip);
    }
    int addNote(const QString &name) {
        Database file = db();
        const Object note = addObject(file, Root::Documents, Entry::Note, name, {{"docData", name}});
        showNew(w(), note, {});
        return note.id;
    }
    void open(int DBID) {
        gui().tvKavetta->goTo(gui().tvKavetta->find(DBID));
        gui().actionEdit->trigger();
    }
    int count(const QString &table) { return db().value("select count(*) from " + table).toInt(); }

private slots:
    void init() { start(); }

    void theSecondPressMeansWhatTheFirstOneMet_data() {
        QTest::addColumn<QString>("button");
        QTest::addColumn<int>("mails");
        QTest::addColumn<int>("texts");  // beside the one that every database has
        QTest::addColumn<int>("pause");
        QTest::newRow("reply") << "btnEmailViewReply" << 2 << 2 << 100;
        QTest::newRow("reply, once more") << "btnEmailViewReply" << 2 << 2 << 700;
        QTest::newRow("forward") << "btnEmailViewForward" << 2 << 2 << 100;
        QTest::newRow("delete a mail") << "btnEmailViewDelete" << 0 << 2 << 100;
        QTest::newRow("delete a text") << "btnDocumentEditDelete" << 1 << 1 << 100;
        QTest::newRow("new") << "btnCreateNewDocument" << 1 << 3 << 100;
    }

    void theSecondPressMeansWhatTheFirstOneMet() {
        QFETCH(QString, button);
        QFETCH(int, mails);
        QFETCH(int, texts);
        QFETCH(int, pause);
        Database file = db();
        addAccount(file, "me@example.org");
        restart();
        const Object mail = addObject(
            file, Root::Contacts, Entry::Email, "Lunch?",
            {{"moMStatus", "R"}, {"moSubject", "Lunch?"}, {"moSendByID", "ann@example.org"}, {"moHTMLBody", "Today?"}});
        showNew(w(), mail, {});
        const int notes = count("DocObj");
        addNote("Rome");
        open(addNote("Oslo"));
        if (button.contains("Email")) Mail::GetMailDataForView(w(), mail.id);

        gui().txtEmailViewForward->setText("ben@example.org");

        auto *pressed = w().findChild<QPushButton *>(button);
        QVERIFY(pressed->isVisible());
        {
            DialogAnswers answers(button.contains("New") ? QStringList{"Plans"} : QStringList());
            click(pressed);
            click(pressed, pause, {2, 1});
        }
        w().activateWindow();
        QTRY_VERIFY(w().isActiveWindow());
        type("a b");
        QCOMPARE(count("MailObj"), mails);
        QCOMPARE(count("DocObj") - notes, texts);
        QVERIFY(!w().SendMailStatTimer.isActive());
        if (mails == 2) QVERIFY(gui().txtEmailEditor->toPlainText().startsWith("a b"));
        if (texts == 3) QVERIFY(gui().txtDocEditor->toPlainText().contains("a b"));
    }

    void aClickAfterTypingCounts() {
        open(addNote("Rome"));
        gui().stabDocs->setCurrentWidget(gui().stabDocView);
        const QPoint edit = gui().btnDocViewEdit->mapTo(&w(), gui().btnDocViewEdit->rect().center());
        click(gui().btnDocViewEdit);
        type("yes");
        QVERIFY(isChanged(w(), gui().stabDocEdit));
        QPushButton *save = gui().btnSaveDoc;  // which lies there now
        click(save, 1500, edit - save->mapTo(&w(), save->rect().center()));
        QVERIFY(!isChanged(w(), gui().stabDocEdit));
    }

    void rowsThatMoveBeforeADoubleClickOpenNothing() {
        QTreeWidgetItem *rome = gui().tvKavetta->find(addNote("Rome"));
        const auto clickRome = [&](int pause) {
            const QWidget *rows = gui().tvKavetta->viewport();
            click(rows, pause, gui().tvKavetta->visualItemRect(rome).center() - rows->rect().center());
        };
        clickRome(1000);
        open(addNote("Oslo"));
        byItself(w(), [&] { addNote("Bern"); });
        clickRome(1000);
        clickRome(100);
        QCOMPARE(shownPage(w()), gui().stabDocEdit);
        QVERIFY(!gui().tvKavetta->currentItem());  // or Ctrl+Y would delete what was marked before
    }

    void aHeldKeyDeletesOnce() {
        for (const char *name : {"Rome", "Oslo", "Bern"}) addNote(name);
        const int notes = count("DocObj");
        gui().tvKavetta->setFocus();
        for (const ulong moment : {1000, 1500, 1540}) {  // unmarked repetitions, as they come on a busy computer
            qt_sendShortcutOverrideEvent(w().windowHandle(), moment, Qt::Key_Y, Qt::ControlModifier);
            QKeyEvent up(QEvent::KeyRelease, Qt::Key_Y, Qt::ControlModifier);
            up.setTimestamp(moment == 1000 ? 1500 : 1540);
            QCoreApplication::sendEvent(w().windowHandle(), &up);
        }
        QCOMPARE(count("DocObj"), notes - 1);
    }

    void noButtonTakesTheNextKey() {
        const auto isOnButton = [&] { return qobject_cast<QAbstractButton *>(w().focusWidget()) != nullptr; };
        open(addNote("Rome"));
        QCOMPARE(w().focusWidget(), gui().txtDocEditor);
        click(gui().btnShowTabContacts);
        QVERIFY(!isOnButton());

        Database file = db();
        const Object mail = addObject(file, Root::Contacts, Entry::Email, "Lunch?", {{"moSubject", "Lunch?"}});
        showNew(w(), mail, {});
        open(mail.id);
        w().RepositionID = mail.id;  // as after the first click of two
        w().SendMailStatTimer.start(60000);
        click(gui().btnSendEmail);
        QVERIFY(!isOnButton());
        w().SendMailStatTimer.stop();
    }

    void theTabKeyLeadsToAllFields() {
        QSet<QWidget *> reached;
        for (QWidget *at = &w(); !reached.contains(at); at = at->nextInFocusChain()) reached << at;
        for (QWidget *field : w().findChildren<QWidget *>())
            if (field->window() == &w() && field->focusPolicy() & Qt::TabFocus)
                QVERIFY2(reached.contains(field), qPrintable(field->objectName()));
    }

    void aBoxThatGoesLeavesThePressBehindIt() {
        open(addNote("Rome"));
        gui().txtDocEditor->setPlainText(QString("one two three four five six seven eight nine ten\n").repeated(50));
        QPoint place;
        QTimer::singleShot(500, [&] {
            const auto *box = qobject_cast<QMessageBox *>(QApplication::activeModalWidget());
            const QAbstractButton *ok = box->button(QMessageBox::Ok);
            place = ok->mapToGlobal(ok->rect().center());
            click(ok);
        });
        ++DialogAnswers::alive;
        message(w(), 3002);
        --DialogAnswers::alive;
        w().activateWindow();
        QTRY_VERIFY(w().isActiveWindow());
        QCOMPARE(QApplication::widgetAt(place), gui().txtDocEditor->viewport());
        QTest::lastMouseTimestamp += 100 - QTest::mouseDoubleClickInterval;
        QTest::mouseClick(w().windowHandle(), Qt::LeftButton, {}, w().mapFromGlobal(place));
        QVERIFY(!gui().txtDocEditor->textCursor().hasSelection());
        QCOMPARE(gui().txtDocEditor->textCursor().position(), 0);
    }

    void whoWritesIsLeftAlone() {
        Database file = db();
        const Object mail = addObject(file, Root::Contacts, Entry::Email, "Lunch?", {{"moSubject", "Lunch?"}});
        showNew(w(), mail, {});
        QByteArray silence(
            "RIFF\x24\x40\x1f\0WAVEfmt \x10\0\0\0\1\0\1\0\x40\x1f\0\0\x40\x1f\0\0\1\0\x08\0data\0\x40\x1f\0", 44);
        silence += QByteArray(0x1f4000, '\x80');
        const Object song = addObject(file, Root::Tracks, Entry::Track, "Song",
                                      {{"toFormat", "audio/wav,wav,403,1"}, {"toData", silence}});
        showNew(w(), song, {});
        gui().tvKavetta->goTo(gui().tvKavetta->find(song.id));
        gui().actionAddTrackToQueue->trigger();
        open(addNote("Rome"));
        gui().txtDocEditor->clear();
        const QTreeWidgetItem *marked = gui().tvKavetta->currentItem();
        const QWidget *page = shownPage(w());

        const std::function<void()> comes[] = {
            [&] {  // a refused recipient
                w().RepositionID = mail.id;
                file.run("update msgStatus set SendMail='OK!!: sent\nben@example.org'");
                w().SendMailStatTimer.start(1);
            },
            [&] {  // a file from elsewhere
                QFile saved(gui().txtOSEnvTmpDir->text() + "plan.txt");
                QVERIFY(saved.open(QFile::WriteOnly) && saved.write("Plan") > 0);
                w().WatchDirTimer.start(20);
            },
            [&] { w().PlayListTimer.start(1); }, [&] { gui().wkit1->setHtml("<script>alert('Alarm')</script>"); },
            [&] {  // "Save" while another program writes, which changes the same text
                Database other(database);
                other.transaction([&] {
                    other.run("update DocObj set docData='Others' where docDisplayName='Rome'");
                    gui().btnSaveDoc->click();
                });
            }};
        QString words;
        for (const auto &come : comes) {
            come();
            for (int i = 0; i < 40; ++i) {
                const QString next = i % 8 ? "a" : " ";
                type(next);
                words += next;
                QTest::qWait(50);
            }
        }
        QCOMPARE(gui().txtDocEditor->toPlainText(), words);
        QCOMPARE(shownPage(w()), page);
        QCOMPARE(w().focusWidget(), gui().txtDocEditor);
        QCOMPARE(gui().tvKavetta->currentItem(), marked);
        QVERIFY(!gui().tvKavetta->findItems("plan.txt", Qt::MatchRecursive).isEmpty());
        QCOMPARE(w().NowPlayingTrack, song.id);
        gui().lstPlaylist->clear();
        const QString told = notice();
        QVERIFY2(told.contains("ben@example.org") && told.contains("changed elsewhere"), qPrintable(told));
    }

    void whoQuitsReadsWhatCameByItself() {
        byItself(w(), [&] { messageHtml(w(), "Ben did not get it."); });
        DialogAnswers answers({"cancel"});
        QVERIFY(!w().close());
        QVERIFY(answers.said[0].contains("Ben did not get it."));
    }

    void aBoxIsAnsweredByWhoHasReadIt_data() {
        QTest::addColumn<QString>("keys");
        QTest::addColumn<int>("pause");
        QTest::addColumn<bool>("answers");
        QTest::newRow("a letter") << "y" << 500 << false;
        QTest::newRow("a line of words") << "yes it is\r" << 500 << false;
        QTest::newRow("Return at once") << "\r" << 0 << false;
        QTest::newRow("Tab at once, then Return") << "\t\r" << 0 << false;
        QTest::newRow("Down and Return, through a list") << "\v\r" << 500 << false;
        QTest::newRow("Return that is held") << "held" << 500 << false;
        QTest::newRow("Return") << "\r" << 500 << true;
        QTest::newRow("Tab, Down, and Return after a while") << "\t\v\f\r" << 500 << true;  // saves
        QTest::newRow("Alt and a letter") << "alt" << 0 << true;
    }

    void aBoxIsAnsweredByWhoHasReadIt() {
        QFETCH(QString, keys);
        QFETCH(int, pause);
        QFETCH(bool, answers);
        bool isAnswered = false;
        QTimer soon;
        soon.callOnTimeout([&] {
            QWidget *box = QApplication::activeModalWidget();
            if (!box || !box->isActiveWindow()) return;
            soon.stop();
            QTest::qWait(pause);
            QKeyEvent held(QEvent::KeyPress, Qt::Key_Return, {}, "\r", true);
            if (keys == "held")
                QCoreApplication::sendEvent(box->windowHandle(), &held);
            else if (keys == "alt")
                QTest::keyClick(box->windowHandle(), Qt::Key_Y, Qt::AltModifier);
            else
                for (const QChar key : keys) {
                    if (key == '\v')
                        QTest::keyClick(box->windowHandle(), Qt::Key_Down);
                    else if (key != '\f')
                        type(key, box);
                    if (key == '\t' || key == '\f') QTest::qWait(key == '\t' ? 400 : 1600);
                }
            isAnswered = !box->isVisible();
            if (!isAnswered) static_cast<QDialog *>(box)->reject();
        });
        soon.start(5);
        ++DialogAnswers::alive;
        const bool isYes = keys == "alt" ? ask(w(), "Is it?") : askToSave(w(), "Save it?").value_or(false);
        --DialogAnswers::alive;
        QCOMPARE(isAnswered, answers);
        QCOMPARE(isYes, answers);
    }

    void aQuickHandIsNotSlowedDown() {
        open(addNote("Rome"));
        type("Ave");
        click(gui().btnSaveDoc, 10);
        QVERIFY(db().value("select docData from DocObj where docDisplayName='Rome'").toString().contains("Ave"));
        const bool isBold = gui().btnBold->isChecked(), isItalic = gui().btnItalic->isChecked();
        click(gui().btnBold);
        click(gui().btnItalic, 100);
        QCOMPARE(gui().btnBold->isChecked(), !isBold);
        QCOMPARE(gui().btnItalic->isChecked(), !isItalic);

        gui().tvKavetta->setFocus();
        const int oslo = addNote("Oslo"), bern = addNote("Bern");
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(oslo));
        QTest::keyClick(w().windowHandle(), Qt::Key_Y, Qt::ControlModifier);
        QTest::keyClick(w().windowHandle(), Qt::Key_Down);
        QTest::qWait(200);
        QVERIFY(!gui().tvKavetta->find(oslo));
        QVERIFY(gui().tvKavetta->find(bern));
    }
};

JOURNEY(Hand)
#include "hand.moc"
