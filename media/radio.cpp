/*
 * Keeps radio stations as tree items with a page for each, and plays them in the window's player.
 * Opening a station turns the page first and then plays the address that stands there, so what is
 * heard follows the page and not the database. A list of stations is no page of its own: its first
 * station is stored below it as a new item, which then opens and plays. Creating, showing and
 * saving go through the general functions for pages.
 */
#include "media/radio.h"

#include "core/kinds.h"
#include "editor/edit.h"
#include "lang/texts.h"
#include "mainwindow/messages.h"
#include "mainwindow/web.h"
#include "media/media_page.h"
#include "media/playing.h"
#include "media/recording.h"
#include "media/records.h"
#include "transfer/import_files.h"
#include "tree/objects.h"
#include "tree/place.h"
#include "tree/removal.h"
#include "tree/tree.h"

// Pairs the columns of the database with the fields of the page. Whoever adds a field that should
// be stored has to add it here.
static MediaPage radioPage(const Ui_Kavetta &gui) {
    return {.type = Entry::RadioStream,
            .widget = gui.stabOnlineRadioStreams,
            .fields = {{"orsDisplayName", gui.txtOnlineRadioStreamName},
                       {"orsStreamURL", gui.txtOnlineRadioStreamURL},
                       {"orsPlayListURL", gui.txtOnlineRadioPlayListURL}},
            .notes = gui.txtOnlineRadioNotes};
}

// holdsMedia makes the page from radioPage; only what is particular to stations is set afterwards.
static const HoldsObject page([](const Ui_Kavetta &gui) {
    Page page = holdsMedia<radioPage>(gui);
    page.first = gui.txtOnlineRadioStreamURL;
    page.besides = {gui.chkOnlineRadioStreamRecAsOneTrack};
    return page;
});

static void openStation(KavettaM &w, int DBID) {
    // Plays only when the page has turned. PlayStream takes its address from the page and would
    // otherwise start the station that was there before.
    if (turnTo(w, w.KVGui.stabOnlineRadioStreams, DBID)) RadioStream::PlayStream(w);
}

// The parent is the place in the tree and may be a list of stations, while orsBelongsToID names
// the root of streams in either case. The address is empty for a station that the user has just
// named.
static Object addStation(KavettaM &w, int parent, const QString &name, const QString &address) {
    Database db(w.DBName);
    const Object station =
        addObject(db, parent, Entry::RadioStream, name,
                  {{"orsBelongsToID", Root::Streams}, {"orsStreamURL", address}, {"orsNotes", Edit::newText(w, {})}});
    showMade(w, station, "_multimedia.png");
    return station;
}

// A list of stations as radio stations offer them: the first one becomes a station of its own below it.
static void openList(KavettaM &w, int DBID) {
    // The pair holds name and address. No name means that the list is gone, can't be read or names
    // nothing; a name without an address gets a message instead of a station.
    const auto list = w.GetRadioStreamMetaData(DBID);
    if (list.first.isEmpty()) return;  // it stays closed
    if (list.second.isEmpty()) return message(w, 4730);
    // The name handed in is ignored, as the list supplies it. For the same reason turnToNew below
    // gets no question to ask.
    const auto make = [&](const QString &) { return addStation(w, DBID, list.first, list.second); };
    if (turnToNew(w, w.KVGui.stabOnlineRadioStreams, {}, make)) RadioStream::PlayStream(w);
}

// Two ways to open a station: the first plays it at once, the second only shows its page.
static const Opens stations({Entry::RadioStream}, openStation, RadioStream::GetOnlineRadioStream);
static const Opens lists({Entry::StreamPlaylist}, openList, Opens::nothing);

void RadioStream::CreateNewRadioStream(KavettaM &w) {
    const auto ask = [&] { return prompt(w, GetMsgText(3059).toHtmlEscaped()); };
    // The place is looked up when the station is made, not when the name is asked for.
    const auto make = [&](const QString &name) { return addStation(w, placeForNew(w, Root::Streams), name, {}); };
    turnToNew(w, w.KVGui.stabOnlineRadioStreams, ask, make);
}

void RadioStream::GetOnlineRadioStream(KavettaM &w, int DBID) { turnTo(w, w.KVGui.stabOnlineRadioStreams, DBID); }

void RadioStream::SaveRadioStream(KavettaM &w) { savePage(w, w.KVGui.stabOnlineRadioStreams); }

QString RadioStream::addressOnPage(KavettaM &w) {
    const QString address = w.KVGui.txtOnlineRadioStreamURL->text().trimmed();
    return address.isEmpty() || address.contains("://") ? address : "http://" + address;
}

void RadioStream::PlayStream(KavettaM &w) {
    if (!playerIsThere(w)) return;
    const QString address = addressOnPage(w);
    // Something must stand before "://". An empty field gives -1 and a text that begins with "://"
    // gives 0; both stop what is playing instead of starting anything.
    address.indexOf("://") > 0 ? playHere(w, "radiostream", address) : stopPlaying(w);
}

std::pair<QString, QString> KavettaM::GetRadioStreamMetaData(int DBID) {
    const BinData list = GetBinData(*this, DBID);
    // A list that is missing or unreadable gives two empty texts, which openList takes as a reason
    // to do nothing.
    if (list.binID < 0 || list.unreadable) return {};
    const Station station = readStationList(list.binData, list.binFormatType);
    return {station.name, station.address};
}

void KavettaM::on_actionNewOnlineRadioStation_triggered(bool) { RadioStream::CreateNewRadioStream(*this); }
void KavettaM::on_btnCreateNewOnlineRadioStream_clicked(bool) { RadioStream::CreateNewRadioStream(*this); }
void KavettaM::on_btnSaveOnlineRadioStream_clicked(bool) { RadioStream::SaveRadioStream(*this); }
void KavettaM::on_btnOnlineRadioStreamDelete_clicked(bool) { deleteShown(*this, KVGui.stabOnlineRadioStreams); }
void KavettaM::on_btnOnlineRadioStreamPlay_clicked(bool) { RadioStream::PlayStream(*this); }
void KavettaM::on_btnOnlineRadioStreamShowPage_clicked(bool) {
    const QString address = KVGui.txtOnlineRadioPlayListURL->text().trimmed();
    // fromUserInput supplies a missing scheme, so an address typed without one opens too.
    if (!address.isEmpty()) showOnWebPage(*this, QUrl::fromUserInput(address), Whose::Stored);
}
