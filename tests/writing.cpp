#include <QMimeData>
#include <QClipboard>
#include <QScrollBar>
#include <QStatusBar>
#include <QTabBar>
#include <QTextList>
#include <QTextTable>

#include "core/richtext.h"
#include "editor/edit.h"
#include "editor/pdf.h"
#include "editor/show_html.h"
#include "mainwindow/messages.h"
#include "tests/window.h"

// What the commands of the toolbar and the menus do to a page
class Writing : public QObject, protected Program {
    Q_OBJECT

    QTextEdit *editor() { return gui().txtDocEditor; }
    QString page() { return editor()->toHtml(); }

    // It holds what a careless command would flatten.
    void writePage() {
        editor()->setHtml(
            "<p><span style='font-size:24pt; font-weight:680'>Heading</span></p>"
            "<p align='right'>An <i>italic</i> word, a <a href='cid:1002'>link</a>, line-height:12px;"
            "<img src='cid:1001'></p>"
            "<ol><li><span style='color:#ff0000'>first</span></li><li>second</li></ol>"
            "<table border='1'><tr><td>left</td><td>right</td></tr></table><p style='margin:0px'>End</p>");
    }
    void select(const QString &from, const QString &to) {
        const int start = editor()->document()->find(from).selectionStart();
        QTextCursor cursor = editor()->document()->find(to);
        const int end = cursor.selectionEnd();
        cursor.setPosition(start);
        cursor.setPosition(end, QTextCursor::KeepAnchor);
        editor()->setTextCursor(cursor);
    }
    void use(const QString &name) {  // a button, a menu entry, or a box with the entry to choose
        QObject *object = w().findChild<QObject *>(name.section(' ', 0, 0));
        if (auto *button = qobject_cast<QAbstractButton *>(object)) return button->click();
        if (auto *action = qobject_cast<QAction *>(object)) return action->trigger();
        auto *box = qobject_cast<QComboBox *>(object);
        QVERIFY2(box, qPrintable(name));
        box->setCurrentText(name.section(' ', 1));
        emit box->activated(box->currentIndex());
    }
    void paste(const QString &copied) {
        auto *html = new QMimeData;
        html->setHtml(copied);
        QApplication::clipboard()->setMimeData(html);
        QTest::keyClick(editor(), Qt::Key_V, Qt::ControlModifier);
    }
    static QImage picture(const QTextDocument &document) {
        std::unique_ptr<QTextDocument> copy(document.clone());
        QImage image(8, 8, QImage::Format_RGB32);
        image.fill(Qt::blue);
        copy->addResource(QTextDocument::ImageResource, QUrl("cid:1001"), image);
        copy->setTextWidth(600);
        QImage drawn(600, int(qMin(copy->size().height(), 2000.0)), QImage::Format_RGB32);
        drawn.fill(Qt::white);
        QPainter painter(&drawn);
        copy->drawContents(&painter);
        return drawn;
    }

private slots:
    void initTestCase() {
        start();
        db().run("insert into DocObj (docID, docType, docData) values (5000, 3, '')");
        QVERIFY(turnTo(w(), gui().stabDocEdit, 5000));
        editor()->setFocus();
    }

