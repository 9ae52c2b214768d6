#include "mail/body.h"

#include <QRegularExpression>
#include <QSet>

#include "core/database.h"
#include "core/references.h"
#include "core/richtext.h"
#include "core/tags.h"

namespace {

struct Place {
    int start = -1, length = 0;
};

// Finds the source of an image whose tag goes on at `at`, and leaves `at` behind what was read: a tag without an end
// can be as long as the mail, and is read once only.
Place imageSource(const QString &html, int &at) {
    const auto is = [&](auto test) { return at < html.size() && test(html[at]); };
    const auto skipSpace = [&] {
        while (is([](QChar c) { return c.isSpace() || c == '/'; })) ++at;
    };
    for (skipSpace(); is([](QChar c) { return c != '>'; }); skipSpace()) {
        const int name = at++;
        while (is([](QChar c) { return !c.isSpace() && c != '=' && c != '>'; })) ++at;
        const bool isSource = html.midRef(name, at - name).compare(QLatin1String("src"), Qt::CaseInsensitive) == 0;
        while (is([](QChar c) { return c.isSpace(); })) ++at;
        if (!is([](QChar c) { return c == '='; })) continue;
        ++at;
        while (is([](QChar c) { return c.isSpace(); })) ++at;
        const QChar quote = is([](QChar c) { return c == '"' || c == '\''; }) ? html[at++] : QChar();
        const int value = at;
        while (is([&](QChar c) { return quote.isNull() ? !c.isSpace() && c != '>' : c != quote; })) ++at;
        if (isSource) return {value, at - value};
        if (!quote.isNull()) ++at;
    }
    return {};
}

QString imageFormat(const QString &address) {
    for (const auto &[part, format] : std::initializer_list<std::pair<const char *, const char *>>{
             {".png", "png"}, {".tif", "tif"}, {".jpg", "jpg"}, {".jpeg", "jpg"}, {".gif", "gif"}})
        if (address.contains(part, Qt::CaseInsensitive)) return format;
    return {};
}

}  // namespace

QVector<Mail::RemoteImage> Mail::remoteImages(const QString &HTMLBody) {
    QVector<RemoteImage> images;
    int at = 0;
    while ((at = HTMLBody.indexOf("<img", at, Qt::CaseInsensitive)) >= 0) {
        at += 4;
        const Place source = imageSource(HTMLBody, at);
        if (source.start < 0) continue;
        QString address = HTMLBody.mid(source.start, source.length);
        if (!address.trimmed().startsWith("http", Qt::CaseInsensitive)) continue;
        if (address.contains('&')) address = wordsOf(address);
        const QString format = imageFormat(address);
        if (!format.isEmpty()) images << RemoteImage{source.start, source.length, address.trimmed(), format};
    }
    return images;
}

QString Mail::SetImagesForEmail(const QString &HTMLBody) {
    QString html;
    int copied = 0;
    for (const RemoteImage &image : remoteImages(HTMLBody)) {
        html += HTMLBody.midRef(copied, image.start - copied) + placeHolder;
        copied = image.start + image.length;
    }
    return html + HTMLBody.midRef(copied);
}

bool Mail::hasTooManyTables(const QString &HTMLBody) {
    return HTMLBody.count("<td>") + HTMLBody.count("<tr>") + HTMLBody.count("<table") > 300;
}

// Words without a colour of their own, unless their background is theirs, too
static QString inPlainColor(const QString &html) {
    static const QRegularExpression color("(?<![-\\w])color\\s*[:=][^;\"]*;?",
                                          QRegularExpression::CaseInsensitiveOption);
    return withTags(html, [](QString &tag) {
        if (!tag.contains("background")) tag.remove(color);
    });
}

QString Mail::StripHTMLBody(const QString &HTMLBody) {
    static const QRegularExpression tags("<table[^<>]*>|<td [^<>]*>|<td>|<tr>|</td>|</tr>|</table>|</?tbody>");
    QString html;
    int copied = 0;
    QVector<bool> colored = {false};  // whether each open table and cell stood on a colour, which goes with it
    for (auto found = tags.globalMatch(HTMLBody); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        const QString tag = match.captured(), before = HTMLBody.mid(copied, match.capturedStart() - copied);
        html += colored.last() ? inPlainColor(before) : before;
        if (tag.endsWith("tbody>")) html += "<br>";
        if (tag.startsWith("<table") || tag.startsWith("<td"))
            colored << (colored.last() || tag.contains("bgcolor") || tag.contains("background"));
        else if (colored.size() > 1 && (tag == "</table>" || tag == "</td>"))
            colored.removeLast();
        copied = match.capturedEnd();
    }
    return html + HTMLBody.midRef(copied);
}

static QString withoutFlood(const QString &HTMLBody) {
    constexpr int most = 2'000'000, shown = 200'000;
    if (HTMLBody.size() <= most) return HTMLBody;
    static const QRegularExpression picture("[\"']data:image/[^\"']*+");  // these are no letters to lay out
    qint64 letters = HTMLBody.size();
    for (auto pictures = picture.globalMatch(HTMLBody); pictures.hasNext();)
        letters -= pictures.next().capturedLength();
    return letters <= most ? HTMLBody : HTMLBody.left(shown) + "<p>...</p>";
}

QString Mail::ofStranger(Database &db, int moID, const QString &HTMLBody) {
    QString html = withoutFlood(HTMLBody);
    if (hasTooManyTables(html)) html = StripHTMLBody(html);
    static const QRegularExpression reference("cid|&#", QRegularExpression::CaseInsensitiveOption);
    if (!html.contains(reference)) return html;
    QSet<int> own;
    for (const Row &file : db.rows("select binID from binObj where binBelongsToID=:moID", {{"moID", moID}}))
        own << file["binID"].toInt();
    return keepReferences(RichText(html).toHtml(), own);  // Qt spells every name in one way, so none is overlooked
}
