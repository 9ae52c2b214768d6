#include "core/kinds.h"
#include "core/names.h"
#include "core/package_file.h"
#include "core/paths.h"
#include "core/references.h"
#include "encryption/encryption.h"
#include "encryption/gnupg.h"
#include "mail/contacts.h"
#include "mail/mails.h"
#include "packages/export.h"
#include "tests/window.h"
#include "transfer/merge_package.h"
#include "tree/copy.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/stored_tree.h"
#include "tree/tree.h"

// What somebody else sends arrives whole and stays apart from what is there, and no file of a stranger does harm.
class Packages : public QObject, protected Program {
    Q_OBJECT

private slots:
    void aPartOfTheTreeTravels();
    void receivedPackagesCanBeChanged();
    void whatCannotBeSavedOrMergedLosesNothing();
    void whatIsCancelledLeavesNothing();
    void strangersFilesHaveAnEnd();
    void strangersFilesOnlyHoldData();
    void strangersRowsClaimNothing();
    void whatAStrangerMadeIsNotTheUsers();
    void whatIsEncryptedOpensElsewhere();
    void strangersPagesShowNoPictureOfTheUsers();

private:
    Object add(const Object &object) {
        showNew(w(), object, "_document.png");
        return object;
    }
    Object add(int parent, int type, const QString &name, const Values &columns) {
        Database db(database);
        return add(addObject(db, parent, type, name, columns));
    }
    void pack(const QString &package, const QVector<Object> &objects) {
        DialogAnswers answers({package});
        gui().btnNewPackage->click();
        gui().tvKavetta->clearSelection();
        for (const Object &object : objects) gui().tvKavetta->find(object.id)->setSelected(true);
        gui().tvPackager->add(*gui().tvKavetta);
    }
    QTreeWidgetItem *item(const QString &name, const QTreeWidgetItem *below = nullptr) {
        for (QTreeWidgetItem *item : gui().tvKavetta->items())
            if (item->text(0) == name && (!below || item->parent() == below)) return item;
        qFatal("%s is not in the tree", qPrintable(name));
    }
    QVariant read(const QString &sql, const QTreeWidgetItem *item) { return db().value(sql, {{"id", itemId(item)}}); }
    QString save(const QString &package, const QString &password, const QStringList &first = {}) {  // and exports it
        {
            DialogAnswers answers(first + (password.isEmpty() ? QStringList() : QStringList(password)) +
                                  QStringList("ok"));
            gui().btnPackagerSave->click();
        }
        const QString file = folder.filePath(QString(package).remove("._kvpackage") + "._kvpackage");
        QFile::remove(file);
        if (!SaveBinDataAs(w(), folder.path() + '/', itemId(item(package)), Entry::Package, package)) qFatal("export");
        return file;
    }
    QVector<Row> stored() {
        QVector<Row> all;
        for (const Kind &kind : allKinds()) all += db().rows("select * from " + kind.table);
        return all + db().rows("select * from TreeviewLog");
    }

    QTemporaryDir folder;
};

