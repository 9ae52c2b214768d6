// The send program, from a stored mail to what an independent reader finds in the mailbox.
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "core/schema.h"
#include "mail/imap.h"
#include "tests/mail_provider.h"

class Sending : public QObject {
    Q_OBJECT
private slots:
    void init();
    void arrivesWhole();
    void namesCantAddHeadersOrRecipients();
    void wordsThatLookEncodedStayAsTheyAre();
    void hidesRecipients();
    void tellsWhoDidNotGetIt();
    void needsAllArguments();
    void endsWithOneText_data();
    void endsWithOneText();

private:
    QStringList send(int mail = 2000);  // all status texts of the run
    void setMail(const Values &columns);
    void setAccount(const Values &columns);
    QJsonObject lastMail(const QString &person);

    MailProvider provider;
    QTemporaryDir folder;
    QString file = folder.filePath("a b.db");
};

void Sending::init() {
    QFile::remove(file);
    createEmptyDatabase(file);
    Database db(file);
    for (const char *table : {"MailAccounts", "MailObj", "TrackObj", "binObj"}) createTable(db, table);
    db.insert("MailAccounts", {{"maID", 1000},
                               {"maNickName", "Änna"},
                               {"maMailAddress", "anna@example.org"},
                               {"maSMTPServer", "localhost"},
                               {"maSMTPPort", provider.port["smtps"]},
                               {"maSMTPLoginName", "anna"},
                               {"maSMTPPassword", "secret"},
                               {"maUseSMTPSSL", "Y"},
                               {"maUseSMTPTLS", "N"}});
    db.insert("MailObj", {{"moID", 2000},
                          {"moType", 2},
                          {"moMStatus", "N"},
                          {"moSendByID", "Anna@example.org"},  // older databases have both as they were typed
                          {"moToList", "Ben,Ben@example.org"},
                          {"moSubject", "Hello"},
                          {"moTextBody", "Hello"},
                          {"moHTMLBody", "<p>Hello</p>"}});
    db.run("create table texts (text text)");
    db.run("create trigger follow after update on msgStatus begin insert into texts values (new.SendMail); end");
}

QStringList Sending::send(int mail) {
    QProcess program;
    program.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    program.start("./Tasksend", {file, "anna@example.org", QString::number(mail)});
    program.waitForFinished();
    Database db(file);
    QStringList texts;
    for (const Row &row : db.rows("select text from texts")) texts << row[0].toString();
    db.run("delete from texts");
    return texts;
}

void Sending::setMail(const Values &columns) {
    Database db(file);
    for (const auto &[column, value] : columns)
        db.run("update MailObj set " + column + " = :value", {{"value", value}});
}

void Sending::setAccount(const Values &columns) {
    Database db(file);
    for (const auto &[column, value] : columns)
        db.run("update MailAccounts set " + column + " = :value", {{"value", value}});
}

// As Python's own mail reader sees it
QJsonObject Sending::lastMail(const QString &person) {
    const char script[] = R"(
import email, email.policy, json, sys
mail = email.message_from_bytes(sys.stdin.buffer.read(), policy=email.policy.default)
people = lambda name: [[a.display_name, a.addr_spec] for h in mail.get_all(name, []) for a in h.addresses]
print(json.dumps({
    "subject": mail["Subject"], "from": people("From"), "to": people("To"), "cc": people("Cc"),
    "date": str(mail["Date"].datetime), "headers": mail.keys(), "defects": [str(d) for p in mail.walk() for d in p.defects],
    "text": mail.get_body(["plain"]).get_content(), "html": mail.get_body(["html"]).get_content(),
    "files": [[p.get_content_type(), p["Content-Disposition"].params["filename"], p.get_content_disposition(),
               p["Content-ID"] or "", p.get_payload(decode=True).hex()] for p in mail.iter_attachments()]})))";
    QProcess python;
    python.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    python.start("/usr/bin/python3", {"-c", script});
    python.write(provider.mails(person).value(provider.mails(person).size() - 1));
    python.closeWriteChannel();
    python.waitForFinished();
    return QJsonDocument::fromJson(python.readAllStandardOutput()).object();
}

