#pragma once

#include <QDateTime>
#include <QString>

class QUrl;

// Mails, packages, web pages and files bring names of any length and with any letters, and each passes here where it
// enters. On one line, cut where nobody reads on, and without the marks that turn what follows around: in
// "photo[mark]fdp.sh" they make it read "photohs.pdf".
QString cutName(const QString &name);
inline constexpr int longestName = 1000;
// What nobody named can still be seen, found and clicked.
inline QString named(const QString &name) { return name.isEmpty() ? "Untitled" : name; }

// What the tree says before the name of an answer. Its files do without.
inline const QString unsentSign = "OUT: ", sentSign = "SENT: ";
QString withoutSign(const QString &name);

// Anybody can call himself what he likes, so the name of somebody whom the user doesn't know never stands alone:
// "Ben <ben@example.org>". It can't hide the address, nor pretend another one.
QString withAddress(const QString &name, const QString &address);

// The name of the site, or how it is encoded when letters of other scripts could pretend another one
QString shownSite(const QUrl &address);

QString FileSanatize(const QString &xData);  // safe as a part of a file name
QString NameSanatize(const QString &xData);  // safe as a display name
QString asInNames(const QString &words);     // "Mum's" is "Mum_s" there
QString onOneLine(const QString &text);      // as a person typed it, but for what cutName() takes out

// As people sort: apple, Äpfel, Track 2, track 10, Zebra
bool goesBefore(const QString &name, const QString &other);

// The name of a file for other programs and for the user's folders: never a hidden one, with the ending where it lacks
// it ("Photo.JPG" has ".jpg"), and no longer than file systems take.
QString fileName(const QString &name, const QString &ending = {});
// In a folder, which ends with a separator, under the next number where the name is taken: "photo 2.jpg"
QString freePath(const QString &folder, const QString &fileName);

bool isMonospace(const QString &fontFamily);  // by its name

// The time of day in UTC as "hhmm", from the local time and its offset (2, 0 for two hours ahead of UTC). With the
// offsets negated it leads back to the local time.
QString CUTTime(int tzHour, int tzMinute, int CUTHourOffset, int CUTMinuteOffset);

QString withLatinDigits(QString text);  // "۲۰۲۷" is 2027

// "2014_Mar_07_09:05", the form of all stored dates, in English on every machine.
QString timeStamp(const QDateTime &time = QDateTime::currentDateTime());
