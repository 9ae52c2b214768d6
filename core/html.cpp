#include "core/html.h"

#include <QColor>
#include <QHash>
#include <QRegularExpression>
#include <QSet>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextList>
#include <QTextTable>
#include <QVector>
#include <array>
#include <optional>

#include "core/richtext.h"

namespace {

// What the state of a paragraph is above when that stands for a heading of the first level and so on. Qt keeps the
// state wherever HTML is inserted.
constexpr int headingState = 100;

struct Attribute {
    QString name;
    QStringView value;
};

struct Piece {
    QStringView text;  // what stands before the tag
    QString tag;       // in small letters; none behind the last text
    bool closes = false, closesItself = false;
    QVector<Attribute> attributes = {};
    int heading = 0;  // the level of one that is written as a paragraph
};

// Reads the tags as browsers do. Qt and this file must agree on where one ends, so all of them are written anew.
class Reader {
public:
    explicit Reader(const QString &html) : html(html) {}

    QVector<Piece> pieces() {
        QVector<Piece> found;
        int start = 0;
        const auto textUpTo = [&](int end) { return QStringView(html).mid(start, end - start); };
        while ((at = html.indexOf('<', at)) >= 0) {
            const int begin = at++;
            if (is('!') || is('?')) {
                found << Piece{textUpTo(begin), {}};
                const bool comment = html.midRef(at, 3) == "!--";
                skipBehind(comment ? QString("-->") : QString(">"));
                start = at;
                continue;
            }
            const bool closes = is('/');
            if (closes) ++at;
            if (at >= html.size() || !html[at].isLetter()) continue;  // a "<" in the text
            Piece piece{textUpTo(begin), word().toString().toLower(), closes};
            readAttributes(piece);
            start = at;
            const bool raw = !closes && (piece.tag == "script" || piece.tag == "style");
            const QString end = "</" + piece.tag;
            found << piece;
            if (!raw) continue;
            at = html.indexOf(end, at, Qt::CaseInsensitive);
            if (at < 0) at = html.size();
            if (piece.tag == "script") start = at;
        }
        found << Piece{textUpTo(html.size()), {}};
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
    void readAttributes(Piece &piece) {
        int end = at;
        for (skipSpace(); at < html.size() && !is('>'); skipSpace()) {
            if (is('=')) {
                ++at;
                continue;
            }
            Attribute attribute{word().toString().toLower(), {}};
            while (at < html.size() && html[at].isSpace()) ++at;
            if (is('=')) {
                ++at;
                while (at < html.size() && html[at].isSpace()) ++at;
                attribute.value = value();
            }
            piece.attributes << attribute;
            end = at;
        }
        piece.closesItself = at > end && html[at - 1] == '/';
        if (at < html.size()) ++at;
    }
};

// Qt lays a cell out twice to learn its width, and so everything in it: each table in a table doubles the time. Gives
// how many may lie in each other so that the whole page still comes at once.
int tablesThatFit(const QVector<Piece> &pieces) {
    constexpr int most = 10, always = 3;
    std::array<double, most + 1> lettersIn = {};
    int depth = 0;
    for (const Piece &piece : pieces) {
        lettersIn[std::min(depth, most)] += piece.text.size() + 50;
        if (piece.tag == "table") depth = std::max(0, depth + (piece.closes ? -1 : 1));
    }
    const auto work = [&](int tables) {
        double letters = 0;
        for (int i = 0; i <= most; ++i) letters += lettersIn[i] * (1 << std::min(i, tables));
        return letters;
    };
    int tables = most;
    while (tables > always && work(tables) > 1'000'000) --tables;
    return tables;
}

// A number that is far too large for a page, or too small; others stay as they are
QString shortened(const QString &value, double most) {
    const bool isPart = value.endsWith('%');
    bool isNumber = false;
    const double number = (isPart ? value.chopped(1) : value).toDouble(&isNumber);
    if (!isNumber || qAbs(number) <= most) return value;
    return QString::number(number < 0 ? 0 : most) + (isPart ? "%" : "");
}

// Office programs give the width of a table's lines in points, behind their style and color. Qt reads it in pixels only
// and in front, draws three for any other, and loses it when the page is written.
QString withLinesInPixels(const QString &style) {
    static const QRegularExpression line(
        "(?:border[a-z-]*\\s*:|\\G(?!^))[^;}]{0,100}?\\K([0-9]{0,4}\\.?[0-9]{1,6})pt\\b",
        QRegularExpression::CaseInsensitiveOption);
    QString result;
    int done = 0;
    for (auto lines = line.globalMatch(style); lines.hasNext();) {
        const QRegularExpressionMatch match = lines.next();
        const double points = match.captured(1).toDouble();
        result += style.midRef(done, match.capturedStart() - done);
        result += QString::number(points > 0 ? std::max(1, qRound(points * 96 / 72)) : 0) + "px";
        done = match.capturedEnd();
    }
    static const QRegularExpression widthBehind(
        "\\b(border(?:-top|-right|-bottom|-left)?\\s*:)([^;}]{1,100}?)\\s([0-9.]{1,8}px)\\b",
        QRegularExpression::CaseInsensitiveOption);
    return (result + style.midRef(done)).replace(widthBehind, "\\1\\3 \\2");
}

// "h1, h2 {...}" are two.
qint64 rulesIn(QStringView style) {
    return std::count_if(style.begin(), style.end(), [](QChar letter) { return letter == '{' || letter == ','; });
}

bool beginsWith(const QString &address, std::initializer_list<const char *> schemes) {
    return std::any_of(schemes.begin(), schemes.end(), [&](const char *scheme) {
        return address.startsWith(QLatin1String(scheme), Qt::CaseInsensitive);
    });
}

class Writer {
public:
    Writer(const QVector<Piece> &pieces, Pictures pictures, bool hasStyle)
        : pieces(pieces), pictures(pictures), hasStyle(hasStyle), deepest(tablesThatFit(pieces)) {
        // Each thing that text flows around is compared with all others.
        const auto canFloat = [](const Piece &piece) { return piece.tag == "img" || piece.tag == "table"; };
        mayFloat = std::count_if(pieces.begin(), pieces.end(), canFloat) < 500;
    }

