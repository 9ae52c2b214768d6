#include "core/ids.h"
#include "core/kinds.h"
#include "core/package_file.h"
#include "core/paths.h"
#include "core/references.h"
#include "core/richtext.h"
#include "editor/images.h"
#include "encryption/encryption.h"
#include "encryption/gnupg.h"
#include "mail/account_page.h"
#include "mail/accounts.h"
#include "mail/mail_pages.h"
#include "tests/mail_provider.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/tree.h"

// What the user encrypts can be read with the password alone, and only when all of it went well is it replaced.
class Encryption : public QObject, protected Program {
    Q_OBJECT

private slots:
    void noWordLiesInTheClear_data();
    void noWordLiesInTheClear();
    void onlyThePasswordsOpenIt();
    void encryptedAgainItHasTheOtherPassword();
    void namesWhatStaysReadable();
    void whatIsSavedAgainKeepsItsPassword();
    void whatWasMadeOfAPageIsAsSecret();
    void aMailOpensWithThePasswordForSharing();
    void whatCameLockedStaysLocked();
    void whatChangesWhileAPasswordIsTypedIsShown();
    void whatOlderVersionsEncryptedOpens();
    void aStrangersMessageHasAnEnd();
    void failuresLoseNothing();

private:
    MailProvider provider;
    QTemporaryDir files;
    int folder, note, picture, mail, movie;

    int add(int type, const Values &columns, int owner) {
        Database db(database);
        return addObject(db, owner, type, "", columns).id;
    }
    void addBranch() {
        folder = add(Entry::Document, {{"docData", "Treasure map"}}, Root::Documents);
        note = add(Entry::Note, {{"docData", "<p>Treasure: 3 steps north</p>"}}, folder);
        picture = add(503, {{"binData", QByteArray("\0Treasure\xff", 10)}}, note);
        mail = add(Entry::Email, {{"moTextBody", "Dear Ann,\nthe Treasure < 3"}, {"moHTMLBody", ""}}, 1);
        movie = add(Entry::Movie, {{"voNotes", "Treasure"}, {"voData", QByteArray("Treasure film")}}, 0);
        const std::pair<int, int> below[] = {{note, Entry::Note}, {mail, Entry::Email}, {movie, Entry::Movie}};
        AddItemToTree(w(), gui().tvKavetta->find(Root::Documents), folder, "Island", Entry::Document);
        for (const auto &[DBID, type] : below) AddItemToTree(w(), gui().tvKavetta->find(folder), DBID, "Below", type);
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(folder));
    }
    QVector<Row> stored() {
        QVector<Row> all;
        for (const Kind &kind : allKinds()) all += db().rows("select * from " + kind.table);
        return all;
    }
    QByteArray read(const char *sql, int DBID) {
        const QByteArray value = db().value(sql, {{"id", DBID}}).toByteArray();
        return Encrypt::isEncrypted(value) ? Decrypt::DecryptData(w(), value).value_or("closed") : "in the clear";
    }
    void setPasswords(const QString &own = " my \"own\" \u4f60 ", const QString &shared = "ours") {
        DialogAnswers answers({"ok"});
        gui().txtPasswdPrivate->setText(own);
        gui().txtPasswdPublic->setText(shared);
        gui().btnKVSaveEncryptionPasswords->click();
    }
};

void Encryption::noWordLiesInTheClear_data() {
    QTest::addColumn<QString>("name");       // of the page
    QTest::addColumn<QString>("create");     // its command for a new object
    QTest::addColumn<QStringList>("asked");  // by that
    QTest::addColumn<QString>("save");       // makes one of what is written on the empty page, too
    QTest::newRow("document") << "stabDocEdit"
                              << "btnCreateNewDocument" << QStringList("Title") << "";
    QTest::newRow("email") << "stabEmailSend"
                           << "btnCreateNewEmail" << QStringList("Title") << "";
    QTest::newRow("contact") << "tabContacts"
                             << "btnCreateNewContact" << QStringList("ann%1@x.org") << "";
    QTest::newRow("appointment") << "stabTIMCreateEdit"
                                 << "btnCreateNewTIM" << QStringList("Title") << "";
    const QString song = files.filePath("song.mp3"), film = files.filePath("film.mp4");
    QTest::newRow("track") << "stabAudioTracks"
                           << "btnCreateNewTrack" << QStringList(song) << "";
    QTest::newRow("film") << "stabMovieStreams"
                          << "btnCreateNewMovie" << QStringList({"1) Movie is on Local hard disk", film}) << "";
    for (const QString &path : {song, film, files.filePath("list.txt")}) {
        QFile file(path);
        QVERIFY(file.open(QFile::WriteOnly) && file.write("Elephant") > 0);
    }
}