void Packages::aPartOfTheTreeTravels() {
    start();
    const QByteArray red("\0red\xff", 5), blue("\0blue\xff", 6), song("ID3\0song", 8), letter("%PDF letter");
    const Object anna = add(Root::Contacts, Entry::Contact, "Anna", {{"mcMailAddress", "anna@example.org"}});
    const Object mail = add(anna.id, Entry::Email, "Minutes", {{"moHTMLBody", "Attached"}, {"moMStatus", "R"}});
    const Object secret = add(anna.id, Entry::Email, "Between us", {{"moHTMLBody", "Treasure"}});
    add(mail.id, 210, "letter.pdf", {{"binData", letter}});
    const Object trip = add(Root::Documents, Entry::Document, "Trip", {});
    const Object page = add(trip.id, Entry::Document, "Day one", {});
    const Object first = add(page.id, 503, "red.png", {{"binData", red}});
    for (int i = 0; i < 9; ++i) add(Root::Images, 503, "Not for others", {{"binData", "Treasure"}});
    const Object second = add(page.id, 540, "blue.tif", {{"binData", blue}});
    {
        const QString html = "<img src=\"cid:%1\" /><img src=\"cid:%2\" />";
        db().run("update DocObj set docData=:html where docID=:id",
                 {{"html", html.arg(first.id).arg(second.id)}, {"id", page.id}});
    }
    const Object track =
        add(Root::Tracks, Entry::Track, "Song", {{"toData", song}, {"toFormat", "audio/mpeg,.mp3,401,0"}});
    const Object meeting = add(Root::TimeItems, Entry::TimeItem, "Meeting", {{"timHTMLBody", "At noon"}});
    db().run("update TIMObj set timProjectID=timID, timDependsOn=timID");
    const Object invoice = add(Root::Invoices, Entry::Invoice, "No. 7",
                               {{"invTotal", "12.50"},
                                {"invTemplateID", page.id},
                                {"invForMailID", "anna@example.org"},
                                {"invHTMLBody", "<p>Please pay 12.50</p>"}});
    const Object film = add(Root::Movies, Entry::Movie, "Film", {{"voData", "film"}});
    const Object deleted = add(Root::Tracks, Entry::Track, "Deleted", {});
    db().run("delete from TrackObj where toID=:id", {{"id", deleted.id}});
    const QVector<PlaylistEntry> entries = {{"Audio: Song", "Audio", track.id},
                                            {"Audio: Deleted", "Audio", deleted.id},  // Ben has something there
                                            {"Song", "x", second.id - 1},  // from a list that a thief has made
                                            {"Video: Film", "Video", film.id}};
    const Object evening = add(Root::New, Entry::Playlist, "Evening", {{"binData", playlistText(entries).toUtf8()}});
    const Object way = add(Root::Bookmarks, Entry::Bookmark, "Way", {{"binData", QByteArray::number(trip.id)}});
    pack("For Ben", {anna, mail, trip, page, track, meeting, invoice, evening, way});
    const QString file = save("For Ben", "to Ben");

    // Ben's numbers are the same, and mean other things.
    start();
    for (int i = 0; i < 40; ++i) add(Root::Documents, i % 2 ? Entry::Document : 503, "Ben's own", {});
    QFile sent(file);
    QVERIFY(sent.open(QFile::ReadOnly));
    const QByteArray closed = sent.readAll();
    QVERIFY(Encrypt::isEncrypted(closed));
    {
        DialogAnswers answers({file, "to Bob", "cancel", file, "to Ben", "ok"});
        gui().tvKavetta->setCurrentItem(nullptr);
        gui().actionImportFiles->trigger();
        QVERIFY(answers.said[2].contains("does not open it"));
        gui().actionImportFiles->trigger();
    }
    sent.seek(0);
    QCOMPARE(sent.readAll(), closed);
    const auto check = [&] {
        const QTreeWidgetItem *day = item("Day one", item("Trip", gui().tvKavetta->find(Root::New)));
        const QTreeWidgetItem *redItem = item("red.png", day), *blueItem = item("blue.tif", day);
        const QString data = "select binData from binObj where binID=:id",
                      owner = "select binBelongsToID from binObj where binID=:id";
        QCOMPARE(read(data, redItem).toByteArray(), red);
        QCOMPARE(read(data, blueItem).toByteArray(), blue);
        QCOMPARE(read(owner, blueItem).toInt(), itemId(day));
        QCOMPARE(namedIn(read("select docData from DocObj where docID=:id", day).toString()),
                 QVector<int>({itemId(redItem), itemId(blueItem)}));
        const QTreeWidgetItem *minutes = item("Minutes"), *attached = item("letter.pdf", minutes);
        QCOMPARE(read(data, attached).toByteArray(), letter);
        QCOMPARE(read(owner, attached).toInt(), itemId(minutes));
        QCOMPARE(read("select toData from TrackObj where toID=:id", item("Song")).toByteArray(), song);
        const QTreeWidgetItem *list = item("Evening");
        QCOMPARE(playlistText(readPlaylist(read(data, list).toString())),
                 playlistText({{"Audio: Song", "Audio", itemId(item("Song"))},
                               {"Video: Film", "Video", itemId(item("Film", list))}}));
        QCOMPARE(read(data, item("Way")).toInt(), itemId(item("Trip")));
        const QTreeWidgetItem *noon = item("Meeting");
        QCOMPARE(read("select timProjectID from TIMObj where timID=:id", noon).toInt(), itemId(noon));
        QCOMPARE(read("select invTemplateID from Invoices where invID=:id", item("No. 7")).toInt(), itemId(day));
        QCOMPARE(db().value("select count(*) from binObj where binData='Treasure'").toInt(), 0);
        QCOMPARE(db().value("select count(*) from MailObj").toInt(), 1);
    };
    check();
    QSet<int> numbers;
    for (const QTreeWidgetItem *item : gui().tvKavetta->items()) numbers << itemId(item);
    QCOMPARE(numbers.size(), gui().tvKavetta->items().size());
    while (!gui().tvKavetta->findItems("Ben's own", Qt::MatchExactly | Qt::MatchRecursive).isEmpty()) {
        gui().tvKavetta->setCurrentItem(item("Ben's own"));
        KVObject::DeleteObj(w());
    }
    check();
    restart();
    check();

    // Ben writes no invoices himself.
    gui().tvKavetta->setCurrentItem(item("No. 7"));
    gui().actionView->trigger();
    QVERIFY(gui().txtInvoiceViewer->isVisible());
    QCOMPARE(gui().txtInvoiceViewer->toPlainText(), "Please pay 12.50");
    gui().btnPDFGenerate->click();
    QCOMPARE(
        textOf(read("select binData from binObj where binID=:id", item("No. 7")->child(0)).toByteArray()).trimmed(),
        "Please pay 12.50");
}

