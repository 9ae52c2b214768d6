#include <QtTest>

#include <QTextTable>

#include "core/schema.h"
#include "editor/edit.h"
#include "editor/styles.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/open_database.h"
#include "tests/dialogs.h"
#include "tree/tree.h"

using Command = void (KavettaM::*)(bool);
Q_DECLARE_METATYPE(Command)

class Writing : public QObject {
    Q_OBJECT

    QTemporaryDir folder;
    std::unique_ptr<KavettaM> window;

    QImage picture{8, 8, QImage::Format_RGB32};

    KavettaM &w() { return *window; }
    QTextEdit *editor() { return window->KVGui.txtDocEditor; }
    QString page() { return editor()->toHtml(); }

    // A page that holds what a careless command would flatten
    void writePage() {
        editor()->document()->addResource(QTextDocument::ImageResource, QUrl("cid:1001"),
                                          QImage(8, 8, QImage::Format_RGB32));
        editor()->setHtml(
            "<p><span style='font-size:24pt; font-weight:680'>Heading</span></p>"
            "<p align='right'>An <i>italic</i> word, a <a href='cid:1002'>link</a>, line-height:12px;<img "
            "src='cid:1001'></p>"
            "<ol><li><span style='color:#ff0000'>first</span></li><li>second</li></ol>"
            "<table border='1'><tr><td>left</td><td>right</td></tr></table><p style='margin:0px'>End</p>");
    }
    QImage looks(const QTextDocument &document) {
        std::unique_ptr<QTextDocument> copy(document.clone());
        copy->addResource(QTextDocument::ImageResource, QUrl("cid:1001"), picture);
        copy->setTextWidth(600);
        QImage drawn(600, int(qMin(copy->size().height(), 2000.0)), QImage::Format_RGB32);
        drawn.fill(Qt::white);
        QPainter painter(&drawn);
        copy->drawContents(&painter);
        return drawn;
    }
    QImage looksAfterReopening(const QString &html) {
        QTextDocument reopened;
        reopened.setDefaultFont(editor()->document()->defaultFont());
        reopened.setHtml(html);
        return looks(reopened);
    }
    void select(const QString &from, const QString &to) {
        QTextCursor cursor = editor()->document()->find(from);
        const int start = cursor.selectionStart();
        cursor = editor()->document()->find(to);
        const int end = cursor.selectionEnd();
        cursor.setPosition(start);
        cursor.setPosition(end, QTextCursor::KeepAnchor);
        editor()->setTextCursor(cursor);
    }

private slots:
    void initTestCase() {
        window = std::make_unique<KavettaM>();
        picture.fill(Qt::blue);
        w().DBName = folder.filePath("writing.db");
        createDatabaseFromTemplate(w().DBName);
        QCOMPARE(DB::OpenDB(w()), DB::Opening::Opened);
        w().show();
        setOpenObject(w().KVGui.stabDocEdit, 5000);
        w().KVGui.stabDocs->setCurrentWidget(w().KVGui.stabDocEdit);
        editor()->setFocus();
    }
    void cleanupTestCase() { window.reset(); }

