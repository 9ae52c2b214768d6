#pragma once

#include <QDateTime>
#include <optional>

class QDateTimeEdit;

// A date in one of the ways that are told below; what it leaves out is that of now.
std::optional<QDateTime> readDate(const QString &text);

// Lets a person type or paste a whole date into the field, whichever part of it is selected: "2027_Jan_02_17:00",
// "2027-01-02 17:00", "2.1.2027 17:00", "2.1.", "17.30 Uhr". By itself, the field goes on after a complete part, and
// once more at the sign that follows.
void takeWholeDates(QDateTimeEdit *field);
