/*
 * Drives the main window as a user would: a test puts known items into the database and the tree,
 * prepares the answers to the coming dialogs, triggers an export and checks what came out. PDFs
 * are read back from the database, other results from a temporary folder, and refusals from the
 * messages that the answers object has collected. Answers are used up in order, so one list may
 * serve several exports. Opening a document also leaves it selected in the tree, and the PDF and
 * save commands then work on it.
 */
#include <sys/resource.h>

#include <QBuffer>
#include <QProcess>
#include <csignal>

#include "core/kinds.h"
#include "core/names.h"
#include "core/secrets.h"
#include "encryption/gnupg.h"
#include "mainwindow/messages.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/tree.h"

// What leaves the database: PDFs, documents and stored files
class Export : public QObject, protected Program {
    Q_OBJECT

    QTemporaryDir folder;

    // Stores a document, selects its new tree item and opens it in the editor. The final
    // comparison makes sure that later clicks act on this document and not on another one.
    void edit(int DBID, const QString &title, const QString &html) {
        Database file(database);
        gui().tvKavetta->setCurrentItem(showNew(
            w(), addObject(file, Root::Documents, Entry::Document, title, {{"docID", DBID}, {"docData", html}}), {}));
        KVObject::EditObj(w(), false);
        QCOMPARE(openObject(gui().stabDocEdit), DBID);
    }
    void addFile(int parent, int DBID, const QString &name, int type, const QString &format, const QByteArray &data) {
        Database file(database);
        showNew(w(),
                addObject(file, parent, type, name,
                          {{"binID", DBID}, {"binOrgFileName", name}, {"binFormatType", format}, {"binData", data}}),
                {});
    }
    QByteArray newPDF() {
        // The highest binID counts as the newest, so call this right after the export in question
        // and before another one adds its own PDF.
        return db().value("select binData from binObj where binType=210 order by binID desc limit 1").toByteArray();
    }
    QByteArray contents(const QString &name) {
        QFile file(folder.filePath(name));
        // A missing file reads as empty, so comparing with text that isn't empty also proves that
        // the file exists.
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }
    // Hidden files are listed too, so a leftover whose name begins with a dot would spoil the
    // counts.
    QStringList files() { return QDir(folder.path()).entryList(QDir::Files | QDir::Hidden); }

private slots:
    void init() {
        start();
        // The tests share one folder path. Without emptying it, files of an earlier test would
        // take names and change the counts of the next.
        QDir(folder.path()).removeRecursively();
        QDir().mkpath(folder.path());
    }
    void tenPagesOfText();
    void picturesFitThePage();
    void papers();
    void documentsAsFiles();
    void storedFiles();
    void aCardOfEachContact();
    void aFullDiskLeavesNoHalfFile();
};

void Export::tenPagesOfText() {
    QString html;
    // 620 lines on ten pages make 62 lines a page. Zero margins and a fixed font size keep that
    // number steady.
    for (int line = 1; line <= 620; ++line)
        html += QString("<p style=\"margin:0px\"><span style=\"font-size:10pt\">Line %1 of it</span></p>").arg(line);
    edit(5000, "Long: story", html);
    // Making the PDF needs another page width than the screen. The editor's own width is kept here
    // to check afterwards that its layout hasn't changed.
    const int pageWidth = gui().txtDocEditor->document()->pageSize().width();
    gui().actionPDFA4->trigger();
    const QString text = textOf(newPDF());
    QCOMPARE(text.count('\f'), 10);
    QVERIFY(text.contains("Line 1 of it\n"));
    QVERIFY(text.contains("Line 620 of it\n"));
    QCOMPARE(gui().txtDocEditor->document()->pageSize().width(), pageWidth);
    const QTreeWidgetItem *item = gui().tvKavetta->currentItem();
    // The colon of the title becomes an underscore, and the PDF is selected as a child of its
    // document.
    QCOMPARE(item->text(0), "Long_ story.pdf");
    QCOMPARE(itemId(item->parent()), 5000);

    // Only the last line is selected, so the PDF must hold that line and nothing else.
    QTextCursor selection = gui().txtDocEditor->textCursor();
    selection.movePosition(QTextCursor::End);
    selection.select(QTextCursor::LineUnderCursor);
    gui().txtDocEditor->setTextCursor(selection);
    gui().btnPDFGenerate->click();
    QCOMPARE(textOf(newPDF()).trimmed(), "Line 620 of it");

    DialogAnswers search({"Line 7 "});
    gui().actionEditFind->trigger();
    gui().btnPDFGenerate->click();
    QVERIFY(textOf(newPDF()).contains("Line 620 of it"));  // what a search marks, nobody has chosen

    gui().btnShowTabEmail->click();
    gui().stabEmail->setCurrentWidget(gui().stabEmailInbox);
    gui().btnPDFGenerate->click();  // nothing is open there
}

