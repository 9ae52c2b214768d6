#include "core/tags.h"

#include <QRegularExpression>
#include <QSet>
#include <QTextCodec>
#include <algorithm>

namespace {

constexpr int mostAttributes = 50;

bool isPlain(QChar letter) { return letter.unicode() < 128 && letter.isLetterOrNumber(); }

// Whether `at` stands in front of a letter that is told by its number, as in "&#233;" or "&#xE9"; moves it behind that.
// Gives the letter, or nothing for those that don't exist.
bool readNumber(QStringView text, int &at, QString &letter) {
    int i = at + 2;
    if (i >= text.size() || text[at + 1] != '#') return false;
    const bool isHex = text[i] == 'x' || text[i] == 'X';
    if (isHex) ++i;
    const int begin = i;
    uint number = 0;
    for (; i < text.size(); ++i) {
        const char sign = char(text[i].toLower().toLatin1());
        const int digit = sign >= '0' && sign <= '9'            ? sign - '0'
                          : isHex && sign >= 'a' && sign <= 'f' ? sign - 'W'
                                                                : -1;
        if (digit < 0) break;
        number = std::min(number * (isHex ? 16 : 10) + digit, 0x110000u);
    }
    if (i == begin) return false;
    at = i + (i < text.size() && text[i] == ';');
    if (number >= 0x80 && number < 0xa0) {  // programs for Windows write its own numbers
        static const QTextCodec *const windows = QTextCodec::codecForName("windows-1252");
        letter = windows->toUnicode(QByteArray(1, char(number)));
    } else {
        letter = number < 0x110000 && !QChar::isSurrogate(number) ? QString::fromUcs4(&number, 1) : QString();
    }
    return true;
}

// How many letters "&eacute;" takes. Qt knows the names.
int lengthOfName(QStringView text, int at) {
    constexpr int longest = 8;
    int end = at + 1;
    while (end < text.size() && end - at <= longest && isPlain(text[end])) ++end;
    return end > at + 1 && end < text.size() && text[end] == ';' ? end + 1 - at : 0;
}

// Letters that mean something to Qt, or nothing to anybody
bool mayStand(QStringView text, int i) {
    const ushort letter = text[i].unicode();
    if (letter < 0x20) return letter == '\t' || letter == '\n' || letter == '\r';
    if (letter < 0xd800) return letter < 0x7f || letter >= 0xa0;
    if (text[i].isHighSurrogate()) return i + 1 < text.size() && text[i + 1].isLowSurrogate();
    if (text[i].isLowSurrogate()) return i > 0 && text[i - 1].isHighSurrogate();
    return letter != 0xfffc && letter < 0xfffe && (letter < 0xfdd0 || letter > 0xfdef);
}

QString decoded(QStringView value) {
    QString letters;
    int copied = 0;
    for (int at = 0; (at = value.indexOf('&', at)) >= 0;) {
        const int begin = at;
        QString letter;
        if (!readNumber(value, at, letter)) {
            const std::pair<const char *, char> names[] = {
                {"&amp;", '&'}, {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}};
            const auto found = std::find_if(std::begin(names), std::end(names), [&](const auto &name) {
                return value.mid(begin).startsWith(QLatin1String(name.first));
            });
            if (found == std::end(names)) {
                ++at;
                continue;
            }
            at += int(strlen(found->first));
            letter = QLatin1Char(found->second);
        }
        letters.append(value.data() + copied, begin - copied).append(letter);
        copied = at;
    }
    letters.append(value.data() + copied, value.size() - copied);
    QString plain = letters;
    for (int i = 0; i < letters.size(); ++i)
        if (!mayStand(letters, i)) plain[i] = ' ';  // nobody would find "c?id:7" if it became "cid:7"
    return plain;
}

class Reader {
public:
    explicit Reader(const QString &html) : html(html) {}

    QVector<Tag> tags() {
        QVector<Tag> found;
        int start = 0;
        const auto wordsUpTo = [&](int end) { return QStringView(html).mid(start, end - start); };
        while ((at = html.indexOf('<', at)) >= 0) {
            const int begin = at++;
            if (is('!') || is('?')) {
                found << Tag{wordsUpTo(begin), {}};
                skipBehind(html.midRef(at, 3) == "!--" ? QString("-->") : QString(">"));
                start = at;
                continue;
            }
            const bool closes = is('/');
            if (closes) ++at;
            if (at >= html.size() || !isPlain(html[at]) || html[at].isDigit()) continue;  // a "<" in the text
            Tag tag{wordsUpTo(begin), word().toString().toLower(), closes};
            readAttributes(tag);
            start = at;
            found << tag;
            const bool isHidden = tag.name == "script" || tag.name == "title";
            if (closes || (!isHidden && tag.name != "style")) continue;
            at = html.indexOf("</" + tag.name, at, Qt::CaseInsensitive);
            if (at < 0) at = html.size();
            if (isHidden) start = at;
        }
        found << Tag{wordsUpTo(html.size()), {}};
        return found;
    }

private:
    const QString &html;
    int at = 0;

