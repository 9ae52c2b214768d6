// What a big database costs, beside sqlite3 doing the same work in the same run.
#include <unistd.h>

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QBuffer>
#include <QCalendarWidget>
#include <QElapsedTimer>
#include <QProcess>
#include <QRandomGenerator>
#include <QTemporaryDir>
#include <functional>

#include "core/kinds.h"
#include "core/package_file.h"
#include "core/richtext.h"
#include "core/schema.h"
#include "core/tree_rows.h"
#include "encryption/gnupg.h"
#include "mail/contact_page.h"
#include "mail/imap.h"
#include "mail/mail_pages.h"
#include "mail/mime.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "packages/packager.h"
#include "planning/time_page.h"
#include "tests/dialogs.h"
#include "tests/mail_provider.h"
#include "transfer/merge_package.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/search.h"
#include "tree/stored_tree.h"
#include "tree/tree.h"

static double milliseconds(const std::function<void()> &work) {
    QElapsedTimer timer;
    timer.start();
    work();
    return timer.nsecsElapsed() / 1e6;
}

// The longest time for which the window doesn't look at what the user does. Waiting for him doesn't count.
static double longestWait(const std::function<void()> &work) {
    QObject watch;
    QElapsedTimer busy;
    double longest = 0;
    const auto look = [&] {
        if (busy.isValid()) longest = qMax(longest, busy.nsecsElapsed() / 1e6);
        busy.start();
    };
    const auto *events = QAbstractEventDispatcher::instance();
    QObject::connect(events, &QAbstractEventDispatcher::awake, &watch, look);
    QObject::connect(events, &QAbstractEventDispatcher::aboutToBlock, &watch, [&] {
        look();
        busy.invalidate();
    });
    busy.start();
    work();
    look();
    return longest;
}

static void print(const char *what, double time) { printf("%-50s %9.1f ms\n", what, time); }

static void sqlite3(const QString &file, const QString &input, const QString &output,
                    const QStringList &commands = {}) {
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    if (!input.isEmpty()) process.setStandardInputFile(input);
    if (!output.isEmpty()) process.setStandardOutputFile(output);
    process.start("sqlite3", QStringList{"-cmd", ".timeout 20000", file} + commands);  // Kavetta may still be saving
    if (!process.waitForFinished(-1) || process.exitCode() != 0) qFatal("sqlite3 failed");
}

// 100,000 objects in folders of folders, with the icons that they usually have
static void fill(const QString &file) {
    const QStringList icons = {"_document.png", "_image.png", "_mail-received.png", "_pdf.png", "_note.png"};
    QVector<TreeRow> rows;
    for (int i = 0; i < 100000; ++i) {
        const bool folder = i % 100 == 0;
        QTreeWidgetItem item;
        item.setIcon(0, KVTree::icon(folder ? "_folder.png" : icons[i % icons.size()]));
        item.setText(0,
                     folder ? "Folder " + QString::number(i) : "A document of the year, number " + QString::number(i));
        item.setData(0, IdRole, 1000 + i);
        item.setData(0, TypeRole, 3);
        rows << KVTree::TreeItemRecordFill(&item, folder ? 0 : 1);
    }
    Database db(file);
    writeTree(db, rows);
    db.run("update Kavetta set NextIDToUse = 200000");
}

// A folder of 10,000 small files below the documents
static QVector<Object> addFolder(const QString &file) {
    Database db(file);
    return db.transaction([&] {
        QVector<Object> objects = {addObject(db, Root::Documents, Entry::Document, "Old folder")};
        for (int i = 0; i < 10000; ++i)
            objects << addObject(db, objects[0].id, 503, "Picture " + QString::number(i),
                                 {{"binData", QByteArray(2000, char(i))}});
        return objects;
    });
}

const QString words = "The quick brown fox \u2014 \u00fcber 40 lazy dogs \u2014 jumps again and again. ";

static QString newsletter() {
    QString html = "<html><head><style>p {color: #333}</style></head><body>";
    for (int i = 0; i < 10; ++i)
        html += "<p style=\"font-family:Arial; font-size:14px\">" + words.repeated(5) +
                "</p><table><tr><td bgcolor=\"#eee\">" + words + "</td><td><a href=\"https://example.org\">" + words +
                "</a></td></tr></table>";
    return html;
}

