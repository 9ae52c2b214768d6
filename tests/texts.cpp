/*
 * Runs the pack maker on small tables and sources, looks texts up by number in the pack it made,
 * and lastly puts the program's own texts on widgets. The current directory is the shared state:
 * the pack is found there, init moves to a temporary folder and removes the pack of the test
 * before, and the widget test goes back to where the tests were started.
 */
#include <QAction>
#include <QComboBox>
#include <QLineEdit>
#include <QMenu>
#include <QProcess>
#include <QPushButton>
#include <QTabWidget>
#include <QTemporaryDir>
#include <QTreeWidget>
#include <QtTest>

#include "lang/texts.h"
#include "lang/widget_texts.h"

class TextsTest : public QObject {
    Q_OBJECT

    const QString program = QDir::currentPath();
    QTemporaryDir folder;

    // A failed QVERIFY in here leaves this function but not the test that called it. The file is
    // closed on return, so the maker finds it complete.
    static void write(const QString &name, const QByteArray &content) {
        QFile file(name);
        QVERIFY(file.open(QFile::WriteOnly));
        file.write(content);
    }

    // The maker's complaints; nothing when it made the pack.
    static QString makePack(const QByteArray &texts, const QByteArray &source) {
        write("texts.tsv", "number\tform\ttext\n" + texts);
        write("widgets.tsv", "object\tproperty\tplace\tform\ttext\n");
        write("source.cpp", source);
        QProcess maker;
        maker.start(MAKER, {"KavettaLM.dat", "texts.tsv", "widgets.tsv", "source.cpp"});
        maker.waitForFinished();
        const QString complaints = QString::fromUtf8(maker.readAllStandardError());
        // A failure without any message still gives a text that is not empty, so callers can tell
        // it from success.
        return maker.exitCode() == 0 ? complaints : complaints + "failed";
    }

private slots:
    void init() {
        QVERIFY(QDir::setCurrent(folder.path()));
        QFile::remove("KavettaLM.dat");
    }

    void lookups() {
        // Plain text is expected without the spaces around it and HTML with them. A number that
        // lacks the form asked for comes back as its own digits, even if the other form exists.
        QCOMPARE(makePack("3001\tplain\t  Größe \n3002\thtml\t <b>Safe</b> \n3003\tplain\tone\n3003\thtml\ttwo\n", ""),
                 "");
        const struct {
            int number;
            QString plain, html;
        } cases[] = {{3001, "Größe", "3001"}, {3002, "3002", " <b>Safe</b> "}, {3003, "one", "two"}, {42, "42", "42"}};
        for (const auto &[number, plain, html] : cases) {
            QCOMPARE(GetMsgText(number), plain);
            QCOMPARE(GetMsgHTML(number), html);
        }
        // A replaced pack speaks at once.
        QCOMPARE(makePack("3001\tplain\tSize\n", ""), "");
        QCOMPARE(GetMsgText(3001), "Size");
    }

    void unusablePack() {
        QCOMPARE(GetMsgHTML(3016), "3016");
        // Looking a text up must not leave an empty pack behind.
        QVERIFY(!QFile::exists("KavettaLM.dat"));
        write("KavettaLM.dat", "This is no database, however long one looks at it.");
        QCOMPARE(GetMsgText(3016), "3016");
        QWidget window;
        QVERIFY_EXCEPTION_THROWN(SetLang(window), Failure);
    }

    void missingTextsStopTheBuild_data() {
        QTest::addColumn<QByteArray>("source");
        QTest::addColumn<QString>("missing");  // line, number and form
        // The function decides the form: message and ask want html, GetMsgText wants plain. The
        // pack has 3001 as html and 3002 as plain, and no 3009.
        QTest::newRow("known") << QByteArray("message(w, 3001); GetMsgText(3002);") << "";
        QTest::newRow("other form") << QByteArray("\nGetMsgText(3001)") << "2: error: 3001 has no plain";
        // Both numbers of a choice are checked, and the brackets in the condition do not end the
        // call.
        QTest::newRow("choice") << QByteArray("ask(w, (list.isEmpty()) ? 3001 : 3009)") << "1: error: 3009 has no html";
        QTest::newRow("inner call") << QByteArray("message(w, GetMsgText(3002).arg(1024))") << "";
        QTest::newRow("no code") << QByteArray("// ask(w, 3009)\nf(\"ask(w, 3009)\", ')', 4000)") << "";
    }
    void missingTextsStopTheBuild() {
        QFETCH(QByteArray, source);
        QFETCH(QString, missing);
        const QString complaints = makePack("3001\thtml\tone\n3002\tplain\ttwo\n", source);
        QCOMPARE(complaints.isEmpty(), missing.isEmpty());
        QVERIFY2(complaints.contains(missing), qPrintable(complaints));
        QCOMPARE(QFile::exists("KavettaLM.dat"), missing.isEmpty());
    }

    void widgets() {
        // Here the program's own pack is needed, which is looked for where the tests were started.
        QVERIFY(QDir::setCurrent(program));
        QWidget window;
        const auto named = [&](auto *object, const char *name) {
            object->setObjectName(name);
            return object;
        };
        const auto test = named(new QPushButton(&window), "btnTest");
        const auto search = named(new QLineEdit(&window), "txtSearchFor");
        const auto copy = named(new QAction(&window), "actionCopy");
        const auto menu = named(new QMenu(&window), "menuFile");
        const auto status = named(new QComboBox(&window), "cbxTIMStatus");
        // The entry has data of its own: a new text must leave the 7 in place and add no entry.
        status->addItem("", 7);
        status->addItem("");
        const auto tabs = named(new QTabWidget(&window), "tabMainL");
        // A tab is found by the object name of its page.
        tabs->addTab(named(new QWidget, "tabNotes"), "");
        tabs->addTab(named(new QWidget, "tabTreeView"), "");
        const auto tree = named(new QTreeWidget(&window), "tvKavetta");
        auto *first = new QTreeWidgetItem(tree);
        new QTreeWidgetItem(first);

        const QStringList failed = SetLang(window);

        QCOMPARE(test->text(), "T");
        QCOMPARE(test->shortcut(), QKeySequence("Ctrl+G, P"));
        QVERIFY(search->placeholderText().startsWith("Main Search Field:  type"));
        QCOMPARE(copy->text(), "Copy");
        QCOMPARE(menu->title(), "File");
        QCOMPARE(status->itemText(0), "Accepted");
        QCOMPARE(status->itemData(0), 7);
        QCOMPARE(status->count(), 2);
        QCOMPARE(tabs->tabText(0), "Scratch pad");
        QCOMPARE(tabs->tabText(1), "Treeview");
        QVERIFY(!tabs->tabToolTip(1).isEmpty());
        QCOMPARE(tree->headerItem()->text(0), "DB");
        QCOMPARE(first->child(0)->text(0), "Use the M on top left to open a DB.");
        // What is missing is told and stops nothing.
        QVERIFY(failed.contains("actionCut\ttext\t\tplain\t2910"));
        QVERIFY(failed.filter("btnTest\t").isEmpty());
    }
};

QTEST_MAIN(TextsTest)
#include "texts.moc"
