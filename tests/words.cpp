/*
 * Drives the real window through its text editor, by keys, buttons and menus, and checks what the
 * editor, the viewer and the database then hold. Spell marks, lists, search, the clipboard,
 * dictionaries and the scratch pad are covered. Most tests open a page called Letter, act on it as
 * a person would and then read the document or its HTML; some look up the stored row by that
 * title. Dialogs are answered in advance, so an answer object must exist before the click that
 * opens its dialog. Tests about marks load the dictionary before they write, since the marks
 * depend on it.
 */
#include <QClipboard>
#include <QMimeData>
#include <QSemaphore>
#include <QTextBlock>
#include <QTextList>

#include "core/formats.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "editor/show_html.h"
#include "mainwindow/messages.h"
#include "mainwindow/saver.h"
#include "tests/own_time.h"
#include "tests/window.h"
#include "tree/tree.h"

// QtTest runs each private slot as a test, in one process and with one Program object. The
// database is new for each test, but the clipboard and the unpacked dictionary files in the
// temporary folder lie outside it and carry over.
class Words : public QObject, protected Program {
    Q_OBJECT

    QTextEdit &editor() { return *gui().txtDocEditor; }
    // The title must stay Letter, because tests search DocObj by it. setPlainText() also empties
    // the undo history, so a test starts with nothing to undo even when text is given.
    void newDocument(const QString &text = {}) {
        DialogAnswers title({"Letter"});
        gui().actionNewDocument->trigger();
        editor().setFocus();
        editor().setPlainText(text);
    }
    // Finds the dictionary of the template by its type and opens it as a double click in the tree
    // would. The message is read from the answers because the dialog is gone by then. QVERIFY
    // leaves just this helper when it fails: the calling test is marked as failed but runs on.
    void loadDictionary() {
        DialogAnswers loaded({"ok"});
        const int DBID = db().value("select binID from binObj where binType=8").toInt();
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(DBID));
        emit gui().tvKavetta->itemDoubleClicked(gui().tvKavetta->find(DBID), 0);
        QVERIFY(loaded.said.value(0).contains("is loaded"));
    }
    // Walks over all blocks, those in table cells included, and collects the runs with a wavy
    // underline in document order. A run ends where the format changes, so a word that is partly
    // bold gives two entries: a bold w followed by a plain rold is listed as "w", "rold".
    QStringList marked() {
        QStringList words;
        for (QTextBlock block = editor().document()->begin(); block.isValid(); block = block.next())
            for (auto it = block.begin(); !it.atEnd(); ++it)
                if (it.fragment().charFormat().underlineStyle() == QTextCharFormat::WaveUnderline)
                    words << it.fragment().text();
        return words;
    }
    // find() returns its hit as a selection, and the step to the left drops it, so that keys typed
    // next don't replace the word. The move also tells the editor that the caret has left its old
    // place.
    void caretTo(const QString &word) {
        editor().setTextCursor(editor().document()->find(word));
        editor().moveCursor(QTextCursor::Left);
    }
    // The menu is closed at once, but its actions stay until it is filled anew. There is one text
    // for each action, separators included, so an index into this list is valid for
    // menuEdit->actions() too.
    QStringList editMenu() {
        w().popEditMenu();
        gui().menuEdit->close();
        QStringList texts;
        for (const QAction *action : gui().menuEdit->actions()) texts << action->text();
        return texts;
    }

