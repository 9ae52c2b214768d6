/*
 * Takes pictures through the whole program: from files, the clipboard, the tree and the window
 * itself into the database, onto their own page, into texts and into PDFs. Most tests call
 * start(), put rows in place with add(), open one with view() as a double click would, press the
 * real buttons, and then compare what is stored with what the page shows. Where a question will
 * come up, the answers must be queued before the action that asks it, and they are used in their
 * order. Pictures in texts are read later than the text itself, so such tests wait for them or
 * check that nobody has to.
 */
#include <QClipboard>
#include <QMimeData>
#include <QScrollBar>
#include <QTextBlock>

#include "core/paths.h"
#include "core/pictures.h"
#include "core/references.h"
#include "core/richtext.h"
#include "editor/edit.h"
#include "editor/fitted_pictures.h"
#include "editor/insert_images.h"
#include "editor/pdf.h"
#include "editor/show_html.h"
#include "mainwindow/messages.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

// Pictures on their own page, in texts, and taken from the window
class PicturePages : public QObject, protected Program {
    Q_OBJECT

private slots:
    void showInTextsForGood();
    void aPageEndsInNoPicture();
    void noPageEndsInAHeading();
    void comeBesideTheWords();
    void manyComeIntoATextAtOnce();
    void comeWithoutWhatHasGone();
    void outliveTheTextThatTheyWereCutFrom();
    void standBelowWordsThatLeaveNoRoom();
    void fitThePage_data();
    void fitThePage();
    void areStoredAsTurnedAndResized_data();
    void areStoredAsTurnedAndResized();
    void askToBeSavedWhenTurned();
    void keepWhatTheCameraNoted();
    void areNeverReplacedByNothing();
    void stayEncrypted();
    void ofTheWindow();
    void oneAfterAnother();

private:
    // Red, with a blue corner at the top left that tells how it was turned
    static QImage picture(int width, int height) {
        // The corner is a quarter of each side, 100 by 50 points for 400 by 200. After turning and
        // resizing it is still big enough to be looked for a few points from the edge.
        QImage image(width, height, QImage::Format_RGB32);
        image.fill(Qt::red);
        for (int x = 0; x < width / 4; ++x)
            for (int y = 0; y < height / 4; ++y) image.setPixelColor(x, y, Qt::blue);
        return image;
    }
    // save() opens the buffer itself. JPG doesn't keep colours exactly, which is why the tests ask
    // for blue above 200 and not for pure blue.
    static QByteArray encoded(const QImage &image, const char *format = "PNG") {
        QBuffer buffer;
        image.save(&buffer, format);
        return buffer.data();
    }
    // Stores the bytes as they are given, without looking whether they are a picture; some tests
    // need it so. Type and format say picture unless told otherwise, whatever the data is.
    int add(const QString &name, const QByteArray &data, const char *format = "image/png,png,503,1") {
        // Kept for the whole run and raised before use, so the first number is 5001 and none comes
        // twice, even across tests.
        static int DBID = 5000;
        db().run(
            "insert into binObj (binID, binType, binDisplayName, binFormatType, binData) values (:id, 503, :name, "
            ":format, :data)",
            {{"id", ++DBID}, {"name", name}, {"format", format}, {"data", data}});
        // The new item becomes the current one, so that view() right afterwards opens it.
        gui().tvKavetta->setCurrentItem(AddItemToTree(w(), nullptr, DBID, name, 503));
        return DBID;
    }
    void view() { emit gui().tvKavetta->itemDoubleClicked(gui().tvKavetta->currentItem(), 0); }
    // Empty if the row is gone, by which tests also see that an object was removed.
    QByteArray stored(int DBID) {
        return db().value("select binData from binObj where binID=:id", {{"id", DBID}}).toByteArray();
    }
    int count() { return db().value("select count(*) from binObj").toInt(); }
    // Size of the picture as it is on the page at the moment, fitted or zoomed, not as it is
    // stored. Empty if the page holds none.
    QSize shown() { return gui().lblImageView->pixmap(Qt::ReturnByValue).size(); }
};

void PicturePages::aPageEndsInNoPicture() {
    QTextEdit editor;
    prepareEditor(&editor);
    // Higher than the page has room for at its natural size, and its line is made higher still by
    // the 115%, so it would easily reach over the end of a page.
    QImage photo(1500, 3000, QImage::Format_RGB32);
    photo.fill(Qt::darkCyan);
    // The document gets the picture under its address, so that this test needs no database.
    editor.document()->addResource(QTextDocument::ImageResource, QUrl("cid:1001"), photo);
    editor.setHtml("<p>Before</p><p style='line-height:115%'><img src='cid:1001'></p><p>After</p>");
    QTemporaryFile file;
    // flush() matters: another program reads the file by its name while it is still open here.
    QVERIFY(file.open() && file.write(PDF::Render(editor, QPageSize::A4, {})) && file.flush());
    QProcess list;
    list.start("pdfimages", {"-list", file.fileName()});
    QVERIFY(list.waitForFinished());
    // The tool prints a line for each picture drawn. One cut by the end of a page would be drawn
    // on both pages and counted twice.
    QCOMPARE(list.readAllStandardOutput().count("image"), 1);  // on one page
}

