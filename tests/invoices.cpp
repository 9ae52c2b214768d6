#include <QBuffer>
#include <QClipboard>
#include <QProcess>

#include "core/invoice.h"
#include "core/names.h"
#include "core/objects.h"
#include "core/references.h"
#include "core/richtext.h"
#include "mail/contacts.h"
#include "mainwindow/pages.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

// A person sends an invoice and opens it again.
class Invoices : public QObject, protected Program {
    Q_OBJECT

    static QString templatePage() {
        QString page =
            "<p>_InvoiceID_ of _CrDate_, due _DueDate_</p><p>_ContactData_</p><p>_YourRef_</p><p>_IntroText_</p>";
        for (int line = 1; line <= 4; ++line)
            page += QString("<p>_Desc%1_: _Units%1_ x _PricePerUnit%1_ = _BasePrice%1_, _VAT%1_ %: _VATAmount%1_</p>")
                        .arg(line);
        return page + "<p>Net _BaseTotal_ VAT _VATTotal_ total _InvoiceTotal_ _Currency_</p>";
    }
    Object useTemplate(const QString &name) {
        Database file(database);
        const Object page = addObject(file, Root::Documents, Entry::Document, name, {{"docData", templatePage()}});
        gui().tvKavetta->setCurrentItem(showNew(w(), page, {}));
        gui().actionUseAsInvoice->trigger();
        return page;
    }

private slots:
    // From the first number to the customer's PDF, with what happens to people in a hurry
    void onlyARightInvoiceLeaves() {
        start();
        Database file = db();
        for (const char *name : {"Ben", "Carl"}) {
            const QString address = QString(name).toLower() + "@example.org";
            AddContact(file, {.NickName = name, .MailAddress = address, .Notes = QByteArray("[Road of ") + name + "]"});
        }
        const Object page = useTemplate("Our invoice");
        const QString cells = "<td>_Desc%1_</td><td>_Units%1_ pc.</td><td>_BasePrice%1_ EUR</td>";
        const auto writeTemplate = [&](const QString &bank) {
            QString html = "<p>_ContactData_</p><p>_CrDate_</p><table><tr>";
            for (int line = 1; line <= 4; ++line) html += cells.arg(line) + "</tr><tr>";
            file.update("DocObj", {"docID", page.id},
                        {{"docData", html + "</tr></table><p>Total _InvoiceTotal_</p><p>" + bank + "</p>"}});
        };
        writeTemplate("First bank");
        const auto refused = [&](QAbstractButton *button, const QString &reason) {
            DialogAnswers answers({"ok"});
            button->click();
            QVERIFY2(answers.said.value(0).contains(reason), qPrintable(answers.said.value(0)));
        };
        const auto paste = [](QLineEdit *field, const char *text) {
            QApplication::clipboard()->setText(text);
            field->selectAll();
            field->paste();
        };
        const auto newestPDF = [&] {
            return textOf(file.value("select binData from binObj where binDisplayName like '%.pdf' order by binID desc")
                              .toByteArray())
                .simplified();
        };

        gui().btnCreateNewInvoice->click();
        gui().txtCreateInvoiceFor->setText("Ben, ben@example.org");
        gui().txtCreateInvoiceDesc_1->setPlainText("Discount");
        QTest::keyClicks(gui().txtCreateInvoiceUnits_1, "10");
        QTest::keyClicks(gui().txtCreateInvoicePricePerUnit_1, "-0.125");
        QTest::keyClicks(gui().txtCreateInvoiceVAT_1, "19 %");
        gui().txtCreateInvoiceDesc_2->setPlainText("Banner");
        paste(gui().txtCreateInvoicePricePerUnit_2, "1'250.00 €\n");
        QTest::keyClicks(gui().txtCreateInvoiceVAT_2, "19");
        for (QAbstractButton *button : std::initializer_list<QAbstractButton *>{
                 gui().btnSaveInvoice, gui().btnInvoiceMailTo, gui().btnPDFGenerate})
            refused(button, "no units");
        QCOMPARE(w().focusWidget(), gui().txtCreateInvoiceUnits_2);
        paste(gui().txtCreateInvoiceUnits_2, "1/4");
        refused(gui().btnSaveInvoice, "“1/4” is not a number");
        paste(gui().txtCreateInvoiceUnits_2, "1");

        for (QWidget *tab : {gui().stabInvoiceHead, gui().stabInvoiceLines, gui().stabInvoiceView}) {
            gui().stabInvoices->setCurrentWidget(tab);
            gui().btnPDFGenerate->click();
            const QString day = QLocale::c().toString(QDate::currentDate(), "d MMM yyyy");
            QCOMPARE(newestPDF(), "Road of Ben " + day +
                                      " Discount 10 pc. -1.25 EUR Banner 1 pc. 1250.00 EUR Total 1486.01 First bank");
        }

        gui().txtCreateInvoiceFor->setText("Karl Meier");
        refused(gui().btnInvoiceMailTo, "Karl Meier");
        {
            DialogAnswers answers({"save", "ok"});
            gui().btnCreateNewInvoice->click();
        }
        gui().txtCreateInvoiceFor->clear();
        QCOMPARE(file.value("select count(*) from MailObj").toInt(), 0);
        gui().btnInvoiceMailTo->click();
        QCOMPARE(gui().cbxEmailSendTo->currentText(), "Ben");

        // What is corrected now goes out with the mail that was begun.
        gui().txtCreateInvoiceFor->setText("Carl, carl@example.org");
        paste(gui().txtCreateInvoiceUnits_2, "7");
        gui().btnSaveInvoice->click();
        QVERIFY2(newestPDF().contains("Road of Carl") && newestPDF().contains("10411.01"), qPrintable(newestPDF()));
        QCOMPARE(gui().cbxEmailSendTo->currentText(), "Carl");
        writeTemplate("Second bank");
        gui().btnRecalcInvoice->click();
        QVERIFY(gui().txtInvoiceViewer->toPlainText().contains("Second bank") && isChanged(w(), gui().stabInvoices));
        QVERIFY(newestPDF().contains("First bank"));
        gui().btnSaveInvoice->click();
        QVERIFY(newestPDF().contains("Second bank"));

        // The next month's
        useTemplate("New bank");
        file.run("update MailContacts set mcNotes='[New Road]' where mcNickName='Carl'");
        gui().tvKavetta->goTo(gui().tvKavetta->find(openObject(gui().stabInvoices)));
        gui().actionCopy->trigger();
        gui().actionPaste->trigger();
        gui().actionView->trigger();
        QCOMPARE(gui().txtCreateInvoiceTemplate->text(), "New bank");
        QCOMPARE(gui().txtCreateInvoiceContactData->toPlainText(), "New Road");
        QCOMPARE(gui().txtCreateInvoiceUnits_2->text(), "7");
    }

