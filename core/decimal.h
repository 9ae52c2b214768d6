#pragma once

#include <gmpxx.h>

#include <QString>

// What a person types as a number, as Decimal reads it: "12,50" is 12.50, "1.234,50" and "1,234.50" are 1234.50, and
// "1.234" is a little more than one.
QString typedNumber(const QString &text);
// Whether it could also be thousands, as "1.234"
bool canBeThousands(const QString &number);

// An amount of money: exact to 28 digits and rounded as accountants do, a half to the even neighbour.
class Decimal {
public:
    Decimal() = default;
    // "12.50", "-3", "1E2". Throws a Failure for everything else, a comma and grouped digits among them.
    explicit Decimal(const QString &text);

    Decimal operator*(const Decimal &other) const;
    Decimal operator+(const Decimal &other) const;
    Decimal percent(const Decimal &rate) const { return (*this * rate).movedPoint(-2); }
    Decimal toCents() const;  // two decimals
    QString text() const;     // "1234.50"; a negative amount keeps its sign when it rounds to nothing

private:
    Decimal movedPoint(int places) const;
    Decimal rounded(int droppedDigits) const;

    bool negative = false;
    mpz_class digits;
    int exponent = 0;
};