    QString html() {
        bool style = false;
        qint64 rules = 0;
        const QVector<int> ends = endsOfHidden();
        for (int i = 0; i < pieces.size(); ++i) {
            const Piece &piece = pieces[i];
            if (!style) addText(piece.text);
            // Every rule is tried on every tag.
            else if ((rules += rulesIn(piece.text)) * pieces.size() < 5'000'000)
                out += harmlessStyle(piece.text.toString().remove("<!--").remove("-->").remove('<'));
            style = piece.tag == "style" && !piece.closes;
            if (ends[i] >= 0)
                i = ends[i];  // with the tag that closes it
            else if (known().contains(piece.tag))
                piece.closes ? close(piece.tag) : open(piece);
        }
        return out;
    }

private:
    const QVector<Piece> &pieces;
    const Pictures pictures;
    const bool hasStyle;
    const int deepest;
    bool mayFloat;
    QString out;
    QHash<QString, int> opened, leftOut;  // how many of each tag
    int wordLength = 0, picturesInParagraph = 0, sheets = 0, wideSpans = 0;
    struct List {
        QString tag;
        int items;
    };
    QVector<List> lists;

    static bool hides(QStringView style) {
        static const QRegularExpression none("display\\s*:\\s*none", QRegularExpression::CaseInsensitiveOption);
        return none.match(style).hasMatch();
    }

    // The classes that the style sheets hide wherever the page is read. What holds for some screens or for paper stands
    // in braces of its own.
    QSet<QString> hiddenClasses() const {
        QSet<QString> classes;
        for (int i = 1; i < pieces.size(); ++i) {
            if (pieces[i - 1].tag != "style" || pieces[i - 1].closes) continue;
            static const QRegularExpression comment("/\\*[^*]*+(?:\\*(?!/)[^*]*+)*+(?:\\*/)?+");
            const QString style = pieces[i].text.toString().remove(comment);
            QStringView selectors;
            for (int at = 0, begin = 0, depth = 0; at < style.size(); ++at) {
                if (style[at] != '{' && style[at] != '}') continue;
                const QStringView part = QStringView(style).mid(begin, at - begin);
                begin = at + 1;
                if (style[at] == '{') {
                    if (depth++ == 0) selectors = part;
                } else if (depth > 0 && --depth == 0 && hides(part)) {
                    for (const QStringView selector : selectors.split(u','))
                        if (selector.trimmed().startsWith(u'.')) classes << selector.trimmed().mid(1).toString();
                }
            }
        }
        return classes;
    }

