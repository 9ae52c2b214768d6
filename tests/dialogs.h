#pragma once

#include <QInputDialog>
#include <QMessageBox>
#include <QProgressDialog>
#include <QTextDocument>
#include <QtTest>

// Answers the next modal dialogs, each in the order of the list: "ok", "cancel", "yes", "no", "save" or "discard"; for
// a prompt the text to enter, for a file dialog the path, and "stop" for one that only asks for patience. What they
// said is kept in `said`, as plain text. A dialog too many or too few fails the test. As a person, it answers once the
// dialog has the keyboard: quicker, and the window gets its own activation late, which takes selections away.
class DialogAnswers : public QObject {
    // Where no dialog came there is an empty text: the test goes on, and tells which one is missing.
    struct Texts : QStringList {
        QString operator[](int i) const { return value(i); }
        QString last() const { return value(size() - 1); }
    };

public:
    explicit DialogAnswers(const QStringList &answers) : waiting(answers) {
        ++alive;
        connect(&timer, &QTimer::timeout, this, [this] {
            auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
            if (!dialog || !dialog->isVisible() || (isPatient(dialog) && waiting.value(0) != "stop")) return;
            if (!dialog->isActiveWindow() && ++unheard < 200) return;
            unheard = 0;
            waiting.isEmpty() ? refuse(dialog) : answer(dialog, waiting.takeFirst());
        });
        timer.start(5);
    }
    ~DialogAnswers() override {
        const bool allCame = QTest::qWaitFor([this] { return waiting.isEmpty(); }, 500);  // some come late
        --alive;
        if (!allCame) QTest::qFail(qPrintable("No dialog came for: " + waiting.join(", ")), __FILE__, __LINE__);
    }

    static bool isPatient(const QDialog *dialog) { return qobject_cast<const QProgressDialog *>(dialog); }
    static QString textOf(const QDialog *dialog) {
        QString html = dialog->windowTitle();
        if (auto *box = qobject_cast<const QMessageBox *>(dialog)) html = box->text() + box->informativeText();
        if (auto *input = qobject_cast<const QInputDialog *>(dialog)) html = input->labelText();
        if (auto *progress = qobject_cast<const QProgressDialog *>(dialog)) html = progress->labelText();
        QTextDocument document;
        document.setHtml(html);
        return document.toPlainText().remove('_').trimmed();
    }
    static void refuse(QDialog *dialog) {
        QTest::qFail(qPrintable("Unexpected dialog: " + textOf(dialog)), __FILE__, __LINE__);
        dialog->reject();
    }

    QStringList waiting;
    Texts said;
    static inline int alive = 0;

private:
    void answer(QDialog *dialog, const QString &answer) {
        said << textOf(dialog);
        if (answer == "cancel" || answer == "stop") return dialog->reject();
        if (auto *box = qobject_cast<QMessageBox *>(dialog)) {
            const QHash<QString, QMessageBox::StandardButton> buttons = {{"yes", QMessageBox::Yes},
                                                                         {"no", QMessageBox::No},
                                                                         {"save", QMessageBox::Save},
                                                                         {"discard", QMessageBox::Discard}};
            QAbstractButton *button = box->button(buttons.value(answer, QMessageBox::Ok));
            return button ? button->click() : refuse(dialog);
        }
        if (answer != "ok") {
            if (auto *input = qobject_cast<QInputDialog *>(dialog))
                input->inputMode() == QInputDialog::IntInput ? input->setIntValue(answer.toInt())
                                                             : input->setTextValue(answer);
            else if (auto *line = dialog->findChild<QLineEdit *>())
                line->setText(answer);
        }
        dialog->accept();
    }

    QTimer timer;
    int unheard = 0;  // times that a dialog was seen without the keyboard
};
