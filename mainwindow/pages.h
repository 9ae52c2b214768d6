#pragma once

#include <QSet>
#include <QStringList>
#include <QVector>

class KavettaM;
class QCheckBox;
class QLineEdit;
class QTextEdit;
class QWidget;
struct Ui_Kavetta;

// A page of the window that holds an object. Its subject describes it once, beside its own code:
//
//     static const HoldsObject contacts([](const Ui_Kavetta &gui) -> Page {
//         return {.widget = gui.tabContacts,
//                 .editor = gui.txtContactsEditor,
//                 .title = gui.txtContactsNickName,
//                 .save = Contact::Save};
//     });
//
// Whatever the user changes in its texts, fields and boxes is then unsaved work, and everybody who takes the object
// off the page (another object, deleting, quitting) asks first.
struct Page {
    QWidget *widget;
    QTextEdit *editor = nullptr;  // where the user writes
    QLineEdit *title = nullptr;
    void (*save)(KavettaM &) = nullptr;  // none for a page that only shows; without an object it makes one
    // Takes an object of the tree into the page's own, where a link to it would lead nowhere
    void (*attach)(KavettaM &, int DBID) = nullptr;
    void (*clear)(KavettaM &) = nullptr;  // what still tells of the object when all texts, fields and boxes are empty
    QVector<QWidget *> besides = {};      // fields that are no part of the object
    QVector<QWidget *> lists = {};        // combo boxes and lists whose rows belong to it, whichever is chosen
    bool closes = false;                  // saving ends the work on it, so that Ctrl+S elsewhere doesn't save it
    // While this is ticked, the editor's text and the object's files are stored encrypted, whoever stores them: pages
    // get their text from Encrypt::textOf().
    QCheckBox *encrypt = nullptr;
    int type = 0;  // of the objects that can be
};

class HoldsObject {
public:
    explicit HoldsObject(Page (*page)(const Ui_Kavetta &));
};

QVector<Page> pages(KavettaM &w);
Page pageOf(KavettaM &w, const QWidget *widget);  // an empty one for a widget that is none

// The object that a page shows; -1 for none. Kept as the page's whatsThis text.
int openObject(const QWidget *page);
// Tells that all of the page is as it is stored, so it comes last. Changes are counted from here on.
void setOpenObject(QWidget *page, int DBID);

QWidget *shownPage(KavettaM &w);               // the one in front; nullptr when it holds no object
void showPage(KavettaM &w, QWidget *page);     // brings it to the front
void writeOnPage(KavettaM &w, QWidget *page);  // and the cursor into its editor

bool isChanged(KavettaM &w, const QWidget *page);
// What the user has entered there besides long texts and passwords, as "Location: Room 7"
QStringList changedFields(KavettaM &w, const QWidget *page);
void setChanged(QWidget *page, bool changed);  // by work that no text and no field shows, such as turning a picture
// Lets the user save the page if it has unsaved work. False when it is to stay as it is.
bool mayLeave(KavettaM &w, const QWidget *page);
bool mayLeaveAll(KavettaM &w);
void saveChanged(KavettaM &w);  // on all pages

// Takes these objects off the pages that could write over them, before they are rewritten. When the user keeps one,
// nothing has changed, and he has read the message of this number.
bool letGo(KavettaM &w, const QSet<int> &objects, int refusal);
// The same for objects that go for good, off all pages that show them. Nobody is asked to save them.
void closePages(KavettaM &w, const QSet<int> &objects);
QStringList unsavedPages(KavettaM &w, const QSet<int> &objects);  // the names of those with unsaved work on them
void rename(KavettaM &w, int DBID, const QString &name);          // where pages show it
