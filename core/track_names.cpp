#include "core/track_names.h"

#include <QRegularExpression>
#include <algorithm>
#include <cstdio>

namespace KavettaL1 {

namespace {

// Dots at the start of a file's name begin no extension.
QString withoutExtension(const QString &path) {
    int name = std::max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1;
    while (name < path.size() && path[name] == '.') ++name;
    const int dot = path.lastIndexOf('.');
    return dot > name ? path.left(dot) : path;
}

}  // namespace

bool has_chars(const QString &raw, const QString &bad_chars) {
    return std::any_of(bad_chars.begin(), bad_chars.end(), [&](QChar c) { return raw.contains(c); });
}

bool has_chars(const QString &raw, const QStringList &bad_chars) {
    return std::any_of(bad_chars.begin(), bad_chars.end(), [&](const QString &s) { return raw.contains(s); });
}

QString replace_illegal_chars(const QString &raw) {
    QString name = raw;
    for (QChar &c : name)
        if (illegal_chars.contains(c)) c = '_';
    return name;
}

void asci(const QStringList &texts) {
    QByteArray line;
    for (int i = 0; i < texts.size(); ++i) {
        // A text that ends its line, or in a tab, needs no blank behind it.
        if (i > 0 && !texts[i - 1].contains(QRegularExpression("[\\t\\n\\v\\f\\r]\\z"))) line += ' ';
        for (uint c : texts[i].toUcs4()) line += c < 128 ? QByteArray(1, char(c)) : "&#" + QByteArray::number(c) + ";";
    }
    std::puts(line.constData());
}

bool is_dupe(const QString &oldmp3, const QString &newmp3) {
    return withoutExtension(oldmp3).toLower().startsWith(withoutExtension(newmp3).toLower());
}

QPair<QString, QVariant> parse_index(const QString &f) {
    static const QRegularExpression indexed("(?<name>.+)\\[(?<index>\\d+?)\\]$");
    const auto match = indexed.match(f);
    if (!match.hasMatch()) return {f, 0};
    return {match.captured("name"), match.captured("index")};
}

}  // namespace KavettaL1