    void command_data() {
        QTest::addColumn<QString>("from");
        QTest::addColumn<QString>("to");
        QTest::addColumn<QString>("written");
        QTest::addColumn<QStringList>("answers");
        const auto row = [](const char *command, const char *from, const char *to, const char *written,
                            const QStringList &answers = {}) {
            QTest::newRow(command) << from << to << written << answers;
        };
        row("btnBold", "Heading", "first", "font-weight:680");
        row("xbtnItalic", "Heading", "first", "font-style:italic");
        row("btnUnderline", "Heading", "first", "text-decoration: underline");
        row("btnSubScript", "Heading", "first", "vertical-align:sub");
        row("btnForeColor", "Heading", "first", "color:#ff0000;\">Heading", {"ok"});  // as "first" is
        row("btnADMF", "Heading", "first", "DejaVu Sans Mono");
        row("cbxFontSelect DejaVu Serif", "Heading", "first", "DejaVu Serif");
        row("cbxFontSizeSelect 20", "Heading", "first", "font-size:20pt");
        row("btnAlignCenter", "Heading", "first", "align=\"center\"");
        row("btnIndentMore", "Heading", "first", "margin-left:40px");
        row("btnListOrded", "Heading", "Heading", "number-suffix: ')'");
        row("btnListUnorded", "first", "second", "");
        row("btnADFS", "End", "End", "DejaVu Sans");
        row("actionChangeTextBackgroundColor", "left", "left", "<td bgcolor=\"#ffffff\">", {"ok"});
        row("actionChangePageBackgroundColor", "End", "End", "bgcolor=\"#ffffff\"", {"ok"});
        row("btnNewTable", "End", "End", "<table", {"256", "64"});
        row("actionAppendTableColumns", "left", "left", "", {"99999999999999999999"});
        row("actionInsertTableRows", "left", "left", "", {"007"});
        row("actionRemoveTableRows", "left", "left", "");
        row("actionMergeTableCells", "left", "right", "colspan=\"2\"");
        row("actionTableBordersShow", "left", "left", "cellpadding=\"2\"");
        row("actionTableBordersHide", "left", "left", "border=\"0\"");
        row("actionInsertURL", "End", "End", "<a href=\"http://x.org/?a=1&amp;b=2\">",
            {"http://x.org/?a=1&b=2", "A <b>"});
        row("actionInsertDateTimeStamp", "End", "End", "#2987cb");
        row("actionInsertHorizontalLine", "End", "End", "<hr");
        row("actionInsertPageBreak", "End", "End", "page-break-before:always");
    }
    // Each does its work and harms nothing else, lasts through a save, and is taken back by one undo.
    void command() {
        QFETCH(QString, from);
        QFETCH(QString, to);
        QFETCH(QString, written);
        QFETCH(QStringList, answers);
        writePage();
        const QString before = page();
        const auto run = [&] {
            select(from, to);
            use(QTest::currentDataTag());
        };
        for (int cancelled = 0; cancelled < answers.size(); ++cancelled) {
            DialogAnswers cancel(answers.mid(0, cancelled) << "cancel");
            run();
            QCOMPARE(page(), before);
        }
        DialogAnswers given(answers);
        run();
        const QString after = page();
        QVERIFY(after != before);
        for (const QString &there : {written, QString("<img src=\"cid:1001\""), QString("line-height:12px;"),
                                     QString("font-style:italic"), QString("<a href=\"cid:1002\">")})
            QVERIFY2(after.contains(there), qPrintable(there + " is not in " + after));

        QTextDocument reopened;
        reopened.setDefaultFont(editor()->document()->defaultFont());
        reopened.setHtml(after);
        QCOMPARE(picture(reopened), picture(*editor()->document()));

        editor()->undo();
        QCOMPARE(page(), before);
    }

    void whatWasTypedAfterACommandIsTakenBackAtOnce() {
        for (const char *command : {"cbxStyleSelect Heading 1", "btnAlignCenter", "btnListOrded"}) {
            editor()->setPlainText("word");
            editor()->moveCursor(QTextCursor::End);
            const QString before = page();
            use(command);
            const QString after = page();
            QTest::keyClicks(editor(), " more");
            editor()->undo();
            QCOMPARE(page(), after);
            editor()->undo();
            QCOMPARE(page(), before);
        }
    }

    void enterInAnEmptyItemEndsTheList() {
        editor()->clear();
        use("btnListUnorded");
        QTest::keyClicks(editor(), "Boots");
        QTest::keyClick(editor(), Qt::Key_Return);
        QVERIFY(editor()->textCursor().currentList());
        QTest::keyClick(editor(), Qt::Key_Return);
        QVERIFY(!editor()->textCursor().currentList());
        QCOMPARE(editor()->toPlainText(), "Boots\n");
    }

    void textBehindARaisedNumberHasItsSize() {
        editor()->setHtml("<p><span style='font-size:14pt'>Word</span></p>");
        editor()->moveCursor(QTextCursor::End);
        const auto sizes = [&] {
            QStringList all;
            const QTextBlock line = editor()->document()->begin();
            for (auto i = line.begin(); !i.atEnd(); ++i)
                all << QString::number(i.fragment().charFormat().font().pointSize());
            return all.join(' ');
        };
        for (const char *typed : {"17", " goes on"}) {
            use("btnSuperScript");
            QTest::keyClicks(editor(), typed);
        }
        QCOMPARE(sizes(), QString("14 8 14"));
        select("17", "17");
        use("btnSuperScript");
        QVERIFY2(!sizes().contains('8'), qPrintable(sizes()));
    }

    void anIndentedItemCountsBelowItsList() {
        editor()->clear();
        use("btnListOrded");
        for (const char *item : {"a", "b", "c", "d"}) {
            QTest::keyClicks(editor(), item);
            if (*item != 'd') QTest::keyClick(editor(), Qt::Key_Return);
        }
        const auto numbers = [&] {
            QStringList all;
            for (QTextBlock block = editor()->document()->begin(); block.isValid(); block = block.next())
                all << (block.textList() ? block.textList()->itemText(block) : "none");
            return all.join(' ');
        };
        select("b", "c");
        use("btnIndentMore");
        QCOMPARE(numbers(), "1) 1) 2) 2)");
        editor()->setHtml(page());
        QCOMPARE(numbers(), "1) 1) 2) 2)");
        select("b", "b");
        use("btnIndentLess");
        QCOMPARE(numbers(), "1) 2) 1) 3)");
        use("btnListOrded");
        use("btnListOrded");
        select("a", "a");
        use("btnIndentLess");
        QCOMPARE(numbers(), "1) 2) 1) 3)");
    }

