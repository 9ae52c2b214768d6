#include "core/ical.h"

#include <libical/ical.h>

#include <QRegularExpression>
#include <memory>
#include <optional>

#include "core/failure.h"
#include "core/names.h"
#include "core/zone.h"

namespace {

// Writing

QString escaped(QString text) {
    text.replace("\r\n", "\n").replace('\r', '\n');
    text.replace('\\', "\\\\").replace(';', "\\;").replace(',', "\\,").replace('\n', "\\n");
    text.remove(QRegularExpression("[\\x00-\\x08\\x0b-\\x1f\\x7f]"));
    return text;
}

// A name in front of an address. It can't hold quotes, and needs them around what would end it.
QString parameter(QString text) {
    text.remove(QRegularExpression("[\\x00-\\x1f\\x7f]")).replace('"', '\'');
    return text.contains(QRegularExpression("[;:,]")) ? '"' + text + '"' : text;
}

QString mailto(QString address) { return ":mailto:" + address.remove(QRegularExpression("[\\x00-\\x20\\x7f]")); }

// Continuation lines of 72 characters, cut between characters and never inside one of two halves
QString pieces(const QString &text) {
    QString lines;
    int start = 0;
    while (start < text.size()) {
        int end = start;
        for (int count = 0; count < 72 && end < text.size(); ++count) end += text[end].isHighSurrogate() ? 2 : 1;
        lines += ' ' + text.mid(start, end - start) + "\r\n";
        start = end;
    }
    return lines;
}

QString property(const char *name, const QString &text) {
    const QString value = escaped(text);
    const QString line = QString(name) + ':';
    return value.size() > 200 ? line + "\r\n" + pieces(value) : line + value + "\r\n";
}

// Reading

using Component = std::unique_ptr<icalcomponent, decltype(&icalcomponent_free)>;

// Without what could bring down the parser: it walks components in components by recursion, and the time that it takes
// for a line grows with the square of its length.
QByteArray harmless(const QByteArray &text) {
    QByteArray kept;
    int depth = 0;
    for (const QByteArray &line : text.split('\n')) {
        const QByteArray start = line.left(6).toUpper();
        if (start == "BEGIN:" && ++depth > 20) return QByteArray();
        if (start.startsWith("END:")) --depth;
        if (line.size() < 1000000) kept += line + '\n';
    }
    return kept;
}

icalcomponent *firstEvent(icalcomponent *component) {
    if (icalcomponent_isa(component) == ICAL_VEVENT_COMPONENT) return component;
    for (icalcomponent *inner = icalcomponent_get_first_component(component, ICAL_ANY_COMPONENT); inner;
         inner = icalcomponent_get_next_component(component, ICAL_ANY_COMPONENT))
        if (icalcomponent *event = firstEvent(inner)) return event;
    return nullptr;
}

QString textOf(icalcomponent *event, icalproperty_kind kind) {
    const icalproperty *found = icalcomponent_get_first_property(event, kind);
    const icalvalue *value = found ? icalproperty_get_value(found) : nullptr;
    return value ? QString::fromUtf8(icalvalue_get_text(value)) : QString();
}

QString addressOf(const char *value) {
    return QString::fromUtf8(value).remove("mailto:", Qt::CaseInsensitive).trimmed().toLower();
}

QDateTime clockOf(const icaltimetype &time, const QString &name) {
    const QDate day(time.year, time.month, time.day);
    const QTime clock = time.is_date ? QTime(0, 0) : QTime(time.hour, time.minute, qMin(time.second, 59));
    if (!day.isValid() || !clock.isValid()) throw Failure("The " + name + " of the invitation is no date.");
    return QDateTime(day, clock, Qt::UTC);
}

// The rules by which a zone of the text's own changes its clocks. A hostile one asks for a change in every second.
bool isHarmless(icalcomponent *zone) {
    int rules = 0;
    for (icalcomponent *part = icalcomponent_get_first_component(zone, ICAL_ANY_COMPONENT); part;
         part = icalcomponent_get_next_component(zone, ICAL_ANY_COMPONENT))
        for (icalproperty *rule = icalcomponent_get_first_property(part, ICAL_RRULE_PROPERTY); rule;
             rule = icalcomponent_get_next_property(part, ICAL_RRULE_PROPERTY)) {
            const QByteArray text = icalproperty_get_value_as_string(rule);
            if (++rules > 20 || !text.contains("FREQ=YEARLY") || text.contains(',')) return false;
        }
    return true;
}

// How far the named zone is ahead of UTC at a time of its own clock, or nothing when nobody knows the zone.
std::optional<int> offsetOf(const QString &name, const icaltimetype &time, const QDateTime &clock,
                            icalcomponent *calendar) {
    const QString iana = name.section('/', -2);  // "/example.org/2024/Europe/Berlin"
    for (const QByteArray &id :
         {name.toLatin1(), iana.toLatin1(), QTimeZone::windowsIdToDefaultIanaId(name.toLatin1())})
        if (QTimeZone::isTimeZoneIdAvailable(id))
            return QDateTime(clock.date(), clock.time(), QTimeZone(id)).offsetFromUtc();
    for (icalcomponent *own = icalcomponent_get_first_component(calendar, ICAL_VTIMEZONE_COMPONENT); own;
         own = icalcomponent_get_next_component(calendar, ICAL_VTIMEZONE_COMPONENT)) {
        if (textOf(own, ICAL_TZID_PROPERTY) != name || !isHarmless(own)) continue;
        const std::unique_ptr<icaltimezone, void (*)(icaltimezone *)> zone(
            icaltimezone_new(), [](icaltimezone *z) { icaltimezone_free(z, 1); });
        if (!icaltimezone_set_component(zone.get(), icalcomponent_new_clone(own))) continue;
        icaltimetype local = time;
        int isDaylight = 0;
        return icaltimezone_get_utc_offset(zone.get(), &local, &isDaylight);
    }
    return std::nullopt;
}

struct Moment {
    QDateTime local;
    bool floating;  // it is that time of day wherever the user is
};
Moment momentOf(icalproperty *property, const icaltimetype &time, const QString &name, const Zone &zone,
                icalcomponent *calendar) {
    const QDateTime clock = clockOf(time, name);
    if (icaltime_is_utc(time)) return {zone.local(clock), false};
    icalparameter *place = icalproperty_get_first_parameter(property, ICAL_TZID_PARAMETER);
    if (place && !time.is_date)
        if (const auto offset = offsetOf(QString::fromUtf8(icalparameter_get_tzid(place)), time, clock, calendar))
            return {zone.local(clock.addSecs(-*offset)), false};
    return {zone.at(clock.date(), clock.time()), true};
}

}  // namespace