void PicturePages::noPageEndsInAHeading() {
    QTextEdit editor;
    prepareEditor(&editor);
    QString text;
    // One to seven paragraphs follow the headings in turn, so the chapters differ in height and
    // the ends of pages fall on many different places among them.
    for (int i = 0; i < 60; ++i) text += "<h2>Chapter</h2><h3>Part</h3>" + QString("<p>Words</p>").repeated(i % 7 + 1);
    editor.setHtml(text);
    QTemporaryFile file;
    QVERIFY(file.open() && file.write(PDF::Render(editor, QPageSize::A4, {})) && file.flush());
    QProcess words;
    words.start("pdftotext", {file.fileName(), "-"});
    QVERIFY(words.waitForFinished());
    // The tool ends each page with a form feed, so the text can be divided into pages there.
    const QStringList pages = QString(words.readAllStandardOutput()).split('\f', Qt::SkipEmptyParts);
    // With only a page or two the check below would prove little.
    QVERIFY(pages.size() > 5);
    // A heading left behind would make the page end in "Chapter" or "Part".
    for (const QString &page : pages) QVERIFY2(page.trimmed().endsWith("Words"), qPrintable(page));
}

void PicturePages::showInTextsForGood() {
    start();
    const QTemporaryDir folder;
    // The name has a blank and the signs "%", "#" and "?", which mean something else in an
    // address; the picture must be found all the same.
    const QString photo = folder.filePath("50% of #1?.jpg"), second = folder.filePath("b.bmp"),
                  broken = folder.filePath("broken.png");
    picture(40, 30).save(photo);
    picture(50, 30).save(second);
    // Named like a picture, but with a few words in it, so that only reading it can tell.
    QFile file(broken);
    QVERIFY(file.open(QIODevice::WriteOnly) && file.write("no picture") > 0);
    file.close();
    {
        DialogAnswers answers({"Album"});
        gui().actionNewDocument->trigger();
    }
    const int album = openObject(gui().stabDocEdit);
    gui().txtDocEditor->setPlainText("Before");

    add("From the tree.png", encoded(picture(20, 10)));
    gui().actionInsertImage->trigger();
    QClipboard &clipboard = *QGuiApplication::clipboard();
    // Offers the same files twice, as addresses and as text. Pasting has to choose the addresses,
    // or the paths would appear as words.
    const auto copyFiles = [&](const QStringList &paths) {
        auto *data = new QMimeData;
        QList<QUrl> urls;
        for (const QString &path : paths) urls << QUrl::fromLocalFile(path);
        data->setUrls(urls);
        data->setText(paths.join('\n'));  // as file managers do
        clipboard.setMimeData(data);
    };
    {
        // "ok" closes the box about the damaged file, "cancel" refuses the first paste of the
        // copied image, and "Clip" names it the second time.
        DialogAnswers answers({"ok", "cancel", "Clip"});
        copyFiles({photo, second});
        QTest::keyClick(gui().txtDocEditor, Qt::Key_V, Qt::ControlModifier);
        gui().txtDocEditor->undo();  // all that came at once
        // Only the picture from the tree is left, so one step back took both files.
        QCOMPARE(namedIn(gui().txtDocEditor->toHtml()).size(), 1);
        gui().txtDocEditor->redo();
        copyFiles({broken});
        gui().actionEditPasteImage->trigger();
        QVERIFY(answers.said.last().contains("damaged"));
        const QString plan = folder.filePath("plan.txt");
        QVERIFY(QFile::copy(broken, plan));
        copyFiles({plan});
        gui().actionEditPasteImage->trigger();
        clipboard.setImage(picture(60, 50));
        const int before = count();
        const QString text = gui().txtDocEditor->toHtml();
        gui().actionEditPasteImage->trigger();
        // After "cancel" neither a row nor a change in the text may remain.
        QCOMPARE(count(), before);
        QCOMPARE(gui().txtDocEditor->toHtml(), text);
        gui().actionEditPasteImage->trigger();
    }
    gui().btnSaveDoc->click();
    gui().tabMainL->setCurrentIndex(w().tabDontForget);
    gui().txtDF->setFocus();
    // Two forms of a picture at once, with different sizes, so that the size tells later which was
    // taken: the PNG with 60 by 50 points.
    auto *ofAnother = new QMimeData;  // program
    ofAnother->setData("image/bmp", encoded(picture(8, 8), "BMP"));
    ofAnother->setData("image/png", encoded(picture(60, 50)));
    clipboard.setMimeData(ofAnother);
    {
        DialogAnswers answers({"ok"});
        gui().actionEditPasteImage->trigger();
    }
    // From here on nothing can come from memory; texts and pictures are read from the database.
    restart();

    // Asks the document for what it would draw at each "cid:" address, in the order of the text.
    const auto sizes = [](const QTextEdit *editor) {
        QVector<QSize> found;
        for (const int DBID : namedIn(editor->toHtml()))
            found << editor->document()
                         ->resource(QTextDocument::ImageResource, QUrl("cid:" + QString::number(DBID)))
                         .value<QImage>()
                         .size();
        return found;
    };
    QCOMPARE(sizes(gui().txtDF), QVector<QSize>({{60, 50}}));
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(album));
    view();
    const QSize linked(22, 22);  // the icon for a missing one: the file is no picture
    QCOMPARE(sizes(gui().txtDocViewer), QVector<QSize>({{20, 10}, {40, 30}, {50, 30}, linked, {60, 50}}));
    // Five objects belong to the album, both in the table and as branches of its item. The damaged
    // file and the refused paste left none.
    QCOMPARE(db().value("select count(*) from binObj where binBelongsToID=:id", {{"id", album}}).toInt(), 5);
    QCOMPARE(gui().tvKavetta->find(album)->childCount(), 5);
    QFile original(photo);
    QVERIFY(original.open(QIODevice::ReadOnly));
    // The very bytes of the file are stored; a picture that comes from a file isn't encoded anew.
    QCOMPARE(stored(db().value("select binID from binObj where binDisplayName like '50%'").toInt()),
             original.readAll());
}

