#pragma once

#include <QMainWindow>
#include <QTimer>

#include "media/library.h"
#include "ui_player_window.h"

// The window of the program KavettaMP, which plays one film or video stream and closes itself at the end.
class KavettaMP : public QMainWindow {
    Q_OBJECT

public:
    KavettaMP(std::unique_ptr<MediaLibrary> player, const QString &VideoURL);  // begins to play

private slots:
    void on_btnPlay_clicked(bool = false);
    void on_btnPause_clicked(bool = false);
    void on_btnStop_clicked(bool = false);
    void on_hsPlayTime_sliderMoved();
    void on_vsVolumeLevel_valueChanged();
    void on_btnHideControls_clicked(bool = false) { ToggleViewOfControls(); }
    void on_xbtnHideControls_clicked(bool = false) { ToggleViewOfControls(); }
    void on_btnShowFullScreen_clicked(bool = false) { ToggleViewOfPlayer(); }
    void on_actionToggleViewOfControls_triggered(bool = false) { ToggleViewOfControls(); }
    void on_actionToggleViewOfPlayer_triggered(bool = false) { ToggleViewOfPlayer(); }
    void on_actionClose_triggered(bool = false) { close(); }

    void ToggleViewOfControls();
    void ToggleViewOfPlayer();
    void VLCCheckAndUpdate();

private:
    void closeEvent(QCloseEvent *event) override;
    void setPaused(bool paused);

    Ui_KavettaMP KVGui;
    const std::unique_ptr<MediaLibrary> VLCPlayer;
    const QString VideoURL;
    QTimer VLCTimer;
    bool flgPaused = false;
    bool flgControlsAreShown = true;
    int flgDelayBeforeDelete = 0;  // looks in a row that found nothing playing, and nobody at work here
    QPoint mouse;                  // at the last look
};
