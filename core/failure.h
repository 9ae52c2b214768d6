#pragma once

#include <QStringList>
#include <exception>

// What went wrong, as a sentence for the user. The window shows it in a message box and the program goes on. Without a
// sentence nothing went wrong: the user himself has ended the command.
class Failure : public std::exception {
public:
    enum Form { Plain, Html };
    explicit Failure(const QString &text, Form form = Plain)
        : html(form == Html ? text : text.toHtmlEscaped()), utf8(text.toUtf8()) {}
    const char *what() const noexcept override { return utf8.constData(); }
    QString html;
    QStringList files;  // that stay out, when several were to come in

private:
    const QByteArray utf8;
};
