// KavettaMP MEDIA [OPTION]: plays a film or a stream in a window of its own. Kavetta starts it, tells both in variables
// and doesn't wait for it.
#include <QApplication>
#include <QMessageBox>
#include <QScreen>

#include "core/background.h"
#include "mainwindow/window_style.h"
#include "media/player.h"
#include "media/player_window.h"

int main(int argc, char **argv) {
    limitMemory(2000);
    if (!Player::isInstalled()) return 1;
    const auto argument = [&](int number) { return QString::fromLocal8Bit(argv[number]); };
    const QString VideoURL = argc == 2   ? argument(1).trimmed()
                             : argc == 3 ? argument(1)
                                         : QString::fromUtf8(qgetenv("KAVETTAMP_MEDIA"));
    if (VideoURL.isEmpty()) return 0;
    if (MediaLibrary::isFile(VideoURL)) leaveNetwork();
    // The way through a proxy holds its password, which must not show in the list of processes.
    QString VLCProxy = qEnvironmentVariable("KAVETTAMP_PROXY");
    if (VLCProxy.isEmpty() && argc == 3) VLCProxy = argument(2);
    // The library still takes this option, but follows the variable only.
    if (const QString proxy = "--http-proxy="; VLCProxy.startsWith(proxy))
        qputenv("http_proxy", VLCProxy.mid(proxy.size()).toUtf8());

#ifdef Q_OS_LINUX
    // The library draws into windows of X only.
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM") || qgetenv("QT_QPA_PLATFORM").startsWith("wayland"))
        qputenv("QT_QPA_PLATFORM", "xcb");
#endif
    QApplication::setAttribute(Qt::AA_DontCreateNativeWidgetSiblings);
    int none = 1;  // only the program's own name: an address that a stranger chose would be taken for an option of Qt
    QApplication application(none, argv);
    useWindowStyle(new WindowStyle("fusion"));
    QApplication::setApplicationName("KavettaMP");
    QApplication::setWindowIcon(QIcon(QApplication::applicationDirPath() + "/images/ui/Kavetta.png"));

    auto player = MediaLibrary::create(VLCProxy);
    if (!player) {
        QMessageBox box;
        box.setText(
            "VLC Media player is not found. <br>For all Linux desktops, VLC media player must be installed. <br>For "
            "Windows and Mac OSX, VLC media player is already built into Kavetta.");
        box.exec();
        return 1;
    }
    KavettaMP window(std::move(player), VideoURL);
    const QSize screen = window.screen()->size();
    window.setGeometry(screen.width() - 640, screen.height() - 460, 640, 410);
    window.show();
    window.raise();  // desktops put what isn't activated below the window in which one writes
    return QApplication::exec();
}