    void tabChangesTheLevelOfAnItem() {
        editor()->clear();
        use("btnListUnorded");
        const auto write = [&](const char *words, Qt::Key level) {
            QTest::keyClick(editor(), Qt::Key_Return);
            QTest::keyClick(editor(), level);
            QTest::keyClicks(editor(), words);
        };
        QTest::keyClicks(editor(), "apples");
        write("green", Qt::Key_Tab);
        write("pears", Qt::Key_Backtab);
        QTest::keyClick(editor(), Qt::Key_Backtab);
        QCOMPARE(editor()->toPlainText(), "apples\ngreen\npears");
        const auto levels = [&] {
            QString all;
            for (QTextBlock block = editor()->document()->begin(); block.isValid(); block = block.next())
                all += QString::number(block.textList()->format().indent());
            return all;
        };
        QCOMPARE(levels(), "121");
        editor()->selectAll();
        QTest::keyClick(editor(), Qt::Key_Tab);
        QCOMPARE(levels(), "232");
    }

    void aLinkEndsWithItsLastLetter() {
        editor()->setHtml("<p><a href='http://x.org'>there</a></p>");
        QTest::keyClicks(editor(), "Go ");
        editor()->moveCursor(QTextCursor::End);
        QTest::keyClicks(editor(), " now");
        QTest::keyClick(editor(), Qt::Key_Return);
        QTest::keyClicks(editor(), "or later");
        QVERIFY2(page().contains(">there</span></a>"), qPrintable(page()));
        QCOMPARE(page().count("underline"), 1);
        QCOMPARE(editor()->toPlainText(), "Go there now\nor later");
    }

    void aPageBreakBelongsToItsParagraph() {
        editor()->setHtml("<p>One</p><p align='center'>Two</p>");
        const QString before = page();
        select("Two", "Two");
        editor()->moveCursor(QTextCursor::StartOfBlock);
        use("actionInsertPageBreak");
        QCOMPARE(page().remove(" page-break-before:always;"), before);
        QVERIFY(page() != before);
        QTest::keyClick(editor(), Qt::Key_Backspace);
        QCOMPARE(page(), before);
    }

    void commandsWorkOnAllChosenCells() {
        writePage();
        select("left", "right");
        QTextCursor last = editor()->textCursor();
        last.setPosition(last.position() - 1);
        QTest::mouseClick(editor()->viewport(), Qt::RightButton, {}, editor()->cursorRect(last).center());
        DialogAnswers color({"ok"});
        use("actionChangeTextBackgroundColor");
        QCOMPARE(page().count("<td bgcolor=\"#ffffff\">"), 2);
        use("btnAlignRight");
        QCOMPARE(page().count("<p align=\"right\""), 3);  // one stands above the table
        use("actionMergeTableCells");
        QVERIFY(page().contains("colspan=\"2\""));
        QTest::keyClicks(editor(), "!");
        QVERIFY(editor()->toPlainText().contains("left right!"));
    }

    void addedRowsLeaveTheCaretInItsCell() {
        editor()->setHtml("<table><tr><td>a</td><td>b</td></tr></table>");
        select("b", "b");
        editor()->moveCursor(QTextCursor::EndOfBlock);
        DialogAnswers two({"2", "2"});
        use("actionAppendTableRows");
        use("actionAppendTableColumns");
        QTest::keyClicks(editor(), "!");
        QVERIFY(editor()->toPlainText().contains("b!"));
    }

    void whatIsPastedFitsItsPlace_data() {
        QTest::addColumn<QString>("copied");
        QTest::addColumn<QString>("text");  // the number of each item stands before it
        QTest::newRow("a piece of an item") << "<ol><li>X</li></ol>"
                                            << "1. aX\n2. b\nend";
        QTest::newRow("items") << "<ul><li>X</li><li>Y<ul><li>Z</li></ul></li></ul>"
                               << "1. aX\n2. Y\n\u2022 Z\n3. b\nend";
    }
    void whatIsPastedFitsItsPlace() {
        QFETCH(QString, copied);
        editor()->setHtml("<ol><li>a</li><li>b</li></ol><p>end</p>");
        editor()->moveCursor(QTextCursor::Start);
        editor()->moveCursor(QTextCursor::EndOfBlock);
        paste(copied);
        QStringList lines;
        for (QTextBlock block = editor()->document()->begin(); block.isValid(); block = block.next()) {
            const QTextList *list = block.textList();
            const bool hasDot = list && list->format().style() != QTextListFormat::ListDecimal;
            lines << (hasDot ? "\u2022 " : list ? list->itemText(block) + ' ' : "") + block.text();
        }
        QTEST(lines.join('\n'), "text");
    }

