/*
 * Plays one film or stream in a window, beginning in the constructor, and closes the window some
 * seconds after the end. A timer looks at the player five times a second, moves the slider and
 * counts the looks since the end. The buttons keep that timer in step with the player: it runs
 * while something should play and rests during a pause or after a stop, so the window can't close
 * itself then.
 */
#include "media/player_window.h"

#include <QCursor>
#include <QShortcut>

KavettaMP::KavettaMP(std::unique_ptr<MediaLibrary> player, const QString &VideoURL)
    : VLCPlayer(std::move(player)), VideoURL(VideoURL) {
    // The next film of a list begins while the user writes somewhere.
    setAttribute(Qt::WA_ShowWithoutActivating, qEnvironmentVariableIsSet("KAVETTAMP_IN_THE_BACK"));
    KVGui.setupUi(this);
    KVGui.menuBar->hide();
    // The library draws into a window handle, so the frame needs one of its own. This has to be
    // done before playing begins at the end of the constructor.
    KVGui.fraMovie->setAttribute(Qt::WA_NativeWindow);
    VLCPlayer->showPictureIn(KVGui.fraMovie->winId());
    VLCTimer.setInterval(200);
    connect(&VLCTimer, &QTimer::timeout, this, &KavettaMP::VLCCheckAndUpdate);
    // setupUi has already connected the slots by name, so a change of the value here reaches the
    // player as well.
    KVGui.vsVolumeLevel->setValue(75);
    // Keys, and clicks beside the handle, move it too.
    connect(KVGui.hsPlayTime, &QSlider::actionTriggered, this, &KavettaMP::on_hsPlayTime_sliderMoved);

    new QShortcut(QKeySequence("Ctrl+Alt+F"), this, SLOT(ToggleViewOfPlayer()));
    connect(new QShortcut(Qt::Key_Escape, this), &QShortcut::activated, this, [this] {
        if (isFullScreen()) ToggleViewOfPlayer();
    });
    KVGui.fraMovie->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(KVGui.fraMovie, &QWidget::customContextMenuRequested, this,
            [this] { KVGui.menuPlayer->popup(QCursor::pos()); });
    on_btnPlay_clicked();
}

void KavettaMP::on_btnPlay_clicked(bool) {
    // During a pause this button resumes; only without one does the film start from the address
    // again.
    if (flgPaused) return setPaused(false);
    VLCPlayer->play(VideoURL);
    VLCTimer.start();
}

void KavettaMP::on_btnPause_clicked(bool) {
    // After a stop the timer rests and nothing is paused, so a press is ignored and can't leave
    // the button at "Resume" with nothing to resume.
    if (VLCTimer.isActive() || flgPaused) setPaused(!flgPaused);
}

// Time spent paused doesn't count as the end of the film.
void KavettaMP::setPaused(bool paused) {
    flgPaused = paused;
    VLCPlayer->setPaused(paused);
    paused ? VLCTimer.stop() : VLCTimer.start();
    KVGui.btnPause->setText(paused ? "Resume" : "Pause");
}

void KavettaMP::on_btnStop_clicked(bool) {
    // Otherwise the next press of Play would try to resume a film that was stopped, rather than
    // start it.
    flgPaused = false;
    KVGui.btnPause->setText("Pause");
    VLCTimer.stop();
    VLCPlayer->stop();
}

// Reads sliderPosition and not value: when actionTriggered arrives, the value is still the old
// one. A position of 750 becomes 0.75.
void KavettaMP::on_hsPlayTime_sliderMoved() { VLCPlayer->setPosition(KVGui.hsPlayTime->sliderPosition() / 1000.0); }

void KavettaMP::on_vsVolumeLevel_valueChanged() { VLCPlayer->setVolume(KVGui.vsVolumeLevel->value()); }

void KavettaMP::ToggleViewOfControls() {
    flgControlsAreShown = !flgControlsAreShown;
    for (QWidget *control :
         std::initializer_list<QWidget *>{KVGui.btnStop, KVGui.btnPlay, KVGui.btnPause, KVGui.hsPlayTime,
                                          KVGui.vsVolumeLevel, KVGui.btnHideControls, KVGui.btnShowFullScreen})
        control->setVisible(flgControlsAreShown);
}

void KavettaMP::ToggleViewOfPlayer() {
    const bool full = !isFullScreen();
    if (full)
        showFullScreen();
    else
        showNormal();
    KVGui.btnShowFullScreen->setText(full ? "Restore screen" : "Show full screen");
}

void KavettaMP::VLCCheckAndUpdate() {
    const QPoint before = std::exchange(mouse, QCursor::pos());
    const bool isUsed = mouse != before && frameGeometry().contains(mouse);  // a click would fall on what lies below
    if (isUsed || !VLCPlayer->hasEnded()) flgDelayBeforeDelete = 0;
    if (!VLCPlayer->hasEnded()) {
        if (!KVGui.hsPlayTime->isSliderDown()) KVGui.hsPlayTime->setValue(int(VLCPlayer->position() * 1000));
    } else if (++flgDelayBeforeDelete > 16) {
        close();
    } else if (!VLCPlayer->wasHeard()) {
        setWindowTitle("This can't be played");
    }
}

// However the window is closed, the timer goes first, so that no look follows at a player that was
// stopped here.
void KavettaMP::closeEvent(QCloseEvent *event) {
    VLCTimer.stop();
    VLCPlayer->stop();
    QMainWindow::closeEvent(event);
}
