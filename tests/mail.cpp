#include <QAbstractItemView>
#include <QClipboard>
#include <QHelpEvent>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTextBlock>
#include <QToolTip>

#include "core/kinds.h"
#include "core/paths.h"
#include "core/richtext.h"
#include "editor/images.h"
#include "encryption/gnupg.h"
#include "mail/account_page.h"
#include "mail/accounts.h"
#include "mail/body.h"
#include "mail/contact_page.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mainwindow/completion.h"
#include "mainwindow/pages.h"
#include "tests/endless_server.h"
#include "tests/own_time.h"
#include "tests/window.h"
#include "tree/copy.h"
#include "tree/objects.h"
#include "tree/place.h"
#include "tree/removal.h"
#include "tree/stored_tree.h"
#include "tree/tree.h"

// Mails as a person writes, reads, answers and finds them
class Mails : public QObject, protected Program {
    Q_OBJECT

private slots:
    void whatIsWrittenIsThereAgain();
    void noLetterTakesThePlaceOfAnother();
    void aReceivedMailStaysAsItCame();
    void aLetterKeepsItsAccount();
    void aSecretIsNeverStoredInTheClear();
    void readsWhatASenderHasLocked();
    void aShortMailUnfoldsToNoFlood();
    void aStrangerSeesNoPictureOfTheUsers();
    void aMailIsAddedWithAllThatIsInIt();
    void forwardsOnceToWhoIsPicked();
    void knowsPeopleByName();
    void sendsWhatABookmarkLeadsTo();
    void takesNobodyForSomebodyElse();
    void offersNamesOnlyWhereOneIs();
    void anAnswerReachesWhoWrote();
    void whoAnswersADarkMailSeesHisWords();
    void linksBeginLetters();
    void whatIsDroppedOnALetterIsAttached();
    void linksTellWhereTheyLead();
    void theUnreadableLeavesThePageAsItWas();
    void listsByDayAndPerson();
    void aProgramThatDiesLeavesTheWindowUsable();
    void picturesOfTheWebComeWhenAskedFor();
    void readsPagesOfNewsletters();
    void hugeMailsDontKeepTheUserWaiting();
    void neitherDoThousandsOfRecipients();

private:
    static QByteArray picture(QColor color) {
        QImage image(8, 8, QImage::Format_RGB32);
        image.fill(color);
        QBuffer png;
        image.save(&png, "PNG");
        return png.data();
    }
    int addFile(int parent, const QString &name, const QByteArray &data, int type = 503) {
        Database database = db();
        const Object file = addObject(
            database, parent, type, name,
            {{"binFormatType", type == 503 ? "image/png,png,503,1" : "text/plain,txt,600,0"}, {"binData", data}});
        showNew(w(), file, {});
        return file.id;
    }
    int receive(const QString &from, const QString &subject, const QString &html, const QString &date) {
        Database database = db();
        const Object mail = addObject(database, Root::Contacts, Entry::Email, subject,
                                      {{"moMStatus", "R"},
                                       {"moRStatus", "U"},
                                       {"moSendByID", from},
                                       {"moReceivedByID", "me@example.org"},
                                       {"moToList", "Me,me@example.org"},
                                       {"moDateReceived", date},
                                       {"moHTMLBody", html}});
        showNew(w(), mail, {});
        return mail.id;
    }
    void view(int DBID) { KVObject::GetDataForViewOrPlay(w(), Entry::Email, DBID); }
    void select(int DBID) { gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(DBID)); }
    QVariant stored(const char *column, int DBID) {
        return db().value(QString("select %1 from MailObj where moID=:id").arg(column), {{"id", DBID}});
    }
    // The colour of the first picture in a text; invalid when it is not shown
    static QColor firstPicture(const QTextEdit *text) {
        static_cast<RichText *>(text->document())->waitForPictures();
        for (QTextBlock block = text->document()->begin(); block.isValid(); block = block.next())
            for (auto it = block.begin(); !it.atEnd(); ++it)
                if (const QTextCharFormat format = it.fragment().charFormat(); format.isImageFormat()) {
                    const QVariant image =
                        text->document()->resource(QTextDocument::ImageResource, QUrl(format.toImageFormat().name()));
                    return qvariant_cast<QImage>(image).scaled(1, 1).pixelColor(0, 0);
                }
        return {};
    }
};

void Mails::whatIsWrittenIsThereAgain() {
    start();
    {
        Database database = db();
        addAccount(database, "me@example.org");
    }
    DB::ReadInMailAccounts(w());
    const int report = addFile(Root::Binaries, "Report.txt", "Numbers", 600);
    const int photo = addFile(Root::Images, "Sea.png", picture(Qt::blue));
    {
        DialogAnswers answers({"Plans", "Don't wait"});
        select(Root::Documents);
        gui().actionNewDocument->trigger();
        gui().txtDocEditor->insertPlainText("by train");
        gui().btnSaveDoc->click();
        gui().actionNewEmail->trigger();
    }
    const int plans = db().value("select docID from DocObj where docDisplayName='Plans'").toInt();
    const int map = addFile(plans, "Map.png", picture(Qt::green));
    db().run("update DocObj set docData=docData || '<img src=\"cid:" + QString::number(map) + "\">' where docID=:id",
             {{"id", plans}});
    const int mail = openObject(gui().stabEmailSend);
    QCOMPARE(w().focusWidget(), gui().txtEmailEditor);
    QTest::keyClicks(gui().txtEmailEditor, "Dear Bob");
    gui().txtEmailSendTo->setText("Bob, bob@example.org");  // without the Return key
    for (int attached : {report, photo, plans}) {
        select(attached);
        gui().actionAddAsEmailAttachment->trigger();
    }
    {
        QTemporaryDir folder;
        QFile film(folder.filePath("Clip.mp4"));
        QVERIFY(film.open(QFile::WriteOnly) && film.write("A film") > 0);
        film.close();
        select(Root::Documents);  // only the page counts
        DialogAnswers answers({film.fileName()});
        gui().btnEmailAttach->click();
        QCOMPARE(placeForNew(w(), Root::Contacts), int(Root::Contacts));  // beside the mail, not below it
    }
    gui().btnSaveEmail->click();
    w().mcCompleter->setCompletionPrefix("Bob");
    QCOMPARE(w().mcCompleter->completionCount(), 1);
    {
        DialogAnswers answers({"yes"});
        select(map);
        gui().actionRemove->trigger();  // the mail has its own copies
        QVERIFY(answers.said[0].contains("Plans"));
    }
    restart();

    view(mail);  // a draft opens where it can be written on
    const QString text = gui().txtEmailEditor->toPlainText();
    QVERIFY2(text.startsWith("Dear Bob"), qPrintable(text));
    QCOMPARE(text.count("by train"), 1);
    QCOMPARE(firstPicture(gui().txtEmailEditor), QColor(Qt::blue));
    QCOMPARE(gui().txtEmailSendSubject->text(), "Don't wait");
    QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Bob,bob@example.org");
    const auto files =
        db().rows("select binDisplayName from binObj where binBelongsToID=:id order by binID", {{"id", mail}});
    QCOMPARE(files, QVector<Row>({{"Report.txt"}, {"Sea.png"}, {"Map.png"}, {"Clip.mp4"}}));
    QCOMPARE(gui().tvKavetta->find(mail)->childCount(), 4);
    QCOMPARE(db().rows("select mcNickName from MailContacts where mcMailAddress='bob@example.org'").size(), 1);
    QVERIFY(!isChanged(w(), gui().stabEmailSend));
    QCOMPARE(stored("moSendByID", mail).toString(), "me@example.org");

    DialogAnswers answers({"eve@example.org", "ok"});  // who is no contact yet
    click(gui().tvKavetta->find(report));
    gui().actionEmailThis->trigger();
    QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "eve,eve@example.org");
    const int sent = openObject(gui().stabEmailSend);
    QCOMPARE(stored("moToList", sent).toString(), "eve,eve@example.org");
    QVERIFY(gui().tvKavetta->find(sent)->parent() != gui().tvKavetta->find(report));  // and would go with it
}

