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
        const QString before = editor().toHtml();
        for (const char *word : {"rold", "Kavettas", "lniks", "tset"}) caretTo(word);
        QCOMPARE(marked(), (QStringList{"wrnog", "w", "rold", "tset"}));
        QCOMPARE(editor().toHtml(), before);

        caretTo("wrnog");
        const QStringList suggested = editMenu();
        QVERIFY(suggested.size() <= 6 && suggested.contains("wrong"));
        gui().menuEdit->actions()[suggested.indexOf("wrong")]->trigger();
        QVERIFY(editor().toPlainText().startsWith("This is wrong, isn't it? "));
        QVERIFY(!marked().contains("wrong"));
        QVERIFY(editMenu().contains(gui().actionEditCopy->text()));
    }

    void undoAndRedoPassByTheMarks() {
        loadDictionary();
        newDocument("Frist and lsat");
        caretTo("lsat");
        QVERIFY(!editor().document()->isUndoAvailable());
        editor().moveCursor(QTextCursor::End);
        QTest::keyClicks(&editor(), " wrod");
        for (int i = 0; i < 20 && editor().document()->isUndoAvailable(); ++i) editor().undo();
        QCOMPARE(editor().toPlainText(), "Frist and lsat");
        for (int i = 0; i < 20 && editor().document()->isRedoAvailable(); ++i) editor().redo();
        QCOMPARE(editor().toPlainText(), "Frist and lsat wrod");
    }

    void aLongDocumentStaysFluent() {
        loadDictionary();
        QString text;
        while (text.size() < 5000000) text += "The quick brown fox jumps over the lazy dog, and nobody knows why it does.\n";
        newDocument(text);
        const int foxes = text.count("fox");
        editor().moveCursor(QTextCursor::Start);
        QElapsedTimer time;
        time.start();
        QTest::keyClicks(&editor(), "Hello wrold, this is typed. ");
        qDebug() << "28 keys" << time.elapsed();
        w().flgSpellCheck = false; time.start(); QTest::keyClicks(&editor(), "Hello wrold, this is typed. "); qDebug() << "28 keys off" << time.elapsed();
        editor().moveCursor(QTextCursor::Start);
        gui().txtReplaceSearchFor->setText("fox");
        gui().txtReplaceWith->setText("foxes");
        time.start();
        gui().btnReplaceAll->click();
        qDebug() << "replaced" << foxes << time.elapsed();
        time.start();
        QTest::qWait(0);
        qDebug() << "shown" << time.elapsed();
        QCOMPARE(editor().toPlainText().count("foxes"), foxes);
        time.start();
        editor().undo();
        qDebug() << "undone" << time.elapsed();
        QCOMPARE(editor().toPlainText().count("foxes"), 0);
    }
};

JOURNEY(Words)
#include "words.moc"