    // Paragraphs with their looks: "#" is a heading in the size that a web page gives it, "!" begins a page, "=" is
    // centered and "*" an item of a list. "~" tells words of another size than their paragraph has.
    static QString inLooks(const QString &lines) {
        QString html;
        for (const QString &line : lines.split('|')) {
            const QString tag = line.contains('#') ? "h2" : line.contains('*') ? "li" : "p";
            const QString words = QString(line).remove(QRegularExpression("[#!=*]"));
            html += QString("<%1 align='%2' style='%3'>%4</%1>")
                        .arg(tag, line.contains('=') ? "center" : "left",
                             line.contains('!') ? "page-break-before:always" : "", words);
        }
        return html.replace(QRegularExpression("(<li.*</li>)"), "<ul>\\1</ul>");
    }
    static QString looksOf(const QTextDocument &text) {
        QStringList lines;
        for (QTextBlock block = text.begin(); block.isValid(); block = block.next()) {
            const QTextBlockFormat look = block.blockFormat();
            const double usual = text.defaultFont().pointSizeF();
            const bool hasWords = block.length() > 1;
            const bool isLarge = hasWords && block.begin().fragment().charFormat().font().pointSizeF() > 1.3 * usual;
            lines << QString(look.headingLevel() ? "#" : "") + (look.pageBreakPolicy() ? "!" : "") +
                         (look.alignment() & Qt::AlignHCenter ? "=" : "") + (block.textList() ? "*" : "") +
                         (hasWords && isLarge != (look.headingLevel() > 0) ? "~" : "") + block.text();
        }
        return lines.join('|');
    }
    void whatIsMovedLooksAsItDid_data() {
        QTest::addColumn<QString>("text");  // "<" and ">" stand around what is cut, "^" where it is pasted
        QTest::addColumn<QString>("moved");
        QTest::newRow("a chapter to the end") << "Title|<#!One|text|>#!=Two|more|^"
                                              << "Title|#!=Two|more|#!One|text|";
        QTest::newRow("the last one up") << "Title|^#!=One|text|<#!Two|more|>"
                                         << "Title|#!Two|more|#!=One|text|";
        QTest::newRow("without its end") << "Title|^#=One|text|<#Two|more>"
                                         << "Title|#Two|more|#=One|text|";
        QTest::newRow("one before its neighbor") << "^#=One|text|<#!Two|more|>#!Three"
                                                 << "#!Two|more|#=One|text|#!Three";
        QTest::newRow("a centered line with its caption") << "a|<=b|=c>|d|^"
                                                          << "a|=|d|=b|=c";
        QTest::newRow("a centered line") << "a|<=b>|d|^"
                                         << "a|=|d|=b";
        QTest::newRow("words of a heading") << "a|#One <Two>|^"
                                            << "a|#One |~Two";
        QTest::newRow("into a heading") << "<a|=b|>#!One^Two"
                                        << "#!Onea|=b|#Two";
        QTest::newRow("a list") << "a|<*b|*c>|d|^"
                                << "a|*|d|*b|*c";
        QTest::newRow("a list above words") << "^a|<*b|*c>|d"
                                            << "*b|*c|a|*|d";
        QTest::newRow("below a page break") << "<#One|text>|Two|!^"
                                            << "|Two|#!One|text";
    }
    void whatIsMovedLooksAsItDid() {
        QFETCH(QString, text);
        const auto reopen = [&] { showHtml(editor(), readPictures(w(), page())); };
        editor()->setHtml(inLooks(QString(text).replace('<', '[').replace('>', ']')));
        reopen();
        const auto place = [&](const QString &mark) {
            QTextCursor found = editor()->document()->find(mark);
            found.removeSelectedText();
            return found;
        };
        QTextCursor caret = place("^"), chosen = place("[");
        caret.setKeepPositionOnInsert(true);
        chosen.setPosition(place("]").position(), QTextCursor::KeepAnchor);
        const QString before = looksOf(*editor()->document());
        QCOMPARE(before, text.remove(QRegularExpression("[<>^]")));
        editor()->setTextCursor(chosen);
        const auto pagesOf = [&] { return textOf(PDF::Render(*editor(), QPageSize::A4, {})).count('\f'); };
        QCOMPARE(pagesOf(), 1);
        QTest::keyClick(editor(), Qt::Key_X, Qt::ControlModifier);
        caret.setKeepPositionOnInsert(false);
        editor()->setTextCursor(caret);
        QTest::keyClick(editor(), Qt::Key_V, Qt::ControlModifier);
        QTEST(looksOf(*editor()->document()), "moved");
        const int pages = pagesOf();
        editor()->selectAll();
        QCOMPARE(pagesOf(), pages);
        editor()->undo();
        editor()->undo();
        QCOMPARE(looksOf(*editor()->document()), before);
        editor()->redo();
        editor()->redo();
        reopen();
        QTEST(looksOf(*editor()->document()), "moved");
    }

