#include "program/keys_and_clicks.h"

#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QKeyEvent>
#include <QShortcut>

#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "tree/copy.h"

namespace {

// Some commands take two keys in a row, such as Ctrl+G and then 1. Left to itself, Qt keeps the second one from
// everybody also when it completes nothing, and whoever wrote on after Escape missed a letter.
class KeysInARow : public QObject {
public:
    explicit KeysInARow(KavettaM &w) : QObject(&w), w(w) {
        for (auto *button : w.findChildren<QAbstractButton *>())
            if (button->shortcut().count() > 1) buttons << button;
        qApp->installEventFilter(this);
    }

    bool eventFilter(QObject *target, QEvent *event) override {
        if (event->type() == QEvent::MouseButtonPress) first = 0;
        const bool isPress = event->type() == QEvent::KeyPress;
        if (!isPress && event->type() != QEvent::ShortcutOverride) return false;
        const QWidget *list = isPress ? nullptr : QApplication::activePopupWidget();
        if (list && !list->focusProxy()) {  // an open one gets the key for itself, but for one that proposes words
            event->accept();
            return false;
        }
        if (target != w.focusWidget() && !list) return false;
        const auto *key = static_cast<QKeyEvent *>(event);
        if (key->key() >= Qt::Key_Shift && key->key() <= Qt::Key_ScrollLock) return false;

        const int pressed = key->key() | int(key->modifiers() & ~Qt::KeypadModifier);
        QAbstractButton *command = nullptr;
        bool begins = false;
        for (QAbstractButton *button : buttons) {
            const QKeySequence keys = button->shortcut();
            if (keys[0] == first && keys[1] == pressed) command = button;
            begins |= keys[0] == pressed;
        }
        if (!isPress) {
            event->setAccepted(begins || command);  // then Qt doesn't look for a command itself
            return event->isAccepted();
        }
        // Where somebody writes, Escape and a letter are just that.
        const bool writes = w.focusWidget()->testAttribute(Qt::WA_InputMethodEnabled) && !key->modifiers();
        first = begins && !writes ? pressed : 0;
        if (command) command->click();
        return command;
    }

private:
    KavettaM &w;
    QVector<QAbstractButton *> buttons;
    int first = 0;  // the key that was pressed just before, when it begins such a command
};

// The keys sit on buttons that nobody sees; the menus tell them.
void showKeysInMenus(KavettaM &w) {
    const QHash<QString, QString> otherNames = {
        {"DeleteTreeItem", "Remove"}, {"RenameTreeItem", "Rename"}, {"Find", "EditFind"}, {"FindNext", "EditFindNext"}};
    for (const auto *button : w.findChildren<QPushButton *>(QRegularExpression("^xbtn"))) {
        const QString name = button->objectName().mid(4);
        auto *action = w.findChild<QAction *>("action" + otherNames.value(name, name));
        if (action && action->shortcut().isEmpty() && !button->shortcut().isEmpty())
            action->setText(action->text() + '\t' + button->shortcut().toString(QKeySequence::NativeText));
    }
}

void openByReturn(const Ui_Kavetta &gui) {
    for (QAbstractItemView *view : std::initializer_list<QAbstractItemView *>{
             gui.tvKavetta, gui.lstSearchFor, gui.tvInbox, gui.tvOutbox, gui.lstPlaylist})
        for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Enter}) {
            auto *open = new QShortcut(key, view, nullptr, nullptr, Qt::WidgetShortcut);
            QObject::connect(open, &QShortcut::activated, view, [view] {
                if (view->currentIndex().isValid()) emit view->doubleClicked(view->currentIndex());
            });
        }
}

// The keys that everybody tries. The name of what was copied can be pasted into a text, too.
void copyByKeys(const Ui_Kavetta &gui) {
    const auto connect = [tree = gui.tvKavetta](QKeySequence::StandardKey keys, QAction *command) {
        auto *shortcut = new QShortcut(keys, tree, nullptr, nullptr, Qt::WidgetShortcut);
        QObject::connect(shortcut, &QShortcut::activated, command, [=] {
            if (keys == QKeySequence::Copy && tree->currentItem())
                QApplication::clipboard()->setText(tree->currentItem()->text(0));
            command->trigger();
        });
    };
    connect(QKeySequence::Cut, gui.actionCut);
    connect(QKeySequence::Copy, gui.actionCopy);
    connect(QKeySequence::Paste, gui.actionPaste);
}

// Escape gives up a move in the tree.
class KeepsByEscape : public QObject {
public:
    explicit KeepsByEscape(KavettaM &w) : QObject(&w), w(w) { w.KVGui.tvKavetta->installEventFilter(this); }
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape)
            freeCutItem(w);
        return false;
    }

private:
    KavettaM &w;
};

// The wheel moves the page. A field beneath the mouse would change by it, unseen, unless the user works in it.
class WheelsWhereOneWorks : public QObject {
public:
    explicit WheelsWhereOneWorks(KavettaM &w) : QObject(&w) {
        for (QWidget *field : w.findChildren<QWidget *>()) {
            if (!qobject_cast<QComboBox *>(field) && !qobject_cast<QAbstractSpinBox *>(field)) continue;
            if (field->focusPolicy() == Qt::WheelFocus) field->setFocusPolicy(Qt::StrongFocus);
            field->installEventFilter(this);
        }
    }
    bool eventFilter(QObject *field, QEvent *event) override {
        if (event->type() != QEvent::Wheel || static_cast<QWidget *>(field)->hasFocus()) return false;
        event->ignore();  // for what lies around it
        return true;
    }
};

// Whoever clicks on one of these tabs writes there next, and not in the page beside it, which had the focus.
void writeWhereClicked(const Ui_Kavetta &gui) {
    const QHash<QWidget *, QWidget *> fields = {{gui.tabDontForget, gui.txtDF},
                                                {gui.tabSearchAndReplace, gui.txtReplaceSearchFor},
                                                {gui.tabNotes, gui.txtScratchPad}};
    const auto write = [tabs = gui.tabMainL, fields](int clicked) {
        if (QWidget *field = fields.value(tabs->widget(clicked))) field->setFocus();
    };
    QObject::connect(gui.tabMainL, &QTabWidget::tabBarClicked, gui.tabMainL, write, Qt::QueuedConnection);
}

// The search field says what it is for, in as many words as there is room for.
class FittingHint : public QObject {
public:
    explicit FittingHint(QLineEdit *field) : QObject(field), field(field), full(field->placeholderText()) {
        field->installEventFilter(this);
    }
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::Resize) {
            const bool fits = field->fontMetrics().horizontalAdvance(full + "MM") < field->width();
            field->setPlaceholderText(fits ? full : GetMsgText(3710));
        }
        return false;
    }

private:
    QLineEdit *field;
    const QString full;
};

}  // namespace

void connectKeysAndClicks(KavettaM &w) {
    copyByKeys(w.KVGui);
    new KeepsByEscape(w);
    watchHand(w);
    new WheelsWhereOneWorks(w);
    writeWhereClicked(w.KVGui);
    openByReturn(w.KVGui);
    new FittingHint(w.KVGui.txtSearchFor);
    new KeysInARow(w);
    showKeysInMenus(w);
}