// A diary whose photos are still read
void PicturePages::comeBesideTheWords() {
    start();
    {
        DialogAnswers answers({"Diary"});
        gui().actionNewDocument->trigger();
    }
    const int diary = openObject(gui().stabDocEdit), photos = 30;
    // 24 million points each, so that reading thirty of them takes long enough to catch the text
    // while they are still missing.
    const QByteArray photo = encoded(picture(6000, 4000), "JPG");
    QString html;
    for (int i = 0; i < photos; ++i)
        html +=
            QString("<p>Day %1<br><img src=\"cid:%2\"></p>").arg(i).arg(add("Photo", photo, "image/jpeg,jpg,503,1"));
    // Written straight into the tables, then read by a fresh start, so that no picture is in
    // memory when the diary opens.
    db().run("update DocObj set docData=:html where docID=:id", {{"html", html}, {"id", diary}});
    db().run("update binObj set binBelongsToID=:id", {{"id", diary}});
    restart();
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(diary));
    gui().actionEdit->trigger();
    auto *text = static_cast<RichText *>(gui().txtDocEditor->document());
    // A picture that is still being read is replaced by an image that carries a mark under the key
    // stillToCome. The last one in the text is asked, as it is the most likely to be missing
    // still.
    const auto isLoading = [&] {
        const int last = namedIn(text->toHtml()).last();
        const QVariant found = text->resource(QTextDocument::ImageResource, QUrl("cid:" + QString::number(last)));
        return !found.value<QImage>().text(stillToCome).isEmpty();
    };
    QVERIFY(isLoading());
    const QSizeF size = text->size();
    // Marks the text as changed, so that the button has something to save.
    text->setModified();
    gui().btnSaveDoc->click();
    // Saving in the meantime must keep the addresses of all thirty, not the images that stand in
    // for them.
    QCOMPARE(namedIn(db().value("select docData from DocObj where docID=:id", {{"id", diary}}).toString()).size(),
             photos);
    gui().actionPDFA4->trigger();  // waits for them
    QVERIFY(!isLoading());
    QCOMPARE(text->size(), size);
    QProcess reader;
    const QTemporaryDir folder;
    // The finished PDF is an object in the same table, so it is fetched by its format and written
    // out for the tool to read.
    writeFile(folder.filePath("diary.pdf"),
              db().value("select binData from binObj where binFormatType like '%pdf%'").toByteArray());
    reader.start("pdfimages", {"-list", folder.filePath("diary.pdf")});
    reader.waitForFinished();
    QCOMPARE(reader.readAllStandardOutput().count(" image "), photos);
}

