#pragma once

#include <QDateTime>
#include <QTimeZone>
#include <optional>

class Database;

// The user's time zone, as the environment settings tell it: a place and the hours and minutes ahead of UTC.
//
// The numbers decide. Where the place has that offset in summer or in winter, its own offset of the day holds, so that
// an appointment doesn't move when the clocks change.
class Zone {
public:
    Zone() = default;  // UTC
    Zone(const QString &location, int hours, int minutes);
    static Zone here();            // this computer's
    static Zone of(Database &db);  // the stored settings; without any, those of this computer
    static QString locationIn(Database &db);
    // How many minutes a place is ahead of UTC today; nothing when nobody knows it. This computer's can be a rule, such
    // as "CET-1CEST".
    static std::optional<int> minutesAt(const QString &location);

    bool hasClockOf(const Zone &other) const;  // in summer and in winter

    // As it is kept with the times that were stored by it: "1,0,Europe/Berlin", or "5,30," without a place. Two numbers
    // alone are those of an earlier version.
    QString name() const;
    // The zone of such a name. Older ones lack the place: it is this one's if the numbers fit, and this is the zone of
    // times that were stored without any.
    Zone named(const QString &name) const;

    // Both know the instant and read as the user's clock: date() and time() are local.
    QDateTime at(const QDate &day, const QTime &time) const;
    QDateTime local(const QDateTime &moment) const;

    // The time of day in UTC, as appointments are stored with their local day: "0930". Where the clocks go back, a day
    // has some of them twice. The first is "093001" then, of which earlier versions read four digits.
    QString stored(const QDateTime &moment) const;
    QDateTime fromStored(const QDate &day, const QString &stored) const;
    // Earlier versions took the numbers from what the user had typed, also where the clocks had changed by that day.
    QDateTime fromTyped(const QDate &day, const QTime &stored) const;

private:
    void setPlace(const QByteArray &id);
    int offset(const QDateTime &utc) const;
    int offsetIn(int month) const;

    QByteArray place;  // empty when only the numbers hold
    QTimeZone clock;   // of the place; invalid for the rule of this computer, which only its local time follows
    int seconds = 0;
};
