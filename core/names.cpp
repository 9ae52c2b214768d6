/*
 * Brings names from outside into a form that can be shown, sorted or given to a file, and holds
 * small helpers for times, digits and fonts. cutName() is the base: onOneLine() trims around it,
 * FileSanatize() and NameSanatize() replace letters in what that gives, and fileName() builds on
 * the former. Mail addresses go from withAddress() through withShownSite() to shownSite(). The
 * functions change nothing outside themselves, so their order of calls is free.
 */
#include "core/names.h"

#include <QCollator>
#include <QRegularExpression>
#include <QFileInfo>
#include <QLocale>
#include <QUrl>
#include <algorithm>

#include "core/formats.h"

namespace {

// One letter takes the place of one, so the length stays as cutName() left it.
QString replaced(QString text, const char *characters) {
    for (const char *c = characters; *c; ++c) text.replace(QLatin1Char(*c), QLatin1Char('_'));
    return text;
}

bool turns(QChar c) { return (c >= 0x202a && c <= 0x202e) || (c >= 0x2066 && c <= 0x2069); }
// A tab may stay; a line end counts as a control and becomes a blank in cutName().
bool controls(QChar c) { return (c < 0x20 && c != '\t') || c == 0x7f; }

// The ending with its dot; empty for a name without one
QString endingOf(const QString &name) {
    // A dot at the start makes no ending, so ".profile" has none, and "a.tar.gz" has ".gz". More
    // than 16 letters with the dot are taken for a part of the name.
    const int dot = name.lastIndexOf('.');
    return dot > 0 && name.size() - dot <= 16 ? name.mid(dot) : QString();
}

}  // namespace

QString cutName(const QString &name) {
    QString cut = name.left(longestName);
    // The cut may fall between the two halves of a letter beyond 16 bits; half a letter would be
    // invalid text.
    if (name.size() > longestName && cut.at(cut.size() - 1).isHighSurrogate()) cut.chop(1);
    const auto isOdd = [](QChar c) { return turns(c) || controls(c); };
    if (std::none_of(cut.cbegin(), cut.cend(), isOdd)) return cut;
    // Marks of direction go without a trace, but controls leave a blank, so that "a\nb" becomes "a
    // b" and not "ab".
    cut.resize(int(std::remove_if(cut.begin(), cut.end(), turns) - cut.begin()));
    std::replace_if(cut.begin(), cut.end(), controls, QChar(' '));
    return cut;
}

QString shownSite(const QUrl &address) {
    static const QRegularExpression latin("[a-z]", QRegularExpression::CaseInsensitiveOption),
        looksLatin("[\\x{250}-\\x{2af}\\p{Cyrillic}\\p{Greek}\\p{Armenian}\\p{Cherokee}\\p{Coptic}\\p{Lisu}]",
                   QRegularExpression::UseUnicodePropertiesOption);
    QString site = address.host();
    // The whole host is looked at, with its last part: a Greek name below ".com" has letters of
    // both scripts and is shown encoded.
    if (site.contains(looksLatin) && site.contains(latin)) site = address.host(QUrl::FullyEncoded);
    constexpr int most = 60;  // the end of a long name tells whose site it is
    return site.size() > most ? QChar(0x2026) + site.right(most) : site;
}

// Of a mail address
static QString withShownSite(const QString &address) {
    const auto isPlain = [](QChar c) { return c < 0x80; };
    if (std::all_of(address.begin(), address.end(), isPlain)) return address;
    // Without an "@" this is 0, and the whole text is treated as a site. One that QUrl refuses as
    // a host leaves the address empty and is shown percent-encoded.
    const int at = address.lastIndexOf('@') + 1;
    QUrl site;
    site.setHost(address.mid(at));
    return address.left(at) + (site.isEmpty() ? QUrl::toPercentEncoding(address.mid(at)) : shownSite(site));
}

QString withoutSign(const QString &name) {
    for (const QString &sign : {unsentSign, sentSign})
        if (name.startsWith(sign)) return name.mid(sign.size());
    return name;
}

QString withAddress(const QString &name, const QString &address) {
    // Blanks in all their forms, also those that count as letters
    static const QRegularExpression odd("[\\p{C}\\p{Z}\\s<>\\x{115f}\\x{1160}\\x{2800}\\x{3164}\\x{ffa0}]+",
                                        QRegularExpression::UseUnicodePropertiesOption);
    constexpr int mostOfName = 30, mostOfAddress = 60;
    // Angle brackets go from both parts, so the only ones in the result are those set below.
    // Blanks in a name shrink to one, those in an address vanish.
    QString shown = QString(name).replace(odd, " ").trimmed(), place = QString(address).remove(odd);
    // Compared before the site is encoded and both are cut, or a name that just repeats the
    // address would no longer match it.
    if (shown.compare(place, Qt::CaseInsensitive) == 0) shown.clear();
    place = withShownSite(place);
    if (shown.size() > mostOfName) shown = shown.left(mostOfName) + QChar(0x2026);
    if (place.size() > mostOfAddress) place = QChar(0x2026) + place.right(mostOfAddress);  // its end tells whose it is
    return shown.isEmpty() ? place : shown + " <" + place + '>';
}