// Whatever is written while "Encrypt" is ticked, and however it comes into the database
void Encryption::noWordLiesInTheClear() {
    QFETCH(QString, name);
    QFETCH(QString, create);
    QFETCH(QString, save);
    start();
    Page page;
    for (const Page &each : pages(w()))
        if (each.widget->objectName() == name) page = each;
    const auto press = [&](const QString &button, const QStringList &answers) {
        DialogAnswers dialogs(answers);
        w().findChild<QPushButton *>(button)->click();
    };
    int created = 0;
    const auto asked = [&] {
        QFETCH(QStringList, asked);
        return asked.replaceInStrings("%1", QString::number(++created));
    };
    const auto write = [&](const QString &word) {
        page.editor->moveCursor(QTextCursor::End);
        page.editor->insertPlainText(word);
        page.encrypt->setChecked(true);
    };
    // Also in free pages, in a journal or in a file on its way
    const auto lies = [folder = tmpDir()](const QByteArray &word) {
        QStringList all = {database, database + "-journal"};
        for (QDirIterator file(folder, QDir::Files, QDirIterator::Subdirectories); file.hasNext();) all << file.next();
        return std::any_of(all.begin(), all.end(), [&](const QString &path) {
            QFile file(path);
            return file.open(QFile::ReadOnly) && file.readAll().contains(word);
        });
    };

    if (!save.isEmpty()) {
        write("Aardvark");
        press(save, asked() + QStringList("ok"));  // there are no passwords yet
        QVERIFY(openObject(page.widget) < 0 && page.editor->toPlainText() == "Aardvark" && !lies("Aardvark"));
    }
    setPasswords();
    press(save.isEmpty() ? create : save, asked());
    QCOMPARE(page.encrypt->isChecked(), !save.isEmpty());
    page.encrypt->setChecked(false);
    gui().btnPDFGenerate->click();
    write("Badger");
    w().ImportFiles({files.filePath("list.txt")}, false, false, openObject(page.widget));
    QCOMPARE(db().value("select substr(binData, 1, 11) from binObj where binDisplayName='list.txt'"), "<encrypted>");
    QStringList answers = asked();
    answers.insert(answers.size() - 1, "save");
    press(create, answers);
    QCOMPARE(db().value("select substr(binData, 1, 11) from binObj where binType=210"), "<encrypted>");

    // A crash, before and after it became a secret
    QVERIFY(!page.encrypt->isChecked());
    page.editor->insertPlainText("Caribou");
    QTRY_VERIFY_WITH_TIMEOUT(lies("Caribou"), 20000);
    page.encrypt->setChecked(true);
    QTRY_VERIFY_WITH_TIMEOUT(!lies("Caribou"), 20000);
    const QString crashed = database + ".crashed";
    QFile::remove(crashed);
    QVERIFY(QFile::copy(database, crashed));
    {
        DialogAnswers answers({"save"});
        quit();
    }
    for (const char *word : {"Aardvark", "Badger", "Caribou", "Elephant"}) QVERIFY2(!lies(word), word);
    const Kind &kind = kindOf(page.type);
    QByteArray texts;
    for (const Row &row : db().rows("select " + kind.html + " from " + kind.table + " where " + kind.key + " > 1000"))
        texts += GnuPG::decrypt(row[0].toByteArray().mid(Encrypt::mark.size()), {"my \"own\" \u4f60", "ours"})->plain;
    QCOMPARE(texts.contains("Aardvark"), !save.isEmpty());
    QVERIFY(texts.contains("Badger") && texts.contains("Caribou"));

    QVERIFY(QFile::remove(database) && QFile::rename(crashed, database));
    DialogAnswers passwords({"YES", "my \"own\" \u4f60", "ours", "ok"});
    restart();
    const auto found = gui().tvKavetta->findItems("not saved (restored)", Qt::MatchRecursive | Qt::MatchContains);
    QCOMPARE(found.size(), 1);
    emit gui().tvKavetta->itemDoubleClicked(found.first(), 0);
    QVERIFY(gui().txtDocViewer->toPlainText().contains("Caribou"));
}

void Encryption::onlyThePasswordsOpenIt() {
    start();
    addBranch();
    {
        DialogAnswers answers({"ok", "ok"});
        gui().actionEncryptForSharing->trigger();
        gui().txtPasswdPrivate->setText("mine alone");
        gui().btnKVSaveEncryptionPasswords->click();
        QVERIFY(answers.said[0].contains("needs your encryption passwords"));
        QVERIFY(answers.said[1].contains("Fill in both"));
    }
    {
        DialogAnswers answers({"ok"});
        QVERIFY(turnTo(w(), gui().stabDocEdit, note));
        gui().chkDocEditEncrypt->click();  // before he writes what a crash would take
        QVERIFY(answers.said[0].contains("needs your encryption passwords"));
        QVERIFY(!gui().chkDocEditEncrypt->isChecked());
    }
    setPasswords();
    {
        DialogAnswers answers({"cancel", "discard", "ok"});
        QVERIFY(turnTo(w(), gui().stabDocEdit, note));
        gui().txtDocEditor->insertPlainText("to be stored in the clear");
        gui().actionEncryptForSharing->trigger();  // no, stay
        gui().actionEncryptForSharing->trigger();
        QVERIFY(answers.said[2].contains("have been encrypted"));
        QVERIFY(openObject(gui().stabDocEdit) == note && gui().chkDocEditEncrypt->isChecked());
        QVERIFY(!isChanged(w(), gui().stabDocEdit));
    }
    const auto isReadable = [] {
        QFile file(database);
        return !file.open(QFile::ReadOnly) || file.readAll().contains("Treasure");
    };
    QTRY_VERIFY(!isReadable());  // the copy of what was being written goes soon after
    const auto encrypted = stored();
    {
        DialogAnswers answers({"ok"});
        gui().actionEncryptForSharing->trigger();  // there is nothing left to do
    }
    QCOMPARE(stored(), encrypted);

    {
        DialogAnswers answers({" my \"own\" \u4f60 ", "ours "});  // as he typed them
        restart();
    }
    QCOMPARE(read("select docData from DocObj where docID = :id", note), "<p>Treasure: 3 steps north</p>");
    QCOMPARE(read("select binData from binObj where binID = :id", picture), QByteArray("\0Treasure\xff", 10));
    QCOMPARE(read("select voNotes from VideoObj where voID = :id", movie), "Treasure");
    QCOMPARE(read("select voData from VideoObj where voID = :id", movie), "Treasure film");
    QTextDocument page;
    page.setHtml(read("select moHTMLBody from MailObj where moID = :id", mail));
    QCOMPARE(page.toPlainText(), "Dear Ann,\nthe Treasure < 3");
    {
        DialogAnswers answers({"mine", "my \"own\" \u4f60", "theirs", "", "cancel", "theirs", "ours"});
        restart();
        QVERIFY(answers.said[1].contains("This is not the private"));
        const char *sql = "select docData from DocObj where docID = :id";
        QCOMPARE(read(sql, note), "closed");
        QCOMPARE(read(sql, note), "<p>Treasure: 3 steps north</p>");
        QVERIFY(answers.said.last().contains("This password does not open it"));
        QCOMPARE(read("select binData from binObj where binID = :id", picture), QByteArray("\0Treasure\xff", 10));
    }
}