    bool is(char letter) const { return at < html.size() && html[at] == QLatin1Char(letter); }
    void skipSpace() {
        while (at < html.size() && (html[at].isSpace() || is('/'))) ++at;
    }
    void skipBehind(const QString &end) {
        const int found = html.indexOf(end, at);
        at = found < 0 ? html.size() : found + end.size();
    }
    QStringView word() {
        const int start = at;
        while (at < html.size() && !html[at].isSpace() && !is('/') && !is('>') && !is('=')) ++at;
        return QStringView(html).mid(start, at - start);
    }
    QStringView value() {
        const int start = at;
        if (is('"') || is('\'')) {
            const int end = html.indexOf(html[at], at + 1);
            at = end < 0 ? html.size() : end + 1;
            return QStringView(html).mid(start + 1, (end < 0 ? at : end) - start - 1);
        }
        while (at < html.size() && !html[at].isSpace() && !is('>')) ++at;
        return QStringView(html).mid(start, at - start);
    }
    void readAttributes(Tag &tag) {
        int end = at;
        for (skipSpace(); at < html.size() && !is('>'); skipSpace()) {
            if (is('=')) {
                ++at;
                continue;
            }
            const QStringView name = word();
            while (at < html.size() && html[at].isSpace()) ++at;
            QStringView letters;
            if (is('=')) {
                ++at;
                while (at < html.size() && html[at].isSpace()) ++at;
                letters = value();
            }
            add(tag.attributes, name.toString().toLower(), letters);
            end = at;
        }
        tag.closesItself = at > end && html[at - 1] == '/';
        if (at < html.size()) ++at;
    }
    // Qt itself writes two styles for an item of a list.
    static void add(QVector<Attribute> &attributes, const QString &name, QStringView value) {
        const auto known = std::find_if(attributes.begin(), attributes.end(),
                                        [&](const Attribute &attribute) { return attribute.name == name; });
        if (known != attributes.end() && name == "style")
            known->value += ';' + decoded(value);
        else if (known == attributes.end() && attributes.size() < mostAttributes)
            attributes << Attribute{name, decoded(value)};
    }
};

enum class Ampersands { Letters, BeforeNames, BeforeNamesAndNumbers };

void append(QString &out, QStringView text, Ampersands ampersands) {
    int copied = 0;
    for (int i = 0; i < text.size();) {
        const ushort letter = text[i].unicode();
        const bool isSign = letter == '<' || letter == '>' || letter == '"' || letter == '&';
        if (!isSign && mayStand(text, i)) {
            ++i;
            continue;
        }
        out.append(text.data() + copied, i - copied);
        const int begin = i;
        QString numbered;
        if (letter == '&' && ampersands == Ampersands::BeforeNamesAndNumbers && readNumber(text, i, numbered)) {
            append(out, numbered, Ampersands::Letters);
            copied = i;
            continue;
        }
        ++i;
        if (letter == '<') out += "&lt;";
        if (letter == '>') out += "&gt;";
        if (letter == '"') out += "&quot;";
        if (letter == '&') {
            const int name = ampersands == Ampersands::Letters ? 0 : lengthOfName(text, begin);
            if (name) {
                out.append(text.data() + begin, name);
                i = begin + name;
            } else {
                out += "&amp;";
            }
        }
        copied = i;
    }
    out.append(text.data() + copied, text.size() - copied);
}

}  // namespace

QString Tag::value(const char *attribute) const {
    for (const Attribute &each : attributes)
        if (each.name == QLatin1String(attribute)) return each.value;
    return {};
}

QVector<Tag> readTags(const QString &html) { return Reader(html).tags(); }

QString written(const Tag &tag) {
    static const QSet<QString> empty = {"br", "hr", "img", "meta"};
    const bool isEmpty = empty.contains(tag.name);
    if (tag.closes) return isEmpty ? QString() : "</" + tag.name + '>';
    QString out = '<' + tag.name;
    for (const Attribute &attribute : tag.attributes) {
        const bool hasNames = attribute.name == "alt" || attribute.name == "title";
        out += ' ' + attribute.name + "=\"";
        append(out, attribute.value, hasNames ? Ampersands::BeforeNames : Ampersands::Letters);
        out += '"';
    }
    if (isEmpty) return out + " />";
    return tag.closesItself ? out + "></" + tag.name + '>' : out + '>';
}

QString writtenWords(QStringView source) {
    QString out;
    out.reserve(source.size());
    append(out, source, Ampersands::BeforeNamesAndNumbers);
    return out;
}

QString withTags(const QString &html, const std::function<void(QString &tag)> &change) {
    static const QRegularExpression tag("<[^>]*>");
    QString result;
    int done = 0;
    for (auto tags = tag.globalMatch(html); tags.hasNext();) {
        const QRegularExpressionMatch match = tags.next();
        result += html.midRef(done, match.capturedStart() - done);
        QString changed = match.captured();
        change(changed);
        result += changed;
        done = match.capturedEnd();
    }
    return result + html.midRef(done);
}
