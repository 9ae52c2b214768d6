#include "planning/date_typing.h"

#include <QApplication>
#include <QClipboard>
#include <QDateTimeEdit>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QRegularExpression>
#include <optional>

namespace {

// What the text leaves out stays as it was.
std::optional<QDateTime> readDate(const QString &text, QDateTime moment) {
    static const QRegularExpression form(
        "^\\s*(?:(\\d{4})[-_/. ](\\d{1,2}|[a-z]{3})[a-z]*[-_/. ](\\d{1,2}))?[-_T, "
        "]*(?:(\\d{1,2}:\\d\\d)(?::\\d\\d)?)?\\s*$",
        QRegularExpression::CaseInsensitiveOption);
    const QRegularExpressionMatch parts = form.match(text);
    if (!parts.hasMatch() || text.trimmed().isEmpty()) return {};
    if (!parts.captured(1).isEmpty()) {
        int month = parts.captured(2).toInt();
        for (int i = 1; i <= 12; ++i)
            if (QLocale::c().monthName(i, QLocale::ShortFormat).compare(parts.captured(2), Qt::CaseInsensitive) == 0)
                month = i;
        const QDate date(parts.captured(1).toInt(), month, parts.captured(3).toInt());
        if (!date.isValid()) return {};
        moment.setDate(date);
    }
    if (!parts.captured(4).isEmpty()) {
        const QTime time = QTime::fromString(parts.captured(4), "H:mm");
        if (!time.isValid()) return {};
        moment.setTime(time);
    }
    return moment;
}

class Typing : public QObject {
public:
    explicit Typing(QDateTimeEdit *field) : QObject(field), field(field), line(field->findChild<QLineEdit *>()) {
        field->installEventFilter(this);
        line->installEventFilter(this);
    }

    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::KeyPress) return press(static_cast<QKeyEvent *>(event));
        if (event->type() == QEvent::FocusIn || event->type() == QEvent::MouseButtonPress) restart();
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
    void restart() {
        typed.clear();
        month.clear();
        section = -1;
    }

    bool paste(QClipboard::Mode mode) {
        const auto moment = readDate(QApplication::clipboard()->text(mode), field->dateTime());
        if (moment) field->setDateTime(*moment);
        restart();
        return moment.has_value();
    }

    void goOn() {
        const int next = field->currentSectionIndex() + 1;
        if (next < field->sectionCount()) field->setSelectedSection(field->sectionAt(next));
    }

    // True when nothing is left to do for the field.
    bool press(const QKeyEvent *key) {
        if (key->matches(QKeySequence::Paste)) return paste(QClipboard::Clipboard);
        const bool isTab = key->key() == Qt::Key_Tab && key->modifiers() == Qt::NoModifier;
        const QString text = isTab ? " " : key->text();
        if (text.isEmpty() && (key->key() < Qt::Key_Home || key->key() > Qt::Key_PageDown)) return false;  // Shift
        if (text.isEmpty() || !text[0].isPrint() || key->modifiers() & (Qt::ControlModifier | Qt::AltModifier)) {
            restart();
            return false;
        }
        if (text[0].isLetterOrNumber()) return typeInto(text);
        const bool wentOn = section >= 0 && field->currentSectionIndex() != section;
        typed += text;
        month.clear();
        section = -1;
        if (!wentOn && isTab) return false;
        if (!wentOn) goOn();
        return true;
    }

    bool typeInto(const QString &text) {
        static const QRegularExpression year("^\\d{4}[^:]$"), end(":\\d\\d$");
        if (typed.contains(end)) restart();
        if (typed.isEmpty()) {
            before = field->dateTime();
            if (line->selectedText() == line->text()) field->setSelectedSection(QDateTimeEdit::YearSection);
        }
        if (typed.contains(year)) {  // so it was no time of day
            field->setDateTime(before.addYears(typed.left(4).toInt() - before.date().year()));
            field->setSelectedSection(QDateTimeEdit::MonthSection);
        }
        typed += text;
        const bool isMonth = field->currentSection() == QDateTimeEdit::MonthSection;
        if (text[0].isLetter() && !isMonth) return true;  // the rest of "January"
        section = field->currentSectionIndex();
        if (text[0].isLetter() || !isMonth) return false;
        month += text;
        const int number = month.toInt();
        if (number >= 1 && number <= 12) field->setDate(field->date().addMonths(number - field->date().month()));
        field->setSelectedSection(QDateTimeEdit::MonthSection);
        if (month.size() < 2 && number < 2) return true;  // 10 to 12 may follow
        month.clear();
        goOn();
        return true;
    }

    QDateTimeEdit *field;
    QLineEdit *line;
    QString typed;     // since the person came to the field or moved in it
    QString month;     // its digits
    QDateTime before;  // what was typed
    int section = -1;  // that the last sign went into
};

}  // namespace

void takeWholeDates(QDateTimeEdit *field) { new Typing(field); }