    void command_data() {
        QTest::addColumn<Command>("command");
        QTest::addColumn<QString>("from");
        QTest::addColumn<QString>("to");
        QTest::addColumn<QStringList>("answers");
        QTest::addColumn<QString>("written");
        const auto row = [](const char *name, Command command, const char *written, const char *from = "Heading",
                            const char *to = "first", const QStringList &answers = {}) {
            QTest::newRow(name) << command << from << to << answers << written;
        };
        row("bold", &KavettaM::on_btnBold_clicked, "font-weight:680");
        row("italic", &KavettaM::on_btnItalic_clicked, "font-style:italic");
        row("underline", &KavettaM::on_btnUnderline_clicked, "text-decoration: underline");
        row("subscript", &KavettaM::on_btnSubScript_clicked, "vertical-align:sub");
        row("color", &KavettaM::on_btnForeColor_clicked, "color:#ffffff", "Heading", "first", {"ok"});
        row("background", &KavettaM::on_actionChangeTextBackgroundColor_triggered, "background-color:#ffffff", "left",
            "left", {"ok"});
        row("page color", &KavettaM::on_actionChangePageBackgroundColor_triggered, "bgcolor=\"#ffffff\"", "End", "End",
            {"ok"});
        row("monospace", &KavettaM::on_btnADMF_clicked, "Mono");
        row("center", &KavettaM::on_btnAlignCenter_clicked, "align=\"center\"");
        row("indent", &KavettaM::on_btnIndentMore_clicked, "margin-left:40px");
        row("numbers", &KavettaM::on_btnListOrded_clicked, "<ol", "Heading", "Heading");
        row("no numbers", &KavettaM::on_btnListOrded_clicked, "", "first", "second");
        row("style", nullptr, "text-transform:uppercase");
        row("fonts", &KavettaM::on_btnADFS_clicked, "DejaVu Sans");
        row("table", &KavettaM::on_btnNewTable_clicked, "<table", "End", "End", {"256", "64"});
        row("columns", &KavettaM::on_actionAppendTableColumns_triggered, "", "left", "left", {"99999999999999999999"});
        row("rows", &KavettaM::on_actionInsertTableRows_triggered, "", "left", "left", {"007"});
        row("remove row", &KavettaM::on_actionRemoveTableRows_triggered, "", "left", "left");
        row("merge", &KavettaM::on_actionMergeTableCells_triggered, "colspan=\"2\"", "left", "right");
        row("show borders", &KavettaM::on_actionTableBordersShow_triggered, "cellpadding=\"2\"", "left", "left");
        row("hide borders", &KavettaM::on_actionTableBordersHide_triggered, "border=\"0\"", "left", "left");
        row("web link", &KavettaM::on_actionInsertURL_triggered, "<a href=\"http://x.org/?a=1&amp;b=2\">", "End", "End",
            {"http://x.org/?a=1&b=2", "A <b>"});
        row("date", &KavettaM::on_actionInsertDateTimeStamp_triggered, "#2987cb", "End", "End");
        row("line", &KavettaM::on_actionInsertHorizontalLine_triggered, "<hr", "End", "End");
        row("page break", &KavettaM::on_actionInsertPageBreak_triggered, "page-break-before:always", "End", "End");
    }
    // Does its work, harms nothing else, lasts through a save, and is taken back by one undo.
    void command() {
        QFETCH(Command, command);
        QFETCH(QString, from);
        QFETCH(QString, to);
        QFETCH(QStringList, answers);
        QFETCH(QString, written);
        writePage();
        const QString before = page();
        const auto run = [&] {
            select(from, to);
            if (command) return (w().*command)(false);
            w().KVGui.chkStyleMngrUpperCase->setChecked(true);
            StyleMngr::Save(w(), StyleMngr::New);
            StyleMngr::SetStyle(w());
        };
        for (int cancelled = 0; cancelled < answers.size(); ++cancelled) {
            DialogAnswers cancel(answers.mid(0, cancelled) << "cancel");
            run();
            QVERIFY(cancel.waiting.isEmpty());
            QCOMPARE(page(), before);
        }
        DialogAnswers given(answers);
        run();
        QVERIFY(given.waiting.isEmpty());
        const QString after = page();
        QVERIFY(after != before);
        QVERIFY2(after.contains(written), qPrintable(after));
        QVERIFY(after.contains("<img src=\"cid:1001\""));
        QVERIFY(after.contains("line-height:12px;"));
        QVERIFY(!command || after.contains("font-style:italic"));  // a style sets that too

        QCOMPARE(looksAfterReopening(after), looks(*editor()->document()));

        editor()->undo();
        QCOMPARE(page(), before);
    }

