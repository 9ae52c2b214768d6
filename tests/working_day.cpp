#include <QClipboard>

#include "core/kinds.h"
#include "encryption/encryption.h"
#include "mail/account_page.h"
#include "mail/accounts.h"
#include "mail/contacts.h"
#include "mail/mails.h"
#include "mail/message.h"
#include "mail/mime.h"
#include "tests/mail_provider.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/tree.h"

// A day at the desk: letters with files go out and come in through a real mail server, with a note after each.
class WorkingDay : public QObject, protected Program {
    Q_OBJECT

private slots:
    void everythingGoesWhereItBelongs();
    void everythingIsWhereOneLooksForIt();
    void everythingStaysAsItWasLeft();

private:
    void openAccount() {
        Database file = db();
        Account anna = *readAccount(file, addAccount(file, "anna@example.org"));
        anna.smtp = {"localhost", provider.port["smtps"], "anna", "secret"};
        anna.smtpSSL = true;
        anna.smtpTLS = false;
        anna.imap = {"localhost", provider.port["imaps"], "anna", "secret"};
        QVERIFY(saveAccount(file, anna));
        DB::ReadInMailAccounts(w());
    }
    void attach(const QString &name, const QByteArray &words) {
        QFile file(folder.filePath(name));
        QVERIFY(file.open(QFile::WriteOnly) && file.write(words) > 0);
        file.close();
        DialogAnswers answers({file.fileName()});
        gui().btnEmailAttach->click();
    }
    void writeTo(const QString &person, const QString &subject) {
        DialogAnswers answers({subject});
        gui().actionNewEmail->trigger();
        gui().txtEmailSendTo->setText(person);
        gui().txtEmailEditor->insertPlainText("Dear Ben, " + subject);
    }
    void send() {
        for (int i = 0; i < 2; ++i) gui().btnSendEmail->click();  // as many people do
        QTRY_VERIFY_WITH_TIMEOUT(!w().SendMailStatTimer.isActive(), 60000);
        QCOMPARE(db().value("select SendMail from msgStatus").toString(), "OK!!: message has been sent");
    }
    void note(const QString &title) {
        DialogAnswers answers({title});
        gui().actionNewNote->trigger();
        gui().txtDocEditor->insertPlainText("What came of it");
        gui().btnSaveDoc->click();
    }
    void sendAndNote(const QString &title) {
        send();
        note(title);
    }
    void receive() {
        gui().btnReceiveMail->click();
        QTRY_VERIFY_WITH_TIMEOUT(!w().RecvMailStatTimer.isActive(), 60000);
    }
    void open(const QString &subject) {
        KVObject::GetDataForViewOrPlay(
            w(), Entry::Email,
            db().value("select moID from MailObj where moSubject = :subject and moMStatus = 'R'",
                       {{"subject", subject}})
                .toInt());
    }
    QStringList below(const QString &name) {
        const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByText(w(), name);
        QStringList names;
        for (int i = 0; item && i < item->childCount(); ++i) names << item->child(i)->text(0);
        return names;
    }

    MailProvider provider;
    QTemporaryDir folder;
};

void WorkingDay::everythingGoesWhereItBelongs() {
    start();
    openAccount();
    writeTo("ben@example.org", "Report");
    attach("report.txt", "FigureOfMay");
    attach("old.txt", "FigureOfApril");
    {
        // Both go into the trash, and one comes out again.
        QTreeWidgetItem *letter = gui().tvKavetta->find(openObject(gui().stabEmailSend)),
                        *trash = gui().tvKavetta->find(Root::Trash);
        trash->addChildren(letter->takeChildren());
        gui().btnSaveEmail->click();
        gui().tvKavetta->setCurrentItem(trash->child(0));
        gui().actionCut->trigger();
        gui().tvKavetta->setCurrentItem(letter);
        gui().actionPaste->trigger();
    }
    sendAndNote("After the report");
    writeTo("ben@example.org", "Plan");
    attach("plan.txt", "StepsForJune");
    attach("trip._kvpackage", Encrypt::EncryptData("ByTrain", "soup"));  // Ben was told this password
    {
        Database file = db();
        const int plan = openObject(gui().stabEmailSend);
        setMayHaveArrived(file, plan, true);
        DialogAnswers answers({"no"});
        gui().btnSendEmail->click();
        QVERIFY(answers.said.value(0).contains("may have arrived") && !w().SendMailStatTimer.isActive());
        setMayHaveArrived(file, plan, false);
    }
    sendAndNote("After the plan");

    MimePart voice = multipart("mixed");
    voice.add("From", "Ben's phone <phone@example.org>").add("Reply-To", "Ben <ben@example.org>");
    voice.add("To", "anna@example.org").add("Subject", "Call me");
    voice.parts << textPart("plain", "Listen") << filePart("audio/mpeg", "VoiceOfBen", "voice.mp3");
    provider.deliver("anna", voice.toBytes());
    receive();
    open("Call me");
    gui().btnEmailViewReply->click();
    attach("answer.txt", "NumberOfAnna");
    sendAndNote("After the answer");
    open("Call me");
    gui().txtEmailViewForward->setText("ben@example.org");
    gui().btnEmailViewForward->click();
    sendAndNote("After the call");

    // Each file went with its own letter, and with no other. The answer brings back what it answers.
    const QList<QByteArray> arrived = provider.mails("ben");
    QCOMPARE(arrived.size(), 4);
    const auto with = [&](const QByteArray &words) {
        return std::count_if(arrived.begin(), arrived.end(), [&](const QByteArray &mail) {
            return mail.contains(words) || mail.contains(words.toBase64().chopped(4));
        });
    };
    for (const char *words : {"FigureOfMay", "StepsForJune", "NumberOfAnna"}) QCOMPARE(with(words), 1);
    QCOMPARE(with("VoiceOfBen"), 2);
    QCOMPARE(with("FigureOfApril"), 0);

    // The sent letters go without a question and without the notes.
    for (const QVariantList &sent : db().rows("select moID from MailObj where moMStatus = 'S'")) {
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(sent[0].toInt()));
        gui().actionRemove->trigger();
    }
    QCOMPARE(db().value("select count(*) from MailObj").toInt(), 1);
    restart();
    for (const char *title : {"After the report", "After the plan", "After the answer", "After the call"}) {
        QCOMPARE(gui().tvKavetta->findItems(title, Qt::MatchRecursive).size(), 1);
        QCOMPARE(db().value("select count(*) from DocObj where docDisplayName = :title", {{"title", title}}), 1);
    }
}

