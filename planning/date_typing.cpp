#include "planning/date_typing.h"

#include <QApplication>
#include <QClipboard>
#include <QDateTimeEdit>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QRegularExpression>
#include <optional>

#include "core/names.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

namespace {

struct WholeDate {
    QDateTime moment;
    bool hasDay;                  // and not only a time
    QDateTimeEdit::Section last;  // the part that was read last
};

// By how its name begins, in English or in this computer's language. 0 when that may be several.
int monthCalled(const QString &name) {
    for (const QLocale &locale : {QLocale::c(), QLocale()}) {
        QSet<int> meant;
        for (int month = 1; month <= 12; ++month)
            for (const QString &full : {locale.monthName(month), locale.standaloneMonthName(month),
                                        locale.monthName(month, QLocale::ShortFormat)})
                if (full.startsWith(name, Qt::CaseInsensitive)) meant << month;
        if (meant.size() == 1) return *meant.begin();
    }
    return 0;
}

// The ways to write a date, each with as much of a time as there is. The first is meant that gives one that exists.
QVector<QRegularExpression> waysToWrite(bool isMonthFirst) {
    // No time follows a dot or a slash: the year has been begun there.
    static const QString time =
        "[-_T:., ]*(?:(?<![-./])(?<hour>\\d\\d?)(?:[:.h ]*(?<minute>\\d\\d|(?<=[:.h ])\\d)(?::\\d{0,2})?)?"
        " *(?:(?<half>[ap])\\.?(?:m\\.?)?|u?h?r?))?[-_T:., ]*$";
    // "24.12. 14" means the hour, "24.12.14" the year.
    static const QString year = "(?:[-_/., ]*(?<year>\\d{4}(?!\\d)|(?<=[-_/.,])\\d\\d(?![\\d:])))?";
    static const QString day = "(?<day>\\d\\d?)(?!\\d)", month = "(?<month>\\d\\d?)(?!\\d)",
                         name = "(?<month>\\p{L}{3,})", dayOf = day + "(?:(?:st|nd|rd|th)(?: of)?)?",
                         sign = "(?: *[-_/.] *| +(?=\\d\\d? +\\d))";
    static const auto way = [](const QString &date) {
        return QRegularExpression('^' + date + time, QRegularExpression::CaseInsensitiveOption);
    };
    static const QRegularExpression yearFirst =
        way("(?<year>\\d{4})[-_/. ]*(?<month>\\d\\d|(?<=[-_/. ])\\d(?=[-_/. ])|\\p{L}{3,})[-_/., ]*"
            "(?<day>\\d\\d|\\d(?!\\d))");
    static const QRegularExpression dayFirst = way(day + sign + month + year);
    static const QRegularExpression monthFirst =
        way("(?!\\d++\\.\\d++(?!\\.\\d))" + month + sign + day + year);  // "9.30" is a time
    static const QRegularExpression dayAndName = way(dayOf + "[-_/., ]*" + name + year);
    static const QRegularExpression nameAndDay = way(name + "(?:[-_/., ]*" + dayOf + ")?" + year);
    static const QRegularExpression timeAlone = way("(?=\\d{3,4}(?!\\d)|\\d\\d?(?:[: ] *\\d|\\.\\d\\d| *[uhap]))");
    if (isMonthFirst) return {yearFirst, monthFirst, dayFirst, dayAndName, nameAndDay, timeAlone};
    return {yearFirst, dayFirst, monthFirst, dayAndName, nameAndDay, timeAlone};
}

// What the text leaves out stays as it was.
std::optional<WholeDate> readDate(const QString &typed, QDateTime moment) {
    const QString text = withLatinDigits(typed).trimmed(), order = QLocale().dateFormat(QLocale::ShortFormat);
    static const QRegularExpression dotted("^\\d+ *\\.");  // whatever the language, the day comes first there
    if (text.size() > 50) return {};
    const bool isMonthFirst = order.indexOf('M') < order.indexOf('d') && !text.contains(dotted);
    for (const QRegularExpression &way : waysToWrite(isMonthFirst)) {
        const QRegularExpressionMatch parts = way.match(text);
        if (!parts.hasMatch()) continue;
        const auto number = [&](const char *part) { return parts.captured(part).toInt(); };
        const QString month = parts.captured("month"), year = parts.captured("year");
        QTime clock = moment.time();
        bool hasHour = !parts.captured("hour").isEmpty(), hasMinute = !parts.captured("minute").isEmpty();
        QDate date = moment.date();
        if (!month.isEmpty()) {
            const bool isYear = year.isEmpty() && hasHour && !hasMinute && number("hour") > 23;  // "30 April 27"
            const int day = parts.captured("day").isEmpty() ? date.day() : number("day");
            date = QDate(isYear             ? 2000 + number("hour")
                         : year.isEmpty()   ? date.year()
                         : year.size() == 2 ? 2000 + year.toInt()
                                            : year.toInt(),
                         month[0].isDigit() ? month.toInt() : monthCalled(month), day);
            if (isYear) hasHour = false;
        }
        if (hasHour) {
            const QString half = parts.captured("half").toLower();
            const int hour = number("hour"), noon = half == "p" ? 12 : 0;
            if (half == "a" && hour > 12) continue;
            clock = QTime(half.isEmpty() || hour > 12 ? hour : hour % 12 + noon, number("minute"));
        }
        if (!date.isValid() || !clock.isValid()) continue;
        moment.setDate(date);
        moment.setTime(clock);
        return WholeDate{moment, !month.isEmpty(),
                         !hasHour    ? QDateTimeEdit::DaySection
                         : hasMinute ? QDateTimeEdit::MinuteSection
                                     : QDateTimeEdit::HourSection};
    }
    return {};
}

QDateTime now() {
    return {QDate::currentDate(), QTime::currentTime(), Qt::UTC};  // local time lacks an hour now and then
}

class Typing : public QObject {
public:
    Typing(KavettaM &w, QDateTimeEdit *field)
        : QObject(field), w(w), field(field), line(field->findChild<QLineEdit *>()), words(new QLineEdit(field)) {
        words->hide();
        words->setFrame(false);
        words->setFocusPolicy(Qt::NoFocus);  // the field keeps the keyboard, and hands the keys on
        field->installEventFilter(this);
        line->installEventFilter(this);
        connect(words, &QLineEdit::textChanged, this, &Typing::enter);
        connect(&w, &KavettaM::pageSettled, this, [this](const QWidget *page) {
            if (page->isAncestorOf(this->field)) settle();
        });
    }