private slots:
    // QtTest calls this before each test, and before each row of a test with data.
    void init() { start(); }

    void ctrlSSavesThePage() {
        newDocument();
        QTest::keyClicks(&editor(), "Milk");
        gui().xbtnSaveTreeview->click();
        // Asks the database anew at each call, so it shows what was written and not what the
        // editor holds.
        const auto stored = [&] {
            return db().value("select docData from DocObj where docDisplayName='Letter'").toString();
        };
        QVERIFY(stored().contains("Milk"));
        QTest::keyClicks(&editor(), " and honey");
        gui().stabDocs->setCurrentWidget(gui().stabDocView);  // which shows them, too
        // Saving must work from the viewer's page as well: the text typed before the change of
        // page is stored, and the window doesn't jump back to the editor.
        gui().xbtnSaveTreeview->click();
        QVERIFY(stored().contains("honey"));
        QCOMPARE(gui().stabDocs->currentWidget(), gui().stabDocView);
        QCOMPARE(gui().txtDocViewer->toPlainText().trimmed(), editor().toPlainText().trimmed());

        gui().stabDocs->setCurrentWidget(gui().stabDocEdit);
        editor().selectAll();
        QTest::keyClicks(&editor(), "Bread");
        gui().xbtnSaveTreeview->click();
        QVERIFY(!gui().txtDocViewer->toPlainText().contains("Bread"));  // nobody looks
        // The viewer was left with the old text while it was hidden, so turning to it has to bring
        // it up to date.
        gui().stabDocs->setCurrentWidget(gui().stabDocView);
        QCOMPARE(gui().txtDocViewer->toPlainText(), QString("Bread"));
    }

    // Adds a save that hangs on a semaphore in place of a slow disk. It must hang in another
    // thread: in the window's own thread acquire() would never return, as release() comes later in
    // that same thread.
    void aDiskThatDoesNotAnswerStopsNobody() {
        newDocument();
        // Both are shared pointers, copied into the lambdas, because the saver keeps these and may
        // still use them when this function has ended.
        const auto disk = std::make_shared<QSemaphore>();
        const auto asked = std::make_shared<std::atomic<int>>(0);
        w().Saves->add(Saver::ScratchPad, {[=] { return QVariantList{asked->load()}; },
                                           [=]() -> Saver::Write {
                                               return [=](Database &) -> Saver::Shown {
                                                   disk->acquire();
                                                   return {};
                                               };
                                           }});
        *asked = 1;
        // The value went from 0 to 1 just before, so there is something to save. The wait that
        // follows lets the write start and get stuck before the page is touched.
        w().Saves->soon(Saver::ScratchPad);
        QTest::qWait(200);
        QTest::keyClicks(&editor(), "Milk");
        QElapsedTimer time;
        time.start();
        gui().xbtnSaveTreeview->click();
        // These two seconds count in the time below, so of the 3500 ms about 1500 are left for the
        // click itself. A window that waited for the disk repeatedly would go beyond that.
        QTest::qWait(2000);  // it is saved later, and nobody waits for that again and again
        QVERIFY2(time.elapsed() < 3500, qPrintable(QString::number(time.elapsed())));
        QTest::keyClicks(&editor(), " and honey");
        // One permit lets one write through. Save is not clicked again after " and honey", so the
        // words must reach the database without another click.
        disk->release();
        QTRY_VERIFY_WITH_TIMEOUT(db().value("select docData from DocObj where docDisplayName='Letter'")
                                     .toString()
                                     .contains("Milk and honey"),
                                 20000);
    }

    void fontsAreThoseOfTheirPageBeforeItWasSaved() {
        db().run("delete from FontDefaults");
        // Not start(), which would copy the template again and bring the deleted rows back. The
        // window has to come up with no stored font defaults.
        restart();
        newDocument("Words");
        // Reads the first run of the first paragraph, which exists because the page holds "Words";
        // an empty paragraph has no run.
        const auto font = [&] { return editor().document()->begin().begin().fragment().charFormat().font(); };
        for (const auto &[button, family, size] :
             std::initializer_list<std::tuple<QToolButton *, QComboBox *, QComboBox *>>{
                 {gui().btnADFS, gui().cbxFontsPropFName, gui().cbxFontsPropFSize},
                 {gui().btnADMF, gui().cbxFontsNonPropFName, gui().cbxFontsNonPropFSize}}) {
            editor().selectAll();
            button->click();
            QCOMPARE(font().family(), family->currentText());
            QCOMPARE(font().pointSize(), size->currentText().toInt());
        }
    }

    void anEmptyPageTakesNoWords() {
        gui().tabMainR->setCurrentIndex(w().tabDocs);
        // Leaves the page without a document. Words typed then would belong to nothing, so the
        // editor and the title are locked and the placeholder points to New.
        turnTo(w(), gui().stabDocView, 0);
        gui().stabDocs->setCurrentWidget(gui().stabDocEdit);
        QVERIFY(!editor().isEnabled() && !gui().txtDocEditTitle->isEnabled());
        QVERIFY(editor().placeholderText().contains("New"));
    }

    // Letters typed where a marked word was deleted must not take over its wavy underline. The
    // italic word behind it is a run of its own, so a mark spilling onto it would show up as a
    // separate entry.
    void marksGoWithTheFault() {
        loadDictionary();
        newDocument();
        QTest::keyClicks(&editor(), "wrnog ");
        QTextCharFormat plain;
        plain.setFontItalic(true);
        editor().textCursor().insertText("words", plain);
        caretTo("wrnog");
        for (int i = 0; i < 5; ++i) QTest::keyClick(&editor(), Qt::Key_Delete);
        QTest::keyClicks(&editor(), "wrong");
        QCOMPARE(marked(), QStringList());
        editor().moveCursor(QTextCursor::Start);
        QTest::keyClicks(&editor(), "These ");  // until the blank it is one word with the next
        QCOMPARE(marked(), QStringList());
        // Shows that checking is still at work, so the empty lists above don't come from a checker
        // that has stopped.
        QTest::keyClicks(&editor(), "aer ");
        QCOMPARE(marked().join("|"), "aer");
    }

    void commandsKeepToTheirParagraph() {
        newDocument("one\ntwo\nthree");
        editor().moveCursor(QTextCursor::Start);
        // Selects positions 0 to 4: three letters, the paragraph break and nothing of "two". The
        // end of the selection lies in the second paragraph all the same, so a command that takes
        // each block between both ends would change that one too.
        editor().moveCursor(QTextCursor::NextBlock, QTextCursor::KeepAnchor);  // as a triple click selects
        gui().btnListUnorded->click();
        gui().btnAlignRight->click();
        gui().btnIndentMore->click();
        const QTextBlock first = editor().document()->begin(), second = first.next();
        QVERIFY(first.textList() && first.blockFormat().alignment().testFlag(Qt::AlignRight));
        QVERIFY(!second.textList() && !second.blockFormat().alignment().testFlag(Qt::AlignRight));
        QCOMPARE(second.blockFormat().leftMargin(), 0.0);

        editor().moveCursor(QTextCursor::End);
        gui().actionInsertPageBreak->trigger();
        QTest::keyClicks(&editor(), "four");
        // A new paragraph normally inherits the block format of the one before. The page break
        // must not go along, or each Return after it would begin another page.
        QTest::keyClick(&editor(), Qt::Key_Return);
        QTest::keyClicks(&editor(), "five");
        const QTextBlock last = editor().document()->lastBlock();
        QCOMPARE(last.text(), "five");
        QVERIFY(last.previous().blockFormat().pageBreakPolicy() && !last.blockFormat().pageBreakPolicy());
    }

    // Ten rounds: a link and a time stamp, each with five ways to move the caret. The letter typed
    // afterwards must have neither the link property nor the link colour. The last entry is one
    // sequence of two strokes, which keySequence() sends one after the other.
    void wordsAfterALinkOrATimeStampArePlain() {
        newDocument();
        for (const bool isLink : {true, false})
            for (const char *moves : {"End", "Right", "Down", "Ctrl+End", "Ctrl+Home, Ctrl+End"}) {
                editor().clear();
                DialogAnswers answers(isLink ? QStringList{"http://a.org", "A"} : QStringList());
                (isLink ? gui().actionInsertURL : gui().actionInsertDateTimeStamp)->trigger();
                QTest::keySequence(&editor(), QKeySequence(moves));
                QTest::keyClicks(&editor(), "x");
                const QTextCharFormat typed = editor().document()->find("x").charFormat();
                QVERIFY2(!typed.isAnchor() && typed.foreground().color() != QColor("#2987cb"), moves);
            }
    }

    // Qt takes AlignLeft without AlignAbsolute as the leading side, which is the right one in
    // Hebrew text. The buttons mean the visible side, so a fresh Hebrew paragraph shows the right
    // button pressed, and a click on the left one must hold.
    void buttonsMeanTheirSideInEveryScript() {
        newDocument("\u05e9\u05dc\u05d5\u05dd");
        QVERIFY(gui().btnAlignRight->isChecked());
        gui().btnAlignLeft->click();
        QVERIFY(gui().btnAlignLeft->isChecked() && !gui().btnAlignRight->isChecked());
        gui().btnSaveDoc->click();
        // The stored HTML has to bring back the same side, so the choice must survive both writing
        // and reading.
        editor().setHtml(db().value("select docData from DocObj where docDisplayName='Letter'").toString());
        QVERIFY(gui().btnAlignLeft->isChecked());
    }

    void whatWasTakenOutOfANestedListCanBeMovedBack() {
        newDocument();
        editor().setHtml("<ul><li>one<ul><li>two</li></ul></li></ul>");
        editor().moveCursor(QTextCursor::End);
        editor().moveCursor(QTextCursor::StartOfBlock);
        // Backspace at the start of the item takes it out of its list but leaves it as far in as
        // it was, now with an indent of the paragraph itself. Two clicks bring it from 2 over 1 to
        // 0.
        QTest::keyClick(&editor(), Qt::Key_Backspace);
        QCOMPARE(editor().textCursor().blockFormat().indent(), 2);
        for (int i = 0; i < 2; ++i) gui().btnIndentLess->click();
        QCOMPARE(editor().textCursor().blockFormat().indent(), 0);
    }

    // Without a font in the HTML, the run has no family of its own until the button sets one.
    // DejaVu Serif must be in the list: findText() gives -1 otherwise, which clears the choice,
    // and the comparison fails.
    void fontSettingsReachTextThatNamesNoFont() {
        newDocument();
        editor().setHtml("<p>plain</p>");
        gui().cbxFontsPropFName->setCurrentIndex(gui().cbxFontsPropFName->findText("DejaVu Serif"));
        gui().btnFontsSave->click();
        gui().btnADFS->click();
        QCOMPARE(editor().document()->begin().begin().fragment().charFormat().fontFamily(), QString("DejaVu Serif"));
    }

    // Relies on the template showing its welcome page at the start. Nothing is opened here: the
    // turn to the editor alone must bring over title and text.
    void anEmptyPageTakesWhatIsViewed() {
        gui().stabDocs->setCurrentWidget(gui().stabDocEdit);
        QCOMPARE(gui().txtDocEditTitle->text(), QString("Welcome to Kavetta"));
        QVERIFY(editor().toPlainText().startsWith("Welcome to Kavetta"));
    }

    void marksWordsWithoutTouchingAnythingElse() {
        loadDictionary();
        newDocument();
        QTest::keyClicks(&editor(), "This is wrnog, isn't it? ");
        QCOMPARE(marked().join("|"), "wrnog");
        // The bold w and "rold" are one word in two runs, and the picture right before "tset" must
        // not count as a letter of it. The underlined word and the link stay without a mark.
        editor().insertHtml(
            "A <b>w</b>rold of <u>Kavettas</u> and <a href=\"http://x.org\">lniks</a><img src=\"cid:5\">tset ");
        const QString before = editor().toHtml();
        // Takes the caret through the words, so that marks may be set or renewed. The HTML has to
        // be the same as before, whatever happens to the marks.
        for (const char *word : {"rold", "Kavettas", "lniks", "tset"}) caretTo(word);
        QCOMPARE(marked(), (QStringList{"wrnog", "w", "rold", "tset"}));
        QCOMPARE(editor().toHtml(), before);

        // cursorRect() gives viewport coordinates, which is why the click goes to the viewport and
        // not to the editor.
        const QPoint wrong = editor().cursorRect(editor().document()->find("wrnog")).center();
        QTest::mouseClick(editor().viewport(), Qt::RightButton, {}, wrong);
        const QStringList suggested = editMenu();
        QVERIFY(suggested.size() <= 6 && suggested.contains("wrong"));
        // The index from editMenu() fits as long as the menu isn't opened again in between,
        // because the suggestions depend on the word.
        gui().menuEdit->actions()[suggested.indexOf("wrong")]->trigger();
        QVERIFY(editor().toPlainText().startsWith("This is wrong, isn't it? "));
        QVERIFY(!marked().contains("wrong"));
        QVERIFY(editMenu().contains(gui().actionEditCopy->text()));

        editor().selectAll();
        editor().insertHtml("<table><tr><td></td><td></td></tr></table>");
        // The table is the first child frame of the document, and its first position lies in the
        // first cell. Tab then leaves that cell, and the mark must stay there and not spread to
        // the next.
        editor().setTextCursor(editor().document()->rootFrame()->childFrames()[0]->firstCursorPosition());
        QTest::keyClicks(&editor(), "Buttter ");
        QTest::keyClick(&editor(), Qt::Key_Tab);
        QCOMPARE(marked().join("|"), "Buttter");
    }

    // The text grows from "t" over "th" to "thx" and "thx ", then shrinks to "thx" and "th".
    // Setting or removing a mark must not reset the modified flag along with it, or the key typed
    // in the same moment would look saved.
    void whatIsTypedCountsAsAChange() {
        loadDictionary();
        newDocument("Letter ");
        editor().moveCursor(QTextCursor::End);
        for (const int key : {Qt::Key_T, Qt::Key_H, Qt::Key_X, Qt::Key_Space, Qt::Key_Backspace, Qt::Key_Backspace}) {
            gui().btnSaveDoc->click();  // marks come and go, each with one key after a save
            QTest::keyClick(&editor(), Qt::Key(key));
            QVERIFY(editor().document()->isModified());
        }
    }

    void undoAndRedoPassByTheMarks() {
        loadDictionary();
        newDocument("Frist and lsat");
        caretTo("lsat");
        // Marks must not enter the undo history: nothing has been typed yet, so there must be
        // nothing to undo.
        QVERIFY(!editor().document()->isUndoAvailable());
        editor().moveCursor(QTextCursor::End);
        QTest::keyClicks(&editor(), " wrod");
        // The limit of 20 keeps the test from hanging if an undo step makes a new one each time.
        for (int i = 0; i < 20 && editor().document()->isUndoAvailable(); ++i) editor().undo();
        QCOMPARE(editor().toPlainText(), "Frist and lsat");
        for (int i = 0; i < 20 && editor().document()->isRedoAvailable(); ++i) editor().redo();
        QCOMPARE(editor().toPlainText(), "Frist and lsat wrod");

        editor().clear();
        QTest::keyClicks(&editor(), "A wonderfull day");
        QStringList undone;
        // clear() emptied the history, so the steps begin with the sentence typed here. It goes
        // back word by word, "day", then "wonderfull ", then "A ". A step for the mark on the
        // wrong word would appear as an additional entry.
        while (editor().document()->isUndoAvailable()) {
            editor().undo();
            undone << editor().toPlainText();
        }
        QCOMPARE(undone, (QStringList{"A wonderfull ", "A ", ""}));
    }

    void aLongDocumentStaysFluent() {
        loadDictionary();
        // The line has 64 characters, so 15625 of them make exactly 1000000. Each holds one "fox"
        // and one "FOX".
        QString text;
        while (text.size() < 1000000) text += "The quick brown fox jumps over the lazy dog. The FOX knows why.\n";
        newDocument(text);
        OwnTime time;
        time.start();
        QTest::keyClicks(&editor(), "Hello wrold. ");
        QVERIFY2(time.elapsed() < 1000, qPrintable(QString::number(time.elapsed())));

        // Replace All works from the caret onwards, so the caret has to stand at the start to
        // reach the whole text.
        editor().moveCursor(QTextCursor::Start);
        gui().actionEditReplace->trigger();
        QTest::keyClicks(gui().txtReplaceSearchFor, "fox");
        // The new words contain the one searched for, so the search must go on behind each
        // replacement; starting again inside it would never end. FOX stays, as case counts here.
        QTest::keyClicks(gui().txtReplaceWith, "fox in a box");
        time.start();
        gui().btnReplaceAll->click();
        QVERIFY2(time.elapsed() < 1000, qPrintable(QString::number(time.elapsed())));
        QCOMPARE(editor().toPlainText(), "Hello wrold. " + QString(text).replace("fox", "fox in a box"));
        // All 15625 replacements are one undo step.
        editor().undo();
        QCOMPARE(editor().toPlainText(), "Hello wrold. " + text);
    }

    void replaceAllStartsAtTheCaret() {
        newDocument("one One\none, oneone");
        // Moves the caret from 0 to 4, before "One". The first "one" lies behind the caret and
        // stays, "One" differs in case and stays, and "oneone" becomes "11" because hits may touch
        // each other.
        editor().moveCursor(QTextCursor::NextWord);
        gui().txtReplaceSearchFor->setText("one");
        gui().txtReplaceWith->setText("1");
        gui().btnReplaceAll->click();
        QCOMPARE(editor().toPlainText(), "one One\n1, 11");
        QVERIFY(editor().textCursor().atEnd());
    }

    void findNextWalksThereAndBack() {
        newDocument("a1 a2 A3");
        const auto press = [&] {
            gui().xbtnFindNext->click();
            return editor().textCursor().position();
        };
        // The first answer is the text to search for, the second confirms a message.
        DialogAnswers answers({"a", "ok"});
        QCOMPARE(press(), 1);
        QList<int> positions;
        for (int i = 0; i < 7; ++i) positions << press();
        // The hits end at 1, 4 and 7. At either end one press finds nothing, leaves the caret
        // where it is and turns the direction: 4, 7, then 7 again, back over 4 to 1, then 1 again,
        // and forward to 4. "A3" is found too, so case doesn't count here.
        QCOMPARE(positions, (QList<int>{4, 7, 7, 4, 1, 1, 4}));
        QVERIFY(answers.said.last().contains("reached begin"));

        editor().moveCursor(QTextCursor::Start);
        gui().txtReplaceSearchFor->setText(" ");
        gui().btnReplaceFindNext->click();
        // Find Next goes on with the words last searched for in the replace field. The blanks end
        // at 3 and 6, the button above took the first, and so this press gives 6 without asking
        // for a text.
        QCOMPARE(press(), 6);
    }

    void findsTurkishCapitals() {
        newDocument("\u0130zmir (i\u015f\u0131k)");
        for (const auto &[words, end] : {std::pair("izmir (", 7), std::pair("I\u015eIK)", 12)}) {
            editor().moveCursor(QTextCursor::Start);
            gui().txtReplaceSearchFor->setText(words);
            gui().btnReplaceFindNext->click();
            QCOMPARE(editor().textCursor().selectionEnd(), end);
        }
        gui().txtReplaceWith->setText("sun)");
        // Replaces the hit still selected from the last round of the loop, which includes the
        // closing bracket.
        gui().btnReplace->click();
        QCOMPARE(editor().toPlainText(), "\u0130zmir (sun)");
    }

    void dictionariesFromOthers_data() {
        QTest::addColumn<QString>("name");
        QTest::addColumn<QString>("make");  // the archive x.tar, in a folder that holds en_US.dic and en_US.aff
        QTest::addColumn<QString>("said");
        const QString good = "English__en_US._kvdic";
        QTest::newRow("bzip2") << good << "tar cjf x.tar en_US.*"
                               << "en_US is loaded";
        QTest::newRow("no archive") << good << "cp en_US.aff x.tar"
                                    << "holds no dictionary";
        QTest::newRow("nothing") << good << "touch x.tar"
                                 << "holds no dictionary";
        QTest::newRow("cut off") << good << "tar cf - en_US.* | head -c 90000 > x.tar"
                                 << "damaged";
        QTest::newRow("no word list") << good << "tar cf x.tar en_US.aff"
                                      << "must hold the files";
        // P lets tar keep the leading "../" in the name, which it would otherwise strip. The file
        // itself is made by the shell command of the test.
        QTest::newRow("leaves the folder") << good << "tar cPf x.tar en_US.* ../escaped"
                                           << "outside its own folder";
        QTest::newRow("link out") << good << "ln -s /etc/hosts link && tar cf x.tar link en_US.*"
                                  << "outside its own folder";
        QTest::newRow("name leads out") << "English__../../en_US._kvdic"
                                        << "tar cf x.tar en_US.*"
                                        << "does not have the name";
        QTest::newRow("short name") << "E__en_US._kvdic"
                                    << "tar cf x.tar en_US.*"
                                    << "does not have the name";
    }
    // Each row packs the files of the loaded dictionary in its own way, stores the result as a new
    // object and opens it. The old files must not pass for the contents of a bad archive.
    void dictionariesFromOthers() {
        QFETCH(QString, name);
        QFETCH(QString, make);
        QFETCH(QString, said);
        loadDictionary();  // its files still lie there
        const QTemporaryDir folder;
        QVERIFY(QDir(folder.path()).mkdir("in"));
        QProcess shell;
        shell.setWorkingDirectory(folder.filePath("in"));
        // The option e ends the script at the first command that fails, so a row that can't be
        // prepared doesn't count as a result. The second "sh" becomes $0 and the folder $1.
        shell.start("sh",
                    {"-ec", "cp \"$1\"en_US.* . ; touch ../escaped; " + make, "sh", tmpDir() + "_tmpKV_Dictionaries/"});
        QVERIFY(shell.waitForFinished() && shell.exitCode() == 0);
        QFile archive(folder.filePath("in/x.tar"));
        QVERIFY(archive.open(QFile::ReadOnly));
        Database file(database);
        const Object dictionary =
            SaveBinData(file, Root::New, name, name, Entry::Dictionary, "kavetta/dict,_kvdic,8,0", archive.readAll());

        DialogAnswers answers({"ok"});
        gui().tvKavetta->setCurrentItem(showNew(w(), dictionary, {}));
        emit gui().tvKavetta->itemDoubleClicked(gui().tvKavetta->currentItem(), 0);
        // The message names the dictionary without its underscore, so it is removed from the
        // expected text too: "en_US is loaded" is compared as "enUS is loaded".
        QVERIFY2(answers.said.value(0).contains(QString(said).remove('_')), qPrintable(answers.said.value(0)));
        // After most failures the dictionary loaded before stays in use. Just the archive without
        // a word list, whose message has "must hold", leaves checking switched off. The old words
        // are known in either case.
        QCOMPARE(w().flgSpellCheck, !said.contains("must hold"));
        QVERIFY(w().Dict->knows("still"));
    }

    void aDictionaryInTwoFiles() {
        loadDictionary();
        Database file(database);
        const auto open = [&](const QString &ending) {
            QFile part(tmpDir() + "_tmpKV_Dictionaries/en_US" + ending);
            QVERIFY(part.open(QFile::ReadOnly));
            const QString name = "en_US" + ending;
            gui().tvKavetta->setCurrentItem(showNew(
                w(), SaveBinData(file, Root::New, name, name, GetFormatType(name).EntryType, "", part.readAll()), {}));
            DialogAnswers answers({"ok"});
            emit gui().tvKavetta->itemDoubleClicked(gui().tvKavetta->currentItem(), 0);
            QVERIFY2(answers.said.value(0).contains(ending == ".dic" ? "Import enUS.aff" : "is loaded"),
                     qPrintable(answers.said.value(0)));
        };
        // The order matters for the messages: the word list alone asks for its .aff file, and that
        // one completes the pair.
        open(".dic");
        open(".aff");
    }

    void pastedPagesAreHarmless() {
        newDocument("Before ");
        editor().moveCursor(QTextCursor::End);
        auto *page = new QMimeData;
        page->setHtml(
            "<html><head><link rel=stylesheet href='file:///dev/zero'><script>alert(1)</script></head>"
            "<body background='http://x.org/b.png' onload='run()'><h2 "
            "style=\"background-image:url(http://x.org/c.png)\">News</h2>"
            "<table background='http://x.org/d.png'><tr><td background='http://x.org/e.png'>Cell</td></tr></table>"
            "<img src='http://x.org/track.gif'><img src='file:///dev/zero'><img src='//x.org/f.png'>"
            "<a href='javascript:run()'>bad</a> <a href='https://x.org/'><b>good</b></a></body></html>");
        // The clipboard takes ownership of the data, so it is not deleted here, and each paste
        // needs a new object.
        QApplication::clipboard()->setMimeData(page);
        QTest::keyClick(&editor(), Qt::Key_V, Qt::ControlModifier);
        const QString html = editor().toHtml();
        // "script" covers both the element and the javascript link, and ".png" the backgrounds and
        // one picture. The ordinary link and the table have to remain, so dropping the whole page
        // would fail too.
        for (const char *bad : {"script", ".png", ".gif", "/dev/zero", "alert", "run()"})
            QVERIFY2(!html.contains(bad), bad);
        QVERIFY(html.contains("href=\"https://x.org/\"") && html.contains("<table"));
        editor().undo();
        QCOMPARE(editor().toPlainText(), "Before ");

        page = new QMimeData;  // of a dark page
        page->setHtml(
            "<font color=white>light</font> <font color=red>red</font> "
            "<span style='color:white; background-color:black'>both</span>");
        QApplication::clipboard()->setMimeData(page);
        gui().actionEditPasteText->trigger();
        // White goes where it comes without a ground of its own and stays on the black ground, so
        // one of two is left. Red can be read on a white page and is kept.
        QCOMPARE(editor().toHtml().count("color:#ffffff"), 1);
        QCOMPARE(editor().toHtml().count("color:#ff0000"), 1);
        editor().undo();

        page = new QMimeData;  // whose ground lies behind all of it, and some more of it behind a word
        page->setHtml(
            "<div style='background-color:#0d1117'><h2 style='color:#fff'>Title</h2><p style='color:#eee'>Text "
            "<code style='background-color:rgba(110,118,129,0.4)'>code</code></p><ul "
            "style='color:#eee'><li>item</li></ul></div>");
        QApplication::clipboard()->setMimeData(page);
        gui().actionEditPasteText->trigger();
        QVERIFY(editor().toPlainText().contains("Title\nText code"));
        // The class before "color" leaves out "background-color", so just text colours count. The
        // short forms also match #ffffff and #eeeeee.
        QVERIFY(!editor().toHtml().contains(QRegularExpression("[^-]color:#(fff|eee)")));
        editor().undo();

        // Plain text that looks like markup must arrive letter by letter, tags included.
        QApplication::clipboard()->setText("<b>as it is</b>");
        gui().actionEditPasteText->trigger();
        QCOMPARE(editor().toPlainText(), "Before <b>as it is</b>");
    }

    // Text cut from the editor itself is treated differently from a foreign page: links of all
    // these kinds, the colours and the remote picture come back after select all, cut and paste.
    void ownTextIsMovedWhole() {
        newDocument();
        const QStringList links = {
            "tel:+49123", "file:///home/ann/plan.pdf", "sftp://nas/x", "www.example.org", "#end", "smb://nas/x",
            "dbid:7"};
        QString page = "<body bgcolor='#101010'><h2 style='color:#ffffff'>Title</h2><p style='color:#eeeeee'>";
        for (const QString &link : links) page += "<a href='" + link + "'>link</a> ";
        showHtml(&editor(), {page + "<font color='#fbe16d'>end</font></p><p><img src='http://x.org/a.png'></p>", {}});
        const QString before = editor().toHtml();
        for (const Qt::Key key : {Qt::Key_A, Qt::Key_X, Qt::Key_V})
            QTest::keyClick(&editor(), key, Qt::ControlModifier);
        const QString after = editor().toHtml();
        for (const QString &link : links) QVERIFY2(after.contains("\"" + link + "\""), qPrintable(link));
        for (const char *color : {"#ffffff", "#eeeeee", "#101010", "#fbe16d"})
            QVERIFY2(after.count(color) == before.count(color), qPrintable(after));
        QVERIFY(after.contains("x.org/a.png"));

        editor().selectAll();  // white words can't be read on a white page
        editor().copy();
        gui().btnSaveDoc->click();
        newDocument();
        editor().paste();
        QVERIFY(editor().toHtml().contains("tel:+49123") && !editor().toHtml().contains("#ffffff"));
        QVERIFY(editor().toHtml().contains("#fbe16d"));
    }

    void whatIsPastedOnAnEmptyLineKeepsItsFirstLook() {
        newDocument("");
        // Leaves the caret on an empty third line, which is still an item of the list because
        // Return continues it.
        const auto beginWith = [&](const char *html) {
            editor().setHtml("<p>Before</p><ul><li>item</li></ul>");
            editor().moveCursor(QTextCursor::End);
            QTest::keyClick(&editor(), Qt::Key_Return);
            auto *page = new QMimeData;
            page->setHtml(html);
            QApplication::clipboard()->setMimeData(page);
        };
        const auto line = [&](int number) { return editor().document()->findBlockByNumber(number); };

        beginWith("<h2>Title</h2><p>Text</p>");
        gui().actionEditPasteText->trigger();
        // The heading must keep its level although the line it lands on belongs to a list, and it
        // must not become an item. The single undo below gives the empty item back.
        QCOMPARE(line(2).blockFormat().headingLevel(), 2);
        QVERIFY(line(1).textList() && !line(2).textList() && !line(3).textList());
        editor().undo();
        QCOMPARE(editor().toPlainText(), "Before\nitem\n");
        QVERIFY(line(2).textList());

        beginWith("<ol><li>one</li><li>two</li></ol>");
        QTest::keyClick(&editor(), Qt::Key_Return);  // the list ends
        QVERIFY(!line(2).textList());
        gui().actionEditPasteText->trigger();
        QVERIFY(line(2).textList() && line(2).textList() == line(3).textList());
        // Numbering shows that both lines are in one list: in two lists the second line would be
        // "1." again.
        QCOMPARE(line(2).textList()->itemText(line(3)), "2.");
    }

    void theScratchPadHasItsOwnClipboardCommands() {
        newDocument("Page");
        // The tab comes first, as a hidden field can't have the focus, and the paste goes where
        // the focus is.
        gui().tabMainL->setCurrentWidget(gui().tabNotes);
        gui().txtScratchPad->setFocus();
        QApplication::clipboard()->setText("Pad");
        gui().actionEditPasteText->trigger();
        QCOMPARE(gui().txtScratchPad->toPlainText(), "Pad");
        QCOMPARE(editor().toPlainText(), "Page");
    }

    void scratchPad_data() {
        QTest::addColumn<QString>("action");
        QTest::addColumn<QString>("before");
        QTest::addColumn<QString>("after");
        // Unlike QString::toUpper(), which makes SS of it, the command leaves the sharp s alone.
        QTest::newRow("case") << "actionConvertToUpperCase"
                              << "stra\u00dfe \u00e9"
                              << "STRA\u00dfE \u00c9";
        // Just the plain hyphen goes. The longer dash stays, and a line made of a hyphen stays as
        // an empty one.
        QTest::newRow("hyphens") << "actionStripDashes"
                                 << "a-b\u2013c\n-"
                                 << "ab\u2013c\n";
        // Letters are compared without regard to case and numbers by value, so b2 comes before
        // b10. The result ends with a line break even if the text had none; a break already there
        // adds no empty line, as the last row shows.
        QTest::newRow("sort") << "actionSortAZ"
                              << "Zoo\nb10\n\u00c4pfel\nb2\nB1\n a"
                              << " a\n\u00c4pfel\nB1\nb2\nb10\nZoo\n";
        QTest::newRow("lines by Shift+Return") << "actionSortAZ"
                                               << "b\u2028a"
                                               << "a\nb\n";
        QTest::newRow("sort again") << "actionSortZA"
                                    << "a\nb\n"
                                    << "b\na\n";
    }
    void scratchPad() {
        QFETCH(QString, action);
        QFETCH(QString, before);
        QFETCH(QString, after);
        gui().txtScratchPad->setPlainText(before);
        w().findChild<QAction *>(action)->trigger();
        QCOMPARE(gui().txtScratchPad->toPlainText(), after);
        gui().txtScratchPad->undo();
        // toPlainText() gives a line separator as a line break, so the expected text is changed in
        // the same way. One undo must take back the whole command.
        QCOMPARE(gui().txtScratchPad->toPlainText(), before.replace(QChar::LineSeparator, '\n'));
    }

    void everyContextMenuEntryHasACommand() {
        QStringList idle;
        // Takes the menus whose names begin with "menu", except those that go on with "View".
        for (const QMenu *menu : w().findChildren<QMenu *>(QRegularExpression("^menu(?!View)")))
            for (const QAction *action : menu->actions()) {
                // Qt connects slots by this name pattern. indexOfSlot() needs the exact signature
                // and gives -1 without a match; the names are collected, so a failure shows all
                // idle entries at once.
                const QByteArray slot = "on_" + action->objectName().toLatin1() + "_triggered(bool)";
                if (!action->menu() && !action->isSeparator() && action->isEnabled() &&
                    w().metaObject()->indexOfSlot(slot) < 0)
                    idle << menu->objectName() + ": " + action->objectName();
            }
        QCOMPARE(idle.join('\n'), QString());

        newDocument("No table and no picture");
        for (const auto &[menu, command] : {std::pair(gui().menuTable, gui().actionAppendTableRows),
                                            std::pair(gui().menuImage, gui().actionSaveImageAs)}) {
            // popup() returns at once, unlike exec(). The command is disabled just while its menu
            // is open without a table or picture at the caret, and must be usable again after
            // that.
            menu->popup({});
            QVERIFY(!command->isEnabled());
            menu->close();
            QVERIFY(command->isEnabled());
        }
    }
};

// Makes main() for this class. The include after it brings in the meta-object code, needed here
// because a class with Q_OBJECT is declared in a .cpp file.
JOURNEY(Words)
#include "words.moc"
