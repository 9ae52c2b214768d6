#include "core/html.h"

#include <QHash>
#include <QRegularExpression>
#include <QSet>
#include <QUrl>

#include "core/html_styles.h"
#include "core/tags.h"

namespace {

const QSet<QString> &known() {  // to Qt. The others would only make the page deeper.
    static const QSet<QString> tags = {
        "a",  "address", "b",    "big",   "blockquote", "body", "br",     "caption", "center", "cite",  "code",
        "dd", "dfn",     "div",  "dl",    "dt",         "em",   "font",   "h1",      "h2",     "h3",    "h4",
        "h5", "h6",      "head", "hr",    "html",       "i",    "img",    "kbd",     "li",     "nobr",  "ol",
        "p",  "pre",     "s",    "samp",  "small",      "span", "strong", "sub",     "sup",    "table", "tbody",
        "td", "tfoot",   "th",   "thead", "tr",         "tt",   "u",      "ul",      "var"};
    return tags;
}

enum class Value {
    None,
    Letters,
    Number,
    Columns,
    Rows,
    Color,
    Families,
    Direction,
    Side,
    Height,
    Sign,
    Style,
    TextColor,
    Link,
    Picture,
    Background
};

Value valueOf(const QString &tag, const QString &attribute) {
    static const QHash<QString, Value> ofAll = {
        {"style", Value::Style},    {"class", Value::Letters}, {"id", Value::Letters}, {"title", Value::Letters},
        {"hidden", Value::Letters}, {"dir", Value::Direction}, {"align", Value::Side}, {"valign", Value::Height}};
    static const QHash<QString, QHash<QString, Value>> ofOne = [] {
        const QHash<QString, Value> ground = {{"background", Value::Background}, {"bgcolor", Value::Color}};
        QHash<QString, Value> cell = ground, table = ground, body = ground;
        for (const char *name : {"width", "height", "border", "cellspacing", "cellpadding"})
            table[name] = Value::Number;
        table["bordercolor"] = Value::Color;
        cell["width"] = Value::Number;
        cell["colspan"] = Value::Columns;
        cell["rowspan"] = Value::Rows;
        body["text"] = Value::TextColor;
        return QHash<QString, QHash<QString, Value>>{
            {"a", {{"href", Value::Link}, {"name", Value::Letters}}},
            {"img",
             {{"src", Value::Picture}, {"alt", Value::Letters}, {"width", Value::Number}, {"height", Value::Number}}},
            {"font", {{"size", Value::Number}, {"face", Value::Families}, {"color", Value::Color}}},
            {"hr", {{"width", Value::Number}}},
            {"ol", {{"type", Value::Sign}}},
            {"ul", {{"type", Value::Sign}}},
            {"table", table},
            {"body", body},
            {"tr", ground},
            {"td", cell},
            {"th", cell}};
    }();
    const auto all = ofAll.constFind(attribute);
    return all != ofAll.cend() ? *all : ofOne.value(tag).value(attribute, Value::None);
}

QString oneOf(const QString &word, std::initializer_list<const char *> words) {
    const bool isKnown = std::any_of(words.begin(), words.end(), [&](const char *each) { return word == each; });
    return isKnown ? word : QString();
}

bool beginsWith(const QString &address, std::initializer_list<const char *> schemes) {
    return std::any_of(schemes.begin(), schemes.end(), [&](const char *scheme) {
        return address.startsWith(QLatin1String(scheme), Qt::CaseInsensitive);
    });
}

QString addressFrom(const QString &value) {
    const QString address = value.trimmed();
    return beginsWith(address, {"cid:"}) ? "cid:" + address.mid(4) : address;
}

bool isEnclosed(const QString &address) {
    return beginsWith(address, {"cid:"}) ||
           (beginsWith(address, {"data:image/"}) && address.left(100).contains(";base64,", Qt::CaseInsensitive));
}

QString colorFrom(const QString &word) {
    static const QRegularExpression withoutSign("^[0-9a-f]{6}$");
    const QColor color = readColor(withoutSign.match(word).hasMatch() ? '#' + word : word);
    return color.isValid() ? color.name(color.alpha() < 255 ? QColor::HexArgb : QColor::HexRgb) : QString();
}

// Of an attribute that names nothing and is no style
QString plainValue(Value kind, const QString &value) {
    const QString word = value.trimmed().toLower();
    switch (kind) {
        case Value::Letters:
            return value;
        case Value::Number:
            return readNumber(word, 9999, {"", "%", "px"});
        case Value::Columns:
            return readNumber(word, 50, {""});
        case Value::Rows:
            return readNumber(word, 500, {""});
        case Value::Color:
            return colorFrom(word);
        case Value::Families:
            return readFamilies(value).remove('\'');
        case Value::Direction:
            return oneOf(word, {"ltr", "rtl"});
        case Value::Side:
            return oneOf(word, {"left", "center", "right", "justify", "middle", "top"});
        case Value::Height:
            return oneOf(word, {"top", "middle", "bottom"});
        case Value::Sign:  // "a" is another one than "A"
            return oneOf(value.trimmed(), {"1", "a", "A", "i", "I"}) +
                   oneOf(word, {"square", "disc", "circle", "none"});
        default:
            return {};
    }
}

class Writer {
public:
    Writer(Pictures pictures, const Change &change) : pictures(pictures), change(change) {}

