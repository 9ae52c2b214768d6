#include <QBuffer>

#include "core/kinds.h"
#include "core/paths.h"
#include "mail/accounts.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "tests/careless_server.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/tree.h"

class Reading;
using Act = std::function<void(Reading &, int letter)>;
Q_DECLARE_METATYPE(Act)

// Whoever reads an object gets it as the user has it by now, wherever he works on it
class Reading : public QObject, protected Program {
    Q_OBJECT
private slots:
    void takesWhatIsNewer_data();
    void takesWhatIsNewer();
    void keepsWhatWasSent_data();
    void keepsWhatWasSent();
    void followsAFileToItsNewType();
    void writesToCorrectedAddresses_data();
    void writesToCorrectedAddresses();

private:
    void openTextsOutside() {
        gui().cbxOSEnvAppFileExtRelation->addItem(".txt -> /bin/true");
        gui().btnOSEnvApply->click();
    }
    int add(int parent, int type, const QString &name, const QByteArray &data) {
        Database file = db();
        const Object object = SaveBinData(file, parent, name, name, type, "", data);
        file.update("binObj", {"binID", object.id}, {{"binBelongsToID", parent}});
        showNew(w(), object, {});
        return object.id;
    }
    void choose(int DBID) { gui().tvKavetta->goTo(gui().tvKavetta->find(DBID)); }
    QStringList filesOf(int DBID) { return QDir(tmpDir()).entryList({QString("_tmpKV_%1_*").arg(DBID)}, QDir::Files); }
    QString openOutside(int DBID) {  // gives the new file, or else the one that was there
        const QStringList before = filesOf(DBID);
        choose(DBID);
        gui().actionView->trigger();
        QStringList files = filesOf(DBID);
        if (files != before)
            for (const QString &file : before) files.removeAll(file);
        return tmpDir() + files.value(0);
    }
    void write(const QString &path, const QByteArray &bytes) {  // as the other program does
        QFile file(path);
        QVERIFY(file.open(QFile::WriteOnly | QFile::Truncate) && file.write(bytes) == bytes.size());
    }
    QByteArray data(int DBID) {
        return db().value("select binData from binObj where binID=:id", {{"id", DBID}}).toByteArray();
    }
};

void Reading::takesWhatIsNewer_data() {
    QTest::addColumn<Act>("read");
    QTest::addColumn<QStringList>("answers");
    QTest::newRow("sent") << Act([](Reading &test, int letter) {
        test.gui().btnSendEmail->click();
        QVERIFY(Mail::isOnItsWay(test.w(), letter));
        QTRY_VERIFY_WITH_TIMEOUT(!test.w().SendMailStatTimer.isActive(), 30000);
    }) << QStringList{"save"};
    QTest::newRow("pasted") << Act([](Reading &test, int letter) {
        test.choose(letter);
        test.gui().actionCopy->trigger();
        test.choose(Root::Documents);
        test.gui().actionPaste->trigger();
    }) << QStringList{"save"};
    QTest::newRow("answered") << Act([](Reading &test, int letter) {
        test.choose(letter);
        test.gui().actionEmailReply->trigger();
    }) << QStringList{"save"};
    QTest::newRow("added to another letter") << Act([](Reading &test, int letter) {
        Mail::CreateNewEmail(test.w(), {.subject = "Next"});
        test.choose(letter);
        test.gui().actionAddAsEmailAttachment->trigger();
    }) << QStringList{"save"};
    QTest::newRow("packed") << Act([](Reading &test, int letter) {
        test.gui().btnNewPackage->click();
        test.choose(letter);
        test.gui().tvPackager->add(*test.gui().tvKavetta);
        test.gui().btnPackagerSave->click();
    }) << QStringList{"For Ben", "save", "secret", "ok"};
    static const QTemporaryDir folder;
    QTest::newRow("exported") << Act([](Reading &test, int letter) {
        test.choose(letter);
        test.gui().actionExport->trigger();
    }) << QStringList{"save", "ok", folder.path(), "ok"};
    QTest::newRow("copied with the database")
        << Act([](Reading &test, int) { test.gui().actionMakeDBDist->trigger(); }) << QStringList{"yes", "save", "ok"};
}

