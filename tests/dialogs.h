#pragma once

#include <QApplication>
#include <QDialog>
#include <QInputDialog>
#include <QTimer>
#include <memory>

// Answers the next modal dialogs, each in the order of the list: "cancel", "ok", or the text for a prompt. The number
// of those that are still waited for can be asked at the end.
class DialogAnswers : public QObject {
public:
    explicit DialogAnswers(const QStringList &answers) : waiting(answers) {
        connect(&timer, &QTimer::timeout, this, [this] {
            auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
            if (!dialog || waiting.isEmpty()) return;
            const QString answer = waiting.takeFirst();
            auto *prompt = qobject_cast<QInputDialog *>(dialog);
            if (prompt && prompt->inputMode() == QInputDialog::IntInput)
                prompt->setIntValue(answer.toInt());
            else if (prompt && answer != "ok" && answer != "cancel")
                prompt->setTextValue(answer);
            answer == "cancel" ? dialog->reject() : dialog->accept();
        });
        timer.start(5);
    }
    QStringList waiting;

private:
    QTimer timer;
};
