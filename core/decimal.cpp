#include "core/decimal.h"

#include <QRegularExpression>
#include <algorithm>

#include "core/failure.h"
#include "core/names.h"

static const int precision = 28;

static int countDigits(const mpz_class &number) { return int(number.get_str().size()); }

static mpz_class powerOfTen(int exponent) {
    mpz_class power;
    mpz_ui_pow_ui(power.get_mpz_t(), 10, exponent);
    return power;
}

// With the signs of a keyboard: office programs write others for a minus, a blank between digits and an apostrophe.
static QString inPlainSigns(const QString &typed) {
    QString plain;
    for (const QChar sign : withLatinDigits(typed).trimmed()) {
        const QChar::Category category = sign.category();
        if (category == QChar::Other_Format) continue;  // which can't be seen
        const bool isMinus = category == QChar::Punctuation_Dash || sign == QChar(0x2212);
        plain += isMinus                              ? QChar('-')
                 : category == QChar::Separator_Space ? QChar(' ')
                 : sign == QChar(0x2019)              ? QChar('\'')
                                                      : sign;
    }
    return plain;
}

std::optional<TypedNumber> readNumber(const QString &typed, Typed as) {
    static const QString money = " *+(?:[A-Z]{0,3}\\p{Sc}|[A-Z]{3}|Euro|Fr\\.?|Rs\\.?)? *+",
                         inThrees = "([1-9]\\d{0,2}([., '])\\d{3}(?:\\3\\d{3})*)",
                         asInIndia = "([1-9]\\d?(?:(,)\\d\\d)+,\\d{3})", decimals = "(?:(?!\\3)[.,](\\d*|-+))?",
                         power = "([eE][+-]?\\d{1,6})?";
    static const QRegularExpression number('^' + money + "([+-]?)" + money + "(?=[.,]?\\d)(?|(\\d*)|" + inThrees + '|' +
                                           asInIndia + ')' + decimals + power + money + '$');
    QString text = inPlainSigns(typed);
    if (as == Typed::Percent) text.remove('%');
    const QRegularExpressionMatch parts = number.match(text);
    if (!parts.hasMatch()) return {};
    QString value = parts.captured(2).remove(parts.captured(3));
    if (value.isEmpty()) value = "0";
    if (parts.captured(1) == "-") value.prepend('-');
    if (const QString fraction = parts.captured(4).remove('-'); !fraction.isEmpty()) value += '.' + fraction;
    value += parts.captured(5);
    static const QRegularExpression canBeThousands("^-?[1-9]\\d{0,2}\\.\\d{3}$");
    return TypedNumber{value, as == Typed::Amount && value.contains(canBeThousands)};
}

QString asNumber(const QString &stored, Typed as) {
    const auto number = readNumber(stored, as);
    return number ? number->text : stored;
}

Decimal::Decimal(const QString &text) {
    static const QRegularExpression number("^\\s*([+-]?)(?=\\.?[0-9])([0-9]*)\\.?([0-9]*)([eE][+-]?[0-9]{1,6})?\\s*$");
    const QRegularExpressionMatch parts = number.match(text);
    if (!parts.hasMatch()) throw Failure("This is no number: " + text);
    negative = parts.captured(1) == "-";
    digits = mpz_class((parts.captured(2) + parts.captured(3)).toStdString(), 10);
    exponent = parts.captured(4).mid(1).toInt() - parts.captured(3).size();
}

Decimal Decimal::movedPoint(int places) const {
    Decimal moved = *this;
    moved.exponent += places;
    return moved;
}

Decimal Decimal::rounded(int droppedDigits) const {
    if (droppedDigits <= 0) return *this;
    Decimal result = movedPoint(droppedDigits);
    if (droppedDigits > countDigits(digits)) {
        result.digits = 0;
        return result;
    }
    const mpz_class unit = powerOfTen(droppedDigits), rest = digits % unit;
    result.digits = digits / unit;
    const int half = cmp(rest * 2, unit);
    if (half > 0 || (half == 0 && result.digits % 2 == 1)) ++result.digits;
    return result;
}

Decimal Decimal::operator*(const Decimal &other) const {
    Decimal product;
    product.negative = negative != other.negative;
    product.digits = digits * other.digits;
    product.exponent = exponent + other.exponent;
    return product.rounded(countDigits(product.digits) - precision);
}

Decimal Decimal::operator+(const Decimal &other) const {
    Decimal sum;
    sum.exponent = std::min(exponent, other.exponent);
    const auto aligned = [&](const Decimal &value) {
        const mpz_class number = value.digits * powerOfTen(value.exponent - sum.exponent);
        return value.negative ? mpz_class(-number) : number;
    };
    sum.digits = aligned(*this) + aligned(other);
    sum.negative = sum.digits < 0 || (sum.digits == 0 && negative && other.negative);
    sum.digits = abs(sum.digits);
    return sum.rounded(countDigits(sum.digits) - precision);
}

Decimal Decimal::toCents() const {
    const int missing = exponent + 2;  // digits behind the point
    if (missing > 0 && digits != 0 && missing > precision) throw Failure("This amount is too large.");
    Decimal cents = missing < 0 ? rounded(-missing) : *this;
    if (missing > 0) cents.digits *= powerOfTen(digits == 0 ? 0 : missing);
    cents.exponent = -2;
    if (countDigits(cents.digits) > precision) throw Failure("This amount is too large.");
    return cents;
}

QString Decimal::text() const {
    QString number = QString::fromStdString(digits.get_str());
    if (exponent < 0) {
        number = number.rightJustified(1 - exponent, '0');
        number.insert(number.size() + exponent, '.');
    }
    return (negative ? "-" : "") + number;
}
