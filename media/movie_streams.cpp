// Films and sound behind web pages
#include <QWebEngineView>

#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "media/movies.h"
#include "media/video_address.h"

void KavettaM::GetMetaDataForMovieDownload() {
    if (!DownloadURL.contains("http", Qt::CaseInsensitive)) return;
    DownloadInProgress = true;  // the window goes on living, but must not close now
    KVGui.pbarKavetta->setRange(0, 0);
    KVGui.pbarKavetta->show();
    const auto video = findVideo(DownloadURL, DownloadAudioOnly, MovieDLProxy);
    KVGui.pbarKavetta->hide();
    DownloadInProgress = false;
    DownloadURL = video ? video->url : "ERROR";
    DownloadTitle = video ? video->title : "ERROR";
    DownloadExt = video ? video->ext : "ERROR";
}

void KavettaM::on_actionWebPlayMovieStream_triggered(bool) {
    if (DownloadInProgress) return;
    DownloadURL = DownloadPage = QString::fromLatin1(GetActiveWeb().second->url().toEncoded());
    DownloadAudioOnly = false;
    GetMetaDataForMovieDownload();
    if (DownloadURL.contains("ERROR")) return message(*this, 2968);
    for (QWebEngineView *view : {KVGui.wkit1, KVGui.wkit2, KVGui.wkit3, KVGui.wkit4}) view->page()->setAudioMuted(true);
    showPage(*this, KVGui.stabMovieStreams);
    Movie::PlayStream(*this, DownloadTitle, DownloadURL);
}