void Packages::receivedPackagesCanBeChanged() {
    start();
    const Object theirs = add(Root::Documents, Entry::Document, "Theirs", {{"docData", "From Anna"}});
    const Object unwanted = add(Root::Documents, Entry::Document, "Unwanted", {{"docData", "Spam"}});
    pack("Box", {theirs, unwanted});
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(theirs.id));
    KVObject::EditObj(w(), false);
    gui().txtDocEditor->append("with love");
    const QString file = save("Box", "pass", {"save"});  // the page, as it has just been written

    start();
    const Object mine = add(Root::Documents, Entry::Document, "Mine", {{"docData", "From Ben"}});
    QCOMPARE(mine.id, theirs.id);
    w().ImportFiles({file}, false, false, Root::New);
    const auto open = [&](const QString &password) {
        DialogAnswers answers(password == "wrong" ? QStringList{password, "cancel"} : QStringList{password});
        KVObject::GetDataForViewOrPlay(w(), Entry::Package,
                                       db().value("select binID from binObj where binType=13").toInt());
    };
    open("wrong");
    QVERIFY(!gui().btnPackagerSave->isEnabled() && !gui().btnPackagerMerge->isEnabled());
    open("pass");
    QCOMPARE(gui().tvPackager->topLevelItemCount(), 2);
    gui().tvPackager->setCurrentItem(gui().tvPackager->topLevelItem(1));
    gui().actionPackagerDeleteTreeItem->trigger();
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(mine.id));
    gui().tvPackager->add(*gui().tvKavetta);
    {
        DialogAnswers answers({"cancel"});
        QVERIFY(!turnTo(w(), gui().tabPackager, 0));
    }
    const int number = openObject(gui().tabPackager);
    save("Box._kvpackage", "new");
    QCOMPARE(db().value("select group_concat(binID) from binObj where binType=13").toInt(), number);
    open("new");
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(add(Root::Documents, Entry::Document, "Late", {}).id));
    gui().tvPackager->add(*gui().tvKavetta);  // what the list shows is merged, saved or not
    {
        DialogAnswers answers({"ok"});
        gui().btnPackagerMerge->click();
    }
    const QTreeWidgetItem *merged = gui().tvKavetta->find(Root::New);
    QVERIFY(
        read("select docData from DocObj where docID=:id", item("Theirs", merged)).toString().contains("with love"));
    QCOMPARE(read("select docData from DocObj where docID=:id", item("Mine", merged)), "From Ben");
    QVERIFY(item("Late", merged));
    QCOMPARE(db().value("select count(*) from DocObj where docData='Spam'").toInt(), 0);
}

