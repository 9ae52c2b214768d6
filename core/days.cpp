#include "core/days.h"

#include <algorithm>

static const QTime morning(0, 0), lastMinute(23, 59);

QDate Times::last() const { return starts < ends ? ends.addMSecs(-1).date() : first(); }

// A fair is open at the same hours every day. What ends earlier in the day than it started goes on at night.
Times Times::on(const QDate &day) const {
    const auto at = [&](const QTime &from, const QTime &to) {
        return Times{place.at(day, from), place.at(day, to), place};
    };
    if (first() == last() || starts.time() < ends.time()) return at(starts.time(), ends.time());
    const bool endsHere = ends.time() != morning && (day == last() || first().addDays(1) == last());
    return at(day > first() ? morning : starts.time(), endsHere ? ends.time() : lastMinute);
}

Times Times::later(qint64 days) const {
    const auto move = [&](const QDateTime &time) { return place.at(time.date().addDays(days), time.time()); };
    return days ? Times{move(starts), move(ends), place} : *this;
}

Times timesOf(const TimeItem &item) { return Times{item.starts, item.ends, {}}.in(item.place); }

QString renamed(const QString &subject, const QString &oldName, const QString &newName) {
    const QString name = readDatedName(subject).name;
    return name == readDatedName(oldName).name ? subject.chopped(name.size()) + readDatedName(newName).name : subject;
}

namespace {

// What the user writes, on all days or on one alone
constexpr QString TimeItem::*words[] = {&TimeItem::timEntryType, &TimeItem::timStatus, &TimeItem::timLocation,
                                        &TimeItem::timOrganizer, &TimeItem::timToList, &TimeItem::timHTMLBody};

void setTimes(TimeItem &item, const Times &times) {
    const DatedName name = readDatedName(item.timSubject);
    const QDate from = timesOf(item).first(), to = times.first();
    if (name.day == from && from != to) item.timSubject = datedName(to, name.name);
    item.starts = times.starts;
    item.ends = times.ends;
    item.place = times.place;
}

// A user who types other times for a further day says two things: the hours are that day's, the dates are the whole's.
// This takes them apart, and leaves the day on its date.
void takeApart(Times &day, const Times &shown, Times &whole) {
    const QDate date = shown.first();
    if (!whole.covers(date)) return;  // the item has left that day
    // A night that ends on the next morning, earlier in the day than it began, belongs to its day.
    const auto nights = [](const Times &times) {
        const bool endsEarlier = times.ends.time() < times.starts.time();
        return endsEarlier ? times.first().daysTo(times.ends.date()) - 1 : times.first().daysTo(times.last());
    };
    const bool isLonger = nights(day) > nights(shown);
    const qint64 moved = isLonger && day.covers(date) ? 0 : date.daysTo(day.first());
    day = day.later(-moved);
    if (isLonger) {
        // Where only the date is new, the whole keeps its hour: no trip ends at midnight because its middle day does.
        const bool hasNewStart = day.starts.time() != shown.starts.time(),
                   hasNewEnd = day.ends.time() != shown.ends.time();
        whole.ends = qMax(whole.ends, hasNewEnd ? day.ends : whole.later(whole.last().daysTo(day.last())).ends);
        whole.starts = qMin(whole.starts, hasNewStart ? day.starts : day.place.at(day.first(), whole.starts.time()));
        if (day.first() != date) day.starts = shown.starts;
        day.ends = qMax(day.starts, day.last() == date ? day.ends : shown.ends);
    }
    whole = whole.later(moved);
}

// Puts what was typed into the day that was shown, and into the whole. Gives the identifier of the one that was meant.
int enter(QVector<TimeItem> &days, const TimeItem &shown, const TimeItem &typed) {
    TimeItem &whole = days[0];
    TimeItem &day = *std::find_if(days.begin(), days.end(), [&](const TimeItem &d) { return d.timID == shown.timID; });
    const Times now = timesOf(typed), before = timesOf(shown).in(typed.place), all = timesOf(whole).in(typed.place);
    Times hours = now, dates = &day == &whole ? now : all;
    if (&day != &whole) takeApart(hours, before, dates);
    const bool isWhole = &day == &whole || hours != now;  // what is left for the day isn't all that was typed

    // A dinner at the fair has its own hours, and its own name. One day can be called off alone, too.
    const bool hasNewName = calledOff(typed.timSubject, false) != calledOff(shown.timSubject, false);
    if (hasNewName && (isWhole || now == before))
        whole.timSubject = renamed(whole.timSubject, shown.timSubject, typed.timSubject);
    for (const auto word : words) day.*word = typed.*word;
    day.timTextBody = typed.timTextBody;
    day.timSubject = typed.timSubject;
    for (TimeItem *item : {&whole, &day}) {
        item->timSendByID = typed.timSendByID;
        item->timDateSend = typed.timDateSend;
    }

    // Several days stay those that they are at home, whatever the user types on a journey.
    if (dates != all) setTimes(whole, days.size() > 1 ? dates.in(whole.place) : dates);
    if (&day != &whole && hours != before) setTimes(day, hours.in(shown.place));
    return isWhole ? whole.timID : day.timID;
}

// Longer items stand in the tree once.
QVector<QDate> furtherDates(const Times &times) {
    const qint64 count = times.first().daysTo(times.last());
    QVector<QDate> dates;
    for (int day = 1; day <= count && count <= mostDays; ++day) dates << times.first().addDays(day);
    return dates;
}

// What a further day holds that is like the whole
TimeItem dayOf(const TimeItem &whole, const QDate &date) {
    TimeItem day = whole;
    day.timID = 0;
    setTimes(day, timesOf(whole).on(date));
    day.timSubject = datedName(date, readDatedName(whole.timSubject).name);
    return day;
}

// 00:00 to 00:00 is a whole day. Earlier versions stored so the last one of what ends at midnight.
bool hasHoursOf(const TimeItem &like, const Times &day) {
    const Times all = timesOf(like);
    return day == all || (all.ends.time() == lastMinute && day == Times{all.starts, all.starts, {}});
}

bool isLike(const TimeItem &whole, const TimeItem &day) {
    const QDate date = timesOf(day).first();
    return timesOf(whole).covers(date) && hasHoursOf(dayOf(whole, date), timesOf(day)) &&
           readDatedName(day.timSubject).name == readDatedName(whole.timSubject).name &&
           std::all_of(std::begin(words), std::end(words), [&](const auto word) { return day.*word == whole.*word; });
}

// Where the day was like the whole, it is so again.
TimeItem follow(TimeItem day, const TimeItem &before, const TimeItem &now) {
    if (day.timHTMLBody == before.timHTMLBody) day.timTextBody = now.timTextBody;
    for (const auto word : words)
        if (day.*word == before.*word) day.*word = now.*word;
    day.timSubject = renamed(day.timSubject, before.timSubject, now.timSubject);
    day.timSendByID = now.timSendByID;
    day.timDateSend = now.timDateSend;
    const Times hours = timesOf(day), to = timesOf(now), own = hours.later(hours.first().daysTo(to.first()));
    setTimes(day, hasHoursOf(before, hours) || hasHoursOf(now, own) ? to : own);
    return day;
}

}  // namespace