void Export::picturesFitThePage() {
    // Only the rightmost 200 of 3000 columns are red. They show on the page only if the picture is
    // scaled down as a whole instead of being cut at the margin.
    QImage photo(3000, 400, QImage::Format_RGB32);
    photo.fill(Qt::white);
    for (int y = 0; y < photo.height(); ++y)
        for (int x = 2800; x < photo.width(); ++x) photo.setPixelColor(x, y, Qt::red);
    QBuffer png;
    photo.save(&png, "PNG");
    // The number 5001 is what "cid:5001" in the document refers to, so the picture is stored
    // first.
    addFile(Root::Images, 5001, "Wide", 503, "image/png,png,503,1", png.data());
    // The blue cell comes last in a row of 21 that asks for 3000 pixels, so it vanishes if the
    // table runs over the paper's edge.
    edit(5000, "Photo",
         "<p><img src=\"cid:5001\"></p><table width=\"3000\"><tr>" + QString("<td>Unbreakable</td>").repeated(20) +
             "<td bgcolor=\"#0000ff\">Blue</td></tr></table>");
    gui().actionPDFA4->trigger();

    QProcess painter;
    // Without file names pdftoppm reads the PDF from its input and writes the picture to its
    // output.
    painter.start("pdftoppm", {"-r", "30", "-png"});
    painter.write(newPDF());
    // Closing the channel marks the end of the PDF. Otherwise the painter would go on waiting for
    // more input.
    painter.closeWriteChannel();
    painter.waitForFinished();
    const QImage page = QImage::fromData(painter.readAllStandardOutput());
    int red = 0, blue = 0;
    for (int y = 0; y < page.height(); ++y)
        for (int x = 0; x < page.width(); ++x) {
            // White paper is high in red and blue as well, so it takes the low green to tell the
            // colours from it.
            const QColor color = page.pixelColor(x, y);
            red += color.red() > 200 && color.green() < 50;
            blue += color.blue() > 200 && color.green() < 50;
        }
    // At 30 dpi an A4 page is 248 pixels wide, so the red strip shrinks to 16 by 33 pixels at
    // most, about 500. The limit of 100 leaves room for margins and blurred edges.
    QVERIFY(red > 100);
    QVERIFY(blue > 5);
}

void Export::papers() {
    // PDF sizes are in points, 72 to an inch of 25.4 mm: 210 mm becomes 595.3 points.
    const auto mm = [](double width, double height) { return QSizeF(width, height) / 25.4 * 72; };
    struct Case {
        // An empty action means the button, which takes the paper from the title. There an ending
        // like "_A2" wins over "[A3]", and a bare "A3" counts for nothing, which leaves A4. A menu
        // action ignores the title, as A4 with "Text_A2" shows.
        QString action, title;
        QSizeF size;
    };
    edit(5000, "Text", "Text");
    for (const Case &c : std::initializer_list<Case>{{"A1", "Text", mm(594, 841)},
                                                     {"A2", "Text", mm(420, 594)},
                                                     {"A3", "Text", mm(297, 420)},
                                                     {"A3Extra", "Text", mm(322, 445)},
                                                     {"A4", "Text_A2", mm(210, 297)},
                                                     {"A4Plus", "Text", mm(210, 330)},
                                                     {"A4Extra", "Text", mm(235.5, 322.3)},
                                                     {"B1", "Text", mm(707, 1000)},
                                                     {"B2", "Text", mm(500, 707)},
                                                     {"B3", "Text", mm(353, 500)},
                                                     {"B4", "Text", mm(250, 353)},
                                                     {"Folio", "Text", mm(210, 330)},
                                                     {"Ledger", "Text", {1224, 792}},
                                                     {"Legal", "Text", {612, 1008}},
                                                     {"LegalExtra", "Text", {684, 1080}},
                                                     {"USLetter", "Text", {612, 792}},
                                                     {"USLetterPlus", "Text", {612, 914}},
                                                     {"USLetterExtra", "Text", {684, 864}},
                                                     {"Tabloid", "Text", {792, 1224}},
                                                     {"TabloidExtra", "Text", {864, 1296}},
                                                     // The button goes by the title.
                                                     {"", "Plan [A3]_A2", mm(420, 594)},
                                                     {"", "Plan [A3]", mm(297, 420)},
                                                     {"", "Plan A3", mm(210, 297)}}) {
        // The title is changed in the tree alone. The document stays open, so one document serves
        // all the cases.
        gui().tvKavetta->find(5000)->setText(0, c.title);
        c.action.isEmpty() ? gui().btnPDFGenerate->click()
                           : w().findChild<QAction *>("actionPDF" + c.action)->trigger();
        const QByteArray pdf = newPDF();
        // The length is passed along because a PDF may contain zero bytes. If no box is found,
        // both captures are empty, the size is 0 by 0 and the check below fails.
        const auto box = QRegularExpression("/MediaBox \\[0 0 ([0-9.]+) ([0-9.]+)\\]")
                             .match(QString::fromLatin1(pdf.constData(), pdf.size()));
        const QSizeF size(box.captured(1).toDouble(), box.captured(2).toDouble());
        // The 1.5 points, about half a millimetre, allow for rounding. Width and height are
        // compared separately, so Ledger and Tabloid, the same sheet turned, can't pass for each
        // other.
        QVERIFY2(qAbs(size.width() - c.size.width()) < 1.5 && qAbs(size.height() - c.size.height()) < 1.5,
                 qPrintable(c.action + c.title));
    }
}

