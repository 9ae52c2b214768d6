/*
 * Names the temporary files that stored media are played from, and finds the first station in a
 * list. Lists are searched with patterns instead of being parsed, so that a sloppy one still
 * yields its address. What the patterns of a format find must pass isOnTheWeb, or the station
 * comes back without an address.
 */
#include "media/records.h"

#include <QRegularExpression>

#include "core/names.h"

namespace {

// What the brackets of the pattern hold; empty when the text has no such place.
QString found(const QString &text, const QString &pattern) {
    // Without a match captured(1) is empty, so callers need no check of their own. The dot also
    // matches line ends, which lets a title run over several lines.
    const QRegularExpression place(
        pattern, QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    return place.match(text).captured(1).trimmed();
}

// The ampersand comes last: "&amp;lt;" has to become "&lt;" and not "<".
QString unescaped(QString xml) {
    return xml.replace("&lt;", "<")
        .replace("&gt;", ">")
        .replace("&quot;", "\"")
        .replace("&apos;", "'")
        .replace("&amp;", "&");
}

}  // namespace

// The extension is the second part of the format between commas: "a,.mp3,b" gives ".mp3". Whatever
// is neither letter nor digit is dropped from it, separators of folders included.
QString playFileName(int DBID, const QString &name, const QString &format) {
    QString extension = format.section(',', 1, 1);
    extension = '.' + extension.remove(QRegularExpression("[^A-Za-z0-9]"));
    QString file = QString("_tmpKV_NowPlaying_%1_%2").arg(DBID).arg(FileSanatize(name));
    file.replace(' ', '_');
    // The characters of the extension go from the end, which takes the extension off that many names have.
    for (const QString &characters : {extension.toLower(), extension.toUpper()})
        while (characters.contains(file.back())) file.chop(1);
    // With ".mp3", "_tmpKV_NowPlaying_7_song.mp3" has lost "3", "p", "m" and "." by now and gets
    // the extension back once. The loop can't eat the identifier or empty the name, as no
    // extension holds an underscore.
    return fileName(file, extension);
}

bool isOnTheWeb(const QString &address) {
    // A host has to follow the two slashes, so a third slash, as in the address of a local file,
    // doesn't match.
    static const QRegularExpression web("^(https?|ftp|icyx?|mms[a-z]*|rtmp[a-z]*|rtsp[a-z]*)://[^/]",
                                        QRegularExpression::CaseInsensitiveOption);
    return address.contains(web);
}

Station readStationList(const QByteArray &list, const QString &format) {
    // Bytes that are no UTF-8 are dropped. A name in another encoding loses some letters, and the
    // rest of the list stays readable.
    QString text = QString::fromUtf8(list).remove(QChar::ReplacementCharacter);
    // Some lists are nothing but an address, whatever their format says. It then serves as the
    // name too.
    if (const QString address = found(text, "^(https?://[^\\n]*)"); !address.isEmpty()) return {address, address};

    Station station;
    if (format.contains("pls")) {
        // The \b keeps "title10" from passing for the first title.
        station.name = found(text, "title1\\b\\s*=?([^\\n]*)");
        station.address = found(text, "file1\\b\\s*=?\\s*\"?([^\\n\"]*)");
    } else if (format.contains("asx") || format.contains("wax")) {
        station.name = unescaped(found(text, "<title>(.*?)(</title>|$)"));
        // The (?| gives its three alternatives, with double, single or no quotes, the same number,
        // because found() reads only the first capture.
        station.address = unescaped(found(text, "<ref\\s+href\\s*=?\\s*(?|\"([^\">]*)|'([^'>]*)|([^\\s>]*))"));
    } else if (format.contains("m3u") || format.contains("ram")) {
        text.remove(QRegularExpression("^#.*$", QRegularExpression::MultilineOption));  // may name a logo's address
        station.address = found(text, "(https?://[^\\n\"]*)");
        if (station.address.isEmpty() && format.contains("ram")) station.address = found(text, "(rtsp://[^\\n\"]*)");
    } else if (format.contains("xspf")) {
        station.name = unescaped(found(text, "<title>(.*?)(</title>|$)"));
        station.address = unescaped(found(text, "<location>\\s*\"?(.*?)(\"|</location>|$)"));
    }
    const bool hasScheme = station.address.contains("://");  // many leave it out
    if (!isOnTheWeb(hasScheme ? station.address : "http://" + station.address)) station.address.clear();
    if (station.name.isEmpty()) station.name = "Online radio stream";
    return station;
}
