// Commands that are still to be written. The file shrinks and goes.
#include <QStatusBar>
#include <QTextDocument>
#include <QWebEngineView>

#include "mainwindow/kavettam.h"

static void notYet(KavettaM &w) { w.statusBar()->showMessage("This command is not there yet.", 4000); }

// Object creation commands
void KavettaM::on_actionNewOnlineRadioStation_triggered(bool) { notYet(*this); }
void KavettaM::on_actionNewPackage_triggered(bool) { notYet(*this); }
void KavettaM::on_actionNewTrack_triggered(bool) { notYet(*this); }
void KavettaM::on_btnCreateNewTrack_clicked(bool) { notYet(*this); }
void KavettaM::on_btnNewPackage_clicked(bool) { notYet(*this); }
void KavettaM::on_btnNewTrack_clicked(bool) { notYet(*this); }
void KavettaM::on_btnCreateNewMovie_clicked(bool) { notYet(*this); }
void KavettaM::on_btnCreateNewOnlineRadioStream_clicked(bool) { notYet(*this); }
void KavettaM::on_btnCreateNewPlaylist_clicked(bool) { notYet(*this); }

// Save commands
void KavettaM::on_btnSendAndSaveTIM_clicked(bool) { notYet(*this); }
void KavettaM::on_btnSaveMovie_clicked(bool) { notYet(*this); }
void KavettaM::on_btnSaveOnlineRadioStream_clicked(bool) { notYet(*this); }
void KavettaM::on_btnSavePlaylist_clicked(bool) { notYet(*this); }
void KavettaM::on_btnSaveTrack_clicked(bool) { notYet(*this); }

// Packager commands
void KavettaM::on_actionPackagerDeleteTreeItem_triggered(bool) { notYet(*this); }
void KavettaM::on_btnPackagerCancel_clicked(bool) { notYet(*this); }
void KavettaM::on_btnPackagerSave_clicked(bool) { notYet(*this); }
void KavettaM::on_btnPackagerMerge_clicked(bool) { notYet(*this); }

// Address helpers
QString KavettaM::GetCcToList(const QString &) { return {}; }
QString KavettaM::GetFromMailID(const QString &) { return {}; }

// Mail connection tests

// Invoice controls
void KavettaM::on_btnInvoiceMailTo_clicked(bool) { notYet(*this); }

// Embedded player controls
void KavettaM::on_actionMediaPlay_triggered(bool) { notYet(*this); }
void KavettaM::on_actionMediaPause_triggered(bool) { notYet(*this); }
void KavettaM::on_actionMediaStop_triggered(bool) { notYet(*this); }
void KavettaM::on_btnTrackPlay_clicked(bool) { notYet(*this); }
void KavettaM::on_btnTrackStop_clicked(bool) { notYet(*this); }
void KavettaM::on_btnTrackPause_clicked(bool) { notYet(*this); }
void KavettaM::on_MovieTimeSlider_sliderMoved() {}
void KavettaM::on_TrackTimeSlider_sliderMoved() {}
void KavettaM::on_vsVolumeSlider_valueChanged() {}
void KavettaM::ShowMetaData() {}
void KavettaM::VLCCheckAndUpdate() {}

// Play queue
void KavettaM::on_actionAddTrackToQueue_triggered(bool) { notYet(*this); }
void KavettaM::on_actionMediaRemoveFromQueue_triggered(bool) { notYet(*this); }
void KavettaM::on_btnPlaylistPlay_clicked(bool) { notYet(*this); }
void KavettaM::on_btnPlaylistStop_clicked(bool) { notYet(*this); }
void KavettaM::on_btnPlaylistPause_clicked(bool) { notYet(*this); }
void KavettaM::lstPlaylist_dragEnterEvent(QDragEnterEvent *) {}
void KavettaM::lstPlaylist_dragMoveEvent(QDragMoveEvent *) {}
void KavettaM::lstPlaylist_dropEvent(QDropEvent *) {}
void KavettaM::AddTrackToQueue() {}
void KavettaM::PlayList() {}
void KavettaM::TrackFinished() {}