void Sending::arrivesWhole() {
    const QByteArray png = "\x89PNG\r\n\x1a\npicture", pdf = "%PDF-1.4 \xff", mp3 = "ID3\x04",
                     invitation = "BEGIN:VCALENDAR\r\nMETHOD:REPLY\r\n";
    {
        Database db(file);
        const auto add = [&](int id, const char *name, const char *format, const QByteArray &data, int owner = 2000) {
            db.insert("binObj", {{"binID", id},
                                 {"binBelongsToID", owner},
                                 {"binDisplayName", name},
                                 {"binFormatType", format},
                                 {"binData", data}});
        };
        add(2001, "Blüte \"rot\".png", "image/png,png,503,1", png);
        add(2002, "Prüfung 1.3.pdf", "application/pdf,pdf,203,0", pdf);
        add(2003, "KavettaMeetingRequest.ics", "text/calendar,ics,600,0", invitation);
        add(2004, "other.png", "image/png,png,503,1", png, 3000);
        add(2006, "Renamed 31.12.2026", "text/plain,bat,604,0", "Words");
        add(2007, "From a phone", "unknown/binary,bin,900,0", "heif");
        add(2008, "README", "text/plain,bat,604,0", "As it came");
        add(2009, "Price page", "text/html,html,603,0", "<p>1");
        db.update("binObj", {"binID", 2006}, {{"binOrgFileName", "/home/anna/words.txt"}});
        db.update("binObj", {"binID", 2007}, {{"binOrgFileName", "/home/anna/IMG_1.heic"}});
        for (const auto &[id, name, from] : {std::tuple(2005, "Löwe", "/home/anna/music/Löwe.mp3"),
                                             {2010, "From a page", "/home/anna/_tmpKV_Downloaded_.mp3"}})
            db.insert("TrackObj", {{"toID", id},
                                   {"toBelongsToID", 2000},
                                   {"toDisplayName", name},
                                   {"toOrgFileName", from},
                                   {"toFormat", "audio/mpeg,mp3,400,0"},
                                   {"toData", mp3}});
    }
    setAccount({{"maIMAPServer", "localhost"},
                {"maIMAPPort", provider.port["imaps"]},
                {"maIMAPLoginName", "anna"},
                {"maIMAPPassword", "secret"}});
    const QString subject = "Grüße aus Köln " + QString("ö").repeated(800), text = ".\nÜber\n.two";
    const QString images = "<img src=\"cid:2001\"><img src=\"cid:2001\"><img src=\"cid:9\">";
    const QString html = "<p style=\"-qt-block-indent:0; font-family:'Courier New'; font-size:small;\">Ü" + images +
                         "<img src=\"data:image/png;base64," + png.toBase64() + "\">" +
                         "<b style=\"font-family:Arial\">keep; this</b></p>";
    setMail({{"moSubject", subject},
             {"moToList", "Bén Müller,Ben@example.org;Dr. (B) Ben,ben@example.org"},
             {"moTextBody", text},
             {"moHTMLBody", html}});
    QCOMPARE(send(),
             QStringList({"Preparing to send message(s)....", "Sending message....", "OK!!: message has been sent"}));

    const QJsonObject mail = lastMail("ben");
    QCOMPARE(mail["defects"], QJsonValue(QJsonArray()));
    QCOMPARE(mail["subject"].toString().trimmed(), subject);
    QCOMPARE(mail["from"], QJsonValue(QJsonArray{QJsonArray{"Änna", "anna@example.org"}}));
    QCOMPARE(mail["to"], QJsonValue(QJsonArray{QJsonArray{"Bén Müller", "Ben@example.org"},
                                               QJsonArray{"Dr. (B) Ben", "ben@example.org"}}));
    QCOMPARE(mail["text"].toString(), text);
    QCOMPARE(mail["html"].toString(),
             "<p style=\"block-indent:0; font-family:Monospace, Menlo, Monaco, 'DejaVU Sans Mono', Courier; "
             "font-size:9pt;\">Ü" +
                 images + "<img src=\"cid:picture1\">" +
                 "<b style=\"font-family:'DejaVu Sans', Verdana, 'Sans Serif', Sans-Serif\">keep; this</b></p>");
    const auto hex = [](const QByteArray &data) { return QString(data.toHex()); };
    const QJsonArray files{
        QJsonArray{"image/png", "picture1.png", "inline", "<picture1>", hex(png)},
        QJsonArray{"application/pdf", "Prüfung 1.3.pdf", "attachment", "", hex(pdf)},
        QJsonArray{"text/calendar", "KavettaMeetingRequest.ics", "attachment", "", hex(invitation)},
        QJsonArray{"text/plain", "Renamed 31.12.2026.txt", "attachment", "", hex("Words")},
        QJsonArray{"unknown/binary", "From a phone.heic", "attachment", "", hex("heif")},
        QJsonArray{"text/plain", "README", "attachment", "", hex("As it came")},
        QJsonArray{"text/html", "Price page.html", "attachment", "", hex("<p>1")},
        QJsonArray{"image/png", "Blüte \"rot\".png", "inline", "<2001>", hex(png)},
        QJsonArray{"audio/mpeg", "Löwe.mp3", "attachment", "", hex(mp3)},
        QJsonArray{"audio/mpeg", "From a page.mp3", "attachment", "", hex(mp3)},
    };
    for (int i = 0; i < files.size(); ++i) QCOMPARE(mail["files"].toArray().at(i), files[i]);
    QCOMPARE(mail["files"].toArray().size(), files.size());

    // The copy on the server is the same mail; the stored one counts as sent.
    QByteArray arrived = provider.mails("ben").last();
    arrived = arrived.mid(arrived.indexOf('\n') + 1).replace("\r\n", "\n");
    QVERIFY(arrived.contains("method=REPLY"));
    QCOMPARE(provider.mails("anna", "SentByKavetta"), QList<QByteArray>{arrived});
    Database db(file);
    const Row row = db.row("select moMStatus, moDateSend from MailObj");
    QCOMPARE(row[0].toString(), QString("S"));
    QVERIFY(QLocale::c().toDateTime(row[1].toString(), "yyyy_MMM_dd_HH:mm").isValid());
}