// 50,000 stored mails. One of them holds "treasure" and 30,000 "harvest".
static void storeMails(const QString &file) {
    const QString text = words.repeated(30), html = newsletter();
    Database db(file);
    db.transaction([&] {
        db.insertAll("MailObj", {"moID", "moType", "moBelongsToID", "moDisplayName", "moTextBody", "moHTMLBody"}, 50000,
                     [&](int i) -> Row {
                         const char *word = i == 49000 ? "Trea<b>sure</b>" : i < 30000 ? "Harvest" : "";
                         return {300000 + i, 2, 1, QString::number(i), text, html + word};
                     });
    });
}

// As people get them: every second one with formats, every fifth with a file.
static void deliverMails(MailProvider &provider, int count) {
    const QString html = newsletter();
    for (int i = 0; i < count; ++i) {
        MimePart mail = multipart(i % 5 == 0 ? "mixed" : "alternative");
        mail.add("From", QString("Person %1 <p%1@example.org>").arg(i % 40))
            .add("Subject", "Mail " + QString::number(i));
        mail.parts << textPart("plain", words.repeated(30));
        if (i % 2) mail.parts << textPart("html", html);
        if (i % 5 == 0) mail.parts << filePart("application/pdf", QByteArray(60000, char(i)), "Report.pdf");
        provider.deliver("anna", mail.toBytes());
    }
}

// As the mail program does while the window is open
static void receiveInto(const QString &file) {
    Database db(file);
    const QVector<TreeRow> stored = readTree(db);
    QVector<TreeRow> tree = stored;
    QVector<NewTreeRow> mails;
    for (int i = 0; i < 2000; ++i) mails << NewTreeRow{1000, {500000 + i, int(Entry::Email), 0, "Mail", {}}};
    addBelow(tree, mails);
    writeTree(db, tree, stored);
}

// 20,000 mails of one month from 400 people, two pages of text each
static void receive(const QString &file) {
    const QString text = "<p>The quick brown fox jumps over the lazy dogs, and the dogs sleep on.</p>\n";
    const QString page = "<html><body>" + text.repeated(60) + "<table><tr><td>a</td></tr></table></body></html>";
    Database db(file);
    const QStringList contact = {"mcID", "mcNickName", "mcMailAddress"};
    const QStringList mail = {"moID",     "moMStatus",      "moSubject", "moSendByID",
                              "moToList", "moDateReceived", "moHTMLBody"};
    db.transaction([&] {
        db.insertAll("MailContacts", contact, 400, [&](int i) -> Row {
            return {200000 + i, QString("Person %1").arg(i), QString("p%1@example.org").arg(i)};
        });
        db.insertAll("MailObj", mail, 20000, [&](int i) -> Row {
            const QString date = QString("2024_Mar_%1_09:00").arg(1 + i / 700, 2, 10, QChar('0'));
            const QString from = QString("p%1@example.org").arg(i * 7 % 400);
            return {1000 + i, "R", QString("Mail %1").arg(i), from, "Me,me@example.org", date, page};
        });
    });
}

// 5,000 pages that show a picture each
static void pack(const QString &file, const QString &DBName) {
    const QString words = "<p>The quick brown fox jumps over the lazy dogs, and the dogs sleep on.</p>\n";
    QVector<PackageItem> items;
    Database db(DBName);
    db.transaction([&] {
        for (int i = 0; i < 5000; ++i) {
            const Object page = addObject(db, Root::Documents, Entry::Document, "Page " + QString::number(i));
            const Object picture = addObject(db, page.id, 503, "Picture", {{"binData", QByteArray(2000, char(i))}});
            const QString html = QString("<img src=\"cid:%1\" />").arg(picture.id) + words.repeated(20);
            db.run("update DocObj set docData = :html where docID = :id", {{"html", html}, {"id", page.id}});
            for (const Object &object : {page, picture})
                items << PackageItem{{object.id, object.type, object.id == page.id ? 0 : 1, object.name, {}}, false};
        }
    });
    writePackage(file, items, DBName);
}

// 500 photos of a phone, which can't be made smaller any more
static QVector<PackageItem> photograph(const QString &file) {
    QVector<PackageItem> items;
    QByteArray photo(1'170'000, 0);
    Database db(file);
    db.transaction([&] {
        for (int i = 0; i < 500; ++i) {
            QRandomGenerator::global()->fillRange(reinterpret_cast<quint32 *>(photo.data()), photo.size() / 4);
            const Object picture = addObject(db, Root::Images, 502, "Photo", {{"binData", photo}});
            items << PackageItem{{picture.id, picture.type, 0, picture.name, {}}, false};
        }
    });
    return items;
}