// Removal of the shown media object
void KavettaM::on_btnMovieDelete_clicked(bool) { notYet(*this); }
void KavettaM::on_btnOnlineRadioStreamDelete_clicked(bool) { notYet(*this); }
void KavettaM::on_btnTrackDelete_clicked(bool) { notYet(*this); }

// Online radio streams: stream playlists and the radio page
void KavettaM::on_btnOnlineRadioStreamPause_clicked(bool) { notYet(*this); }
void KavettaM::on_btnOnlineRadioStreamPlay_clicked(bool) { notYet(*this); }
void KavettaM::on_btnOnlineRadioStreamStop_clicked(bool) { notYet(*this); }
void KavettaM::on_btnOnlineRadioStreamShowPage_clicked(bool) { notYet(*this); }
void KavettaM::on_chkOnlineRadioStreamRecAsOneTrack_stateChanged() {}
std::pair<QString, QString> KavettaM::GetRadioStreamMetaData(int) { return {}; }

// Radio recording
void KavettaM::on_btnRecord_clicked(bool) { notYet(*this); }

// Movie page
void KavettaM::on_actionMediaHideMovieNotes_triggered(bool) { notYet(*this); }
void KavettaM::on_actionMediaOpenWithExtApp_triggered(bool) { notYet(*this); }
void KavettaM::on_actionMediaShowMovieNotes_triggered(bool) { notYet(*this); }
void KavettaM::on_actionMediaSizeMovieBack_triggered(bool) { notYet(*this); }
void KavettaM::on_actionMediaSizeMovieToTab_triggered(bool) { notYet(*this); }
void KavettaM::on_btnMovieBookmark_clicked(bool) { notYet(*this); }
void KavettaM::on_btnMoviePlay_clicked(bool) { notYet(*this); }
void KavettaM::on_btnMovieStop_clicked(bool) { notYet(*this); }
void KavettaM::on_btnMoviePause_clicked(bool) { notYet(*this); }

// Movie streams and movie downloads
void KavettaM::on_actionWebDownloadFromURL_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebDownloadVideo_triggered(bool) { notYet(*this); }
void KavettaM::on_btnMovieDownload_clicked(bool) { notYet(*this); }
void KavettaM::on_btnMovieDownloadAudioOnly_clicked(bool) { notYet(*this); }
void KavettaM::on_actionWebPlayMovieStream_triggered(bool) { notYet(*this); }
void KavettaM::GetMetaDataForMovieDownload() {}

// Web views: active view, settings and page events
void KavettaM::on_actionWebToggleJS_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebTogglePlugins_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebClearLocalCache_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebToggleBrowsingMode_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebEnableAudioAgain_triggered(bool) { notYet(*this); }
void KavettaM::on_wkit1_loadFinished(bool) {}
void KavettaM::on_wkit2_loadFinished(bool) {}
void KavettaM::on_wkit3_loadFinished(bool) {}
void KavettaM::on_wkit4_loadFinished(bool) {}

// Web navigation, links and clipboard
void KavettaM::on_actionWebOpenLink_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebCopyPageURL_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebCopyLinkURL_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebGotoURL_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebCopyText_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebPageBack_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebPageForward_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebStop_triggered(bool) { notYet(*this); }
void KavettaM::on_btnWebPageBack_clicked(bool) { notYet(*this); }
void KavettaM::on_btnWebPageForward_clicked(bool) { notYet(*this); }
void KavettaM::WebLinkHovered(const QString &) {}

// Web downloads
void KavettaM::on_actionWebDownloadImage_triggered(bool) { notYet(*this); }
void KavettaM::WebDownloadSC(QWebEngineDownloadItem *) {}
void KavettaM::WebDownload(QWebEngineDownloadItem *) {}