void Export::documentsAsFiles() {
    QImage red(40, 30, QImage::Format_RGB32);
    red.fill(Qt::red);
    QBuffer png;
    red.save(&png, "PNG");
    addFile(Root::Images, 5001, "Red", 503, "image/png,png,503,1", png.data());
    // The traps in this text: a title with characters unfit for file names, a style written as
    // plain words, a picture from a foreign server, a link whose number begins with that of the
    // picture, and a list and a table inside a cell.
    edit(5000, "Sea: 1/2",
         "<h2>Beach</h2><p><span style='font-size:20pt; font-weight:600'>Waves</span></p><p>\u4f60 Sand "
         "font-weight:600<img src=\"cid:5001\"><img src=\"data:image/png;base64," +
             png.data().toBase64() +
             "\"><img src=\"http://spy.example/?anna\"><a "
             "href=\"cid:50011\">elsewhere</a></p><p>\u0628\u062d\u0631</p><hr><ul "
             "type='square'><li>Shells</li></ul>"
             "<table width='100%'><tr><td>One<p>Two</p><ol><li>Six</li><li>Seven</li></ol></td><td "
             "style='background:transparent; border:1px solid "
             "black'>Three<img src=\"cid:5001\"><table><tr><td>Four</td></tr></table></td></tr></table>");
    {
        DialogAnswers answers(
            {folder.path(), "ok", folder.path(), "ok", folder.path(), "ok", "ok", folder.path(), "cancel"});
        gui().btnSaveDocEditorAsHTML->click();
        gui().btnSaveDocEditorAsODF->click();
        // The second round of saving meets the names of the first. The checks below look for the
        // old words, so they would fail if "Later" had replaced them.
        gui().txtDocEditor->setPlainText("Later");
        gui().btnSaveDocEditorAsHTML->click();
        QVERIFY(answers.said.last().contains("already exists"));
        gui().btnSaveDocEditorAsODF->click();
    }
    // The picture is saved beside the page as 5001.html with its PNG bytes unchanged, and the page
    // refers to it by that name.
    QCOMPARE(files(), QStringList({"5001.html", "Sea_ 1_2_5000.html", "Sea_ 1_2_5000.odt"}));
    QCOMPARE(contents("5001.html"), png.data());
    const QString html = contents("Sea_ 1_2_5000.html");
    QVERIFY(html.contains("<meta charset=\"utf-8\" />"));
    QVERIFY(html.contains("\u4f60 Sand font-weight:600"));
    QVERIFY(html.contains("src=\"5001.html\"") && html.contains("max-width"));
    // 50011 must stay whole although it begins with 5001. The embedded picture is kept, while the
    // address of the foreign one must be gone.
    QVERIFY(html.contains("href=\"50011.html\"") && html.contains("data:image") && !html.contains("spy.example"));
    QCOMPARE(w().LastUsedSaveAsDir, folder.path() + '/');

    QProcess unzip;
    unzip.setWorkingDirectory(folder.path());
    // An ODF document is a zip archive, which cmake can unpack. This comes after the list of files
    // is checked, since it adds files to the same folder.
    unzip.start("cmake", {"-E", "tar", "xf", "Sea_ 1_2_5000.odt"});
    QVERIFY(unzip.waitForFinished());
    const QString odf = contents("content.xml");
    // "Waves" has no heading tag, but large bold text must become a heading of the first level.
    // The numbered list inside the cell arrives as text, "2. Seven", and the Arabic paragraph runs
    // from right to left.
    for (const char *there :
         {"text:outline-level=\"2\"", "Beach</text:span></text:h>", "text:outline-level=\"1\"",
          "Waves</text:span></text:h>", "bullet-char=\"\u25aa\"", "draw:name=\"Picture2\"", "\u4f60 Sand", "Two",
          "2. Seven", "Four", "text-align=\"right\"", "writing-mode=\"rl-tb\"", "border-bottom=\"0.75pt",
          "font-size-complex=\"10pt\"", "style:width=\"482pt\"", "fo:font-size=\"10pt\"", "fo:border=\"0.75pt solid"})
        QVERIFY2(odf.contains(there), there);
    const int table = odf.indexOf("<table:table ");
    // Both searches go backwards from the table. If the nearest closing tag lies after the nearest
    // opening one, the list has ended before the table.
    QVERIFY(odf.lastIndexOf("</text:list>", table) > odf.lastIndexOf("<text:list ", table));  // outside of the list
    // A transparent background must not turn into black, and pictures belong in the Pictures
    // folder, not in the XML.
    QVERIFY(!odf.contains("background-color=\"#000000\"") && !odf.contains("base64"));
    QVERIFY(!QDir(folder.filePath("Pictures")).isEmpty());
}

