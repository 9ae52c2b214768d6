#include <QCompleter>
#include <QStatusBar>

#include "core/kinds.h"
#include "mail/contacts.h"
#include "mail/vcard.h"
#include "mainwindow/messages.h"
#include "tests/own_time.h"
#include "tests/window.h"

class Contacts : public QObject, protected Program {
    Q_OBJECT

    QTemporaryDir folder;

    void make(const QString &address) {
        DialogAnswers answers({address});
        gui().xbtnNewContact->click();
    }
    // Back from a dialog: only the active window selects what Tab leads to.
    void activate() {
        w().activateWindow();
        QVERIFY(QTest::qWaitForWindowActive(&w(), 10000));
    }
    void open(const char *name) {
        const auto item = gui().tvKavetta->findItems(name, Qt::MatchExactly | Qt::MatchRecursive).value(0);
        QVERIFY2(item, name);
        gui().tvKavetta->setCurrentItem(item);
        emit gui().tvKavetta->itemDoubleClicked(item, 0);
    }
    QString stored(const QString &columns, const QString &where = "1") {
        QStringList rows;
        for (const Row &row : db().rows("select " + columns + " from MailContacts where " + where + " order by mcID"))
            rows << row[0].toString();
        return rows.join("\n");
    }
    QString entries(QComboBox *box) { return w().ComboBox2List(box); }

private slots:
    void init() { start(); }

    void makesAContactFromAnAddress() {
        {
            DialogAnswers answers({"@x.org", "ok", "a,b@x.org", "ok", "cancel"});
            gui().btnCreateNewContact->click();
        }
        QCOMPARE(stored("mcID"), "");
        make(" Ann.van.Lee@X.org ");
        QCOMPARE(stored("mcNickName || '|' || mcMailAddress || '|' || mcFirstName || '|' || mcLastName"),
                 "ann van.lee|ann.van.lee@x.org|ann|van.lee");
        QCOMPARE(gui().txtContactsLastName->text(), "van.lee");
        activate();
        QCOMPARE(w().focusWidget(), gui().txtContactsNickName);

        // By keyboard, in the order of the page
        QTest::keyClicks(gui().txtContactsNickName, "Ann; Lee ");
        for (const char *text : {"Ann", "Lee", "ACME", "ann@x.org", "12"}) {
            QTest::keyClick(w().focusWidget(), Qt::Key_Tab);
            QTest::keyClicks(w().focusWidget(), text);
        }
        gui().xbtnSaveTreeview->click();
        QCOMPARE(stored("mcNickName || mcFirstName || mcLastName || mcOrganisation || mcMailAddress || mcPhone"),
                 "Ann; LeeAnnLeeACMEann@x.org12");
        {
            DialogAnswers known({"ANN@x.org", "ok", "cancel"});
            gui().btnNewContact->click();
        }
        QCOMPARE(gui().txtContactsPhone->text(), "12");
        restart();
        open("Ann; Lee");
        QCOMPARE(gui().txtContactsPhone->text(), "12");
    }

    void savingWaitsForWhoReads() {
        make("ann@x.org");
        gui().txtContactsPhone->setText("12");
        Database other(database);
        other.each("select 1 from Kavetta", {}, [&](const QSqlQuery &) {  // a question that is still open
            gui().btnSaveContact->click();
            QVERIFY(w().statusBar()->currentMessage().contains("is being saved"));
            gui().txtContactsPhone->setText("123");  // one goes on writing
        });
        QTRY_COMPARE(stored("mcPhone"), "123");
        QVERIFY(!isChanged(w(), gui().tabContacts));
    }

    void nothingGoesFromOneContactToTheNext() {
        QImage photo(300, 200, QImage::Format_RGB32);
        photo.fill(Qt::red);
        const QString path = folder.filePath("photo.png");
        photo.save(path);
        make("ann@x.org");
        {
            DialogAnswers answers({path});
            gui().btnContactsChangeImage->click();
        }
        gui().chkContactsIsBlocked->setChecked(true);
        {
            DialogAnswers answers({"save", "bob@x.org"});
            gui().actionNewContact->trigger();
        }
        gui().btnSaveContact->click();
        QCOMPARE(stored("mcNickName || mcIsBlocked || (length(mcImage) > 0)"), "annY1\nbobN0");

        // What can't be encrypted is not stored, and the page keeps it.
        gui().txtContactsEditor->setPlainText("secret");
        gui().chkContactsEncrypt->setChecked(true);
        {
            DialogAnswers refused({"ok"});
            gui().btnSaveContact->click();
        }
        QVERIFY(!stored("mcNotes").contains("secret"));
        QCOMPARE(gui().txtContactsEditor->toPlainText(), "secret");
        {
            DialogAnswers discarded({"discard"});
            open("ann");
        }
        QCOMPARE(gui().lblContactsImage->pixmap(Qt::ReturnByValue).size(), photo.size());
        QVERIFY(gui().chkContactsIsBlocked->isChecked() && !gui().chkContactsEncrypt->isChecked());
        gui().btnDeleteContact->click();
        QCOMPARE(stored("mcNickName"), "bob");
        QCOMPARE(gui().txtContactsMailAddress->text(), "");
    }

