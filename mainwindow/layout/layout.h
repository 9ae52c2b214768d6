#pragma once

#include "mainwindow/ui_contacts.h"
#include "mainwindow/ui_docs.h"
#include "mainwindow/ui_email.h"
#include "mainwindow/ui_frame.h"
#include "mainwindow/ui_images.h"
#include "mainwindow/ui_invoices.h"
#include "mainwindow/ui_multimedia.h"
#include "mainwindow/ui_packager.h"
#include "mainwindow/ui_setup.h"
#include "mainwindow/ui_tim.h"
#include "mainwindow/ui_web.h"

// Every widget, menu and action of the window as a member under its own name. Each page has a file of its own
// for Qt Designer; frame.ui holds the window round them, with all menus and actions.
struct Ui_Kavetta : Ui_MainFrame,
                    Ui_ContactsPage,
                    Ui_EmailPage,
                    Ui_DocsPage,
                    Ui_ImagesPage,
                    Ui_MultiMediaPage,
                    Ui_WebPage,
                    Ui_TimPage,
                    Ui_PackagerPage,
                    Ui_InvoicesPage,
                    Ui_SetupPage {
    void setupUi(QMainWindow *window);
};