void Mails::noLetterTakesThePlaceOfAnother() {
    start();
    {
        Database database = db();
        addAccount(database, "me@example.org");
    }
    DB::ReadInMailAccounts(w());
    const auto letters = [&] {  // what each says, and whether it was sent
        QStringList all;
        for (const Row &mail : db().rows("select moMStatus, moSubject, moHTMLBody from MailObj order by moID"))
            all << mail[0].toString() + ' ' + mail[1].toString() + ": " + wordsOf(mail[2].toString()).simplified();
        return all;
    };
    const auto write = [&](const QString &subject, const QString &words) {
        DialogAnswers answers({subject});
        gui().btnCreateNewEmail->click();
        gui().txtEmailEditor->insertPlainText(words);
    };
    write("First", "One");
    gui().btnSaveEmail->click();
    const int first = w().RepositionID = openObject(gui().stabEmailSend);
    db().run("update MailObj set moMStatus='S'");  // as the mail program does
    db().run("update msgStatus set SendMail='OK!!: sent'");
    w().SendMailStatTimer.start();
    w().SendMailStatus();
    QCOMPARE(gui().btnSendEmail->text(), "Resend");
    QVERIFY(gui().pbarEmailSendStatus->isVisible());

    // On the page of the sent one
    gui().txtEmailSendSubject->setText("Second");
    gui().txtEmailEditor->moveCursor(QTextCursor::End);
    gui().txtEmailEditor->insertPlainText(" Two");
    gui().txtEmailSendTo->setText("Nobody");
    gui().btnSaveEmail->click();
    QCOMPARE(letters(), QStringList({"S First: One", "N Second: One Two"}));
    QVERIFY(openObject(gui().stabEmailSend) != first);
    QCOMPARE(gui().txtEmailSendTo->text(), "Nobody");  // who can be corrected
    gui().btnSaveEmail->click();
    QVERIFY(isChanged(w(), gui().stabEmailSend));
    gui().txtEmailSendTo->clear();
    QVERIFY(gui().txtEmailEditor->textCursor().atEnd() && !gui().pbarEmailSendStatus->isVisible());
    QCOMPARE(gui().btnSendEmail->text(), "Send");

    // An invitation beside a begun letter
    write("Begun", "Dear Ann");
    const QString begun = gui().txtEmailEditor->toHtml();
    gui().txtEmailEditor->insertHtml("<p>Yours</p>");
    gui().btnEmailSendRemoveEmptyLines->click();
    QVERIFY(!gui().txtEmailEditor->toHtml().contains("margin-bottom:12px"));
    for (int i = 0; i < 2; ++i) gui().txtEmailEditor->undo();
    QCOMPARE(gui().txtEmailEditor->toHtml(), begun);
    {
        DialogAnswers answers({"Lunch", "save"});
        gui().btnCreateNewTIM->click();
        gui().txtTIMInvite->setText("bob@example.org");
        gui().btnSendAndSaveTIM->click();
    }
    QCOMPARE(letters().size(), 4);
    QCOMPARE(letters()[2], "N Begun: Dear Ann");
    QVERIFY(letters()[3].contains("Lunch: When:"));

    // "Edit" and "Delete" on a received one
    const int mail = receive("ann@example.org", "Holiday", "<p>We are going to the sea.</p>", "2024_Mar_07_09:05");
    select(mail);
    gui().actionEdit->trigger();
    QCOMPARE(letters().size(), 6);
    QCOMPARE(gui().txtEmailSendTo->text(), "");  // its sender may not be meant
    gui().btnEmailSendDelete->click();
    QCOMPARE(letters().size(), 5);
    QCOMPARE(letters()[4], "R Holiday: We are going to the sea.");
}

void Mails::aReceivedMailStaysAsItCame() {
    start();
    const int mail = receive("ann@example.org", "Holiday", "<p>We are going to the sea.</p>", "2024_Mar_07_09:05");
    const int photo = addFile(mail, "Sea.png", picture(Qt::blue));
    db().run("update MailObj set moHTMLBody = moHTMLBody || '<img src=\"cid:" + QString::number(photo) + "\">'");
    const Row before = db().row("select * from MailObj");
    select(mail);
    gui().actionEdit->trigger();
    QCOMPARE(w().focusWidget(), gui().txtEmailEditor);
    gui().txtEmailEditor->insertPlainText("Soon! ");
    const int plan = addFile(Root::Binaries, "Plan.txt", "By train", 600);
    select(plan);
    gui().actionAddAsEmailAttachment->trigger();
    gui().btnSaveEmail->click();
    const int draft = openObject(gui().stabEmailSend);
    QVERIFY(draft != mail);
    gui().btnSaveEmail->click();  // it is the same draft now
    QCOMPARE(db().rows("select moID from MailObj"), QVector<Row>({{mail}, {draft}}));
    Row after = db().row("select * from MailObj where moID=:id", {{"id", mail}});
    QCOMPARE(after["moHTMLBody"], before["moHTMLBody"]);
    QCOMPARE(after["moSendByID"], "ann@example.org");
    QCOMPARE(after["moDateReceived"], "2024_Mar_07_09:05");
    QCOMPARE(gui().tvKavetta->find(draft)->parent(), gui().tvKavetta->find(mail)->parent());
    QCOMPARE(gui().tvKavetta->find(mail)->childCount(), 1);
    QCOMPARE(gui().tvKavetta->find(draft)->childCount(), 2);

    select(mail);
    gui().xbtnDeleteTreeItem->click();  // with its photo
    restart();
    view(draft);
    QVERIFY(gui().txtEmailEditor->toPlainText().startsWith("Soon! We are going"));
    QCOMPARE(firstPicture(gui().txtEmailEditor), QColor(Qt::blue));
}

void Mails::aLetterKeepsItsAccount() {
    start();
    int home;
    {
        Database database = db();
        home = addAccount(database, "home@example.org");
        addAccount(database, "work@example.org");
    }
    DB::ReadInMailAccounts(w());
    const auto sender = [&] { return gui().cbxEmailSender->currentData(TypeRole).toString(); };
    const auto write = [&](const QString &subject) {
        DialogAnswers answers({subject});
        gui().actionNewEmail->trigger();
        return openObject(gui().stabEmailSend);
    };
    const int letter = write("From work");
    QCOMPARE(sender(), "home@example.org");
    gui().cbxEmailSender->setCurrentText("work");
    QVERIFY(isChanged(w(), gui().stabEmailSend));
    gui().txtEmailEditor->setHtml("<h1>One <img src='data:,'>two</h1>" +
                                  QString("<table><tr><td>x</td></tr></table>").repeated(150));
    gui().btnSaveEmail->click();  // to nobody yet
    QVERIFY(!isChanged(w(), gui().stabEmailSend));
    QVERIFY(stored("moTextBody", letter).toString().startsWith("One two\n"));

    write("Next");
    QCOMPARE(sender(), "work@example.org");                                            // as it stood
    QVERIFY(gui().txtEmailEditor->currentCharFormat().fontWeight() <= QFont::Normal);  // no heading any more
    view(letter);
    QVERIFY(gui().txtEmailEditor->toHtml().contains("<table"));
    QCOMPARE(sender(), "work@example.org");
    {
        Database database = db();
        removeAccount(database, home);
    }
    DB::ReadInMailAccounts(w());
    QCOMPARE(sender(), "work@example.org");
    view(write("Another"));
    db().run("update MailObj set moSendByID='Home@example.org' where moID=:id", {{"id", letter}});
    view(letter);
    DB::ReadInMailAccounts(w());
    gui().txtEmailSendTo->setText("bob@example.org");
    DialogAnswers answers({"ok"});
    gui().btnSendEmail->click();
    QVERIFY2(answers.said.value(0).startsWith("The account that this email"), qPrintable(answers.said.join("")));
    gui().btnSaveEmail->click();
    QCOMPARE(stored("moSendByID", letter).toString(), "Home@example.org");
}