void Encryption::encryptedAgainItHasTheOtherPassword() {
    start();
    addBranch();
    setPasswords("old", "ours");
    const int contact = add(Entry::Contact, {{"mcNickName", "Ann"}, {"mcNotes", "Treasure"}}, Root::Contacts);
    const int first = add(Entry::TimeItem, {{"timHTMLBody", "<p>Treasure</p>"}}, 0);
    db().run("update TIMObj set timProjectID=timID");
    add(Entry::TimeItem, {{"timHTMLBody", "<p>Treasure</p>"}, {"timProjectID", first}}, 0);
    const int other = add(Entry::TimeItem, {{"timHTMLBody", "<p>Map</p>"}, {"timProjectID", 0}}, 0);
    AddItemToTree(w(), gui().tvKavetta->find(folder), contact, "Ann", Entry::Contact);
    for (const int item : {first, other})
        AddItemToTree(w(), gui().tvKavetta->find(folder), item, "Trip", Entry::TimeItem);

    const auto closed = [&] {
        QVector<QByteArray> values;
        for (const Row &row : stored())
            for (const QVariant &value : row)
                if (Encrypt::isEncrypted(value.toByteArray())) values << value.toByteArray().mid(Encrypt::mark.size());
        return values;
    };
    const auto opened = [&](const QString &password) {
        const auto all = closed();
        return int(std::count_if(all.begin(), all.end(),
                                 [&](const QByteArray &value) { return GnuPG::decrypt(value, {password}); }));
    };
    const auto encrypt = [&](QAction *command) {
        DialogAnswers answers({"ok"});
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(folder));
        command->trigger();
        return answers.said[0];
    };
    encrypt(gui().actionEncryptForPersonalUse);
    const int all = closed().size();
    QCOMPARE(opened("old"), all);
    setPasswords("new", "ours now");
    const struct {
        QAction *command;
        QString password, before;
    } cases[] = {{gui().actionEncryptForPersonalUse, "new", "old"}, {gui().actionEncryptForSharing, "ours now", "new"}};
    for (const auto &[command, password, before] : cases) {
        QVERIFY(encrypt(command).contains("have been encrypted"));
        QCOMPARE(closed().size(), all);
        QCOMPARE(opened(password), all);
        QCOMPARE(opened(before), 0);
    }
    QCOMPARE(db().value("select count(distinct timHTMLBody) from TIMObj"), 2);  // the days still go together
    QCOMPARE(read("select binData from binObj where binID = :id", picture), QByteArray("\0Treasure\xff", 10));
    QCOMPARE(db().value("select moTextBody=moHTMLBody from MailObj"), 1);

    setPasswords("third", "everybody's");
    {
        DialogAnswers answers({"third", "everybody's"});
        restart();
    }
    db().run("update VideoObj set voDisplayName='Film'");
    const auto locked = stored();
    const QString said = encrypt(gui().actionEncryptForPersonalUse);
    QVERIFY2(said.contains("keep their old password") && said.contains("Film"), qPrintable(said));
    QVERIFY(stored() == locked);

    // GnuPG fails in the middle: each has one of the two, and those with the old one are named.
    w().PasswdsOfOthers << "ours now";
    const QByteArray path = qgetenv("PATH");
    const QTemporaryDir programs;
    writeFile(programs.filePath("gpg"),
              "#!/bin/sh\necho >>$0.runs\n[ $(/usr/bin/wc -l <$0.runs) -lt 9 ] && exec /usr/bin/gpg \"$@\"\nexit 2");
    QFile::setPermissions(programs.filePath("gpg"), QFile::ReadOwner | QFile::ExeOwner);
    qputenv("PATH", programs.path().toLocal8Bit());
    const QString failure = encrypt(gui().actionEncryptForPersonalUse);
    qputenv("PATH", path);
    QVERIFY2(failure.contains("Not everything could be encrypted"), qPrintable(failure));
    QVERIFY(opened("third") > 0 && opened("ours now") > 0);
    QCOMPARE(opened("third") + opened("ours now"), all);

    // A package is for others, also when the folder around it is not.
    const int songs = add(Entry::Package, {{"binData", Encrypt::EncryptData("Songs", "ours now")}}, 0);
    AddItemToTree(w(), gui().tvKavetta->find(folder), songs, "Songs", Entry::Package);
    encrypt(gui().actionEncryptForPersonalUse);
    const QByteArray packed = db().value("select binData from binObj where binID=:id", {{"id", songs}}).toByteArray();
    QCOMPARE(Encrypt::passwordOf(w(), packed), "everybody's");

    // So is one that was only copied into the folder before it was filed elsewhere.
    const int films = add(Entry::Package, {{"binData", Encrypt::EncryptData("Films", "everybody's")}}, folder);
    encrypt(gui().actionEncryptForPersonalUse);
    const QByteArray filed = db().value("select binData from binObj where binID=:id", {{"id", films}}).toByteArray();
    QCOMPARE(Encrypt::passwordOf(w(), filed), "everybody's");
}

