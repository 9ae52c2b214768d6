#include "core/html_styles.h"

#include <QHash>
#include <QRegularExpression>
#include <QStringList>

namespace {

// The next of these signs that stands neither in quotes nor in brackets
int find(QStringView text, const char *signs, int at) {
    QChar quote;
    for (int brackets = 0; at < text.size(); ++at) {
        const QChar letter = text[at];
        if (letter == '\\') {
            ++at;
        } else if (!quote.isNull()) {
            if (letter == quote || letter == '\n') quote = {};
        } else if (letter == '"' || letter == '\'') {
            quote = letter;
        } else if (letter == '(') {
            ++brackets;
        } else if (letter == ')') {
            brackets = std::max(0, brackets - 1);
        } else if (brackets == 0 && letter.unicode() < 128 && strchr(signs, letter.toLatin1())) {
            return at;
        }
    }
    return text.size();
}

QStringList split(QStringView text, const char *signs) {
    QStringList parts;
    for (int at = 0; at < text.size();) {
        const int end = find(text, signs, at);
        if (const QStringView part = text.mid(at, end - at).trimmed(); !part.isEmpty()) parts << part.toString();
        at = end + 1;
    }
    return parts;
}

QString withoutComments(const QString &source) {
    if (!source.contains("/*")) return source;
    QString out;
    for (int at = 0; at < source.size();) {
        const int begin = source.indexOf("/*", at), end = begin < 0 ? -1 : source.indexOf("*/", begin + 2);
        out += source.midRef(at, begin < 0 ? -1 : begin - at);
        at = end < 0 ? source.size() : end + 2;
        if (end >= 0) out += ' ';
    }
    return out;
}

constexpr double mostOfLength = 9999;

QString length(const QString &word) {
    const QString number = readNumber(word, mostOfLength, {"", "px", "pt", "em", "ex", "%", "cm", "mm", "in", "pc"});
    return number.startsWith('+') ? number.mid(1) : number;
}

// Office programs tell the width of a table's lines in points, and Qt reads it in pixels only.
QString lineWidth(const QString &word) {
    const QString width = length(word);
    if (!width.endsWith("pt")) return width;
    const double points = width.chopped(2).toDouble();
    return QString::number(points > 0 ? std::max(1, qRound(points * 96 / 72)) : 0) + "px";
}

QString color(const QString &word) {
    const QColor color = readColor(word);
    if (!color.isValid() || color.alpha() == 255) return color.isValid() ? color.name() : QString();
    if (color.alpha() == 0) return "transparent";
    // Qt cuts off what is behind the point.
    const QString alpha = QString::number((color.alpha() + 0.25) / 255, 'f', 4);
    return QString("rgba(%1,%2,%3,%4)").arg(color.red()).arg(color.green()).arg(color.blue()).arg(alpha);
}

// What may stand in quotes
QString harmless(const QString &text) {
    constexpr int longest = 100;
    QString plain;
    for (const QChar letter : text)
        if (letter.isPrint() && letter != QChar::ObjectReplacementCharacter && plain.size() < longest &&
            !QString("\\<>{}\"'&;").contains(letter))
            plain += letter;
    return plain;
}

// What the words of a value can be
enum Kind { Word = 0, Length = 1, Line = 2, Color = 4, Count = 8, NotBelowZero = 16 };

struct Property {
    int kinds;
    int most;  // how many words; of those for several sides each must be known, or they would change places
    QStringList words = {};
};

const QHash<QString, Property> &properties() {
    static const QHash<QString, Property> known = [] {
        const QStringList lines = {"none",  "dotted", "dashed", "solid",    "double",      "groove",
                                   "ridge", "inset",  "outset", "dot-dash", "dot-dot-dash"};
        const QStringList signs = {"none",        "disc",        "circle",      "square",     "decimal",
                                   "lower-alpha", "upper-alpha", "lower-roman", "upper-roman"};
        QHash<QString, Property> all = {
            {"margin", {Length, 4, {"auto"}}},  // "0 auto" would mean something else without it
            {"padding", {Length, 4}},
            {"text-indent", {Length, 1}},
            {"word-spacing", {Length, 1}},
            {"letter-spacing", {Length, 1}},
            {"line-height", {Length | NotBelowZero, 1}},
            {"border-width", {Line, 4}},
            {"border-style", {Word, 4, lines}},
            {"border-color", {Color, 4}},
            {"border-collapse", {Word, 1, {"collapse", "separate"}}},
            {"color", {Color, 1}},
            {"background-color", {Color, 1}},
            {"font-size", {Length | NotBelowZero, 1, {"small", "medium", "large", "x-large", "xx-large"}}},
            {"font-weight", {Count, 1, {"normal", "bold"}}},
            {"font-style", {Word, 1, {"normal", "italic", "oblique"}}},
            {"font-variant", {Word, 1, {"normal", "small-caps"}}},
            {"text-transform", {Word, 1, {"none", "uppercase", "lowercase"}}},
            {"text-decoration", {Word, 3, {"none", "underline", "overline", "line-through"}}},
            {"text-align", {Word, 1, {"left", "center", "right"}}},
            {"vertical-align", {Word, 1, {"baseline", "sub", "super", "middle", "top", "bottom"}}},
            {"white-space", {Word, 1, {"normal", "pre", "nowrap", "pre-wrap", "pre-line"}}},
            {"float", {Word, 1, {"none", "left", "right"}}},
            {"list-style", {Word, 1, signs}},
            {"list-style-type", {Word, 1, signs}},
            {"page-break-before", {Word, 1, {"auto", "always"}}},
            {"page-break-after", {Word, 1, {"auto", "always"}}},
            {"display", {Word, 1, {"none"}}},
            {"-qt-block-indent", {Count, 1}},
            {"-qt-list-indent", {Count, 1}},
            {"-qt-paragraph-type", {Word, 1, {"empty"}}},
            {"-qt-table-type", {Word, 1, {"frame", "root"}}},
            {"-qt-line-height-type", {Word, 1, {"fixed", "line-distance", "minimum", "proportional"}}},
            {"-qt-user-state", {Word, 1, {"101", "102", "103", "104", "105", "106"}}}};  // headings of merged pages
        for (const char *side : {"-top", "-right", "-bottom", "-left"}) {
            for (const char *name : {"margin", "padding"}) all[QString(name) + side] = {Length, 1, all[name].words};
            for (const char *part : {"-width", "-style", "-color"}) {
                const Property whole = all[QString("border") + part];
                all[QString("border") + side + part] = {whole.kinds, 1, whole.words};
            }
        }
        return all;
    }();
    return known;
}

QString understood(const Property &property, const QString &word) {
    if (property.words.contains(word, Qt::CaseInsensitive)) return word.toLower();
    QString value;
    if (property.kinds & Length) value = length(word);
    if (property.kinds & Line) value = lineWidth(word);
    if (property.kinds & Count) value = readNumber(word, mostOfLength, {""});
    if (property.kinds & Color) value = color(word);
    return property.kinds & NotBelowZero && value.startsWith('-') ? QString() : value;
}

QString valueOf(const Property &property, const QStringList &words) {
    QStringList values;
    for (const QString &word : words) {
        const QString value = understood(property, word);
        if (value.isEmpty() && property.most == 4) return {};
        if (!value.isEmpty() && values.size() < property.most) values << value;
    }
    return values.join(' ');
}

// Qt wants the width in front, then the style and the color.
QString border(const QStringList &words) {
    QStringList values;
    for (const char *part : {"border-width", "border-style", "border-color"}) {
        const Property whole = properties()[part];
        if (const QString value = valueOf({whole.kinds, 1, whole.words}, words); !value.isEmpty()) values << value;
    }
    return values.join(' ');
}

class Reader {
public:
    Styles read(const QString &source) {
        for (const QString &declaration : split(source, ";")) {
            const int colon = declaration.indexOf(':');
            if (colon > 0) add(declaration.left(colon).trimmed().toLower(), declaration.mid(colon + 1));
        }
        return styles;
    }

private:
    Styles styles;
    QString ending;