void PicturePages::manyComeIntoATextAtOnce() {
    start();
    {
        DialogAnswers answers({"Album"});
        gui().actionNewDocument->trigger();
    }
    // 3 million points each, 210 million for all seventy.
    const QByteArray photo = encoded(picture(2000, 1500), "JPG");
    QVector<int> photos;
    for (int i = 0; i < 70; ++i) photos << add("Photo", photo, "image/jpeg,jpg,503,1");
    // The item added last is still selected; cleared, so that just the photos of the list are
    // taken.
    gui().tvKavetta->clearSelection();
    for (const int DBID : photos) gui().tvKavetta->find(DBID)->setSelected(true);
    auto *dragged = new QMimeData;
    // The type under which Qt's views offer dragged items. The content here is a mere word, so the
    // photos can only be found through the selection in the tree.
    dragged->setData("application/x-qabstractitemmodeldatalist", "items");
    QGuiApplication::clipboard()->setMimeData(dragged);
    auto *text = static_cast<RichText *>(gui().txtDocEditor->document());
    text->isMail = true;  // so many are read smaller there
    gui().actionEditPasteImage->trigger();
    const auto shown = [&](int DBID) {
        return text->resource(QTextDocument::ImageResource, QUrl("cid:" + QString::number(DBID))).value<QImage>();
    };
    const QVector<int> inText = namedIn(text->toHtml());
    QCOMPARE(inText.size(), photos.size());
    QVERIFY(!shown(inText.last()).text(stillToCome).isEmpty());  // nobody waits for them
    text->waitForPictures();
    qint64 points = 0;
    for (const int DBID : inText) {
        // The blue corner shows that it is the photo itself and not the image that stood in for
        // it.
        QVERIFY(shown(DBID).pixelColor(9, 9).blue() > 200);
        // Though read smaller, a picture still knows its natural height of 1500 points, give or
        // take the rounding.
        QVERIFY(qAbs(naturalSize(shown(DBID)).height() - 1500) < 3);
        points += pointsOf(shown(DBID).size());
    }
    // Together they keep to about 48 million points instead of 210, which is less than 0.7 million
    // for each. The lower bound sees to it that they aren't made needlessly small.
    QVERIFY2(points > 45'000'000 && points < 51'000'000, qPrintable(QString::number(points)));
    // A single step takes back all seventy.
    gui().txtDocEditor->undo();
    QCOMPARE(namedIn(text->toHtml()).size(), 0);
    KVObject::Remove(w(), {{inText.last(), 0, 503, ""}});  // no text shows it
    // Redoing puts back the address of an object that was removed in between. The icon for a
    // missing picture has to appear, not the old image from memory.
    gui().txtDocEditor->redo();
    text->waitForPictures();
    QCOMPARE(shown(inText.last()).size(), missingPicture().size());
    gui().txtDocEditor->undo();

    // In a long diary they leave the view where they land.
    QTextEdit &diary = *gui().txtDocEditor;
    diary.setPlainText(QString("A day\n").repeated(500));
    diary.verticalScrollBar()->setValue(diary.verticalScrollBar()->maximum() / 2);
    // Puts the cursor in the middle of what is visible. If it stayed at the start, pasting would
    // rightly scroll there.
    diary.setTextCursor(diary.cursorForPosition(diary.viewport()->rect().center()));
    const int top = diary.verticalScrollBar()->value();
    gui().tvKavetta->clearSelection();
    gui().tvKavetta->find(add("Icon", encoded(picture(20, 10))))->setSelected(true);
    gui().actionEditPasteImage->trigger();
    QCOMPARE(namedIn(text->toHtml()).size(), 1);
    // The icon landed in view, so the bar has no reason to move.
    QCOMPARE(diary.verticalScrollBar()->value(), top);
}

// A mail run may take an item away while the user is asked about the picture.
void PicturePages::outliveTheTextThatTheyWereCutFrom() {
    start();
    // One queue for the whole test: the name of the first document, the consent to remove it, and
    // the name of the second.
    DialogAnswers answers({"Old", "yes", "New"});
    gui().actionNewDocument->trigger();
    const int old = openObject(gui().stabDocEdit);
    gui().tvKavetta->clearSelection();
    gui().tvKavetta->find(add("Photo", encoded(picture(60, 50))))->setSelected(true);
    Edit::InsertImage(w());
    w().PasswdPrivate = "set while it is open";
    gui().chkDocEditEncrypt->setChecked(true);
    gui().btnSaveDoc->click();
    // The cut text lives on in the clipboard, while the stored document no longer names the
    // picture.
    gui().txtDocEditor->selectAll();
    gui().txtDocEditor->cut();
    gui().btnSaveDoc->click();
    gui().tvKavetta->goTo(gui().tvKavetta->find(old));
    // Takes the old document away. After that an address in the clipboard would lead to nothing.
    gui().actionRemove->trigger();
    gui().actionNewDocument->trigger();
    gui().txtDocEditor->paste();
    gui().btnSaveDoc->click();
    const QString html = db().value("select docData from DocObj where docDisplayName='New'").toString();
    // The pasted picture has to bring its own data, since the object that it came from can't be
    // counted on any more.
    QVERIFY2(html.contains("src=\"data:image/png"), qPrintable(html));
}

