/*
 * Finds, renumbers and removes the objects that a stored text names, and turns playlists into text
 * and back. A readable text goes through referencesIn() and writtenAnew(). Of an encrypted one
 * only the remarks in its head are used, which withRemarks() visits and rewrites.
 */
#include "core/references.h"

#include <QRegularExpression>
#include <QSet>

#include "core/secrets.h"

static bool isEncrypted(const QString &stored) { return stored.startsWith(QLatin1String(Encrypt::mark)); }

// Gives what is told of the object in a remark: its number, or nothing.
static QString withRemarks(const QString &encrypted, const std::function<int(int id)> &change) {
    // What surrounds the number is looked at but not matched, so only "cid:12" is replaced. An
    // empty remark matches too and counts as 0.
    static const QRegularExpression remark("(?<=\nComment: \")(?:cid:([0-9]+))?(?=\")");
    // Without a blank line this is -1, and left(-1) takes the whole text as head.
    const int end = encrypted.indexOf("\n\n");  // the message begins there
    const QString head = encrypted.left(end);
    QString changed;
    int copied = 0;
    for (auto remarks = remark.globalMatch(head); remarks.hasNext();) {
        const QRegularExpressionMatch match = remarks.next();
        const int id = change(match.capturedRef(1).toInt());
        changed += head.midRef(copied, match.capturedStart() - copied);
        // A number of 0 leaves the remark empty but in place, so the order of the others still
        // holds.
        if (id > 0) changed += "cid:" + QString::number(id);
        copied = match.capturedEnd();
    }
    return changed + encrypted.midRef(copied);
}

// Only visits the remarks; the text written on the way is dropped.
QVector<int> remarkedIn(const QString &encrypted) {
    QVector<int> ids;
    withRemarks(encrypted, [&](int id) {
        ids << id;
        return id;
    });
    return ids;
}

// The remark goes behind the first line. Marking a text twice changes nothing.
QString markedAsForeign(QString text) {
    const int line = text.indexOf('\n');
    const bool isMarked = !isEncrypted(text) || line < 0 || text.midRef(line).startsWith(foreignRemark);
    return isMarked ? text : text.insert(line, foreignRemark);
}

static QVector<int> idsIn(const QString &stored, bool withLinks) {
    QVector<int> ids;
    // 0 stands for no object, so it counts as seen from the start.
    QSet<int> known = {0};
    const auto add = [&](int id) {
        if (!known.contains(id)) ids << id;
        known << id;
    };
    if (isEncrypted(stored))
        for (const int id : remarkedIn(stored)) add(id);
    else
        for (const Reference &reference : referencesIn(stored))
            if (withLinks || !reference.isLink) add(reference.id());
    return ids;
}

QVector<int> shownIn(const QString &stored) { return idsIn(stored, false); }
QVector<int> namedIn(const QString &stored) { return idsIn(stored, true); }

QString renumbered(const QString &stored, const QHash<int, int> &newIDs, Others others) {
    // With {12: 40}, 12 becomes 40 either way; 13 stays 13 with Stay and becomes 0 with Go.
    const auto newID = [&](int id) { return id > 0 ? newIDs.value(id, others == Others::Stay ? id : 0) : 0; };
    if (isEncrypted(stored)) return withRemarks(stored, newID);
    if (others == Others::Stay) {
        const QVector<int> named = namedIn(stored);
        // When no number changes, the text is given back exactly as it was stored.
        if (std::none_of(named.begin(), named.end(), [&](int id) { return newID(id) != id; })) return stored;
    }
    return writtenAnew(stored, Pictures::Any, [&](const Reference &reference) {
        if (!reference.namesObject() || (others == Others::Stay && !newIDs.contains(reference.id())))
            return reference.text;
        const int id = newID(reference.id());
        return id > 0 ? "cid:" + QString::number(id) : QString();
    });
}

QString withoutObjects(const QString &html, Pictures pictures) {
    return writtenAnew(html, pictures,
                       [](const Reference &reference) { return reference.namesObject() ? QString() : reference.text; });
}

QString playlistText(const QVector<PlaylistEntry> &entries) {
    QString text;
    // Commas and semicolons separate the fields and entries, so those in a name become blanks:
    // "Audio: A;B" is stored as "Audio: A B".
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
        // The entries before a broken one are kept; the rest is dropped.
        if (fields.size() != 3) break;
        entries << PlaylistEntry{fields[0], fields[1], fields[2].toInt()};
    }
    return entries;
}