    void write(const char *name, const QString &value) { write(QString(name), value); }
    void write(const QString &name, const QString &value) {
        if (!value.isEmpty()) styles.text += ' ' + name + ':' + value + ending + ';';
    }

    void add(const QString &name, const QString &value) {
        QStringList words = split(value, " \t\r\n\f!");
        const bool isImportant = words.size() > 1 && !words.last().compare("important", Qt::CaseInsensitive);
        if (isImportant) words.removeLast();
        ending = isImportant ? " !important" : "";
        if (const auto known = properties().constFind(name); known != properties().cend())
            return write(name, valueOf(*known, words));
        static const QStringList borders = {"border", "border-top", "border-right", "border-bottom", "border-left"};
        if (borders.contains(name)) write(name, border(words));
        if (name == "background" || name == "background-image") addBackground(words);
        if (name == "font-family") write(name, readFamilies(words.join(' ')));
        if (name == "font") addFont(words);
        if (name == "-qt-list-number-prefix" || name == "-qt-list-number-suffix")
            write(name, '\'' + harmless(value.trimmed()) + '\'');
    }

    // "#222 url(...) center": Qt would take no color from it, and light words would stand on white.
    void addBackground(const QStringList &words) {
        write("background-color", valueOf(properties()["background-color"], words));
        for (const QString &word : words)
            if (word.startsWith("url(", Qt::CaseInsensitive) && word.endsWith(')')) {
                styles.picture = word.mid(4).chopped(1).trimmed();
                if (styles.picture.startsWith('"') || styles.picture.startsWith('\''))
                    styles.picture = styles.picture.mid(1).chopped(1);
            }
    }

