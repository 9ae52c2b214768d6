#include "mainwindow/layout/layout.h"

#include <QCoreApplication>
#include <QEvent>
#include <QTabBar>
#include <QTextCharFormat>

#include "mainwindow/layout/scrolling_page.h"

void Ui_Kavetta::setupUi(QMainWindow *window) {
    Ui_MainFrame::setupUi(window);
    Ui_ContactsPage::setupUi(tabContacts);
    Ui_EmailPage::setupUi(tabEmail);
    Ui_DocsPage::setupUi(tabDocs);
    Ui_ImagesPage::setupUi(tabImages);
    Ui_MultiMediaPage::setupUi(tabMultiMedia);
    Ui_WebPage::setupUi(tabInternet);
    Ui_TimPage::setupUi(tabTIM);
    Ui_PackagerPage::setupUi(tabPackager);
    Ui_InvoicesPage::setupUi(tabInvoices);
    Ui_SetupPage::setupUi(tabSetup);

    QVector<QWidget *> manyFields = {stabTIMCreateEdit, stabTIMView, stabInvoiceHead, stabInvoiceLines};
    for (int i = 0; i < stabSetup->count(); ++i) manyFields << stabSetup->widget(i);
    for (QWidget *page : qAsConst(manyFields)) ScrollingPage::make(page);

    // An action that stands only in a hidden menu bar would lose its keys.
    window->addActions(window->findChildren<QAction *>(QString(), Qt::FindDirectChildrenOnly));
    tvKavetta->expandAll();  // tells how to open a database
    splitrKV->setSizes({384, 900});

    // Their tabs were given their looks before the panes had the names that the style sheet goes by.
    for (const QTabWidget *pane : std::initializer_list<QTabWidget *>{tabMainL, tabMainR}) {
        QTabBar *tabs = pane->tabBar();
        tabs->style()->unpolish(tabs);
        tabs->style()->polish(tabs);
        QEvent change(QEvent::StyleChange);
        QCoreApplication::sendEvent(tabs, &change);
    }

    // The buttons at the side take the place of the right pane's tabs.
    tabMainR->tabBar()->hide();
    tabMainR->setFocusProxy(nullptr);  // the Tab key would end in what nobody sees
    tabMainR->setFocusPolicy(Qt::NoFocus);
    const QList<QToolButton *> pageButtons{btnShowTabContacts,   btnShowTabEmail, btnShowTabDocs, btnShowTabImages,
                                           btnShowTabMultiMedia, btnShowTabWeb,   btnShowTabTIM,  btnShowTabPackager,
                                           btnShowTabInvoices,   btnShowTabSetup};
    QObject::connect(tabMainR, &QTabWidget::currentChanged, window, [pageButtons](int page) {
        if (page >= 0) pageButtons[page]->setChecked(true);
    });

    // Qt gives the keyboard to a button of the page that comes, and the next space would press it.
    for (const QTabWidget *tabs : QList<QTabWidget *>{tabMainR} + tabMainR->findChildren<QTabWidget *>())
        QObject::connect(tabs, &QTabWidget::currentChanged, tabs, [tabs] {
            QWidget *page = tabs->currentWidget(), *focus = tabs->window()->focusWidget();
            if (page && page->isAncestorOf(focus) && qobject_cast<QAbstractButton *>(focus)) page->setFocus();
        });

    for (auto *button : window->findChildren<QPushButton *>()) button->setAutoDefault(true);  // Return presses it, too

    // People who were chosen. Without any, the list would only ask what it is for.
    for (const auto &[people, others] :
         std::initializer_list<std::pair<QComboBox *, QList<QWidget *>>>{{cbxEmailSendTo, {btnEmailDelSentTo}},
                                                                         {cbxEmailSendCc, {btnEmailDelSentCc}},
                                                                         {cbxEmailViewCc, {lblEmailViewCc}},
                                                                         {cbxTIMInvited, {lblTIMInvited}},
                                                                         {cbxCreateInvoiceFor, {}}}) {
        const auto show = [all = others + QList<QWidget *>{people}, list = people] {
            for (QWidget *widget : all) widget->setVisible(list->count() > 0);
        };
        for (const auto change : {&QAbstractItemModel::rowsInserted, &QAbstractItemModel::rowsRemoved})
            QObject::connect(people->model(), change, people, show);
        QObject::connect(people->model(), &QAbstractItemModel::modelReset, people, show);
        show();
    }

    QTextCharFormat weekend;
    weekend.setForeground(QColor("#5b626d"));
    for (QCalendarWidget *calendar : window->findChildren<QCalendarWidget *>())
        for (int day = Qt::Monday; day <= Qt::Sunday; ++day) {
            const bool isWorkday = calendar->locale().weekdays().contains(Qt::DayOfWeek(day));
            calendar->setWeekdayTextFormat(Qt::DayOfWeek(day), isWorkday ? QTextCharFormat() : weekend);
        }

    // Commands of the menus that a page has within reach, too.
    for (const auto &[button, action] :
         std::initializer_list<std::pair<QPushButton *, QAction *>>{{btnDocViewEdit, actionDocViewEdit},
                                                                    {btnWebGotoURL, actionWebGotoURL},
                                                                    {btnWebBookmark, actionWebBookmark},
                                                                    {btnWebFindInPage, actionWebFindInPage}})
        QObject::connect(button, &QPushButton::clicked, action, &QAction::trigger);

    // Without the bar at the top nobody would find back.
    struct WayBack : QObject {
        WayBack(QWidget *bar, QWidget *button) : QObject(bar), button(button) { bar->installEventFilter(this); }
        bool eventFilter(QObject *, QEvent *event) override {
            if (event->type() == QEvent::HideToParent) button->show();
            if (event->type() == QEvent::ShowToParent) button->hide();
            return false;
        }
        QWidget *button;
    };
    new WayBack(fraHButtonBar, btnShowBars);
    QObject::connect(btnShowBars, &QToolButton::clicked, xbtnViewAll, &QPushButton::click);

    // Nor do buttons below this one, which comes and goes.
    QSizePolicy size = lblRecording->sizePolicy();
    size.setRetainSizeWhenHidden(true);
    lblRecording->setSizePolicy(size);

    // The line at the bottom is always there, and as high as what comes into it: nothing moves away from under a click.
    for (QWidget *later : std::initializer_list<QWidget *>{pbarKavetta, btnNotice})
        statusBar->addPermanentWidget(later);
    statusBar->setFixedHeight(statusBar->fontMetrics().height() + 10);

    QMetaObject::connectSlotsByName(window);
}