    void aDefaultPriceWithACommaIsCalculated() {
        start();
        gui().txtDefaultPPU->setText("12,50");
        gui().txtDefaultUnits->setText("1");
        gui().txtDefaultVATPerc->setText("0");
        gui().btnSaveInvoiceDefaults->click();
        gui().btnCreateNewInvoice->click();
        gui().btnRecalcInvoice->click();
        QCOMPARE(gui().txtCreateInvoiceTotal->text(), "50.00");
    }

    void asksAboutNoOtherPage() {
        start();
        gui().lstPlaylist->addItem("Audio: gathered, and no playlist yet");
        gui().btnCreateNewInvoice->click();
        QVERIFY(openObject(gui().stabInvoices) > 0);
        gui().lstPlaylist->clear();
    }

    void aNumberThatCanBeReadInTwoWaysIsRefused() {
        start();
        gui().btnCreateNewInvoice->click();
        gui().btnCreateInvoiceNext->click();
        const auto total = [&](const char *price) {
            gui().txtCreateInvoicePricePerUnit_1->clear();
            QTest::keyClicks(gui().txtCreateInvoicePricePerUnit_1, price);
            gui().btnRecalcInvoice->click();
            return gui().txtCreateInvoiceTotal->text();
        };
        QTest::keyClicks(gui().txtCreateInvoiceUnits_1, "2");
        QTest::keyClicks(gui().txtCreateInvoiceVAT_1, "0");
        QCOMPARE(total("1.234,50"), "2469.00");
        QCOMPARE(total("12,345.678"), "24691.36");
        QCOMPARE(total("1.4590"), "2.92");
        {
            DialogAnswers answers({"ok"});
            QCOMPARE(total("1.234"), "2.92");
        }
        {  // nor does it become a small one when the page is left
            DialogAnswers answers({"save", "ok"});
            QVERIFY(!turnTo(w(), gui().stabInvoices, 0));
        }
        {  // nor for all invoices to come
            DialogAnswers answers({"ok"});
            QTest::keyClicks(gui().txtDefaultPPU, "1.500");
            gui().btnSaveInvoiceDefaults->click();
            QVERIFY(isChanged(w(), gui().stabSetupInvoices));  // still to be saved
        }
        // What stood there before is clear.
        Database file = db();
        saveInvoiceDefaults(file, {.price = "1.459", .units = "100", .VAT = "0"});
        DialogAnswers answers({"discard"});
        gui().btnCreateNewInvoice->click();
        gui().txtCreateInvoiceVAT_1->clear();
        QTest::keyClicks(gui().txtCreateInvoiceVAT_1, "8.875");
        gui().btnRecalcInvoice->click();
        QCOMPARE(gui().txtCreateInvoiceTotal->text(), "596.55");
    }

