// Mails as real programs write them, and what a person should read of them
#include "mail/message.h"

#include <QtTest>

#include "mail/attachments.h"

// Flattens a mail into one line that a table row can hold. The order is fixed and empty pieces are
// left out, so a mail with nothing in it gives "".
static QString summary(const Message &message) {
    QStringList parts;
    if (!message.text.isEmpty()) parts << "text: " + message.text.trimmed();
    if (!message.html.isEmpty()) parts << "html: " + message.html.trimmed();
    if (!message.calendar.isEmpty()) parts << "calendar: " + message.calendar.trimmed();
    if (message.holdsMail) parts << "a mail";
    // Type and Content-ID stand side by side without a space, so image/jpeg with the ID a1 reads
    // "image/jpega1". Of the data only the first line counts, and the second trimmed() takes off
    // the "\r" that split() leaves on it in a mail with CRLF. The four strings go into one arg()
    // call, so a "%1" in a file name isn't filled by a later one.
    for (const Attachment &file : message.attachments)
        parts << QString("%1 (%2%3): %4")
                     .arg(file.name, file.type, file.contentID, QString(file.data.trimmed().split('\n')[0].trimmed()));
    return parts.join(" | ");
}

// Wraps finished parts, each with its own headers, in a container. The result is a part again, so
// calls can be nested.
static QByteArray multipart(const QByteArray &kind, const QList<QByteArray> &parts) {
    // The boundary comes from the content. A container inside another thus gets a different one,
    // and its end isn't taken for the end of the outer one.
    const QByteArray boundary = "b" + QByteArray::number(qHash(parts.join()));
    QByteArray mail = "Content-Type: multipart/" + kind + "; boundary=" + boundary + "\n\n";
    for (const QByteArray &part : parts) mail += "--" + boundary + "\n" + part + "\n";
    return mail + "--" + boundary + "--\n";
}