void Mails::aSecretIsNeverStoredInTheClear() {
    start();
    const auto owner = [&] { return openObject(gui().stabEmailSend); };
    {
        DialogAnswers answers({"Secret", "ok"});
        gui().actionNewEmail->trigger();
        gui().txtEmailEditor->setPlainText("the treasure");
        gui().chkEmailSendEncrypt->setChecked(true);
        w().ComboBoxFill(gui().cbxEmailSendTo, "Bob,bob@example.org");
        gui().btnSaveEmail->click();  // there is no password
    }
    QVERIFY(!db().row("select * from MailObj where moID=:id", {{"id", owner()}}).contains("the treasure"));
    QVERIFY(isChanged(w(), gui().stabEmailSend));
    QCOMPARE(db().rows("select * from MailContacts").size(), 0);

    w().PasswdPublic = "it's secret";
    const int file = addFile(owner(), "Map.txt", "under the tree", 600);
    gui().btnSaveEmail->click();
    for (const char *column : {"moTextBody", "moHTMLBody"})
        QVERIFY(stored(column, owner()).toString().startsWith("<encrypted>-----BEGIN PGP MESSAGE"));
    QVERIFY(!stored("moData", owner()).toByteArray().contains("treasure"));
    QVERIFY(db().value("select binData from binObj where binID=:id", {{"id", file}}).toByteArray().startsWith("<encr"));
    const int mail = owner();
    Mail::GetMailDataForView(w(), mail);
    QCOMPARE(gui().txtEmailViewer->toPlainText(), "the treasure");
}

void Mails::readsWhatASenderHasLocked() {
    start();
    const QString page = "<p>The treasure lies here:</p><img src=\"cid:77\">";
    QTextDocument message;  // as the mail program stores it: without the lines
    message.setHtml(QString::fromUtf8(GnuPG::encrypt(page.toUtf8(), "open sesame")));
    const int mail = receive("ann@example.org", "Map", message.toHtml(), "2024_Mar_07_09:05");
    addFile(mail, "Map.png", picture(Qt::yellow));
    DialogAnswers answers({"cancel", "wrong", "open sesame"});
    view(mail);
    QVERIFY(gui().txtEmailViewer->toPlainText().contains("BEGIN PGP MESSAGE"));
    view(mail);
    QVERIFY(gui().txtEmailViewer->toPlainText().startsWith("The treasure lies here:"));
    QCOMPARE(firstPicture(gui().txtEmailViewer), QColor(Qt::yellow));
    w().PasswdPublic = "shared";  // with which the copy is encrypted
    select(mail);
    gui().actionEdit->trigger();
    QVERIFY(gui().txtEmailEditor->toPlainText().startsWith("The treasure lies here:"));
    QVERIFY(gui().chkEmailSendEncrypt->isChecked());

    const int plain = receive("bob@example.org", "Plan", "", "2024_Mar_07_09:06");
    const QString words = "At the old oak\nby midnight <alone>";
    db().run("update MailObj set moTextBody=:text where moID=:id",
             {{"text", QString::fromUtf8(GnuPG::encrypt(words.toUtf8(), "open sesame"))}, {"id", plain}});
    view(plain);
    QCOMPARE(gui().txtEmailViewer->toPlainText(), words);
    select(plain);
    gui().actionEditAppend->trigger();
    QVERIFY(gui().txtEmailEditor->toPlainText().endsWith('\n' + words));
}