void PicturePages::comeWithoutWhatHasGone() {
    start();
    {
        DialogAnswers answers({"Album"});
        gui().actionNewDocument->trigger();
    }
    gui().btnSaveDoc->click();
    // The report gets a number far from the photo's and has an item in the tree, but no row in a
    // table.
    const int photo = add("photo.png", encoded(picture(20, 10))), report = photo + 1000;
    view();
    // Marks the page of the picture as changed, so that taking the picture into the text asks
    // about it first.
    setChanged(gui().tabImages, [] {});
    showPage(w(), gui().stabDocEdit);
    AddItemToTree(w(), nullptr, report, "Not received", Entry::Email)->setSelected(true);
    gui().tvKavetta->find(photo)->setSelected(true);
    // Runs only when events are handled next, and so after the dragged data below was made with
    // both items in it.
    QTimer::singleShot(0, [&] { KVTree::RemoveTreeItems(w(), {report}); });
    // mimeData() hands over what it made, so the pointer here has to delete it.
    const std::unique_ptr<QMimeData> dragged(
        gui().tvKavetta->model()->mimeData(gui().tvKavetta->selectionModel()->selectedIndexes()));
    DialogAnswers answers({"save"});
    Edit::PasteImageFromMime(w(), dragged.get());
    // The photo has arrived, but there is no link to the report, which would lead nowhere.
    const QString text = gui().txtDocEditor->toHtml();
    QVERIFY2(text.contains("<img") && !text.contains("<a "), qPrintable(text));
}

void PicturePages::standBelowWordsThatLeaveNoRoom() {
    RichText text;
    fitPictures(&text);
    QTextCursor cursor(&text);
    cursor.insertText("Words here ");
    cursor.insertImage(picture(700, 300), "cid:1");
    // The picture is 700 points wide. At 900 it stands beside the words, at 750 they leave too
    // little room and it goes to a second line, and at 400 it must be made smaller as well.
    for (const int width : {900, 750, 400}) {
        text.setTextWidth(width);
        const QTextLayout *lines = text.begin().layout();
        const QRectF first = lines->lineAt(0).naturalTextRect(),
                     last = lines->lineAt(lines->lineCount() - 1).naturalTextRect();
        QCOMPARE(lines->lineCount(), width == 900 ? 1 : 2);
        QCOMPARE(first.height() > 250, width == 900);
        // Fitted to 400, its height is 300 * 400 / 700, about 171 points, so it stays above 150
        // even there.
        QVERIFY(last.height() > 150 && last.right() <= width);
    }
}

void PicturePages::fitThePage_data() {
    QTest::addColumn<QSize>("size");
    QTest::addColumn<QSize>("fitted");
    // The width decides: 800 / 1920 of 1080 is 450, which is below 600.
    QTest::newRow("wide") << QSize(1920, 1080) << QSize(800, 450);
    // The height decides: 600 / 2000 of 600 is 180.
    QTest::newRow("high") << QSize(600, 2000) << QSize(180, 600);
    // A height two points above the 600 is put up with.
    QTest::newRow("a trifle too high") << QSize(850, 640) << QSize(799, 602);
    // Fitted by its width alone it would be 780 high. The height has to decide: 600 / 3900 of 4000
    // is 615.
    QTest::newRow("wider than high, yet too high") << QSize(4000, 3900) << QSize(615, 600);
    // Has room enough, and isn't made larger to fill the page.
    QTest::newRow("small") << QSize(500, 400) << QSize(500, 400);
}
void PicturePages::fitThePage() {
    QFETCH(QSize, size);
    QFETCH(QSize, fitted);
    start();
    gui().areaImageView->setFixedSize(800, 600);
    const int DBID = add("Photo.png", encoded(picture(size.width(), size.height())));
    view();
    QCOMPARE(shown(), fitted);
    QCOMPARE(gui().txtImageResizeValue->text() + ' ' + gui().txtImageResizeWidth->text(),
             "100 " + QString::number(size.width()));  // of what Save would store
    QCOMPARE(openObject(gui().tabImages), DBID);
    gui().areaImageView->setFixedSize(400, 300);
    // The page follows its new size a little later, hence the waiting. Three points of height are
    // allowed, as a picture may be a trifle too high.
    QTRY_VERIFY(shown().width() <= 400 && shown().height() <= 303);
    gui().actionImageZoomIn->trigger();
    const QSize zoomed = shown();
    gui().areaImageView->setFixedSize(500, 400);
    // Time enough for the page to fit the picture again if it were going to. After zooming by hand
    // it must not.
    QTest::qWait(300);
    QCOMPARE(shown(), zoomed);
}

