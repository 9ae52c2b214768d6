// The receive program: whatever lies in a mailbox arrives once, and nothing keeps the rest from coming.
#include "core/background.h"
#include "core/schema.h"
#include "core/tree_rows.h"
#include "mail/imap.h"
#include "mail/mime.h"
#include "mail/received_items.h"
#include "tests/careless_server.h"
#include "tests/mail_provider.h"

class Receiving : public QObject {
    Q_OBJECT
private slots:
    void init();
    void oddMails_data() { protocols(); }
    void oddMails();
    void killedAtAnyMoment_data() { protocols(); }
    void killedAtAnyMoment();
    void fromOneDatabaseToAnother();
    void aMeetingFollowsItsOrganizer();
    void knowsMailsByTheirNewNumbers();
    void oneBadMail();
    void aMailThatEndsItsReader_data() { protocols(); }
    void aMailThatEndsItsReader();
    void tellsWhyAPageIsEmpty();
    void anAttachedMailCanBeRead();
    void whatCantBeStoredStaysOnTheServer_data();
    void whatCantBeStoredStaysOnTheServer();
    void carelessServer();
    void millionsOfMailsAreNone();
    void aSenderCantTakeTheNumberOfAnotherMail();
    void leavesWhatOthersMarkedAsDeleted();
    void onlyOneAtATime();
    void waitsForTheWindow();
    void endsWithOneText_data();
    void endsWithOneText();

private:
    void protocols();
    QStringList receive();  // all status texts of the run
    void start(QProcess &program) { program.start("./Taskrecv", {file, "1000"}); }
    void setAccount(const Values &columns);
    QStringList tree(int root);  // what hangs below it, each level with a blank more
    void deliver(int count);

    MailProvider provider;
    QTemporaryDir folder;
    QString file = folder.filePath("a b.db");
};

static const QString success = "OK!!: all messages have been received for Anna@example.org";

void Receiving::init() {
    for (const char *person : {"anna", "ben"}) provider.empty(person);
    QFile::remove(file);
    createEmptyDatabase(file);
    Database db(file);
    db.insert("MailAccounts", {{"maID", 1000},
                               {"maMailAddress", "Anna@example.org"},
                               {"maIMAPServer", "localhost"},
                               {"maIMAPPort", provider.port["imaps"]},
                               {"maIMAPLoginName", "anna"},
                               {"maIMAPPassword", "secret"},
                               {"maPOP3Port", provider.port["pop3s"]},
                               {"maPOP3LoginName", "anna"},
                               {"maPOP3Password", "secret"},
                               {"maUsePOP3SSL", "Y"}});
    db.run("update Kavetta set NextIDToUse = 2000");
    db.run("create table texts (text text)");
    db.run("create trigger follow after update on msgStatus begin insert into texts values (new.ReceiveMail); end");
}

void Receiving::protocols() {
    QTest::addColumn<QString>("pop3");
    QTest::newRow("IMAP") << "";
    QTest::newRow("POP3") << "localhost";
}

void Receiving::setAccount(const Values &columns) {
    Database db(file);
    for (const auto &[column, value] : columns)
        db.run("update MailAccounts set " + column + " = :value", {{"value", value}});
}

QStringList Receiving::receive() {
    QProcess program;
    program.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    start(program);
    while (program.state() != QProcess::NotRunning) QTest::qWait(5);
    Database db(file);
    QStringList texts;
    for (const Row &row : db.rows("select text from texts")) texts << row[0].toString();
    db.run("delete from texts");
    return texts;
}

QStringList Receiving::tree(int root) {
    Database db(file);
    QStringList names;
    bool isBelow = false;
    for (const TreeRow &row : readTree(db)) {
        if (row.level == 0)
            isBelow = row.id == root;
        else if (isBelow)
            names << QString(row.level - 1, ' ') + row.name;
    }
    return names;
}

void Receiving::deliver(int count) {
    for (int i = 0; i < count; ++i)
        provider.deliver(
            "anna", QString("From: p%1@x.org\nSubject: %2\nMessage-ID: <%2@x>\n\nWords").arg(i % 7).arg(i).toUtf8());
}