    bool eventFilter(QObject *target, QEvent *event) override {
        if (event->type() == QEvent::KeyPress) {
            auto *key = static_cast<QKeyEvent *>(event);
            const QString text = withLatinDigits(key->text());
            if (text == key->text()) return press(key);
            // The field takes no other digits.
            QKeyEvent digit(event->type(), Qt::Key_0 + text[0].digitValue(), key->modifiers(), text);
            QApplication::sendEvent(target, &digit);
            return true;
        }
        if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::Wheel) settle();
        if (target == line && event->type() == QEvent::MouseButtonRelease)
            choose([this] {
                if (!line->hasSelectedText()) field->setSelectedSection(field->currentSection());
            });
        if (target == field && (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut)) {
            const Qt::FocusReason reason = static_cast<QFocusEvent *>(event)->reason();
            if (!words->isHidden()) static_cast<QObject *>(words)->event(event);  // for its cursor
            // Whoever looks something up in another window goes on typing afterwards.
            if (event->type() == QEvent::FocusOut && reason != Qt::PopupFocusReason &&
                reason != Qt::ActiveWindowFocusReason)
                settle();
            if (event->type() == QEvent::FocusIn && (reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason))
                choose([this] {
                    // The day is known by then; without a time the field stays as it is.
                    if (field->displayedSections() & QDateTimeEdit::HourSection)
                        field->setSelectedSection(QDateTimeEdit::HourSection);
                });
        }
        if (event->type() == QEvent::MouseButtonRelease &&
            static_cast<QMouseEvent *>(event)->button() == Qt::MiddleButton)
            return paste(QClipboard::Selection);
        if (event->type() != QEvent::ContextMenu) return false;
        QMenu *menu = line->createStandardContextMenu();
        menu->setAttribute(Qt::WA_DeleteOnClose);
        if (QAction *action = menu->findChild<QAction *>("edit-paste")) {
            action->disconnect(line);
            connect(action, &QAction::triggered, this, [this] {
                if (!paste(QClipboard::Clipboard)) line->paste();
            });
        }
        menu->popup(static_cast<QContextMenuEvent *>(event)->globalPos());
        return true;
    }

private:
    // What the next digits replace, once the field has done with the event
    template <class Choice>
    void choose(Choice choice) {
        QMetaObject::invokeMethod(this, choice, Qt::QueuedConnection);
    }

    // Shows what is typed as it stands, until it is settled.
    void write(const QString &text) {
        words->setGeometry(line->geometry());
        words->setText(text);
        line->hide();
        words->show();
        QFocusEvent cursor(QEvent::FocusIn);
        static_cast<QObject *>(words)->event(&cursor);
    }

    // The field has its date at once, whoever asks for it.
    void enter(const QString &text) {
        const auto date = readDate(text, before > field->minimumDateTime() ? before : now());
        isDate = date && (date->hasDay || field->displayedSections() & QDateTimeEdit::HourSection) &&
                 date->moment > field->minimumDateTime() && date->moment <= field->maximumDateTime();
        field->setDateTime(isDate ? date->moment : before);
        if (isDate) field->setSelectedSection(date->last);
    }

