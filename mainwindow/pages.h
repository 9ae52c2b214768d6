#pragma once

#include <QSet>
#include <QStringList>
#include <QVector>
#include <functional>
#include <optional>

#include "core/objects.h"

class KavettaM;
class QCheckBox;
class QLineEdit;
class QTextEdit;
class QWidget;
struct Ui_Kavetta;

// Puts on the page what was read for it: sets its fields, asks nothing and reads nothing. The page is empty before.
using Fill = std::function<void()>;

// A page of the window holds one object, read from the database, or it takes no words. Its subject describes it once,
// beside its own code:
//
//     static const HoldsObject contacts([](const Ui_Kavetta &gui) -> Page {
//         return {.widget = gui.tabContacts,
//                 .editor = gui.txtContactsEditor,
//                 .title = gui.txtContactsNickName,
//                 .read = read,
//                 .save = save,
//                 .type = Entry::Contact};
//     });
//
// Whatever the user changes in its texts, fields and boxes is then unsaved work, and nobody takes the object off the
// page without asking first.
struct Page {
    QWidget *widget;
    QTextEdit *editor = nullptr;  // where the user writes
    QLineEdit *title = nullptr;
    QWidget *first = nullptr;  // where he goes on with a new one; none where there is nothing to type
    // Reads and decrypts all and touches no widget. Gives nothing when it can't be opened and the user knows why;
    // throws when it is gone. With 0 it gives what an empty page shows beside empty fields, and never fails.
    Fill (*read)(KavettaM &, int DBID) = nullptr;
    // Writes what stands on the page in one transaction, or throws. Gives the number that it is stored under; 0 when it
    // was refused, and the user knows why. It gets 0 only for a page with an `open` list, and makes the object then;
    // else the object was there a moment ago, and pages.cpp tells the user when it is gone.
    int (*save)(KavettaM &, int DBID) = nullptr;  // none for a page that only shows
    // For paper, where that isn't what stands in `editor`: completes and saves it first. None when that can't be, and
    // the user knows why.
    QTextEdit *(*finished)(KavettaM &) = nullptr;
    // Takes an object of the tree into the page's own, where a link to it would lead nowhere
    void (*attach)(KavettaM &, int DBID) = nullptr;
    QVector<QWidget *> besides = {};  // no part of the object: choosers, calculated amounts, sizes on the screen
    QVector<QWidget *> lists = {};    // combo boxes and lists whose rows belong to it, whichever is chosen
    // Words that the Return key takes into a list, and saving, too. Unsaved while there are any.
    QVector<QWidget *> waiting = {};
    QVector<QWidget *> open = {};  // usable without an object; then only the rows of a list are unsaved work
    // While this is ticked, the editor's text and the object's files are stored encrypted, whoever stores them: pages
    // get their text from Encrypt::textOf().
    QCheckBox *encrypt = nullptr;
    int type = 0;                  // of an object of the tree
    QString table = {}, key = {};  // where all others are stored; settings, which are there once, have no key
};

class HoldsObject {
public:
    explicit HoldsObject(Page (*page)(const Ui_Kavetta &));
};

QVector<Page> pages(KavettaM &w);
Page pageOf(KavettaM &w, const QWidget *widget);  // an empty one for a widget that is none

constexpr int TheSettings = 999;      // what a page of settings holds; no object has this number
int openObject(const QWidget *page);  // the object that it holds; -1 for none. Kept as the page's whatsThis text

// These are the ways to change what a page holds. Each asks about unsaved words first. When the user stays, or when it
// can't be read or made, nothing has changed.
bool turnTo(KavettaM &w, QWidget *page, int DBID);  // and brings it to the front; 0 empties the page
// A new one, which `make` stores with all that it begins with, and shows in the tree; an id of 0 gives up. `ask` wants
// its name or its file: after unsaved words were saved, and before others are dropped, so that nothing is lost when the
// user cancels it, either. Gives its number, or 0.
using Ask = std::function<std::optional<QString>()>;
int turnToNew(KavettaM &w, QWidget *page, const Ask &ask, const std::function<Object(const QString &answer)> &make);
// For what plays by itself: asks nothing, stays in the back, and gives way to unsaved words.
bool follow(KavettaM &w, QWidget *page, int DBID);

// True while one of these is at work: slots that watch tabs do nothing then.
bool isTurning();

bool savePage(KavettaM &w, QWidget *page);  // what its button "Save" does. False when it was refused
// Code that reads, sends, copies or rewrites objects calls this first. They are then stored with all that belongs to
// them as the user has them by now: what other programs have just saved comes in, and he may save what is changed on
// pages. False when he stays.
bool saveFirst(KavettaM &w, const QSet<int> &objects);
// All pages that hold an object: nobody is asked about the songs that he has just heard.
bool saveFirst(KavettaM &w);
// What is newer elsewhere than in the database, and on no page. Its subject tells it beside its own code:
//
//     static const HoldsNewer files(storeEditsOf);
class HoldsNewer {
public:
    explicit HoldsNewer(void (*store)(KavettaM &, const QSet<int> &objects));
};
// After anything was stored elsewhere: pages take it in, and what the user has typed there stays. One that only shows
// does so when somebody sees it.
void showAnew(KavettaM &w);
void showPicturesAnew(KavettaM &w, const QSet<int> &pictures);  // the same for the texts that show any of these
void setOutdated(QWidget *page);                         // what it shows is stored nowhere, and goes the next time
void watchForPages(KavettaM &w);                         // that come into sight
void closePages(KavettaM &w, const QSet<int> &objects);  // these are gone; asks nothing

QWidget *shownPage(KavettaM &w);  // the one in front; nullptr when it holds no object
// For the user alone (mainwindow/hand.h)
void showPage(KavettaM &w, QWidget *page);  // brings it to the front, with the tabs that it lies on
void writeIn(KavettaM &w, QWidget *field);  // the same for a field of a page, and the cursor into it

bool isChanged(KavettaM &w, const QWidget *page);
// By work that no text and no field shows, such as turning a picture, and that `again` does once more when the page
// takes in what others have stored. None: not any more.
void setChanged(QWidget *page, const std::function<void()> &again);
QStringList unsavedPages(KavettaM &w, const QSet<int> &objects);  // the names of those with unsaved work on them
QString titleOf(KavettaM &w, const QWidget *page);                // of what it holds
// All that the user has changed on the page, but passwords, as a text; empty when nothing
QString unsavedWords(KavettaM &w, const QWidget *page);