    void fontRule_data() {
        QTest::addColumn<QString>("given");
        QTest::addColumn<QString>("family");
        QTest::addColumn<double>("size");
        const auto row = [](const char *given, const char *family, double size) {
            QTest::newRow(given) << given << family << size;
        };
        row("", "DejaVu Serif", 11);
        row("font-size:24pt", "DejaVu Serif", 24);
        row("font-family:'Arial'; font-size:17pt", "DejaVu Serif", 11);
        row("font-family:'Courier New'; font-size:17pt", "Hack", 13);
        row("font-family:'Hack'; font-size:17pt", "Hack", 13);
        row("font-family:'Arial'; font-size:11pt", "Arial", 11);
        row("font-size:large", "DejaVu Serif", 12);
    }
    void fontRule() {
        QFETCH(QString, given);
        w().KVGui.cbxFontsPropFName->setEditText("DejaVu Serif");
        w().KVGui.cbxFontsPropFSize->setEditText("11");
        w().KVGui.cbxFontsNonPropFName->setEditText("Hack");
        w().KVGui.cbxFontsNonPropFSize->setEditText("13");
        editor()->setHtml("<p><span style=\"" + given + "\">word</span></p>");
        for (int twice = 0; twice < 2; ++twice) {
            Edit::EnforceFontSettings(w());
            editor()->moveCursor(QTextCursor::End);
            QTEST(editor()->fontFamily(), "family");
            QTEST(editor()->fontPointSize(), "size");
        }
    }

    void aNewPageStartsInTheUsersFont() {
        editor()->clear();
        Edit::EnforceFontSettings(w());
        QVERIFY(!editor()->document()->isUndoAvailable());
        const QString stored = page();
        editor()->setHtml(stored);
        QTest::keyClicks(editor(), "word");
        QCOMPARE(editor()->fontFamily(), "DejaVu Serif");
    }

    void aStyleStaysAsItWasSaved() {
        const Ui_Kavetta &gui = w().KVGui;
        gui.tabMainR->setCurrentIndex(w().tabSetup);
        gui.stabSetup->setCurrentIndex(7);
        {
            DialogAnswers name({"Loud"});
            gui.btnCreateNewStyle->click();
        }
        const QString DBID = gui.stabStyleMngr->whatsThis();
        gui.txtStyleMngrPreview->selectAll();
        gui.btnItalic->click();
        gui.btnAlignCenter->click();
        gui.btnListOrded->click();
        gui.txtStyleMngrPreview->setFontFamily("Not installed here");
        gui.chkStyleMngrUpperCase->click();
        gui.btnSaveStyleMngr->click();
        const auto row = [&] {
            return Database(w().DBName).row("select * from StyleMngr where smID=:id", {{"id", DBID}});
        };
        const Row saved = row();
        QCOMPARE(saved.mid(1, 2), Row({"Loud", "Not installed here"}));
        QCOMPARE(saved.mid(11), Row({132, 0, "N", "Y", "_none_", 0, "Y", -4}));

        DialogAnswers name({"Another"});
        gui.btnCreateNewStyle->click();
        gui.cbxStyleMngrName->setCurrentText("Loud");
        w().on_cbxStyleMngrName_activated(0);
        gui.btnSaveStyleMngr->click();
        QCOMPARE(row(), saved);
        gui.btnStyleMngrDelete->click();
        gui.btnStyleMngrDelete->click();
        QCOMPARE(gui.cbxStyleMngrName->findText("Loud"), -1);
        QVERIFY(gui.cbxStyleMngrName->findText("Another") >= 0);
        gui.tabMainR->setCurrentIndex(w().tabDocs);
    }

    void theDontForgetPageGetsItsOwnCommands() {
        const Ui_Kavetta &gui = w().KVGui;
        writePage();
        const QString before = page();
        gui.tabMainL->setCurrentIndex(w().tabDontForget);
        gui.txtDF->setPlainText("Milk");
        gui.txtDF->setFocus();
        gui.txtDF->selectAll();
        QTest::mouseClick(gui.btnBold, Qt::LeftButton);
        QTest::keyClicks(gui.txtDF, "Bread");
        QCOMPARE(gui.txtDF->fontWeight(), 85);
        QVERIFY(gui.btnBold->isChecked());
        QCOMPARE(page(), before);
        editor()->setFocus();
        QTRY_VERIFY(!gui.btnBold->isChecked());
    }
};

int main(int argc, char **argv) {
    QApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    QApplication application(argc, argv);
    Writing test;
    return QTest::qExec(&test, argc, argv);
}

#include "writing.moc"
