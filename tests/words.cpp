#include <QClipboard>
#include <QMimeData>
#include <QTextBlock>

#include "core/binaries.h"
#include "core/formats.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "mainwindow/messages.h"
#include "tests/window.h"
#include "tree/tree.h"

class Words : public QObject, protected Program {
    Q_OBJECT

    QTextEdit &editor() { return *gui().txtDocEditor; }
    void newDocument(const QString &text = {}) {
        DialogAnswers title({"Letter"});
        gui().actionNewDocument->trigger();
        editor().setFocus();
        editor().setPlainText(text);
    }
    void loadDictionary() {
        DialogAnswers loaded({"ok"});
        const int DBID = db().value("select binID from binObj where binType=8").toInt();
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(DBID));
        emit gui().tvKavetta->itemDoubleClicked(gui().tvKavetta->find(DBID), 0);
        QVERIFY(loaded.said.value(0).contains("is loaded"));
    }
    QStringList marked() {
        QStringList words;
        for (QTextBlock block = editor().document()->begin(); block.isValid(); block = block.next())
            for (auto it = block.begin(); !it.atEnd(); ++it)
                if (it.fragment().charFormat().underlineStyle() == QTextCharFormat::WaveUnderline)
                    words << it.fragment().text();
        return words;
    }
    void caretTo(const QString &word) { editor().setTextCursor(editor().document()->find(word)); editor().moveCursor(QTextCursor::Left); }
    QStringList editMenu() {
        w().popEditMenu();
        gui().menuEdit->close();
        QStringList texts;
        for (const QAction *action : gui().menuEdit->actions()) texts << action->text();
        return texts;
    }

private slots:
    void init() { start(); }

    void marksWordsWithoutTouchingAnythingElse() {
        loadDictionary();
        newDocument();
        QTest::keyClicks(&editor(), "This is wrnog, isn't it? ");
        QCOMPARE(marked().join("|"), "wrnog");
        editor().insertHtml("A <b>w</b>rold of <u>Kavettas</u> and <a href=\"http://x.org\">lniks</a><img src=\"cid:5\">tset ");
        const auto withoutMarks = [&] { return editor().toHtml(); };
        const QString before = withoutMarks();
        for (const char *word : {"rold", "Kavettas", "lniks", "tset"}) caretTo(word);
        QCOMPARE(marked(), (QStringList{"wrnog", "w", "rold", "tset"}));
        QCOMPARE(withoutMarks(), before);

        caretTo("wrnog");
        const QStringList suggested = editMenu();
        QVERIFY(suggested.size() <= 6 && suggested.contains("wrong"));
        gui().menuEdit->actions()[suggested.indexOf("wrong")]->trigger();
        QVERIFY(editor().toPlainText().startsWith("This is wrong, isn't it? "));
        QVERIFY(!marked().contains("wrong"));
        QVERIFY(editMenu().contains(gui().actionEditCopy->text()));
    }
};

JOURNEY(Words)
#include "words.moc"