    void aCrashLeavesItInOrder() {
        start();
        gui().btnCreateNewInvoice->click();
        gui().txtCreateInvoiceYourRef->setText("A1");
        gui().btnCreateInvoiceNext->click();
        for (const auto &[field, word] :
             std::initializer_list<std::pair<QWidget *, const char *>>{{gui().txtCreateInvoiceDesc_1, "Paint"},
                                                                       {gui().txtCreateInvoicePricePerUnit_1, "12.50"},
                                                                       {gui().txtCreateInvoiceUnits_1, "3"},
                                                                       {gui().txtCreateInvoiceDesc_2, "Brush"},
                                                                       {gui().txtCreateInvoicePricePerUnit_2, "7"}}) {
            field->setFocus();
            QTest::keyClicks(field, word);
        }
        QCOMPARE(wordsOf(unsavedWords(w(), gui().stabInvoices)), "Customer's reference: A1\nPaint; 3; 12.50\nBrush; 7");
    }

    void whatWasForgottenIsAskedFor() {
        start();
        Database file = db();
        saveInvoiceDefaults(file, {.units = "1"});  // of unused lines, nobody is asked about the price
        gui().btnCreateNewInvoice->click();
        const QVector<std::pair<QLineEdit *, QString>> forgotten = {{gui().txtCreateInvoicePricePerUnit_2, "12.50"},
                                                                    {gui().txtCreateInvoiceUnits_2, "3"},
                                                                    {gui().txtCreateInvoiceVAT_2, "0"}};
        gui().txtCreateInvoiceDesc_2->setPlainText("Banner");
        for (const auto &[field, value] : forgotten) {
            if (field == gui().txtCreateInvoiceUnits_2) field->clear();
            DialogAnswers answers({"ok"});
            gui().btnRecalcInvoice->click();
            QCOMPARE(w().focusWidget(), field);
            field->setText(value);
        }
        gui().btnRecalcInvoice->click();
        QCOMPARE(gui().txtCreateInvoiceTotal->text(), "37.50");
    }

    void unusedLinesAreNotCharged() {
        start();
        Database file = db();
        saveInvoiceDefaults(file, {.price = "80.00", .units = "1", .VAT = "0"});
        gui().btnCreateNewInvoice->click();
        gui().txtCreateInvoiceDesc_1->setPlainText("Banner");
        {
            DialogAnswers answers({"ok"});
            gui().btnRecalcInvoice->click();
            QCOMPARE(w().focusWidget(), gui().txtCreateInvoiceUnits_2);
        }
        for (QLineEdit *units :
             {gui().txtCreateInvoiceUnits_2, gui().txtCreateInvoiceUnits_3, gui().txtCreateInvoiceUnits_4})
            units->clear();
        gui().btnRecalcInvoice->click();
        QCOMPARE(gui().txtCreateInvoiceTotal->text(), "80.00");
    }

