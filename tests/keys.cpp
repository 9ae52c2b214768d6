#include <QCalendarWidget>
#include <QTabBar>

#include "editor/edit.h"
#include "tests/mail_provider.h"
#include "tests/window.h"

// Whoever has no mouse gets everywhere.
class Keys : public QObject, protected Program {
    Q_OBJECT

    // What the Tab key reaches from the tree, until a text takes it for itself. A date field takes it for its parts
    // first.
    QSet<QWidget *> reached(Qt::Key tab) {
        QSet<QWidget *> found;
        gui().tvKavetta->setFocus();
        for (int times = 0; times < 100 && (times == 0 || !gui().tvKavetta->hasFocus()); ++times) {
            found << w().focusWidget();
            QTest::keyClick(w().focusWidget(), tab);
        }
        return found;
    }

    void key(Qt::Key key, Qt::KeyboardModifiers with = {}) {
        QWidget *menu = QApplication::activePopupWidget();
        if (!menu && !w().isActiveWindow()) {  // a dialog that is answered faster than it shows leaves nobody in front
            w().activateWindow();
            QTRY_VERIFY(w().isActiveWindow());
        }
        QTest::keyClick(menu ? menu : w().focusWidget(), key, with);
    }
    void make(Qt::Key letter, const QString &title) {
        DialogAnswers answers({title});
        key(letter, Qt::ControlModifier | Qt::ShiftModifier);
        QTRY_VERIFY(answers.waiting.isEmpty());
    }
    void press(QWidget *button, const QStringList &asked = {}) {
        DialogAnswers answers(asked);
        back(button);
        key(Qt::Key_Return);
    }
    void type(const QString &words) { QTest::keyClicks(w().focusWidget(), words); }
    void choose(const QStringList &entries) {
        key(Qt::Key_F10);
        for (const QString &entry : entries) {
            auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
            for (int times = 0; times < 30 && menu->activeAction()->text() != entry; ++times) key(Qt::Key_Down);
            QCOMPARE(menu->activeAction()->text(), entry);
            key(entry == entries.last() ? Qt::Key_Return : Qt::Key_Right);
        }
    }
    void go(QWidget *to, Qt::Key tab = Qt::Key_Tab) {
        for (int times = 0; times < 50 && !to->hasFocus(); ++times) key(tab);
        QVERIFY2(to->hasFocus(), qPrintable(to->objectName()));
    }
    void back(QWidget *to) { go(to, Qt::Key_Backtab); }
    void fill(QWidget *field, const QString &words) {
        go(field);
        type(words);
    }

private slots:
    void init() { start(); }

    void theWheelChangesOnlyWhereOneWorks() {
        gui().btnShowTabTIM->click();
        QComboBox *status = gui().cbxTIMStatus;
        status->setEnabled(true);
        status->setCurrentIndex(1);
        const auto turn = [&] {
            QWheelEvent wheel(QPointF(5, 5), status->mapToGlobal(QPoint(5, 5)), {}, QPoint(0, -120), {}, {},
                              Qt::NoScrollPhase, false);
            QApplication::sendEvent(status, &wheel);
            return status->currentIndex();
        };
        gui().tvKavetta->setFocus();
        QCOMPARE(turn(), 1);
        status->setFocus();
        QCOMPARE(turn(), 2);
    }

    void anOpenListGetsItsKeys() {
        make(Qt::Key_N, "Plans");
        type("May");
        key(Qt::Key_A, Qt::ControlModifier);
        const double before = Edit::formatOf(*gui().txtDocEditor).font().pointSizeF();
        click(gui().tvKavetta->find(1000));  // Return opens it, but for a list that is open
        gui().cbxFontSizeSelect->showPopup();
        for (const Qt::Key pressed : {Qt::Key_Down, Qt::Key_Return})
            QTest::keyClick(QApplication::activePopupWidget()->windowHandle(), pressed);
        QVERIFY(!QApplication::activePopupWidget());
        QCOMPARE(shownPage(w()), gui().stabDocEdit);
        QCOMPARE(Edit::formatOf(*gui().txtDocEditor).font().pointSizeF(), before + 1);
    }