void Mails::aShortMailUnfoldsToNoFlood() {
    start();
    w().PasswdsOfOthers << "1234";
    const QByteArray flood = QByteArray("<p>Words</p>").repeated(300'000), photo(3'000'000, 'A');
    const auto send = [&](const QByteArray &page) {
        const QString message = GnuPG::encrypt(page, "1234").replace('\n', "<br>");
        view(receive("ann@example.org", "Map", message, "2024_Mar_07_09:05"));
        return gui().txtEmailViewer->toPlainText();
    };
    const QString shown = send(flood);
    QVERIFY(shown.startsWith("Words") && shown.size() < 200'000);
    QVERIFY(send("Words" + QByteArray(1'000'000, '\n') + "end").size() < 200'000);
    QVERIFY(send("<img src=\"data:image/png;base64," + photo + "\"><p>The end</p>").endsWith("The end"));
}

void Mails::aStrangerSeesNoPictureOfTheUsers() {
    start();
    const int secret = addFile(Root::Images, "Passport.png", picture(Qt::red));
    const QString id = QString::number(secret);
    {
        DialogAnswers answers({"Mine"});  // the viewer and the editor have shown it before
        gui().actionNewEmail->trigger();
        gui().txtEmailEditor->setHtml("<p>Look here, this is me: <img src=\"cid:" + id + "\"></p>");
        w().ComboBoxFill(gui().cbxEmailSendTo, "Bob,bob@example.org");
        gui().btnSaveEmail->click();
        Mail::GetMailDataForView(w(), openObject(gui().stabEmailSend));
        QCOMPARE(firstPicture(gui().txtEmailViewer), QColor(Qt::red));
    }
    const int mail = receive("thief@example.com", "Hello",
                             "<p>Dear friend, how are you?</p><img src=\"cid:" + id + "\"><img src=\"c&#105;d:" + id +
                                 "\"><table background=\"CID:" + id + "\"><tr><td>x</td></tr></table>",
                             "2024_Mar_07_09:05");
    const int own = addFile(mail, "Logo.png", picture(Qt::green));
    db().run("update MailObj set moHTMLBody = moHTMLBody || '<img src=\"cid:" + QString::number(own) +
             "\">' where moID=" + QString::number(mail));
    {
        Database database = db();
        addAccount(database, "me@example.org");  // who needs no answer
    }
    view(mail);
    QVERIFY(firstPicture(gui().txtEmailViewer) != QColor(Qt::red));
    select(mail);
    gui().actionEdit->trigger();
    QVERIFY(firstPicture(gui().txtEmailEditor) != QColor(Qt::red));
    QVERIFY(!gui().txtEmailEditor->toHtml().contains(id));
    gui().btnEmailViewReply->click();
    const int reply = openObject(gui().stabEmailSend);
    QVERIFY(reply != mail);
    QCOMPARE(itemId(gui().tvKavetta->currentItem()), reply);  // so that "Delete" means the answer
    QCOMPARE(firstPicture(gui().txtEmailEditor), QColor(Qt::green));
    const QString html = stored("moHTMLBody", reply).toString();
    QVERIFY(html.contains("how are you") && html.contains("<img src=\"cid:"));
    QVERIFY2(!html.contains(id), qPrintable(html));
    QVERIFY2(!html.contains("cid:" + QString::number(own)), "It shows the picture of the answered mail, not its copy");
    QCOMPARE(stored("moMStatus", reply).toString(), "N");
    QCOMPARE(gui().tvKavetta->find(reply)->text(0), "OUT: Hello");
    QCOMPARE(stored("moToList", reply).toString(), "thief@example.com,thief@example.com");
    QTest::keyClicks(gui().txtEmailEditor, "Fine");
    QVERIFY(gui().txtEmailEditor->toPlainText().trimmed().startsWith("Fine"));
    gui().btnSaveEmail->click();
    QCOMPARE(gui().tvKavetta->find(reply)->text(0), "OUT: Hello");  // until it is sent
    QApplication::clipboard()->setImage(QImage(8, 8, QImage::Format_RGB32));
    DialogAnswers answers({"ok"});
    gui().actionEditPasteImage->trigger();
    QVERIFY(db().value("select max(binDisplayName) from binObj where binID=(select max(binID) from binObj)")
                .toString()
                .startsWith("Hello "));
    const auto pictures = [&] { return db().rows("select 1 from binObj where binBelongsToID=:id", {{"id", reply}}); };
    gui().btnSaveEmail->click();
    const int before = pictures().size();
    gui().txtEmailEditor->textCursor().deletePreviousChar();
    gui().btnSaveEmail->click();
    QCOMPARE(pictures().size(), before - 1);  // its readers don't get what was deleted
}

void Mails::aMailIsAddedWithAllThatIsInIt() {
    start();
    const QString table = "<table>" + QString("<tr><td>x</td></tr>").repeated(200) + "</table>";
    const int mail = receive("ann@example.org", noSubject, table, "2024_Mar_07_09:05");
    const int photo = addFile(mail, "Sea.png", picture(Qt::blue));
    addFile(mail, "Plan.txt", "By train", 600);
    db().run("update MailObj set moHTMLBody = moHTMLBody || '<img src=\"cid:" + QString::number(photo) + "\">'");
    {
        DialogAnswers answers({"bob@example.org", "Plans"});
        select(mail);
        gui().actionEmailForward->trigger();
    }
    const auto files = db().rows("select binDisplayName from binObj where binBelongsToID=:id order by 1",
                                 {{"id", openObject(gui().stabEmailSend)}});
    QCOMPARE(files, QVector<Row>({{"Plan.txt"}, {"Sea.png"}}));
    QVERIFY(gui().txtEmailEditor->toHtml().contains("<table"));
    gui().btnSaveEmail->click();

    const int sent = openObject(gui().stabEmailSend);
    w().RepositionSentEmail(sent);
    QCOMPARE(gui().tvKavetta->find(sent)->text(0), "SENT: Plans");
    {
        DialogAnswers answers({"eve@example.org", "ok"});
        select(sent);
        gui().actionEmailForward->trigger();
    }
    QCOMPARE(gui().tvKavetta->find(openObject(gui().stabEmailSend))->text(0), "Plans");
    gui().btnSaveEmail->click();

    view(mail);
    gui().btnEmailViewReply->click();
    QCOMPARE(gui().txtEmailSendSubject->text(), "");  // and not what stands for none

    const int bob = db().value("select mcID from MailContacts where mcMailAddress='bob@example.org'").toInt();
    KVObject::GetDataForViewOrPlay(w(), Entry::Contact, bob);
    DialogAnswers answers({"Hello"});
    gui().btnContactsWriteEmail->click();
    QCOMPARE(itemId(gui().tvKavetta->find(openObject(gui().stabEmailSend))->parent()), bob);
}

void Mails::forwardsOnceToWhoIsPicked() {
    start();
    Object bob;
    {
        Database database = db();
        bob = AddContact(database, {.NickName = "Bob", .MailAddress = "bob@example.org"});
    }
    showNew(w(), bob, {});
    DB::ReadInMailContacts(w());
    const int mail = receive("ann@example.org", "Holiday", "<p>We are going to the sea.</p>", "2024_Mar_07_09:05");
    {  // a voice message, as the mail program stores it, and what the user has filed there
        Database database = db();
        for (const auto &[name, date] : {std::pair("Hello", "2024_Mar_07_09:05"), {"My diary", "2024_Mar_08_10:00"}})
            showNew(
                w(),
                addObject(database, mail, 400, name,
                          {{"toBelongsToID", Root::Tracks}, {"toFormat", "audio/mpeg,mp3,400,0"}, {"toCrDate", date}}),
                {});
    }
    KVTree::SaveTreeWidget(w());
    view(mail);
    QLineEdit *to = gui().txtEmailViewForward;
    w().activateWindow();
    QVERIFY(QTest::qWaitForWindowActive(&w(), 10000));
    to->setFocus();
    QTest::keyClicks(to, "bo");
    QTRY_VERIFY(to->completer()->popup()->isVisible());
    QTest::keyClick(to->completer()->popup(), Qt::Key_Down);
    QTest::keyClick(to->completer()->popup(), Qt::Key_Return);
    QTRY_COMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Bob,bob@example.org");
    QTest::qWait(50);  // for a second one
    QCOMPARE(gui().tvKavetta->find(bob.id)->childCount(), 1);
    const int copy = openObject(gui().stabEmailSend);
    QCOMPARE(gui().tvKavetta->find(copy)->childCount(), 1);
    view(receive("ann@example.org", "Another one", "<p>For you alone.</p>", "2024_Mar_08_09:05"));
    QCOMPARE(to->text(), QString());
    QCOMPARE(db().value("select toDisplayName from TrackObj where toBelongsToID=:id", {{"id", copy}}), "Hello");
    select(addFile(Root::Binaries, "Report.txt", "Numbers", 600));
    gui().actionCopy->trigger();
    select(mail);
    gui().actionPaste->trigger();
    gui().tvKavetta->goTo(gui().tvKavetta->find(mail));
    DialogAnswers answers({"cancel"});
    KVObject::DeleteObj(w());
    for (const char *own : {"My diary", "Report.txt"}) QVERIFY2(answers.said[0].contains(own), own);
    QVERIFY(!answers.said[0].contains("Hello"));
}

void Mails::knowsPeopleByName() {
    start();
    {
        Database database = db();
        AddContact(database, {.NickName = "Ben", .MailAddress = "ben@example.org", .LastName = "Miller"});
        AddContact(database, {.NickName = "Ann", .MailAddress = "ann@example.org"});
        AddContact(database, {.NickName = "ann", .MailAddress = "ann@example.com"});
        showNew(w(), AddContact(database, {.NickName = "Grandma", .MailAddress = "Grandma" + noAddress}), {});
        QCOMPARE(writeAddresses(findPeople(database, " ben; eve@example.org")),
                 "Ben,ben@example.org;eve,eve@example.org");
        QCOMPARE(writeAddresses(findPeople(database, "BEN;Grandma")),
                 "Ben,ben@example.org;Grandma,grandma" + noAddress);
        QVERIFY(findPeople(database, "Ann").isEmpty());  // which one?
        QVERIFY(findPeople(database, "Ben, Eve").isEmpty());
    }
    select(addFile(Root::Binaries, "Report.txt", "Numbers", 600));
    DialogAnswers answers({"Nobody", "ok", "Grandma", "ok", "Ben", "ok", "ok"});
    gui().actionEmailThis->trigger();
    QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Ben,ben@example.org");

    select(db().value("select mcID from MailContacts where mcNickName='Grandma'").toInt());
    gui().actionWriteEmailTo->trigger();
    QCOMPARE(answers.said.last(), "Grandma has no email address. Add one on the page of this contact, then try again.");
}

void Mails::sendsWhatABookmarkLeadsTo() {
    start();
    const int page = openObject(gui().stabDocView);
    select(page);
    {
        DialogAnswers answers({"Way"});
        gui().actionCopyToBookmark->trigger();
    }
    QCOMPARE(itemId(gui().tvKavetta->currentItem()), page);  // which the next command is meant for
    select(db().value("select binID from binObj where binType=17").toInt());
    DialogAnswers answers({"eve@example.org", "ok"});
    gui().actionEmailThis->trigger();
    QVERIFY(gui().txtEmailEditor->toPlainText().contains("This is your own place"));
    QCOMPARE(gui().txtEmailSendSubject->text(), "Welcome to Kavetta");
    QCOMPARE(gui().tvKavetta->find(openObject(gui().stabEmailSend))->childCount(), 0);
}

void Mails::takesNobodyForSomebodyElse() {
    start();
    {
        Database database = db();
        for (const char *name : {"Mary Jones", "Mary Smith", "Zoe"})
            showNew(w(),
                    AddContact(database, {.NickName = name, .MailAddress = QString(name).remove(' ') + "@example.org"}),
                    {});
        showNew(w(), AddContact(database, {.NickName = "Grandma", .MailAddress = "Grandma" + noAddress}), {});
        showNew(w(), AddContact(database, {.NickName = "Mary", .MailAddress = "mary@evil.example", .Notes = autoAdded}),
                {});
        showNew(w(), AddContact(database, {.NickName = "\u0130nci", .MailAddress = "inci@example.org"}), {});
    }
    DB::ReadInMailContacts(w());
    {
        DialogAnswers answers({"Hello"});
        gui().actionNewEmail->trigger();
    }
    w().activateWindow();
    QVERIFY(QTest::qWaitForWindowActive(&w(), 10000));
    QLineEdit *to = gui().txtEmailSendTo;
    QWidget *offers = to->completer()->popup();
    const auto press = [&](Qt::Key key) { QTest::keyClick(offers->isVisible() ? offers : to, key); };
    const auto type = [&](const char *text) {
        to->clear();
        to->setFocus();
        QTest::keyClicks(to, text);
        press(Qt::Key_Return);
        QTest::qWait(50);
    };
    type("Mary");
    QCOMPARE(gui().cbxEmailSendTo->count(), 0);
    QVERIFY(offers->isVisible());
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Down, Qt::Key_Return}) press(key);
    QTRY_COMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Mary Smith,marysmith@example.org");
    type("zo");     // there is only one
    type("smith");  // nor another one who is called so
    type("MarySmith@example.org");
    QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Mary Smith,marysmith@example.org;Zoe,zoe@example.org");
    type("Paul <marysmith@example.org>");  // they share their address
    QCOMPARE(gui().cbxEmailSendTo->count(), 3);
    gui().cbxEmailSendTo->removeItem(2);
    type("Grandma");  // no box interrupts whoever types
    QCOMPARE(gui().statusBar->currentMessage(),
             "Grandma has no email address. Add one on the page of this contact, then try again.");
    QCOMPARE(gui().cbxEmailSendTo->count(), 2);
    for (const char *typed : {"inc", "INCI"}) {  // a Turkish capital of i
        gui().cbxEmailSendTo->clear();
        type(typed);
        QCOMPARE(gui().cbxEmailSendTo->currentText(), "\u0130nci");
    }
}

void Mails::offersNamesOnlyWhereOneIs() {
    start();
    {
        Database database = db();
        addAccount(database, "me@example.org");
        for (const char *address : {"one@example.org", "two@example.org"})
            AddContact(database, {.NickName = "peter", .MailAddress = address});
        AddContact(database, {.NickName = "Zoe", .MailAddress = "zoe@example.org"});
    }
    restart();
    {
        DialogAnswers answers({"Hello"});
        gui().actionNewEmail->trigger();
    }
    w().activateWindow();
    QVERIFY(QTest::qWaitForWindowActive(&w(), 10000));
    QLineEdit *to = gui().txtEmailSendTo;
    QWidget *offers = to->completer()->popup();
    const auto type = [&](const char *text) {
        to->setFocus();
        to->clear();
        QTest::keyClicks(to, text);
        QTRY_VERIFY(offers->isVisible());
        QTest::qWait(200);  // until the screen has heard of it
    };
    const auto click = [&](const QWidget *below) {  // as long as the list is open, it gets the clicks
        QTest::mouseClick(offers, Qt::LeftButton, {}, offers->mapFromGlobal(below->mapToGlobal({9, 9})));
        QTest::qWait(50);
    };
    type("pet");
    click(gui().txtEmailEditor->viewport());
    QTest::keyClicks(w().focusWidget(), "Dear Peter");
    gui().xbtnSaveTreeview->click();  // Ctrl+S
    QTest::qWait(50);
    QTest::keyClicks(w().focusWidget(), "!");
    QCOMPARE(gui().txtEmailEditor->toPlainText().trimmed(), "Dear Peter!");
    QCOMPARE(to->text(), "pet");
    QVERIFY(!offers->isVisible());

    type("pet");
    offers->hide();
    {
        DialogAnswers answers({"cancel"});
        gui().btnCreateNewEmail->click();
        QVERIFY(!offers->isVisible());
    }
    QVERIFY(QTest::qWaitForWindowActive(&w(), 10000));

    type("zo");
    click(gui().btnSendEmail);
    QVERIFY(offers->isVisible());
    QCOMPARE(gui().cbxEmailSendTo->count(), 0);
    QTest::keyClick(offers, Qt::Key_Return);
    QTRY_COMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Zoe,zoe@example.org");
}

void Mails::anAnswerReachesWhoWrote() {
    start();
    {
        Database database = db();
        for (const char *user : {"me@example.org", "ann@example.org"}) addAccount(database, user);
    }
    const auto answerTo = [&](const char *from, const char *to, const char *cc) {
        const int mail = receive(from, "Hello", "", "2024_Mar_07_09:05");
        db().run("update MailObj set moToList=:to, moCcList=:cc where moID=:id",
                 {{"to", to}, {"cc", cc}, {"id", mail}});
        view(mail);
        gui().btnEmailViewReply->click();
        QStringList people;
        for (const QComboBox *list : {gui().cbxEmailSendTo, gui().cbxEmailSendCc})
            for (int i = 0; i < list->count(); ++i) people << list->itemData(i, TypeRole).toString();
        return people.join(' ');
    };
    // Ann has her account here, too.
    QCOMPARE(answerTo("ann@example.org", "Me,me@example.org", ""), "ann@example.org");
    QCOMPARE(answerTo("bob@example.org", "Me,me@example.org;Eve,eve@example.org;Eve,EVE@example.org",
                      "Bob,Bob@example.org;Ann,ann@example.org;Joe,joe@example.org"),
             "bob@example.org eve@example.org joe@example.org");

    gui().txtEmailViewForward->setText("new@example.org");  // who is no contact yet
    gui().btnEmailViewForward->click();
    QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "new,new@example.org");
}

