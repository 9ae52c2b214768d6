/*
 * Prepares the HTML of an arrived mail for showing: web pictures give way to a placeholder, tables
 * come out, and pictures are tied to the mail they came with. remoteImages picks the addresses,
 * SetImagesForEmail maps each to the placeholder, and withImages writes that map into the text.
 * Nothing is kept between calls. StripHTMLBody doesn't count tables itself; that is for its caller
 * to ask.
 */
#include "mail/body.h"

#include <QRegularExpression>
#include <QSet>

#include "core/database.h"
#include "core/long_text.h"
#include "core/references.h"
#include "core/richtext.h"
#include "core/tags.h"

namespace {

QString imageFormat(const QString &address) {
    // The part may stand anywhere in the address, since a query can follow it, and the first in
    // this order wins: "a.jpg?from=b.png" gives "png".
    for (const auto &[part, format] : std::initializer_list<std::pair<const char *, const char *>>{
             {".png", "png"}, {".tif", "tif"}, {".jpg", "jpg"}, {".jpeg", "jpg"}, {".gif", "gif"}})
        if (address.contains(part, Qt::CaseInsensitive)) return format;
    return {};
}

}  // namespace

QVector<Mail::RemoteImage> Mail::remoteImages(const QString &HTMLBody) {
    QVector<RemoteImage> images;
    QSet<QString> known;
    for (const Reference &reference : referencesIn(HTMLBody)) {
        const QString &address = reference.text;
        if (reference.isLink || !address.startsWith("http", Qt::CaseInsensitive) || known.contains(address)) continue;
        known << address;
        if (const QString format = imageFormat(address); !format.isEmpty()) images << RemoteImage{address, format};
    }
    return images;
}

QString Mail::withImages(const QString &HTMLBody, const QHash<QString, QString> &byAddress) {
    return writtenAnew(HTMLBody, Pictures::Any, [&](const Reference &reference) {
        return reference.isLink ? reference.text : byAddress.value(reference.text, reference.text);
    });
}

QString Mail::SetImagesForEmail(const QString &HTMLBody) {
    QHash<QString, QString> images;
    for (const RemoteImage &image : remoteImages(HTMLBody)) images[image.address] = placeHolder;
    return withImages(HTMLBody, images);
}

bool Mail::hasTooManyTables(const QString &HTMLBody) {
    // Cells and rows count only without attributes, tables also with them. A sum of 300 still
    // passes, 301 is too many.
    return HTMLBody.count("<td>") + HTMLBody.count("<tr>") + HTMLBody.count("<table") > 300;
}

// Words without a colour of their own, unless their background is theirs, too
static QString inPlainColor(const QString &html) {
    // The look-behind spares "background-color" and "bgcolor": "color:red;font-size:9pt" becomes
    // "font-size:9pt".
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
    // The first entry stands for the ground outside the tables and is never removed, so last()
    // always has something to read. A table with bgcolor and a plain cell in it both push true;
    // their two end tags bring back false.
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

QString Mail::ofStranger(Database &db, int moID, const QString &HTMLBody) {
    QHash<int, int> own;
    // Each number maps to itself, so renumbering leaves the mail's own pictures as they are.
    for (const Row &file : db.rows("select binID from binObj where binBelongsToID=:moID", {{"moID", moID}}))
        own[file["binID"].toInt()] = file["binID"].toInt();
    return renumbered(withoutFlood(HTMLBody, TextForm::Html), own, Others::Go);
}