void Export::storedFiles() {
    edit(5000, "Folder", "Not a file");
    addFile(5000, 5001, "budget.xls", 214, "application/vnd.ms-excel,xls,214,0", "1");
    // This file hangs below another file, not below the folder, so the export has to descend
    // through files too.
    addFile(5001, 5002, "letter.docx", 234,
            "application/vnd.openxmlformats-officedocument.wordprocessingml.document,docx,234,0", "2");
    addFile(5000, 5003, "../notes", 604, "text/plain,txt,604,0", "3");
    addFile(5000, 5004, "photo.heic", 900, "unknown/binary,bin,900,0", "4");
    addFile(5000, 5005, "Trip", 13, "kavetta/package,_kvpackage,13,0", "5");
    addFile(5000, 5008, ".xsessionrc", 604, "text/plain,txt,604,0", "8");
    addFile(5000, 5009, "diary.txt", 604, "text/plain,txt,604,0", Encrypt::mark + GnuPG::encrypt("9", "treasure"));
    // 300 letters of two bytes each in UTF-8 exceed the 255 bytes that common file systems allow
    // for a name, so it has to be shortened.
    addFile(5000, 5006, QString(300, 0x00e9), 900, "unknown/binary,bin,900,0", "6");
    // Tracks live in a table of their own, and the ending .flac comes from the format, as the
    // title has none.
    db().run("insert into TrackObj (toID, toFormat, toData) values (5007, 'audio/x-flac,flac,406,1', '7')");
    AddItemToTree(w(), gui().tvKavetta->find(5000), 5007, "Song", 406);

    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(5000));
    {
        DialogAnswers answers({"ok", "no", folder.path(), "ok"});
        gui().actionExport->trigger();
        QVERIFY(answers.said.last().endsWith("only Kavetta can open them:\ndiary.txt"));
        QVERIFY(Encrypt::isEncrypted(contents("diary.txt")));
    }
    // Eight stored files and one track. The document at the top is not among them.
    QCOMPARE(files().size(), 9);
    // The first character is the expected content and the rest the file name: "3_notes.txt" holds
    // "3". That name was "../notes", which must not lead out of the folder, and ".xsessionrc" must
    // lose its dot.
    for (const char *file : {"1budget.xls", "2letter.docx", "3_notes.txt", "4photo.heic", "5Trip._kvpackage",
                             "7Song.flac", "8xsessionrc.txt"})
        QCOMPARE(contents(file + 1), QByteArray(file, 1));

    {
        // Again: nothing is left out for its name, nor for a password that the user doesn't know.
        DialogAnswers answers(
            {"ok", "yes", folder.path(), "cancel", "ok", "ok", "yes", folder.path(), "treasure", "ok"});
        gui().actionExport->trigger();
        // Each run adds nine files beside the old ones, numbered " 2" and then " 3". The first run
        // here cancels the password, so the diary stays encrypted; the next gives it and gets "9".
        QCOMPARE(files().size(), 18);
        QCOMPARE(contents("letter 2.docx"), "2");
        QVERIFY(Encrypt::isEncrypted(contents("diary 2.txt")) && answers.said.last().contains("diary.txt"));
        gui().actionExport->trigger();
        QCOMPARE(files().size(), 27);
        QCOMPARE(contents("diary 3.txt"), "9");
        QVERIFY(!answers.said.last().contains("diary.txt"));
    }

    // One file alone, first under a name that is taken
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(5007));
    // The answers serve three exports: one under the offered name, one as "My song", whose space
    // becomes an underscore, and one that is cancelled.
    DialogAnswers answers({"ok", folder.path(), "ok", "ok", "ok", folder.path(), "My song", "ok", "ok", "cancel"});
    gui().actionExport->trigger();
    QVERIFY(answers.said.last().contains("already exists"));
    gui().actionExport->trigger();
    QCOMPARE(contents("My_song.flac"), "7");
    gui().actionExport->trigger();
}