void Encryption::namesWhatStaysReadable() {
    start();
    setPasswords();
    const QByteArray invitation =
        "BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nSEQUENCE:2\r\nDESCRIPTION:Treasure\r\n  Island\r\nEND:VEVENT\r\n";
    const auto day = [&](int project) {
        return add(Entry::TimeItem,
                   {{"timTextBody", "Treasure"},
                    {"timHTMLBody", "<p>Treasure</p>"},
                    {"timProjectID", project},
                    {"timData", invitation}},
                   0);
    };
    const int first = day(0);
    db().run("update TIMObj set timProjectID = timID");
    const int second = day(first), radio = add(Entry::RadioStream, {{"orsNotes", "Songs"}}, 0);
    const auto encrypt = [&](int DBID) {
        DialogAnswers answers({"ok"});
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(DBID));
        gui().actionEncryptForPersonalUse->trigger();
        return answers.said[0];
    };
    AddItemToTree(w(), gui().tvKavetta->find(Root::TimeItems), first, "Trip", Entry::TimeItem);
    AddItemToTree(w(), gui().tvKavetta->find(first), second, "Trip, second day", Entry::TimeItem);
    AddItemToTree(w(), gui().tvKavetta->find(first), radio, "Radio One", Entry::RadioStream);
    const QString all = encrypt(first), none = encrypt(radio);
    QVERIFY2(all.contains("All but these") && all.contains("Radio One") && !all.contains("Trip"), qPrintable(all));
    QVERIFY2(none.contains("Nothing was encrypted") && none.contains("Radio One"), qPrintable(none));
    QCOMPARE(db().value("select count(distinct timHTMLBody) from TIMObj"), 1);  // the days still go together
    QCOMPARE(read("select timHTMLBody from TIMObj where timID = :id", second), "<p>Treasure</p>");
    QCOMPARE(db().value("select timData from TIMObj").toByteArray(),
             "BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nSEQUENCE:2\r\nEND:VEVENT\r\n");
    QFile file(database);
    QVERIFY(file.open(QFile::ReadOnly) && !file.readAll().contains("Treasure"));

    const QString sealed = GnuPG::encrypt("3 steps north", "theirs");
    const int letter = add(Entry::Email, {{"moDisplayName", "Map"}, {"moTextBody", sealed}, {"moHTMLBody", ""}}, 1);
    AddItemToTree(w(), gui().tvKavetta->find(first), letter, "Map", Entry::Email);
    for (const char *own : {"first", "second"}) {
        setPasswords(own);
        const QString said = encrypt(letter);
        QVERIFY2(said.contains("have been encrypted") && said.contains("came with") && said.contains("Map"),
                 qPrintable(said));
    }
    w().PasswdsOfOthers << "theirs";
    QVERIFY(Mail::GetMailDataOnly(w(), letter).contains("north"));
}

