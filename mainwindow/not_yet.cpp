// Commands that are still to be written. The file shrinks and goes.
#include <QStatusBar>
#include <QTextDocument>
#include <QWebEngineView>

#include "mainwindow/kavettam.h"

static void notYet(KavettaM &w) { w.statusBar()->showMessage("This command is not there yet.", 4000); }

// Movie streams and movie downloads
void KavettaM::on_actionWebDownloadFromURL_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebDownloadVideo_triggered(bool) { notYet(*this); }
void KavettaM::on_btnMovieDownload_clicked(bool) { notYet(*this); }
void KavettaM::on_btnMovieDownloadAudioOnly_clicked(bool) { notYet(*this); }
