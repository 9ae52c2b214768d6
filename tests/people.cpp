/*
 * Checks how people are read, named and stored: addresses and lists of them, contacts in the
 * database, cards from phones, and mail accounts with their passwords. Functions with a "_data"
 * partner get their input and the expected text from its rows; the others carry their cases with
 * them. Results are mostly flattened into text with "|" between the parts, so that one comparison
 * covers a whole person. Before each test init() makes a new empty database, so no test may count
 * on rows of another. The folder for settings lies in a temporary place from the start, and the
 * test of passwords moves it for a while and puts it back.
 */
#include <QTextCodec>
#include <QtTest>

#include "core/names.h"
#include "core/richtext.h"
#include "core/schema.h"
#include "core/secrets.h"
#include "mail/accounts.h"
#include "mail/addresses.h"
#include "mail/contacts.h"
#include "mail/vcard_reader.h"

class People : public QObject {
    Q_OBJECT

    QTemporaryDir folder;
    // Path of the database, which a test opens itself; init() has just made it anew.
    QString file;

    // One line per person, "name|address". An empty list gives an empty text, which is how the
    // rows below say that nobody was found.
    static QString shown(const QVector<Address> &people) {
        QStringList lines;
        for (const Address &person : people) lines << person.name + "|" + person.address;
        return lines.join("\n");
    }

private slots:
    // Set before any test runs, so that what is kept beside the database goes into the temporary
    // folder and the user's own settings stay as they are.
    void initTestCase() { qputenv("XDG_CONFIG_HOME", QFile::encodeName(folder.path())); }
    // Qt calls this before each test function and before each of its rows. The old file is removed
    // first, because the path stays the same.
    void init() {
        file = folder.filePath("Notes.db");
        QFile::remove(file);
        createEmptyDatabase(file);
    }

    void tellsMailAddresses() {
        for (const char *good : {"ann@x.org", "o'brien+news@mail.x-y.org", "jürgen@müller.de"})
            QVERIFY2(isMailAddress(good), good);
        // The whole text must be one address: names, brackets, separators and blanks around it are
        // refused, and so is a domain without a dot or with an empty part. The line break at the
        // end is a case of its own, because "$" in a pattern also matches before it.
        for (const char *bad : {"", "ann", "ann@", "@x.org", "ann@localhost", "ann@x.", "ann@.org", "ann@x..org",
                                "a@b@x.org", "ann@x.org,", "ann;bob@x.org", "\"ann\"@x.org", "Ann <ann@x.org>",
                                "ann lee@x.org", "ann@x.org\n", "Example: ann@x.org"})
            QVERIFY2(!isMailAddress(bad), bad);
    }

    void readsLists_data() {
        QTest::addColumn<QString>("list");
        QTest::addColumn<QString>("people");
        // The list as it is written again after reading; it may differ from the first column,
        // since reading tidies it.
        QTest::addColumn<QString>("written");
        QTest::newRow("two") << "Ann,ann@x.org;Bob Lee,bob@x.org"
                             << "Ann|ann@x.org\nBob Lee|bob@x.org"
                             << "Ann,ann@x.org;Bob Lee,bob@x.org";
        // Stray quotes, a leading comma and empty entries vanish. An address without a name gets
        // the part before the "@" as its name, with the dot kept: "bob.lee".
        QTest::newRow("other forms") << "',Ann <ann@x.org>;bob.lee@x.org;;'"
                                     << "Ann |ann@x.org\nbob.lee|bob.lee@x.org"
                                     << "Ann ,ann@x.org;bob.lee,bob.lee@x.org";
        // "a@b." is dropped, while "b@c" passes with the name "a". So this reader is more lenient
        // than isMailAddress(), which refuses a domain without a dot.
        QTest::newRow("four characters are none") << "a@b.;a,b@c"
                                                  << "a|b@c"
                                                  << "a,b@c";
        // The last comma divides name and address; those before it are part of the name and are
        // taken out: "Lee, Ann" becomes "Lee Ann".
        QTest::newRow("a comma in a name loses nobody") << "Lee, Ann,ann@x.org;Bob,bob@x.org"
                                                        << "Lee Ann|ann@x.org\nBob|bob@x.org"
                                                        << "Lee Ann,ann@x.org;Bob,bob@x.org";
        // Names are decoded after the list has been split, so the ";" hidden as =3B divides
        // nobody. It is left out on writing, where it would: "A;B" becomes "AB". With an unknown
        // character set the byte C4 is read as "Ä".
        QTest::newRow("encoded") << "=?utf-8?B?w4RwZmVs?=,a@x.org;=?x-none?Q?=C4?=,b@x.org;=?utf-8?Q?A=3BB?=,c@x.org"
                                 << "Äpfel|a@x.org\n\u00c4|b@x.org\nA;B|c@x.org"
                                 << "Äpfel,a@x.org;Ä,b@x.org;AB,c@x.org";
    }
    void readsLists() {
        QFETCH(QString, list);
        QTEST(shown(readAddresses(list)), "people");
        // Reads anew and writes, so a name that could break the list shows up here even when the
        // reading was right.
        QTEST(writeAddresses(readAddresses(list)), "written");
    }