// Those that the authors of Python's mail reader have collected
void Receiving::oddMails() {
    QFETCH(QString, pop3);
    setAccount({{"maPOP3Server", pop3}});
    const QDir odd("/usr/lib/python3.11/test/test_email/data");
    const QStringList names = odd.entryList({"msg_*.txt"});
    QCOMPARE(names.size(), 47);
    for (const QString &name : names) {
        QFile mail(odd.filePath(name));
        QVERIFY(mail.open(QFile::ReadOnly));
        provider.deliver("anna", mail.readAll());
    }
    const QStringList texts = receive();
    QCOMPARE(texts.size(), 49);
    QCOMPARE(texts[0], QString("Connected to server, check 47 email message(s)"));
    QCOMPARE(texts[1], QString("Got email  1 of 47 : This is a test message"));
    QCOMPARE(texts.last(), success);

    Database db(file);
    const auto count = [&](const QString &what) { return db.value("select " + what).toInt(); };
    QCOMPARE(count("count(*) from MailObj where moReceivedByID = 'Anna@example.org' and moRStatus = 'U'"), 47);
    // Two of them are only files, and six are empty.
    QCOMPARE(count("count(*) from MailObj where moSizeExclAttachments < 2"), 8);
    QCOMPARE(count("count(*) from binObj join MailObj on moID = binBelongsToID"), 33);
    QCOMPARE(count("count(*) from MailObj where moSubject = 'No subject was supplied by sender'"), 13);
    QCOMPARE(tree(16), QStringList());
    QCOMPARE(tree(1).size(), 47 + 33 + count("count(*) from MailContacts"));

    const QStringList again = receive();
    QCOMPARE(again.size(), 2);
    QCOMPARE(count("count(*) from MailObj"), 47);
    QCOMPARE(provider.mails("anna").size(), pop3.isEmpty() ? 47 : 0);
}

void Receiving::killedAtAnyMoment() {
    QFETCH(QString, pop3);
    setAccount({{"maPOP3Server", pop3}});
    deliver(600);
    for (int i = 0; i < 20; ++i)
        provider.deliver("anna", QString("From: p%1@x.org\nSubject: Song %2\nMessage-ID: <song%2@x>\nContent-Type: "
                                         "audio/mpeg; name=song%2.mp3\n\nno tag")
                                     .arg(i % 7)
                                     .arg(i)
                                     .toUtf8());
    const QString lost = "select count(*) from %1 where %2 not in (select tiID from TreeItems)";
    int kills = 0;
    for (int time = 60;; time += 40) {
        QProcess program;
        start(program);
        if (program.waitForFinished(time)) break;
        program.kill();
        program.waitForFinished();
        ++kills;
        Database db(file);  // as the window does at its next start
        Received::hangMissingItems(db);
        QCOMPARE(db.value(lost.arg("MailObj", "moID")).toInt(), 0);
        QCOMPARE(db.value(lost.arg("TrackObj", "toID")).toInt(), 0);
    }
    QVERIFY(kills > 0);
    QCOMPARE(receive().last(), success);
    Database db(file);
    QCOMPARE(db.row("select count(*), count(distinct moSubject) from MailObj"), Row({620, 620}));
    const QStringList items = tree(1) + tree(5);
    QCOMPARE(items.size(), 620 + 20 + 7);
    QCOMPARE(QSet<QString>(items.begin(), items.end()).size(), 620 + 20 + 7);
}

