#pragma once

#include <QDateTime>
#include <QString>

QString FileSanatize(const QString &xData);  // safe as a file name
QString NameSanatize(const QString &xData);  // safe as a display name

// A mark in "photo[mark]fdp.sh" would turn the rest around, so that it reads "photohs.pdf".
QString withoutTurns(QString name);

// File systems take names of 255 bytes at most, mail subjects are longer. Shortens the part before the extension.
QString shortFileName(const QString &name);

bool isMonospace(const QString &fontFamily);  // by its name

// The time of day in UTC as "hhmm", from the local time and its offset (2, 0 for two hours ahead of UTC). With the
// offsets negated it leads back to the local time.
QString CUTTime(int tzHour, int tzMinute, int CUTHourOffset, int CUTMinuteOffset);

// "2014_Mar_07_09:05", the form of all stored dates, in English on every machine.
QString timeStamp(const QDateTime &time = QDateTime::currentDateTime());