void Encryption::whatIsSavedAgainKeepsItsPassword() {
    start();
    addBranch();
    setPasswords();
    const int contact = add(Entry::Contact, {{"mcNickName", "Ann"}, {"mcMailAddress", "a@b.org"}}, Root::Contacts);
    const int meeting = add(Entry::TimeItem, {{"timStartDate", "20300102"}, {"timEndDate", "20300102"}}, 0);
    AddItemToTree(w(), gui().tvKavetta->find(folder), contact, "Ann", Entry::Contact);
    {
        DialogAnswers answers({"ok"});
        gui().actionEncryptForSharing->trigger();
    }
    db().run("update TIMObj set timHTMLBody=:html", {{"html", Encrypt::EncryptText("<p>At noon</p>", "ours")}});
    const struct {
        int DBID, type;
        QTextEdit *editor;
        QPushButton *save;
        const char *stored;
    } pages[] = {
        {note, Entry::Note, gui().txtDocEditor, gui().btnSaveDoc, "select docData from DocObj where docID=:id"},
        {mail, Entry::Email, gui().txtEmailEditor, gui().btnSaveEmail, "select moHTMLBody from MailObj where moID=:id"},
        {contact, Entry::Contact, gui().txtContactsEditor, gui().btnSaveContact,
         "select mcNotes from MailContacts where mcID=:id"},
        {meeting, Entry::TimeItem, gui().txtTIMEditor, gui().btnSaveTIM,
         "select timHTMLBody from TIMObj where timID=:id"},
        {movie, Entry::Movie, gui().txtMovieNotes, gui().btnSaveMovie, "select voNotes from VideoObj where voID=:id"},
    };
    const auto opened = [](const QByteArray &stored) {
        const auto value = GnuPG::decrypt(stored.mid(Encrypt::mark.size()), {"ours"});
        return value ? value->plain : "closed";
    };
    setPasswords("for what comes", "from now on");
    for (const auto &page : pages) {
        page.type == Entry::Email ? void(Mail::GetMailDataForEdit(w(), page.DBID, false))
                                  : KVObject::GetDataForViewOrPlay(w(), page.type, page.DBID);
        if (page.type == Entry::Note) KVObject::EditObj(w(), false);
        page.editor->append("and 2 west");
        page.save->click();
        const QByteArray stored = db().value(page.stored, {{"id", page.DBID}}).toByteArray();
        QVERIFY2(opened(stored).contains("2 west"), page.stored);
    }
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(note));
    KVObject::EditObj(w(), false);
    gui().actionPDFA4->trigger();
    QVERIFY(opened(db().value("select binData from binObj where binType=210").toByteArray()).startsWith("%PDF"));
    QVERIFY_EXCEPTION_THROWN(Encrypt::EncryptData("x", "PasswdDidNotMatch"), Failure);

    // A tick that was taken away by mistake: nothing can be read before the user saves it so.
    gui().chkDocEditEncrypt->setChecked(false);
    gui().txtDocEditor->append("Dingo");
    const auto unsaved = [&] {
        return db().hasTable("UnsavedText") ? db().value("select utHTML from UnsavedText").toByteArray() : "";
    };
    QTRY_VERIFY_WITH_TIMEOUT(Encrypt::isEncrypted(unsaved()), 20000);
    QVERIFY(opened(unsaved()).contains("Dingo"));
}

void Encryption::whatWasMadeOfAPageIsAsSecret() {
    start();
    addBranch();
    setPasswords();
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(note));
    KVObject::EditObj(w(), false);
    gui().actionPDFA4->trigger();
    const int pdf = itemId(gui().tvKavetta->currentItem());
    const int other = add(210, {{"binBelongsToID", Root::Images}, {"binData", "%PDF of a bank"}}, note);
    AddItemToTree(w(), gui().tvKavetta->find(note), other, "Bank.pdf", 210);
    const auto data = [&](int DBID) {
        return db().value("select binData from binObj where binID = :id", {{"id", DBID}}).toByteArray();
    };
    const QByteArray pages = data(pdf);
    QVERIFY(pages.startsWith("%PDF"));
    const auto save = [&](bool encrypted) {
        gui().chkDocEditEncrypt->setChecked(encrypted);
        gui().btnSaveDoc->click();
    };
    const auto move = [&](int from, int to) {
        db().run("update DocObj set docID = :to where docID = :from", {{"from", from}, {"to", to}});
    };
    move(note, -note);
    {
        DialogAnswers answers({"ok"});  // its row is gone, so nothing has changed
        save(true);
    }
    QVERIFY(!Encrypt::isEncrypted(data(picture)) && data(pdf) == pages);
    move(-note, note);
    save(true);
    QCOMPARE(read("select binData from binObj where binID = :id", pdf), pages);
    QVERIFY(Encrypt::isEncrypted(data(picture)) && !Encrypt::isEncrypted(data(other)));
    {
        DialogAnswers answers({"no", "yes"});
        save(false);
        QVERIFY(answers.said[0].contains("Below.pdf") && !answers.said[0].contains("Bank"));
        QVERIFY(Encrypt::isEncrypted(data(pdf)));
        save(true);
        save(false);
    }
    QCOMPARE(data(pdf), pages);
    QCOMPARE(data(picture), QByteArray("\0Treasure\xff", 10));
    save(false);  // asks no more
}

