// Commands that are still to be written. The file shrinks and goes.
#include <QStatusBar>
#include <QTextDocument>
#include <QWebEngineView>

#include "mainwindow/kavettam.h"

static void notYet(KavettaM &w) { w.statusBar()->showMessage("This command is not there yet.", 4000); }

// Address helpers
QString KavettaM::GetCcToList(const QString &) { return {}; }
QString KavettaM::GetFromMailID(const QString &) { return {}; }

// Movie streams and movie downloads
void KavettaM::on_actionWebDownloadFromURL_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebDownloadVideo_triggered(bool) { notYet(*this); }
void KavettaM::on_btnMovieDownload_clicked(bool) { notYet(*this); }
void KavettaM::on_btnMovieDownloadAudioOnly_clicked(bool) { notYet(*this); }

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
