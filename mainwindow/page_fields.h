#pragma once

#include <QAbstractButton>
#include <QLineEdit>
#include <QSignalBlocker>
#include <QStringList>
#include <QVariant>
#include <functional>
#include <vector>

struct Page;
class QTextEdit;

// What the user can set on a page: texts, fields, boxes and lists. Only pages.h changes what it holds.

QVector<QTextEdit *> texts(const QWidget *page);
QVector<QWidget *> fields(const QWidget *page);  // all but long texts: those count their changes themselves

// What a field shows
struct Content {
    QString entered;   // or chosen
    QStringList rows;  // of a list
    bool operator==(const Content &other) const { return entered == other.entered && rows == other.rows; }
};
Q_DECLARE_METATYPE(Content)
Content contentOf(const QWidget *field);
Content storedContent(const QWidget *field);  // when the page was as it is stored
void setStored(QWidget *field);               // it is so now

// Those that differ from what is stored; of a page without an object, what was entered in its open lists.
QVector<QWidget *> changedFields(const Page &page);
QString labelOf(const QWidget *field);  // as the user reads it; empty for a field without a name
QString wordsOf(const Page &page, const QWidget *field);

void emptyFields(const Page &page);
void closeFields(const Page &page, bool closed);  // for words that have no place
// Gives what puts back all that the field holds now.
std::function<void()> keepContent(const Page &page, QWidget *field);

// Between the fields of a page and the values of its record. Each pair is listed once, for both ways:
//
//     void exchange(const Exchange &with, const Ui_Kavetta &gui, ContactRecord &contact) {
//         with(gui.txtContactsPhone, contact.Phone);
struct Exchange {
    enum Way { ToPage, FromPage } way;

    void operator()(QLineEdit *field, QString &value) const {
        way == ToPage ? field->setText(value) : void(value = field->text());
    }
    void operator()(QAbstractButton *box, bool &value) const {
        way == ToPage ? box->setChecked(value) : void(value = box->isChecked());
    }
};

// Tells nobody in its scope what happens to the fields of a page.
class Quiet {
public:
    explicit Quiet(const QWidget *page);

private:
    std::vector<QSignalBlocker> blocked;
};