    QString html(const QString &source) {
        out.reserve(source.size());
        bool isStyle = false;
        for (const Tag &tag : readTags(source)) {
            if (!isStyle)
                out += writtenWords(tag.words);
            else if (const QString rules = readStyleSheet(tag.words.toString()); !rules.isEmpty())
                out += "<style>\n" + rules + "</style>";
            isStyle = tag.name == "style" && !tag.closes;
            if (tag.name == "meta" && tag.value("name") == "qrichtext" && tag.value("content") == "1")  // keeps blanks
                out += written({{}, tag.name, false, false, {{"name", "qrichtext"}, {"content", "1"}}});
            if (known().contains(tag.name)) tag.closes ? close(tag) : open(tag);
        }
        return out;
    }

private:
    const Pictures pictures;
    const Change &change;
    QString out;
    bool isDeadLink = false;  // whose words these are
    QHash<QString, Styles> styles;

    QString changed(const QString &address, bool isLink) const {
        return address.isEmpty() || !change ? address : change({address, isLink});
    }

    QString picture(const QString &value) const {
        const QString address = addressFrom(value);
        const bool mayStand = pictures == Pictures::Any || (pictures == Pictures::Enclosed && isEnclosed(address));
        return mayStand ? changed(address, false) : QString();
    }

    QString link(const QString &value) const {
        const QString address = addressFrom(value);
        const bool mayStand =
            pictures == Pictures::Any || beginsWith(address, {"http:", "https:", "ftp:", "mailto:", "cid:"});
        return mayStand ? changed(address, true) : QString();
    }

    const Styles &stylesOf(const QString &source) {  // most are the same as those before
        auto found = styles.constFind(source);
        return found != styles.cend() ? *found : *styles.insert(source, readStyles(source));
    }

    void open(const Tag &source) {
        if (source.name == "a") isDeadLink = false;
        Tag tag{{}, source.name, false, source.closesItself};
        QString style, background;
        const auto add = [&](const Styles &more) {
            style += more.text;
            if (!more.picture.isEmpty()) background = more.picture;
        };
        for (const Attribute &attribute : source.attributes) {
            const Value kind = valueOf(tag.name, attribute.name);
            QString value;
            if (kind == Value::Style)
                add(stylesOf(attribute.value));
            else if (kind == Value::TextColor)
                add(stylesOf("color:" + attribute.value));
            else if (kind == Value::Background)
                background = attribute.value;
            else if (kind == Value::Picture)
                value = picture(attribute.value);
            else if (kind == Value::Link)
                isDeadLink = (value = link(attribute.value)).isEmpty();
            else
                value = plainValue(kind, attribute.value);
            if (!value.isEmpty() || attribute.name == "hidden") tag.attributes << Attribute{attribute.name, value};
        }
        if (isDeadLink && tag.name == "a") return;
        if (tag.name == "img" && tag.value("src").isEmpty()) return;
        if (isDeadLink && tag.name == "span") style = withoutLookOfLinks(style);
        if (!style.isEmpty()) tag.attributes << Attribute{"style", style};
        if (pictures == Pictures::Any && valueOf(tag.name, "background") == Value::Background &&
            isEnclosed(addressFrom(background)))  // one that is missing would be a wall of icons
            if (const QString address = picture(background); !address.isEmpty())
                tag.attributes << Attribute{"background", address};
        out += written(tag);
    }

    void close(const Tag &tag) {
        if (tag.name != "a" || !std::exchange(isDeadLink, false)) out += written(tag);
    }

    static QString withoutLookOfLinks(const QString &style) {
        static const QRegularExpression look(" (?:text-decoration|color):[^;]*;");
        return QString(style).remove(look);
    }
};

}  // namespace

int Reference::id() const {
    return namesObject() ? qMax(0, QUrl(text).path().toInt()) : 0;  // as a click on it is understood
}

QVector<Reference> referencesIn(const QString &html) {
    QVector<Reference> found;
    writtenAnew(html, Pictures::Any, [&](const Reference &address) {
        found << address;
        return address.text;
    });
    return found;
}

QString writtenAnew(const QString &html, Pictures pictures, const Change &change) {
    return Writer(pictures, change).html(html);
}
