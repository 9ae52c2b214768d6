#include "mail/outgoing.h"

#include <QDateTime>
#include <QLocale>
#include <QRegularExpression>
#include <chrono>

#include "core/formats.h"
#include "core/references.h"
#include "mail/accounts.h"
#include "mail/addresses.h"
#include "mail/mime.h"

namespace {

// An address as headers and mail servers take it. Whatever could begin another one is dropped.
QString safeAddress(const QString &address) {
    QString safe = address;
    safe.remove(QRegularExpression("[\\x00-\\x20\\x7f<>,;\"]"));
    const int at = safe.lastIndexOf('@');
    safe = safe.left(at + 1) + encodedDomain(safe.mid(at + 1));
    if (at < 1 || safe.size() == at + 1 || encodedName(safe) != safe)
        throw Failure(QString("\"%1\" is no email address.").arg(address));
    return safe;
}

// A name in front of an address. Letters that mean something there need quotes.
QString phrase(const QString &name, const char *end) {
    static const QRegularExpression special("[()<>\\[\\]:;@\\\\,\"]"), quoted("^\"([^\"\\\\]|\\\\.)*\"$");
    const QString encoded = encodedName(name, end);
    if (!encoded.contains(special) || quoted.match(encoded.trimmed()).hasMatch()) return encoded;
    return '"' + QString(encoded).replace('\\', "\\\\").replace('"', "\\\"") + '"';
}

struct Recipients {
    QString header;
    QStringList addresses;
    bool hidden = false;
};

Recipients readRecipients(const QString &records, bool copies) {
    Recipients list;
    QStringList entries;
    for (const QString &record : records.split(';')) {
        if (record.size() <= (copies ? 0 : 5)) continue;
        const QVector<Address> people = readAddresses(record);
        if (people.isEmpty() || people[0].address.endsWith(noAddress, Qt::CaseInsensitive))
            throw Failure(QString("The recipient \"%1\" has no email address.").arg(record));
        if (copies && people[0].address.compare(HiddenRecipients, Qt::CaseInsensitive) == 0) {
            list.hidden = true;
            continue;
        }
        const QString address = safeAddress(people[0].address), name = phrase(people[0].name, "?= ");
        entries << (copies ? name.trimmed() : name) + " <" + address + '>';
        list.addresses << address.toLower();
    }
    list.header = entries.join(',');
    return list;
}

QString messageID(int moID, const QString &sender) {
    const QStringList parts = sender.split('@');
    if (parts.size() < 2) throw Failure(QString("The sender \"%1\" is no email address.").arg(sender));
    using namespace std::chrono;
    const qint64 now = duration_cast<microseconds>(system_clock::now().time_since_epoch()).count();
    const int fraction = int(now % 1000000);
    return QString("<KavettaMail_%1_%2%3@%4>")
        .arg(moID)
        .arg(QLocale::c().toString(QDateTime::fromSecsSinceEpoch(now / 1000000), "yyyyMMddHHmmss"),
             fraction ? QString("%1").arg(fraction, 6, 10, QChar('0')) : QString(), encodedDomain(parts[1]));
}

// "image/png" of the stored format "image/png,png,503,1"
QString mediaType(const QString &format) {
    static const QRegularExpression type("^\\s*([\\w.+-]+)\\s*/\\s*([\\w.+-]+)");
    const auto match = type.match(format);
    return match.hasMatch() ? match.captured(1) + '/' + match.captured(2) : QString("application/octet-stream");
}

// Other calendar programs offer their buttons for an invitation only when its part tells the method, too.
QString calendarType(const QByteArray &calendar) {
    static const QRegularExpression line("^METHOD:([A-Z]+)\\s*$", QRegularExpression::MultilineOption);
    const QString method = line.match(QString::fromUtf8(calendar)).captured(1);
    return "text/calendar; charset=utf-8" + (method.isEmpty() ? QString() : "; method=" + method);
}

bool isShownImage(const QString &type) {
    return QString(".bmp.gif.jpg.jpeg.png.tif.tiff").contains(type.section('/', 1));
}

// Other computers know a file by its ending, which renamed ones have lost, and screenshots never had. Texts have many
// endings, or none.
QString attachedName(const Row &file) {
    static const QRegularExpression own("\\.(?=\\w*[A-Za-z])\\w{1,10}$");  // not the year of a date
    const QString name = file["binDisplayName"].toString(), format = file["binFormatType"].toString();
    if (name.contains(own) || format.contains(",bmark,")) return name;
    const QString known = format.startsWith("text/plain") ? QString() : format,
                  ending = fileEnding(known, file["binOrgFileName"].toString(), {});
    const bool isThere = (name + '.').contains(ending + '.', Qt::CaseInsensitive);  // as in "backup.zip.001"
    return ending == ".bin" || isThere ? name : name + ending;
}

void attachFiles(Database &db, int moID, const QVector<int> &shown, MimePart &mail) {
    const char columns[] = "select binID, binDisplayName, binOrgFileName, binFormatType, binData from binObj where ";
    for (const Row &row : db.rows(QString(columns) + "binBelongsToID = :id", {{"id", moID}})) {
        const QString type = mediaType(row["binFormatType"].toString());
        // A package is known by its ending when it comes back from another mail program.
        QString name = attachedName(row);
        const QString ending = "._kvpackage";
        if (type == "kavetta/package" && !name.endsWith(ending)) name += ending;
        if (!shown.contains(row["binID"].toInt()) || !isShownImage(type))
            mail.parts << filePart(type == "text/calendar" ? calendarType(row["binData"].toByteArray()) : type,
                                   row["binData"].toByteArray(), name);
    }
    for (const int id : shown) {
        // What belongs to others was not meant to go along.
        const Row row =
            db.row(QString(columns) + "binID = :id and binBelongsToID = :mail limit 1", {{"id", id}, {"mail", moID}});
        if (row.isEmpty()) continue;
        const QString type = mediaType(row["binFormatType"].toString());
        if (!isShownImage(type)) continue;
        MimePart image =
            filePart("image/" + type.section('/', 1), row["binData"].toByteArray(), attachedName(row), "inline");
        mail.parts << image.add("Content-ID", '<' + row["binID"].toString() + '>');
    }
    for (const Row &row : db.rows("select toDisplayName, toOrgFileName, toFormat, toData from TrackObj "
                                  "where toBelongsToID = :id",
                                  {{"id", moID}})) {
        const QString type = mediaType(row["toFormat"].toString()), name = row["toDisplayName"].toString();
        if (!row["toFormat"].toString().contains("audio")) {
            mail.parts << filePart(type, row["toData"].toByteArray(), name);
            continue;
        }
        // The recipient gets the file's name, not the folders where it lay on this computer.
        QString file = row["toOrgFileName"].toString().section(QRegularExpression("[/\\\\]"), -1);
        if (const QString ending = '.' + file.section('.', -1); file.startsWith("_tmpKV_"))  // it came from a web page
            file = name.endsWith(ending) ? name : name + ending;
        MimePart track = filePart("audio/" + type.section('/', 1), row["toData"].toByteArray(), file);
        mail.parts << track.add("Content-Type", type + "; " + parameter("name", name));
    }
}

// Most mail programs show no picture that stands in the page itself, as those of some web pages do.
QString withPicturesBeside(const QString &html, QVector<MimePart> &pictures) {
    static const QRegularExpression picture("(?<= src=\")data:image/([\\w.+-]+);base64,([^\"]*+)");
    QString page;
    int copied = 0;
    for (auto found = picture.globalMatch(html); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        const QString type = match.captured(1), name = QString("picture%1").arg(pictures.size() + 1);
        const QByteArray data = QByteArray::fromPercentEncoding(match.capturedRef(2).toLatin1());
        pictures << filePart("image/" + type, QByteArray::fromBase64(data), name + '.' + type.section('+', 0, 0),
                             "inline")
                        .add("Content-ID", '<' + name + '>');
        page += html.midRef(copied, match.capturedStart() - copied) + "cid:" + name;
        copied = match.capturedEnd();
    }
    return page + html.midRef(copied);
}

}  // namespace

