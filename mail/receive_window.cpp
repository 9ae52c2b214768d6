/*
 * Builds the tree, its grid and the status bar in code, each with a parent, so that Qt deletes
 * them with the window. The pointers are of use only after setupUi() has run.
 */
#include "mail/receive_window.h"

#include <QCoreApplication>
#include <QGridLayout>
#include <QMainWindow>
#include <QStatusBar>
#include <QTreeWidget>

void Ui_winReceiveMail::setupUi(QMainWindow *winReceiveMail) {
    winReceiveMail->setObjectName("winReceiveMail");
    winReceiveMail->resize(800, 558);
    centralwidget = new QWidget(winReceiveMail);
    centralwidget->setObjectName("centralwidget");
    gridLayout = new QGridLayout(centralwidget);
    gridLayout->setObjectName("gridLayout");
    tvKavetta = new QTreeWidget(centralwidget);
    tvKavetta->setObjectName("tvKavetta");
    tvKavetta->headerItem()->setText(0, "1");
    gridLayout->addWidget(tvKavetta, 0, 0, 1, 1);
    winReceiveMail->setCentralWidget(centralwidget);
    statusbar = new QStatusBar(winReceiveMail);
    statusbar->setObjectName("statusbar");
    winReceiveMail->setStatusBar(statusbar);
    retranslateUi(winReceiveMail);
    // Comes last, since it looks up children by their object names, for slots named like
    // on_tvKavetta_itemClicked.
    QMetaObject::connectSlotsByName(winReceiveMail);
}

void Ui_winReceiveMail::retranslateUi(QMainWindow *winReceiveMail) {
    winReceiveMail->setWindowTitle(QCoreApplication::translate("winReceiveMail", "MainWindow"));
}