class Messages : public QObject {
    Q_OBJECT

private slots:
    // Qt Test runs bodiesAndFiles() once for each row made here. A row must stream its values in
    // the order and with the types of the columns, QByteArray and then QString.
    void bodiesAndFiles_data() {
        QTest::addColumn<QByteArray>("mail");
        QTest::addColumn<QString>("expected");
        const QByteArray text = "Content-Type: text/plain\n\nWords", html = "Content-Type: text/html\n\n<b>Words</b>",
                         footer = "Content-Type: text/plain\n\n1 < 2",
                         calendar = "Content-Type: text/calendar\n\nBEGIN:VCALENDAR",
                         picture =
                             "Content-Type: image/jpeg\nContent-ID: <a1>\nContent-Transfer-Encoding: base64\n\nSlBH";
        const auto row = [](const char *name, const QByteArray &mail, const char *expected) {
            QTest::newRow(name) << mail << QString(expected);
        };
        row("two forms", multipart("alternative", {text, html}), "text: Words | html: <b>Words</b>");
        // Both forms are plain text, and of two equal kinds the later one wins: "1 < 2" is
        // dropped.
        row("the last form", multipart("alternative", {footer, text}), "text: Words");
        row("pieces", multipart("mixed", {text, footer}), "text: Words1 < 2");
        // The footer has to reach a reader of either form, so it is added to both. In the HTML it
        // becomes a paragraph and its "<" is escaped, or it would be read as a tag.
        row("a list adds its footer", multipart("mixed", {multipart("alternative", {text, html}), footer}),
            "text: Words1 < 2 | html: <b>Words</b><p>1 &lt; 2</p>");
        // A file without a name is called after its place in the mail and its type: second part,
        // JPEG, hence "part 2.jpg". The base64 "SlBH" stands for the letters JPG.
        row("picture without a name", multipart("related", {html, picture}),
            "html: <b>Words</b> | part 2.jpg (image/jpega1): JPG");
        row("base64 without its end", "Content-Type: a/b; name=x.y\nContent-Transfer-Encoding: base64\n\nSlBHRQ",
            "x.y (a/b): JPGE");
        // The header promises base64, but the body is plainly words. Decoding it anyway would turn
        // them into rubbish, so they are shown as they are.
        row("text that is no base64", "Content-Transfer-Encoding: base64\n\nSome words only", "text: Some words only");
        row("invitation beside its text", multipart("mixed", {text, calendar}),
            "text: Words | calendar: BEGIN:VCALENDAR");
        // The text of the attached mail, "1 < 2", doesn't mix with that of the outer one and is
        // found only in old.eml. Its calendar and picture are listed as files, and their numbers
        // go on from those of the outer parts instead of beginning at 1.
        row("attached mail",
            multipart("report", {text, "Content-Type: message/delivery-status\n\nFinal-Recipient: rfc822; ann@x.org\n",
                                 "Content-Type: message/rfc822\n\nSubject: old\n" +
                                     multipart("mixed", {footer, calendar, picture})}),
            "text: WordsFinal-Recipient: rfc822; ann@x.org | a mail | old.eml (message/rfc822): Subject: old | part "
            "4.ics (text/calendar): BEGIN:VCALENDAR | "
            "part 5.jpg (image/jpega1): JPG");
        // The boundary x never occurs, so the body itself is what there is to read. It is judged
        // by its content and shown as HTML, not offered as a file a.bat.
        row("container without parts", "Content-Type: multipart/mixed; name=a.bat; boundary=x\n\n<p>Words",
            "html: <p>Words");
        // "Words: and" still looks like a header. "then more" has no colon, so the body begins
        // there.
        row("no empty line after the headers", "Subject: a\nWords: and\nthen more\n", "text: then more");
        row("a kind without its second half", "Content-Type: text\n\nWords", "text: Words");
        row("unknown letters", "Content-Type: text/plain; charset=klingon\n\n\xc3\xa4", "text: \u00e4");
        // These three bytes are the euro sign in UTF-8. As they are valid UTF-8, that counts for
        // more than the charset the header claims.
        row("wrong letters", "Content-Type: text/plain; charset=iso-8859-1\n\n\xe2\x82\xac", "text: \u20ac");
        // A single byte 0x80 is neither ASCII nor valid UTF-8, so it is read as in Windows-1252,
        // where it is the euro sign.
        row("old letters", "Content-Type: text/plain; charset=us-ascii\n\n\x80 5", "text: \u20ac 5");
        // Five ways to write a name: percent-encoded with a charset, as an encoded word, as a bare
        // Latin-1 byte, as two encoded words on folded lines, and with a character that reverses
        // the direction of writing. The last is dropped from the name, so the true ending .sh
        // stays visible.
        row("names of files",
            multipart("mixed",
                      {"Content-Type: a/b; name*=utf-8''%C3%A4.x\n\n1",
                       "Content-Disposition: attachment; filename=\"=?utf-8?B?w6QueQ==?=\"\n\n2",
                       "Content-Disposition: attachment; filename=\"\xe4.z\"\n\n3",
                       "Content-Disposition: attachment; filename=\"=?utf-8?B?w6Q=?=\n =?utf-8?B?LmNzdg==?=\"\n\n5",
                       "Content-Type: a/b; name*=utf-8''fdp%E2%80%AEx.sh\n\n4"}),  // would read "fdphs.x"
            "\u00e4.x (a/b): 1 | \u00e4.y (text/plain): 2 | \u00e4.z (text/plain): 3 | \u00e4.csv (text/plain): 5 | "
            "fdpx.sh (a/b): 4");
        row("nothing", "", "");
    }
    void bodiesAndFiles() {
        QFETCH(QByteArray, mail);
        QFETCH(QString, expected);
        QCOMPARE(summary(readMessage(mail)), expected);
        // The same mail with CRLF must read the same. This comes second because replace() changes
        // mail itself.
        QCOMPARE(summary(readMessage(mail.replace("\n", "\r\n"))), expected);
    }