    // The person has done with the field. What is no date goes.
    void settle() {
        typed.clear();
        static const QRegularExpression whole("^\\d{4}_\\p{L}{3}_\\d+(_\\d+:\\d+)?$");
        const bool isWritten = !words->isHidden();
        const QString text = isWritten ? words->text() : line->text();
        if (isWritten) {
            const QSignalBlocker quiet(words);
            words->hide();
            words->clear();
            line->show();
        } else {  // a part may lack its end
            isDate = text == field->specialValueText() || text.contains(whole);
        }
        if (isDate) return;
        field->setDateTime(field->dateTime());  // shows it again
        if (!text.trimmed().isEmpty()) tellNoDate(w, text);
    }

    bool paste(QClipboard::Mode mode) {
        const QString text = QApplication::clipboard()->text(mode).simplified();
        if (text.size() <= 2) return false;  // for one part
        before = field->dateTime();
        write(text);
        settle();
        return true;
    }

    // Whether the field does with this letter or digit what the person means. It goes on by itself after a complete
    // part.
    bool fits(const QString &sign) {
        const int current = field->currentSectionIndex();
        const QDateTimeEdit::Section section = field->currentSection();
        if (current != part) {
            // In February it goes on after "3" already.
            if (part >= 0 && field->sectionAt(part) == QDateTimeEdit::DaySection && (partTyped + sign).toInt() <= 31)
                return false;
            part = current;
            partTyped.clear();
        }
        partTyped += sign;
        if (section == QDateTimeEdit::MonthSection) {
            for (int month = 1; month <= 12; ++month)
                if (QLocale::c().monthName(month).startsWith(partTyped, Qt::CaseInsensitive)) return true;
            return false;
        }
        const int most = section == QDateTimeEdit::YearSection   ? 9999
                         : section == QDateTimeEdit::DaySection  ? field->date().daysInMonth()
                         : section == QDateTimeEdit::HourSection ? 23
                                                                 : 59;
        return sign[0].isDigit() && partTyped.toInt() <= most;
    }

    // The field takes each key as it always does, until that can't be what the person means. True when nothing is left
    // to do.
    bool press(QKeyEvent *key) {
        static const QSet<int> leaving = {Qt::Key_Return, Qt::Key_Enter,  Qt::Key_Backtab,  Qt::Key_Up,
                                          Qt::Key_Down,   Qt::Key_PageUp, Qt::Key_PageDown, Qt::Key_F4};
        const int code = key->key();
        const bool isTab = code == Qt::Key_Tab, isWritten = !words->isHidden();
        if (leaving.contains(code) || (isTab && isWritten)) return settle(), false;
        if (isWritten) {
            if (code == Qt::Key_Escape) {
                words->clear();
                settle();
            } else {
                static_cast<QObject *>(words)->event(key);
            }
            return true;
        }
        if (key->matches(QKeySequence::Paste)) return paste(QClipboard::Clipboard);
        const QString sign = isTab ? " " : key->text();
        if (sign.isEmpty() && (code < Qt::Key_Home || code > Qt::Key_PageDown)) return false;  // Shift
        if (sign.isEmpty() || !sign[0].isPrint() || key->modifiers() & (Qt::ControlModifier | Qt::AltModifier)) {
            typed.clear();
            return false;
        }
        const bool isWord = sign[0].isLetterOrNumber();
        if (typed.isEmpty()) {
            if (!isWord) return false;
            before = field->dateTime();
            part = -1;
            const QString replaced = line->selectedText();
            if (line->text().isEmpty() || line->text() == field->specialValueText() || replaced.contains('_') ||
                replaced.contains(':'))
                return write(sign), true;
        }
        typed += sign;
        const bool wentOn = part >= 0 && field->currentSectionIndex() != part;
        const QDateTimeEdit::Section section = part < 0 ? QDateTimeEdit::NoSection : field->sectionAt(part);
        if (isWord && wentOn && section == QDateTimeEdit::MonthSection && monthCalled(partTyped + sign)) {
            partTyped += sign;  // the rest of its name
            return true;
        }
        if (isWord ? fits(sign) : isTab || sign == "_" || (sign == ":" && section == QDateTimeEdit::HourSection)) {
            if (isWord || !wentOn) return false;
            part = field->currentSectionIndex();  // and this sign doesn't go further
            partTyped.clear();
            return true;
        }
        write(typed);
        return true;
    }

    KavettaM &w;
    QDateTimeEdit *field;
    QLineEdit *line, *words;  // its own, and over it one for all that isn't typed part by part
    QString typed;            // since the person came to the field or moved in it
    QDateTime before;         // what was typed
    bool isDate = false;      // what is written
    int part = -1;            // that the last letter or digit went into
    QString partTyped;
};

}  // namespace

std::optional<QDateTime> readDate(const QString &text) {
    const auto date = readDate(text, now());
    return date && date->hasDay ? std::optional(date->moment) : std::nullopt;
}

void takeWholeDates(KavettaM &w, QDateTimeEdit *field) { new Typing(w, field); }
