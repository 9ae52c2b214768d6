#include "planning/number_typing.h"

#include <QDoubleValidator>
#include <QLineEdit>
#include <QRegularExpression>

#include "core/decimal.h"
#include "lang/texts.h"
#include "mainwindow/messages.h"

namespace {

class NumberValidator : public QDoubleValidator {
public:
    explicit NumberValidator(QObject *parent) : QDoubleValidator(-99999999.99, 99999999.99, 4, parent) {
        QLocale point = QLocale::c();
        point.setNumberOptions(QLocale::RejectGroupSeparator);
        setLocale(point);
    }
    State validate(QString &input, int &position) const override {
        static const QRegularExpression grouped("^[+-]?\\d{1,3}(([.,])\\d{3}(\\2\\d{3})*)?([.,]\\d{0,4})?$");
        QString plain = QString(input).replace(',', '.');
        const State state = QDoubleValidator::validate(plain, position);
        if (state == Acceptable && plain == input) return Acceptable;
        return state != Invalid || input.contains(grouped) ? Intermediate : Invalid;
    }
    void fixup(QString &input) const override {
        if (!canBeThousands(input)) input = typedNumber(input);
    }
};

}  // namespace

void takeNumbers(QLineEdit *field) { field->setValidator(new NumberValidator(field)); }

QLineEdit *unclearNumber(const QVector<QLineEdit *> &fields) {
    for (QLineEdit *field : fields)
        if (field->isModified() && canBeThousands(field->text())) return field;
    return nullptr;
}

void askForClearNumber(KavettaM &w, QLineEdit *field) {
    messageHtml(w, GetMsgHTML(3352).replace("_Number_", field->text()));
    writeIn(w, field);
}