    void cardsGoOutAndIn() {
        make("ann@x.org");
        gui().txtContactsNickName->setText("Änn; Lee");
        gui().txtContactsPhone->setText("+49 1");
        gui().btnSaveContact->click();
        const int ann = stored("mcID").toInt();
        const QString path = folder.filePath("cards.vcf");
        const auto import = [&] {
            DialogAnswers answers({"ok", path});
            gui().actionImportContacts->trigger();
        };
        QFile file(path);
        QVERIFY(file.open(QFile::WriteOnly));
        file.write((Contact::CreateVCFData(w(), ann) + "\r\nBEGIN:VCARD\r\nFN:Bob\r\nEND:VCARD\r\n").toUtf8());
        file.close();
        import();
        import();
        QCOMPARE(stored("mcNickName"), "Änn; Lee\nBob");
        start();
        import();
        QCOMPARE(stored("mcNickName || '|' || mcMailAddress || '|' || mcPhone", "mcPhone != ''"),
                 "Änn Lee|ann@x.org|+49 1");
        restart();
        open("Bob");
        QCOMPARE(gui().txtContactsNickName->text(), "Bob");

        // Contacts that came with mails: one was renamed, the other is called by his address.
        {
            Database database = db();
            AddContact(database, {.NickName = "Uncle Joe", .MailAddress = "joe@x.org", .Notes = autoAdded});
            AddContact(database, {.NickName = "eve.may", .MailAddress = "eve.may@x.org", .Notes = autoAddedBySending});
        }
        QVERIFY(file.open(QFile::WriteOnly));
        for (const char *person : {"Joe Miller\r\nEMAIL:joe@x.org", "Eve May\r\nEMAIL:eve.may@x.org"})
            file.write(QByteArray("BEGIN:VCARD\r\nFN:") + person + "\r\nTEL:7\r\nEND:VCARD\r\n");
        file.close();
        import();
        QCOMPARE(stored("mcNickName", "mcPhone = '7'"), "Uncle Joe\nEve May");

        // A known couple with one address stays as it is.
        for (const char *name : {"Maria", "Carlo"}) {
            Database database = db();
            AddContact(database, {.NickName = name, .MailAddress = "rossi@x.org", .Notes = name});
        }
        QVERIFY(file.open(QFile::WriteOnly));
        for (const char *name : {"Maria", "Carlo"})
            file.write(QByteArray("BEGIN:VCARD\r\nFN:") + name + "\r\nEMAIL:rossi@x.org\r\nTEL:8\r\nEND:VCARD\r\n");
        file.close();
        import();
        QCOMPARE(stored("mcNotes", "mcMailAddress = 'rossi@x.org'"), "Maria\nCarlo");

        // Colleagues with one address stand in the notes of the first.
        QVERIFY(file.open(QFile::WriteOnly));
        for (int i = 1000; i < 2000; ++i)
            file.write("BEGIN:VCARD\r\nFN:Mate " + QByteArray::number(i) + "\r\nEMAIL:office@x.org\r\nEND:VCARD\r\n");
        file.close();
        OwnTime timer;
        import();
        QVERIFY2(timer.elapsed() < 2500, qPrintable(QString::number(timer.elapsed())));
        const QString notes = stored("mcNotes", "mcMailAddress = 'office@x.org'");
        QCOMPARE(notes.count("<b>Mate"), 1000);
    }

    void anOlderAddressWithACommaIsKept() {
        make("ann@x.org");
        db().run("update MailContacts set mcMailAddress='ann@x.org,ann@home.org'");
        restart();
        open("ann");
        gui().txtContactsPhone->setText("+49 1");
        gui().btnSaveContact->click();
        QCOMPARE(stored("mcPhone || mcMailAddress"), "+49 1ann@x.org,ann@home.org");
    }

