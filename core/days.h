#pragma once

#include "core/time_item.h"

// What becomes of the days of an appointment when the user changes it. Nothing here knows a database.
//
// The row of the first day holds the whole: when it starts, when it ends, all words. What a further day holds follows
// from the whole and its date. Where it holds something else, the user has changed that day alone, and it is his own.
//
//   The user                        The whole         Days like the whole               His own days
//   ------------------------------  ----------------  --------------------------------  ------------------------------
//   changes its words or hours      changes           change                            change where they were like it
//   moves it                        moves             move along                        stay; another takes their place
//   makes it longer or shorter      does so           stay; some are added or left      stay
//   opens a further day, and there
//   - changes words or hours        stays             stay                              that day is one from now on
//   - types another date            moves as far      move along                        stay, but that day moves along
//   - makes it longer               reaches that far  stay; some are added              stay
//   deletes a day                   ends earlier if   stay; the deleted one stays away  stay
//                                   it was the last   until all of it moves or ends there
//
// A night that ends on the next morning, earlier in the day than it began, makes no day longer: it belongs to its
// hours. An own day that lies outside of the whole is on its own: no date or word goes from one to the other.
//
// Wherever a new name is typed, all days get it that bore the old one together with the whole. Typed with other hours
// for a further day, it is that day's alone.

// From when to when something lasts, on the clock of a place
struct Times {
    QDateTime starts, ends;
    Zone place;

    bool operator==(const Times &other) const { return starts == other.starts && ends == other.ends; }
    bool operator!=(const Times &other) const { return !(*this == other); }
    QDate first() const { return starts.date(); }
    QDate last() const;
    bool covers(const QDate &day) const { return first() <= day && day <= last(); }
    Times on(const QDate &day) const;  // that day alone
    Times later(qint64 days) const;    // at the same hours
    Times in(const Zone &other) const { return {other.local(starts), other.local(ends), other}; }
};
Times timesOf(const TimeItem &item);

constexpr int mostDays = 366;  // longer items stand in the tree once

struct Plan {
    QVector<TimeItem> rows;  // as they are to be stored, the whole in front; new ones have no timID
    QVector<TimeItem> left;  // days that it no longer covers, and that hold nothing of their own
    int changed;             // the identifier of what the user has changed: the day that was shown, or the whole
};
// The stored days have the whole in front. One of them was shown on the user's clock, and he has typed this instead.
Plan planDays(const QVector<TimeItem> &stored, const TimeItem &shown, const TimeItem &typed);
// The whole, before a further day is deleted. It ends where its last remaining day does.
TimeItem withoutDay(const QVector<TimeItem> &stored, int deleted);

// The name behind the date, where it is the old one
QString renamed(const QString &subject, const QString &oldName, const QString &newName);