// A hundred albums of a hundred songs
static QVector<Object> collect(const QString &file) {
    Database db(file);
    return db.transaction([&] {
        QVector<Object> objects;
        for (int album = 0; album < 100; ++album) {
            const Object folder = addObject(db, Root::Tracks, Entry::Document, QString("Album %1").arg(album));
            objects << folder;
            for (int song = 0; song < 100; ++song)
                objects << addObject(db, folder.id, Entry::Track, QString("Song %1").arg(song),
                                     {{"toFormat", "audio/mp3,mp3,403,1"}, {"toData", QByteArray(50000, char(song))}});
        }
        return objects;
    });
}

// 5,000 appointments in a month
static void plan(const QString &file) {
    Database db(file);
    const QStringList columns = {"timID", "timType", "timYear", "timMonth", "timDay", "timStartDate", "timEndDate"};
    db.transaction([&] {
        db.insertAll("TIMObj", columns, 5000, [&](int i) -> Row {
            const int day = 1 + i % 31;
            const QString date = QString("202403%1").arg(day, 2, 10, QChar('0'));
            return {300000 + i, int(Entry::TimeItem), 2024, 3, day, date, date};
        });
    });
}

// 200 mails with a phone's photo each
static void sendPhotos(const QString &file) {
    QImage photo(4000, 3000, QImage::Format_RGB32);
    photo.fill(Qt::darkCyan);
    QByteArray data;
    QBuffer buffer(&data);
    photo.save(&buffer, "JPG");
    Database db(file);
    db.transaction([&] {
        for (int mail = 1000; mail < 1200; ++mail) {
            const Object picture =
                addObject(db, mail, 502, "Photo", {{"binFormatType", "image/jpg,jpg,502,1"}, {"binData", data}});
            db.insert("MailObj", {{"moID", mail},
                                  {"moMStatus", "R"},
                                  {"moHTMLBody", QString("<p>Look!</p><img src=\"cid:%1\">").arg(picture.id)}});
        }
    });
}

// A million pages in 10,000 folders
static void grow(const QString &file, const QByteArray &icon) {
    createEmptyDatabase(file);
    Database(file).run(
        "with recursive numbers(i) as (select 0 union all select i + 1 from numbers where i < 999999) "
        "insert into TreeItems (rowid, tiID, tiType, tiBelongsToID, tiLevel, tiParentLevel, tiDisplayName, "
        "tiParentName, tiIconData) select (1000 + i) << 32, 1000 + i, 3, 0, iif(i % 100, 2, 1), iif(i % 100, 1, 0), "
        "'A document of the year, number ' || i, 'A folder', :icon from numbers",
        {{"icon", icon}});
}

static double megabytes() {  // of memory in use
    QFile file("/proc/self/statm");
    file.open(QFile::ReadOnly);
    return file.readAll().split(' ')[1].toDouble() * 4096 / 1e6;
}

