#include "core/ids.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "encryption/encryption.h"
#include "tree/objects.h"
#include "encryption/gnupg.h"
#include "tests/window.h"
#include "tree/tree.h"

// What the user encrypts can be read with the password alone, and only when all of it went well is it replaced.
class Encryption : public QObject, protected Program {
    Q_OBJECT

private slots:
    void onlyThePasswordsOpenIt();
    void sharedPagesStayShared();
    void failuresLoseNothing();

private:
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
    void setPasswords() {
        DialogAnswers answers({"ok"});
        gui().txtPasswdPrivate->setText(" my \"own\" \u4f60 ");
        gui().txtPasswdPublic->setText("ours");
        gui().btnKVSaveEncryptionPasswords->click();
    }
};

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
    setPasswords();
    {
        DialogAnswers answers({"cancel", "ok", "discard", "ok"});
        setOpenObject(gui().stabDocEdit, note);
        gui().txtDocEditor->insertPlainText("to be stored in the clear");
        gui().actionEncryptForSharing->trigger();  // no, stay
        QVERIFY(answers.said[1].contains("Nothing was encrypted"));
        gui().actionEncryptForSharing->trigger();
        QVERIFY(answers.said[3].contains("have been encrypted"));
        QCOMPARE(openObject(gui().stabDocEdit), -1);
    }
    QFile file(database);
    QVERIFY(file.open(QFile::ReadOnly));
    QVERIFY(!file.readAll().contains("Treasure"));
    const auto encrypted = stored();
    {
        DialogAnswers answers({"ok"});
        gui().actionEncryptForPersonalUse->trigger();  // there is nothing left to do
    }
    QCOMPARE(stored(), encrypted);

    {
        DialogAnswers answers({"my \"own\" \u4f60", "ours"});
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
        DialogAnswers answers({"my \"own\" \u4f60", "theirs", "ok", "ok"});
        restart();
        QCOMPARE(read("select docData from DocObj where docID = :id", note), "closed");
        QVERIFY(answers.said.last().contains("could not be decrypted"));
    }
}

void Encryption::sharedPagesStayShared() {
    start();
    addBranch();
    setPasswords();
    {
        DialogAnswers answers({"ok"});
        gui().actionEncryptForSharing->trigger();
    }
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(note));
    KVObject::EditObj(w(), false);
    gui().txtDocEditor->append("and 2 west");
    gui().btnSaveDoc->click();
    gui().actionPDFA4->trigger();
    const int marked = int(strlen("<encrypted>"));
    const auto opened = [&](const char *sql) {
        return GnuPG::decrypt(db().value(sql).toByteArray().mid(marked), "ours");
    };
    QVERIFY(opened("select docData from DocObj where docData like '<enc%' order by docModDate desc, docID desc")
                .value_or("")
                .contains("2 west"));
    QVERIFY(opened("select binData from binObj where binType=210").value_or("").startsWith("%PDF"));
    QVERIFY_EXCEPTION_THROWN(Encrypt::EncryptData(w(), "x", "PasswdDidNotMatch"), Failure);
}

void Encryption::failuresLoseNothing() {
    start();
    setPasswords();
    const QByteArray closed = Encrypt::EncryptData(w(), "Treasure");
    addBranch();
    const auto before = stored();
    const QByteArray path = qgetenv("PATH");
    const QTemporaryDir programs;
    qputenv("PATH", programs.path().toLocal8Bit());
    const QByteArray writesHalf = "#!/bin/sh\nwhile [ \"$1\" != --output ]; do shift; done\necho half > \"$2\"\n";
    for (const QByteArray &gpg : {QByteArray(), writesHalf + "exit 2", writesHalf + "kill -9 $$"}) {
        if (!gpg.isEmpty()) {  // otherwise there is none
            QFile program(programs.filePath("gpg"));
            QVERIFY(program.open(QFile::WriteOnly) && program.write(gpg) > 0);
            program.setPermissions(QFile::ReadOwner | QFile::ExeOwner | QFile::WriteOwner);
        }
        DialogAnswers answers({"ok", "ok"});
        gui().actionEncryptForPersonalUse->trigger();
        QVERIFY(answers.said[0].contains("Not everything could be encrypted"));
        QVERIFY_EXCEPTION_THROWN(Encrypt::EncryptData(w(), "Treasure"), Failure);
        QVERIFY(!Decrypt::DecryptData(w(), closed));
        QVERIFY2(stored() == before, gpg);
        QCOMPARE(QDir(tmpDir()).entryList({"*Encrypt*"}), QStringList());
    }
    qputenv("PATH", path);
    QCOMPARE(Decrypt::DecryptData(w(), closed).value_or(""), "Treasure");
}

JOURNEY(Encryption)
#include "encryption.moc"