    void aTemplateAloneIsNoInvoice() {
        start();
        Database file = db();
        const Object page = useTemplate("Our invoice");
        gui().btnCreateNewInvoice->click();
        QVERIFY(savePage(w(), gui().stabInvoices));
        {  // nor one that goes to nobody, though it could be saved
            DialogAnswers answers({"ok"});
            gui().btnInvoiceMailTo->click();
            QVERIFY(answers.said.value(0).contains("recipient"));
        }
        gui().txtCreateInvoiceFor->setText("Bob, bob@example.org");
        QTest::keyClick(gui().txtCreateInvoiceFor, Qt::Key_Return);
        gui().btnSaveInvoice->click();
        QVERIFY(!isChanged(w(), gui().stabInvoices));

        removeObjects(file, {page});
        gui().txtCreateInvoiceYourRef->setText("4711");
        DialogAnswers answers({"ok"});
        gui().btnInvoiceMailTo->click();
        QVERIFY(answers.said.value(0).contains("template"));
        QCOMPARE(file.value("select count(*) from MailObj").toInt(), 0);
    }

    void couplesShareAnAddress() {
        start();
        int carlo = 0;
        for (const char *name : {"Maria", "Carlo"}) {
            Database file = db();
            const Object added = AddContact(file, {.NickName = name,
                                                   .MailAddress = "rossi@example.org",
                                                   .LastName = "Rossi",
                                                   .Notes = QByteArray("[Road of ") + name + ']'});
            gui().tvKavetta->goTo(showNew(w(), added, {}));
            carlo = added.id;
        }
        {
            DialogAnswers answers({"Offer"});
            gui().actionWriteEmailTo->trigger();
        }
        gui().btnSaveEmail->click();
        const int mail = openObject(gui().stabEmailSend);
        w().RepositionSentEmail(mail);
        QCOMPARE(itemId(gui().tvKavetta->find(mail)->parent()), carlo);
        QCOMPARE(db().value("select moBelongsToID from MailObj").toInt(), carlo);

        gui().btnCreateNewInvoice->click();
        gui().txtCreateInvoiceFor->setText("Carlo, rossi@example.org");
        QTest::keyClick(gui().txtCreateInvoiceFor, Qt::Key_Return);
        const auto customer = [&] {
            return gui().cbxCreateInvoiceFor->currentText() + ", " + gui().txtCreateInvoiceContactData->toPlainText();
        };
        QCOMPARE(customer(), "Carlo, Road of Carlo");
        const int invoice = openObject(gui().stabInvoices);
        QVERIFY(savePage(w(), gui().stabInvoices));
        gui().btnCreateNewInvoice->click();
        QCOMPARE(customer(), "Carlo, Road of Carlo");
        QVERIFY(turnTo(w(), gui().stabInvoices, invoice));
        QCOMPARE(customer(), "Carlo, Road of Carlo");

        // He gets an address of his own. The old one is hers now.
        db().update("MailContacts", {"mcID", carlo}, {{"mcMailAddress", "carlo@example.org"}});
        gui().btnCreateNewInvoice->click();
        QCOMPARE(customer(), "Carlo, Road of Carlo");
        QVERIFY(turnTo(w(), gui().stabInvoices, invoice));
        QCOMPARE(customer(), "Carlo, Road of Carlo");
        QCOMPARE(w().ComboBox2List(gui().cbxCreateInvoiceFor), "Carlo,carlo@example.org");

        // Who has no address there gets one by name. The first name of a new contact is its mailbox.
        const QVector<std::pair<ContactRecord, QString>> customers = {
            {{.NickName = "Rosie",
              .MailAddress = "rosa@",
              .FirstName = "Rosa",
              .LastName = "Klein",
              .Organisation = "Bakery"},
             "Bakery\nRosa Klein"},
            {{.NickName = "Jo Weaver", .MailAddress = "j.weaver@", .FirstName = "j", .LastName = "weaver"},
             "Jo Weaver"},
            {{.NickName = "Kern Surgery", .MailAddress = "office@", .FirstName = "office", .LastName = "Kern"},
             "Kern Surgery"},
            {{.NickName = "Petra Huber", .MailAddress = "info@huber.", .FirstName = "p", .LastName = "huber"},
             "Petra Huber"},  // her address was another one
            {{.NickName = "Hanna Weiß", .MailAddress = "h.weiss@", .FirstName = "Hanna", .LastName = "weiss"},
             "Hanna Weiß"},
            {{.NickName = "Petra Lang",
              .MailAddress = "petra@",
              .FirstName = "petra",
              .LastName = "Lang",
              .Organisation = "Bakery"},
             "Bakery\nPetra Lang"},
            {{.NickName = "Tim", .MailAddress = "tim@", .FirstName = "tim", .LastName = "Moss"}, "tim Moss"},
            {{.NickName = "Dr. Tina Holm", .MailAddress = "tina@", .FirstName = "tina", .LastName = "Holm"},
             "Dr. Tina Holm"},
            {{.NickName = "Bell pays late", .MailAddress = "joe@", .FirstName = "joe", .LastName = "Bell"}, "joe Bell"},
            {{.NickName = "info",
              .MailAddress = "info@",
              .FirstName = "info",
              .LastName = "Mill",
              .Organisation = "The Mill"},
             "The Mill"}};
        Database file = db();
        for (auto [contact, onPaper] : customers) {
            contact.MailAddress += "example.com";
            AddContact(file, contact);
            gui().txtCreateInvoiceFor->setText(contact.MailAddress);
            QTest::keyClick(gui().txtCreateInvoiceFor, Qt::Key_Return);
            QCOMPARE(customer(), contact.NickName + ", " + onPaper);
        }
    }

