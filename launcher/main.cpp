// The program that a person starts: shows the splash, loads the window's module, places the window.
#include <QDeadlineTimer>
#include <QDialog>
#include <QDir>
#include <QFile>
#include <QFormLayout>
#include <QLabel>
#include <QLibrary>
#include <QMainWindow>
#include <QStyleFactory>
#include <QtWebEngineWidgets>
#include <cstdio>
#include <memory>

#include "launcher/application.h"
#include "launcher/placement.h"
#include "mainwindow/window_style.h"

#ifdef Q_OS_UNIX
#include <unistd.h>
#endif

static void processEvents(int times) {
    while (times-- > 0) QApplication::processEvents();
}

// On a small or magnified screen the pages are squeezed, as what lies beyond its edge can't be reached.
static void place(QWidget &window, QRect where) {
    const QSize needed = window.minimumSizeHint(), smallest = needed.boundedTo(where.size());
    if (smallest != needed) window.setMinimumSize(smallest);
    window.setGeometry(where);
}

static int run(const StartSettings &settings, int argc, char **argv) {
    Application application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);  // the window saves first
    const auto setStyle = [&] {
        const bool isKnown = QStyleFactory::keys().contains(settings.StyleMode, Qt::CaseInsensitive);
        useWindowStyle(isKnown ? new WindowStyle(settings.StyleMode) : new WindowStyle);
    };
    setStyle();

    QDialog splash;
    splash.setFixedSize(720, 48);
    (new QFormLayout(&splash))->addRow(new QLabel("Starting Kavetta............"));
    splash.show();
    processEvents(4);

    QLibrary module(QDir::current().absoluteFilePath("libKavettaM"));  // or Qt would tell of the last name it tried
    const auto openKavetta = reinterpret_cast<QMainWindow *(*)(bool)>(module.resolve("openKavetta"));
    if (!openKavetta) throw std::runtime_error(module.errorString().toStdString());
    processEvents(4);
    setStyle();
    QFile sheet(":/style.qss");
    if (sheet.open(QIODevice::ReadOnly)) application.setStyleSheet(sheet.readAll());

    std::unique_ptr<QMainWindow> window(openKavetta(settings.UseWidgetMode));
    if (!window) return 0;
    place(*window, startGeometry(settings, window->screen()->availableGeometry()));
    if (settings.UseWidgetMode) window->setWindowFlags(Qt::FramelessWindowHint);
    if (settings.opacity < 1) window->setWindowOpacity(settings.opacity);
    splash.hide();
    processEvents(4);
    window->show();
    processEvents(2);
    // The desktop tells of its frame when the window shows.
    for (const QDeadlineTimer time(1000); !window->windowHandle()->isExposed() && !time.hasExpired();)
        QApplication::processEvents(QEventLoop::AllEvents, 20);
    place(*window, settledGeometry(window->screen()->availableGeometry(), window->windowHandle()->frameMargins()));
    processEvents(4);
    if (settings.HideTreeView) window->findChild<QWidget *>("tabMainL")->hide();

    if (window->isVisible()) QApplication::exec();  // the user may have closed it by now
    window.reset();
    std::puts("Quit OK");
    return 0;
}

// Database paths are meant from where the user is, or else from the program's own folder, where all else lies.
static void enterProgramFolder(int argc, char **argv) {
    const QDir programs(QFileInfo(QFileInfo("/proc/self/exe").symLinkTarget()).path());
    static std::vector<QByteArray> absolute;
    absolute.reserve(argc);
    for (int i = 1; i < argc; ++i) {
        const QString argument = QFile::decodeName(argv[i]);
        if (argument.startsWith("--") || !argument.contains(".db", Qt::CaseInsensitive)) continue;
        const QFileInfo here(argument.trimmed()), there(programs, argument.trimmed());
        absolute.push_back(QFile::encodeName((here.exists() || !there.exists() ? here : there).absoluteFilePath()));
        argv[i] = absolute.back().data();
    }
    QDir::setCurrent(programs.path());
}

int main(int argc, char **argv) {
    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);  // web views in a library that is loaded later need it
    QCoreApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);    // icons as sharp as the screen
    QCoreApplication::setApplicationName("Kavetta");
#ifdef Q_OS_UNIX
    if (geteuid() == 0) qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");  // it does not start as root otherwise
#endif
    const StartSettings settings = startSettings(argc, argv);
    enterProgramFolder(argc, argv);
    try {
        return run(settings, argc, argv);
    } catch (const std::exception &error) {
        std::fprintf(stderr, "Kavetta cannot start: %s\n", error.what());
        return 1;
    }
}