void PicturePages::areStoredAsTurnedAndResized_data() {
    QTest::addColumn<QString>("name");
    QTest::addColumn<int>("turns");
    QTest::addColumn<QString>("percent");
    QTest::addColumn<QString>("newName");
    QTest::addColumn<QString>("format");
    QTest::addColumn<QSize>("size");
    QTest::addColumn<QPoint>("blue");
    // The fraction is dropped: 50% of 400 is 200, while 50.9% would give 203. The name ends in
    // JPG, so it is stored as JPEG, although add() was given a PNG.
    QTest::newRow("half") << "Photo.JPG" << 0 << "50.9"
                          << "Photo.JPG"
                          << "image/jpeg,jpg,502,1" << QSize(200, 100) << QPoint(5, 5);
    // One turn to the right takes the corner from the top left to the top right.
    QTest::newRow("turned") << "a.jpeg" << 1 << "100"
                            << "a.jpeg"
                            << "image/jpeg,jpg,502,1" << QSize(200, 400) << QPoint(195, 5);
    // Three turns bring it to the bottom left. A GIF is stored as PNG, and its name changes with
    // it.
    QTest::newRow("turned thrice") << "map.gif" << 3 << "100"
                                   << "map.png"
                                   << "image/png,png,503,1" << QSize(200, 400) << QPoint(5, 395);
    // Half a turn and half as much again: 600 by 300, with the corner at the bottom right. A name
    // without an ending gets one.
    QTest::newRow("both") << "Scan" << 2 << "150"
                          << "scan.png"
                          << "image/png,png,503,1" << QSize(600, 300) << QPoint(595, 295);
}
void PicturePages::areStoredAsTurnedAndResized() {
    QFETCH(QString, name);
    QFETCH(int, turns);
    QFETCH(QString, percent);
    QFETCH(QSize, size);
    QFETCH(QPoint, blue);
    start();
    const int DBID = add(name, encoded(picture(400, 200)));
    const QString address = "cid:" + QString::number(DBID);
    // Size of the same picture in another text that is open meanwhile; it has to follow what is
    // stored.
    const auto inText = [&] {
        return gui().txtDF->document()->resource(QTextDocument::ImageResource, address).value<QImage>().size();
    };
    showHtml(gui().txtDF, readPictures(w(), "<img src='" + address + "'>"));
    static_cast<RichText *>(gui().txtDF->document())->waitForPictures();
    view();
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->topLevelItem(0));  // the page counts, not the selection
    for (int i = 0; i < turns; ++i) gui().btnImageRotate->click();
    gui().txtImageResizeValue->setText(percent);
    QTest::keyClick(gui().txtImageResizeValue, Qt::Key_Return);
    // Done twice, because applying again must change nothing: half of the picture stays half and
    // doesn't become a quarter.
    for (int again = 0; again < 2; ++again) {
        // Taken before zooming out, as that would change what is on the page.
        const QImage onPage = gui().lblImageView->pixmap(Qt::ReturnByValue).toImage();
        gui().actionImageZoomOut->trigger();  // only on the page
        {
            // Only making it smaller loses something, so only then is there a question, and only
            // the first time. An empty list means that none is expected.
            DialogAnswers answers(!again && percent.toDouble() < 100 ? QStringList{"yes"} : QStringList());
            gui().btnImageResizeApply->click();
        }
        const QImage image = QImage::fromData(stored(DBID));
        QCOMPARE(image.size(), size);
        QCOMPARE(onPage.size(), size);
        QVERIFY(image.pixelColor(blue).blue() > 200);
        QVERIFY(onPage.pixelColor(blue).blue() > 200);
        const Row row = db().row("select binDisplayName, binFormatType from binObj where binID=:id", {{"id", DBID}});
        QTEST(row[0].toString(), "newName");
        QTEST(row[1].toString(), "format");
        QTEST(gui().tvKavetta->find(DBID)->text(0), "newName");
        // The text reads its pictures later, so its size may take a moment to follow.
        QTRY_COMPARE(inText(), size);
    }
}

void PicturePages::askToBeSavedWhenTurned() {
    start();
    const int turned = add("Turned.png", encoded(picture(300, 200))),
              other = add("Other.png", encoded(picture(30, 20)));
    // Tries to open another picture and tells which one the page holds afterwards; if the user
    // cancels, that is still the former one.
    const auto open = [&](int DBID) {
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(DBID));
        view();
        return openObject(gui().tabImages);
    };
    open(turned);
    gui().btnImageRotate->click();
    KVObject::Rename(w(), turned, "Tower.png");  // the page takes in what others store, and stays turned
    QCOMPARE(shown(), QSize(200, 300));
    // The two times "cancel" are for opening the other picture and for the action after it. "save"
    // lets the third try pass, and "discard" belongs to the last turn, far below.
    DialogAnswers answers({"cancel", "cancel", "save", "discard"});
    QCOMPARE(open(other), turned);
    gui().actionShow->trigger();
    QCOMPARE(openObject(gui().tabImages), turned);
    QCOMPARE(open(other), other);
    QCOMPARE(QImage::fromData(stored(turned)).size(), QSize(200, 300));

    open(turned);
    const QByteArray before = stored(turned);
    gui().ImageResizeSlider->setValue(50);  // on the screen
    QCOMPARE(shown(), QSize(100, 150));
    gui().xbtnSaveTreeview->click();
    // Saving succeeds but writes nothing, because the size on the screen isn't a change to the
    // picture.
    QVERIFY(savePage(w(), gui().tabImages));
    QCOMPARE(stored(turned), before);
    gui().btnImageRotate->click();
    QVERIFY(savePage(w(), gui().tabImages));
    QCOMPARE(QImage::fromData(stored(turned)).size(), QSize(300, 200));  // only "Apply" stores a size
    gui().btnImageRotate->click();
    QCOMPARE(open(other), other);
    open(turned);
    // The discarded turn is gone: the page shows again what was stored by the turn before it.
    QCOMPARE(shown(), QSize(300, 200));
}