    void theLastWordsOfTheTemplateCount() {
        start();
        Database file = db();
        const Object page = useTemplate("Our invoice");
        gui().btnCreateNewInvoice->click();
        gui().txtCreateInvoiceFor->setText("bob@example.org");
        QVERIFY(turnTo(w(), gui().stabDocEdit, page.id));
        gui().txtDocEditor->append("Our new bank");
        {
            DialogAnswers answers({"save"});
            QVERIFY(savePage(w(), gui().stabInvoices));
        }
        QVERIFY(file.value("select invHTMLBody from Invoices").toString().contains("Our new bank"));
        QVERIFY(gui().txtInvoiceViewer->toPlainText().contains("Our new bank"));

        // Whoever leaves answers once for each page.
        gui().txtDocEditor->append("A slip");
        gui().txtCreateInvoiceYourRef->setText("4711");
        DialogAnswers leaving({"discard", "save"});
        QVERIFY(saveFirst(w()));
        const QString issued = file.value("select invHTMLBody from Invoices").toString();
        QVERIFY(issued.contains("4711") && !issued.contains("A slip"));
        QVERIFY(!gui().txtDocEditor->toPlainText().contains("A slip"));
    }

    void oneWithoutTemplateTakesTheFirst() {
        start();
        gui().btnCreateNewInvoice->click();
        const int begun = openObject(gui().stabInvoices);
        gui().txtCreateInvoiceYourRef->setText("4711");
        QVERIFY(savePage(w(), gui().stabInvoices) && turnTo(w(), gui().stabInvoices, 0));
        useTemplate("Our invoice");
        QVERIFY(turnTo(w(), gui().stabInvoices, begun));
        QCOMPARE(gui().txtCreateInvoiceTemplate->text(), "Our invoice");
        QVERIFY(gui().txtInvoiceViewer->toPlainText().contains("4711"));
    }

