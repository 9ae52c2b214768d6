// Receives the mails of one account in the background: Taskrecv DATABASE ACCOUNT
#include <QApplication>
#include <cstdio>

#include "tools/module.h"

int main(int argc, char **argv) {
    try {
        if (argc < 3) throw std::runtime_error("Taskrecv DATABASE ACCOUNT");
#ifdef Q_OS_LINUX
        qputenv("QT_QPA_PLATFORM", "offscreen");  // pictures and texts are worked on, but nothing is shown
#endif
        const QApplication application(argc, argv);
        const QStringList arguments = application.arguments();
        commandOf<void(const QString &, const QString &)>("KavettaRE", "ReceiveEmailData")(arguments[1], arguments[2]);
        return 0;
    } catch (const std::exception &failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
