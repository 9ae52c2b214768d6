#include "mainwindow/hand.h"

#include <QApplication>
#include <QCheckBox>
#include <QDeadlineTimer>
#include <QDialog>
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QPointer>
#include <QScopedValueRollback>
#include <QStyleHints>
#include <QThread>
#include <QWindow>

#include "mainwindow/kavettam.h"

namespace {

int loopByItself = -1;    // the event loop in which such work goes on
int presses = 0;          // of keys and buttons, in all windows
QDeadlineTimer rowsRest;  // until then the rows of the tree have just moved by themselves

// Looks at what a window gets, before it comes to its widgets: the first of them takes the keyboard with a press.
class Hand : public QObject {
public:
    explicit Hand(KavettaM &w) : QObject(&w), tree(*w.KVGui.tvKavetta) {
        const QRegularExpression names("^btn.*Delete|^btn(Create)?New|^btnPDFGenerate$");
        for (auto *button : w.findChildren<QAbstractButton *>(names)) {
            once << button;
            // or a click would take the keyboard from the field where one begins
            if (button->focusPolicy() == Qt::StrongFocus) button->setFocusPolicy(Qt::TabFocus);
        }
        qApp->installEventFilter(this);
    }

    bool eventFilter(QObject *target, QEvent *event) override {
        switch (event->type()) {
            case QEvent::KeyRelease:
                if (isWindow(target)) {
                    letGo = static_cast<QKeyEvent *>(event)->key();
                    letGoAt = static_cast<QKeyEvent *>(event)->timestamp();
                }
                return false;
            case QEvent::ShortcutOverride:  // comes before each key
                isHeld = isRepeated(*static_cast<QKeyEvent *>(event));
                hasTyped = true;
                ++presses;
                return false;
            case QEvent::Shortcut:
                return pressAtOnce(target, *static_cast<QShortcutEvent *>(event));
            case QEvent::FocusIn:
                if (isWindow(target)) boxRests.setRemainingTime(300);
                return false;
            case QEvent::KeyPress: {
                const auto &key = *static_cast<QKeyEvent *>(event);
                if (qobject_cast<QAbstractButton *>(target)) return isPress(key) && isRepeated(key);
                return isWindow(target) && !mayAnswer(target, key);
            }
            case QEvent::MouseButtonPress:
                if (!isWindow(target)) return false;
                ++presses;
                return isDropped = !isForWhatWasSeen(*static_cast<QMouseEvent *>(event));
            case QEvent::MouseButtonDblClick:
                return isWindow(target) && isDropped;  // the same press once more
            case QEvent::MouseButtonRelease:
                return isWindow(target) && std::exchange(isDropped, false);
            default:
                return false;
        }
    }

private:
    static bool isWindow(const QObject *target) { return target->inherits("QWidgetWindow"); }
    static bool isPress(const QKeyEvent &key) {  // of the button that has the keyboard
        return key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter || key.key() == Qt::Key_Space;
    }

    // On a busy computer Qt takes some repetitions for presses. They still come at the moment when the key "went up".
    bool isRepeated(const QKeyEvent &key) const {
        return key.isAutoRepeat() || (key.key() == letGo && key.timestamp() == letGoAt);
    }

    // Left to itself, Qt presses the button 0.1 s later, when the user may be elsewhere.
    bool pressAtOnce(QObject *target, const QShortcutEvent &keys) const {
        auto *button = qobject_cast<QAbstractButton *>(target);
        if (!button || keys.isAmbiguous()) return false;
        if (!isHeld) button->click();
        return true;
    }