    void whatIsAddedLooksAsItDid() {
        editor()->setHtml(inLooks("a"));
        const Row welcome = db().row("select docID from DocObj where docDisplayName like 'Welcome%'");
        gui().tvKavetta->goTo(gui().tvKavetta->find(welcome["docID"].toInt()));
        use("actionEditAppend");
        QVERIFY(looksOf(*editor()->document()).startsWith("a|#!Welcome to Kavetta|This is"));
        editor()->setHtml(inLooks("a|!"));
        editor()->moveCursor(QTextCursor::End);
        paste(inLooks("#One|text"));
        QCOMPARE(looksOf(*editor()->document()), QString("a|#!One|text"));
    }

    void aListTakesTheEmptyLine() {
        editor()->setPlainText("To do\n");
        const QString before = page();
        editor()->moveCursor(QTextCursor::End);
        paste("<ul><li>wash</li><li>cook</li></ul>");
        QCOMPARE(editor()->toPlainText(), "To do\nwash\ncook");
        QVERIFY(!editor()->document()->begin().textList());
        QCOMPARE(editor()->document()->lastBlock().textList()->count(), 2);
        editor()->undo();
        QCOMPARE(page(), before);
    }

    void listsOfOtherProgramsKeepTheirSigns_data() {
        QTest::addColumn<QString>("copied");
        const QString item = "<li style='list-style-type:%1'>%2</li>";
        QTest::newRow("each item has its own")
            << "<ol>" + item.arg("lower-alpha", "one") + "<ul>" + item.arg("disc", "below") + "</ul>" +
                   item.arg("lower-alpha", "two") + "</ol><p>end</p><br class=\"Apple-interchange-newline\">";
        const QString paragraph =
            "<p class=Item style='text-indent:-18pt;mso-list:l0 level%1 lfo1'><![if !supportLists]><span><span\n"
            "style='mso-list:Ignore'>%2<span style='font:7pt \"Times\"'>&nbsp; </span></span></span><![endif]>%3</p>\n";
        QTest::newRow("paragraphs with a sign") << paragraph.arg("1", "a)", "one") +
                                                       paragraph.arg("2", "\u00b7", "below") +
                                                       paragraph.arg("1", "b)", "two") + "<p>end</p>";
    }
    void listsOfOtherProgramsKeepTheirSigns() {
        QFETCH(QString, copied);
        editor()->clear();
        paste(copied);
        const auto lines = [&] {
            QStringList all;
            for (QTextBlock block = editor()->document()->begin(); block.isValid(); block = block.next()) {
                QVERIFY2(!block.blockFormat().hasProperty(QTextFormat::ListStyle), "a sign that isn't stored");
                all << (block.textList() ? block.textList()->itemText(block) : "") + block.text();
            }
            QCOMPARE(all.join(' '), "a.one .below b.two end");
        };
        lines();
        editor()->setHtml(page());
        lines();
    }

    void aCopiedItemJoinsTheLine() {
        editor()->setHtml("<ul><li>a</li><li>b</li></ul><p>end</p>");
        select("b", "b");
        QTest::keyClick(editor(), Qt::Key_C, Qt::ControlModifier);
        editor()->moveCursor(QTextCursor::End);
        QTest::keyClick(editor(), Qt::Key_V, Qt::ControlModifier);
        QCOMPARE(editor()->toPlainText(), "a\nb\nendb");
        select("a", "b");
        QTest::keyClick(editor(), Qt::Key_C, Qt::ControlModifier);
        editor()->clear();
        QTest::keyClick(editor(), Qt::Key_V, Qt::ControlModifier);
        QCOMPARE(editor()->toPlainText(), "a\nb");
        QVERIFY(editor()->document()->begin().textList());
    }

    void replacingTakesWhatWasFound() {
        editor()->setPlainText(QString("Net 5") + QChar(QChar::Nbsp) + "EUR and 5 eur");
        gui().txtReplaceSearchFor->setText("5 eur");
        gui().txtReplaceWith->setText("6 EUR");
        editor()->moveCursor(QTextCursor::Start);
        for (int i = 0; i < 2; ++i) {
            gui().btnReplaceFindNext->click();
            gui().btnReplace->click();
        }
        QCOMPARE(editor()->toPlainText(), "Net 6 EUR and 6 EUR");
    }

    void whatIsOnlyShownIsNotReplaced() {
        db().run("insert into DocObj (docID, docType, docData) values (5001, 3, 'Net 5')");
        QVERIFY(turnTo(w(), gui().stabDocView, 5001));
        gui().txtReplaceSearchFor->setText("Net");
        {
            DialogAnswers answers({"ok", "ok"});
            gui().btnReplaceAll->click();
            gui().actionInsertDateTimeStamp->trigger();
            QVERIFY(answers.said[0].contains("press Edit"));
        }
        QCOMPARE(gui().txtDocViewer->toPlainText(), "Net 5");
        gui().btnBold->click();  // for a PDF
        QVERIFY(w().statusBar()->currentMessage().contains("not kept"));
        QVERIFY(turnTo(w(), gui().stabDocEdit, 5000));
        QCOMPARE(w().statusBar()->currentMessage(), QString());  // it would be untrue here
        editor()->setFocus();
    }

