#pragma once

#include <QShortcut>
#include <memory>

#include "core/schema.h"
#include "launcher/application.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"
#include "tests/dialogs.h"

extern "C" QMainWindow *openKavetta(bool frameless);

// The program as a person has it: the real window with a fresh copy of the template database, guarded slots and running
// timers. A journey is a QtTest class that inherits this and is started by JOURNEY(class):
//
//     class Notes : public QObject, protected Program { Q_OBJECT  private slots: void writesANote(); };
//     void Notes::writesANote() {
//         start();
//         { DialogAnswers answers({"Milk"}); gui().actionNewNote->trigger(); }
//         gui().btnSaveDoc->click();
//         restart();
//         ...
//     }
//
// Use buttons and actions instead of calling slots: only so is the connection tested too, and what a slot throws
// becomes a message box. A dialog that nobody answers fails the test.
class Program {
public:
    static inline QString database;  // its path, the same for all starts

    ~Program() { discard(); }

    void start() {  // with a new database
        discard();
        QFile::remove(database);
        createDatabaseFromTemplate(database);
        restart();
    }
    void restart() {
        quit();
        window.reset(static_cast<KavettaM *>(openKavetta(false)));
        if (!window) qFatal("The window did not open");
        window->resize(1366, 720);
        window->show();
        if (!QTest::qWaitForWindowActive(window.get(), 10000)) qFatal("The window did not get the keyboard");
        QTest::qWait(50);
    }
    void quit() {  // as the window's X does
        if (!window) return;
        QTimer::singleShot(0, window.get(), [this] {
            if (!window->close()) QApplication::quit();
        });
        QApplication::exec();
        window.reset();
    }

    void discard() {  // quits without the questions about what is not saved or read
        if (window) {
            for (const Page &page : pages(*window)) closePages(*window, {openObject(page.widget)});
            gui().btnNotice->hide();
        }
        quit();
    }

    // What a PDF reader shows of a file
    static QString textOf(const QByteArray &pdf) {
        QProcess reader;
        reader.start("pdftotext", {"-layout", "-", "-"});
        reader.write(pdf);
        reader.closeWriteChannel();
        reader.waitForFinished();
        return QString::fromUtf8(reader.readAllStandardOutput());
    }

    void click(QTreeWidgetItem *item) {  // in the tree of objects
        ObjectTree &tree = *gui().tvKavetta;
        tree.scrollToItem(item);
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualItemRect(item).center());
    }

    // Sent to the window, as from a real mouse: mainwindow/hand.cpp drops the click that nobody can have meant. Sent to
    // the widget itself, both would count.
    void doubleClick(const QWidget *widget) {
        QTest::mouseDClick(w().windowHandle(), Qt::LeftButton, {}, widget->mapTo(&w(), widget->rect().center()));
    }

    QString notice() {  // what came by itself, read as a person does
        if (!QTest::qWaitFor([&] { return gui().btnNotice->isVisible(); }, 30000)) return {};
        DialogAnswers answers({"ok"});
        gui().btnNotice->click();
        return answers.said[0];
    }

    void press(const QKeySequence &keys) {  // in the tree, whether it has the focus or not
        for (QShortcut *shortcut : gui().tvKavetta->findChildren<QShortcut *>())
            if (shortcut->key() == keys) return emit shortcut->activated();
        QFAIL(qPrintable("No command has the keys " + keys.toString()));
    }

    // A program folder of the test's own, for the way through a proxy
    static void workIn(const QString &folder) {
        for (const QFileInfo &file : QDir().entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot))
            QFile::link(file.absoluteFilePath(), folder + '/' + file.fileName());
        if (!QDir::setCurrent(folder)) qFatal("%s", qPrintable(folder));
    }

    KavettaM &w() { return *window; }
    Ui_Kavetta &gui() { return window->KVGui; }
    Database db() { return Database(database); }

private:
    struct Watch : QTimer {
        Watch() {
            callOnTimeout([] {
                auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
                if (dialog && dialog->isVisible() && !DialogAnswers::alive && !DialogAnswers::isPatient(dialog))
                    DialogAnswers::refuse(dialog);
            });
            start(100);
        }
    } watch;
    std::unique_ptr<KavettaM> window;
};

template <class Test>
int runJourney(int argc, char **argv, QByteArray option = {}) {
    const QTemporaryDir folder;
    Program::database = folder.filePath("notes.db");
    QByteArray file = QFile::encodeName(Program::database);
    char *arguments[] = {argv[0], file.data(), option.isEmpty() ? nullptr : option.data(), nullptr};
    int count = option.isEmpty() ? 2 : 3;
    QApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    Application application(count, arguments);
    QApplication::setQuitOnLastWindowClosed(false);
    Test test;
    return QTest::qExec(&test, argc, argv);
}
#define JOURNEY(Test) \
    int main(int argc, char **argv) { return runJourney<Test>(argc, argv); }