// Trimmed first, so that blanks in front don't use up the length, and again because the cut or a
// replaced control can leave a blank at the end.
QString onOneLine(const QString &text) { return cutName(text.trimmed()).trimmed(); }

QString FileSanatize(const QString &xData) { return replaced(onOneLine(xData), ",<>*;:|&$%()[]{}\\/'\""); }

QString NameSanatize(const QString &xData) { return asInNames(onOneLine(xData)); }

QString asInNames(const QString &words) { return replaced(words, "*;'\""); }

// Building a collator is costly for a sort, so each thread keeps its own; a locale set after its
// first call has no effect there. Names that compare as equal give false both ways, as std::sort
// demands.
bool goesBefore(const QString &name, const QString &other) {
    thread_local const QCollator people = [] {
        const QLocale locale;
        QCollator collator(locale.language() == QLocale::C ? QLocale(QLocale::English) : locale);  // it knows no people
        collator.setNumericMode(true);
        collator.setCaseSensitivity(Qt::CaseInsensitive);
        return collator;
    }();
    return people.compare(name, other) < 0;
}

QString fileName(const QString &name, const QString &ending) {
    QString base = FileSanatize(name);
    while (base.startsWith('.')) base.remove(0, 1);
    if (base.isEmpty()) base = "Unnamed";
    QString last = endingOf(base);
    const auto kindOf = [](const QString &ending) { return GetFormatType(ending.mid(1)).FileExt; };
    // An empty ending counts as present, so the name keeps its own. "Photo.JPG" with ".jpg" is
    // split into "Photo" and ".JPG" and joined again unchanged; "Photo" gets ".jpg".
    const bool hasIt =
        base.endsWith(ending, Qt::CaseInsensitive) || (!last.isEmpty() && kindOf(last) == kindOf(ending));
    if (!hasIt) last = ending.left(16);
    if (hasIt) base.chop(last.size());
    // File systems count bytes: a Chinese letter takes three in UTF-8, so 66 of them fit. The
    // ending is set apart by now and isn't shortened.
    while (base.toUtf8().size() > 200) {  // of 255, as numbers and marks may come to it
        base.chop(1);
        if (base.at(base.size() - 1).isHighSurrogate()) base.chop(1);
    }
    // SQLite would bring what is in such a file into the database that lies beside it.
    static const QRegularExpression ofDatabase("-(journal|wal|shm)$", QRegularExpression::CaseInsensitiveOption);
    // Done on the joined name, since the mark can be part of the ending: "x.db-wal" becomes
    // "x.db_wal".
    return QString(base + last).replace(ofDatabase, "_\\1");
}

// Creates nothing, so the path is free just at the moment of the test. The number goes before the
// ending, which keeps the file's type.
QString freePath(const QString &folder, const QString &fileName) {
    const QString ending = endingOf(fileName), base = folder + fileName.chopped(ending.size());
    QString path = folder + fileName;
    for (int i = 2; QFileInfo::exists(path); ++i) path = QString("%1 %2%3").arg(base).arg(i).arg(ending);
    return path;
}

QString CUTTime(int tzHour, int tzMinute, int CUTHourOffset, int CUTMinuteOffset) {
    const int day = 24 * 60;
    // The remainder of a negative number is negative in C++, so a day is added below. 01:30 at two
    // hours ahead gives -30, then 1410, which is "2330". Hours and minutes of an offset need the
    // same sign.
    const int minutes = ((tzHour - CUTHourOffset) * 60 + tzMinute - CUTMinuteOffset) % day;
    const int inDay = (minutes + day) % day;
    return QString("%1%2").arg(inDay / 60, 2, 10, QChar('0')).arg(inDay % 60, 2, 10, QChar('0'));
}

// Works for the decimal digits of any script; other letters stay as they are.
QString withLatinDigits(QString text) {
    for (QChar &sign : text)
        if (sign.isDigit()) sign = QChar('0' + sign.digitValue());
    return text;
}

QString timeStamp(const QDateTime &time) { return QLocale::c().toString(time, "yyyy_MMM_dd_HH:mm"); }

bool isMonospace(const QString &fontFamily) {
    for (const char *word :
         {"mono", "menlo", "monaco", "osaka", "pcmyung", "courier", "console", "consolas", "typewriter"})
        if (fontFamily.contains(QLatin1String(word), Qt::CaseInsensitive)) return true;
    return false;
}