    void newInvoicesKeepTheChosenTemplate() {
        start();
        Database file = db();
        useTemplate("Old bank");
        gui().btnShowTabInvoices->click();
        doubleClick(gui().btnCreateNewInvoice);
        QCOMPARE(file.value("select count(*) from Invoices").toInt(), 1);
        const int older = openObject(gui().stabInvoices);
        AddContact(file, {.NickName = "Bob", .MailAddress = "bob@example.org"});
        gui().txtCreateInvoiceFor->setText("bob@example.org");
        gui().btnSaveInvoice->click();
        QCOMPARE(gui().txtCreateInvoiceContactData->toPlainText(), gui().cbxCreateInvoiceFor->currentText());
        QVERIFY(!gui().txtCreateInvoiceContactData->toPlainText().isEmpty());
        file.run("update MailContacts set mcMailAddress='bob@example.com'");  // while the invoice is open
        gui().txtCreateInvoiceContactData->setPlainText("Bob, New Road");
        gui().btnSaveInvoice->click();
        useTemplate("New bank");
        restart();
        KVObject::GetDataForViewOrPlay(w(), 10, older);
        QCOMPARE(gui().txtCreateInvoiceTemplate->text(), "Old bank");
        gui().btnCreateNewInvoice->click();
        QCOMPARE(gui().txtCreateInvoiceTemplate->text(), "New bank");
        QCOMPARE(gui().txtCreateInvoiceContactData->toPlainText(), "Bob, New Road");
        QCOMPARE(w().ComboBox2List(gui().cbxCreateInvoiceFor).section(',', 1), "bob@example.com");
    }