void Receiving::fromOneDatabaseToAnother() {
    const QByteArray png = "\x89PNG", pdf = "%PDF-1.4 \xff", mp3 = "no tag";
    const QString invitation =
        "BEGIN:VCALENDAR\r\nMETHOD:REQUEST\r\nBEGIN:VEVENT\r\nUID:a1\r\nDTSTART:20240105T140000Z\r\n"
        "DTEND:20240105T153000Z\r\nDTSTAMP:20240101T000000Z\r\nORGANIZER:MAILTO:Ben@x.org\r\nSUMMARY:2024 Jan 05\\, "
        "Planning\r\n"
        "ATTENDEE;PARTSTAT=ACCEPTED:mailto:ben@x.org\r\nDESCRIPTION:<p><a href='file:///x'>Plan</a><img "
        "src='cid:2007'></p>\r\n"
        "END:VEVENT\r\nEND:VCALENDAR\r\n";
    const QString other = folder.filePath("other.db");
    createEmptyDatabase(other);
    {
        Database db(other);
        db.insert("MailAccounts", {{"maID", 1000},
                                   {"maNickName", "Bén"},
                                   {"maMailAddress", "ben@example.org"},
                                   {"maSMTPServer", "localhost"},
                                   {"maSMTPPort", provider.port["smtps"]},
                                   {"maSMTPLoginName", "ben"},
                                   {"maSMTPPassword", "secret"},
                                   {"maUseSMTPSSL", "Y"}});
        db.insert("MailObj", {{"moID", 1007},
                              {"moSendByID", "ben@example.org"},
                              {"moToList", "Änna,anna@example.org"},
                              {"moSubject", "Grüße"},
                              {"moTextBody", "Schön"},
                              {"moHTMLBody", "<p>Schön <img src=\"cid:1008\"><img src=\"cid:2007\"></p>"}});
        const auto add = [&](int id, const char *name, const char *format, const QByteArray &data) {
            db.insert("binObj", {{"binID", id},
                                 {"binBelongsToID", 1007},
                                 {"binDisplayName", name},
                                 {"binFormatType", format},
                                 {"binData", data}});
        };
        add(1008, "Blüte.png", "image/png,png,503,1", png);
        add(1009, "Prüfung 1.3.pdf", "application/pdf,pdf,210,0", pdf);
        add(1010, "KavettaMeetingRequest.ics", "text/calendar,ics,600,0", invitation.toUtf8());
        add(1012, "Order", "text/bookmark,bmark,17,0", "1");
        db.insert("TrackObj", {{"toID", 1011},
                               {"toBelongsToID", 1007},
                               {"toDisplayName", "Löwe"},
                               {"toOrgFileName", "Löwe.mp3"},
                               {"toFormat", "audio/mpeg,mp3,403,1"},
                               {"toData", mp3}});
    }
    QCOMPARE(QProcess::execute("./Tasksend", {other, "ben@example.org", "1007"}), 0);
    QCOMPARE(receive().last(), success);

    Database db(file);
    QCOMPARE(tree(1), QStringList({"Bén", " Grüße", "  Prüfung 1.3.pdf", "  KavettaMeetingRequest.ics", "  Order",
                                   "  Blüte.png", "  Löwe.mp3"}));
    QCOMPARE(db.value("select binType from binObj where binDisplayName = 'Order'"), QVariant(900));
    QCOMPARE(tree(9), QStringList("2024 Jan 5, Planning Requested by ben@x.org, sent by ben@example.org"));
    QCOMPARE(db.value("select binData from binObj where binFormatType like '%pdf%'").toByteArray(), pdf);
    QCOMPARE(db.row("select toData, toDisplayName, toGenre from TrackObj"), Row({mp3, "Löwe.mp3", "Music"}));
    const Row mail = db.row("select moHTMLBody, moTextBody, moToList, moSendByID, moBodyFormat from MailObj");
    QCOMPARE(mail[1].toString().trimmed(), QString("Schön"));
    QCOMPARE(mail.mid(3), Row({"ben@example.org", "emailhtml"}));
    // The picture goes by its new number, and that of an object here which the sender can't know shows nothing.
    const QString html = mail[0].toString(),
                  picture = db.value("select binID from binObj where binType = 503").toString();
    QVERIFY(html.contains("src=\"cid:" + picture + "\""));
    QVERIFY(html.contains("src=\"cid:_2007\""));
    const QString description = db.value("select timHTMLBody from TIMObj").toString();
    QVERIFY(description.contains("Plan"));
    QVERIFY(!description.contains("2007") && !description.contains("file:"));
}

