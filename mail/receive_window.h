#pragma once

#include <QtGlobal>

class QGridLayout;
class QMainWindow;
class QStatusBar;
class QTreeWidget;
class QWidget;

// A window that shows the tree of a receive run. The program that receives mails works without it.
class Q_DECL_EXPORT Ui_winReceiveMail {
public:
    QWidget *centralwidget = nullptr;
    QGridLayout *gridLayout = nullptr;
    QTreeWidget *tvKavetta = nullptr;
    QStatusBar *statusbar = nullptr;

    void setupUi(QMainWindow *winReceiveMail);
    void retranslateUi(QMainWindow *winReceiveMail);
};