    void senders_data() {
        QTest::addColumn<QByteArray>("headers");
        QTest::addColumn<QString>("sender");
        const auto row = [](const char *name, const QByteArray &headers, const char *sender) {
            QTest::newRow(name) << headers << QString(sender);
        };
        row("usual", "From: \"Lee, Ann\" <ann@x.org>", "Lee, Ann <ann@x.org>");
        row("as a comment", "From: ann@x.org (Ann)", "Ann <ann@x.org>");
        row("two", "From: ann@x.org, bob@x.org", " <ann@x.org>");
        row("a name that hides an address", "From: =?utf-8?Q?Boss_=3Cboss=40x.org=3E,?= <thief@y.org>",
            "=?utf-8?Q?Boss_=3Cboss=40x.org=3E,?= <thief@y.org>");
        // Here no address stands outside the encoded word, so the decoded text is parsed for one.
        row("all of it encoded", "From: =?utf-8?Q?Ann_=3Cann=40x.org=3E?=", "Ann <ann@x.org>");
        // "Scanner" holds no address, so Sender is asked next; the row below falls back to
        // Return-Path.
        row("only the program", "From: Scanner\nSender: scan@x.org", " <scan@x.org>");
        row("only the envelope", "Return-Path: <ann@x.org>\nSubject: a", " <ann@x.org>");
        row("nobody", "From: MAILER DAEMON <>", " <>");
        // The bytes are U+E000 and U+E001, from the private use area. They are removed and the
        // rest isn't decoded afterwards. The literal is cut before the "0" because a hex escape
        // would swallow that digit too.
        row("letters of one's own between",
            "From: =?utf-8?q?\xee\x80\x80"
            "0\xee\x80\x81?= <a@x.org>",
            "=?utf-8?q?0?= <a@x.org>");
        row("old letters", "From: J\xf6rg <j@x.org>", "J\u00f6rg <j@x.org>");
    }
    void senders() {
        QFETCH(QByteArray, headers);
        QFETCH(QString, sender);
        const Message message = readMessage(headers + "\n\nWords");
        QCOMPARE(QString("%1 <%2>").arg(message.sender.name, message.sender.address), sender);
    }

    void headers() {
        const Message message = readMessage(
            "Subject: Re:=?utf-8?Q?caf=C3?=\n =?utf-8?Q?=A9?= =?klingon?Q?x?=\n 2\nDate: 5 Mar 19 9:03 EST\n"
            "To: Friends: ann@x.org, \"B, C\" <b@x.org>;\nto: c@x.org\nMessage-ID: <A@b>\n\n");
        QCOMPARE(message.subject, "Re:caf\u00e9x 2");
        // A year of two digits, 19, means 2019, and EST is five hours behind UTC: 9:03 becomes
        // 14:03.
        QCOMPARE(message.date.toUTC().toString(Qt::ISODate), "2019-03-05T14:03:00Z");
        QStringList to;
        for (const Address &mailbox : message.to) to << mailbox.name + "," + mailbox.address;
        // The group name "Friends" is no mailbox and is left out, a comma in quotes separates
        // nothing, and a second To header in small letters adds to the first.
        QCOMPARE(to.join(';'), ",ann@x.org;B, C,b@x.org;,c@x.org");
        QCOMPARE(message.messageID, "<A@b>");
        QVERIFY(!readMessage("Date: soon\n\n").date.isValid());
    }