void Encryption::aMailOpensWithThePasswordForSharing() {
    const QString address = "anna@example.org";
    const auto startWithAccount = [&] {
        start();
        Database db(database);
        Account account = *readAccount(db, addAccount(db, address));
        account.smtp = {"localhost", provider.port["smtps"], "anna", "secret"};
        account.smtpSSL = true;
        account.smtpTLS = false;
        account.imap = {"localhost", provider.port["imaps"], "anna", "secret"};
        saveAccount(db, account);
        DB::ReadInMailAccounts(w());
    };
    const auto pictureOf = [](QColor color) {
        QImage image(8, 8, QImage::Format_RGB32);
        image.fill(color);
        QBuffer png;
        image.save(&png, "PNG");
        return png.data();
    };
    const auto addFile = [&](int type, const QString &name, const QString &format, const QByteArray &data, int owner) {
        const Values columns = type == 403 ? Values{{"toFormat", format}, {"toData", data}, {"toOrgFileName", name}}
                                           : Values{{"binFormatType", format}, {"binData", data}};
        Database db(database);
        const Object file = addObject(db, owner, type, name, columns);
        showNew(w(), file, {});
        return file.id;
    };

    startWithAccount();
    setPasswords();
    {
        DialogAnswers answers({"Treasure"});
        gui().actionNewEmail->trigger();
    }
    const int draft = openObject(gui().stabEmailSend);
    addFile(604, "map.txt", "text/plain,txt,604,0", "3 steps north", draft);
    const int red = addFile(503, "red.png", "image/png,png,503,1", pictureOf(Qt::red), draft),
              blue = addFile(503, "blue.png", "image/png,png,503,1", pictureOf(Qt::blue), draft);
    addFile(403, "song.mp3", "audio/mpeg,mp3,403,1", "la la", draft);
    addFile(604, "diary.txt", "text/plain,txt,604,0", Encrypt::EncryptData("Dear diary", w().PasswdPrivate), draft);
    gui().txtEmailEditor->setHtml(
        QString("<p>Look here</p><img src=\"cid:%1\"><img src=\"cid:%2\">").arg(blue).arg(red));
    gui().txtEmailSendTo->setText(address);
    gui().chkEmailSendEncrypt->setChecked(true);
    gui().btnSendEmail->click();
    QTRY_VERIFY_WITH_TIMEOUT(!w().SendMailStatTimer.isActive(), 30000);
    QCOMPARE(db().value("select SendMail from msgStatus").toString(), "OK!!: message has been sent");
    for (const QByteArray &sent : provider.mails("anna"))
        for (const char *secret : {"Look here", "3 steps", "la la", "Dear", "iVBOR"}) QVERIFY(!sent.contains(secret));

    // Somebody else, who has passwords of her own and was told that one
    startWithAccount();
    w().PasswdPrivate = "hers";
    gui().btnReceiveMail->click();
    QTRY_VERIFY_WITH_TIMEOUT(!w().RecvMailStatTimer.isActive(), 30000);
    const int mail = db().value("select moID from MailObj").toInt();
    QVERIFY(mail > 0);
    DialogAnswers answers({"their", "ours"});  // once, for the mail and all its files
    KVObject::GetDataForViewOrPlay(w(), 503,
                                   db().value("select binID from binObj where binDisplayName='red.png'").toInt());
    QCOMPARE(gui().lblImageView->pixmap(Qt::ReturnByValue).toImage().pixelColor(0, 0), QColor(Qt::red));
    KVObject::GetDataForViewOrPlay(w(), Entry::Email, mail);
    QVERIFY(gui().txtEmailViewer->toPlainText().startsWith("Look here"));
    static_cast<RichText *>(gui().txtEmailViewer->document())->waitForPictures();
    QVector<QColor> shown;
    for (const int id : namedIn(gui().txtEmailViewer->toHtml()))
        shown << qvariant_cast<QImage>(gui().txtEmailViewer->document()->resource(QTextDocument::ImageResource,
                                                                                  QUrl("cid:" + QString::number(id))))
                     .pixelColor(0, 0);
    QCOMPARE(shown, QVector<QColor>({Qt::blue, Qt::red}));
    const auto data = [&](const char *sql) { return Decrypt::DecryptData(w(), db().value(sql).toByteArray()); };
    QCOMPARE(data("select binData from binObj where binDisplayName='map.txt'").value_or(""), "3 steps north");
    QCOMPARE(data("select binData from binObj where binDisplayName='diary.txt'").value_or(""), "Dear diary");
    QCOMPARE(data("select toData from TrackObj").value_or(""), "la la");
}