Plan planDays(const QVector<TimeItem> &stored, const TimeItem &shown, const TimeItem &typed) {
    QVector<TimeItem> days = stored;
    const int changed = enter(days, shown, typed);
    const TimeItem before = stored[0], now = days.takeFirst();
    const Times from = timesOf(before), to = timesOf(now);
    const qint64 firstMoved = from.first().daysTo(to.first()), lastMoved = from.last().daysTo(to.last());
    const qint64 moved = firstMoved * lastMoved > 0 ? firstMoved : 0;  // or it has only become longer or shorter
    Plan plan{{now}, {}, changed};
    const auto put = [&](const TimeItem &day, const QDate &date) {
        plan.rows << follow(day, dayOf(before, timesOf(day).first()), dayOf(now, date));
    };

    // The user's own days come first. They keep their dates, but for the one with which he moves all of them.
    const QVector<QDate> dates = furtherDates(to);
    QVector<QDate> free = dates;
    const auto isOwn = [&](const TimeItem &day) { return !isLike(before, day); };
    std::stable_partition(days.begin(), days.end(), isOwn);
    for (const TimeItem &day : qAsConst(days)) {
        const bool isShown = day.timID == shown.timID;
        const QDate date = timesOf(day).first().addDays(isOwn(day) && !isShown ? 0 : moved);
        const bool hasPlace = free.removeOne(date) || (!moved && dates.contains(date));
        if (!hasPlace && !isOwn(day))
            plan.left << day;
        else if (to.covers(date))
            put(day, date);
        else if (isShown)
            plan.rows << day;  // on its own, outside of the whole
    }
    const QVector<QDate> hadRows = furtherDates(from);
    for (const QDate &date : qAsConst(free)) {
        // Without a row, it is one that the user has deleted. It comes back when he moves the whole, or ends it there.
        const bool hadRow = !days.isEmpty() && hadRows.contains(date);
        const bool comesBack = moved || (date == to.last() && date != from.last());
        if (hadRow && !comesBack) continue;
        put(plan.left.isEmpty() ? dayOf(before, from.first()) : plan.left.takeFirst(), date);
    }
    return plan;
}

TimeItem withoutDay(const QVector<TimeItem> &stored, int deleted) {
    TimeItem whole = stored[0];
    const Times times = timesOf(whole);
    QDate last = times.first();
    for (const TimeItem &day : stored) {
        const QDate date = timesOf(day).first();
        if (day.timID != deleted && times.covers(date)) last = qMax(last, date);
        if (day.timID == deleted && date != times.last()) return whole;
    }
    const bool isFair = times.starts.time() < times.ends.time();  // the others go on until midnight then
    whole.ends = isFair ? times.place.at(last, times.ends.time()) : times.place.at(last.addDays(1), morning);
    return whole;
}