void WorkingDay::everythingIsWhereOneLooksForIt() {
    start();
    openAccount();
    provider.empty("ben");
    {
        Database file = db();
        addAccount(file, "ben@example.org");  // Anna's other address
    }
    DB::ReadInMailAccounts(w());
    provider.deliver("anna", "From: Ben <ben@example.org>\nTo: anna@example.org\nSubject: Figures\n\nHow was May?");
    receive();
    open("Figures");
    gui().btnEmailViewReply->click();
    gui().txtEmailEditor->insertPlainText("Better than April");
    send();
    QCOMPARE(provider.mails("ben").size(), 1);
    QVERIFY(readMessage(provider.mails("ben")[0]).html.contains("Better than April"));

    // What is made beside an open mail is no part of it.
    QImage portrait(1500, 3000, QImage::Format_RGB32);
    portrait.fill(Qt::darkCyan);
    QVERIFY(portrait.save(folder.filePath("Whiteboard.jpg")));
    open("Figures");
    note("Ideas");
    open("Figures");
    {
        DialogAnswers answers({folder.filePath("Whiteboard.jpg")});
        gui().actionImportFiles->trigger();
    }
    QVERIFY(below("Documents").contains("Ideas"));
    QVERIFY(below("Images").contains("Whiteboard.jpg"));

    {
        DialogAnswers answers({"Review"});
        gui().actionNewTIM->trigger();
        gui().dteTIMStarts->setDateTime(QDateTime(QDate(2027, 3, 1), QTime(10, 0)));
        gui().btnSaveTIM->click();
    }
    const QByteArray UID = db().value("select timUID from TIMObj").toByteArray();
    const auto answer = [&](const QByteArray &guest, const QByteArray &method, const QByteArray &status) {
        provider.deliver("anna", "From: " + guest + "\nContent-Type: text/calendar\n\nBEGIN:VCALENDAR\nMETHOD:" +
                                     method + "\nBEGIN:VEVENT\nUID:" + UID + "\nATTENDEE;PARTSTAT=" + status +
                                     "\nEND:VEVENT\nEND:VCALENDAR\n");
    };
    answer("Joe <joe@example.com>", "REPLY", "ACCEPTED:mailto:joe@example.com");
    answer("Kim <kim@example.com>", "REPLY", "TENTATIVE:mailto:kim@example.com");
    answer("Lea <lea@example.com>", "COUNTER", "TENTATIVE:mailto:lea@example.com\nDTSTART:20270301T120000");
    receive();
    QCOMPARE(below("2027 Mar 01, Review"),
             QStringList({"Accepted by Joe <joe@example.com>", "Tentatively accepted by Kim <kim@example.com>",
                          "New time proposed by Lea <lea@example.com>: 2027 Mar 01, 12:00"}));

    DialogAnswers answers({"Report", "Joe", "Kim"});
    gui().actionNewDocument->trigger();
    for (int people = 0; people < 2; ++people) {
        QGuiApplication::clipboard()->setImage(portrait);
        gui().actionEditPasteImage->trigger();
    }
    gui().btnSaveDoc->click();
    gui().btnPDFGenerate->click();
    QVERIFY(below("Report").contains("Report.pdf"));
    QFile pdf(folder.filePath("Report.pdf"));
    QVERIFY(pdf.open(QFile::WriteOnly));
    pdf.write(db().value("select binData from binObj where binDisplayName = 'Report.pdf'").toByteArray());
    pdf.close();
    QProcess list;
    list.start("pdfimages", {"-list", pdf.fileName()});
    QVERIFY(list.waitForFinished());
    QCOMPARE(list.readAllStandardOutput().count("image"), 2);  // one that is cut would be on two pages
}

