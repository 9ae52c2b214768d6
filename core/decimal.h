#pragma once

#include <gmpxx.h>

#include <QString>
#include <optional>

// What a person types or pastes as a number, in the ways of many countries and with its currency: "12,50 €",
// "1'250.00", "1,25,000", "Fr. 50.-". Nothing for what is none, such as "1/4".
struct TypedNumber {
    QString text;    // as Decimal reads it
    bool isUnclear;  // "1.234" can be thousands; the text says a little more than one
};
enum class Typed { Amount, Percent };
std::optional<TypedNumber> readNumber(const QString &typed, Typed as = Typed::Amount);
// The same for what earlier versions have stored. What is none stays as it is, to be seen and mended.
QString asNumber(const QString &stored, Typed as = Typed::Amount);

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
