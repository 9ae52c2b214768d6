#include <QCalendarWidget>
#include <QTabBar>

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

private slots:
    void init() { start(); }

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
