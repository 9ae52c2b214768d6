// Each page holds one object, and what is typed there is stored as it was meant, or not at all
#include <QAbstractSpinBox>
#include <QCheckBox>
#include <QComboBox>
#include <QDateTimeEdit>
#include <QScrollArea>
#include <QScrollBar>
#include <QSpinBox>
#include <QTextEdit>

#include "core/invoice.h"
#include "core/time_item.h"
#include "core/zone.h"
#include "mail/accounts.h"
#include "mail/contacts.h"
#include "mainwindow/page_fields.h"
#include "packages/packager.h"
#include "mainwindow/saver.h"
#include "tests/window.h"
#include "tree/tree.h"

// The table in cases() drives this class: holdsOneObject_data() makes one row of each entry, and
// holdsOneObject() takes that entry through typing, saving, closing, refusing and discarding. A
// new page needs only another entry there, not another test.
class EachPage : public QObject, protected Program {
    Q_OBJECT

    struct Case {
        // Object name of the page's widget, by which findChild() gets it; it also names the row in
        // the test's output.
        const char *page;
        std::function<int()> make;     // stores an object and gives its number
        const char *create = nullptr;  // the button "New", none for settings
        QStringList answers = {};      // to its questions, the first ones before that about unsaved words
        // How many of the answers come before the question about unsaved words. With 1, as for
        // movies, the test sends the first answer and then "cancel"; with 0 it sends "cancel"
        // alone.
        int first = 0;
        // By object name, two words with one blank between them: the first is typed in round 0,
        // the second in round 1. They must differ, or the second round would change nothing. A
        // button named here is left as it is.
        QHash<QString, QString> typed = {};  // into fields that don't take any word
        QStringList tells = {};              // boxes that saving shows
    };

    // Gives valid words for the date and for the twelve fields of four lines, such as
    // txtCreateInvoiceUnits3. Each of the twelve gets 1.5 in the first round and 2 in the second,
    // as "one" would be no number.
    static QHash<QString, QString> ofAnInvoice() {
        QHash<QString, QString> all = {{"txtCreateInvoiceCrDate", "30/4/2027 1/5/2027"}};
        for (const char *field : {"PricePerUnit", "Units", "VAT"})
            for (int line = 1; line <= 4; ++line) all[QString("txtCreateInvoice%1_%2").arg(field).arg(line)] = "1.5 2";
        return all;
    }