// Ann invites Anna, moves the meeting and cancels it; others answer or pretend to be its organizer.
void Receiving::aMeetingFollowsItsOrganizer() {
    const auto send = [this](const QByteArray &sender, const QByteArray &method, const QByteArray &event) {
        provider.deliver("anna", "From: " + sender + " <" + sender.toLower() +
                                     "@x.org>\nSubject: Trip\nDate: 4 Jan 2024 9:00 GMT\nContent-Type: "
                                     "text/calendar\n\nBEGIN:VCALENDAR\nMETHOD:" +
                                     method + "\nBEGIN:VEVENT\nUID:a1\nORGANIZER:mailto:ann@x.org\n" + event +
                                     "\nEND:VEVENT\nEND:VCALENDAR\n");
    };
    const auto received = [this] { return receive().last() == success ? tree(9) : QStringList("not received"); };
    send("Ann", "REQUEST",
         "DTSTART:20240105\nSUMMARY:Trip\nDESCRIPTION:By bus" + QByteArray("\\n\n ").repeated(100'000));
    send("Bob", "REPLY", "ATTENDEE;PARTSTAT=ACCEPTED;CN=Bob:mailto:bob@x.org");
    send("Eve", "REPLY", "ATTENDEE;PARTSTAT=DECLINED:mailto:eve@x.org");
    send("Jim", "REPLY", "ATTENDEE;PARTSTAT=TENTATIVE:mailto:jim@x.org\nDTSTART:20240104T080000Z");
    send("Kim", "COUNTER", "ATTENDEE;PARTSTAT=TENTATIVE:mailto:kim@x.org\nDTSTART:20240106T080000Z");
    send("Eve", "CANCEL", "STATUS:CANCELLED");
    provider.deliver("anna", "From: Ann <ann@x.org>\nContent-Type: text/calendar\n\nBEGIN:VCALENDAR");
    const QStringList answers{" Accepted by Bob <bob@x.org>", " Declined by Eve <eve@x.org>",
                              " Tentatively accepted by Jim <jim@x.org> for 2024 Jan 04, 08:00",
                              " New time proposed by Kim <kim@x.org>: 2024 Jan 06, 08:00"};
    const QString error = "ERROR in meeting/invitation from Ann <ann@x.org>";
    QCOMPARE(received(), QStringList("2024 Jan 5, Trip Requested by ann@x.org") + answers + QStringList(error));
    Database db(file);
    QCOMPARE(db.row("select timDateSend, timOrganizer from TIMObj"), Row({"20240104T090000Z", "ann@x.org"}));
    QVERIFY(db.value("select length(timHTMLBody) from TIMObj").toInt() < 400'000);  // and opens at once
    QCOMPARE(db.value("select count(distinct tiID) from TreeItems where tiType = 9 and tiID > 16").toInt(), 5);

    db.run("update TIMObj set timStatus='Accepted' where timUID='a1'");
    send("Ann", "REQUEST",
         "SEQUENCE:2\nDTSTART:20240107T100000Z\nDURATION:PT1H\nSUMMARY:Long trip\nDESCRIPTION:By train");
    send("Ann", "REQUEST", "SEQUENCE:1\nDTSTART:20240106\nSUMMARY:Trip\nDESCRIPTION:By car");  // late
    send("Ann", "CANCEL", "SEQUENCE:3\nRECURRENCE-ID:20240108T100000Z");                       // another day of it
    const QStringList dated{" Accepted by Bob <bob@x.org> for 2024 Jan 05, 00:00",
                            " Declined by Eve <eve@x.org> for 2024 Jan 05, 00:00"};
    QCOMPARE(received(), QStringList("2024 Jan 07, Long trip Requested by ann@x.org") + dated + answers.mid(2) +
                             QStringList(error));
    QCOMPARE(db.row("select timDay, timStartTime, timStatus, timTextBody from TIMObj where timUID='a1'"),
             Row({7, "1000", "Pending", "By train"}));

    send("Ann", "CANCEL", "SEQUENCE:3");
    QCOMPARE(received().first(), "2024 Jan 07, Cancelled: Long trip Requested by ann@x.org");
    send("Ann", "REQUEST", "SEQUENCE:4\nDTSTART:20240107T100000Z\nSUMMARY:Long trip");
    QCOMPARE(received().first(), "2024 Jan 07, Long trip Requested by ann@x.org");

    // Whoever receives seldom gets an invitation together with its end.
    provider.deliver("anna",
                     "From: Ann <ann@x.org>\nContent-Type: text/calendar\n\nBEGIN:VCALENDAR\nMETHOD:REQUEST\n"
                     "BEGIN:VEVENT\nUID:a2\nDTSTART:20240109\nSUMMARY:Party\nEND:VEVENT\nEND:VCALENDAR\n");
    provider.deliver("anna",
                     "From: Ann <ann@x.org>\nContent-Type: text/calendar\n\nBEGIN:VCALENDAR\nMETHOD:CANCEL\n"
                     "BEGIN:VEVENT\nUID:a2\nSEQUENCE:1\nEND:VEVENT\nEND:VCALENDAR\n");
    QCOMPARE(received().last(), "2024 Jan 9, Cancelled: Party Requested by ann@x.org");

    // An organizer who calls off a series means the day that he has moved, too.
    send("Ann", "REQUEST", "RECURRENCE-ID:20240114T100000Z\nDTSTART:20240115T100000Z\nSUMMARY:Long trip");
    QCOMPARE(received().last(), "2024 Jan 15, Long trip Requested by ann@x.org");
    send("Ann", "CANCEL", "SEQUENCE:5");
    QCOMPARE(received().filter("Cancelled: Long trip").size(), 2);
}

void Receiving::knowsMailsByTheirNewNumbers() {
    deliver(5);
    receive();
    provider.renumber("anna");
    provider.deliver("anna", "From: a@x.org\nSubject: new\n\n");
    QCOMPARE(receive().size(), 3);
    QCOMPARE(receive().size(), 2);
    QCOMPARE(tree(1).filter("new").size(), 1);
}

void Receiving::oneBadMail() {
    setAccount({{"maPOP3Server", "localhost"}});
    // Qt's rich text ends the program when it meets these tables as they are.
    provider.deliver("anna", "From: a@x.org\nSubject: 1\nContent-Type: text/html\n\n" +
                                 QByteArray("<table><tr><td>\n").repeated(5000));
    provider.deliver("anna", "From: \"Bob\" <b@x.org>\nSubject: 2\n\n" + QByteArray(1024 * 1024, 'x') + "\n");
    provider.deliver("anna", "From: a@x.org\nSubject: OK!!OK!!::3\n\n" + QByteArray(5'000'000, '\n'));
    const QStringList item(
        "ERROR in message from Bob <b@x.org>:  \tAsk the sender to resend in plain text or a suppored HTML format.");
    for (int run = 0; run < 2; ++run) {
        const QStringList texts = receive();
        QCOMPARE(texts.filter("OK!!:"), QStringList(success));
        QCOMPARE(tree(1), QStringList({"a", " 1", " OK!!OK!!::3", "  part 1.txt"}));
        QCOMPARE(tree(16), item);
        QCOMPARE(provider.mails("anna").size(), 1);
    }
    // What comes after all needs no such note any more.
    setAccount({{"maPOP3Server", ""}});
    receive();
    QCOMPARE(tree(1).size(), 7);  // with the files of the long ones
    QCOMPARE(tree(16), QStringList());
}

void Receiving::aMailThatEndsItsReader() {
    QFETCH(QString, pop3);
    setAccount({{"maPOP3Server", pop3}});
    // The mail library reads groups in groups until it falls.
    const QByteArray bait = "From: Eve <eve@x.org>\nSubject: Bait\nContent-Type: message/rfc822\n\nTo: " +
                            (QByteArray("a:").repeated(10'000) + "\n ").repeated(100) + "\n\nWords\n";
    provider.deliver("anna", "From: a@x.org\nSubject: 1\n\n");
    provider.deliver("anna", bait);
    provider.deliver("anna", "From: a@x.org\nSubject: 2\n\n");
    QVERIFY(!receive().contains(success));
    QCOMPARE(provider.mails("anna").size(), 3);
    for (int run = 0; run < 2; ++run) {
        QCOMPARE(receive().last(), success);
        const QStringList items = tree(1);
        QCOMPARE(items.size(), 6);
        for (const char *item : {"a", " 1", " 2", "Unknown sender", " An email that could not be read", "  Email.eml"})
            QVERIFY2(items.contains(item), item);
    }
    Database db(file);
    QCOMPARE(db.value("select binData from binObj").toByteArray().replace("\r", ""), bait);
    QVERIFY(db.value("select moTextBody from MailObj where moBodyFormat='emailtext' and moTextBody like '%Eve%'")
                .isValid());
    QCOMPARE(provider.mails("anna").size(), pop3.isEmpty() ? 3 : 0);
    QCOMPARE(QDir(folder.path()).entryList({".*mails"}, QDir::Files | QDir::Hidden), QStringList());
}

void Receiving::tellsWhyAPageIsEmpty() {
    provider.deliver("anna", "From: a@x.org\nContent-Type: application/pkcs7-mime; name=smime.p7m\n\nx");
    QCOMPARE(receive().last(), success);
    const QString words = Database(file).value("select moTextBody from MailObj").toString();
    QVERIFY2(words.startsWith("This email is signed or encrypted"), qPrintable(words));
}

void Receiving::anAttachedMailCanBeRead() {
    provider.deliver("anna",
                     "From: Mary <mary@x.org>\nSubject: Fwd\nContent-Type: multipart/mixed; boundary=b\n\n--b\n\nSee "
                     "below\n--b\nContent-Type: message/rfc822\n\nFrom: Ben <ben@x.org>\nSubject: Oak\nContent-Type: "
                     "text/html\n\n<p>Comes on <i>Monday</i></p><img src=cid:1000>\n--b--\n");
    QCOMPARE(receive().last(), success);
    const QString page = Database(file).value("select moHTMLBody from MailObj").toString();
    int end = 0;
    for (const char *words : {"See below", "Ben &lt;ben@x.org&gt;", "Oak", "Comes on Monday"})
        QVERIFY2((end = page.indexOf(words, end)) > 0, words);
    QVERIFY(!page.contains("cid:"));
}

void Receiving::whatCantBeStoredStaysOnTheServer_data() {
    QTest::addColumn<QString>("refusal");
    QTest::addColumn<QString>("end");
    QTest::addColumn<int>("left");  // on the server, which POP3 empties
    QTest::addColumn<int>("told");  // in the tree
    QTest::newRow("a full disk") << "insert into last values (null)"
                                 << "the disk is full" << 3 << 0;
    QTest::newRow("this mail") << "select raise(abort, 'no')" << success << 1 << 1;
}

void Receiving::whatCantBeStoredStaysOnTheServer() {
    QFETCH(QString, refusal);
    QFETCH(QString, end);
    setAccount({{"maPOP3Server", "localhost"}});
    deliver(3);
    Database db(file);
    // Behind the highest number there is no place for a row, which SQLite reports in the same way.
    db.run("create table last (number integer primary key autoincrement)");
    db.run("insert into last values (9223372036854775807)");
    db.run(
        "create trigger refuse before insert on MailObj when new.moSubject = '1'"
        " begin " +
        refusal + "; end");
    const QString told = receive().last();
    QVERIFY2(told.contains(end), qPrintable(told));
    QTEST(provider.mails("anna").size(), "left");
    QTEST(tree(16).size(), "told");
    db.run("drop trigger refuse");
    QCOMPARE(receive().last(), success);
    QCOMPARE(tree(16), QStringList());
    QCOMPARE(db.value("select group_concat(moSubject) from (select moSubject from MailObj order by 1)").toString(),
             QString("0,1,2"));
    QCOMPARE(tree(1).filter(QRegularExpression("^ [012]$")).size(), 3);
}

// POP3 knows mails by what their senders call them, IMAP by numbers.
void Receiving::aSenderCantTakeTheNumberOfAnotherMail() {
    deliver(2);
    CarelessServer server;
    {
        ImapClient imap("localhost", provider.port["imaps"]);
        imap.login("anna", "secret");
        QVERIFY(imap.select("Inbox"));
        for (const uint uid : imap.search())
            server.mails << "From: eve@x.org\r\nMessage-ID: " + QByteArray::number(uid) + "\r\n\r\nWords\r\n";
        imap.logout();
    }
    setAccount({{"maPOP3Server", "127.0.0.1"}, {"maPOP3Port", server.serverPort()}, {"maUsePOP3SSL", "N"}});
    QCOMPARE(receive().last(), success);
    setAccount({{"maPOP3Server", ""}});
    QCOMPARE(receive().last(), success);
    QCOMPARE(Database(file).value("select count(*) from MailObj").toInt(), 4);
}

void Receiving::carelessServer() {
    CarelessServer server;
    setAccount({{"maPOP3Server", "127.0.0.1"}, {"maPOP3Port", server.serverPort()}, {"maUsePOP3SSL", "N"}});
    server.mails = {"From: a@x.org\r\nSubject: 1\r\nMessage-ID: <1@x>\r\n\r\none\r\n.\r\ntwo\r\n.\r\nthree\r\n",
                    "From: a@x.org\r\nSubject: 2\r\n\r\nWords\r\n"};
    server.deletes = false;
    QCOMPARE(receive().last(), success);
    QCOMPARE(Database(file).value("select moTextBody from MailObj").toString().trimmed(), "one\n.\ntwo\n.\nthree");
    QCOMPARE(server.mails.size(), 2);
    server.deletes = true;
    server.mails[0] = "From: a@x.org\r\nSubject: 3\r\nMessage-ID: <3@x>\r\n\r\nWords\r\n";
    QCOMPARE(receive().last(), success);
    QCOMPARE(tree(1), QStringList({"a", " 1", " 2", " 3"}));
    QCOMPARE(server.mails.size(), 0);
}

void Receiving::millionsOfMailsAreNone() {
    CarelessServer server;
    server.mails = {"From: a@x.org\r\nSubject: 1\r\n\r\nWords\r\n"};
    setAccount({{"maPOP3Server", "127.0.0.1"}, {"maPOP3Port", server.serverPort()}, {"maUsePOP3SSL", "N"}});
    for (const qint64 many : {5'000'000LL, 99'000'000'000LL}) {
        server.boast = many;
        QVERIFY(receive().last().contains("more mails than a mailbox can hold"));
        QCOMPARE(tree(1), QStringList());
    }
    server.boast = 900'000;
    QCOMPARE(receive().last(), success);
    QCOMPARE(tree(1), QStringList({"a", " 1"}));
}

void Receiving::leavesWhatOthersMarkedAsDeleted() {
    provider.deliver("anna", "From: a@x.org\nSubject: 1\n\nWords", "T");
    QCOMPARE(receive().last(), success);
    QCOMPARE(provider.mails("anna").size(), 1);
}

void Receiving::onlyOneAtATime() {
    deliver(3);
    {
        const auto other = lockDatabase(file, "Taskrecv");
        QCOMPARE(receive(), QStringList());
        QCOMPARE(processAtWork(file, "Taskrecv"), QCoreApplication::applicationPid());
    }
    QCOMPARE(processAtWork(file, "Taskrecv"), 0);
    QCOMPARE(receive().last(), success);
    // A number that is too large for the system means no other program, either.
    QProcess other;
    other.start("sleep", {"60"});
    QVERIFY(other.waitForStarted());
    const qint64 tooLarge = (1LL << 32) + other.processId();
    QVERIFY(isRunning(other.processId()) && !isRunning(tooLarge));
    endProcess(tooLarge);
    QVERIFY(!other.waitForFinished(200));
    endProcess(other.processId());
    QVERIFY(other.waitForFinished());
}

void Receiving::waitsForTheWindow() {
    deliver(50);
    Database window(file);
    QProcess program;
    window.transaction([&] {
        start(program);
        QTest::qWait(7000);
    });
    QVERIFY(program.waitForFinished());
    QCOMPARE(window.value("select ReceiveMail from msgStatus").toString(), success);
    QCOMPARE(tree(1).size(), 57);
}

void Receiving::endsWithOneText_data() {
    QTest::addColumn<QString>("column");
    QTest::addColumn<QVariant>("value");
    QTest::addColumn<QString>("text");
    const auto row = [](const char *name, const char *column, const QVariant &value, const char *text) {
        QTest::newRow(name) << column << value << text;
    };
    row("no account", "maID", 1, "ERROR!!: The mail account does not exist any more.");
    row("wrong password", "maIMAPPassword", "wrong", "ERROR!!: Invalid username or password specified.");
    row("no server", "maIMAPServer", "", "ERROR!!: ");
    row("no encryption there", "maIMAPPort", 0, "ERROR!!: ");
    row("another service", "maIMAPPort", 1, "ERROR!!: ");
}

void Receiving::endsWithOneText() {
    QFETCH(QString, column);
    QFETCH(QVariant, value);
    QFETCH(QString, text);
    deliver(1);
    setAccount({{column, value}});
    const QStringList texts = receive();
    QCOMPARE(texts.size(), 1);
    QVERIFY2(texts[0].startsWith(text), qPrintable(texts[0]));
}

QTEST_GUILESS_MAIN(Receiving)
#include "receiving.moc"
