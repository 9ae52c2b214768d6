#include "media/movies.h"

#include <QFileDialog>
#include <QInputDialog>

#include "core/formats.h"
#include "core/kinds.h"
#include "core/names.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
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
            .modified = "voModDate"};
}

static const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabMovieStreams,
            .editor = gui.txtMovieNotes,
            .title = gui.txtMovieStreamName,
            .savesItself = Movie::SaveMovie,
            .encrypt = gui.chkMovieEncrypt,
            .type = Entry::Movie};
});

// A stream can be downloaded, a stored film saved and deleted.
static void setFromStream(KavettaM &w, bool stream) {
    const Ui_Kavetta &gui = w.KVGui;
    w.PlayFromStream = stream;
    for (QWidget *button : {gui.btnMovieDownload, gui.btnMovieDownloadAudioOnly}) button->setVisible(stream);
    for (QWidget *button : {gui.btnSaveMovie, gui.btnMovieDelete}) button->setVisible(!stream);
}

static void showMovie(KavettaM &w, int DBID) {
    showPage(w, w.KVGui.stabMovieStreams);
    Movie::GetMovieData(w, DBID);
}

static void openMovie(KavettaM &w, int DBID) {
    showPage(w, w.KVGui.stabMovieStreams);
    if (Movie::GetMovieData(w, DBID)) Movie::PlayMovie(w, DBID);
}

static void openStream(KavettaM &w, int DBID) {
    const BinData bookmark = GetBinData(w, DBID);
    if (bookmark.unreadable) return;
    showPage(w, w.KVGui.stabMovieStreams);
    Movie::PlayStream(w, bookmark.binDisplayName, QString::fromUtf8(bookmark.binData));
}

static const Opens movies({Entry::Movie, {700, 716}}, openMovie, showMovie);
static const Opens streams({Entry::MovieStream}, openStream);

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
    const QString path = QFileDialog::getOpenFileName(
        &w, GetMsgText(3051), firstFolder(w.LastUsedImportDir, QStandardPaths::MoviesLocation),
        "Movie file types (*.3gp *.3g2 *.mp4 *.ogv *.mov *.qt *.m4u *.mv4 *.mxu *.webm *.flv *.asx *.wm *.wmv *.wmx "
        "*.avi *.movie)");
    if (!path.isEmpty()) showMovie(w, SaveNewMovie(w, QFileInfo(path).completeBaseName(), path, path));
}

int Movie::SaveNewMovie(KavettaM &w, const QString &name, const QString &path, const QString &source) {
    const QString now = timeStamp();
    const int place = placeForNew(w, Root::Movies);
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
                           {"voNotes", "Imported by Kavetta on " + now},
                           {"voData", film}});
    });
    showMade(w, movie, "_media-video.png");
    return movie.id;
}

bool Movie::GetMovieData(KavettaM &w, int DBID) {
    if (!showMedia(w, moviePage(w.KVGui), DBID)) return false;
    setFromStream(w, false);
    return true;
}

void Movie::SaveMovie(KavettaM &w) {
    // A stream that was typed or played has no film to be stored, only its address.
    const bool isStream = openObject(w.KVGui.stabMovieStreams) < 0 && !w.KVGui.txtMovieStreamURL->text().isEmpty();
    isStream ? w.on_btnMovieBookmark_clicked() : saveMedia(w, moviePage(w.KVGui));
}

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

void Movie::ShowStream(KavettaM &w, const QString &name, const QString &address, const QString &webPage) {
    const Ui_Kavetta &gui = w.KVGui;
    if (isChanged(w, gui.stabMovieStreams)) return;
    gui.txtMovieStreamName->setText(name);
    gui.txtMovieGenre->clear();
    gui.txtMovieStreamURL->setText(address);
    gui.txtMovieNotes->clear();
    gui.chkMovieEncrypt->setChecked(false);
    setOpenObject(gui.stabMovieStreams, 0);
    setFromStream(w, true);
    w.DownloadPage = webPage.isEmpty() ? address : webPage;
}

Play Movie::PlayStream(KavettaM &w, const QString &name, const QString &address, const QString &webPage) {
    if (!databaseIsOpen(w) || !playerIsThere(w)) return Play::Refused;
    if (address.indexOf("://") < 4) {
        message(w, 2968);
        return Play::Missing;
    }
    ShowStream(w, name, address, webPage);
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
    if (openObject(KVGui.stabMovieStreams) < 0) setOpenObject(KVGui.stabMovieStreams, 0);  // nothing is unsaved now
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