    // A page appears here as soon as it is filled by its description.
    QVector<Case> cases() {
        // Settings exist without being made, so their number is given back and nothing is added.
        const auto settings = [] { return TheSettings; };
        return {{"tabContacts",
                 [this] {
                     Database stored(database);
                     const Object ann = AddContact(stored, {.NickName = "Ann", .MailAddress = "ann@x.org"});
                     showMade(w(), ann, "_folder.png");
                     return ann.id;
                 },
                 "btnNewContact",
                 {"bob@x.org"},
                 0,
                 {{"txtContactsMailAddress", "one@x.org two@x.org"}}},
                {"stabDocEdit",
                 [this] {
                     Database stored(database);
                     const Object diary = addObject(stored, Root::Documents, Entry::Document, "Diary");
                     showMade(w(), diary, "_document.png");
                     return diary.id;
                 },
                 "btnCreateNewDocument",
                 {"Title"}},
                {"stabSetupEmailAccounts",
                 [this] {
                     Database stored(database);
                     return addAccount(stored, "ann@x.org");
                 },
                 "btnCreateNewMailAccount",
                 {"bob@x.org"},
                 0,
                 {{"txtEmailAccountsEmailAddress", "one@x.org two@x.org"},
                  {"txtEmailAccountsSMTPPort", "25 26"},
                  {"txtEmailAccountsPOP3Port", "110 111"},
                  {"btnEmailAccountsIMAPSelect", "stays"}}},
                {"stabSetupOSEnv",
                 settings,
                 nullptr,
                 {},
                 0,
                 {{"txtOSEnvTZHourOffset", "2 3"}, {"txtOSEnvTZMinuteOffset", "0 30"}}},
                {"stabSetupInvoices",
                 settings,
                 nullptr,
                 {},
                 0,
                 {{"txtDefaultPPU", "1.5 2"}, {"txtDefaultUnits", "1 2"}, {"txtDefaultVATPerc", "7 19"}}},
                {"stabFonts", settings},
                {"stabImports", settings, nullptr, {}, 0, {}, {"ok"}},
                {"stabTIMCreateEdit",
                 [this] {
                     Database stored(database);
                     // One hour, from 8:00 to 9:00 on 2 January 2030 in the zone that the database
                     // names. The end is reckoned from the start, so the two can't get out of
                     // order.
                     TimeItem launch;
                     launch.starts = Zone::of(stored).at(QDate(2030, 1, 2), QTime(8, 0));
                     launch.ends = launch.starts.addSecs(3600);
                     const Object item = addTimeItem(stored, Root::TimeItems, launch);
                     showMade(w(), item, "_tim.png");
                     return item.id;
                 },
                 "btnCreateNewTIM",
                 {"Dentist"}},
                {"stabInvoices",
                 [this] {
                     Database stored(database);
                     const Object invoice = addInvoice(stored, Root::Invoices);
                     showMade(w(), invoice, "_invoice.png");
                     return invoice.id;
                 },
                 "btnCreateNewInvoice",
                 {},
                 0,
                 ofAnInvoice()},
                {"stabEmailSend",
                 [this] {
                     // The answer must be waiting before the click, because the click asks for the
                     // name. This mail is made by the button itself, so its number is read from
                     // the page that it opened.
                     DialogAnswers answers({"Letter"});
                     gui().btnCreateNewEmail->click();
                     return openObject(gui().stabEmailSend);
                 },
                 "btnCreateNewEmail",
                 {"Next"}},
                {"tabPackager",
                 [this] {
                     // The window's password and the one given to store() are the same word here;
                     // the package is stored with an empty list.
                     w().PasswdPublic = "ours";
                     const Object package = PackageMngr::begin(w(), "Box");
                     PackageMngr::store(w(), {}, package, "ours");
                     return package.id;
                 },
                 "btnNewPackage",
                 {"Chest"},
                 0,
                 {},
                 {"ok"}},
                {"stabAudioTracks", [this] { return add(Entry::Track); }, "btnCreateNewTrack", {file("song.ogg")}},
                {"stabOnlineRadioStreams",
                 [this] { return add(Entry::RadioStream); },
                 "btnCreateNewOnlineRadioStream",
                 {"Radio"}},
                {"stabMovieStreams",
                 [this] { return add(Entry::Movie); },
                 "btnCreateNewMovie",
                 {"1) Movie is on Local hard disk", file("film.mp4")},
                 1}};
    }

    // Serves the kinds of objects that need no more than a type and a name. Both the row and its
    // item in the tree are made, so that the page can be turned to it.
    int add(int type) {
        Database stored(database);
        const Object added = addObject(stored, Root::New, type, "Old");
        showMade(w(), added, "_folder.png");
        return added.id;
    }

    // Lives as long as the test object, so the files made for the answers are still there when a
    // later step asks for them.
    QTemporaryDir folder;
    // Writes a small file and gives its full path. cases() runs anew for each row, so the same
    // file is written again and again; WriteOnly empties it first.
    QString file(const QString &name) {
        QFile file(folder.filePath(name));
        // This gives back a string, so QVERIFY, which returns without a value, can't be used;
        // qFatal ends the run instead.
        if (!file.open(QFile::WriteOnly) || file.write("Sound") != 5) qFatal("%s wasn't written", qPrintable(name));
        return file.fileName();
    }