// A thief with a copy of a private file sends it, and the answer would bring it back with the password for sharing.
void Encryption::whatCameLockedStaysLocked() {
    start();
    setPasswords();
    addBranch();
    const QByteArray stolen = Encrypt::EncryptData("Dear diary", w().PasswdPrivate);
    setPasswords("a new one");
    const int file = add(604, {{"binBelongsToID", mail}, {"binSize", stolen.size()}, {"binData", stolen}}, mail);
    const auto data = [&] { return db().value("select binData from binObj where binID=:id", {{"id", file}}); };
    const auto receive = [&](const QByteArray &closed) {
        db().run("update binObj set binData=:data, binSize=:size where binID=:id",
                 {{"data", closed}, {"size", closed.size()}, {"id", file}});
    };
    {
        DialogAnswers answers({"no", "ok", "no", "ok"});
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(mail));
        gui().actionEncryptForSharing->trigger();  // which would open it for him, too
        QCOMPARE(data().toByteArray(), stolen);
        gui().actionEncryptForPersonalUse->trigger();
        QVERIFY(data().toByteArray() != stolen);
        QVERIFY(!Encrypt::EncryptForOthers(w(), mail));

        w().PasswdsOfOthers << "theirs";
        receive(Encrypt::EncryptData("Hello", "theirs"));
        gui().actionEncryptForPersonalUse->trigger();
        QVERIFY(Encrypt::isPrivate(w(), Encrypt::passwordOf(w(), data().toByteArray())));
        QVERIFY(Encrypt::EncryptForOthers(w(), mail));  // nobody has stolen that
        receive(stolen);
    }
    {
        DialogAnswers answers({"no", "yes"});
        QVERIFY(!Encrypt::EncryptForOthers(w(), mail));
        QCOMPARE(data().toByteArray(), stolen);
        QVERIFY(Encrypt::EncryptForOthers(w(), mail));
        QCOMPARE(Encrypt::passwordOf(w(), data().toByteArray()), w().PasswdPublic);
    }

    {
        const QString package = files.filePath("package");
        db().run("update binObj set binData=:data where binID=:id", {{"data", stolen}, {"id", file}});
        writePackage(package, {{{file, 604, 0, "Papers", {}}, false}}, database);
        DialogAnswers answers({"no", "yes"});
        QVERIFY(!Encrypt::EncryptForOthers(w(), package, "ours"));
        QVERIFY(Encrypt::EncryptForOthers(w(), package, "ours"));
    }

    // What was locked here is packed without a question.
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(note));
    KVObject::EditObj(w(), false);
    gui().chkDocEditEncrypt->setChecked(true);
    gui().actionPDFA4->trigger();
    const int picture = add(503, {{"binSize", 4}, {"binData", "tiny"}}, Root::New);
    Image::EncryptImage(w(), picture);
    const QString own = files.filePath("own");
    writePackage(own,
                 {{{itemId(gui().tvKavetta->currentItem()), 210, 0, "Diary", {}}, false},
                  {{picture, 503, 0, "Photo", {}}, false}},
                 database);
    QVERIFY(Encrypt::EncryptForOthers(w(), own, "ours"));

    // So are his own words, but not when he got them back in somebody else's package.
    const QByteArray words = Encrypt::EncryptText("<p>Dear diary</p>", w().PasswdPrivate).toUtf8();
    int diary = add(Entry::Document, {{"docData", words}}, Root::Documents);
    for (const bool isOwn : {true, false}) {
        const QString given = files.filePath(isOwn ? "given" : "returned");
        writePackage(given, {{{diary, Entry::Document, 0, "Diary", {}}, false}}, database);
        diary = copyFromPackage(database, given)[0].id;
        DialogAnswers answers(isOwn ? QStringList() : QStringList("no"));
        QCOMPARE(Encrypt::EncryptForOthers(w(), given, "ours"), isOwn);
    }

    const QString page = Encrypt::EncryptText("<p>Dear diary</p>", w().PasswdPrivate);
    const int letter = add(Entry::Email, {{"moMStatus", "R"}, {"moSendByID", "eve@x.org"}, {"moHTMLBody", page}}, 1);
    DialogAnswers refusal({"no"});
    Mail::Reply(w(), letter);
    QCOMPARE(db().value("select max(moID) from MailObj").toInt(), letter);
}

// They compressed what they encrypted, whatever its size, and told nothing about the pictures of a text.
void Encryption::whatOlderVersionsEncryptedOpens() {
    start();
    setPasswords();
    const auto encrypted = [](const QByteArray &plain) {
        QProcess gpg;
        gpg.start("gpg", {"--no-options", "--no-keyring", "--batch", "--pinentry-mode", "loopback", "--passphrase",
                          "ours", "--armor", "-o", "-", "-c"});
        gpg.write(plain);
        gpg.closeWriteChannel();
        gpg.waitForFinished();
        return Encrypt::mark + gpg.readAllStandardOutput();
    };
    const QByteArray scan(40'000'000, 'x'), closed = encrypted(scan);
    QVERIFY(Decrypt::DecryptData(w(), closed) == scan);
    {
        DialogAnswers answers({"ok"});  // no text is so long
        QVERIFY(!Decrypt::DecryptText(w(), 0, closed));
        QVERIFY(answers.said[0].contains("fill the memory"));
    }
    const int elsewhere = add(503, {{"binData", "x"}}, Root::New);
    const QString html = QString("<p>Map <img src=\"cid:%1\" /></p>").arg(elsewhere);
    const int page = add(Entry::Document, {{"docData", encrypted(html.toUtf8())}}, Root::Documents);
    const auto shown = [&](int DBID) {
        const QByteArray stored =
            db().value("select docData from DocObj where docID=:id", {{"id", DBID}}).toByteArray();
        return shownIn(Decrypt::DecryptText(w(), DBID, stored)->html);
    };
    QCOMPARE(shown(page), QVector<int>{elsewhere});
    const QString package = files.filePath("older");
    QFile::remove(package);
    writePackage(package, {{{page, Entry::Document, 0, "Map", {}}, false}}, database);
    QCOMPARE(shown(copyFromPackage(database, package)[0].id), QVector<int>());  // it could be anybody's picture

    const int list = add(Entry::Playlist, {{"binData", encrypted("Audio: Song,Audio,1006;")}}, Root::New);
    AddItemToTree(w(), nullptr, list, "Evening", Entry::Playlist);
    KVObject::GetDataForViewOrPlay(w(), Entry::Playlist, list);
    QCOMPARE(gui().lstPlaylist->count(), 1);
    gui().btnSavePlaylist->click();
    QCOMPARE(db().value("select typeof(binData) || substr(binData, 1, 11) from binObj where binID=:id", {{"id", list}}),
             "text<encrypted>");
}