    void readsWhatIsTyped_data() {
        QTest::addColumn<QString>("text");
        QTest::addColumn<QString>("people");
        // Blanks around it go, the address gets small letters, and the name is made of the part
        // before the "@" with the dot turned into a blank, in the letters as typed.
        QTest::newRow("bare") << " Ann.Lee@X.org "
                              << "Ann Lee|ann.lee@x.org";
        QTest::newRow("known contact") << "Ann, ann@x.org"
                                       << "Ann|ann@x.org";
        QTest::newRow("its name is its address") << "ann@x.org, ann@x.org"
                                                 << "ann|ann@x.org";
        QTest::newRow("from another program") << "\"Lee, Ann\" <ann@x.org>, bob@x.org;"
                                              << "Lee Ann|ann@x.org\nbob|bob@x.org";
        // 400,000 characters without a single address. The answer is nobody, and it has to come
        // within the time that a test may take.
        QTest::newRow("nobody, very often") << QString("a,").repeated(200'000) << "";
        for (const char *refused : {"", "Ann", "ann@localhost", "ann@x.org, bob@", "ann@x.org, Bob"})
            QTest::newRow(refused) << refused << "";
    }
    void readsWhatIsTyped() {
        QFETCH(QString, text);
        QTEST(shown(typedAddresses(text)), "people");
    }

    void findsContactsByAddress() {
        Database db(file);
        // Name and address are tidied before they are stored, as the separators of lists would
        // break them later. The phone number keeps its blanks.
        const Object added = AddContact(db, {.NickName = " Lee, Ann;", .MailAddress = " Ann@X.org ", .Phone = " 1 "});
        QCOMPARE(added.name, "Lee Ann");
        // The six flags are joined into one text in the order of the query: only the fourth, for
        // time items, and the fifth, for mails, are "Y". The image is a blob even though none was
        // given.
        QCOMPARE(db.row("select mcType, mcBelongsToID, mcNickName, mcMailAddress, mcPhone, mcIsBlocked || "
                        "mcCanInsertDocs || mcCanInsertTracks || mcCanInsertTIM || mcCanSendEmail || mcCanSendChats, "
                        "typeof(mcImage) from MailContacts where mcID = :id",
                        {{"id", added.id}}),
                 (Row{1, 1, "Lee Ann", "ann@x.org", " 1 ", "NNNYYN", "blob"}));
        db.run("update MailContacts set mcMailAddress = 'ANN@x.org', mcNickName = 'Ann; Lee'");  // by an older program
        // Letters and blanks differ both in the question and in the row, so both sides must be
        // made alike. The name is tidied on reading as well, since the row has it with a ";".
        const auto found = GetContactByEmailAddress(db, " aNN@x.org");
        QVERIFY(found && found->DBID == added.id);
        QCOMPARE(found->NickName, "Ann Lee");
        // The end of a stored address is no match; only the whole one counts.
        QVERIFY(!GetContactByEmailAddress(db, "nn@x.org"));
    }

    void peopleOfOneNameAreToldApart() {
        Database db(file);
        // "peter" and "Peter" count as one name, so neither is enough alone. Maria and Carlo share
        // an address, and there the name given with it decides.
        const std::pair<const char *, const char *> contacts[] = {{"peter", "p@one.org"},
                                                                  {"Peter", "p@two.org"},
                                                                  {"Zoe", "zoe@x.org"},
                                                                  {"Maria", "rossi@x.org"},
                                                                  {"Carlo", "rossi@x.org"}};
        for (const auto &[name, address] : contacts) AddContact(db, {.NickName = name, .MailAddress = address});
        AddContact(db, {.NickName = "Eve", .MailAddress = "eve@x.org", .Notes = autoAdded});
        const AddressBook book(db);
        // A name alone is shown only if it points to one known person. Eve, whose notes say that
        // she was added automatically, keeps her address beside the name. Of a Zoe at an address
        // that isn't in the book only the address is shown.
        const std::pair<Address, QString> cases[] = {{{"", "P@one.org"}, "peter <P@one.org>"},
                                                     {{"", "zoe@x.org"}, "Zoe"},
                                                     {{"", "eve@x.org"}, "Eve <eve@x.org>"},
                                                     {{"Carlo", "rossi@x.org"}, "Carlo"},
                                                     {{"Zoe", "new@x.org"}, "new@x.org"}};
        for (const auto &[person, shown] : cases) QCOMPARE(book.shownName(person), shown);
        QVERIFY(book.needsAddress({"Peter", "zoe@x.org"}));  // as a mail calls her
    }

    void noNameHidesTheAddress() {
        // These blanks aren't ordinary spaces, yet they show nothing. 150 of them would push the
        // address out of sight.
        const QString address = "m@evil.example", blanks(150, QChar(0x2800));
        // Blanks at the end go, and so do angle brackets in the name, so that just one address
        // stands in them. If the name is the address itself, or nothing is left of it, the address
        // stands alone.
        const std::pair<QString, QString> cases[] = {{"Ben Boss" + blanks, "Ben Boss <m@evil.example>"},
                                                     {"Ben <ben@x.org>", "Ben ben@x.org <m@evil.example>"},
                                                     {"M@evil.example", address},
                                                     {blanks, address}};
        for (const auto &[name, shown] : cases) QCOMPARE(withAddress(name, address), shown);
        QCOMPARE(withAddress("Bank", "it@myb\u0430nk.com"), "Bank <it@xn--mybnk-6ve.com>");  // no "a"
        // Both parts are far too long. The result stays below 100 characters, and the end of the
        // domain survives, as that tells whose address it is.
        const QString longest = withAddress(QString(999, 'x'), "ben@x.org." + QString(999, 'x') + ".example");
        QVERIFY(longest.size() < 100 && longest.endsWith(".example>"));
    }

    void readsCardsOfPhones() {
        const QByteArray photo(99, 'x');  // no "=" at the end of its text
        // 99 bytes make 132 characters. The first card has them folded after 60, with a blank that
        // belongs to the folding and not to the data; the second has them in one piece, ended by
        // an empty line.
        const QByteArray base64 = photo.toBase64();
        const auto people = readCards(
            "BEGIN:VCARD\r\nVERSION:3.0\r\nN:M\\;ller;Jürgen;von;;\r\nFN:Jürgen von M\\;ller\r\n"
            "ORG:A & B <Ltd>;Sales\r\nitem1.EMAIL;type=INTERNET;type=pref:Jm@X.org\r\n"
            "TEL;type=CELL;type=VOICE:+49 1\r\nTEL;type=CELL:+49 2\r\nURL:http\\://x.org/?TYPE=1&a=a very \r\n  long "
            "one\r\n"
            "PHOTO;ENCODING=b;TYPE=JPEG:" +
            base64.left(60) + "\r\n " + base64.mid(60) +
            "\r\nTITLE:Boss\r\nEND:VCARD\r\n"
            "BEGIN:VCARD\nVERSION:2.1\nN;CHARSET=ISO-8859-1;ENCODING=QUOTED-PRINTABLE:M=FCller;=\nAnn;;;\n"
            "PHOTO;ENCODING=BASE64;JPEG:" +
            base64 +
            "\n\nEND:VCARD\n"
            "BEGIN:VCARD\nFN:Bob\nEND:VCARD\nBEGIN:VCARD\nFN:Eve\nEMAIL:a,b@x.org\nTEL:1\nEND:VCARD\n"
            "BEGIN:VCARD\nTEL:1\nEND:VCARD\n");
        // One for each BEGIN and END, including the last card, which has nothing but a number.
        QCOMPARE(people.size(), 5);
        // The first of the two numbers is taken. An escaped "\;" is a character of the name and
        // divides no parts, and "von" goes before the last name.
        QCOMPARE(people[0].NickName + "|" + people[0].FirstName + "|" + people[0].LastName + "|" + people[0].Phone +
                     "|" + people[0].MailAddress,
                 "Jürgen von M;ller|Jürgen|von M;ller|+49 1|Jm@X.org");
        // The notes are HTML, so "&", "<" and ">" from the card are escaped. They hold both
        // numbers, while the field for the phone has room for one.
        QCOMPARE(QString::fromUtf8(people[0].Notes),
                 "<b>Jürgen von M;ller</b><br>Jürgen von M;ller<br>Jm@X.org<br>http://x.org/?TYPE=1&amp;a=a very  long "
                 "one<br><b>Mobile:</b>+49 1<br><b>Mobile:</b>+49 2<br><b>Organisation:</b> A &amp; B "
                 "&lt;Ltd&gt;;Sales<br><b>Title:</b> Boss<br>");
        QCOMPARE(people[0].Image, photo);
        // The name goes on in the next line after a "=" at the end. Without a mail address one is
        // made of the name, with a dot for the blank, under a domain that can't exist.
        QCOMPARE(people[1].NickName + "|" + people[1].MailAddress, "Ann Müller|Ann.Müller@no-address.invalid");
        QCOMPARE(people[1].Image, photo);
        QCOMPARE(people[2].MailAddress, "Bob@no-address.invalid");
        QCOMPARE(people[3].MailAddress, "Eve@no-address.invalid");
        // With neither name nor address, the number has to serve as the name.
        QCOMPARE(people[4].NickName, "1");
    }

    void readsCardsOfAllKinds_data() {
        QTest::addColumn<QByteArray>("card");
        QTest::addColumn<QString>("person");  // name, phone, address and notes
        // Puts the lines between a beginning and an end in small letters, which must be understood
        // as well as capitals.
        const auto row = [](const char *name, const QByteArray &lines, const char *person) {
            QTest::newRow(name) << "begin:vcard\n" + lines + "\nend:vcard\n" << QString(person);
        };
        row("small letters", "fn:Ann\ntel;type=home,pref:1\nemail:a@x.org", "Ann|1|a@x.org|Ann\na@x.org\nPrivate: 1");
        // The note names no character set, and its byte isn't valid UTF-8; still it must come out
        // as "ö".
        row("old letters", "FN;CHARSET=ISO-8859-1:J\xf6rg\nNOTE:K\xf6ln",
            "J\u00f6rg||J\u00f6rg@no-address.invalid|J\u00f6rg\nNote: K\u00f6ln");
        // The folding falls between the two bytes of "ö", so lines have to be joined before they
        // are decoded.
        row("a letter cut in two", "FN:J\xc3\n \xb6rg", "J\u00f6rg||J\u00f6rg@no-address.invalid|J\u00f6rg");
        // Empty parts of the address are skipped. A fax number goes into the notes alone, which is
        // why the part for the phone is empty.
        row("what has no field",
            "FN:Ann\nEMAIL:a@x.org\nADR;TYPE=\"home\":;;1 Main St;Berlin;;10115;Germany\nBDAY:1980-02-03\n"
            "NOTE:Likes\\ntea\\; and\\, milk\nX-SPOUSE:Bob\nTEL;WORK;FAX:2\nREV:5",
            "Ann||a@x.org|Ann\na@x.org\nAddress (home): 1 Main St, Berlin, 10115, Germany\nBirthday: 1980-02-03\n"
            "Note: Likes\ntea; and, milk\nSpouse: Bob\nPhone (work, fax): 2");
        // A label belongs to the line with the same prefix, "item1" or "item2", and replaces the
        // usual caption. The signs around "Anniversary" are taken off.
        row("labels of the user",
            "FN:Ann\nEMAIL:a@x.org\nitem1.TEL:3\nitem1.X-ABLabel:Boat\nitem2.X-ABDATE:2001-05-06\n"
            "item2.X-ABLabel:_$!<Anniversary>!$_",
            "Ann|3|a@x.org|Ann\na@x.org\nBoat: 3\nDate (Anniversary): 2001-05-06");
        // PREF=1 wins although it comes second; the notes keep the order of the card. "tel:" is no
        // part of the number.
        row("version 4",
            "FN:Ann\nEMAIL;PREF=2:b@x.org\nEMAIL;PREF=1:a@x.org\nTEL;VALUE=uri;TYPE=\"voice,cell\":tel:+49-1",
            "Ann|+49-1|a@x.org|Ann\nb@x.org\na@x.org\nMobile:+49-1");
        // Lines that lack the blank of a folded one are added to the note before them, and the
        // empty line is left out.
        row("lines that nobody marked", "FN:Ann\nEMAIL:a@x.org\nNOTE:One\ntwo, at 5 pm\n\nthree",
            "Ann||a@x.org|Ann\na@x.org\nNote: One\ntwo, at 5 pm\nthree");
        row("an apostrophe", "N:O'Hara;Ann;;;\nFN:Ann O'Hara\nEMAIL:a@x.org",
            "Ann O'Hara||a@x.org|Ann O'Hara\nAnn O'Hara\na@x.org");
        // The caption comes from the card too. It must be escaped like the value, or the tag would
        // become a picture in the notes instead of words.
        row("tags in a caption", "FN:Ann\nEMAIL:a@x.org\nX-INFO;TYPE=\"<img src='cid:1006'>\":hello",
            "Ann||a@x.org|Ann\na@x.org\nInfo (<img src='cid:1006'>): hello");
        // The parts of the name are all empty, so the company gives the name, without the ";" at
        // its end.
        row("only a company", "N:;;;;\nORG:Rail Inc.;\nTEL:4",
            "Rail Inc.|4|Rail.Inc.@no-address.invalid|Phone:4\n"
            "Organisation: Rail Inc.");
    }
    void readsCardsOfAllKinds() {
        QFETCH(QByteArray, card);
        QFETCH(QString, person);
        const auto people = readCards(card);
        QCOMPARE(people.size(), 1);
        const ContactRecord &it = people[0];
        QString notes = wordsOf(QString::fromUtf8(it.Notes)).trimmed();
        QCOMPARE(it.NickName + "|" + it.Phone + "|" + it.MailAddress + "|" + notes, person);
        // replace() changes the card itself, so from here on its lines end in "\r" alone, also in
        // the two checks below.
        QCOMPARE(readCards(card.replace("\n", "\r"))[0].Notes, it.Notes);
        if (person.contains("tea")) {
            QCOMPARE(readCards(QTextCodec::codecForName("UTF-16")->fromUnicode(card))[0].Notes, it.Notes);
            // A card within a card: the outer one, the one inside it and the one that follows make
            // three.
            QCOMPARE(readCards("begin:vcard\nfn:Boss\nagent:\n" + card + "tel:9\nend:vcard\n" + card).size(), 3);
        }
    }

    void keepsServerPasswordsSealed() {
        Database db(file);
        const int id = addAccount(db, "ann@x.org");
        auto account = readAccount(db, id);
        // What a new account starts with: encryption for both servers, and the part before the "@"
        // as its name.
        QVERIFY(account && account->smtpSSL && account->pop3SSL && account->nickName == "ann");
        account->smtp = {"smtp.x.org", 587, "ann", "s3cret"};
        account->imap = {"imap.x.org", 993, "ann", "t0psecret"};
        account->address = " Ann@X.org";
        account->isDefault = true;
        const int other = addAccount(db, "bob@x.org");
        // Marks both accounts as the default. Saving one as such has to take the mark from the
        // other, so that a single one is left.
        db.run("update MailAccounts set maIsDefault = 'Y'");
        QVERIFY(saveAccount(db, *account));
        QVERIFY(!readAccount(db, other)->isDefault);
        account = findAccount(db, "ANN@x.org");
        QVERIFY(account && account->id == id && account->usesIMAP() && account->isDefault);
        QCOMPARE(account->smtp.password + account->imap.password, "s3crett0psecret");
        // Neither password may be found in the file as it was typed, while readAccount() above
        // gives both back.
        const QString stored = db.value("select maSMTPPassword || maIMAPPassword from MailAccounts").toString();
        QVERIFY(!stored.contains("s3cret") && !stored.contains("t0psecret"));

        // Someone who can write to the database changes only the server. The password is bound to
        // the server that it was entered for, so it comes back empty.
        db.run("update MailAccounts set maSMTPServer = 'smtp.thief.org' where maID = :id", {{"id", id}});
        QCOMPARE(readAccount(db, id)->smtp.password, "");  // he shan't get it
        db.run("update MailAccounts set maSMTPServer = 'smtp.x.org' where maID = :id", {{"id", id}});

        // On another computer they can't be read. It keeps its own, and leaves the others to the first one.
        qputenv("XDG_CONFIG_HOME", QFile::encodeName(folder.filePath("other")));
        auto elsewhere = readAccount(db, id);
        QCOMPARE(elsewhere->smtp.password, "");
        elsewhere->nickName = "Ann";
        // First saved with the empty password that was read, which must not wipe out the sealed
        // one of the first computer; then with a new one, which is kept beside it.
        QVERIFY(saveAccount(db, *elsewhere));
        elsewhere->smtp.password = "n3w";
        QVERIFY(saveAccount(db, *elsewhere));
        QCOMPARE(readAccount(db, id)->smtp.password, "n3w");
        // Back on the first computer its own passwords are read again, untouched by "n3w".
        qputenv("XDG_CONFIG_HOME", QFile::encodeName(folder.path()));
        account = readAccount(db, id);
        QCOMPARE(account->smtp.password + account->imap.password, "s3crett0psecret");

        removeAccount(db, id);
        // Saving an account that has been removed fails; it doesn't bring the account back.
        QVERIFY(!saveAccount(db, *account));
    }
};

QTEST_GUILESS_MAIN(People)
#include "people.moc"
