#pragma once

#include <QCoreApplication>
#include <QLibrary>
#include <stdexcept>

// The command of a module that lies beside the running program.
template <class Command>
Command *commandOf(const char *module, const char *name) {
    QLibrary library(QCoreApplication::applicationDirPath() + '/' + module);
    const auto command = reinterpret_cast<Command *>(library.resolve(name));
    if (!command) throw std::runtime_error(library.errorString().toStdString());
    return command;
}