void Encryption::whatChangesWhileAPasswordIsTypedIsShown() {
    start();
    setPasswords();
    const QString before = Encrypt::EncryptText("<p>Tuesday</p>", "theirs"),
                  after = Encrypt::EncryptText("<p>Friday</p>", "theirs");
    const int meeting = add(Entry::Document, {{"docData", before}}, Root::Documents);
    QTimer elsewhere;
    elsewhere.callOnTimeout([&] {
        if (!QApplication::activeModalWidget()) return;
        elsewhere.stop();
        db().update("DocObj", {"docID", meeting}, {{"docData", after}});
    });
    elsewhere.start(0);
    DialogAnswers answers({"theirs"});
    QVERIFY(turnTo(w(), gui().stabDocEdit, meeting));
    showAnew(w());
    QCOMPARE(gui().txtDocEditor->toPlainText(), QString("Friday"));
}

// Each of its passwords takes GnuPG a fifth of a second.
void Encryption::aStrangersMessageHasAnEnd() {
    start();
    setPasswords();
    for (const int passwords : {500, 20'000}) {
        const QByteArray all = QByteArray::fromHex("c30e040903030102030405060708ff01").repeated(passwords).toBase64();
        QByteArray message = Encrypt::mark + "-----BEGIN PGP MESSAGE-----\n\n";
        for (int i = 0; i < all.size(); i += 64) message += all.mid(i, 64) + '\n';
        message += "-----END PGP MESSAGE-----\n";
        QElapsedTimer time;
        time.start();
        DialogAnswers answers({"no"});
        QVERIFY(!Decrypt::DecryptText(w(), 0, message));
        QVERIFY(answers.said[0].contains("unusually long"));
        QVERIFY2(time.elapsed() < 8000, qPrintable(QString::number(time.elapsed())));

        // Nor do many of them, which an answer would bring back
        const int answer = add(Entry::Email, {}, 1);
        for (const char *name : {"1.dat", "2.dat", "3.dat"})
            add(604, {{"binDisplayName", name}, {"binSize", message.size()}, {"binData", message}}, answer);
        time.restart();
        try {
            Encrypt::EncryptForOthers(w(), answer);
            QFAIL("It would go out.");
        } catch (const Failure &failure) {
            QVERIFY2(failure.html.contains("1.dat"), qPrintable(failure.html));
        }
        QVERIFY2(time.elapsed() < 6000, qPrintable(QString::number(time.elapsed())));
    }
}

void Encryption::failuresLoseNothing() {
    start();
    setPasswords();
    const QByteArray closed = Encrypt::EncryptData("Treasure", w().PasswdPrivate);
    addBranch();
    const auto before = stored();
    const QByteArray path = qgetenv("PATH");
    const QTemporaryDir programs;
    qputenv("PATH", programs.path().toLocal8Bit());
    const QByteArray writesHalf = "#!/bin/sh\necho half\n";
    const int longestPause = std::exchange(GnuPG::longestPause, 300);
    for (const QByteArray &gpg :
         {QByteArray(), writesHalf + "exit 2", writesHalf + "kill -9 $$", writesHalf + "exec /bin/sleep 60"}) {
        if (!gpg.isEmpty()) {  // otherwise there is none
            QFile program(programs.filePath("gpg"));
            QVERIFY(program.open(QFile::WriteOnly) && program.write(gpg) > 0);
            program.setPermissions(QFile::ReadOwner | QFile::ExeOwner | QFile::WriteOwner);
        }
        DialogAnswers answers({"ok", gpg.contains("sleep") ? "no" : "ok"});  // not longer
        gui().actionEncryptForPersonalUse->trigger();
        QVERIFY(answers.said[0].contains("Not everything could be encrypted"));
        QVERIFY_EXCEPTION_THROWN(Encrypt::EncryptData("Treasure", w().PasswdPrivate), Failure);
        QVERIFY(!Decrypt::DecryptData(w(), closed));
        QVERIFY2(stored() == before, gpg);
        QCOMPARE(QDir(tmpDir()).entryList({"*Encrypt*"}), QStringList());
    }

    {
        QFile program(programs.filePath("gpg"));
        QVERIFY(program.open(QFile::WriteOnly | QFile::Truncate));
        program.write("#!/bin/sh\n/bin/sleep 4\nexec /usr/bin/gpg \"$@\"");
        program.close();
        DialogAnswers answers({"yes"});  // on a slow computer
        QCOMPARE(Decrypt::DecryptData(w(), closed).value_or(""), "Treasure");
    }

    // After the text and one file of a page the disk is full.
    add(604, {{"binData", "Treasure"}}, note);
    const auto twoFiles = stored();
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(note));
    KVObject::EditObj(w(), false);
    QFile program(programs.filePath("gpg"));
    QVERIFY(program.open(QFile::WriteOnly | QFile::Truncate));
    program.write(
        "#!/bin/sh\necho >>$0.runs\n[ $(/usr/bin/wc -l <$0.runs) -lt 3 ] && exec /usr/bin/gpg \"$@\"\nexit 2");
    program.close();
    {
        DialogAnswers answers({"ok"});
        gui().chkDocEditEncrypt->setChecked(true);
        gui().btnSaveDoc->click();
    }
    QVERIFY(QFileInfo(programs.filePath("gpg.runs")).size() >= 3);  // one more for the copy of unsaved words
    QVERIFY(stored() == twoFiles);
    qputenv("PATH", path);
    GnuPG::longestPause = longestPause;
    QCOMPARE(Decrypt::DecryptData(w(), closed).value_or(""), "Treasure");
}

JOURNEY(Encryption)
#include "encryption.moc"
