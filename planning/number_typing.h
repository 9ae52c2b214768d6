#pragma once

#include <QVector>

class KavettaM;
class QLineEdit;

// While a number is typed into the field, it can have thousands and decimals. Once it is complete, it is written as the
// calculation reads it.
void takeNumbers(QLineEdit *field);
// The first one of which it can't be known which number the user means; nullptr when all are clear. What he didn't type
// here was clear before.
QLineEdit *unclearNumber(const QVector<QLineEdit *> &fields);
void askForClearNumber(KavettaM &w, QLineEdit *field);