    void anIssuedInvoiceStaysAsItWas() {
        start();
        Database file = db();
        const int bob =
            addObject(file, 1, 1, "Bob", {{"mcMailAddress", "bob@example.org"}, {"mcNotes", "[Old Road]"}}).id;
        const Object page = addObject(file, 3, 3, "Our invoice", {});
        QImage logo(8, 8, QImage::Format_RGB32);
        QBuffer png;
        logo.save(&png, "PNG");
        const Object picture = addObject(file, page.id, 505, "Logo.png",
                                         {{"binFormatType", "image/png,png,505,0"}, {"binData", png.data()}});
        file.run("update DocObj set docData=:html where docID=:id",
                 {{"html", QString("<img src=\"cid:%1\">").arg(picture.id) + templatePage()}, {"id", page.id}});
        gui().tvKavetta->setCurrentItem(showNew(w(), page, {}));
        showNew(w(), picture, {});
        gui().txtDefaultVATPerc->setText("19");
        gui().txtDefaultCurrency->setText("EUR");
        gui().btnSaveInvoiceDefaults->click();
        gui().actionUseAsInvoice->trigger();
        gui().btnCreateNewInvoice->click();
        QCOMPARE(itemId(gui().tvKavetta->currentItem()->parent()), 10);
        gui().txtCreateInvoiceFor->setText("Bob, bob@example.org");
        QTest::keyClick(gui().txtCreateInvoiceFor, Qt::Key_Return);
        gui().txtCreateInvoiceContactData->setPlainText("New Road");
        const QDate today = QDate::currentDate();
        const QString created = gui().txtCreateInvoiceCrDate->text();
        gui().txtCreateInvoiceCrDate->setText("31.4.2027");
        QTest::keyClick(gui().txtCreateInvoiceCrDate, Qt::Key_Return);
        QCOMPARE(gui().txtCreateInvoiceCrDate->text(), created);
        gui().txtCreateInvoiceCrDate->setText(QLocale::c().toString(today.addDays(3), "d/M/yyyy"));
        gui().btnSaveInvoice->click();
        QCOMPARE(gui().txtCreateInvoiceDueDate->text().left(11),
                 QLocale::c().toString(today.addDays(28 + 3), "yyyy_MMM_dd"));
        const QString issued = gui().txtInvoiceViewer->toPlainText(),
                      html = file.value("select invHTMLBody from Invoices").toString();
        QVERIFY2(issued.contains("New Road") && !issued.contains("19 %"), qPrintable(issued));

        gui().cbxSearchIn->setCurrentIndex(gui().cbxSearchIn->findData("invoices"));
        gui().txtSearchFor->setText("New Road");
        gui().btnSearchFor->click();
        QTRY_VERIFY(gui().lstSearchFor->count() > 1);
        QVERIFY2(gui().lstSearchFor->item(1)->text().contains("Bob, 0 EUR"),
                 qPrintable(gui().lstSearchFor->item(1)->text()));

        // The next month's
        gui().txtCreateInvoiceStatus->setText("paid");
        gui().btnSaveInvoice->click();
        gui().actionCopy->trigger();
        gui().actionPaste->trigger();
        const QTreeWidgetItem *next = gui().tvKavetta->currentItem();
        QVERIFY(next->text(0).endsWith(QString::number(itemId(next))));
        QCOMPARE(file.value("select count(*) from Invoices where invBelongsToID=:bob", {{"bob", bob}}).toInt(), 2);
        KVObject::GetDataForViewOrPlay(w(), 10, itemId(next));
        QCOMPARE(gui().txtCreateInvoiceID->text(), next->text(0));
        QCOMPARE(gui().txtCreateInvoiceStatus->text(), QString());
        QVERIFY(gui().txtInvoiceViewer->toPlainText().contains(next->text(0) + " of " +
                                                               QLocale::c().toString(today, "d MMM yyyy")));
        gui().btnSaveInvoice->click();
        const QString own =
            file.value("select invHTMLBody from Invoices where invID=:id", {{"id", itemId(next)}}).toString();
        QVERIFY2(own.contains(next->text(0)) && shownIn(own).value(0) > itemId(next), qPrintable(own));
        QCOMPARE(file.value("select count(*) from binObj where binBelongsToID=:id", {{"id", itemId(next)}}).toInt(), 1);
        gui().btnInvoiceDelete->click();  // of the page itself, which asks nothing

        restart();
        gui().btnCreateNewInvoice->click();
        QCOMPARE(gui().txtCreateInvoiceTemplate->text(), "Our invoice");
        gui().btnInvoiceDelete->click();

        // Nothing of that is left as it was
        file.run("update MailContacts set mcMailAddress='bob@example.com' where mcID=:bob", {{"bob", bob}});
        removeObjects(file, {page, picture});
        restart();
        const int invoice = file.value("select invID from Invoices").toInt();
        gui().tvKavetta->setCurrentItem(KVTree::TreeViewNodeSearchByID(w(), invoice));
        gui().actionView->trigger();
        gui().txtCreateInvoiceStatus->setText("paid");
        gui().btnSaveInvoice->click();
        QVERIFY(!isChanged(w(), gui().stabInvoices));
        QCOMPARE(gui().txtInvoiceViewer->toPlainText(), issued);
        QCOMPARE(writtenAnew(file.value("select invHTMLBody from Invoices").toString()).trimmed(), html.trimmed());
        const int shown = file.value("select binID from binObj where binBelongsToID=:id", {{"id", invoice}}).toInt();
        QVERIFY2(shown && html.contains(QString("cid:%1\"").arg(shown)), qPrintable(html));
        {
            DialogAnswers answers({"ok"});  // what it says can't be changed without a template
            gui().txtCreateInvoiceYourRef->setText("4711");
            gui().btnSaveInvoice->click();
            QVERIFY(answers.said.value(0).contains("template"));
            QCOMPARE(writtenAnew(file.value("select invHTMLBody from Invoices").toString()).trimmed(), html.trimmed());
        }
        gui().txtCreateInvoiceYourRef->clear();
        gui().btnInvoiceMailTo->click();
        QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Bob,bob@example.com");
        const QString mailed =
            textOf(file.value("select binData from binObj where binDisplayName like '%.pdf'").toByteArray());
        QVERIFY2(mailed.contains("New Road"), qPrintable(mailed));
    }

