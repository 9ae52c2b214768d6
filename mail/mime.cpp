#include "mail/mime.h"

#include <QRandomGenerator>
#include <QUrl>
#include <algorithm>

#include "mail/message.h"

namespace {

bool isAscii(const QString &text) {
    return std::all_of(text.begin(), text.end(), [](QChar c) { return c.unicode() < 128; });
}

QString onOneLine(QString text) {
    for (QChar &c : text)
        if (c < ' ' || c == QChar(127)) c = ' ';  // a line break could begin another header
    return text;
}

QByteArray base64Lines(const QByteArray &data) {
    const int line = 76;
    const QByteArray text = data.toBase64();
    QByteArray lines;
    lines.reserve(text.size() + text.size() / line * 2 + 2);
    for (int at = 0; at < text.size(); at += line)
        lines.append(text.constData() + at, qMin(line, text.size() - at)).append("\r\n");
    return lines;
}

// A header line, continued on further ones where a blank allows it.
QByteArray folded(QByteArray line) {
    QByteArray lines;
    int start = line.indexOf(' ') + 1;  // what follows the name stays on its line
    while (line.size() > 78) {
        int fold = -1;
        for (int i = start + 1; i < line.size() && (fold < 0 || i <= 78); ++i)
            if (line.at(i) == ' ' && line.at(i - 1) != ' ') fold = i;
        if (fold < 0 || line.mid(fold).trimmed().isEmpty()) break;
        lines += line.left(fold) + "\r\n";
        line.remove(0, fold);
        start = 1;
    }
    return lines + line + "\r\n";
}

}  // namespace

MimePart &MimePart::add(const QByteArray &name, const QString &value) {
    headers.append({name, onOneLine(value).toLatin1()});
    return *this;
}

QByteArray MimePart::toBytes() const {
    QByteArray bytes;
    for (const auto &[name, value] : headers) bytes += folded(name + ": " + value);
    bytes += "\r\n";
    if (boundary.isEmpty()) return bytes + content;
    if (!preamble.isEmpty()) bytes += preamble + "\r\n";
    for (const MimePart &part : parts) bytes += "\r\n--" + boundary + "\r\n" + part.toBytes();
    return bytes + "\r\n--" + boundary + "--\r\n";
}

MimePart multipart(const QByteArray &subtype) {
    MimePart part;
    // The "=_" stands in no base64 text.
    part.boundary = "=_" + QByteArray::number(QRandomGenerator::global()->generate64(), 36);
    part.add("Content-Type", "multipart/" + subtype + "; " + parameter("boundary", part.boundary));
    part.add("MIME-Version", "1.0");
    return part;
}

MimePart textPart(const QByteArray &subtype, const QString &text) {
    MimePart part;
    part.add("Content-Type", "text/" + subtype + "; charset=\"utf-8\"").add("Content-Transfer-Encoding", "base64");
    part.content = base64Lines(text.toUtf8());
    return part;
}

// Some programs save a file under an encoded word with its blank, and nothing opens a "Plan.pdf ". So the name stands
// in front of it once more, as all of today's read it (RFC 2231).
static QString fileNameParameters(const QString &name) {
    const QString plain = parameter("filename", name);
    const QByteArray encoded = onOneLine(name).toUtf8().toPercentEncoding();
    const int longest = 3 * 255;  // of a file's name; mail servers refuse lines of more than 998 bytes
    return encodedName(name) == onOneLine(name) || encoded.size() > longest
               ? plain
               : "filename*=utf-8''" + encoded + "; " + plain;
}

MimePart filePart(const QString &type, const QByteArray &data, const QString &name, const char *disposition) {
    MimePart part;
    part.add("Content-Type", type).add("Content-Transfer-Encoding", "base64");
    part.add("Content-Disposition", disposition + (name.isEmpty() ? QString() : "; " + fileNameParameters(name)));
    part.content = base64Lines(data);
    return part;
}

QString encodedName(const QString &given, const char *end) {
    const QString text = onOneLine(given);
    if (isAscii(text) && decodeHeader(text) == text) return text;
    // Mail servers refuse lines of more than 998 bytes: what doesn't fit into one word becomes several.
    QString words;
    QByteArray word;
    const auto finish = [&] { words += "=?utf-8?B?" + QString::fromLatin1(word.toBase64()) + end; };
    for (const uint letter : text.toUcs4()) {
        const QByteArray bytes = QString::fromUcs4(&letter, 1).toUtf8();
        if (word.size() + bytes.size() > 600) {
            finish();
            if (!words.endsWith(' ')) words += ' ';
            word.clear();
        }
        word += bytes;
    }
    finish();
    return words;
}

QString encodedDomain(const QString &name) { return isAscii(name) ? name : QString::fromLatin1(QUrl::toAce(name)); }

QString parameter(const char *name, const QString &value) {
    QString safe = encodedName(value);
    safe.replace('\\', "\\\\").replace('"', "\\\"");
    return QString("%1=\"%2\"").arg(name, safe);
}