void Sending::namesCantAddHeadersOrRecipients() {
    const int before = provider.mails("anna").size();
    setMail({{"moSubject", "Re: x\r\nBcc: anna@example.org"},
             {"moToList", "Boss <anna@example.org>\r\nX-Evil: 1,ben@example.org"}});
    QVERIFY(send().last().startsWith("OK!!:"));
    const QJsonObject mail = lastMail("ben");
    QCOMPARE(mail["to"].toArray().size(), 1);
    QCOMPARE(mail["to"].toArray().first().toArray().last().toString(), QString("ben@example.org"));
    QVERIFY(!mail["headers"].toArray().contains("Bcc") && !mail["headers"].toArray().contains("X-Evil"));
    QCOMPARE(provider.mails("anna").size(), before);
}

void Sending::wordsThatLookEncodedStayAsTheyAre() {
    const QString word = "=?utf-8?q?=41?= is =?\?b?\?=";
    setMail({{"moSubject", word}});
    QVERIFY(send().last().startsWith("OK!!:"));
    QCOMPARE(lastMail("ben")["subject"].toString().trimmed(), word);
}

void Sending::hidesRecipients() {
    const int before = provider.mails("anna").size();
    setMail({{"moCcList", "Hidden,hidden@recipients.invalid;Änna B,anna@example.org"}});
    QVERIFY(send().last().startsWith("OK!!:"));
    const QJsonObject mail = lastMail("ben");
    const QJsonArray sender{QJsonArray{"Änna", "anna@example.org"}};
    QCOMPARE(mail["to"], QJsonValue(sender));
    QCOMPARE(mail["cc"], QJsonValue(sender));
    QCOMPARE(provider.mails("anna").size(), before + 1);
}

void Sending::tellsWhoDidNotGetIt() {
    setMail({{"moToList", "Bob,bob@example.org;Ben,ben@example.org"}, {"moCcList", "Eve,eve@example.org"}});
    const QStringList told = send().last().split('\n');
    QCOMPARE(told.size(), 3);
    QCOMPARE(told[0], "OK!!: message has been sent, but not to everybody");
    QVERIFY2(told[1].startsWith("bob@example.org: No such mailbox"), qPrintable(told[1]));
    QVERIFY2(told[2].startsWith("eve@example.org: "), qPrintable(told[2]));
    QCOMPARE(Database(file).value("select moMStatus from MailObj").toString(), QString("S"));
}

void Sending::needsAllArguments() {
    QCOMPARE(QProcess::execute("./Tasksend", {file, "anna@example.org"}), 1);
    QCOMPARE(QProcess::execute("./Taskrecv", {file}), 1);
    QCOMPARE(send().size(), 3);  // nothing was reported before
}

void Sending::endsWithOneText_data() {
    QTest::addColumn<QString>("table");
    QTest::addColumn<QString>("column");
    QTest::addColumn<QVariant>("value");
    QTest::addColumn<QString>("text");
    const auto row = [](const char *name, const char *table, const char *column, const QVariant &value,
                        const char *text) { QTest::newRow(name) << table << column << value << text; };
    const char onServer[] = "ERROR!!: on connection or recipient ";
    row("no mail", "MailObj", "moID", 1, "ERROR!!: Message to send could not be found anymore");
    row("no account", "MailObj", "moSendByID", "bob@example.org", "ERROR!!: The sender's mail account does not exist");
    row("no address", "MailObj", "moToList", "Ben Miller",
        "ERROR!!: The message could not be prepared: The recipient \"Ben Miller\"");
    row("unknown person", "MailObj", "moToList", "Bob,bob@example.org", onServer);
    row("wrong password", "MailAccounts", "maSMTPPassword", "wrong", onServer);
    row("wrong port", "MailAccounts", "maSMTPPort", 1, onServer);
    row("no encryption there", "MailAccounts", "maSMTPPort", provider.port["smtp"], onServer);
}

void Sending::endsWithOneText() {
    QFETCH(QString, table);
    QFETCH(QString, column);
    QFETCH(QVariant, value);
    QFETCH(QString, text);
    Database(file).run(QString("update %1 set %2 = :value").arg(table, column), {{"value", value}});
    const QStringList texts = send();
    QVERIFY2(texts.last().startsWith(text), qPrintable(texts.last()));
    QCOMPARE(texts.filter("!!:").size(), 1);
    QCOMPARE(Database(file).value("select moMStatus from MailObj").toString(), QString("N"));
}

QTEST_GUILESS_MAIN(Sending)
#include "sending.moc"