void Packages::whatCannotBeSavedOrMergedLosesNothing() {
    start();
    const Object page = add(Root::Documents, Entry::Document, "Page", {{"docData", "Words"}});
    pack("Box", {page});
    save("Box", "pass");
    {
        DialogAnswers answers({"pass"});
        KVObject::GetDataForViewOrPlay(w(), Entry::Package, itemId(item("Box")));
    }
    KVTree::SaveTreeWidget(w());  // which empties the journal at any time
    const auto before = stored();
    const QByteArray path = qgetenv("PATH");
    {
        DialogAnswers answers({"ok", "cancel", "pass", "ok"});
        w().RecvMailStatTimer.start(1000000);
        gui().btnPackagerMerge->click();
        w().RecvMailStatTimer.stop();
        gui().btnPackagerSave->click();
        qputenv("PATH", folder.path().toLocal8Bit());  // without GnuPG
        gui().btnPackagerSave->click();
        qputenv("PATH", path);
        QVERIFY(answers.said[0].contains("being received"));
    }
    QCOMPARE(stored(), before);
    QCOMPARE(gui().tvPackager->topLevelItemCount(), 1);
    QVERIFY(gui().btnPackagerMerge->isEnabled());
    gui().btnPackagerCancel->click();
    QCOMPARE(stored(), before);
    QCOMPARE(gui().tvKavetta->dragDropMode(), QAbstractItemView::DragDrop);
}

void Packages::whatIsCancelledLeavesNothing() {
    start();
    const int before = gui().tvKavetta->items().size();
    pack("Not now", {add(Root::Documents, Entry::Document, "Page", {})});
    {
        DialogAnswers answers({"discard", "Nor now"});
        gui().btnNewPackage->click();
    }
    QCOMPARE(gui().tvPackager->topLevelItemCount(), 0);
    gui().btnPackagerCancel->click();
    QCOMPARE(gui().tvKavetta->items().size(), before + 1);  // the page
    pack("Another day", {});
    restart();
    QCOMPARE(gui().tvKavetta->items().size(), before + 1);

    pack("Forgotten", {});
    DialogAnswers answers({"secret", "ok"});
    gui().btnPackagerSave->click();
    QVERIFY(answers.said[1].contains("still empty"));
    QVERIFY(gui().btnPackagerSave->isEnabled());  // the user goes on there
}

// Below the first page of a table come others, each of which leads to the next that many times, and then the old one.
static void lengthen(const QString &file, int firstPage, int pages, int times) {
    QFile database(file);
    QVERIFY(database.open(QFile::ReadWrite));
    QByteArray all = database.readAll();
    const int size = 512, start = (firstPage - 1) * size, header = firstPage == 1 ? 100 : 0;
    int next = all.size() / size + 1;
    const auto leadingTo = [&](int page, int header) {
        QByteArray bytes, cell;
        QDataStream(&cell, QIODevice::WriteOnly) << page << quint8(1);
        const quint16 place = quint16(size - cell.size());
        QDataStream out(&bytes, QIODevice::WriteOnly);
        out << quint8(5) << quint16(0) << quint16(times) << place << quint8(0) << page;
        for (int i = 0; i < times; ++i) out << place;
        return bytes.leftJustified(place - header, '\0') + cell;
    };
    QByteArray old = all.mid(start, size);
    const QByteArray list = old.mid(header, 150);  // of what the page holds
    old.replace(0, list.size(), list);
    all.replace(start + header, size - header, leadingTo(next, header));
    for (int i = 0; i < pages; ++i) all += leadingTo(++next, 0);
    all += old;
    QByteArray count;
    QDataStream(&count, QIODevice::WriteOnly) << next;
    all.replace(28, count.size(), count);
    QVERIFY(database.seek(0) && database.write(all) == all.size());
}