QString calendarTime(const QDateTime &moment) { return QLocale::c().toString(moment.toUTC(), "yyyyMMdd'T'HHmmss'Z'"); }

QString calendarText(const CalendarEvent &event) {
    const bool isCancelled = event.method == CalendarEvent::Cancel;
    QString text = "BEGIN:VCALENDAR\r\nPRODID:Kavetta_TIM\r\nVERSION:2.0\r\nCALSCALE:GREGORIAN\r\nMETHOD:" +
                   QString(isCancelled                            ? "CANCEL"
                           : event.method == CalendarEvent::Reply ? "REPLY"
                                                                  : "REQUEST") +
                   "\r\nBEGIN:VEVENT\r\n" + (isCancelled ? "STATUS:CANCELLED\r\n" : "");
    const auto day = [](const QDate &date) { return ";VALUE=DATE:" + QLocale::c().toString(date, "yyyyMMdd"); };
    text += "DTSTART" + (event.allDay ? day(event.start.date()) : ':' + calendarTime(event.start)) + "\r\nDTEND" +
            (event.allDay ? day(event.end.date().addDays(1)) : ':' + calendarTime(event.end)) +
            "\r\nDTSTAMP:" + calendarTime(event.stamp) + "\r\n";
    text += "ORGANIZER;\r\n CN=" + parameter(event.organizer) + mailto(event.organizer) + "\r\n";
    text += property("UID", event.UID);
    for (const Attendee &attendee : event.attendees)
        text += "ATTENDEE;\r\n CUTYPE=INDIVIDUAL;\r\n ROLE=REQ-PARTICIPANT;\r\n PARTSTAT=" + attendee.status +
                ";\r\n RSVP=TRUE;\r\n CN=" + parameter(attendee.name) + (attendee.isSender ? "" : "\r\n ") +
                mailto(attendee.address) + "\r\n";
    text += "CREATED:" + calendarTime(event.stamp) + "\r\nSEQUENCE:" + QString::number(qMax(2, event.sequence)) +
            "\r\n" + property("LOCATION", event.location);
    text += "DESCRIPTION:\r\n" + pieces(escaped(event.description)) + property("SUMMARY", event.summary);
    return text + "END:VEVENT\r\nEND:VCALENDAR\r\n";
}

