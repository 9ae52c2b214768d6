#pragma once

#include <QDateTime>
#include <QTimeZone>

class Database;

// The user's time zone, as the environment settings tell it: a place and the hours and minutes ahead of UTC.
//
// The numbers decide. Where the place has that offset in summer or in winter, its own offset of the day holds, so that
// an appointment doesn't move when the clocks change.
class Zone {
public:
    Zone() = default;  // UTC
    Zone(const QString &location, int hours, int minutes);
    static Zone of(Database &db);  // the stored settings; without any, those of this computer

    QString offsets() const;  // "5,30", kept with the times that were stored by them

    // Both know the instant and read as the user's clock: date() and time() are local.
    QDateTime at(const QDate &day, const QTime &time) const;
    QDateTime local(const QDateTime &moment) const;

    // A time of day in UTC that belongs to a local day, as appointments are stored
    QDateTime fromStored(const QDate &day, const QTime &utc) const;

private:
    int offset(const QDateTime &utc) const;

    QTimeZone place;  // invalid when only the numbers hold
    int seconds = 0;
};