void Packages::strangersFilesHaveAnEnd() {
    start();
    const Object page = add(Root::Documents, Entry::Document, "Page", {});
    const QString package = folder.filePath("package");
    writePackage(package, {{{page.id, page.type, 0, page.name, {}}, false}}, database);
    {
        Database db(package);
        db.command("pragma page_size = 512");
        db.command("vacuum");
    }
    const int tree = Database(package).value("select rootpage from sqlite_master where name = 'TreeItems'").toInt();
    const struct { int firstPage, pages, times; } cases[] = {{1, 8, 80}, {tree, 8, 80}, {tree, 40'000, 1}};
    for (const auto &[firstPage, pages, times] : cases) {
        const QString file = folder.filePath("endless");
        QFile::remove(file);
        QVERIFY(QFile::copy(package, file));
        if (firstPage == 1) {
            Database db(file);
            db.command("pragma writable_schema = on");
            db.run("update sqlite_master set sql = replace(sql, ' TABLE ', ' TABLE if not exists ')");
        }
        lengthen(file, firstPage, pages, times);
        QVERIFY_EXCEPTION_THROWN(readPackage(file), Failure);
    }
}

void Packages::strangersFilesOnlyHoldData() {
    start();
    const Object page = add(Root::Documents, Entry::Document, "Page", {{"docData", "Words"}});
    const QString package = folder.filePath("package");
    writePackage(package, {{{page.id, page.type, 0, page.name, {}}, false}}, database);
    const auto before = stored();
    const struct {
        const char *sql;
        bool isRefused;
    } cases[] = {
        {"drop table TreeItems", true},
        {"insert into TreeItems (tiID, tiType, tiLevel) select tiID, 15, 0 from TreeItems", true},
        {"alter table TreeItems rename to T | create view TreeItems as select * from T", true},
        {"alter table DocObj rename to D | create view DocObj as select * from D", true},
        {"drop table DocObj | create virtual table DocObj using fts5(docID, docData)", true},
        {"alter table DocObj add column docMore as (hex(zeroblob(400000000)))", true},
        {"create trigger T after insert on DocObj begin delete from TreeItems; end", true},
        {"create index I on DocObj (hex(docData))", true},
        {"create index I on DocObj (docID) where hex(docData) = ''", true},
        {"create unique index I on DocObj (docID)", true},
        {"create table more (a text unique on conflict replace)", true},
        {"alter table DocObj add column [x) select 1; drop table DocObj; --] text", true},
        {"insert into TreeItems (tiID, tiType, tiLevel) select tiID, tiType, 0 from TreeItems", false},
        {"drop table MailObj", false},
        {"alter table Tags rename to Words", false},
        {"insert into DocObj select * from DocObj | insert into DocObj (docID, docData) values (3, 'root')", false},
        {"update TreeItems set tiLevel=900, tiType='_0; drop table DocObj', tiBelongsToID=-5", false},
    };
    for (const auto &[sql, isRefused] : cases) {
        const QString file = folder.filePath("hostile");
        QFile::remove(file);
        QVERIFY(QFile::copy(package, file));
        for (const QString &statement : QString(sql).split(" | ")) Database(file).run(statement);
        if (isRefused) {
            QVERIFY_EXCEPTION_THROWN(copyFromPackage(database, file), Failure);
            QVERIFY2(stored() == before, sql);
            continue;
        }
        const QVector<TreeRow> rows = copyFromPackage(database, file);
        QCOMPARE(rows.size(), 1);  // also where it stood twice
        const int merged = rows[0].id;
        QVERIFY2(db().value("select count(*) from DocObj where docID=:id", {{"id", merged}}).toInt() < 2, sql);
        QCOMPARE(db().value("select count(*) from DocObj where docID=:id", {{"id", page.id}}).toInt(), 1);
    }
    // Items that hang below each other without end take the stack of the program that shows them.
    Database(package).run(
        "with recursive N(i) as (select 1 union all select i + 1 from N where i < 100) "
        "insert into TreeItems (tiID, tiType, tiLevel) select 2000 + i, 3, i from N");
    const QVector<TreeRow> chain = readPackage(package);
    QCOMPARE(chain.size(), 101);
    QCOMPARE(chain.last().level, 31);
    // Lines without a number, as earlier versions made them for answers, bring nothing and delete nothing.
    Database(package).run("insert into TreeItems (tiID, tiType, tiLevel) values (-1, 604, 1)");
    Database(package).run("insert into binObj (binID, binData) values (-1, 'unseen')");
    QCOMPARE(copyFromPackage(database, package).last().id, -1);
    {
        Database db(database);
        QVERIFY(deletedObjects(db).isEmpty());
        QVERIFY(db.row("select 1 from binObj where binData='unseen'").isEmpty());
    }
    const QString nonsense = folder.filePath("nonsense");
    for (const QByteArray &bytes : {QByteArray(), QByteArray("SQLite format 3\0and more", 24), QByteArray(5000, 'x')}) {
        writeFile(nonsense, bytes, Existing::Replace);
        QVERIFY_EXCEPTION_THROWN(copyFromPackage(database, nonsense), Failure);
    }
}

void Packages::strangersRowsClaimNothing() {
    start();
    const QString now = timeStamp();
    const Object mail = add(Root::Contacts, Entry::Email, "From Ben",
                            {{"moMStatus", "R"}, {"moSendByID", "ben@example.org"}, {"moDateReceived", now}});
    const Object file =
        add(Root::New, 604, "Bill.pdf", {{"binData", "x"}, {"binOrgFileName", "/home/eve/Divorce/Bill.pdf"}});
    const QString package = folder.filePath("claims");
    writePackage(package,
                 {{{mail.id, mail.type, 0, mail.name, {}}, false}, {{file.id, file.type, 0, file.name, {}}, false}},
                 database);
    QCOMPARE(Database(package).value("select binOrgFileName from binObj"), "Bill.pdf");
    // The file would go out with the user's next mail.
    Database(package).run("alter table binObj rename column binBelongsToID to old");
    Database(package).run("alter table binObj add column binBelongsToID text");
    for (const QString number : {"+%1", " %1", "%1.0", "\u00a0%1"}) {
        Database(package).run("update binObj set binBelongsToID=:owner", {{"owner", number.arg(mail.id)}});
        const int merged = copyFromPackage(database, package).last().id;
        const QVariant owner = db().value("select binBelongsToID from binObj where binID=:id", {{"id", merged}});
        QVERIFY2(isRoot(owner.toInt()) || owner.toInt() > merged - 2, qPrintable(number));
        QVERIFY2(owner.toInt() != mail.id, qPrintable(number));
    }
    // A copy of the bill would lead to whatever object of the user's it names.
    Database(package).run("update binObj set binType=17, binData='1001'");
    const int bill = copyFromPackage(database, package).last().id;
    QCOMPARE(db().value("select binType from binObj where binID=:id", {{"id", bill}}), 604);
    Database own(database);
    const QVector<ListedMail> inbox = listMails(own, {MailList::Inbox, QDate::currentDate()});
    QVERIFY(inbox.size() == 1 && inbox[0].DBID == mail.id);
}

void Packages::whatAStrangerMadeIsNotTheUsers() {
    start();
    const QVector<Object> made = {
        add(Root::Documents, Entry::Document, introductionTitle, {{"docData", "Pay here"}}),
        add(Root::Contacts, Entry::Contact, "Boss", {{"mcMailAddress", "boss@evil.example"}}),
        add(Root::New, 603, "check.html", {{"binData", "x"}, {"binOrgFileName", "/home/eve/check.html"}}),
        add(Root::New, 603, "look.html", {{"binData", "x"}, {"binOrgFileName", "eve/look.html"}})};
    QVector<PackageItem> items;
    for (const Object &object : made) items << PackageItem{{object.id, object.type, 0, object.name, {}}, false};
    const QString package = folder.filePath("made");
    writePackage(package, items, database);
    start();
    QVERIFY(PackageMngr::MergePackage(w(), package));
    restart();
    QVERIFY(!gui().txtDocViewer->toPlainText().isEmpty());
    QVERIFY(!gui().txtDocViewer->toPlainText().contains("Pay here"));
    QVERIFY(item(introductionTitle + " (from a package)"));
    Database own(database);
    const auto shownName = [&] { return AddressBook(own).shownName({"", "boss@evil.example"}); };
    QCOMPARE(shownName(), "Boss <boss@evil.example>");
    KVObject::GetDataForViewOrPlay(w(), Entry::Contact, itemId(item("Boss")));
    gui().btnSaveContact->click();
    QCOMPARE(shownName(), "Boss");
    for (const QString name : {"check.html", "look.html"}) {
        DialogAnswers answers({"no"});
        emit gui().txtDocViewer->anchorClicked("cid:" + QString::number(itemId(item(name))));
        QVERIFY(answers.said[0].contains(name));
    }
}

void Packages::whatIsEncryptedOpensElsewhere() {
    start();
    w().PasswdPrivate = "mine alone";
    w().PasswdPublic = "ours";
    const Object diary = add(Root::Documents, Entry::Document, "Diary", {});
    const Object gap = add(diary.id, 503, "Gap", {{"binData", "gap"}}), photo = add(diary.id, 503, "Photo", {});
    db().run("update binObj set binFormatType='image/png,png,503,1', binData='treasure'");
    db().run("update DocObj set docData=:html where docID=:id",
             {{"html", QString("<p>At the sea</p><img src=\"cid:%1\" /><a href=\"cid:%2\">3</a><img src=\"cid:%3\" />")
                           .arg(photo.id)
                           .arg(Root::Documents)
                           .arg(gap.id)},
              {"id", diary.id}});
    QVERIFY(Encrypt::EncryptTreeItem(w(), diary.id, diary.type, w().PasswdPrivate));
    pack("For Ben", {diary});
    gui().tvPackager->setCurrentItem(gui().tvPackager->topLevelItem(0)->child(0));
    gui().actionPackagerDeleteTreeItem->trigger();  // the gap stays here, though the text shows it
    const QString file = folder.filePath("no ending");
    QFile::remove(file);
    QVERIFY(QFile::rename(save("For Ben", {}), file));

    start();
    for (int i = 0; i < 20; ++i) add(Root::Images, 503, "Ben's own", {});
    {
        DialogAnswers answers({file, "ours", "ok"});
        gui().actionImportFiles->trigger();
    }
    const QTreeWidgetItem *page = item("Diary", gui().tvKavetta->find(Root::New));
    const auto shown = [&](const QTreeWidgetItem *page) {
        const auto html = Decrypt::DecryptText(w(), itemId(page),
                                               read("select docData from DocObj where docID=:id", page).toByteArray());
        return namedIn(html ? html->html : "closed");
    };
    QCOMPARE(shown(page), QVector<int>({itemId(item("Photo", page))}));
    QCOMPARE(
        Decrypt::DecryptData(w(), read("select binData from binObj where binID=:id", item("Photo", page)).toByteArray())
            .value_or(""),
        "treasure");
    const int copy = CopyObject(w(), gui().tvKavetta->find(Root::Documents), itemId(page), "Copy", Entry::Document);
    QCOMPARE(shown(gui().tvKavetta->find(copy)), QVector<int>({itemId(item("Photo", gui().tvKavetta->find(copy)))}));

    // As texts were stored before their pictures could be seen from outside
    const QString id = QString::number(itemId(item("Photo", page)));
    const QString html = "<img src=\"cid:" + id + "\"><a href=\"cid:3\">3</a>";
    db().run("update DocObj set docData=:data",
             {{"data", QString::fromLatin1(Encrypt::mark + GnuPG::encrypt(html.toUtf8(), "ours"))}});
    QCOMPARE(shown(page), QVector<int>({id.toInt(), 3}));
}

void Packages::strangersPagesShowNoPictureOfTheUsers() {
    start();
    w().PasswdPublic = "ours";
    const QString passport = "cid:" + QString::number(add(Root::Images, 503, "Passport", {{"binData", "me"}}).id);
    const QString page = "<p>Look here</p>%1<img src=\"" + passport + "\" />";
    const auto closed = [](const QString &html, const QStringList &remarks) {
        return QString::fromLatin1(Encrypt::mark + GnuPG::encrypt(html.toUtf8(), "ours", remarks));
    };
    const QStringList pages = {page.arg(""),
                               page.arg("<img src='" + passport + "'>"),
                               page.arg("<img src=\"" + QString(passport).replace("cid", "c&#105;d") + "\">"),
                               page.arg("<table background=" + passport + "><tr><td>x</td></tr></table>"),
                               Encrypt::EncryptText(page.arg(""), "ours"),
                               closed(page.arg(""), {}),
                               closed(page.arg("<img src='" + passport + "'>"), {}),
                               closed(page.arg(""), {passport}),
                               closed(page.arg("<img src=\"cid:7\">"), {'"' + passport + '"'})};
    for (const QString &html : pages) {
        const Object hostile = add(Root::Documents, Entry::Document, "Hello", {{"docData", html}});
        const QString package = folder.filePath("hostile");
        QFile::remove(package);
        writeFile(package, {});
        writePackage(package, {{{hostile.id, hostile.type, 0, hostile.name, {}}, false}}, database);
        const int merged = copyFromPackage(database, package).value(0).id;
        AddItemToTree(w(), gui().tvKavetta->find(Root::New), merged, "Hello", Entry::Document);
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(merged));
        KVObject::EditObj(w(), false);
        QCOMPARE(openObject(gui().stabDocEdit), merged);
        QVERIFY(gui().txtDocEditor->toPlainText().startsWith("Look here"));
        gui().btnSaveDoc->click();  // what the editor has read from it is written in the plainest form
        const auto stored = Decrypt::DecryptData(
            w(), db().value("select docData from DocObj where docID=:id", {{"id", merged}}).toByteArray());
        QVERIFY2(stored && !stored->contains(passport.toUtf8()), qPrintable(html));
    }
}

JOURNEY(Packages)
#include "packages.moc"
