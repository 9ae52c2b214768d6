#include "media/movies.h"

#include <QFileDialog>
#include <QInputDialog>

#include "core/formats.h"
#include "core/kinds.h"
#include "core/names.h"
#include "editor/edit.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "media/media_page.h"
#include "transfer/import_files.h"
#include "tree/objects.h"
#include "tree/place.h"
#include "tree/removal.h"
#include "tree/tree.h"

// A site whose addresses end with the visit
static const char *const passingAddresses = "googlevideo.com";

static MediaPage moviePage(const Ui_Kavetta &gui) {
    return {.type = Entry::Movie,
            .widget = gui.stabMovieStreams,
            .fields = {{"voDisplayName", gui.txtMovieStreamName},
                       {"voGenre", gui.txtMovieGenre},
                       {"voOrgFileName", gui.txtMovieStreamURL}},
            .notes = gui.txtMovieNotes,
            .encrypt = gui.chkMovieEncrypt,
            .modified = "voModDate"};
}

// A stream, or an address that was typed, can be downloaded and bookmarked; a stored film can be saved and deleted.
static void setFromStream(KavettaM &w, bool stream) {
    const Ui_Kavetta &gui = w.KVGui;
    w.PlayFromStream = stream;
    for (QWidget *button : {gui.btnMovieDownload, gui.btnMovieDownloadAudioOnly, gui.btnMovieBookmark})
        button->setVisible(stream);
    for (QWidget *button : {gui.btnSaveMovie, gui.btnMovieDelete}) button->setVisible(!stream);
}

static const HoldsObject page([](const Ui_Kavetta &gui) {
    Page page = holdsMedia<moviePage>(gui);
    page.read = [](KavettaM &w, int DBID) -> Fill {
        const Fill fill = readMedia(w, moviePage(w.KVGui), DBID);
        if (!fill) return {};
        return [&w, fill, DBID] {
            fill();
            setFromStream(w, DBID == 0);
            w.DownloadPage.clear();
        };
    };
    page.open = {gui.txtMovieStreamName, gui.txtMovieStreamURL};  // of a stream
    return page;
});

static void openMovie(KavettaM &w, int DBID) {
    if (turnTo(w, w.KVGui.stabMovieStreams, DBID)) Movie::PlayMovie(w, DBID);
}

static void openStream(KavettaM &w, int DBID) {
    const BinData bookmark = GetBinData(w, DBID);
    if (bookmark.unreadable) return;
    const QString address = QString::fromUtf8(bookmark.binData);
    if (Movie::PlayStream(w, address) != Play::Begins) return;
    Movie::ShowStream(w, bookmark.binDisplayName, address);
    showPage(w, w.KVGui.stabMovieStreams);
}

static const Opens movies({Entry::Movie, {700, 716}}, openMovie, Movie::GetMovieData);
static const Opens streams({Entry::MovieStream}, openStream, Opens::nothing);

void Movie::CreateNewMovie(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    // The stream that was played last is the one to be kept.
    if (!w.DownloadURL.isEmpty() && w.DownloadURL == w.KVGui.txtMovieStreamURL->text())
        return w.on_btnMovieDownload_clicked();

    const QStringList sources = {"1) Movie is on Local hard disk", "2) Movie is an URL on the Internet"};
    bool chosen;
    const QString source =
        QInputDialog::getItem(&w, w.ProgramName, "Select the source location of the movie", sources, 0, false, &chosen);
    if (!chosen) return;
    if (source == sources[1]) return DownloadFromAddress(w, GetMsgText(3052), 2958);
    const auto ask = [&] {
        const QString path = QFileDialog::getOpenFileName(
            &w, GetMsgText(3051), firstFolder(w.LastUsedImportDir, QStandardPaths::MoviesLocation),
            "Movie file types (*.3gp *.3g2 *.mp4 *.ogv *.mov *.qt *.m4u *.mv4 *.mxu *.webm *.flv *.asx *.wm *.wmv "
            "*.wmx *.avi *.movie)");
        return path.isEmpty() ? std::nullopt : std::optional(path);
    };
    turnToNew(w, w.KVGui.stabMovieStreams, ask, [&](const QString &path) {
        return SaveNewMovie(w, QFileInfo(path).completeBaseName(), path, path, placeForNew(w, Root::Movies));
    });
}

Object Movie::SaveNewMovie(KavettaM &w, const QString &name, const QString &path, const QString &source, int place) {
    const QString now = timeStamp(), notes = Edit::newText(w, "Imported by Kavetta on " + now);
    Object movie;
    LongWork(w).run([&] {
        const QByteArray film = readWholeFile(path);
        Database db(w.DBName);
        movie = addObject(db, place, Entry::Movie, name,
                          {{"voBelongsToID", Root::Movies},
                           {"voOrgFileName", source},
                           {"voFormat", GetFormatType(GetFileExtension(path)).FormatData},
                           {"voArtist", name},
                           {"voAlbum", name},
                           {"voGenre", name},
                           {"voCrDate", now},
                           {"voModDate", now},
                           {"voSize", film.size()},
                           {"voNotes", notes},
                           {"voData", film}});
    });
    showMade(w, movie, "_media-video.png");
    return movie;
}

