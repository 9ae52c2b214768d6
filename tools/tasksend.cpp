// Sends one mail in the background: Tasksend DATABASE SENDER MAIL
#include <cstdio>

#include "tools/module.h"

int main(int argc, char **argv) {
    try {
        if (argc < 4) throw std::runtime_error("Tasksend DATABASE SENDER MAIL");
        const QCoreApplication application(argc, argv);
        const QStringList arguments = application.arguments();
        commandOf<void(const QString &, const QString &, const QString &)>("KavettaSE", "SendEmailData")(
            arguments[1], arguments[2], arguments[3]);
        return 0;
    } catch (const std::exception &failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