    // Newsletters hide what other programs are to show. For each tag that does, where it is closed; -1 for all others.
    QVector<int> endsOfHidden() const {
        const QSet<QString> classes = hiddenClasses();
        const auto hides = [&](const Attribute &attribute) {
            if (attribute.name == "class" && !classes.isEmpty())
                for (const QString &name : attribute.value.toString().simplified().split(' '))
                    if (classes.contains(name)) return true;
            return attribute.name == "hidden" || (attribute.name == "style" && Writer::hides(attribute.value));
        };
        QVector<int> ends(pieces.size(), -1);
        QHash<QString, QVector<int>> open;
        for (int i = 0; i < pieces.size(); ++i) {
            const Piece &piece = pieces[i];
            const bool isHidden = std::any_of(piece.attributes.begin(), piece.attributes.end(), hides);
            if (piece.tag == "img") {
                if (isHidden) ends[i] = i;
            } else if (!piece.closes && !piece.closesItself) {
                open[piece.tag] << (isHidden ? i : -1);
            } else if (QVector<int> &begun = open[piece.tag]; piece.closes && !begun.isEmpty()) {
                if (const int begin = begun.takeLast(); begin >= 0) ends[begin] = i;
            }
        }
        return ends;
    }

    static const QSet<QString> &known() {  // to Qt. The others would only make the page deeper.
        static const QSet<QString> tags = {
            "a",      "address", "b",    "big", "blockquote", "body",  "br",   "caption", "center", "cite",
            "code",   "dd",      "dfn",  "div", "dl",         "dt",    "em",   "font",    "h1",     "h2",
            "h3",     "h4",      "h5",   "h6",  "head",       "hr",    "html", "i",       "img",    "kbd",
            "li",     "meta",    "nobr", "ol",  "p",          "pre",   "s",    "samp",    "small",  "span",
            "strong", "style",   "sub",  "sup", "table",      "tbody", "td",   "tfoot",   "th",     "thead",
            "title",  "tr",      "tt",   "u",   "ul",         "var"};
        return tags;
    }
    // Those that end where the next one begins, or have no end at all
    static bool endsByItself(const QString &tag) {
        static const QSet<QString> tags = {"br", "dd",    "dt", "hr",    "img", "li",    "meta",
                                           "p",  "tbody", "td", "tfoot", "th",  "thead", "tr"};
        return tags.contains(tag);
    }
    static bool beginsLine(const QString &tag) {
        static const QSet<QString> tags = {"br", "dd", "div", "dt", "hr", "li", "p", "pre", "table", "td", "th"};
        return tags.contains(tag);
    }
    static bool isPartOfTable(const QString &tag) {
        static const QSet<QString> tags = {"caption", "table", "tbody", "td", "tfoot", "th", "thead", "tr"};
        return tags.contains(tag);
    }

    void addText(QStringView text) {
        constexpr int longest = 5000;
        const QChar mayBreakHere(0x200b), noBreak(QChar::Nbsp);
        int entity = -1;
        for (const QChar letter : text) {
            if (letter.isSpace() && letter != noBreak) wordLength = 0;
            if (letter == '&') entity = out.size();
            if (letter == ';' || out.size() - entity > 10) entity = -1;
            if (++wordLength > longest && entity < 0 && !letter.isLowSurrogate()) {
                out += mayBreakHere;
                wordLength = 0;
            }
            if (letter == '<')
                out += "&lt;";
            else
                out += letter;
        }
    }