    // "italic bold 12px/1.5 Arial": all in front of the size has another order in each program.
    void addFont(const QStringList &words) {
        int at = 0;
        QString size;
        for (; at < words.size() && size.isEmpty(); ++at) {
            size = length(words[at].section('/', 0, 0));
            if (size.isEmpty() || size.back().isDigit()) size.clear();
        }
        if (size.isEmpty()) return;
        for (const char *part : {"font-style", "font-weight"}) {
            const QString value = valueOf(properties()[part], words.mid(0, at - 1));
            write(part, value.isEmpty() ? "normal" : value);
        }
        write("font-size", size);
        write("font-family", readFamilies(words.mid(at).join(' ')));
    }
};

bool holdsOnScreens(QStringView rule) {
    if (!rule.startsWith(QLatin1String("@media"), Qt::CaseInsensitive)) return false;
    for (const QString &medium : split(rule.mid(6), ","))
        for (const char *each : {"all", "screen", "only screen"})
            if (!medium.compare(QLatin1String(each), Qt::CaseInsensitive)) return true;
    return false;
}

int endOfBlock(QStringView css, int at) {
    for (int depth = 1; depth > 0 && at < css.size(); ++at) {
        at = find(css, "{}", at);
        if (at < css.size()) depth += css[at] == '{' ? 1 : -1;
    }
    return at;
}

}  // namespace

QString readNumber(const QString &source, double most, std::initializer_list<const char *> units) {
    constexpr int longest = 20;
    int end = source.startsWith('-') || source.startsWith('+'), digits = 0, points = 0;
    for (; end < source.size() && end < longest; ++end) {
        const char letter = source[end].toLatin1();
        if (letter == '.' && points == 0)
            ++points;
        else if (letter >= '0' && letter <= '9')
            ++digits;
        else
            break;
    }
    const QString unit = source.mid(end).toLower();
    const bool isKnown = std::any_of(units.begin(), units.end(), [&](const char *each) { return unit == each; });
    if (digits == 0 || !isKnown || source[end - 1] == '.') return {};
    const QString number = source.left(end);
    const double value = number.toDouble();
    return (qAbs(value) <= most ? number : QString::number(value < 0 ? 0 : most)) + unit;
}

QColor readColor(const QString &source) {
    static const QRegularExpression inNumbers(
        "^rgba?\\(\\s*([\\d.]+)(%?)[\\s,]+([\\d.]+)(%?)[\\s,]+([\\d.]+)(%?)(?:[\\s,/]+([\\d.]+)(%?))?\\s*\\)$",
        QRegularExpression::CaseInsensitiveOption);
    if (!source.startsWith("rgb", Qt::CaseInsensitive))
        return QColor::isValidColor(source) ? QColor(source) : QColor();  // which would complain
    const QRegularExpressionMatch match = inNumbers.match(source);
    if (!match.hasMatch()) return {};
    const auto part = [&](int number, double whole) {
        const double value = match.captured(number).toDouble() * (match.captured(number + 1) == "%" ? 2.55 : whole);
        return qBound(0, qRound(value), 255);
    };
    return {part(1, 1), part(3, 1), part(5, 1), match.captured(7).isEmpty() ? 255 : part(7, 255)};
}

QString readFamilies(const QString &source) {
    constexpr int most = 20;
    QStringList families;
    for (const QString &family : split(source, ",")) {
        const QString name = harmless(family).simplified();
        if (!name.isEmpty() && name != "inherit" && families.size() < most) families << '\'' + name + '\'';
    }
    return families.join(',');
}

Styles readStyles(const QString &source) { return Reader().read(withoutComments(source)); }

QString readStyleSheet(const QString &source) {
    static const QRegularExpression plain("^[\\w\\-.#* >\\s]+$");
    const QString css = withoutComments(source).remove("<!--").remove("-->");
    QString rules;
    for (int at = 0; at < css.size();) {
        const int begin = at, end = find(css, "{};", at);
        at = end + 1;
        if (end == css.size() || css[end] != '{') continue;  // such as the end of a block whose rules stay
        const QStringView head = QStringView(css).mid(begin, end - begin).trimmed();
        if (holdsOnScreens(head)) continue;
        at = endOfBlock(css, at);
        if (head.startsWith('@')) continue;
        QStringList selectors;
        for (const QString &selector : split(head, ","))
            if (plain.match(selector).hasMatch()) selectors << selector.simplified();
        const QString styles = readStyles(css.mid(end + 1, at - end - 2)).text;
        if (!selectors.isEmpty() && !styles.isEmpty()) rules += selectors.join(", ") + " {" + styles + " }\n";
    }
    return rules;
}