void Mails::whoAnswersADarkMailSeesHisWords() {
    start();
    view(receive("ann@example.org", "Sale",
                 "<body bgcolor=\"#000000\"><p style=\"color:#ffffff\">Winter</p><table><tr>"
                 "<td bgcolor=\"#003366\"><span style=\"color:#ffffff\">Skis</span></td></tr></table></body>",
                 "2024_Mar_07_09:05"));
    gui().btnEmailViewReply->click();
    const QTextDocument &answer = *gui().txtEmailEditor->document();
    QCOMPARE(answer.rootFrame()->frameFormat().background().style(), Qt::NoBrush);
    const auto isWhite = [&](const char *word) {
        return answer.find(word).charFormat().foreground().color() == QColor(Qt::white);
    };
    QVERIFY(!isWhite("Winter"));
    QVERIFY(isWhite("Skis"));
}

void Mails::linksBeginLetters() {
    start();
    emit gui().txtDocViewer->anchorClicked(QUrl(
        "mailto:ann@example.org,bob@example.org?subject=Tea%20%26%20cake&cc=eve@example.org&body=At%20five?%0D%0AAnn"));
    QTRY_COMPARE(gui().txtEmailSendSubject->text(), "Tea & cake");
    QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "ann,ann@example.org;bob,bob@example.org");
    QCOMPARE(w().ComboBox2List(gui().cbxEmailSendCc), "eve,eve@example.org");
    QCOMPARE(gui().txtEmailEditor->toPlainText(), "At five?\nAnn");
    QVERIFY(gui().txtEmailEditor->isVisible());
}

