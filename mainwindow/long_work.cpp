#include "mainwindow/long_work.h"

#include <QApplication>
#include <QProgressDialog>
#include <QTimer>

#include "lang/texts.h"
#include "mainwindow/kavettam.h"

namespace {

struct StaysOpen : QObject {
    using QObject::QObject;
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() != QEvent::Close) return false;
        event->ignore();
        return true;
    }
};

}  // namespace

LongWork::LongWork(KavettaM &w) : w(w), staysOpen(new StaysOpen(&w)) {
    w.installEventFilter(staysOpen);
    QApplication::setOverrideCursor(Qt::WaitCursor);
}

LongWork::~LongWork() {
    if (isShown) w.KVGui.pbarKavetta->hide();
    QApplication::restoreOverrideCursor();
    delete staysOpen;
}

// Nor do timers run: what they store would have to wait for the work, and the window with them.
static void processEvents() {
    QApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::X11ExcludeTimers);
}

void LongWork::show(double part) {
    isShown = true;
    w.KVGui.pbarKavetta->setRange(0, 1000);
    w.KVGui.pbarKavetta->setValue(int(1000 * part));
    w.KVGui.pbarKavetta->show();
    processEvents();
}

void LongWork::run(const std::function<void()> &work, const std::function<double()> &part) {
    auto done = std::async(std::launch::async, work);
    while (done.wait_for(std::chrono::milliseconds(50)) == std::future_status::timeout)
        part ? show(part()) : processEvents();
    done.get();
}

bool waitOrStop(KavettaM &w, std::future<void> &work, const QString &text, const std::function<double()> &part) {
    const auto isOver = [&](int milliseconds) {
        return work.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
    };
    if (!isOver(300)) {
        QProgressDialog waiting(text, GetMsgText(3302), 0, part ? 1000 : 0, &w);
        waiting.setWindowTitle(w.ProgramName);
        waiting.setAutoReset(false);
        QTimer look;
        look.callOnTimeout([&] {
            if (isOver(0)) return waiting.accept();
            if (part) waiting.setValue(int(1000 * part()));
        });
        look.start(100);
        if (waiting.exec() != QDialog::Accepted) return false;
    }
    work.get();
    return true;
}