void WorkingDay::everythingStaysAsItWasLeft() {
    start();
    openAccount();
    provider.empty("ben");
    {
        Database file = db();
        AddContact(file,
                   {.NickName = "Ben", .MailAddress = "ben@example.org", .FirstName = "Ben", .LastName = "Rossi"});
    }
    restart();

    // A fair of five days, with a dinner on the fourth evening, comes a day later and ends two days earlier.
    const auto date = [](int day, int hour) { return QDateTime(QDate(2027, 3, day), QTime(hour, 0)); };
    const auto plan = [&](const QDateTime &starts, const QDateTime &ends) {
        gui().txtTIMEditor->setFocus();  // nobody is typing a date, which would take the end along later
        gui().dteTIMStarts->setDateTime(starts);
        gui().dteTIMEnds->setDateTime(ends);
        gui().btnSaveTIM->click();
    };
    const auto openItem = [&](const QString &name) {
        const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByText(w(), name);
        QVERIFY2(item, qPrintable(name));
        KVObject::GetDataForViewOrPlay(w(), itemType(item), itemId(item));
    };
    {
        DialogAnswers answers({"Fair"});
        gui().actionNewTIM->trigger();
    }
    plan(date(1, 9), date(5, 18));
    openItem("2027 Mar 04, Fair");
    gui().txtTIMSubject->setText("2027 Mar 04, Dinner");
    plan(date(4, 19), date(4, 22));
    openItem("2027 Mar 01, Fair");
    plan(date(2, 9), date(4, 18));

    // A page is cut, and the one where it belongs is opened before it is pasted there.
    for (const char *title : {"Trips", "Fair plan"}) note(title);
    gui().tvKavetta->setCurrentItem(KVTree::TreeViewNodeSearchByText(w(), "Fair plan"));
    gui().actionCut->trigger();
    openItem("Trips");
    gui().actionPaste->trigger();

    // The customer is known by his surname, the tax has three decimals.
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(Root::Invoices));
    gui().btnCreateNewInvoice->click();
    QTest::keyClicks(gui().txtCreateInvoiceFor, "rossi");
    QTest::keyClick(gui().txtCreateInvoiceFor, Qt::Key_Return);
    QCOMPARE(gui().cbxCreateInvoiceFor->currentText(), "Ben");
    for (const auto &[field, typed] : {std::pair(gui().txtCreateInvoicePricePerUnit_1, "1250"),
                                       {gui().txtCreateInvoiceUnits_1, "2"},
                                       {gui().txtCreateInvoiceVAT_1, "8.875"}}) {
        field->clear();
        QTest::keyClicks(field, typed);
    }
    QVERIFY(savePage(w(), gui().stabInvoices));

    MimePart plans = multipart("mixed");
    plans.add("From", "Lea <lea@example.com>").add("To", "anna@example.org").add("Subject", "Stand");
    plans.parts << textPart("plain", "Both halls") << filePart("application/pdf", "HallFour", "four.pdf")
                << filePart("application/pdf", "HallFive", "five.pdf");
    provider.deliver("anna", plans.toBytes());
    receive();
    gui().tvKavetta->setCurrentItem(KVTree::TreeViewNodeSearchByText(w(), "Stand"));
    {
        DialogAnswers answers({"Ben Rossi", "ok"});
        gui().actionEmailForward->trigger();
    }
    send();
    QCOMPARE(provider.mails("ben").size(), 1);
    const Message forwarded = readMessage(provider.mails("ben")[0]);
    QCOMPARE(forwarded.attachments.size(), 2);
    QVERIFY(forwarded.html.contains("Both halls"));

    restart();
    QCOMPARE(below("2027 Mar 02, Fair"), QStringList({"2027 Mar 03, Fair", "2027 Mar 04, Dinner"}));
    openItem("2027 Mar 04, Dinner");
    QCOMPARE(gui().dteTIMStarts->text() + gui().dteTIMEnds->text(), "2027_Mar_04_19:002027_Mar_04_22:00");
    QCOMPARE(below("Trips"), QStringList("Fair plan"));
    QCOMPARE(below("Stand"), QStringList({"four.pdf", "five.pdf"}));
    openItem(db().value("select invInvoiceID from Invoices").toString());
    QCOMPARE(gui().cbxCreateInvoiceFor->currentText(), "Ben");
    QCOMPARE(gui().txtCreateInvoiceVAT_1->text(), "8.875");
    QCOMPARE(gui().txtCreateInvoiceTotal->text(), "2721.88");
}

int main(int argc, char **argv) { return runJourney<WorkingDay>(argc, argv, "--UseInvoicer"); }
#include "working_day.moc"