void Reading::takesWhatIsNewer() {
    QFETCH(Act, read);
    QFETCH(QStringList, answers);
    CarelessServer server;
    start();
    {
        Database file = db();
        Account me = *readAccount(file, addAccount(file, "me@example.org"));
        me.smtp = {"127.0.0.1", server.serverPort(), "me", "secret"};
        QVERIFY(saveAccount(file, me));
    }
    restart();
    openTextsOutside();
    const int letter = Mail::CreateNewEmail(w(), {.subject = "Offer", .to = {{"Ann", "ann@x.org"}}});
    QBuffer wide;
    QImage(40, 20, QImage::Format_RGB32).save(&wide, "PNG");
    const int offer = add(letter, 600, "offer.txt", "100"), photo = add(letter, 503, "photo.png", wide.data());

    const QString outside = openOutside(offer);
    w().WatchDirTimer.stop();  // which would come too late
    write(outside, "999");
    turnTo(w(), gui().tabImages, photo);
    gui().btnImageRotate->click();
    showPage(w(), gui().stabEmailSend);
    {
        DialogAnswers dialogs(answers);
        read(*this, letter);
    }
    const auto stored = db().rows(
        "select binDisplayName, binData from binObj where binDisplayName like '%offer.txt' or binDisplayName like "
        "'%photo.png'");
    QVERIFY(stored.size() >= 2);
    for (const Row &file : stored) {
        const QImage picture = QImage::fromData(file[1].toByteArray());
        if (picture.isNull())
            QCOMPARE(file[1].toByteArray(), QByteArray("999"));
        else
            QCOMPARE(picture.size(), QSize(20, 40));
    }
}

void Reading::keepsWhatWasSent_data() {
    QTest::addColumn<QString>("status");
    for (const char *status : {"N", "S", "R"}) QTest::newRow(status) << status;
}

void Reading::keepsWhatWasSent() {
    QFETCH(QString, status);
    start();
    openTextsOutside();
    const int letter = Mail::CreateNewEmail(w(), {.subject = "Offer"}), offer = add(letter, 600, "offer.txt", "100");
    const QString outside = openOutside(offer);
    db().update("MailObj", {"moID", letter}, {{"moMStatus", status}});
    w().WatchDirTimer.start(60);
    const auto newest = [&] {
        return db().value("select max(binID) from binObj where binDisplayName = 'offer.txt'").toInt();
    };
    write(outside, "200");
    QTRY_COMPARE(data(newest()), QByteArray("200"));
    const int changed = newest();
    QCOMPARE(changed == offer, status == "N");
    if (changed != offer) QCOMPARE(itemId(gui().tvKavetta->find(changed)->parent()), int(Root::New));

    // Once more, by another name: other programs have one file of each object.
    KVObject::Rename(w(), changed, "price.txt");
    const auto open = [] { return QDir(tmpDir()).entryList({"_tmpKV_*"}, QDir::Files); };
    const QStringList before = open();
    choose(changed);
    gui().actionView->trigger();
    QCOMPARE(open(), before);
    write(outside, "300");
    QTRY_COMPARE(data(changed), QByteArray("300"));
    const QString again = openOutside(offer);
    QCOMPARE(again == outside, status == "N");
    QFile file(again);
    QVERIFY(file.open(QFile::ReadOnly));
    QCOMPARE(file.readAll(), data(offer));
    QCOMPARE(data(offer), QByteArray(status == "N" ? "300" : "100"));
}

void Reading::followsAFileToItsNewType() {
    start();
    openTextsOutside();
    const int file = add(Root::New, 600, "song.txt", "la");
    const QString outside = openOutside(file);
    choose(file);
    {
        DialogAnswers answers({"ok", "audio, mp3"});
        gui().actionChangeDataType->trigger();
    }
    w().WatchDirTimer.start(60);
    write(outside, "la la");
    QTRY_COMPARE(db().value("select toData from TrackObj").toByteArray(), QByteArray("la la"));
}

void Reading::writesToCorrectedAddresses_data() {
    QTest::addColumn<bool>("isTyped");
    QTest::newRow("typed") << true;
    QTest::newRow("chosen in the tree") << false;
}

void Reading::writesToCorrectedAddresses() {
    QFETCH(bool, isTyped);
    start();
    Database file = db();
    const Object ann = AddContact(file, {.NickName = "Ann", .MailAddress = "ann@old.org"});
    showMade(w(), ann, "_folder.png");
    fillAgain(w(), {Entry::Contact});
    Mail::CreateNewEmail(w(), {.subject = "Offer"});
    turnTo(w(), gui().tabContacts, ann.id);
    gui().txtContactsMailAddress->setText("ann@new.org");
    showPage(w(), gui().stabEmailSend);
    DialogAnswers answers({"save"});
    if (isTyped) {
        gui().txtEmailSendTo->setText("Ann");
        QTest::keyClick(gui().txtEmailSendTo, Qt::Key_Return);
    } else {
        choose(ann.id);
        gui().actionInvite->trigger();
    }
    QCOMPARE(w().ComboBox2List(gui().cbxEmailSendTo), "Ann,ann@new.org");
}

JOURNEY(Reading)
#include "reading.moc"
