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

namespace {

struct WholeDate {
    QDateTime moment;
    QDateTimeEdit::Section last;  // the part that was read last
};

// By its first letters, in English or in this computer's language
int monthCalled(const QString &name) {
    for (const QLocale &locale : {QLocale::c(), QLocale()})
        for (int month = 1; month <= 12; ++month)
            if (locale.monthName(month).left(3).compare(name, Qt::CaseInsensitive) == 0) return month;
    return 0;
}

// A date, with as much of a time as there is, or a time alone. The rest stays as it was.
std::optional<WholeDate> readDate(const QString &text, QDateTime moment) {
    static const QString time =
        "[-_T:, ]*(?:(?<hour>\\d{1,2})(?:[:. ]*(?<minute>\\d{1,2})(?::\\d{0,2})?)?(?: *u?h?r?)?)?[-_T:., ]*$";
    static const QString dayAndMonth =  // with dots: between slashes, the first number may be the month
        "^\\s*(?<day>\\d{1,2})\\. *(?<month>\\d{1,2}(?![\\d\\p{L}])|\\p{L}{3})\\p{L}*+\\.?+ *+";
    static const auto way = [](const QString &pattern) {
        return QRegularExpression(pattern + time, QRegularExpression::CaseInsensitiveOption);
    };
    static const QRegularExpression ways[] = {
        way("^\\s*(?<year>\\d{4})[-_/. ]*(?<month>\\d\\d|(?<=[-_/. ])\\d(?=[-_/. ])|\\p{L}{3})\\p{L}*"
            "[-_/. ]*(?<day>\\d{1,2})"),
        way(dayAndMonth + "(?!(?<=\\.)\\d|\\d{3})"),  // "24.12. 14" means the hour, "24.12.14" the year
        way(dayAndMonth + "(?<year>\\d{1,4}+)"), way("^\\s*(?=\\d{1,2}(?::\\d|\\.\\d\\d| *u))")};
    for (const QRegularExpression &way : ways) {
        const QRegularExpressionMatch parts = way.match(text);
        if (!parts.hasMatch()) continue;
        const auto number = [&](const char *part) { return parts.captured(part).toInt(); };
        const QString year = parts.captured("year"), month = parts.captured("month");
        QDate date = moment.date();
        if (!month.isEmpty())
            date = QDate(year.isEmpty()     ? date.year()
                         : year.size() == 4 ? year.toInt()
                                            : 2000 + year.left(2).toInt(),
                         month.toInt() ? month.toInt() : monthCalled(month), number("day"));
        const bool hasHour = !parts.captured("hour").isEmpty();
        const QTime clock = hasHour ? QTime(number("hour"), number("minute")) : moment.time();
        if (!date.isValid() || !clock.isValid()) continue;
        moment.setDate(date);
        moment.setTime(clock);
        return WholeDate{moment, !hasHour                             ? QDateTimeEdit::DaySection
                                 : parts.captured("minute").isEmpty() ? QDateTimeEdit::HourSection
                                                                      : QDateTimeEdit::MinuteSection};
    }
    return {};
}

class Typing : public QObject {
public:
    explicit Typing(QDateTimeEdit *field) : QObject(field), field(field), line(field->findChild<QLineEdit *>()) {
        field->installEventFilter(this);
        line->installEventFilter(this);
    }

    bool eventFilter(QObject *target, QEvent *event) override {
        if (event->type() == QEvent::KeyPress) {
            const auto *key = static_cast<QKeyEvent *>(event);
            const QString text = withLatinDigits(key->text());
            if (text == key->text()) return press(key);
            // The field takes no other digits.
            QKeyEvent digit(event->type(), Qt::Key_0 + text[0].digitValue(), key->modifiers(), text);
            QApplication::sendEvent(target, &digit);
            return true;
        }
        if (event->type() == QEvent::FocusIn || event->type() == QEvent::MouseButtonPress) typed.clear();
        if (target == line && event->type() == QEvent::MouseButtonRelease)
            choose([this] {
                if (!line->hasSelectedText()) field->setSelectedSection(field->currentSection());
            });
        if (target == field && event->type() == QEvent::FocusIn) {
            const Qt::FocusReason reason = static_cast<QFocusEvent *>(event)->reason();
            if (reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason)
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

    bool enter(const QString &text) {
        const auto date = readDate(withLatinDigits(text), before);
        if (!date) return false;
        field->setDateTime(date->moment);
        field->setSelectedSection(date->last);
        return true;
    }

    bool paste(QClipboard::Mode mode) {
        typed.clear();
        before = field->dateTime();
        return enter(QApplication::clipboard()->text(mode));
    }

    // The field takes each key as it always does, until all that was typed is a date. True when nothing is left to do.
    bool press(const QKeyEvent *key) {
        if (key->matches(QKeySequence::Paste)) return paste(QClipboard::Clipboard);
        const QString text = key->key() == Qt::Key_Tab && !key->modifiers() ? " " : key->text();
        if (text.isEmpty() && (key->key() < Qt::Key_Home || key->key() > Qt::Key_PageDown)) return false;  // Shift
        if (text.isEmpty() || !text[0].isPrint() || key->modifiers() & (Qt::ControlModifier | Qt::AltModifier)) {
            typed.clear();
            return false;
        }
        if (readDate(typed, before) && !readDate(typed + text, before)) typed.clear();  // another one begins
        if (typed.isEmpty()) {
            before = field->dateTime();
            section = -1;
            if (line->selectedText() == line->text()) field->setSelectedSection(QDateTimeEdit::YearSection);
        }
        typed += text;
        if (!text[0].isLetterOrNumber() && !(text == "." && readDate(typed, before))) {
            // Behind a complete part the field has gone on by itself, and this sign doesn't go further.
            const bool wentOn = section >= 0 && field->currentSectionIndex() != section;
            section = -1;
            return wentOn;
        }
        const bool isDate = enter(typed);
        section = field->currentSectionIndex();
        return isDate;
    }

    QDateTimeEdit *field;
    QLineEdit *line;
    QString typed;     // since the person came to the field or moved in it
    QDateTime before;  // what was typed
    int section = -1;  // that the last letter or digit went into
};

}  // namespace

std::optional<QDateTime> readDate(const QString &text) {
    const QDateTime now(QDate::currentDate(), QTime::currentTime(), Qt::UTC);  // local time lacks an hour now and then
    const auto date = readDate(withLatinDigits(text), now);
    return date ? std::optional(date->moment) : std::nullopt;
}

void takeWholeDates(QDateTimeEdit *field) { new Typing(field); }
