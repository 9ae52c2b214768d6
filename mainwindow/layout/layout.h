#pragma once

#include "ui_contacts.h"
#include "ui_docs.h"
#include "ui_email.h"
#include "ui_frame.h"
#include "ui_images.h"
#include "ui_invoices.h"
#include "ui_multimedia.h"
#include "ui_packager.h"
#include "ui_setup.h"
#include "ui_tim.h"
#include "ui_web.h"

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