    // "background: #222 url(...) center": Qt would take no color from it, and light words would stand on white.
    static QString withColorsOnly(const QString &style) {
        static const QRegularExpression background("\\bbackground\\s*:([^;}]{1,1000}+)",
                                                   QRegularExpression::CaseInsensitiveOption);
        static const QRegularExpression picture("url\\([^)]*\\)?", QRegularExpression::CaseInsensitiveOption);
        static const QRegularExpression color("#[0-9a-f]{3,8}\\b|\\brgba?\\([^)]{1,50}\\)|\\b[a-z]+\\b",
                                              QRegularExpression::CaseInsensitiveOption);
        QString plain;
        int copied = 0;
        for (auto found = background.globalMatch(style); found.hasNext();) {
            const auto match = found.next();
            for (auto words = color.globalMatch(match.captured(1).remove(picture)); words.hasNext();) {
                const QString word = words.next().captured();
                if (!word.contains('(') && !QColor::isValidColor(word)) continue;
                plain += style.midRef(copied, match.capturedStart() - copied) + "background-color:" + word;
                copied = match.capturedEnd();
                break;
            }
        }
        return plain + style.midRef(copied);
    }

    QString harmlessStyle(QString style) const {
        if (!hasStyle) return {};
        static const QRegularExpression length(
            "(?<![\\w#.])([0-9]{5,}(\\.[0-9]*)?|[0-9.]+e[0-9]+|nan|inf(inity)?)"
            "(?=\\s*(px|pt|ex|em|in|cm|mm|pc|%|[;,}\\s]|$))",
            QRegularExpression::CaseInsensitiveOption);
        style.replace(length, "9999");
        static const QRegularExpression upwards("line-height\\s*:\\s*-[^;}]*",
                                                QRegularExpression::CaseInsensitiveOption);
        style.replace(upwards, "line-height:normal");
        style.remove("@import", Qt::CaseInsensitive);
        style = withLinesInPixels(style);
        if (!mayFloat) style.replace("float", "none", Qt::CaseInsensitive);
        // A background that is missing would be a wall of icons.
        if (!style.contains("cid:") && !style.contains("data:"))
            style = withColorsOnly(style).replace("url(", "none(", Qt::CaseInsensitive);
        // Without "\" and "&" no letter can hide behind a number.
        if (pictures != Pictures::Any)
            style.replace("&quot;", "'").remove('\\').remove('&').replace("url", "none", Qt::CaseInsensitive);
        return style;
    }

    // Nothing when the tag is better off without it
    std::optional<QString> harmlessValue(const QString &tag, const Attribute &attribute) {
        static const QSet<QString> lengths = {"width",  "height", "cellpadding", "cellspacing",
                                              "border", "hspace", "vspace",      "size"};
        const QString &name = attribute.name, value = attribute.value.toString();
        if (name == "style") return harmlessStyle(value);
        if (!hasStyle && tag != "img" && lengths.contains(name)) return {};
        if (lengths.contains(name)) return shortened(value, 9999);
        if (name == "colspan" || name == "rowspan") {
            const QString cells = shortened(value, name == "colspan" ? 50 : 500);
            wideSpans += std::max(0, cells.toInt() - 20);  // a table has room for each cell that could be there
            return wideSpans < 2000 ? std::optional(cells) : std::nullopt;
        }
        if (name == "align" && !mayFloat && (tag == "img" || tag == "table")) return {};
        const QString address = value.trimmed();
        // "c&#105;d:7" is "cid:7", which nobody who looks for that would find.
        static const QRegularExpression hidden("^[^/?]*&#");
        if ((name == "src" || name == "background" || name == "href") && address.section(':', 0, 0).contains(hidden))
            return {};
        if (name == "background" && (pictures != Pictures::Any || !beginsWith(address, {"cid:", "data:"}))) return {};
        if (pictures == Pictures::Any) return value;
        if (name == "href" && !beginsWith(address, {"http:", "https:", "ftp:", "mailto:", "cid:"})) return {};
        return value;
    }

    bool mayShow(const Piece &picture) const {
        if (pictures == Pictures::Any) return true;
        return pictures == Pictures::Enclosed &&
               std::all_of(picture.attributes.begin(), picture.attributes.end(), [](const Attribute &attribute) {
                   return attribute.name != "src" || beginsWith(attribute.value.toString(), {"cid:", "data:"});
               });
    }