    void theNextPersonsNotesBeginInPlainLetters() {
        make("ann@x.org");
        gui().txtContactsEditor->clear();
        gui().txtContactsEditor->setFontWeight(QFont::Bold);
        gui().txtContactsEditor->insertPlainText("Allergic to nuts");
        gui().btnSaveContact->click();
        make("bob@x.org");
        QCOMPARE(gui().txtContactsEditor->fontWeight(), int(QFont::Normal));
        activate();
        gui().tvKavetta->setFocus();
        gui().actionEdit->trigger();  // what is typed next is for the page
        QCOMPARE(w().focusWidget(), gui().txtContactsEditor);
    }

    void peopleCompleteWhileTyped() {
        make("ann@x.org");
        gui().txtContactsNickName->setText("O'Lee, Ann");
        gui().btnSaveContact->click();
        QLineEdit *to = gui().txtEmailSendTo;
        w().KVGui.tabMainR->setCurrentIndex(w().tabEmail);
        activate();
        to->setEnabled(true);
        to->setFocus();
        QTest::keyClicks(to, "o'l");
        QTRY_VERIFY(to->completer()->popup()->isVisible());
        QTest::keyClick(to->completer()->popup(), Qt::Key_Return);  // the first one
        QTRY_COMPARE(entries(gui().cbxEmailSendTo), "O'Lee Ann,ann@x.org");
        QCOMPARE(to->text(), "");
        for (const char *typed : {"bob", "bob@", "Bob.Lee@X.org"}) {
            to->clear();
            QTest::keyClicks(to, typed);
            QTest::keyClick(to, Qt::Key_Return);
        }
        QCOMPARE(entries(gui().cbxEmailSendTo), "O'Lee Ann,ann@x.org;Bob Lee,bob.lee@x.org");
        gui().btnEmailDelSentTo->click();
        QCOMPARE(entries(gui().cbxEmailSendTo), "O'Lee Ann,ann@x.org");
        to->clear();
        QTest::keyClicks(to, "eve@x.org");
        QTest::keyClick(to, Qt::Key_Tab);  // whoever goes on writing has named her, too
        QCOMPARE(entries(gui().cbxEmailSendTo), "O'Lee Ann,ann@x.org;eve,eve@x.org");
    }

    void whoIsOfferedIsSavedFirst() {
        const Ui_Kavetta &gui = this->gui();
        const QVector<std::tuple<int, QLineEdit *, QComboBox *>> fields = {
            {w().tabEmail, gui.txtEmailSendTo, gui.cbxEmailSendTo},
            {w().tabEmail, gui.txtEmailSendCc, gui.cbxEmailSendCc},
            {w().tabTIM, gui.txtTIMInvite, gui.cbxTIMInvited}};
        for (const auto &[page, field, people] : fields) {
            make("anna.smith" + QString::number(page) + field->objectName() + "@example.org");
            gui.txtContactsPhone->setText("+49 1");
            gui.tabMainR->setCurrentIndex(page);
            activate();
            field->setEnabled(true);
            field->setFocus();
            QTest::keyClicks(field, field->objectName());
            QTRY_VERIFY(field->completer()->popup()->isVisible());
            DialogAnswers answers({"save"});
            QTest::keyClick(field->completer()->popup(), Qt::Key_Return);
            QTRY_VERIFY(entries(people).contains(field->objectName(), Qt::CaseInsensitive));
        }
        QCOMPARE(stored("count(*)", "mcPhone = '+49 1'"), "3");
    }

    void aLetterIsSavedForWhomItNames() {
        make("ann@x.org");
        {
            DialogAnswers answers({"Gr\u00fc\u00dfe"});
            gui().actionNewEmail->trigger();
        }
        gui().txtContactsMailAddress->setText("ann@y.org");
        gui().txtEmailSendTo->setText("ann@x.org");  // who is being corrected on the page of contacts
        {
            DialogAnswers answers({"save"});
            gui().btnSaveEmail->click();
        }
        const Row mail = db().row("select moToList, moData from MailObj");
        QCOMPARE(mail[0].toString(), "ann,ann@y.org");
        QVERIFY(mail[1].toString().contains("\nSubject: =?utf-8?B?R3LDvMOfZQ==?="));
    }

