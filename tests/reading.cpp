#include <QBuffer>

#include "core/kinds.h"
#include "core/paths.h"
#include "mail/accounts.h"
#include "mail/mail_pages.h"
#include "tests/careless_server.h"
#include "tests/window.h"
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

private:
    int add(int parent, int type, const QString &name, const QByteArray &data) {
        Database file = db();
        const Object object = SaveBinData(file, parent, name, name, type, "", data);
        file.update("binObj", {"binID", object.id}, {{"binBelongsToID", parent}});
        showNew(w(), object, {});
        return object.id;
    }
    void choose(int DBID) { gui().tvKavetta->goTo(gui().tvKavetta->find(DBID)); }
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
    gui().cbxOSEnvAppFileExtRelation->addItem(".txt -> /bin/true");
    gui().btnOSEnvApply->click();
    const int letter = Mail::CreateNewEmail(w(), {.subject = "Offer", .to = {{"Ann", "ann@x.org"}}});
    QBuffer wide;
    QImage(40, 20, QImage::Format_RGB32).save(&wide, "PNG");
    const int offer = add(letter, 600, "offer.txt", "100"), photo = add(letter, 503, "photo.png", wide.data());

    choose(offer);
    gui().actionView->trigger();
    QFile outside(tmpDir() + QDir(tmpDir()).entryList({QString("_tmpKV_%1_*").arg(offer)}).value(0));
    w().WatchDirTimer.stop();  // which would come too late
    QVERIFY(outside.open(QFile::WriteOnly | QFile::Truncate) && outside.write("999"));
    outside.close();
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

JOURNEY(Reading)
#include "reading.moc"