    void open(const Piece &piece) {
        const QString &tag = piece.tag;
        if (beginsLine(tag)) {
            wordLength = 0;
            if (tag != "br") picturesInParagraph = 0;
        }
        if (leftOut.value("table") > 0 && isPartOfTable(tag)) {
            if (tag == "table") ++leftOut[tag];
            out += tag == "tr" ? "<p style=\"margin:0px\">" : " ";
            return;
        }
        if (tag == "img" && !mayShow(piece)) return;
        if (tag == "style" && ++sheets > 50) return;                         // all are read again for each
        if (tag == "img" && ++picturesInParagraph % 500 == 0) out += "<p>";  // each is placed again for the next one
        if (tag == "a" && opened.value(tag) > 0) close(tag);
        if (!endsByItself(tag) && !piece.closesItself) {
            if (opened.value(tag) >= (tag == "table" ? deepest : 30)) {
                ++leftOut[tag];
                return;
            }
            ++opened[tag];
        }
        QString written = '<' + tag;
        for (const Attribute &attribute : piece.attributes) {
            if (attribute.name.contains('"') || attribute.name.contains('<')) continue;
            if (tag == "body" && attribute.name == "text") {  // which Qt doesn't know
                QString color = harmlessStyle("color:" + attribute.value.toString());
                written += " style=\"" + color.replace('"', "&quot;") + '"';
                continue;
            }
            auto value = harmlessValue(tag, attribute);
            if (!value) continue;
            if (piece.heading && attribute.name == "style")
                *value += QString(" -qt-user-state:%1;").arg(headingState + piece.heading);
            written += ' ' + attribute.name + "=\"" + value->replace('"', "&quot;") + '"';
        }
        written += piece.closesItself ? " />" : ">";
        if (tag == "ul" || tag == "ol") lists << List{written, 0};
        if (tag == "li" && !lists.isEmpty() && ++lists.last().items % 2000 == 0)  // Qt counts them again for each
            out += "</" + lists.last().tag.mid(1, 2) + '>' + lists.last().tag;
        out += written;
    }

