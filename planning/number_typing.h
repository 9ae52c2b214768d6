#pragma once

class QLineEdit;

// While a number is typed into the field, it can have thousands and decimals. Once it is complete, it is written as the
// calculation reads it.
void takeNumbers(QLineEdit *field);