    void theMailedInvoiceSaysWhatWasCalculated() {
        start();
        Database file = db();
        const int contact =
            addObject(file, 1, 1, "Bob",
                      {{"mcMailAddress", "bob@example.org"}, {"mcNotes", "Since May [Main Street 1, Town]"}})
                .id;
        QTreeWidgetItem *page = showNew(w(), addObject(file, 3, 3, "Our invoice", {{"docData", templatePage()}}), {});
        gui().txtDefaultCurrency->setText("EUR");
        gui().btnSaveInvoiceDefaults->click();
        gui().btnCreateNewInvoice->click();
        const QString number = gui().txtCreateInvoiceID->text();
        gui().txtCreateInvoiceFor->setText("Bob, bob@example.org");
        QTest::keyClick(gui().txtCreateInvoiceFor, Qt::Key_Return);
        gui().txtCreateInvoiceDesc_1->setPlainText("Plan; build <test>");
        gui().stabInvoices->setCurrentWidget(gui().stabInvoiceLines);
        gui().txtCreateInvoiceVAT_1->setFocus();
        QTest::keyClick(gui().txtCreateInvoiceVAT_1, Qt::Key_Tab);
        QVERIFY(gui().txtCreateInvoiceDesc_2->hasFocus());
        QTest::keyClicks(gui().txtCreateInvoicePricePerUnit_1, "1,85");
        QTest::keyClicks(gui().txtCreateInvoiceUnits_1, "0.5");
        QTest::keyClicks(gui().txtCreateInvoiceVAT_1, "19");
        {
            DialogAnswers answers({"ok"});
            gui().btnSaveInvoice->click();
            QVERIFY(answers.said.value(0).contains("template"));
        }
        QVERIFY(isChanged(w(), gui().stabInvoices));
        {
            DialogAnswers answers({"save"});
            QVERIFY(saveFirst(w()));  // whoever quits now loses nothing
        }
        QVERIFY(!isChanged(w(), gui().stabInvoices));
        gui().tvKavetta->setCurrentItem(page);
        gui().actionUseAsInvoice->trigger();
        gui().btnInvoiceMailTo->click();  // nobody pressed Recalculate

        QCOMPARE(gui().cbxEmailSendTo->currentText(), "Bob");
        gui().btnInvoiceMailTo->click();  // twice, and only one goes out
        QCOMPARE(file.value("select count(*) from MailObj").toInt(), 1);
        const Row mailed = db().row("select binData, binDisplayName from binObj where binDisplayName like '%.pdf'");
        QCOMPARE(mailed.value(1).toString(), number + ".pdf");
        const QString text = textOf(mailed.value(0).toByteArray()).simplified();
        for (const QString &part :
             {number, QString("Main Street 1, Town"), QString("Plan; build <test>: 0.5 x 1.85 = 0.92, 19 %: 0.17"),
              QString("Net 0.92 VAT 0.17 total 1.09 EUR")})
            QVERIFY2(text.contains(part), qPrintable(text));
        QVERIFY2(!text.contains('_' + QString("Desc")) && text.count(" x ") == 1, qPrintable(text));

        // The customer leaves the address book. The invoice keeps everything.
        gui().btnShowTabInvoices->click();
        QTest::keyClicks(gui().txtCreateInvoiceUnits_2, "1");
        QTest::keyClicks(gui().txtCreateInvoicePricePerUnit_2, "3");
        QTest::keyClicks(gui().txtCreateInvoiceVAT_2, "0");
        gui().btnSaveInvoice->click();  // nor here
        QCOMPARE(file.value("select invTotal from Invoices").toString(), "4.09");
        file.run("delete from MailContacts where mcID=:id", {{"id", contact}});
        restart();
        const int invoice = db().value("select invID from Invoices").toInt();
        for (int time = 1; time <= 2; ++time) {
            QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w(), invoice);
            gui().tvKavetta->setCurrentItem(item);
            gui().actionView->trigger();
            QCOMPARE(gui().txtCreateInvoiceID->text(), number);
            QCOMPARE(gui().txtCreateInvoiceContactData->toPlainText(), "Main Street 1, Town");
            QCOMPARE(gui().txtCreateInvoiceTotal->text(), "4.09");
            QCOMPARE(gui().txtCreateInvoiceDesc_1->toPlainText(), "Plan; build <test>");
            gui().btnSaveInvoice->click();
            gui().btnInvoiceMailTo->click();
            QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "bob@example.org,bob@example.org");
            restart();
        }
    }
};

int main(int argc, char **argv) { return runJourney<Invoices>(argc, argv, "--UseInvoicer"); }
#include "invoices.moc"
