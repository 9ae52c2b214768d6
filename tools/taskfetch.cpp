// Downloads in the background: Taskfetch ADDRESS FILE
#include <cstdio>

#include "tools/module.h"

int main(int argc, char **argv) {
    try {
        if (argc < 3) throw std::runtime_error("Taskfetch ADDRESS FILE");
        const QCoreApplication application(argc, argv);
        const QStringList arguments = application.arguments();
        commandOf<void(const QString &, const QString &)>("KavettaDL", "Fetch")(arguments[1], arguments[2]);
        return 0;
    } catch (const std::exception &failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
