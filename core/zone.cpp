#include "core/zone.h"

#include "core/database.h"

Zone::Zone(const QString &location, int hours, int minutes) {
    const qint64 most = 14 * 3600;  // no place is further ahead, and numbers can come from a stranger's database
    seconds = int(qBound(-most, (qint64(hours) * 60 + minutes) * 60, most));
    setPlace(location.trimmed().toLatin1());
    for (int month = 1; month <= 12; ++month)  // in Morocco, the clocks go back for Ramadan
        if (offsetIn(month) == seconds) return;
    place.clear();
}

void Zone::setPlace(const QByteArray &id) {
    const bool isKnown = QTimeZone::isTimeZoneIdAvailable(id);
    if (!isKnown && id != QTimeZone::systemTimeZoneId()) return;
    place = id;
    clock = isKnown ? QTimeZone(id) : QTimeZone();
}

Zone Zone::here() {
    const QString location = QTimeZone::systemTimeZoneId();
    const int minutes = minutesAt(location).value_or(0);
    return Zone(location, minutes / 60, minutes % 60);
}

Zone Zone::of(Database &db) {
    const Row row = db.row("select OSTZLocation, OSTZHourOffset, OSTZMinuteOffset from OSEnv");
    bool known = false;
    const int hours = row["OSTZHourOffset"].toInt(&known);
    return known ? Zone(row["OSTZLocation"].toString(), hours, row["OSTZMinuteOffset"].toInt()) : here();
}

QString Zone::locationIn(Database &db) {
    const Row row = db.row("select OSTZLocation from OSEnv");
    return row.isEmpty() ? QString::fromLatin1(QTimeZone::systemTimeZoneId()) : row[0].toString();
}

std::optional<int> Zone::minutesAt(const QString &location) {
    const QByteArray id = location.trimmed().toLatin1();
    const QDateTime now = QDateTime::currentDateTime();
    if (id == QTimeZone::systemTimeZoneId()) return now.offsetFromUtc() / 60;
    if (!QTimeZone::isTimeZoneIdAvailable(id)) return {};
    return QTimeZone(id).offsetFromUtc(now) / 60;
}

bool Zone::hasClockOf(const Zone &other) const {
    const QDateTime now = QDateTime::currentDateTimeUtc();
    return offset(now) == other.offset(now) && offset(now.addMonths(6)) == other.offset(now.addMonths(6));
}

QString Zone::name() const {
    return QString("%1,%2,").arg(seconds / 3600).arg(seconds / 60 % 60) + QString::fromLatin1(place);
}

Zone Zone::named(const QString &name) const {
    const QStringList parts = name.split(',');
    bool isZone = parts.size() > 1;
    const int hours = isZone ? parts[0].toInt(&isZone) : 0;
    if (!isZone) return *this;
    Zone zone(parts.size() == 2 ? QString::fromLatin1(place) : QString(), hours, parts[1].toInt());
    zone.setPlace(name.section(',', 2).toLatin1());  // whatever offset it has today; a rule can have commas
    return zone;
}

int Zone::offset(const QDateTime &utc) const {
    if (place.isEmpty()) return seconds;
    return clock.isValid() ? clock.offsetFromUtc(utc) : utc.toLocalTime().offsetFromUtc();
}

int Zone::offsetIn(int month) const {
    return offset(QDateTime(QDate(QDate::currentDate().year(), month, 1), QTime(12, 0), Qt::UTC));
}

QDateTime Zone::local(const QDateTime &moment) const { return moment.toOffsetFromUtc(offset(moment.toUTC())); }

QDateTime Zone::at(const QDate &day, const QTime &time) const {
    const QDateTime clock(day, time, Qt::UTC);
    // Where the clocks change, the first guess can be an hour off. In an hour that is left out, no offset fits: it
    // counts as it was before, and so belongs to the same day also where the clocks change at midnight.
    const int guess = offset(clock.addSecs(-offset(clock))), found = offset(clock.addSecs(-guess));
    const bool exists = offset(clock.addSecs(-found)) == found;
    return QDateTime(day, time, Qt::OffsetFromUTC, exists ? found : qMin(guess, found));
}

QString Zone::stored(const QDateTime &moment) const {
    const bool comesAgain = local(moment.addSecs(24 * 60 * 60)).date() == local(moment).date();
    return QLocale::c().toString(moment.toUTC().time(), comesAgain ? "HHmm01" : "HHmm");
}

QDateTime Zone::fromStored(const QDate &day, const QString &stored) const {
    const QTime utc = QTime::fromString(stored.left(4), "HHmm");
    const bool comesAgain = stored.mid(4) == "01";
    QDateTime found;
    for (const int days : {-1, 0, 1}) {
        const QDateTime moment = local(QDateTime(day.addDays(days), utc, Qt::UTC));
        if (moment.date() != day) continue;
        found = moment;
        if (comesAgain) break;
    }
    // On the day when the clocks change, a time of day can fall between two days.
    return found.isValid() ? found : at(day, local(QDateTime(day, utc, Qt::UTC)).time());
}

QDateTime Zone::fromTyped(const QDate &day, const QTime &stored) const { return at(day, stored.addSecs(seconds)); }
