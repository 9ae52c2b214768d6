#pragma once

#include <QString>
#include <optional>

#include "core/decimal.h"

class KavettaM;
class QLineEdit;
class QWidget;

// The field takes all that is typed or pasted: if one key were left out, "1/4" would be 14. When the user has done with
// it, it shows the number as the calculation reads it.
void takeNumbers(QLineEdit *field, Typed as = Typed::Amount);

// What the user must answer before something is stored or goes out, and where
struct Question {
    QWidget *place;
    QString html;
};
// Whether it is a number at all, and which one he means. What he didn't type here was clear before.
std::optional<Question> questionAbout(QLineEdit *number, Typed as = Typed::Amount);
void askThere(KavettaM &w, const Question &question);
