#pragma once

#include <QString>
#include <exception>

// What went wrong, as a sentence for the user. The window shows it in a message box and the program goes on.
class Failure : public std::exception {
public:
    explicit Failure(const QString &text) : text(text), utf8(text.toUtf8()) {}
    const char *what() const noexcept override { return utf8.constData(); }
    const QString text;

private:
    const QByteArray utf8;
};