    void aWordThatIsFoundIsNotSaidToBeMissing() {
        editor()->setPlainText("Net 5");
        for (const QString text : {"Gross", "Net"}) {
            gui().txtReplaceSearchFor->setText(text);
            gui().btnReplaceFindNext->click();
            QCOMPARE(w().statusBar()->currentMessage().isEmpty(), text == "Net");
        }
    }

    void aWordThatWasSelectedBackwardsLosesItsLook() {
        editor()->setHtml("plain <b><i><u>word</u></i></b>");
        QTextCursor word = editor()->document()->find("word");
        const int start = word.selectionStart();
        word.setPosition(word.selectionEnd());
        word.setPosition(start, QTextCursor::KeepAnchor);
        editor()->setTextCursor(word);
        for (QToolButton *look : {gui().btnBold, gui().btnItalic, gui().btnUnderline}) {
            QVERIFY(look->isChecked());
            look->click();
            QVERIFY(!look->isChecked());
        }
        QVERIFY(!page().contains("font-weight:6") && !page().contains("font-style:italic"));
    }

    void aLineThatWasSelectedWithItsEndLosesItsLook() {
        editor()->setHtml("<p><b>line</b></p><p>next</p>");
        editor()->moveCursor(QTextCursor::Start);
        editor()->moveCursor(QTextCursor::Down, QTextCursor::KeepAnchor);
        QVERIFY(gui().btnBold->isChecked());
        gui().btnBold->click();
        QVERIFY(!gui().btnBold->isChecked() && !page().contains("font-weight:6"));
    }

    void aColumnIsChangedAlone() {
        editor()->setHtml("<table><tr><td>a</td><td>1</td></tr><tr><td>b</td><td>2</td></tr></table>");
        const QTextTable *table = qobject_cast<QTextTable *>(editor()->document()->rootFrame()->childFrames()[0]);
        QTextCursor column = table->cellAt(0, 1).firstCursorPosition();
        column.setPosition(table->cellAt(1, 1).lastPosition(), QTextCursor::KeepAnchor);
        editor()->setTextCursor(column);
        use("btnIndentMore");
        for (const int row : {0, 1}) {
            QCOMPARE(table->cellAt(row, 0).firstCursorPosition().blockFormat().leftMargin(), 0.0);
            QVERIFY(table->cellAt(row, 1).firstCursorPosition().blockFormat().leftMargin() > 0);
        }
    }

    void aClickLeavesThePageWhereItIs() {
        QImage photo(300, 3000, QImage::Format_RGB32);
        photo.fill(Qt::green);
        editor()->document()->addResource(QTextDocument::ImageResource, QUrl("cid:1001"), photo);
        editor()->setHtml("<p>above</p><p><img src='cid:1001'></p><p>below</p>");
        QScrollBar *place = editor()->verticalScrollBar();
        QTRY_VERIFY(place->maximum() > 1500);
        for (const Qt::MouseButton button : {Qt::LeftButton, Qt::RightButton}) {
            place->setValue(1000);
            QTest::mouseClick(editor()->viewport(), button, {}, QPoint(100, 100));
            QCoreApplication::processEvents();
            QCOMPARE(place->value(), 1000);
        }
    }

    void tabLeadsThroughATable() {
        editor()->clear();
        DialogAnswers size({"2", "2"});
        use("btnNewTable");
        for (const char *cell : {"a", "b", "c", "d", "below"}) {
            QTest::keyClicks(editor(), cell);
            QTest::keyClick(editor(), Qt::Key_Tab);
        }
        QTest::keyClick(editor(), Qt::Key_Backtab);
        QCOMPARE(editor()->toPlainText(), "\na\nb\nc\nd\nbelow\t");
    }

    // Qt leaves them out of the HTML.
    void wordsOnAHorizontalLineAreStored() {
        editor()->setHtml("<p>Above</p><hr>");
        editor()->moveCursor(QTextCursor::End);
        editor()->insertPlainText("Pasted\nW");
        QTest::keyClicks(editor(), "ords");
        QTest::keyClick(editor(), Qt::Key_Down);
        QTest::keyClick(editor(), Qt::Key_Return);
        QTest::keyClicks(editor(), "Below");
        QCOMPARE(editor()->toPlainText(), "Above\nPasted\nWords\n\nBelow");
        const QString stored = page();
        QVERIFY(stored.contains("Pasted") && stored.indexOf("Words") < stored.indexOf("<hr") &&
                stored.indexOf("<hr") < stored.indexOf("Below"));
        while (editor()->document()->isUndoAvailable()) editor()->undo();
        QCOMPARE(editor()->toPlainText(), "Above\n");
        while (editor()->document()->isRedoAvailable()) editor()->redo();
        QCOMPARE(page(), stored);
    }

