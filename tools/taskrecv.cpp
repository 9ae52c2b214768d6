// Receives the mails of one account in the background: Taskrecv DATABASE ACCOUNT
// With a folder alone it tries whether the file "mail" in it can be read.
#include <QApplication>
#include <cstdio>

#include "tools/module.h"

int main(int argc, char **argv) {
    try {
        if (argc < 2) throw std::runtime_error("Taskrecv DATABASE ACCOUNT");
#ifdef Q_OS_LINUX
        qputenv("QT_QPA_PLATFORM", "offscreen");  // pictures and texts are worked on, but nothing is shown
#endif
        const QApplication application(argc, argv);
        const QStringList arguments = application.arguments();
        if (argc == 2)
            commandOf<void(const QString &)>("KavettaRE", "TryEmail")(arguments[1]);
        else
            commandOf<void(const QString &, const QString &)>("KavettaRE", "ReceiveEmailData")(arguments[1],
                                                                                               arguments[2]);
        return 0;
    } catch (const std::exception &failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