    void aMorningWithoutAMouse() {
        MailProvider provider;
        const auto arrived = [&](int count) {
            return provider.mails("ben").size() == count && !w().SendMailStatTimer.isActive();
        };
        QTemporaryFile report;
        QVERIFY(report.open() && report.write("FigureOfMay") > 0 && report.flush());

        choose({"View", "Setup"});
        press(gui().btnCreateNewMailAccount, {"anna@example.org"});
        fill(gui().txtEmailAccountsSMTPServer, "localhost");
        fill(gui().txtEmailAccountsSMTPPort, QString::number(provider.port["smtps"]));
        fill(gui().txtEmailAccountsSMTPLoginName, "anna");
        fill(gui().txtEmailAccountsSMTPPassword, "secret");
        press(gui().btnSaveMailAccount);

        make(Qt::Key_N, "Plans");
        type("Ask Ben about May");
        press(gui().btnSaveDoc);
        QVERIFY(db().value("select docData from DocObj where docDisplayName='Plans'").toString().contains("Ask Ben"));

        make(Qt::Key_E, "Report");
        type("Dear Ben");
        back(gui().txtEmailSendTo);
        type("ben@example.org");
        key(Qt::Key_Return);
        press(gui().btnEmailAttach, {report.fileName()});
        {
            DialogAnswers answers({"yes"});
            key(Qt::Key_Return, Qt::ControlModifier);
        }
        QTRY_VERIFY_WITH_TIMEOUT(arrived(1), 60000);
        QVERIFY(provider.mails("ben")[0].contains(QByteArray("FigureOfMay").toBase64()));

        make(Qt::Key_T, "Lunch");
        type("1200");
        fill(gui().cbxTIMType, "Meeting");
        fill(gui().txtTIMInvite, "ben@example.org");
        key(Qt::Key_Return);
        press(gui().btnSendAndSaveTIM);
        press(gui().btnSendEmail);
        QTRY_VERIFY_WITH_TIMEOUT(arrived(2), 60000);
        QVERIFY(provider.mails("ben")[1].contains("text/calendar"));

        key(Qt::Key_S, Qt::ControlModifier | Qt::ShiftModifier);
        type("Ask Ben");
        go(gui().cbxSearchIn);
        type("Documents");
        back(gui().txtSearchFor);
        key(Qt::Key_Return);
        QTRY_VERIFY(!gui().lstSearchFor->findItems("Plans", Qt::MatchContains).isEmpty());
    }

    void aHeldKeyDeletesOnce() {
        make(Qt::Key_N, "Plans");
        back(gui().btnDocumentEditDelete);
        QSignalSpy pressed(gui().btnDocumentEditDelete, &QPushButton::clicked);
        for (const bool isHeld : {false, true, true})
            QTest::simulateEvent(gui().btnDocumentEditDelete, true, Qt::Key_Return, {}, {}, isHeld);
        QCOMPARE(pressed.size(), 1);
    }

    void tabLeadsToAllThatAPageShows() {
        const QList<QAction *> pages = gui().menuView->actions().mid(0, 9);
        QCOMPARE(pages.last()->text(), "Setup");
        for (QAction *open : pages) {
            open->trigger();
            QWidget *page = gui().tabMainR->currentWidget();
            QVERIFY2(page->isAncestorOf(w().focusWidget()), qPrintable(open->text()));
            auto *tabs = page->findChild<QTabWidget *>();
            for (int tab = 0; tab < (tabs ? tabs->count() : 1); ++tab) {
                if (tabs) tabs->setCurrentIndex(tab);
                for (auto *widget : page->findChildren<QWidget *>()) widget->setEnabled(true);
                const QSet<QWidget *> found = reached(Qt::Key_Tab) + reached(Qt::Key_Backtab);
                for (auto *widget : page->findChildren<QWidget *>(QRegularExpression("^(?!qt_).")))
                    if (widget->isVisible() && widget->focusPolicy() & Qt::TabFocus && !widget->focusProxy())
                        QVERIFY2(found.contains(widget), qPrintable(open->text() + ": " + widget->objectName()));
            }
        }
    }

    void theMenuKeyOpensTheMenuAtTheItem() {
        ObjectTree &tree = *gui().tvKavetta;
        tree.setFocus();
        const QRect item = tree.visualItemRect(tree.currentItem());
        const QPoint asked = tree.inputMethodQuery(Qt::ImCursorRectangle).toRect().center();  // as Qt does for the key
        QContextMenuEvent event(QContextMenuEvent::Keyboard, asked, tree.mapToGlobal(asked));
        QApplication::sendEvent(&tree, &event);
        QVERIFY(gui().menuTreeView->isVisible());
        QVERIFY(item.contains(tree.viewport()->mapFromGlobal(gui().menuTreeView->pos())));
        gui().menuTreeView->hide();
    }
};

JOURNEY(Keys)
#include "keys.moc"