    QVector<QWidget *> usable(const Page &page) {  // all fields that a person can change there
        QVector<QWidget *> found;
        QVector<QWidget *> all = fields(page.widget);
        for (QTextEdit *text : texts(page.widget)) all << text;
        for (QWidget *field : qAsConst(all)) {
            const auto *line = qobject_cast<QLineEdit *>(field);
            const auto *text = qobject_cast<QTextEdit *>(field);
            // Both casts give null for a check box or a list, which therefore counts as writable
            // here and is judged only by the tests below.
            const bool isReadOnly = (line && line->isReadOnly()) || (text && text->isReadOnly());
            if (field->isEnabled() && !isReadOnly && !page.besides.contains(field) && !page.lists.contains(field) &&
                !page.waiting.contains(field) && field != page.encrypt)
                found << field;
        }
        return found;
    }

    // Each field gets something else than it has.
    void change(const Page &page, const Case &test, int round) {
        // The list is made once, before the first change. A field that gets enabled by a toggle on
        // the way isn't typed into in this round, though shown() will list it afterwards.
        for (QWidget *field : usable(page)) {
            // For a port given as "25 26", round 0 takes "25" and round 1 takes "26". Fields
            // without words of their own get "one" and then "two". A third round would find no
            // word and type an empty one.
            const QString word = test.typed.value(field->objectName(), QString("one two")).split(' ').value(round);
            if (auto *line = qobject_cast<QLineEdit *>(field)) line->setText(word);
            // setPlainText() clears the document's mark of being modified, so it is set by hand,
            // as typing would do.
            if (auto *text = qobject_cast<QTextEdit *>(field))
                text->setPlainText(word), text->document()->setModified();
            // toggle() does nothing to a button that can't be checked, so plain push buttons
            // aren't pressed by this.
            if (auto *box = qobject_cast<QAbstractButton *>(field); box && !test.typed.contains(box->objectName()))
                box->toggle();
            // Goes on to the next entry and from the last to the first: of three entries, 2
            // becomes (2 + 1) % 3 = 0. With a single entry there is nothing else to choose.
            if (auto *box = qobject_cast<QComboBox *>(field); box && box->count() > 1)
                box->setCurrentIndex((box->currentIndex() + 1) % box->count());
            // A QDateTimeEdit is a QAbstractSpinBox too, so it has to be asked for first. A day
            // and an hour are added, so that both the date and the time differ: 2 January 8:00
            // becomes 3 January 9:00.
            if (auto *date = qobject_cast<QDateTimeEdit *>(field))
                date->setDateTime(date->dateTime().addDays(1).addSecs(3600));
            else if (auto *number = qobject_cast<QAbstractSpinBox *>(field))
                number->stepUp();
        }
    }

    // Writes down the page as sorted lines of "name: content", so that two states can be compared
    // whole and a difference names its field. Only fields that are usable at that moment are
    // listed, so one that gets locked counts as a difference as well.
    QStringList shown(const Page &page) {
        QStringList all;
        for (QWidget *field : usable(page)) {
            auto *text = qobject_cast<QTextEdit *>(field);
            all << field->objectName() + ": " + (text ? text->toPlainText() : contentOf(field).entered);
        }
        all.sort();
        return all;
    }

private slots:
    void whatDoesNotFitIsScrolled() {
        start();
        for (const bool isSmall : {false, true}) {
            // At the larger size all must fit without a bar; at the smaller one a bar may appear,
            // but no field may be squeezed.
            w().setFixedSize(isSmall ? QSize(960, 440) : QSize(1366, 720));
            for (const Page &page : pages(w())) {
                // Only the pages within the setup tab and the one for time items are measured.
                // They must hold a scroll area, since its bar is asked below.
                if (!gui().tabSetup->isAncestorOf(page.widget) && page.widget != gui().stabTIMCreateEdit) continue;
                showPage(w(), page.widget);
                // Lets the layout settle; before that the heights would still be those of the
                // former size.
                QCoreApplication::processEvents();
                for (const QWidget *field : page.widget->findChildren<QWidget *>(QRegularExpression("^(txt|btn|cal)")))
                    if (field->isVisible())
                        QVERIFY2(field->height() >= field->minimumSizeHint().height(), qPrintable(field->objectName()));
                const QScrollBar *bar = page.widget->findChild<QScrollArea *>()->verticalScrollBar();
                QVERIFY2(isSmall || !bar->isVisible(), qPrintable(page.widget->objectName()));
            }
        }
    }