    // Whoever writes on when a box comes answers nothing.
    bool mayAnswer(const QObject *window, const QKeyEvent &key) {
        const QWidget *box = QWidget::find(static_cast<const QWindow *>(window)->winId());
        if (!qobject_cast<const QDialog *>(box) || !qobject_cast<QAbstractButton *>(box->focusWidget())) return true;
        if (!first || first->window() != box) first = box->focusWidget();
        if (isPress(key)) {
            const qint64 rests = boxRests.remainingTime();
            if (rests > 1000) boxRests.setRemainingTime(1000);  // that was his try, and the next one counts
            return rests == 0;
        }
        const bool leadsOn = QList<int>{Qt::Key_Tab, Qt::Key_Backtab, Qt::Key_Left, Qt::Key_Right}.contains(key.key());
        const bool isCommand = key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
        const bool isLetter = !isCommand && !key.text().isEmpty() && key.text()[0].isPrint();
        // Buttons stand side by side: up and down are for the list that the user still thinks he is in.
        const bool isForList =
            (key.key() == Qt::Key_Up || key.key() == Qt::Key_Down) &&
            (qobject_cast<QPushButton *>(box->focusWidget()) || qobject_cast<QCheckBox *>(box->focusWidget()));
        if (leadsOn ? boxRests.hasExpired() : !isLetter && !isForList) return true;
        boxRests.setRemainingTime(1500);  // an empty line may follow
        // Or a part of the way would count: "Discard" in place of "Cancel"
        if (!isLetter && !refuses(*box)) first->setFocus();
        return false;
    }

    // Whether the button that has the keyboard leaves all as it is
    static bool refuses(const QWidget &box) {
        const auto *buttons = box.findChild<const QDialogButtonBox *>();
        auto *button = qobject_cast<QAbstractButton *>(box.focusWidget());
        const auto role = buttons ? buttons->buttonRole(button) : QDialogButtonBox::InvalidRole;
        return role == QDialogButtonBox::RejectRole || role == QDialogButtonBox::NoRole;
    }

    // A second press on one spot belongs to what the first one met.
    bool isForWhatWasSeen(const QMouseEvent &press) {
        QWidget *under = QApplication::widgetAt(press.globalPos());
        const QStyleHints &hints = *QGuiApplication::styleHints();
        const ulong pause = press.timestamp() - time;
        const bool isHere = (press.globalPos() - place).manhattanLength() < hints.startDragDistance();
        const bool isSecond = isHere && pause < ulong(hints.mouseDoubleClickInterval());
        // Who thinks that the first one did nothing clicks again a little later, but the page has turned. Who has typed
        // there has seen it.
        if (isHere && !isSecond && !hasTyped && pause < 2000 && met && !met->isVisible() && under &&
            met->window() == under->window())
            return false;
        hasTyped = false;
        time = press.timestamp();  // the window may have been busy meanwhile
        if (isSecond) return isTaken && under == met && !once.contains(under);
        met = under;
        place = press.globalPos();
        isTaken = under != tree.viewport() || rowsRest.hasExpired();
        // Or the next key would act on what he no longer means; with Ctrl or Shift he means that, too.
        if (!isTaken && !press.modifiers()) tree.goTo(nullptr);
        return isTaken;
    }

    ObjectTree &tree;
    QVector<QWidget *> once;  // a second press would delete what has come into the place of the first, or make another
    bool isHeld = false, isDropped = false, isTaken = false, hasTyped = false;
    int letGo = 0;  // the key that went up last
    ulong letGoAt = 0;
    QDeadlineTimer boxRests;  // until then nobody has read the box in front
    QPointer<QWidget> first;  // of its buttons that had the keyboard
    QPointer<QWidget> met;
    QPoint place;
    ulong time = 0;
};

}  // namespace

void byItself(KavettaM &w, const std::function<void()> &body) {
    const int before = w.KVGui.tvKavetta->changes;
    {
        const QScopedValueRollback<int> here(loopByItself, QThread::currentThread()->loopLevel());
        guard(w, body);
    }
    if (w.KVGui.tvKavetta->changes != before) rowsRest.setRemainingTime(400);
}

bool isByItself() { return loopByItself == QThread::currentThread()->loopLevel(); }

WhenDone::WhenDone(KavettaM &w) : w(w), presses(::presses) {}

void WhenDone::operator()(const std::function<void()> &body) const {
    presses == ::presses ? guard(w, body) : byItself(w, body);
}

void watchHand(KavettaM &w) { new Hand(w); }
