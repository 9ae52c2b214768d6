#include "mainwindow/messages.h"

#include <QAccessible>
#include <QAction>
#include <QInputDialog>
#include <QMessageBox>
#include <QTimer>

#include "core/database.h"
#include "core/names.h"
#include "core/richtext.h"
#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"

// While the program starts, the window is not there yet: the box then stands in the middle of the screen.
static QWidget *parentFor(KavettaM &w) { return w.isVisible() ? &w : nullptr; }

// Of what comes while the user does something else. All that wait are read together.
static void leaveNotice(KavettaM &w, const QString &html, bool isQuestion) {
    QPushButton *notice = w.KVGui.btnNotice;
    const QString paragraph = "<p>" + html + (isQuestion ? "<br>" + GetMsgHTML(4450) : "") + "</p>";
    if (notice->isHidden()) notice->setToolTip({});
    if (notice->toolTip().contains(paragraph)) return;
    notice->setToolTip(notice->toolTip() + paragraph);
    QString words = wordsOf(html).simplified();
    if (words.size() > 80) words = words.left(80) + "\u2026";
    notice->setText(words.replace('&', "&&"));
    notice->show();
    QAccessibleEvent alert(notice, QAccessible::Alert);
    QAccessible::updateAccessibility(&alert);
}

void KavettaM::on_btnNotice_clicked(bool) {
    KVGui.btnNotice->hide();
    messageHtml(*this, KVGui.btnNotice->toolTip());
}

static int showBox(KavettaM &w, const QString &html, const QString &title, QMessageBox::StandardButtons buttons,
                   QMessageBox::StandardButton defaultButton = QMessageBox::NoButton, const QString &yes = {}) {
    if (isByItself()) return leaveNotice(w, html, buttons != QMessageBox::Ok), QMessageBox::NoButton;
    QMessageBox box(parentFor(w));
    box.setWindowTitle(title.isEmpty() ? w.ProgramName : title);
    if (title.isEmpty())
        box.setText("<span style=\"font-size:3pt; color:#c3c9d2\">" + w.msgLine.repeated(3) + "</span>");
    box.setInformativeText(w.msgStartFormat + html + w.msgEndFormat);
    box.setStandardButtons(buttons);
    box.setDefaultButton(defaultButton);
    if (!yes.isEmpty()) box.button(QMessageBox::Yes)->setText(yes);
    if (buttons & QMessageBox::Close) box.button(QMessageBox::Close)->setText(GetMsgText(4253));
    return box.exec();
}

void message(KavettaM &w, int number) { messageHtml(w, GetMsgHTML(number)); }

void messageHtml(KavettaM &w, const QString &html, const QString &title) { showBox(w, html, title, QMessageBox::Ok); }

static const char *const noDate = "noDate";

void tellNoDate(KavettaM &w, const QString &typed) {
    const QString text = GetMsgText(5102).replace("_Text_", typed.left(60));
    w.statusBar()->setProperty(noDate, text);
    w.statusBar()->showMessage(text, 10000);
}

void tellSaved(KavettaM &w, const QString &title) {
    const QString saved = "\u201c" + named(title) + "\u201d was saved.", before = w.statusBar()->currentMessage();
    // Leaving a field for the button has refused what stood there.
    const bool hasRefused = !before.isEmpty() && before == w.statusBar()->property(noDate);
    w.statusBar()->showMessage(hasRefused ? saved + ' ' + before : saved, hasRefused ? 10000 : 4000);
}

void tellSettingsSaved(KavettaM &w) { w.statusBar()->showMessage(GetMsgText(3600), 4000); }

void tellCount(KavettaM &w, int number, int count) {
    w.statusBar()->showMessage(GetMsgText(number).replace("_Count_", QString::number(count)), 10000);
}

static const char *const ofText = "ofText";

void tellOfText(KavettaM &w, const QString &text) {
    w.statusBar()->setProperty(ofText, text);
    w.statusBar()->showMessage(text, 10000);
}

void forgetOfText(KavettaM &w) {
    if (w.statusBar()->currentMessage() == w.statusBar()->property(ofText)) w.statusBar()->clearMessage();
}

bool ask(KavettaM &w, int number, const QString &title) { return ask(w, GetMsgHTML(number), title); }

bool ask(KavettaM &w, const QString &html, const QString &title) {
    return showBox(w, html, title, QMessageBox::Yes | QMessageBox::No) == QMessageBox::Yes;
}

