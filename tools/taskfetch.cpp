// Downloads in the background: Taskfetch ADDRESS FILE
// With "-" for the address it is read from the standard input, as anybody can read arguments.
#include <QTextStream>
#include <cstdio>

#include "tools/module.h"

int main(int argc, char **argv) {
    try {
        if (argc < 3) throw std::runtime_error("Taskfetch ADDRESS FILE");
        const QCoreApplication application(argc, argv);
        const QStringList arguments = application.arguments();
        const QString address = arguments[1] == "-" ? QTextStream(stdin).readLine() : arguments[1];
        commandOf<void(const QString &, const QString &)>("KavettaDL", "Fetch")(address, arguments[2]);
        return 0;
    } catch (const std::exception &failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