    void close(const QString &tag) {
        if (leftOut.value(tag) > 0) {
            --leftOut[tag];
            if (tag == "table") out += "<p style=\"margin:0px\">";
            return;
        }
        if (leftOut.value("table") > 0 && isPartOfTable(tag)) return;
        if (opened.value(tag) > 0)
            --opened[tag];
        else if (!endsByItself(tag))
            return;
        if ((tag == "ul" || tag == "ol") && !lists.isEmpty()) lists.removeLast();
        out += "</" + tag + '>';
    }
};

// How tall a page may become, from what it is written of
double heightOf(const QTextDocument &page) {
    double height = 0;
    for (QTextBlock block = page.begin(); block.isValid(); block = block.next()) {
        double line = 20, breaks = 1;
        for (auto i = block.begin(); !i.atEnd(); ++i) {
            const QTextCharFormat format = i.fragment().charFormat();
            const double pixels = format.intProperty(QTextFormat::FontPixelSize), points = format.fontPointSize();
            line = std::max({line, 1.5 * pixels, 2 * points});
            breaks += i.fragment().text().count(QChar::LineSeparator);
        }
        const QTextBlockFormat format = block.blockFormat();
        height += (breaks + block.length() * line / 1000) * std::max(line, format.lineHeight(line, 1)) +
                  format.topMargin() + format.bottomMargin();
    }
    const std::function<void(const QTextFrame *)> add = [&](const QTextFrame *frame) {
        const QTextFrameFormat format = frame->frameFormat();
        height += format.topMargin() + format.bottomMargin() + 2 * (format.padding() + format.border());
        if (const auto *table = qobject_cast<const QTextTable *>(frame)) {
            const QTextTableFormat all = table->format();
            height += table->rows() * (2 * (all.cellPadding() + all.border()) + all.cellSpacing());
            for (int row = 0; row < table->rows(); ++row)
                for (int column = 0; column < table->columns(); ++column) {
                    const QTextTableCellFormat cell = table->cellAt(row, column).format().toTableCellFormat();
                    height += cell.topPadding() + cell.bottomPadding();
                }
        }
        for (const QTextFrame *child : frame->childFrames()) add(child);
    };
    add(page.rootFrame());
    return height;
}

// Qt never comes to the end of a page that is taller than eight million points.
bool isEndless(const QString &html, const QVector<Piece> &pieces) {
    constexpr double most = 6'000'000;
    // Few pages have such lengths that it is worth a look.
    static const QRegularExpression length(
        "(?|(?<!width)[:\\s]([0-9]{2,}|[0-9.]{3,})(px|pt|em|ex|%)|line-height:\\s*([0-9]{2,})\\s*(;))");
    double longest = 20, times = 1;
    for (auto found = length.globalMatch(html); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        const double number = match.capturedRef(1).toDouble();
        const QStringRef unit = match.capturedRef(2);
        if (unit == "%" || unit == ";")
            times = std::max(times, unit == "%" ? number / 100 : number);
        else
            longest = std::max(longest, unit.startsWith('e') ? 20 * number : number);
    }
    const double narrow = std::min(1.0, longest / 500);  // how many lines a letter can need
    double lines = pieces.size();
    for (const Piece &piece : pieces) lines += narrow * piece.text.size();
    if (lines * longest * (times + 4) < most) return false;  // each with its margins
    RichText page;
    page.QTextDocument::setHtml(html);
    return heightOf(page) > most;
}

}  // namespace

QString tamed(const QString &html, Pictures pictures) {
    QVector<Piece> pieces = Reader(html).pieces();
    // The editor writes the size of a heading's words beside them.
    const auto isOurs = [](const Attribute &attribute) { return attribute.value == QLatin1String("qrichtext"); };
    bool ours = false;
    for (Piece &piece : pieces) {
        if (piece.tag == "meta") ours |= std::any_of(piece.attributes.begin(), piece.attributes.end(), isOurs);
        if (!ours || piece.tag.size() != 2 || piece.tag[0] != 'h' || !piece.tag[1].isDigit()) continue;
        piece.heading = piece.tag[1].digitValue();
        piece.tag = "p";
    }
    const QString written = Writer(pieces, pictures, true).html();
    return isEndless(written, pieces) ? Writer(pieces, pictures, false).html() : written;
}

// Some programs give each item its own sign. Qt shows it, but stores only that of the list.
static void leaveSignToList(const QTextBlock &block) {
    QTextBlockFormat item = block.blockFormat();
    const auto sign = QTextListFormat::Style(item.intProperty(QTextFormat::ListStyle));
    if (sign == QTextListFormat::ListStyleUndefined) return;
    if (QTextList *list = block.textList(); list && list->itemNumber(block) == 0) {
        QTextListFormat format = list->format();
        format.setStyle(sign);
        list->setFormat(format);
    }
    item.clearProperty(QTextFormat::ListStyle);
    QTextCursor(block).setBlockFormat(item);
}

void bringBackFormats(QTextDocument &page, int from, int to) {
    QTextCursor all(&page);
    all.beginEditBlock();  // the page is laid out once
    for (QTextBlock block = page.findBlock(from); block.isValid() && block.position() <= to; block = block.next()) {
        leaveSignToList(block);
        const int level = block.userState() - headingState;
        if (level < 1 || level > 6) continue;
        block.setUserState(-1);
        QTextBlockFormat heading;
        heading.setHeadingLevel(level);
        QTextCursor(block).mergeBlockFormat(heading);
    }
    all.endEditBlock();
}

QString tamedText(const QString &text) {
    constexpr int longest = 5000;
    QString lines;
    lines.reserve(text.size());
    int length = 0;
    for (const QChar letter : text) {
        length = letter == '\n' ? 0 : length + 1;
        const bool isBlank = letter == ' ';
        if (length > longest && (isBlank || (length > 2 * longest && !letter.isLowSurrogate()))) {
            lines += '\n';
            length = isBlank ? 0 : 1;
            if (isBlank) continue;
        }
        lines += letter;
    }
    return lines;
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

QString wordsOf(const QTextDocument &page) { return page.toPlainText().remove(QChar::ObjectReplacementCharacter); }

QString wordsOf(const QString &html) { return wordsOf(RichText(html, Pictures::None)); }

QString tipOf(const QString &html) {
    constexpr int most = 2000;
    RichText page(html, Pictures::None);
    if (page.isEmpty()) return {};
    if (page.characterCount() > most) {
        QTextCursor rest(&page);
        rest.setPosition(most);
        rest.movePosition(QTextCursor::End, QTextCursor::KeepAnchor);
        rest.insertText(" ...");
    }
    return page.toHtml();
}