bool askToOpen(KavettaM &w, int number, const QString &name) {
    const QString html = GetMsgHTML(number).replace("_Name_", cutName(name).left(200).toHtmlEscaped());
    return showBox(w, html, {}, QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes;
}

std::optional<bool> askToSave(KavettaM &w, const QString &html) {
    const int answer = showBox(w, html, {}, QMessageBox::Save | QMessageBox::Discard | QMessageBox::Cancel);
    if (answer != QMessageBox::Save && answer != QMessageBox::Discard) return {};  // dismissed in whatever way
    return answer == QMessageBox::Save;
}

bool askToDelete(KavettaM &w, const QString &html, int button) {
    return showBox(w, html, {}, QMessageBox::Yes | QMessageBox::Cancel, QMessageBox::Cancel, GetMsgText(button)) ==
           QMessageBox::Yes;
}

bool endAllTheSame(KavettaM &w, const QString &reasonHtml) {
    return showBox(w, reasonHtml, {}, QMessageBox::Yes | QMessageBox::Cancel, QMessageBox::Cancel, GetMsgText(4253)) ==
           QMessageBox::Yes;
}

bool askToGoOn(KavettaM &w, const QString &html, const QString &button) {
    return showBox(w, html, {}, QMessageBox::Yes | QMessageBox::Close, QMessageBox::Yes, button) == QMessageBox::Yes;
}

std::optional<QString> prompt(KavettaM &w, const QString &labelHtml, const QString &proposal, QSize size,
                              QLineEdit::EchoMode echo, const QString &title) {
    if (isByItself()) return leaveNotice(w, labelHtml, true), std::nullopt;
    QInputDialog dialog(parentFor(w));
    dialog.setWindowTitle(title.isEmpty() ? w.ProgramName : title);
    dialog.setLabelText(labelHtml);
    dialog.setTextEchoMode(echo);
    dialog.setTextValue(proposal);
    if (echo == QLineEdit::Password) letShow(dialog.findChild<QLineEdit *>());
    dialog.resize(size);
    if (dialog.exec() != QDialog::Accepted) return {};
    const QString text = dialog.textValue();
    return text.isNull() ? "" : text;
}

void letShow(QLineEdit *password) {
    // Nobody sees what is there already, and a new password typed behind it would be neither.
    struct TypedAnew : QObject {
        using QObject::QObject;
        bool eventFilter(QObject *field, QEvent *event) override {
            if (event->type() != QEvent::FocusIn) return false;
            const Qt::FocusReason reason = static_cast<QFocusEvent *>(event)->reason();
            // Whoever comes back from another window or a menu goes on where he was.
            if (reason != Qt::ActiveWindowFocusReason && reason != Qt::PopupFocusReason)
                QMetaObject::invokeMethod(static_cast<QLineEdit *>(field), &QLineEdit::selectAll, Qt::QueuedConnection);
            return false;
        }
    };
    password->installEventFilter(new TypedAnew(password));
    const QIcon show("images/ui/showPassword.png"), hide("images/ui/hidePassword.png");
    QAction *button = password->addAction(show, QLineEdit::TrailingPosition);
    button->setToolTip(GetMsgText(3555));
    QObject::connect(button, &QAction::triggered, password, [=] {
        const bool isHidden = password->echoMode() == QLineEdit::Password;
        password->setEchoMode(isHidden ? QLineEdit::Normal : QLineEdit::Password);
        button->setIcon(isHidden ? hide : show);
    });
}

QString firstLines(const QStringList &htmlLines, const QString &lineBreak) {
    const int shown = 12;
    QString html;
    for (const QString &line : htmlLines.mid(0, shown)) html += lineBreak + line;
    if (htmlLines.size() > shown) html += lineBreak + QString("and %1 more").arg(htmlLines.size() - shown);
    return html;
}

QString onlyOne(KavettaM &w) {
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    const QList<QTreeWidgetItem *> selected = w.KVGui.tvKavetta->selectedItems();
    if (!item || selected.size() < 2 ||
        std::all_of(selected.begin(), selected.end(),
                    [&](const QTreeWidgetItem *other) { return KVTree::isWithin(other, item); }))
        return {};
    return GetMsgText(3203)
        .replace("_Count_", QString::number(selected.size()))
        .replace("_Title_", named(item->text(0)));
}

TellsOnlyOne::~TellsOnlyOne() {
    if (!text.isEmpty()) w.statusBar()->showMessage(text, 10000);
}

QString aboutFiles(const QString &said, const QStringList &files) {
    QStringList lines;
    for (const QString &file : files) lines << file.toHtmlEscaped();
    return lines.isEmpty() ? QString() : "<br><br>" + said + firstLines(lines);
}

bool databaseIsOpen(KavettaM &w) {
    if (!w.DBOpenWentFine) message(w, 3016);
    return w.DBOpenWentFine;
}

PausedTimers::PausedTimers(KavettaM &w)
    : w(w), watching(w.WatchDirTimer.isActive()), previewing(w.PreviewMode && w.TreePreviewTimer.isActive()) {
    w.WatchDirTimer.stop();
    w.TreePreviewTimer.stop();
}

PausedTimers::~PausedTimers() {
    if (watching) w.WatchDirTimer.start();
    if (previewing && w.PreviewMode) w.TreePreviewTimer.start();
}

void guard(KavettaM &w, const std::function<void()> &body) {
    try {
        body();
    } catch (const Database::Locked &failure) {
        if (isByItself()) return messageHtml(w, failure.html);
        // What was typed during the wait is for the page, not for the box.
        QTimer::singleShot(100, &w, [&w, html = failure.html] { messageHtml(w, html); });
    } catch (const Failure &failure) {
        if (!failure.html.isEmpty()) messageHtml(w, failure.html);
    } catch (const std::exception &error) {
        messageHtml(w, QString::fromLocal8Bit(error.what()).toHtmlEscaped());
    }
}