void Export::aCardOfEachContact() {
    db().run(
        "insert into MailContacts (mcID, mcNickName, mcMailAddress, mcPhone, mcOrganisation, mcNotes) values "
        "(5000, 'Ann', 'ann@x.org', '1', 'A;B', '<p>\"Met\" at: sea, sun;</p><p>it''s so </p>'), "
        "(5001, 'Bo', 'bo@x.org', '', '', '<encrypted>x')");
    AddItemToTree(w(), gui().tvKavetta->find(Root::Contacts), 5000, "Ann", 1);
    // The note loses its tags and quotation marks, its colon, comma and semicolon get a backslash,
    // and the break between paragraphs becomes a written \n.
    const QByteArray ann =
        "BEGIN:VCARD\nVERSION:3.0\nN;CHARSET=UTF-8:Ann;;;\nFN;CHARSET=UTF-8:Ann\nNICKNAME;CHARSET=UTF-8:Ann\n"
        "EMAIL;CHARSET=UTF-8:ann@x.org\nTEL;CHARSET=UTF-8:1\nORG;CHARSET=UTF-8:A;B\n"
        "NOTE;CHARSET=UTF-8:Met at\\: sea\\, sun\\;\\nits so\nEND:VCARD";
    DialogAnswers answers({"ok", folder.path(), "ok", "ok", "ok", "cancel"});
    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(5000));
    gui().actionExport->trigger();
    QCOMPARE(contents("KVContactData_Ann.vcf"), ann);
    // Besides the file, the card is stored as a child of the contact and selected.
    QCOMPARE(itemId(gui().tvKavetta->currentItem()->parent()), 5000);

    gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(Root::Contacts));
    gui().actionExport->trigger();
    const Row all =
        db().row("select binData, binType, binBelongsToID from binObj where binDisplayName like '%AllContacts.vcf'");
    // Lines within a card end in \n, but the cards are joined by \r\n. Bo's encrypted note must be
    // left out and the user told so.
    QVERIFY(all.value(0).toByteArray().startsWith(ann + "\r\nBEGIN:VCARD\n"));
    QVERIFY(all[0].toByteArray().endsWith("END:VCARD\r\n"));
    QCOMPARE(all.mid(1), Row({608, 1}));
    QVERIFY(!all[0].toByteArray().contains("encrypted") && answers.said.join(' ').contains("Encrypted notes are not"));
}

void Export::aFullDiskLeavesNoHalfFile() {
    edit(5000, "Big", QString("Word ").repeated(50000));
    // Writing past the limit raises this signal, which would end the whole program. Once it is
    // ignored, the write fails with an error instead, much as on a full disk.
    signal(SIGXFSZ, SIG_IGN);
    rlimit before, full;
    getrlimit(RLIMIT_FSIZE, &before);
    full = before;
    // Only the soft limit is lowered, since a process without privileges couldn't raise the hard
    // one again. The text alone is 250000 bytes, far over these 10000.
    full.rlim_cur = 10000;
    DialogAnswers answers({folder.path(), "ok", "ok"});
    setrlimit(RLIMIT_FSIZE, &full);
    gui().btnSaveDocEditorAsHTML->click();
    // Restored before the checks, because a failed check returns at once and would leave the limit
    // in force for whatever runs next.
    setrlimit(RLIMIT_FSIZE, &before);
    QVERIFY2(answers.said.last().contains("the disk is full"), qPrintable(answers.said.last()));
    QCOMPARE(files(), QStringList());
    // A folder where saving failed is not remembered as the last one used.
    QCOMPARE(w().LastUsedSaveAsDir, "");
}

JOURNEY(Export)

#include "export.moc"