    // From a stored page or from the web, it names its font in HTML's own ways.
    void textFromHtmlTakesAnotherFont() {
        for (const QStringList &commands : {QStringList{"cbxFontSelect DejaVu Serif", "cbxFontSizeSelect 10"},
                                            QStringList{"btnADMF"}, QStringList{"btnADFS"}}) {
            editor()->setHtml(
                "<p style=\"font-family:'Courier New'; font-size:20px\">old <font size='5'>text</font></p>");
            editor()->selectAll();
            for (const QString &command : commands) use(command);
            for (const char *old : {"Courier", "font-size:20px", "large"})
                QVERIFY2(!page().contains(old), qPrintable(commands[0] + " left " + old));
        }
    }

    void fontRule_data() {
        QTest::addColumn<QString>("family");
        QTest::addColumn<double>("size");
        const auto row = [](const char *given, const char *family, double size) {
            QTest::newRow(given) << family << size;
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
        gui().cbxFontsPropFName->setEditText("DejaVu Serif");
        gui().cbxFontsPropFSize->setEditText("11");
        gui().cbxFontsNonPropFName->setEditText("Hack");
        gui().cbxFontsNonPropFSize->setEditText("13");
        gui().btnFontsSave->click();
        editor()->setHtml(QString("<p><span style=\"%1\">word</span></p>").arg(QTest::currentDataTag()));
        for (int twice = 0; twice < 2; ++twice) {
            use("btnADFS");
            editor()->moveCursor(QTextCursor::End);
            QTEST(editor()->fontFamily(), "family");
            QTEST(editor()->fontPointSize(), "size");
        }
    }

    void storedPagesFollowNewFontSettings() {
        gui().cbxFontsPropFName->setEditText("DejaVu Sans Condensed");
        gui().btnFontsSave->click();
        editor()->setHtml(
            "<body style=\"font-family:'DejaVu Serif'; font-size:10pt\"><p>old <span "
            "style=\"font-family:'Arial'\">chosen</span></p></body>");
        use("btnADFS");
        select("old", "old");
        QCOMPARE(editor()->fontFamily(), "DejaVu Sans Condensed");
        select("chosen", "chosen");
        QCOMPARE(editor()->fontFamily(), "Arial");

        gui().cbxFontsPropFName->setEditText("DejaVu Sans");
        gui().cbxFontsPropFSize->setEditText("10");
        gui().btnFontsSave->click();
    }

    void textFollowsAHeading() {
        editor()->setHtml("<p align='center'>Title</p>");
        editor()->moveCursor(QTextCursor::End);
        use("cbxStyleSelect Heading 1");
        QTest::keyClick(editor(), Qt::Key_Return);
        QTest::keyClicks(editor(), "text");
        QCOMPARE(gui().cbxStyleSelect->currentText(), QString("Text"));
        QVERIFY(editor()->fontWeight() == QFont::Normal && editor()->currentFont().pointSize() == 10);
        editor()->moveCursor(QTextCursor::Start);
        QCOMPARE(gui().cbxStyleSelect->currentText(), QString("Heading 1"));
        QTest::keyClick(editor(), Qt::Key_Return);  // makes room above
        editor()->moveCursor(QTextCursor::End);
        QTest::keyClick(editor(), Qt::Key_Return);
        QTest::keyClicks(editor(), "more");
        QCOMPARE(editor()->toPlainText(), QString("\nTitle\ntext\nmore"));

        // One from a web page keeps the size that it was given here.
        editor()->setHtml("<h1>Title</h1>");
        editor()->selectAll();
        use("cbxFontSizeSelect 12");
        static_cast<RichText *>(editor()->document())->setHtml(page());
        QCOMPARE(editor()->currentFont().pointSize(), 12);
    }

    void aHeadingIsOneWhenItsPageIsOpenedAgain() {
        const QString before = editor()->toHtml();
        editor()->setPlainText("Two\nSome words\nThree");
        const auto level = [&](int line) {
            return editor()->document()->findBlockByNumber(line).blockFormat().headingLevel();
        };
        select("words", "words");
        use("cbxStyleSelect Heading 1");
        editor()->moveCursor(QTextCursor::End);
        use("cbxStyleSelect Heading 3");
        editor()->moveCursor(QTextCursor::Start);
        use("cbxStyleSelect Heading 2");
        use("cbxFontSizeSelect 17");
        const QString stored = editor()->toHtml();
        for (int times = 0; times < 2; ++times) {
            showHtml(editor(), readPictures(w(), times ? editor()->toHtml() : stored));
            QCOMPARE(QVector<int>({level(0), level(1), level(2)}), QVector<int>({2, 0, 3}));
            QVERIFY(!editor()->document()->isUndoAvailable() && !editor()->document()->isModified());
        }
        QCOMPARE(editor()->toHtml(), stored);
        QCOMPARE(gui().cbxStyleSelect->currentText(), QString("Heading 2"));

        // In a line that is there, they are some of its words.
        editor()->setPlainText("Before ");
        editor()->moveCursor(QTextCursor::End);
        showHtml(w(), editor()->textCursor(), stored);
        QCOMPARE(QVector<int>({level(0), level(1), level(2)}), QVector<int>({0, 0, 3}));
        editor()->undo();
        QCOMPARE(editor()->toPlainText(), QString("Before "));
        editor()->setHtml(before);
    }

    void aStyleStaysAsItWasSaved() {
        gui().tabMainR->setCurrentIndex(w().tabSetup);
        gui().stabSetup->setCurrentWidget(gui().stabStyleMngr);
        DialogAnswers names({"Loud", "Another"});
        use("btnCreateNewStyle");
        const QString DBID = gui().stabStyleMngr->whatsThis();
        gui().txtStyleMngrPreview->selectAll();
        for (const char *button : {"btnItalic", "btnAlignCenter", "btnListOrded", "chkStyleMngrUpperCase"}) use(button);
        gui().txtStyleMngrPreview->setFontFamily("Not installed here");
        use("btnSaveStyleMngr");
        const auto row = [&] { return db().row("select * from StyleMngr where smID=:id", {{"id", DBID}}); };
        const Row saved = row();
        QCOMPARE(saved.mid(1, 2), Row({"Loud", "Not installed here"}));
        QCOMPARE(saved.mid(11), Row({132, 0, "N", "Y", "_none_", 0, "Y", -4}));

        use("btnCreateNewStyle");
        use("cbxStyleMngrName Loud");
        use("btnSaveStyleMngr");
        QCOMPARE(row(), saved);
        use("cbxStyleMngrName Heading 1");
        use("btnSaveStyleMngr");  // which has no font of its own
        QCOMPARE(db().value("select smFontName from StyleMngr where smDisplayName='Heading 1'").toString(), QString());

        gui().tabMainR->setCurrentIndex(w().tabDocs);
        editor()->setPlainText("Now ");
        editor()->moveCursor(QTextCursor::End);
        use("cbxStyleSelect Loud");
        QTest::keyClicks(editor(), "listen");
        select("listen", "listen");
        QVERIFY(editor()->fontItalic());
        select("Now", "Now");
        QVERIFY(!editor()->fontItalic());
        writePage();
        const QString before = page();
        select("Heading", "first");
        use("cbxStyleSelect Loud");
        QVERIFY(gui().btnItalic->isChecked() && gui().btnAlignCenter->isChecked() && gui().btnListOrded->isChecked());
        QVERIFY(page().contains("text-transform:uppercase") && page().contains("<img src=\"cid:1001\""));
        editor()->undo();
        QCOMPARE(page(), before);

        use("cbxStyleMngrName Loud");
        use("btnStyleMngrDelete");
        use("btnStyleMngrDelete");  // in a hurry
        QCOMPARE(gui().cbxStyleMngrName->findText("Loud"), -1);
        QVERIFY(gui().cbxStyleMngrName->findText("Another") >= 0);
    }

    void wordsGoToTheTabThatWasClicked() {
        editor()->setFocus();
        const QTabBar &tabs = *gui().tabMainL->tabBar();
        for (const auto &[page, field] : std::initializer_list<std::pair<QWidget *, QWidget *>>{
                 {gui().tabDontForget, gui().txtDF},
                 {gui().tabSearchAndReplace, gui().txtReplaceSearchFor},
                 {gui().tabNotes, gui().txtScratchPad}}) {
            const QPoint tab = tabs.tabRect(gui().tabMainL->indexOf(page)).center();
            QTest::mouseClick(gui().tabMainL->tabBar(), Qt::LeftButton, {}, tab);
            QTRY_COMPARE(w().focusWidget(), field);
        }
        gui().tabMainL->setCurrentWidget(gui().tabTreeView);
        editor()->setFocus();
    }

    void theDontForgetPageGetsItsOwnCommands() {
        writePage();
        const QString before = page();
        gui().tabMainL->setCurrentIndex(w().tabDontForget);
        gui().txtDF->setPlainText("Milk");
        gui().txtDF->setFocus();
        gui().txtDF->selectAll();
        QTest::mouseClick(gui().btnBold, Qt::LeftButton);
        QTest::keyClicks(gui().txtDF, "Bread");
        QCOMPARE(gui().txtDF->fontWeight(), 85);
        QVERIFY(gui().btnBold->isChecked());
        QCOMPARE(page(), before);
        gui().xbtnSaveTreeview->click();
        QTest::keyClicks(w().focusWidget(), "s");  // the user writes on
        QCOMPARE(gui().txtDF->toPlainText(), "Breads");
        select("End", "End");
        QVERIFY(gui().btnBold->isChecked());  // the caret moved in the other editor
    }
};

JOURNEY(Writing)
#include "writing.moc"