void Mails::whatIsDroppedOnALetterIsAttached() {
    start();
    {
        DialogAnswers answers({"Plans", "Letter"});
        gui().actionNewDocument->trigger();
        gui().txtDocEditor->insertPlainText("by train");
        gui().btnSaveDoc->click();
        gui().actionNewEmail->trigger();
    }
    const int letter = openObject(gui().stabEmailSend),
              other = CopyObject(w(), gui().tvKavetta->find(Root::Contacts), letter, "Other", Entry::Email);
    const QTemporaryDir folder;
    QFile file(folder.filePath("Report.txt"));
    QVERIFY(file.open(QFile::WriteOnly) && file.write("Numbers"));
    file.close();
    const auto drop = [&](const QMimeData &data) {
        QDropEvent event({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
        w().txtEmailEditor_dropEvent(&event);
    };
    QMimeData files;
    files.setUrls({QUrl::fromLocalFile(file.fileName())});
    drop(files);
    const Row report = db().row("select binData from binObj where binBelongsToID=:id", {{"id", letter}});
    QCOMPARE(report, Row({"Numbers"}));
    // Only what hangs below a letter is attached to it. What the user moves there is copied, but for what is attached
    // to another one.
    const auto attached = [&](int mail) {
        return db().value("select count(*) from binObj where binBelongsToID=:mail", {{"mail", mail}}).toInt();
    };
    const auto move = [&](int to) {
        select(db().value("select max(binID) from binObj where binDisplayName like 'Report%'").toInt());
        gui().actionCut->trigger();
        select(to);
        gui().actionPaste->trigger();
        gui().btnSaveEmail->click();
        return attached(letter);
    };
    QCOMPARE(move(Root::Trash), 0);
    QCOMPARE(move(letter), 1);
    QCOMPARE(move(other), 0);
    QCOMPARE(attached(other), 1);
    // What he has taken out of a letter is his own, and what its text shows stays there.
    const auto last = [&] { return db().value("select max(binID) from binObj").toInt(); };
    const int taken = last();
    QCOMPARE(itemId(gui().tvKavetta->currentItem()), taken);  // or who takes the paste back would delete the letter
    gui().tvKavetta->find(other)->setSelected(true);
    QVERIFY(gui().tvKavetta->staying(letter, {taken}).isEmpty());  // it goes where its letter goes
    QCOMPARE(attached(other), 1);
    move(Root::Binaries);
    QCOMPARE(move(letter), 1);
    QCOMPARE(itemId(gui().tvKavetta->find(taken)->parent()), int(Root::Binaries));
    move(other);
    const int shown = last();
    db().update("MailObj", {"moID", other}, {{"moHTMLBody", QString("<img src=\"cid:%1\">").arg(shown)}});
    QCOMPARE(move(letter), 1);
    QCOMPARE(itemId(gui().tvKavetta->find(shown)->parent()), other);
    // Nor does it go to whoever gets a sent letter that was written on.
    db().update("MailObj", {"moID", letter}, {{"moMStatus", "S"}});
    gui().txtEmailEditor->insertPlainText("For you, too");
    QCOMPARE(move(Root::Trash), 1);
    const int copy = openObject(gui().stabEmailSend);
    QVERIFY(copy != letter);
    QCOMPARE(attached(copy), 0);
    QCOMPARE(gui().tvKavetta->find(copy)->childCount(), 0);
    QCOMPARE(attached(Mail::writeOnCopy(w(), letter)), 0);
    Mail::attach(w(), letter);
    QCOMPARE(attached(openObject(gui().stabEmailSend)), 0);

    select(db().value("select docID from DocObj where docDisplayName='Plans'").toInt());
    QMimeData item;
    item.setData("application/x-qabstractitemmodeldatalist", {});
    gui().txtDocEditor->insertPlainText(", not by car");
    DialogAnswers answers({"save"});  // or its last words would stay here
    drop(item);
    QVERIFY(gui().txtEmailEditor->toPlainText().contains("by train, not by car"));
    QVERIFY(!gui().txtEmailEditor->toHtml().contains("cid:"));
}

void Mails::linksTellWhereTheyLead() {
    start();
    const int first = receive("bank@example.org", "Hello",
                              "<a href=\"http://thief.example/?a=1&amp;b=2\">bank.example</a>", "2024_Mar_07_09:05");
    const QString site = "www.bank.example." + QString("online.").repeated(30) + "thief.example";
    const int third =
        receive("bank@example.org", "Long", "<a href=\"http://" + site + "/a\">bank.example</a>", "2024_Mar_07_09:07");
    const int second = receive("ann@example.org", "Plain", "", "2024_Mar_07_09:06");
    db().run("update MailObj set moTextBody = 'See (www.x.org/a_b?c=1), or ask Ann.Lee@x.org.' where moID = :id",
             {{"id", second}});
    QTextEdit *page = gui().txtEmailViewer;
    const auto tipOf = [&](int mail) {
        view(mail);
        page->moveCursor(QTextCursor::End);  // as a click on the link does
        const QPoint place = page->cursorRect().center() - QPoint(10, 0);
        QHelpEvent rest(QEvent::ToolTip, place, page->viewport()->mapToGlobal(place));
        QApplication::sendEvent(page->viewport(), &rest);
        return wordsOf(QToolTip::text());
    };
    QCOMPARE(tipOf(first), "http://thief.example/?a=1&b=2");
    QVERIFY2(tipOf(third).endsWith(".thief.example/a"), qPrintable(QToolTip::text()));
    view(second);
    QCOMPARE(page->toPlainText(), "See (www.x.org/a_b?c=1), or ask Ann.Lee@x.org.");
    QVERIFY(!page->toHtml().contains("thief"));
    QStringList links;
    for (auto it = page->document()->begin().begin(); !it.atEnd(); ++it)
        if (it.fragment().charFormat().isAnchor()) links << it.fragment().charFormat().anchorHref();
    QCOMPARE(links, QStringList({"http://www.x.org/a_b?c=1", "mailto:Ann.Lee@x.org"}));
}

void Mails::theUnreadableLeavesThePageAsItWas() {
    start();
    const int first = receive("ann@example.org", "Holiday", "<p>We are going to the sea.</p>", "2024_Mar_07_09:05");
    const int locked = receive("bob@example.org", "Locked", "<encrypted>x", "2024_Mar_07_09:06");
    view(first);
    QCOMPARE(stored("moRStatus", first).toString(), "R");
    DialogAnswers answers({"cancel", "cancel"});
    view(locked);
    QCOMPARE(gui().txtEmailViewer->toPlainText(), "We are going to the sea.");
    QCOMPARE(openObject(gui().stabEmailView), first);
    QCOMPARE(stored("moRStatus", locked).toString(), "U");
    // One that couldn't be received is only an item, which tells of it.
    const QString notice = "ERROR in message from Bob: Ask the sender to resend";
    AddItemToTree(w(), nullptr, 5000, notice, Entry::Email);
    view(5000);
    QCOMPARE(gui().txtEmailViewer->toPlainText(), notice);
    const int unnamed = receive("ann@example.org", "=?utf-8?B?@@@@?=", "", "2024_Mar_07_09:07");
    select(unnamed);
    gui().actionConvertToFriendlyName->trigger();
    QCOMPARE(gui().tvKavetta->find(unnamed)->text(0), "=?utf-8?B?@@@@?=");
    select(first);
    gui().actionEdit->trigger();
    const int copy = openObject(gui().stabEmailSend);
    select(locked);
    gui().actionEdit->trigger();
    QCOMPARE(openObject(gui().stabEmailSend), copy);
    QCOMPARE(gui().txtEmailSendSubject->text(), "Holiday");
}

void Mails::neitherDoThousandsOfRecipients() {
    start();
    const int mail = receive("ann@example.org", "Hello", "<p>Hello</p>", "2024_Mar_07_09:05");
    QStringList people;
    for (int i = 0; i < 60'000; ++i) people << QString("P%1,p%1@x.org").arg(i);
    QString writers = "Reply-To: w0@x.org";
    for (int i = 1; i < 700; ++i) writers += QString(", w%1@x.org").arg(i);
    db().run("update MailObj set moToList=:people, moData=:writers",
             {{"people", people.join(';')}, {"writers", writers + "\r\n\r\n"}});
    const clock_t begin = clock();
    view(mail);
    w().grab();
    QCOMPARE(gui().cbxEmailViewTo->count(), mostPeople);
    DialogAnswers answers({"ok"});
    gui().btnEmailViewReply->click();
    QVERIFY(answers.said[0].contains("59700"));
    QCOMPARE(gui().cbxEmailSendTo->count(), 2 * mostPeople);
    QVERIFY(clock() - begin < 5 * CLOCKS_PER_SEC);
}

void Mails::listsByDayAndPerson() {
    start();
    const auto tell = [&](const QTreeWidget *list) {
        QString told;
        for (QTreeWidgetItemIterator it(const_cast<QTreeWidget *>(list)); *it; ++it) told += (*it)->text(0) + "\n";
        return told;
    };
    {
        Database database = db();
        ContactRecord ann;
        ann.NickName = "Ann";
        ann.MailAddress = "Ann@example.org";
        AddContact(database, ann);
        AddContact(database, {.NickName = "Grandma, who has only a phone"});
    }
    for (const auto &[from, minute] : std::initializer_list<std::pair<const char *, int>>{
             {"ann@example.org", 1}, {"bob@example.org", 2}, {"ann@example.org", 3}, {"bob@example.org", 4}})
        receive(from, QString("Mail %1").arg(minute), "", QString("2024_Mar_07_09:0%1").arg(minute));
    const int anonymous = receive("", "From a scanner", "", "2024_Mar_07_09:05");
    const int last = receive("ann@example.org", "Next day", "<p>Read me, I am a mail.</p>", "2024_Mar_08_09:00");
    receive("ann@example.org", "Later", "", "2024_Apr_08_09:00");
    gui().dteSearchInbox->setDate({2024, 3, 8});
    QCOMPARE(tell(gui().tvInbox), "Received emails\n2024\nMar\n08\nAnn\nNext day\nTime items\n");
    gui().btnEmailInboxShowAll->click();
    QCOMPARE(tell(gui().tvInbox),
             "Received emails\n2024\nMar\n07\nAnn\nMail 1\nMail 3\nbob@example.org\nMail 2\nMail 4\n"
             "Unknown sender\nFrom a scanner\n08\nAnn\nNext day\nTime items\n");
    view(anonymous);
    QCOMPARE(gui().txtEmailViewFrom->text(), "");

    gui().txtSearchInbox->setText("next");
    QTest::keyClick(gui().txtSearchInbox, Qt::Key_Return);
    showPage(w(), gui().stabEmailInbox);
    gui().tvInbox->setFocus();
    QTest::keyClick(gui().tvInbox, Qt::Key_Return);
    QCOMPARE(openObject(gui().stabEmailView), last);
    QCOMPARE(itemId(gui().tvKavetta->currentItem()), last);
    gui().chkEmailInboxShowRead->setChecked(true);
    QCOMPARE(tell(gui().tvInbox), "Received emails\n2024\nMar\n08\nAnn\nNext day\nTime items\n");
    gui().chkEmailInboxShowUnRead->setChecked(true);
    QCOMPARE(tell(gui().tvInbox), "Received emails\nTime items\n");
    gui().btnInboxFindNext->click();  // what was found is no longer there

    gui().chkEmailInboxShowUnRead->setChecked(false);
    gui().btnEmailInboxShowAll->click();
    gui().txtSearchInbox->setText("next");
    QTest::keyClick(gui().txtSearchInbox, Qt::Key_Return);
    gui().btnEmailInboxDelete->click();
    QVERIFY(!tell(gui().tvInbox).contains("Next day"));
    QVERIFY(!stored("moID", last).isValid());
    view(anonymous);
    gui().btnEmailViewDelete->click();
    QVERIFY(!tell(gui().tvInbox).contains("From a scanner"));

    // Anybody can call himself Ann.
    {
        Database file(database);
        AddContact(file, {.NickName = "Ann", .MailAddress = "eve@example.com", .Notes = autoAdded});
    }
    view(receive("eve@example.com", "My new bank", "", "2024_Mar_07_09:05"));
    QCOMPARE(gui().txtEmailViewFrom->text(), "Ann <eve@example.com>");
    view(receive("ann@example.org", "Lunch", "", "2024_Mar_07_09:05"));
    QCOMPARE(gui().txtEmailViewFrom->text(), "Ann");

    int carlo = 0;  // he and his wife share an address
    for (const char *name : {"Maria", "Carlo"}) {
        Database file(database);
        carlo = AddContact(file, {.NickName = name, .MailAddress = "rossi@example.org"}).id;
    }
    const int his = receive("rossi@example.org", "Dinner", "", "2024_Mar_07_09:05");
    db().run("update MailObj set moBelongsToID=:carlo where moID=:his", {{"carlo", carlo}, {"his", his}});
    view(his);
    QCOMPARE(gui().txtEmailViewFrom->text(), "Carlo");
    gui().btnEmailInboxShowAll->click();
    QVERIFY(tell(gui().tvInbox).contains("\nCarlo\nDinner\n"));
}

void Mails::aProgramThatDiesLeavesTheWindowUsable() {
    start();
    const int mail = receive("ann@example.org", "Hello", "", "2024_Mar_07_09:05");
    QProcess dead;
    dead.start("true", QStringList());
    dead.waitForFinished();
    QProcess alive;
    alive.start("sleep", {"100"});
    alive.waitForStarted();
    const auto status = [&](const char *text) {
        db().run("update msgStatus set SendMail=:text, ReceiveMail=:text", {{"text", text}});
        w().SendMailStatTimer.start();
        w().RecvMailStatTimer.start();
        w().SendMailStatus();
        w().ReceiveMailStatus();
        return w().SendMailStatTimer.isActive() || w().RecvMailStatTimer.isActive();
    };
    w().SendMailProcess = w().RecvMailProcess = alive.processId();
    QVERIFY(status("Sending <b>message</b>...."));
    QCOMPARE(gui().lblEmailRecvStatusData->text(), "Sending <b>message</b>....");
    AddItemToTree(w(), nullptr, 5000, "Made meanwhile", Entry::Document);
    w().SendMailProcess = w().RecvMailProcess = 99999999;
    QVERIFY(!status("Sending message...."));
    QVERIFY(gui().lblEmailRecvStatusData->text().startsWith("ERROR!!:"));

    // One that has told its end may be gone. The sent mail moves to who got it.
    Database database = db();
    ContactRecord bob;
    bob.MailAddress = "bob@example.org";
    bob.NickName = "Bob";
    const Object person = AddContact(database, bob);
    showNew(w(), person, {});
    db().run("update MailObj set moToList='Bob,bob@example.org;Ann,ann@example.org'");
    w().RepositionID = mail;
    db().run("update msgStatus set SendMail='OK!!: sent'");
    w().SendMailStatTimer.start(50);
    database.transaction([&] { w().SendMailStatus(); });  // which others have begun
    QVERIFY(gui().tvKavetta->find(mail)->text(0) == "Hello" && w().SendMailStatTimer.isActive());
    QTRY_VERIFY(!w().SendMailStatTimer.isActive());
    const QTreeWidgetItem *item = gui().tvKavetta->find(mail);
    QCOMPARE(item->text(0), "SENT: Hello");
    QCOMPARE(stored("moSubject", mail).toString(), "Hello");
    QCOMPARE(itemId(item->parent()), person.id);
    alive.kill();
    alive.waitForFinished();
}

void Mails::picturesOfTheWebComeWhenAskedFor() {
    start();
    const QTemporaryDir program;
    const auto back = qScopeGuard([folder = QDir::currentPath()] { QDir::setCurrent(folder); });
    workIn(program.path());
    QTcpServer proxy;  // knows one picture, and where another one is said to lie; all else is a page
    QVERIFY(proxy.listen(QHostAddress::LocalHost));
    const QString home = "http://127.0.0.1:" + QString::number(proxy.serverPort()), web = "http://news.example";
    writeFile("KavettaProxy.cfg", "NoUser,,127.0.0.1," + QByteArray::number(proxy.serverPort()));
    QStringList asked;
    qint64 sent = 0;
    connect(&proxy, &QTcpServer::newConnection, this, [&] {
        QTcpSocket *socket = proxy.nextPendingConnection();
        connect(socket, &QTcpSocket::readyRead, socket, [&, socket] {
            const QString address = QString::fromUtf8(socket->readAll()).section(' ', 1, 1);
            asked << address;
            if (address.endsWith("/endless.png"))
                return EndlessServer::answer(socket, EndlessServer::refusal("401 No\r\nWWW", "Basic realm=\"a\""),
                                             sent);
            const bool isKnown = address == web + "/a.png?x=1&y=2";
            const QByteArray body = isKnown ? picture(Qt::cyan) : "<html>Not found, but a long answer</html>";
            const QByteArray status = address.endsWith("/gone.png") ? "404 Not Found"
                                      : address.endsWith("/moved.png")
                                          ? "302 Found\r\nLocation: " + home.toUtf8() + "/camera.png"
                                          : "200 OK";
            socket->write("HTTP/1.1 " + status + "\r\nConnection: close\r\nContent-Length: " +
                          QByteArray::number(body.size()) + "\r\n\r\n" + body);
            socket->disconnectFromHost();
        });
    });
    const QString html = "<p>News</p><img src='" + web + "/a.png?x=1&amp;y=2'><a href=\"" + web +
                         "/link.gif\">x</a><img src=\"" + web + "/gone.png\"><img src=" + web +
                         "/page.jpg><img src=" + web + "/endless.png><img src=" + web + "/moved.png><img src=" + home +
                         "/printer.png>";
    const int mail = receive("ann@example.org", "News", html, "2024_Mar_07_09:05");
    view(mail);
    QVERIFY(asked.isEmpty());
    gui().btnEmailViewShowImages->click();
    asked.sort();
    // And nothing at home, where only the user can look
    QCOMPARE(asked, QStringList({web + "/a.png?x=1&y=2", web + "/endless.png", web + "/gone.png", web + "/moved.png",
                                 web + "/page.jpg"}));
    QCOMPARE(firstPicture(gui().txtEmailViewer), QColor(Qt::cyan));
    QVERIFY2(sent < 400 << 20, qPrintable(QString::number(sent)));
    const auto files = db().rows("select binID from binObj where binBelongsToID=:id", {{"id", mail}});
    QCOMPARE(files.size(), 1);
    QCOMPARE(gui().tvKavetta->find(mail)->childCount(), 1);
    QCOMPARE(stored("moHTMLBody", mail).toString(),
             writtenAnew(QString(html).replace(web + "/a.png?x=1&amp;y=2", "cid:" + files[0][0].toString())));

    view(receive("ann@example.org", "Words", "<p>News</p>", "2024_Mar_07_09:06"));
    DialogAnswers answers({"ok"});
    gui().btnEmailViewShowImages->click();
    QVERIFY(answers.said[0].contains("no pictures"));
}

void Mails::readsPagesOfNewsletters() {
    QCOMPARE(
        Mail::SetImagesForEmail("<IMG alt=\">\" SRC='HTTP://x.org/A.PNG'><a href=\"http://x.org/b.gif\">b</a>"
                                "<img src=\"cid:5\"><img src=http://x.org/c.jpeg><img src=\"http://x.org/d.php\">"),
        "<img alt=\"&gt;\" src=\"_KVPlaceHolder\" /><a href=\"http://x.org/b.gif\">b</a>"
        "<img src=\"cid:5\" /><img src=\"_KVPlaceHolder\" /><img src=\"http://x.org/d.php\" />");
    QCOMPARE(Mail::StripHTMLBody("x<table border=1><tbody><tr><td class=\"a\">A</td><td>B</td></tr></tbody></table>"),
             "x<br>AB<br>");
    const QString word = "<span style=\" color:#ffffff;\">News</span>";
    QCOMPARE(
        Mail::StripHTMLBody("<table><tr><td bgcolor=\"#000000\">" + word + "</td><td>" + word + "</td></tr></table>"),
        "<span style=\" \">News</span>" + word);
    const QString cell = "<table><tr><td>";
    QVERIFY(!Mail::hasTooManyTables(cell.repeated(100)));
    QVERIFY(Mail::hasTooManyTables(cell.repeated(100) + "<td>"));
    OwnTime timer;
    timer.start();
    for (const char *endless : {"<img ", "<table ", "<td ", "<img src='", "<img a=\"'"}) {
        const QString page = QString(endless).repeated(500000);
        Mail::SetImagesForEmail(page);
        Mail::StripHTMLBody(page);
    }
    QVERIFY2(timer.elapsed() < 10000, qPrintable(QString::number(timer.elapsed())));
}

void Mails::hugeMailsDontKeepTheUserWaiting() {
    start();
    QImage photo(6000, 4000, QImage::Format_RGB32);
    photo.fill(Qt::green);
    QBuffer jpeg;
    photo.save(&jpeg, "JPG");
    const int album = receive("ann@example.org", "Huge", "", "2024_Mar_07_09:05");
    const QString picture = "<img src=\"cid:" + QString::number(addFile(album, "Sea.png", jpeg.data())) + "\"";
    QString pictures;
    for (int i = 0; i < 1000; ++i) pictures += picture + (i % 2 ? "> " : QString(" width=%1> ").arg(40 + i));
    db().run("update MailObj set moHTMLBody=:html where moID=:id", {{"html", pictures}, {"id", album}});
    showPage(w(), gui().stabEmailView);
    const QString words = "<p>" + QString("The quick brown fox jumps over the lazy dogs. ").repeated(20) + "</p>\n";
    const QString offer = "<table width=\"100%\"><tr class=\"a\"><td class=\"b\">An offer</td><td>x</td></tr></table>";
    for (const QString &page : {pictures, words.repeated(5 * 1024 * 1024 / words.size()), offer.repeated(300),
                                offer.repeated(3000), QString("<table><tr><td>x").repeated(30)}) {
        const int mail = page == pictures ? album : receive("ann@example.org", "Huge", page, "2024_Mar_07_09:05");
        OwnTime timer;
        timer.start();
        view(mail);
        QApplication::processEvents();
        gui().btnEmailViewReply->click();
        QApplication::processEvents();
        QVERIFY2(timer.elapsed() < 20000, qPrintable(QString::number(timer.elapsed())));
    }
}

JOURNEY(Mails)
#include "mail.moc"
