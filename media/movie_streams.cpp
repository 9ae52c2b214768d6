// Films and sound behind web pages
#include <QFile>
#include <QScopeGuard>
#include <QWebEngineView>

#include "core/formats.h"
#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "media/movies.h"
#include "media/video_address.h"
#include "transfer/downloads.h"
#include "transfer/watched_folder.h"
#include "tree/place.h"

void KavettaM::GetMetaDataForMovieDownload() {
    if (!DownloadURL.contains("http", Qt::CaseInsensitive)) return;
    DownloadWait wait(*this);
    const auto video = findVideo(std::exchange(DownloadURL, {}), DownloadAudioOnly, MovieDLProxy, wait.loop);
    wait.check();
    DownloadURL = video ? video->url : "ERROR";
    DownloadTitle = video ? video->title : "ERROR";
}

// Whether there was one. The user has read the message when not.
static bool findMovie(KavettaM &w, const QString &address, const QString &title, int notFound) {
    if (w.DownloadInProgress) return message(w, 3043), false;
    const WhenDone whenDone(w);
    w.DownloadURL = address;
    w.DownloadTitle = title;  // for what is no web page but the film itself
    w.DownloadAudioOnly = false;
    w.GetMetaDataForMovieDownload();
    if (w.DownloadURL != "ERROR") return true;
    w.DownloadURL.clear();
    whenDone([&] { message(w, notFound); });
    return false;
}

// Films and sound have zeros at their beginning, and what tells why there is none has not.
static bool isApology(const QString &file) {
    QFile beginning(file);
    const bool isText = beginning.open(QFile::ReadOnly) && !beginning.read(10'000).contains('\0');
    return isText || GetFormatType(file).MimeType.startsWith("text/");
}

// Stores what lies at DownloadURL as a film with the name DownloadTitle.
static void downloadMovie(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    QWidget *const page = gui.stabMovieStreams;
    const QString address = w.DownloadURL, title = w.DownloadTitle;
    if (w.PreviewMode) w.TogglePreviewMode();
    const WhenDone whenDone(w);
    const int place = placeForLater(w, Root::Movies);
    const QString file = KVDownload::FromURL(w);
    w.DownloadURL.clear();
    if (file.isEmpty()) return;
    whenDone([&] {
        if (isApology(file)) return QFile::remove(file), message(w, 2968);
        const bool isShown = openObject(page) < 0 && gui.txtMovieStreamURL->text() == address;
        QString name = isShown ? gui.txtMovieStreamName->text() : title;  // as the user calls it by now
        if (name.isEmpty()) name = QUrl(address).fileName();
        name.remove(".m3u8", Qt::CaseInsensitive);  // the list of its pieces
        Object film;
        storeArrived(w, file, name, [&] { film = Movie::SaveNewMovie(w, name, file, address, place); });
        if ((isShown || !isByItself()) && follow(w, page, film.id)) showPage(w, page);
        tellSaved(w, name);
    });
}

void Movie::DownloadFromAddress(KavettaM &w, const QString &question, int notFound) {
    const auto typed = prompt(w, question, "http://www.");
    if (!typed) return;
    const QUrl address = QUrl::fromUserInput(*typed);
    if (findMovie(w, QString::fromLatin1(address.toEncoded()), address.fileName(), notFound)) downloadMovie(w);
}

void KavettaM::on_actionWebDownloadFromURL_triggered(bool) {
    if (!DownloadInProgress && databaseIsOpen(*this)) Movie::DownloadFromAddress(*this, GetMsgHTML(3153), 2968);
}

void KavettaM::on_actionWebDownloadVideo_triggered(bool) {
    if (DownloadInProgress || !databaseIsOpen(*this)) return;
    const QWebEngineView *view = GetActiveWeb().second;
    const QString webPage = QString::fromLatin1(view->url().toEncoded());
    const WhenDone whenDone(*this);
    if (!findMovie(*this, webPage, view->title(), 2968)) return;
    whenDone([&] {
        showPage(*this, KVGui.stabMovieStreams);
        Movie::ShowStream(*this, DownloadTitle, DownloadURL, webPage);
    });
    downloadMovie(*this);
}

void KavettaM::on_actionWebPlayMovieStream_triggered(bool) {
    if (DownloadInProgress) return;
    const QWebEngineView *shown = GetActiveWeb().second;
    const QString webPage = QString::fromLatin1(shown->url().toEncoded());
    const WhenDone whenDone(*this);
    if (!findMovie(*this, webPage, shown->title(), 2968)) return;
    for (QWebEngineView *view : {KVGui.wkit1, KVGui.wkit2, KVGui.wkit3, KVGui.wkit4}) view->page()->setAudioMuted(true);
    whenDone([&] {
        showPage(*this, KVGui.stabMovieStreams);
        Movie::ShowStream(*this, DownloadTitle, DownloadURL, webPage);
        Movie::PlayStream(*this, DownloadURL);
    });
}

void KavettaM::on_btnMovieDownload_clicked(bool) {
    if (DownloadInProgress) return message(*this, 3043);
    if (!databaseIsOpen(*this)) return;
    DownloadAudioOnly = false;
    DownloadURL = KVGui.txtMovieStreamURL->text();
    DownloadTitle = KVGui.txtMovieStreamName->text();
    downloadMovie(*this);
}

void KavettaM::on_btnMovieDownloadAudioOnly_clicked(bool) {
    if (DownloadInProgress) return message(*this, 3043);
    if (!databaseIsOpen(*this)) return;
    const QString name = "AudioOnly " + KVGui.txtMovieStreamName->text();
    const auto onlyNow = qScopeGuard([&] { DownloadAudioOnly = false; });
    DownloadAudioOnly = true;
    DownloadURL = DownloadPage.isEmpty() ? KVGui.txtMovieStreamURL->text() : DownloadPage;
    const WhenDone whenDone(*this);
    const int place = placeForLater(*this);
    GetMetaDataForMovieDownload();
    if (DownloadURL == "ERROR") {
        DownloadURL.clear();
        return whenDone([&] { message(*this, 2962); });
    }
    const QString file = KVDownload::FromURL(*this);
    whenDone([&] {
        if (!file.isEmpty() && isApology(file)) return QFile::remove(file), message(*this, 2962);
        KVDownload::Store(*this, file, name, place);
    });
}