CalendarEvent readCalendar(const QString &text, const Zone &zone) {
    const Component root(icalparser_parse_string(harmless(text.toUtf8())), icalcomponent_free);
    icalcomponent *found = root ? firstEvent(root.get()) : nullptr;
    if (!found) throw Failure("The invitation holds no event.");
    icalcomponent *calendar = icalcomponent_get_parent(found) ? icalcomponent_get_parent(found) : found;

    CalendarEvent event;
    const icalproperty_method method = icalcomponent_get_method(calendar);
    if (method == ICAL_METHOD_REPLY) event.method = CalendarEvent::Reply;
    if (method == ICAL_METHOD_COUNTER) event.method = CalendarEvent::Counter;
    const bool isCancelled = icalcomponent_get_status(found) == ICAL_STATUS_CANCELLED;
    if (method == ICAL_METHOD_CANCEL || (isCancelled && event.method == CalendarEvent::Request))
        event.method = CalendarEvent::Cancel;
    event.UID = textOf(found, ICAL_UID_PROPERTY);
    if (icalproperty *day = icalcomponent_get_first_property(found, ICAL_RECURRENCEID_PROPERTY))
        event.occurrence = icalproperty_get_value_as_string(day);
    event.sequence = icalcomponent_get_sequence(found);
    event.summary = cutName(textOf(found, ICAL_SUMMARY_PROPERTY));
    event.location = cutName(textOf(found, ICAL_LOCATION_PROPERTY));
    event.description = textOf(found, ICAL_DESCRIPTION_PROPERTY);
    if (icalproperty *organizer = icalcomponent_get_first_property(found, ICAL_ORGANIZER_PROPERTY))
        event.organizer = addressOf(icalproperty_get_organizer(organizer));
    for (icalproperty *next = icalcomponent_get_first_property(found, ICAL_ATTENDEE_PROPERTY); next;
         next = icalcomponent_get_next_property(found, ICAL_ATTENDEE_PROPERTY)) {
        Attendee attendee;
        attendee.address = addressOf(icalproperty_get_attendee(next));
        if (icalparameter *name = icalproperty_get_first_parameter(next, ICAL_CN_PARAMETER))
            attendee.name = cutName(QString::fromUtf8(icalparameter_get_cn(name)));
        icalparameter *status = icalproperty_get_first_parameter(next, ICAL_PARTSTAT_PARAMETER);
        attendee.status = status ? icalparameter_enum_to_string(icalparameter_get_partstat(status)) : "NEEDS-ACTION";
        event.attendees << attendee;
    }

    if (icalproperty *stamp = icalcomponent_get_first_property(found, ICAL_DTSTAMP_PROPERTY))
        event.stamp = momentOf(stamp, icalproperty_get_dtstamp(stamp), "date", zone, calendar).local;
    icalproperty *start = icalcomponent_get_first_property(found, ICAL_DTSTART_PROPERTY);
    if (!start && event.method != CalendarEvent::Request) return event;
    if (!start) throw Failure("The invitation has no start.");
    const icaltimetype from = icalproperty_get_dtstart(start);
    const Moment begins = momentOf(start, from, "start", zone, calendar);
    event.start = begins.local;
    event.allDay = from.is_date;
    event.floating = begins.floating;
    event.end = event.start;
    if (icalproperty *end = icalcomponent_get_first_property(found, ICAL_DTEND_PROPERTY)) {
        const icaltimetype to = icalproperty_get_dtend(end);
        event.end = momentOf(end, to, "end", zone, calendar).local;
        if (event.allDay) event.end = zone.at(event.end.date().addDays(-1), QTime(0, 0));
    } else if (icalproperty *duration = icalcomponent_get_first_property(found, ICAL_DURATION_PROPERTY)) {
        const int seconds = icaldurationtype_as_int(icalproperty_get_duration(duration));
        event.end = zone.local(event.start.addSecs(event.allDay ? seconds - 24 * 60 * 60 : seconds));
    }
    event.end = qMax(event.start, event.end);
    if (event.allDay) event.end = zone.at(event.end.date(), QTime(23, 59));
    return event;
}

QString answerOf(const CalendarEvent &reply, const QString &senderAddress) {
    for (const Attendee &attendee : reply.attendees)
        if (attendee.address == senderAddress.trimmed().toLower()) return attendee.status;
    return reply.attendees.isEmpty() ? QString() : reply.attendees.first().status;
}

StoredTimes storedTimes(const CalendarEvent &event, const Zone &zone) {
    const QDate day = event.start.date();
    StoredTimes times{day.year(), day.month(), day.day(), {}, {}, {}, {}, zone.name(), {}};
    if (event.stamp.isValid()) times.timDateSend = calendarTime(event.stamp);
    const QLocale digits = QLocale::c();
    if (event.allDay) {
        times.timStartDate = digits.toString(day, "yyyyMMdd");
        times.timEndDate = digits.toString(event.end.date(), "yyyyMMdd");
        times.timStartTime = "000000";
        times.timEndTime = "235959";
        return times;
    }
    if (event.floating) times.timTZ = "NonCUTBased";
    const auto store = [&](const QDateTime &moment, QString &date, QString &time) {
        const QTime clock = event.floating ? moment.time() : moment.toUTC().time();
        time = (event.floating ? digits.toString(clock, "HHmm") : zone.stored(moment)).leftJustified(6, '0');
        date = digits.toString(moment.date(), "yyyyMMdd") + 'T' + digits.toString(clock, "HHmmss") +
               (event.floating ? "" : "Z");
    };
    store(event.start, times.timStartDate, times.timStartTime);
    store(event.end, times.timEndDate, times.timEndTime);
    return times;
}