    void holdsOneObject_data() {
        QTest::addColumn<int>("at");
        start();
        const QVector<Case> all = cases();
        // A row carries just an index. The test calls cases() again and picks by it, so the
        // entries must come in the same order each time.
        for (int i = 0; i < all.size(); ++i) QTest::newRow(all[i].page) << i;
    }

    void holdsOneObject() {
        QFETCH(int, at);
        Database::patience = 100;
        start();
        const Case test = cases()[at];
        const Page page = pageOf(w(), w().findChild<QWidget *>(test.page));
        QVERIFY(page.widget);
        const int DBID = test.make();
        QVERIFY(turnTo(w(), page.widget, DBID));
        // Filling the page must not count as a change, or the user would be asked to save what he
        // never touched.
        QVERIFY(!isChanged(w(), page.widget) && openObject(page.widget) == DBID);
        const QStringList before = shown(page);

        change(page, test, 0);
        const QStringList typed = shown(page);
        QVERIFY(typed != before && isChanged(w(), page.widget));
        {
            // These answers last only for this block, so a box that turns up later can't take one
            // of them.
            DialogAnswers answers(test.tells);
            QVERIFY(savePage(w(), page.widget));
        }
        QVERIFY(!isChanged(w(), page.widget));
        // Closing the page makes the later comparison worth something: what is shown then was read
        // back from the database, not left over in the fields.
        closePages(w(), {DBID});
        QVERIFY(openObject(page.widget) < 0);
        // Without an object, only the fields in page.open may be usable. Words typed into another
        // one would belong to nothing.
        for (const QWidget *field : usable(page))
            QVERIFY2(page.open.contains(const_cast<QWidget *>(field)), "words without a place");
        QVERIFY(turnTo(w(), page.widget, DBID));
        QCOMPARE(shown(page), typed);

        change(page, test, 1);
        const QStringList unsaved = shown(page);
        QVERIFY(unsaved != typed);
        auto *create = test.create ? w().findChild<QAbstractButton *>(test.create) : nullptr;
        if (create) {
            // For movies this gives the choice of the place and then "cancel"; for a page with
            // first = 0 just "cancel".
            DialogAnswers answers(test.answers.mid(0, test.first) + QStringList("cancel"));
            create->click();
        } else {
            DialogAnswers answers({"cancel"});
            // A page without a button is asked to turn to 0 instead. "cancel" makes turnTo() say
            // false, and the page keeps its object.
            QVERIFY(!turnTo(w(), page.widget, 0));
        }
        QCOMPARE(shown(page), unsaved);
        QCOMPARE(openObject(page.widget), DBID);
        {  // while the database takes nothing, nothing is lost
            Database other(database);
            const QStringList answers = test.answers.mid(0, test.first) + QStringList{"save", "ok"};
            // The click happens inside the transaction of a second connection. "save" is answered,
            // the saving fails, and "ok" closes the box that tells so. Settings return at once, as
            // they have no button to click.
            other.transaction([&] {
                if (!create) return;
                DialogAnswers refused(answers);
                create->click();
            });
        }
        QCOMPARE(shown(page), unsaved);
        QCOMPARE(openObject(page.widget), DBID);
        {
            // "discard" lets saveFirst() succeed and puts back the words of the first round, which
            // were the last ones stored.
            DialogAnswers answers({"discard"});
            QVERIFY(saveFirst(w(), {DBID}));
        }
        QCOMPARE(shown(page), typed);
        // Saving the tree, closing and opening once more shows that the discarded words weren't
        // stored by a side way.
        gui().xbtnSaveTreeview->click();
        closePages(w(), {DBID});
        QVERIFY(turnTo(w(), page.widget, DBID));
        QCOMPARE(shown(page), typed);
    }
};

int main(int argc, char **argv) { return runJourney<EachPage>(argc, argv, "--UseInvoicer"); }
#include "pages.moc"