void Movie::GetMovieData(KavettaM &w, int DBID) { turnTo(w, w.KVGui.stabMovieStreams, DBID); }

void Movie::SaveMovie(KavettaM &w) { savePage(w, w.KVGui.stabMovieStreams); }

Play Movie::PlayMovie(KavettaM &w, int DBID) {
    if (!databaseIsOpen(w) || !playerIsThere(w)) return Play::Refused;
    Row row;
    LongWork(w).run([&] {
        row = Database(w.DBName).row("select voFormat, voData from VideoObj where voID = :DBID limit 1",
                                     {{"DBID", DBID}});
    });
    if (row.isEmpty()) return Play::Missing;
    const auto film = Decrypt::DecryptData(w, row["voData"].toByteArray());
    if (!film) return Play::Refused;
    playOutside(w, "movie", writePlayFile(w, DBID, "", row["voFormat"].toString(), *film));
    return Play::Begins;
}

bool Movie::ShowStream(KavettaM &w, const QString &name, const QString &address, const QString &webPage) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!follow(w, gui.stabMovieStreams, 0)) return false;
    gui.txtMovieStreamName->setText(name);
    gui.txtMovieStreamURL->setText(address);
    w.DownloadPage = webPage;
    return true;
}

Play Movie::PlayStream(KavettaM &w, const QString &address) {
    if (!databaseIsOpen(w) || !playerIsThere(w)) return Play::Refused;
    if (address.indexOf("://") < 4) {
        message(w, 2968);
        return Play::Missing;
    }
    playOutside(w, "moviestream", address);
    return Play::Begins;
}

void KavettaM::on_btnCreateNewMovie_clicked(bool) { Movie::CreateNewMovie(*this); }
void KavettaM::on_btnSaveMovie_clicked(bool) { Movie::SaveMovie(*this); }
void KavettaM::on_btnMovieDelete_clicked(bool) { deleteShown(*this, KVGui.stabMovieStreams); }

void KavettaM::on_btnMovieBookmark_clicked(bool) {
    if (!databaseIsOpen(*this)) return;
    const QString name = KVGui.txtMovieStreamName->text(), address = KVGui.txtMovieStreamURL->text();
    if (address.left(128).contains(passingAddresses, Qt::CaseInsensitive)) message(*this, 2961);
    if (address.isEmpty()) return;
    Database db(DBName);
    const Object bookmark = SaveBinData(db, placeForNew(*this, Root::Bookmarks), name, name, Entry::MovieStream,
                                        "video/stream,url,14,0", address.toUtf8());
    showMade(*this, bookmark, "_web.png");
}

void KavettaM::on_btnMoviePlay_clicked(bool) {
    if (const int DBID = openObject(KVGui.stabMovieStreams); DBID > 0) Movie::PlayMovie(*this, DBID);
}

void KavettaM::on_actionMediaHideMovieNotes_triggered(bool) {
    for (QWidget *part :
         std::initializer_list<QWidget *>{KVGui.txtMovieNotes, KVGui.btnMovieDelete, KVGui.btnSaveMovie})
        part->hide();
}

void KavettaM::on_actionMediaShowMovieNotes_triggered(bool) {
    KVGui.txtMovieNotes->show();
    for (QWidget *button : {KVGui.btnMovieDelete, KVGui.btnSaveMovie}) button->setVisible(!PlayFromStream);
}

static void showForm(const Ui_Kavetta &gui, bool shown) {
    if (gui.stabMultiMedia->currentWidget() != gui.stabMovieStreams) return;
    // The frame holds the fields with their labels.
    for (QWidget *part : std::initializer_list<QWidget *>{gui.MovieTimeSlider, gui.btnCreateNewMovie,
                                                          gui.chkMovieEncrypt, gui.frame_4, gui.txtMovieNotes})
        part->setVisible(shown);
}

void KavettaM::on_actionMediaSizeMovieToTab_triggered(bool) { showForm(KVGui, false); }
void KavettaM::on_actionMediaSizeMovieBack_triggered(bool) { showForm(KVGui, true); }

void KavettaM::on_actionMediaOpenWithExtApp_triggered(bool) {
    const QWidget *page = shownPage(*this);
    int DBID = page ? openObject(page) : -1;
    if (const QListWidgetItem *entry = KVGui.lstPlaylist->currentItem(); entry && page == KVGui.stabPlaylist)
        DBID = entry->data(IdRole).toInt();  // that was right-clicked
    if (const QTreeWidgetItem *item = KVGui.tvKavetta->find(DBID)) ShowOrPlayData(itemType(item), itemId(item));
}
