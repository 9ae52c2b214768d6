#pragma once

#include <QDateTime>
#include <optional>

class KavettaM;
class QDateTimeEdit;

// A day in one of the ways that are told below; what it leaves out is that of now.
std::optional<QDateTime> readDate(const QString &text);

// Lets a person type or paste a date into the field as he writes it, whichever part is selected: "30.4.2027 14:30",
// "April 30", "2027-04-30", "2.30 pm". Of two small numbers between slashes, this computer's language tells which is the
// month. A part is typed over by itself, as in every date field. When what was typed can't be a date, the one before
// comes back, and the line at the bottom says so.
void takeWholeDates(KavettaM &w, QDateTimeEdit *field);