void PicturePages::keepWhatTheCameraNoted() {
    start();
    // Held upright (6), a date, and a small picture of its own behind them
    const QByteArray date("2026:07:14 10:00:00\0", 20);
    const QByteArray notes = QByteArray::fromHex(
                                 "ffe1 0048 457869660000 49492a0008000000 0200"
                                 "1201 0300 01000000 06000000"
                                 "3201 0200 14000000 26000000 3a000000") +
                             date + QByteArray(6, '\0');
    QByteArray photo = encoded(picture(300, 200), "JPG");
    // Goes right behind the two bytes that begin every JPEG, where notes of a camera belong.
    photo.insert(2, notes);
    const int DBID = add("Phone.jpg", photo, "image/jpeg,jpg,503,1");
    view();
    // Stored lying, shown upright: the page obeys the note about how the camera was held.
    QCOMPARE(shown(), QSize(200, 300));
    gui().btnImageRotate->click();
    gui().btnImageResizeApply->click();
    QVERIFY(stored(DBID).contains(date));
    view();
    // Turned once more it lies on its side, and it opens just like that. If the old note were
    // still obeyed, the picture would be turned twice.
    QCOMPARE(shown(), QSize(300, 200));

    // Notes that lead nowhere
    for (const char *place : {"ffffffff", "36000000", "47000000"}) {
        // Each round starts from the intact photo, so the damage of one place doesn't carry over
        // to the next.
        QByteArray broken = photo;
        broken.replace(16, 4, QByteArray::fromHex(place));
        db().run("update binObj set binData=:data where binID=:id", {{"id", DBID}, {"data", broken}});
        view();
        gui().btnImageRotate->click();
        gui().btnImageResizeApply->click();
        // Notes that can't be followed are left out, while the picture itself is stored and can
        // still be read.
        QVERIFY(!stored(DBID).contains(date));
        QVERIFY(!decodePicture(stored(DBID)).isNull());
    }
}

void PicturePages::areNeverReplacedByNothing() {
    start();
    const int good = add("Good.png", encoded(picture(300, 200)));
    view();
    const QByteArray before = stored(good);
    DialogAnswers answers({"ok", "cancel", "ok", "ok"});
    add("Bad.png", "no picture");
    view();
    add("Locked.png", "<encrypted>x");
    view();
    QVERIFY(answers.said[0].contains("can't be shown"));
    QVERIFY(answers.said[1].contains("no password that you have entered"));
    // Neither of the two could be opened, so the page still holds the good one.
    QCOMPARE(openObject(gui().tabImages), good);

    gui().actionImageEncrypt->trigger();  // without a password
    // Far more steps than the picture has room for; it has to stop at some size above nothing.
    for (int i = 0; i < 40; ++i) gui().actionImageZoomOut->trigger();
    QVERIFY(!shown().isEmpty());
    QCOMPARE(stored(good), before);
    gui().btnImageRotate->click();
    // The row is changed behind the page's back to something that can't be read. Applying the turn
    // must leave it alone.
    db().run("update binObj set binData='<encrypted>x' where binID=:id", {{"id", good}});
    gui().btnImageResizeApply->click();
    QCOMPARE(stored(good), QByteArray("<encrypted>x"));

    // A picture that no item shows must not take another object with it.
    const int other = add("Other.png", before);
    // The item is gone, but the page still holds its picture, and the tree's current item is by
    // now another one. Deleting must go by the page.
    delete gui().tvKavetta->find(good);
    answers.waiting << "ok";
    gui().btnImageDelete->click();
    QCOMPARE(count() > 0 && !stored(other).isEmpty(), true);
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(other));
    answers.waiting << "discard"
                    << "cancel";  // it is closed by now
    view();
    gui().btnImageDelete->click();
    // Now page and item agree, so the row and the item both go, and the page is left empty.
    QVERIFY(stored(other).isEmpty());
    QVERIFY(!gui().tvKavetta->find(other));
    QVERIFY(shown().isEmpty());
}

void PicturePages::stayEncrypted() {
    start();
    const int DBID = add("Secret.png", encoded(picture(300, 200)));
    view();
    w().PasswdPrivate = "own";
    gui().actionImageEncrypt->trigger();
    QVERIFY(stored(DBID).startsWith("<encrypted>"));
    gui().btnImageRotate->click();
    // Storing encodes the picture anew, so it has to be encrypted again as well, not only when the
    // user asks for it.
    gui().btnImageResizeApply->click();
    QVERIFY(stored(DBID).startsWith("<encrypted>"));
    view();
    // Opened again it is decrypted with the password entered above, and the turn has been kept.
    QCOMPARE(shown(), QSize(200, 300));
}