int main(int argc, char **argv) {
    QApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    QApplication application(argc, argv);
    QTemporaryDir folder;
    KavettaM w;
    const auto show = [&](const QString &file) {
        w.DBName = file;
        return milliseconds([&] {
            DB::ReadInTreeWidget(w);
            w.KVGui.tvKavetta->expandAll();
            QApplication::processEvents();
        });
    };
    w.show();
    QApplication::processEvents();
    const QString empty = folder.filePath("empty.db"), big = folder.filePath("big.db"),
                  dump = folder.filePath("dump.sql");
    createEmptyDatabase(empty);

    // First, as the program opens a database when it starts
    const QString huge = folder.filePath("huge.db");
    show(empty);
    grow(huge, KVTree::TreeItemRecordFill(w.KVGui.tvKavetta->topLevelItem(0), 0).icon);
    sync();  // the first commit would wait for all of it
    printf("A million objects\n");
    w.DBName = huge;
    print("  opened", milliseconds([&] {
              DB::ReadInTreeWidget(w);
              KVTree::CheckTreeviewLog(w);
              QApplication::processEvents();
          }));
    print("  quit without a change", milliseconds([&] {
              KVTree::SaveTreeWidget(w);
              w.KVGui.tvKavetta->clear();
          }));

    createEmptyDatabase(big);
    fill(big);

    const QString music = folder.filePath("music.db");
    createEmptyDatabase(music);
    const QVector<Object> tracks = collect(music);
    show(music);
    for (const Object &object : tracks) showNew(w, object, "_media-audio.png");
    printf("A library of 10,000 tracks\n");
    w.KVGui.tvKavetta->setCurrentItem(KVTree::TreeViewNodeSearchByID(w, Root::Tracks));
    print("  all of them added to the playlist", milliseconds([&] { w.AddTrackToQueue(); }));
    if (w.KVGui.lstPlaylist->count() != 10000) qFatal("not all tracks are in the playlist");
    w.KVGui.lstPlaylist->clear();

    plan(music);
    printf("A month with 5,000 appointments\n");
    print("  shown", milliseconds([&] {
              w.KVGui.calTIMEdit->setCurrentPage(2024, 3);
              TIM::RefreshEditorView(w);
              QApplication::processEvents();
          }));

    printf("A folder with 10,000 files\n");
    const QVector<Object> files = addFolder(big);
    const QString copy = folder.filePath("copy.db");
    QFile::copy(big, copy);
    show(big);
    for (const Object &object : files) showNew(w, object, "_image.png");
    w.KVGui.tvKavetta->setCurrentItem(KVTree::TreeViewNodeSearchByID(w, files[0].id));
    print("  deleted", milliseconds([&] {
              DialogAnswers answers({"yes"});
              KVObject::DeleteObj(w);
          }));
    const QString owned = QString(" between %1 and %2").arg(files.first().id).arg(files.last().id);
    print("  sqlite3 deletes the same rows", milliseconds([&] {
              sqlite3(copy, {}, {},
                      {"begin; delete from binObj where binID" + owned + "; delete from DocObj where docID" + owned +
                       "; delete from TreeviewLog where tlType" + owned + "; commit;"});
          }));

    printf("A package of 10,000 objects\n");
    const QString package = folder.filePath("package"), sender = folder.filePath("sender.db"),
                  receiver = folder.filePath("receiver.db");
    for (const QString &file : {package, receiver, sender, copy}) {
        QFile::remove(file);
        if (file != package) createDatabaseFromTemplate(file);
    }
    pack(package, sender);
    show(receiver);
    print("  merged", milliseconds([&] { PackageMngr::MergePackage(w, package); }));
    print("  sqlite3 copies the rows", milliseconds([&] {
              QString copying = "attach '" + package + "' as package; begin; ";
              for (const char *table : {"DocObj", "binObj", "TreeItems"})
                  copying += QString("insert into %1 select * from package.%1; ").arg(table);
              sqlite3(copy, {}, {}, {copying + "commit;"});
          }));

    printf("A package of 500 photos, 585 MB\n");
    const QString album = folder.filePath("album.db"), photos = folder.filePath("photos");
    createDatabaseFromTemplate(album);
    const QVector<PackageItem> items = photograph(album);
    w.DBName = album;
    const Object stored = PackageMngr::begin(w, "Photos");
    print("  encrypted and stored", milliseconds([&] { PackageMngr::store(w, items, stored, "secret"); }));
    w.PasswdPublic = "secret";
    print("  opened, the longest that the window waited", longestWait([&] { PackageMngr::GetPackage(w, stored.id); }));
    if (w.KVGui.tvPackager->topLevelItemCount() != items.size()) qFatal("the package was not opened");
    QFile::copy(album, photos);
    QFile::resize(photos, 585'000'000);
    print("  gpg encrypts as much", milliseconds([&] { GnuPG::encryptFile(photos, photos + ".asc", "secret", {}); }));
    for (const QString &file : {album, photos, photos + ".asc"}) QFile::remove(file);

    printf("A tree of 100,000 objects\n");
    print("  read and shown, all folders open", show(big));
    print("  the same with an empty database", show(empty));
    show(big);
    print("  saved", milliseconds([&] { KVTree::SaveTreeWidget(w); }));
    sqlite3(big, {}, dump, {".dump TreeItems"});
    print("  sqlite3 loads a dump of the same rows",
          milliseconds([&] { sqlite3(folder.filePath("loaded.db"), dump, {}); }));
    print("  one object found and selected", milliseconds([&] {
              w.KVGui.tvKavetta->setCurrentItem(KVTree::TreeViewNodeSearchByID(w, 100000));
              QApplication::processEvents();
          }));

    w.DBOpenWentFine = true;
    w.Saves->start();
    w.KVGui.tvKavetta->sortItems(0, Qt::DescendingOrder);
    print("  sorted, the longest wait while it saves itself", longestWait([] { QTest::qWait(6000); }));
    if (Database(big).value("select tiDisplayName from TreeItems").toString() != "Folder 99900")
        qFatal("the sorted tree was not saved");
    w.RecvMailStatTimer.start(1000000);
    receiveInto(big);
    w.RecvMailStatTimer.stop();
    print("  2,000 mails received, the longest wait", longestWait([&] {
              KVTree::takeInMails(w);
              QApplication::processEvents();
          }));

    storeMails(big);
    w.KVGui.cbxSearchIn->addItem("Email", "email");
    w.KVGui.txtSearchFor->setText("treasure");
    printf("A word in 50,000 mails\n");
    const auto search = [&] {
        KVSearch::SearchFor(w);
        while (w.KVGui.lstSearchFor->findChild<QObject *>("runningSearch")) {
            QApplication::processEvents();
            QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);  // outside of a loop nobody else does it
        }
        QApplication::processEvents();
    };
    double longest = 0;
    print("  found", milliseconds([&] { longest = longestWait(search); }));
    print("  the longest that the window waited", longest);
    print("  sqlite3 looks through them with like", milliseconds([&] {
              sqlite3(big, {}, dump, {"select moID from MailObj where moTextBody || moHTMLBody like '%treasure%'"});
          }));
    if (w.KVGui.lstSearchFor->count() < 2 || w.KVGui.lstSearchFor->item(1)->data(IdRole) == -1)
        qFatal("the word was not found");
    w.KVGui.txtSearchFor->setText("harvest");
    print("  30,000 hits, the longest that the window waited", longestWait(search));
    if (w.KVGui.lstSearchFor->count() < 30000) qFatal("not all hits are in the list");
    w.KVGui.lstSearchFor->clear();

    printf("This database optimized, %lld MB\n", QFileInfo(big).size() / 1'000'000);
    w.KVGui.txtOSEnvTmpDir->setText(folder.path());
    QFile::remove(copy);
    QFile::copy(big, copy);
    print("  the longest that the window waited", longestWait([&] {
              DialogAnswers answers({"yes", "ok", "ok"});
              w.KVGui.actionOptimizeDB->trigger();
          }));
    print("  sqlite3's vacuum", milliseconds([&] { sqlite3(copy, {}, {}, {"vacuum"}); }));
    QFile::remove(copy);

    MailProvider provider;
    deliverMails(provider, 1000);
    {
        Database db(empty);
        db.insert("MailAccounts", {{"maID", 1},
                                   {"maMailAddress", "anna@example.org"},
                                   {"maIMAPServer", "localhost"},
                                   {"maIMAPPort", provider.port["imaps"]},
                                   {"maIMAPLoginName", "anna"},
                                   {"maIMAPPassword", "secret"}});
    }
    const auto fetchMails = [&] {
        ImapClient imap("localhost", provider.port["imaps"]);
        imap.login("anna", "secret");
        imap.select("Inbox");
        for (uint mail : imap.search()) imap.fetch(mail);
    };
    fetchMails();  // the server, too, is faster the second time
    printf("1,000 mails from a server\n");
    print("  fetched and dropped", milliseconds(fetchMails));
    print("  received", milliseconds([&] { QProcess::execute("./Taskrecv", {empty, "1"}); }));
    if (Database(empty).value("select count(*) from MailObj").toInt() != 1000) qFatal("not all mails have arrived");
    receive(big);
    DB::ReadInMailContacts(w);
    printf("An inbox of 20,000 mails\n");
    showPage(w, w.KVGui.stabEmailInbox);
    print("  a whole month shown", milliseconds([&] {
              w.KVGui.dteSearchInbox->setDate({2024, 3, 7});
              Mail::ShowInbox(w, Mail::Show::AllMonth);
              QApplication::processEvents();
          }));
    print("  one mail opened", milliseconds([&] {
              KVObject::GetDataForViewOrPlay(w, 2, 15000);
              QApplication::processEvents();
          }));
    if (w.KVGui.txtEmailViewer->document()->isEmpty()) qFatal("the mail was not shown");

    const QString letters = folder.filePath("letters.db");
    createEmptyDatabase(letters);
    Database(letters).run("update Kavetta set NextIDToUse = 2000");
    sendPhotos(letters);
    w.DBName = letters;
    printf("200 mails with photos, one after another\n");
    double afterTen = 0;
    for (int i = 0; i < 200; ++i) {
        KVObject::GetDataForViewOrPlay(w, Entry::Email, 1000 + i);
        static_cast<RichText *>(w.KVGui.txtEmailViewer->document())->waitForPictures();
        QApplication::processEvents();
        if (i == 9) afterTen = megabytes();
    }
    const double grown = megabytes() - afterTen;
    printf("%-50s %9.1f MB\n", "  more memory than after ten, 50 at most", grown);
    if (grown > 50) qFatal("opened mails stay in memory");
}
