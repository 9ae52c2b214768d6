#pragma once

#include <QApplication>
#include <QMessageBox>

#include "core/failure.h"

// What a slot or an event handler throws, the user reads, and the program goes on.
class Application : public QApplication {
public:
    using QApplication::QApplication;

    bool notify(QObject *receiver, QEvent *event) override {
        try {
            return QApplication::notify(receiver, event);
        } catch (const Failure &failure) {
            tell(failure.html);
        } catch (const std::exception &error) {
            tell(QString::fromLocal8Bit(error.what()).toHtmlEscaped());
        }
        return true;
    }

private:
    static void tell(const QString &html) {
        QMessageBox box(activeWindow());
        box.setWindowTitle("Kavetta");
        box.setInformativeText(html);
        box.exec();
    }
};