void PicturePages::ofTheWindow() {
    start();
    const int open = add("Open.png", encoded(picture(300, 200)));
    view();
    const QByteArray before = stored(open);
    QLabel *label = gui().lblImageView;
    // In coordinates of the window, since the label shows something else while the user selects.
    const QPoint middle = label->mapTo(&w(), label->rect().center());
    QColor inMiddle;
    const auto select = [&](QPoint from, QPoint to) {
        DialogAnswers answers({"ok"});
        gui().actionMakeScreenshotFromSelection->trigger();
        // QVERIFY returns only from this lambda; the test itself goes on, though it counts as
        // failed.
        QVERIFY(!gui().tabMainL->isVisible());
        inMiddle = w().grab().toImage().pixelColor(middle);
        QTest::mousePress(label, Qt::LeftButton, {}, label->mapFrom(&w(), from));
        // Made by hand so that it says that the left button is held during the move.
        QMouseEvent move(QEvent::MouseMove, label->mapFrom(&w(), to), Qt::NoButton, Qt::LeftButton, {});
        QApplication::sendEvent(label, &move);
        QTest::mouseRelease(label, Qt::LeftButton, {}, label->mapFrom(&w(), to));
        w().CopyImageFromSelection();  // as by Ctrl+Alt+S
        QVERIFY(gui().tabMainL->isVisible());
    };
    const int pictures = count();
    // Pressed and released at the same point: no area, so no picture is stored.
    select({300, 200}, {300, 200});
    QCOMPARE(inMiddle, QColor(Qt::red));  // of the open picture
    QCOMPARE(count(), pictures);
    // Drawn from the lower right to the upper left, which must work as well. Both ends count: 300
    // - 100 + 1 = 201 and 200 - 50 + 1 = 151.
    select({300, 200}, {100, 50});
    const int taken = itemId(gui().tvKavetta->currentItem());
    QCOMPARE(QImage::fromData(stored(taken)).size(), QSize(201, 151));
    QCOMPARE(gui().tvKavetta->currentItem()->text(0), "Kavetta Screenshot " + QString::number(taken));
    QCOMPARE(itemId(gui().tvKavetta->currentItem()->parent()), 16);
    QCOMPARE(shown(), QSize(201, 151));
    gui().btnImageResizeApply->click();  // works on what is shown now
    // Applying went to the new screenshot; the picture that was open before has kept its bytes.
    QCOMPARE(stored(open), before);
}

void PicturePages::oneAfterAnother() {
    start();
    const int first = add("1.png", encoded(picture(30, 20))), text = add("2.txt", "text"),
              last = add("3.png", encoded(picture(40, 20)));
    const QString page =
        QString("<img src=\"cid:%1\"><a href=\"cid:%2\">x</a><img src=\"cid:%3\">").arg(first).arg(text).arg(last);
    // The first page names two pictures with a link between them, which is no picture to show. The
    // second page has none at all.
    db().run("insert into DocObj (docID, docType, docData) values (4000, 3, :page), (4001, 3, 'none')",
             {{"page", page}});
    gui().tvKavetta->setCurrentItem(AddItemToTree(w(), nullptr, 4000, "Slideshow", 3));
    // The first brackets give the seconds, so "(12) slideshow (8)" runs at 12. Less than 5, a
    // fraction, a number too large or a closing bracket before the opening one give one second.
    for (const auto &[name, interval] :
         std::initializer_list<std::pair<const char *, int>>{{"Holiday slideshow (8)", 8000},
                                                             {"slideshow (5)", 5000},
                                                             {"slideshow (4)", 1000},
                                                             {"slideshow (2.5)", 1000},
                                                             {"slideshow) (8)", 1000},
                                                             {"slideshow (99999999999)", 1000},
                                                             {"(12) slideshow (8)", 12000}}) {
        // Only the row gets the new name; the item is still called "Slideshow". So the time must
        // come from the database.
        db().run("update DocObj set docDisplayName=:name where docID=4000", {{"name", name}});
        gui().actionPlay->trigger();
        QCOMPARE(w().SlideShowTimer.interval(), interval);
        QCOMPARE(openObject(gui().tabImages), first);
    }
    // Steps by hand instead of waiting for the timer. The first step shows the first picture, the
    // next skips the link, and after the last it begins again.
    for (int shown : {first, last, first}) {
        w().SlideShow();
        QCOMPARE(openObject(gui().tabImages), shown);
    }
    gui().actionImageStopSlideShow->trigger();
    QVERIFY(!w().SlideShowTimer.isActive());
    // With the show stopped, this action sets it going again.
    gui().actionStopSlideShow->trigger();
    QVERIFY(w().SlideShowTimer.isActive());
    gui().tvKavetta->setCurrentItem(AddItemToTree(w(), nullptr, 4001, "Slideshow", 3));
    gui().actionPlay->trigger();
    // The timer was still running from the line above. Playing a document without pictures must
    // end that show and not start another.
    QVERIFY(!w().SlideShowTimer.isActive());
}

JOURNEY(PicturePages)

#include "pictures.moc"
