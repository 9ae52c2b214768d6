#include "core/bearable.h"

#include <QFontMetricsF>
#include <QHash>
#include <QRegularExpression>
#include <QSet>
#include <QTextBlock>
#include <QTextDocument>
#include <QTextTable>
#include <array>
#include <cmath>
#include <cstring>

#include "core/richtext.h"
#include "core/tags.h"

namespace {

// Qt lays a cell out twice to learn its width, and so everything in it: each table in a table doubles the time. Gives
// how many may lie in each other so that the whole page still comes at once.
int tablesThatFit(const QVector<Tag> &tags) {
    constexpr int most = 10, always = 3;
    std::array<double, most + 1> lettersIn = {};
    int depth = 0;
    for (const Tag &tag : tags) {
        lettersIn[std::min(depth, most)] += tag.words.size() + 50;
        if (tag.name == "table") depth = std::max(0, depth + (tag.closes ? -1 : 1));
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

// "h1, h2 {...}" are two.
qint64 rulesIn(QStringView style) {
    return std::count_if(style.begin(), style.end(), [](QChar letter) { return letter == '{' || letter == ','; });
}

// Those that end where the next one begins, or have no end at all
bool endsByItself(const QString &tag) {
    static const QSet<QString> tags = {"br", "dd",    "dt", "hr",    "img", "li",    "meta",
                                       "p",  "tbody", "td", "tfoot", "th",  "thead", "tr"};
    return tags.contains(tag);
}

bool beginsLine(const QString &tag) {
    static const QSet<QString> tags = {"dd", "div", "dt", "hr", "li", "p", "pre", "table", "td", "th"};
    return tags.contains(tag);
}

bool isPartOfTable(const QString &tag) {
    static const QSet<QString> tags = {"caption", "table", "tbody", "td", "tfoot", "th", "thead", "tr"};
    return tags.contains(tag);
}

bool isCell(const QString &tag) { return tag == "td" || tag == "th"; }

const QString hidden = " display:none", plainLine = "<p style=\" margin:0px;\">";

QSet<QString> hiddenClasses(const QVector<Tag> &tags) {
    QSet<QString> classes;
    for (const Tag &tag : tags) {
        if (tag.name != "style" || !tag.closes) continue;
        for (const QString &rule : tag.words.toString().split('\n')) {
            if (!rule.contains(hidden)) continue;
            for (const QString &selector : rule.section(" {", 0, 0).split(", "))
                if (selector.startsWith('.')) classes << selector.mid(1);
        }
    }
    return classes;
}

// Newsletters hide what other programs are to show. For each tag that does, where it is closed; -1 for all others.
QVector<int> endsOfHidden(const QVector<Tag> &tags) {
    const QSet<QString> classes = hiddenClasses(tags);
    const auto hides = [&](const Attribute &attribute) {
        if (attribute.name == "class" && !classes.isEmpty())
            for (const QString &name : attribute.value.simplified().split(' '))
                if (classes.contains(name)) return true;
        return attribute.name == "hidden" || (attribute.name == "style" && attribute.value.contains(hidden));
    };
    QVector<int> ends(tags.size(), -1);
    QHash<QString, QVector<int>> open;
    for (int i = 0; i < tags.size(); ++i) {
        const Tag &tag = tags[i];
        const bool isHidden = std::any_of(tag.attributes.begin(), tag.attributes.end(), hides);
        if (tag.name == "img") {
            if (isHidden) ends[i] = i;
        } else if (!tag.closes) {
            open[tag.name] << (isHidden ? i : -1);
        } else if (QVector<int> &begun = open[tag.name]; !begun.isEmpty()) {
            if (const int begin = begun.takeLast(); begin >= 0) ends[begin] = i;
        }
    }
    return ends;
}

class Writer {
public:
    Writer(const QVector<Tag> &tags, bool hasStyle) : tags(tags), hasStyle(hasStyle), deepest(tablesThatFit(tags)) {
        // Each thing that text flows around is compared with all others.
        const auto canFloat = [](const Tag &tag) { return tag.name == "img" || tag.name == "table"; };
        mayFloat = std::count_if(tags.begin(), tags.end(), canFloat) < 500;
    }

    QString html() {
        const QVector<int> ends = endsOfHidden(tags);
        for (int i = 0; i < tags.size(); ++i) {
            const Tag &tag = tags[i];
            if (tag.name == "style") {
                if (tag.closes)
                    addRules(tag.words);
                else
                    out += tag.words;
                continue;
            }
            out += tag.words;
            if (ends[i] >= 0)
                i = ends[i];  // with the tag that closes it
            else if (!tag.name.isEmpty())
                tag.closes ? close(tag.name) : open(tag);
        }
        return out;
    }

private:
    const QVector<Tag> &tags;
    const bool hasStyle;
    const int deepest;
    bool mayFloat, isOurs = false;
    QString out;
    QHash<QString, int> opened, leftOut;  // how many of each tag
    int picturesInParagraph = 0, breaks = 0, sheets = 0, wideSpans = 0;
    qint64 rules = 0;
    struct List {
        Tag tag;
        int items;
        QHash<QString, double> margins = {};  // of the item that is open
    };
    QVector<List> lists;
    QVector<bool> hasRow;      // for each open table. Without one Qt puts all tables that follow into the cell.
    QVector<int> listsAround;  // each open table

    // Every rule is tried on every tag, and all sheets are read again for each.
    void addRules(QStringView sheet) {
        rules += rulesIn(sheet);
        if (hasStyle && ++sheets <= 50 && rules * tags.size() < 3'000'000)
            out += "<style>" + withoutFloats(sheet.toString()) + "</style>";
    }

    QString withoutFloats(QString style) const {
        return mayFloat ? style : style.remove(QRegularExpression(" float:[^;]*;"));
    }

    bool canBear(const Tag &tag, const Attribute &attribute) {
        static const QSet<QString> lengths = {"width", "height", "cellpadding", "cellspacing", "border", "size"};
        const QString &name = attribute.name;
        if (name == "style" && (!hasStyle || attribute.value.isEmpty())) return false;
        if (!hasStyle && tag.name != "img" && lengths.contains(name)) return false;
        if (name == "colspan" || name == "rowspan") {
            wideSpans +=
                std::max(0, attribute.value.toInt() - 20);  // a table has room for each cell that could be there
            return wideSpans < 2000;
        }
        return name != "align" || mayFloat || (tag.name != "img" && tag.name != "table");
    }

    void open(Tag tag) {
        const QString name = tag.name;
        if (name == "meta") isOurs = true;  // written by the editor, with the size of a heading's words beside them
        if (beginsLine(name)) picturesInParagraph = 0;
        const bool hasTable = leftOut.value("table") == 0 && (name == "table" || !hasRow.isEmpty());
        if (!hasTable && isPartOfTable(name)) {
            if (name == "table") ++leftOut[name];
            out += name == "tr" ? plainLine : " ";
            return;
        }
        if (name == "br" && ++breaks % 10'000 == 0) {  // only whole paragraphs can be hidden
            out += plainLine;
            return;
        }
        if (name == "img" && ++picturesInParagraph % 500 == 0) out += "<p>";  // each is placed again for the next one
        if (name == "a" && opened.value(name) > 0) close(name);
        if (!endsByItself(name)) {
            if (opened.value(name) >= (name == "table" ? deepest : 30)) {
                ++leftOut[name];
                return;
            }
            ++opened[name];
        }
        const auto isTooMuch = [&](const Attribute &attribute) { return !canBear(tag, attribute); };
        for (Attribute &attribute : tag.attributes)
            if (attribute.name == "style") attribute.value = withoutFloats(attribute.value);
        tag.attributes.erase(std::remove_if(tag.attributes.begin(), tag.attributes.end(), isTooMuch),
                             tag.attributes.end());
        if (isOurs && isHeading(name)) makeParagraph(tag);
        if (name == "table") {
            hasRow << false;
        } else if (isPartOfTable(name)) {
            if (isCell(name) && !hasRow.last()) out += "<tr>";
            hasRow.last() = isCell(name) || name == "tr";
        }
        if (name == "ul" || name == "ol") lists << List{tag, 0};
        if ((name == "li" || name == "table" || tag.name == "p") && isOurs && hasStyle) fitMargins(tag);
        if (name == "table") listsAround << lists.size();
        if (name == "li" && !lists.isEmpty() && ++lists.last().items % 2000 == 0)  // Qt counts them again for each
            out += "</" + lists.last().tag.name + '>' + written(lists.last().tag);
        out += written(tag);
    }

    void close(const QString &tag) {
        if (leftOut.value(tag) > 0) {
            --leftOut[tag];
            if (tag == "table") out += plainLine;
            return;
        }
        if (leftOut.value("table") > 0 && isPartOfTable(tag)) return;
        if (opened.value(tag) > 0)
            --opened[tag];
        else if (!endsByItself(tag))
            return;
        if (tag == "table")
            hasRow.removeLast(), listsAround.removeLast();
        else if (isPartOfTable(tag) && !isCell(tag) && !hasRow.isEmpty())
            hasRow.last() = false;
        if ((tag == "ul" || tag == "ol") && !lists.isEmpty()) lists.removeLast();
        if (tag == "li" && !lists.isEmpty()) lists.last().margins.clear();
        out += "</" + (isOurs && isHeading(tag) ? QString("p") : tag) + '>';
    }

    // The editor writes how far what stands in a list lies from the edge of the page. Qt reads that as from the item
    // around it, and indents a table as far as its lists, too.
    void fitMargins(Tag &tag) {
        const int depth = lists.size() - listsAround.value(listsAround.size() - 1), indent = 40;
        if (depth < 1) return;
        const bool isItem = tag.name == "li", isTable = tag.name == "table",
                   isInItem = !isItem && !lists.last().margins.isEmpty();
        const QHash<QString, double> none, around = isInItem    ? lists.last().margins
                                                    : depth > 1 ? lists[lists.size() - 2].margins
                                                                : none;
        if (isTable && tag.value("style").isEmpty()) tag.attributes << Attribute{"style", " margin-left:0px;"};
        for (Attribute &attribute : tag.attributes)
            for (const char *side : {" margin-left:", " margin-right:"}) {
                const int begin = attribute.value.indexOf(side) + int(strlen(side));
                const int end = attribute.value.indexOf("px;", begin);
                if (attribute.name != "style" || begin < int(strlen(side)) || end < 0) continue;
                const double margin = attribute.value.midRef(begin, end - begin).toDouble(),
                             indented = isTable && side == QString(" margin-left:") ? depth * indent : 0;
                attribute.value.replace(begin, end - begin, QString::number(margin - around.value(side) - indented));
                if (isItem) lists.last().margins[side] = margin;
            }
    }

    static bool isHeading(const QString &tag) { return tag.size() == 2 && tag[0] == 'h' && tag[1].isDigit(); }

    static void makeParagraph(Tag &heading) {
        const QString state = QString(" -qt-user-state:%1;").arg(headingState + heading.name[1].digitValue());
        heading.name = "p";
        for (Attribute &attribute : heading.attributes)
            if (attribute.name == "style") {
                attribute.value += state;
                return;
            }
        heading.attributes << Attribute{"style", state};
    }
};

// Qt never comes to the end of a page that is taller than eight million points.
constexpr double tallest = 7'000'000;

constexpr double usualLine = 20;

// How tall a paragraph may become on a narrow page, from what it is written of
double heightOf(const QTextBlock &block, double usual = usualLine) {
    double line = usual, breaks = 1;
    for (auto i = block.begin(); !i.atEnd(); ++i) {
        const QTextCharFormat format = i.fragment().charFormat();
        const double pixels = format.intProperty(QTextFormat::FontPixelSize), points = format.fontPointSize();
        const double larger = 1 + 0.35 * format.intProperty(QTextFormat::FontSizeAdjustment);  // in a heading
        line = std::max({line, 1.5 * pixels, 2 * points, larger * usual});
        breaks += i.fragment().text().count(QChar::LineSeparator);
    }
    const QTextBlockFormat format = block.blockFormat();
    return (breaks + std::floor(block.length() * line / 800)) * std::max(line, format.lineHeight(line, 1)) +
           format.topMargin() + format.bottomMargin();
}

// What lies around the words
double heightOfFrames(const QTextDocument &page) {
    double height = 0;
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

// The largest lengths in a style that make a page taller, those in "em" counted in letters, and how often a line counts
struct Tallest {
    double length = 20, letters = 1, times = 1;
    QSet<QString> seen;

    void look(const QString &styles) {
        if (seen.contains(styles)) return;
        seen << styles;
        static const QRegularExpression height("(?:margin|padding|border|font-size|line-height)[a-z-]*:([^;]*)"),
            number("(?:^| )([0-9.]+)([a-z%]*)");
        for (auto heights = height.globalMatch(styles); heights.hasNext();) {
            const QRegularExpressionMatch declaration = heights.next();
            const bool isLine = declaration.capturedRef().startsWith(QLatin1String("line-height"));
            for (auto numbers = number.globalMatch(declaration.captured(1)); numbers.hasNext();) {
                const QRegularExpressionMatch match = numbers.next();
                const double value = match.capturedRef(1).toDouble();
                const QStringRef unit = match.capturedRef(2);
                if (unit == "%" || (isLine && unit.isEmpty()))
                    times = std::max(times, unit == "%" ? value / 100 : value);
                else if (unit.startsWith('e'))
                    letters = std::max(letters, value);
                else
                    length = std::max(length, value);
            }
        }
    }
};

// Whether its styles make the page taller than Qt can lay it out. A long text keeps them: its end is hidden.
bool isEndless(const QString &html, const QVector<Tag> &tags) {
    Tallest lengths;  // Few pages have such lengths that it is worth a look.
    for (const Tag &tag : tags) {
        lengths.look(tag.value("style"));
        for (const char *name : {"border", "cellpadding", "cellspacing"}) lengths.look("border:" + tag.value(name));
        if (tag.name == "style" && tag.closes) lengths.look(tag.words.toString());
    }
    const double narrow = std::min(1.0, lengths.length / 500);  // how many lines a letter can need
    const Tallest usual;
    if (lengths.length <= usual.length && lengths.letters <= usual.letters && lengths.times <= usual.times &&
        !std::any_of(tags.begin(), tags.end(), [](const Tag &tag) { return tag.name == "table"; }))
        return false;  // whatever its length
    double lines = tags.size();
    for (const Tag &tag : tags) lines += narrow * tag.words.size();
    const double each = lengths.length * lengths.letters * (lengths.times + 4);  // with its margins
    if (lines * each < tallest) return false;
    RichText page;
    page.QTextDocument::setHtml(html);
    const double frames = heightOfFrames(page);
    double words = 0, plain = 0;
    for (QTextBlock block = page.begin(); block.isValid(); block = block.next()) {
        words += heightOf(block);
        plain += usualLine * (1 + block.length() / 40);
    }
    return frames > tallest / 2 || (frames + words > tallest && plain < tallest / 2);
}

}  // namespace

QString bearable(const QString &html) {
    const QVector<Tag> tags = readTags(html);
    const QString written = Writer(tags, true).html();
    return isEndless(written, tags) ? Writer(tags, false).html() : written;
}

bool hideEndless(QTextDocument &page) {
    double left = tallest - heightOfFrames(page);
    const double line = std::max(usualLine, QFontMetricsF(page.defaultFont()).lineSpacing());
    for (QTextBlock block = page.begin(); block.isValid(); block = block.next()) {
        left -= heightOf(block, line);
        const bool fits = left > 0;
        if (block.isVisible() == fits) continue;
        block.setVisible(fits);
        page.markContentsDirty(block.position(), block.length());
    }
    return left <= 0;
}
