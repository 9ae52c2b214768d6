#include "core/references.h"

#include <QRegularExpression>

#include "core/secrets.h"

QStringList ScanForCIDs(const QString &HTMLBody) {
    static const QRegularExpression reference("cid:([0-9]+)\"");
    QStringList CIDList;
    for (auto found = reference.globalMatch(HTMLBody); found.hasNext();) {
        const QString id = found.next().captured(1);
        if (!CIDList.contains(id)) CIDList << id;
    }
    return CIDList;
}

QVector<int> shownIn(const QString &HTMLBody) {
    static const QRegularExpression picture("(?<!href=)\"cid:([0-9]+)\"", QRegularExpression::CaseInsensitiveOption);
    QVector<int> shown;
    for (auto found = picture.globalMatch(HTMLBody); found.hasNext();) {
        const int id = found.next().capturedRef(1).toInt();
        if (!shown.contains(id)) shown << id;
    }
    return shown;
}

QString rewriteReferences(const QString &HTMLBody, const QHash<int, int> &newIDs) {
    static const QRegularExpression reference("(?<=[\"'(=])cid:([1-9][0-9]*)");  // no word of the text
    QString rewritten;
    int copied = 0;
    for (auto found = reference.globalMatch(HTMLBody); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        const auto id = newIDs.constFind(match.capturedRef(1).toInt());
        if (id == newIDs.constEnd()) continue;
        rewritten += HTMLBody.midRef(copied, match.capturedStart(1) - copied);
        rewritten += QString::number(*id);
        copied = match.capturedEnd(1);
    }
    return rewritten + HTMLBody.midRef(copied);
}

// Of one tag, or of all that a closed text names
static QString withoutOthers(const QString &tag, const QSet<int> &own) {
    static const QRegularExpression reference("cid:([^\"]*)\"", QRegularExpression::CaseInsensitiveOption);
    QString kept;
    int copied = 0;
    for (auto found = reference.globalMatch(tag); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        const int id = match.capturedRef(1).toInt();
        if (own.contains(id) && match.capturedRef() == "cid:" + QString::number(id) + '"') continue;
        kept += tag.midRef(copied, match.capturedStart() - copied);
        copied = match.capturedEnd() - 1;
    }
    return kept + tag.midRef(copied);
}

QString keepReferences(const QString &HTMLBody, const QSet<int> &own) {
    if (HTMLBody.startsWith(Encrypt::mark)) return withoutOthers(HTMLBody, own);  // they stand in front of the message
    // With its values, which may hold ">". Words can hold "cid:" too, and stay as they are.
    static const QRegularExpression tag("<(?:[^\"<>]++|\"[^\"]*+(?:\"|$))*+(?:>|$)"), nothing("<img src=\"\"[^>]*>");
    static const QRegularExpression deadLink("^<a [^>]*href=\"\""),
        lookOfLinks(" ?\\b(?:text-decoration: ?underline|color: ?#[0-9a-f]+);");
    QString kept;
    int copied = 0;
    bool isDead = false;  // the link whose words these are
    for (auto tags = tag.globalMatch(HTMLBody); tags.hasNext();) {
        const QRegularExpressionMatch match = tags.next();
        if (!isDead && !match.capturedRef().contains("cid:", Qt::CaseInsensitive)) continue;
        kept += HTMLBody.midRef(copied, match.capturedStart() - copied);
        copied = match.capturedEnd();
        QString changed = withoutOthers(match.captured(), own);
        if (isDead && changed.startsWith("<span")) changed.remove(lookOfLinks);
        const bool ends = isDead && changed.startsWith("</a"), begins = changed.contains(deadLink);
        if (!ends && !begins) kept += changed;
        isDead = begins || (isDead && !ends);
    }
    return (kept + HTMLBody.midRef(copied)).remove(nothing);
}

QString playlistText(const QVector<PlaylistEntry> &entries) {
    QString text;
    for (const PlaylistEntry &entry : entries)
        text += QString(entry.name).replace(',', ' ').replace(';', ' ') + ',' + entry.kind + ',' +
                QString::number(entry.DBID) + ';';
    return text;
}

QVector<PlaylistEntry> readPlaylist(const QString &text) {
    QVector<PlaylistEntry> entries;
    for (const QString &piece : text.split(';')) {
        const QStringList fields = piece.split(',');
        if (fields.size() == 1) continue;  // the end, or the placeholder of a new playlist
        if (fields.size() != 3) break;
        entries << PlaylistEntry{fields[0], fields[1], fields[2].toInt()};
    }
    return entries;
}
