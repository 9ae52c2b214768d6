#pragma once

#include <QGuiApplication>
#include <QLineEdit>
#include <QSize>
#include <QString>
#include <optional>

#include "mainwindow/pages.h"

class KavettaM;

// Every box and prompt of the window. Numbers are those of the language pack.
void message(KavettaM &w, int number);
// A box with a title of its own needs no line above its text.
void messageHtml(KavettaM &w, const QString &html, const QString &title = {});
void tellSaved(KavettaM &w, const QString &title);   // without a box, in the line at the bottom
void tellNoDate(KavettaM &w, const QString &typed);  // there too, and stays beside what is told of saving
void tellSettingsSaved(KavettaM &w);
void tellCount(KavettaM &w, int number, int count);  // there too
void tellOfText(KavettaM &w, const QString &text);   // as long as it is true of the text in front
void forgetOfText(KavettaM &w);
bool ask(KavettaM &w, int number, const QString &title = {});
bool ask(KavettaM &w, const QString &html, const QString &title = {});
// Names what others have sent before another program opens it.
bool askToOpen(KavettaM &w, int number, const QString &name);
// Lets the user save before something is lost; none when he wants to stay.
std::optional<bool> askToSave(KavettaM &w, const QString &html);
bool askToDelete(KavettaM &w, const QString &html, int button = 3204);  // the Return key says no
// Whether the program is to end though something could not be saved. The Return key says no.
bool endAllTheSame(KavettaM &w, const QString &reasonHtml);
// Whether the user does what the button says, when the program would end otherwise
bool askToGoOn(KavettaM &w, const QString &html, const QString &button);
// The text that was entered, or none when the prompt was cancelled.
std::optional<QString> prompt(KavettaM &w, const QString &labelHtml, const QString &proposal = {},
                              QSize size = {400, 100}, QLineEdit::EchoMode echo = QLineEdit::Normal,
                              const QString &title = {});

// By a button in the field, for whoever wants to see what he types. What stands there is replaced by what is typed
// next.
void letShow(QLineEdit *password);

// Lines for the end of a message, and how many more there are when they are too many to read
QString firstLines(const QStringList &htmlLines, const QString &lineBreak = "<br>");
// The same for files, below what is said of them; nothing when there are none
QString aboutFiles(const QString &said, const QStringList &files);

// Commands for the tree are for its current item and what lies below. What to say when others are selected, too; empty
// otherwise.
QString onlyOne(KavettaM &w);

// Says it in the line at the bottom, at the end of its scope, about what was selected before.
class TellsOnlyOne {
public:
    explicit TellsOnlyOne(KavettaM &w) : w(w), text(onlyOne(w)) {}
    ~TellsOnlyOne();

private:
    KavettaM &w;
    const QString text;
};

// Whether commands may work on the database. Tells the user (3016) when not.
bool databaseIsOpen(KavettaM &w);

// Stops the watched-folder and preview timers in its scope and starts those again that ran.
class PausedTimers {
public:
    explicit PausedTimers(KavettaM &w);
    ~PausedTimers();

private:
    KavettaM &w;
    const bool watching, previewing;
};

// Tells in its scope that the window is at work and doesn't answer.
class BusyCursor {
public:
    BusyCursor() { QGuiApplication::setOverrideCursor(Qt::WaitCursor); }
    ~BusyCursor() { QGuiApplication::restoreOverrideCursor(); }
};