    void anAccountIsSetUpByKeyboard() {
        gui().btnShowTabSetup->click();
        {
            DialogAnswers answers({"Example: ann@x.org", "ok", "Ann@X.org"});
            gui().btnCreateNewMailAccount->click();
        }
        activate();
        QCOMPARE(w().focusWidget(), gui().txtEmailAccountsNickName);
        const auto fill = [&](const QStringList &texts) {
            for (const QString &text : texts) {
                QTest::keyClick(w().focusWidget(), Qt::Key_Tab);
                if (!text.isEmpty()) QTest::keyClicks(w().focusWidget(), text);
            }
        };
        fill({"", "", "", "smtp.x.org", "x", "", "", "ann", "s3cret"});
        {
            DialogAnswers wrongPort({"ok"});
            gui().btnSaveMailAccount->click();
            QVERIFY(wrongPort.said.value(0).contains("SMTP port"));
        }
        activate();
        QCOMPARE(w().focusWidget(), gui().txtEmailAccountsSMTPPort);
        QTest::keyClick(gui().txtEmailAccountsSMTPPort, Qt::Key_A, Qt::ControlModifier);
        QTest::keyClicks(gui().txtEmailAccountsSMTPPort, "2525");
        gui().txtEmailAccountsSMTPPassword->setFocus();
        fill({"", "pop.x.org"});
        gui().btnSaveMailAccount->click();
        QCOMPARE(db().row("select maMailAddress, maSMTPServer, maSMTPPort, maUseSMTPSSL, maSMTPLoginName, "
                          "maPOP3Server, maPOP3Port from MailAccounts"),
                 (Row{"ann@x.org", "smtp.x.org", 2525, "Y", "ann", "pop.x.org", 995}));
        QCOMPARE(gui().cbxEmailSender->currentText(), "ann");
    }

    void showsAccountsAsTheyAreStored() {
        const QString columns =
            "insert into MailAccounts (maID, maNickName, maIsDefault, maMailAddress, maSMTPPort, maPOP3Port, "
            "maUseSMTPSSL, maUseSMTPTLS, maUsePOP3SSL, maPOP3Server, maIMAPServer, maIMAPPort) values ";
        db().run(columns + "(2000, 'both', 'N', 'a@x.org', 2525, 995, 'Y', 'Y', 'N', '', 'imap.x.org', 1993)");
        db().run(columns + "(2001, 'pop', 'N', 'b@x.org', 25, 1110, 'N', 'N', 'N', 'pop.x.org', '', 993)");
        restart();
        QComboBox *chooser = gui().cbxEmailAccountsSelectID;
        const auto shown = [&](int id) {
            chooser->setCurrentIndex(chooser->findData(id));
            emit chooser->activated(chooser->currentIndex());
            QStringList texts;
            for (const QLineEdit *field :
                 {gui().txtEmailAccountsSMTPPort, gui().txtEmailAccountsPOP3Server, gui().txtEmailAccountsPOP3Port,
                  gui().txtEmailAccountsIMAPServer, gui().txtEmailAccountsIMAPPort})
                texts << field->text();
            for (const QCheckBox *box : {gui().chkEmailAccountsUseSMTPSSL, gui().chkEmailAccountsUseSMTPTLS})
                texts << (box->isChecked() ? "on" : "off");
            return texts.join(' ');
        };
        QCOMPARE(shown(2000), "2525  995 imap.x.org 1993 off on");
        gui().tabMainR->setCurrentWidget(gui().tabSetup);
        gui().stabSetup->setCurrentWidget(gui().stabSetupEmailAccounts);
        activate();
        QTabWidget *servers = gui().stabEmailSetup;
        servers->setCurrentWidget(gui().stabEmailSetupReceive);
        gui().txtEmailAccountsIMAPPassword->setFocus();
        QTRY_VERIFY(gui().txtEmailAccountsIMAPPassword->hasFocus());
        servers->setCurrentWidget(gui().stabEmailSetupSend);
        QCOMPARE(servers->currentIndex(), servers->indexOf(gui().stabEmailSetupSend));
        gui().txtEmailAccountsNickName->setText("Both");
        {
            DialogAnswers answers({"cancel", "save"});
            shown(2001);
            QCOMPARE(chooser->currentData().toInt(), 2000);
            QCOMPARE(shown(2001), "25 pop.x.org 1110  993 off off");
        }
        QCOMPARE(chooser->itemText(chooser->findData(2000)), "Both");
        DialogAnswers answers({"yes"});
        gui().btnDeleteMailAccount->click();
        QCOMPARE(db().value("select group_concat(maID) from MailAccounts").toInt(), 2000);
        QCOMPARE(gui().txtEmailAccountsPOP3Server->text(), "");
    }
};

JOURNEY(Contacts)
#include "contacts.moc"
