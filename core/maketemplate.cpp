// Makes the template of new databases: maketemplate FILE ICONFOLDER INTRODUCTION.html DICTIONARY.tar

#include <QCoreApplication>
#include <QFile>
#include <cstdio>

#include "core/schema.h"

int main(int argc, char **argv) {
    QCoreApplication app(argc, argv);
    const QStringList arguments = app.arguments();
    // The program's own name is the first argument, so four given ones make five. Wrong usage ends
    // with 2, a failure with 1.
    if (arguments.size() != 5) {
        std::fputs("usage: maketemplate FILE ICONFOLDER INTRODUCTION.html DICTIONARY.tar\n", stderr);
        return 2;
    }
    QFile introduction(arguments[3]), dictionary(arguments[4]);
    // Both files have to open before createTemplate() is called, so a wrong path ends the program
    // before the template is begun.
    for (QFile *file : {&introduction, &dictionary}) {
        if (file->open(QFile::ReadOnly)) continue;
        std::fprintf(stderr, "%s can't be read\n", qPrintable(file->fileName()));
        return 1;
    }
    // When nothing is thrown, main() returns 0 by itself.
    try {
        createTemplate(arguments[1], arguments[2], QString::fromUtf8(introduction.readAll()), dictionary.readAll());
    } catch (const Failure &failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}