Outgoing composeMail(Database &db, int moID, const Account &account) {
    const Row row = db.row(
        "select moToList, moCcList, moSubject, moTextBody, moHTMLBody, moSendByID from MailObj "
        "where moID = :id",
        {{"id", moID}});
    const Recipients to = readRecipients(row["moToList"].toString(), false),
                     copies = readRecipients(row["moCcList"].toString(), true);
    const QString address = safeAddress(account.address);
    const QString sender = phrase(account.nickName, "?=") + '<' + address + '>';
    QVector<MimePart> pictures;
    const QString html = mailHtml(withPicturesBeside(row["moHTMLBody"].toString(), pictures));

    MimePart mail = multipart("mixed");
    mail.preamble = "KavettaMail";
    mail.add("Subject", encodedName(row["moSubject"].toString()))
        .add("From", sender)
        .add("To", copies.hidden ? sender : to.header)
        .add("Cc", copies.hidden ? sender : copies.header)
        .add("Message-ID", messageID(moID, row["moSendByID"].toString()))
        .add("Reply-To", sender)
        .add("Date", QDateTime::currentDateTime().toString(Qt::RFC2822Date));
    MimePart texts = multipart("alternative");
    texts.parts << textPart("plain", row["moTextBody"].toString()) << textPart("html", html);
    mail.parts << texts;
    mail.parts += pictures;
    attachFiles(db, moID, namedIn(html), mail);
    QStringList recipients = to.addresses + copies.addresses;
    recipients.removeDuplicates();
    return {address, recipients, mail.toBytes()};
}

QString mailHtml(QString html) {
    html.replace("qrichtext", "Kavetta")
        .replace("font-size:small;", "font-size:9pt;")
        .replace("font-size:medium;", "font-size:10pt;")
        .replace("font-size:large;", "font-size:12pt;")
        .remove("-qt-paragraph-type:empty;")
        .replace("margin-top:12px; margin-bottom:12px;", "margin-top:0px; margin-bottom:0px;");

    // Other computers have other fonts. The mark keeps a new declaration from being found again.
    const QString proportional = "font-family:'DejaVu Sans', Verdana, 'Sans Serif', Sans-Serif";
    const QString monospace = "_KVtmp-family:Monospace, Menlo, Monaco, 'DejaVU Sans Mono', Courier";
    static const QRegularExpression declarationEnd("[;\">]"), fixed("Courier|Mono|Fixed|Console");
    for (int start = 1; (start = html.indexOf("font-family:", start)) >= 0;) {
        const int end = html.indexOf(declarationEnd, start + 2);
        if (end < 0) break;
        const QString declaration = html.mid(start, end - start);
        if (declaration != proportional)
            html.replace(declaration, declaration.contains(fixed) ? monospace : proportional);
        start = end;
    }
    return html.replace("_KVtmp-family:", "font-family:").remove("-qt-").replace("font-weight:680", "font-weight:bold");
}