    // The data of an embedded picture doesn't count towards the length at which a text is cut.
    // With 10 words the mail stays whole despite 900,000 letters of base64. With 100,000 words of
    // 11 letters it is cut, but behind the picture, and the whole goes into one attachment.
    void picturesAreNoLetters() {
        const QByteArray picture = "<p>Sea</p><img src=\"data:image/png;base64," + QByteArray(900'000, 'A') + "\">";
        const auto read = [&](int words) {
            return readMessage("Content-Type: text/html\n\n" + picture + QByteArray("<p>word</p>").repeated(words));
        };
        const Message album = read(10), book = read(100'000);
        QVERIFY(album.attachments.isEmpty() && album.html.endsWith("<p>word</p>"));
        QVERIFY(book.attachments.size() == 1 && book.html.startsWith(picture + "<p>word</p>"));
        QVERIFY(book.html.size() < picture.size() + 60'000 && book.html.endsWith("<p>...</p>"));
    }

    // Either too many lines or too many letters make a text too long: the first mail has 60,000
    // line breaks but little else, the second 600,000 letters on one line. What is shown is cut
    // and marked with "...", while the one attachment keeps the whole, also when a short part
    // stands beside it.
    void longTextsAreFiles() {
        const QByteArray lines = "Words" + QByteArray(60'000, '\n') + "end", plain = "Content-Type: text/plain\n\n";
        for (const auto &[mail, whole] :
             {std::pair(plain + lines, lines),
              {plain + QByteArray(600'000, 'x'), QByteArray(600'000, 'x')},
              {multipart("mixed", {plain + "Hello", plain + lines}), lines},
              {"Content-Type: multipart/mixed; boundary=x\n\n" + lines, lines},
              {"Content-Type: text/html\n\n" + lines.repeated(10) + "<br>", lines.repeated(10) + "<br>"}}) {
            const Message message = readMessage(mail);
            QCOMPARE(message.attachments.size(), 1);
            QCOMPARE(message.attachments[0].data.trimmed(), whole);
            const QString shown = message.text + message.html;
            QVERIFY(shown.size() < 60'000 && shown.count('\n') < 50'000 && shown.contains("..."));
        }
        // 20,000 lines of 65 bytes are 1.3 million, far more than the texts above, yet nothing is
        // cut.
        const QByteArray sealed = "-----BEGIN PGP MESSAGE-----\n" + (QByteArray(64, 'x') + '\n').repeated(20'000);
        QCOMPARE(readMessage(plain + sealed).text.toLatin1(), sealed);  // or nobody could open it
    }

    void encodedWords_data() {
        QTest::addColumn<QString>("text");
        QTest::addColumn<QString>("readable");
        const auto row = [](const char *name, const char *text, const char *readable) {
            QTest::newRow(name) << QString(text) << QString(readable);
        };
        row("letter cut in two", "=?UTF-8?B?w4Q=?= =?utf-8?q?pf=C3?=\n =?utf-8?Q?=A4?=", "\u00c4pf\u00e4");
        // Each word has its own base64 padding, so each is decoded by itself before the bytes are
        // joined.
        row("each with its end", "=?utf-8?B?w4Q=?= =?utf-8?B?cGY=?=", "\u00c4pf");
        row("no word", "2 =? 3 \u00e4", "2 =? 3 \u00e4");
        row("unknown letters", "=?klingon?Q?a=C3=A4?= b", "a\u00e4 b");
        row("damaged", "=?utf-8?Q?a", "=?utf-8?Q?a");
    }
    void encodedWords() {
        QFETCH(QString, text);
        QFETCH(QString, readable);
        QCOMPARE(decodeHeader(text), readable);
    }

    void formats_data() {
        QTest::addColumn<QString>("type");
        QTest::addColumn<QString>("name");
        QTest::addColumn<QString>("format");
        const QString any = "application/octet-stream";
        const auto row = [](const QString &type, const QString &name, const QString &format) {
            QTest::newRow(qPrintable(type + " " + name)) << type << name << format;
        };
        // Without a name the ending comes from the type. With one, an ending in the name is kept,
        // as "log" is below.
        row("audio/mpeg", "", "audio/mpeg,mp3,403,1");
        row("text/plain", "notes", "text/plain,txt,604,0");
        row("text/plain", "notes.log", "text/plain,log,604,0");
        row("video/3gpp", "a.3gp", "video/3gpp,3gp,700,0");
        // The type says nothing here, so the ending of the name decides. Only the last one counts,
        // and only if it is known: "Invoice 1.3.pdf" is a PDF, but the ".3" of the next row is no
        // ending.
        row(any, "Invoice 1.3.pdf", "application/pdf,pdf,210,0");
        row(any, "Invoice 1.3", "unknown/binary,bin,900,0");
        row(any, "photo.JPEG", "image/jpeg,jpg,502,1");
        // Nothing stands before the dot, so this is a name and not an ending.
        row(any, ".mp3", "unknown/binary,bin,900,0");
    }
    void formats() {
        QFETCH(QString, type);
        QFETCH(QString, name);
        QFETCH(QString, format);
        QCOMPARE(Received::GetFormatType(type, name).FormatData, format);
    }
};

// Runs without a GUI application, so no display is needed. The .moc file has to be included below
// because the Q_OBJECT class is declared in this source file.
QTEST_GUILESS_MAIN(Messages)
#include "messages.moc"
