#include "planning/number_typing.h"

#include <QLineEdit>

#include "lang/texts.h"
#include "mainwindow/messages.h"
#include "mainwindow/page_fields.h"

void takeNumbers(QLineEdit *field, Typed as) {
    QObject::connect(field, &QLineEdit::editingFinished, field, [=] {
        const auto number = readNumber(field->text(), as);
        if (number && !number->isUnclear && number->text != field->text()) field->setText(number->text);
    });
}

std::optional<Question> questionAbout(QLineEdit *field, Typed as) {
    const QString typed = field->text();
    if (typed.isEmpty()) return {};
    const auto number = readNumber(typed, as);
    if (!number) return Question{field, GetMsgHTML(3064).replace("_Number_", typed.toHtmlEscaped())};
    if (!number->isUnclear || typed == storedContent(field).entered) return {};
    return Question{field, GetMsgHTML(3352).replace("_Number_", number->text)};
}

void askThere(KavettaM &w, const Question &question) {
    writeIn(w, question.place);
    messageHtml(w, question.html);
}
