#include <QDragEnterEvent>
#include <QMimeData>
#include <QNetworkProxy>
#include <QNetworkReply>
#include <QProcess>
#include <QStatusBar>
#include <QTcpServer>
#include <future>

#include "core/background.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "encryption/encryption.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "media/movies.h"
#include "media/player.h"
#include "media/recording.h"
#include "media/records.h"
#include "media/video_address.h"
#include "tests/endless_server.h"
#include "tests/other_program.h"
#include "tests/window.h"
#include "tree/objects.h"
#include "tree/place.h"
#include "tree/tree.h"

// A radio station of our own: ffmpeg sends a tone to icecast.
class RadioServer {
public:
    RadioServer() {
        QTcpServer free;
        free.listen(QHostAddress::LocalHost);
        port = QString::number(free.serverPort());
        free.close();
        folder.setAutoRemove(true);
        QFile::setPermissions(folder.path(), QFile::Permissions(0x7777));
        QFile file(folder.filePath("icecast.xml"));
        if (!file.open(QFile::WriteOnly)) qFatal("No settings for the radio server");
        file.write(QString("<icecast><hostname>localhost</hostname>"
                           "<authentication><source-password>secret</source-password><admin-user>admin</admin-user>"
                           "<admin-password>secret</admin-password></authentication>"
                           "<listen-socket><port>%1</port><bind-address>127.0.0.1</bind-address></listen-socket>"
                           "<paths><logdir>%2</logdir><webroot>/usr/share/icecast2/web</webroot>"
                           "<adminroot>/usr/share/icecast2/admin</adminroot></paths>"
                           "<security><changeowner><user>nobody</user><group>nogroup</group></changeowner></security>"
                           "</icecast>")
                       .arg(port, folder.path())
                       .toUtf8());
        file.close();
        QFile::setPermissions(file.fileName(), QFile::Permissions(0x6444));
        server.start("icecast2", {"-c", file.fileName()});
        QTest::qWait(300);  // until it listens
        source.start("ffmpeg", {"-v", "error", "-re", "-f", "lavfi", "-i", "sine=frequency=440", "-c:a", "libmp3lame",
                                "-b:a", "128k", "-f", "mp3", "-content_type", "audio/mpeg", "-ice_name", "Radio One",
                                QString("icecast://source:secret@127.0.0.1:%1/live").arg(port)});
    }
    ~RadioServer() {
        for (QProcess *process : {&source, &server}) {
            process->terminate();
            process->waitForFinished();
        }
    }
    QString address() const { return "http://127.0.0.1:" + port + "/live"; }
    void plays(const QString &title) {
        QTRY_VERIFY_WITH_TIMEOUT(tellTitle(title), 20000);  // at first the source is not there yet
    }
    QProcess server, source;

private:
    bool tellTitle(const QString &title) {
        QNetworkAccessManager network;
        network.setProxy(QNetworkProxy::NoProxy);
        QNetworkRequest request(QUrl("http://127.0.0.1:" + port + "/admin/metadata?mount=/live&mode=updinfo&song=" +
                                     QUrl::toPercentEncoding(title)));
        request.setRawHeader("Authorization", "Basic " + QByteArray("admin:secret").toBase64());
        QNetworkReply *reply = network.get(request);
        return QTest::qWaitFor([&] { return reply->isFinished(); }) && reply->error() == QNetworkReply::NoError;
    }

    QTemporaryDir folder;
    QString port;
};

// Music, films and radio, heard and seen through the real players
class Media : public QObject, protected Program {
    Q_OBJECT

private slots:
    void initTestCase();
    void stationLists_data();
    void stationLists();
    void playFiles();
    void thePlayerEndsWithItsFilm();
    void theFilmOfAPageIsFound();
    void whatHasArrivedIsNeverLost_data();
    void whatHasArrivedIsNeverLost();
    void filmsOfPagesAreStored();
    void aFilmPlaysAgain();
    void theQueuePlaysInTurn();
    void theQueueGoesOnOnceItCanBeRead();
    void playlistsAreKept();
    void pausePauses();
    void aSilentServerCanBeStopped();
    void aDamagedTrackIsTold();
    void aStationBecomesTracks();
    void aKilledRecordingIsThere();
    void stationsThatDoNotPlay();
    void noPageIsSavedIntoAnotherObject();
    void encryptedMusicPlaysAndIsNeverLost();

private:
    QTemporaryDir folder;
    QString song, film, site;
    QProcess server;

    int track(const QString &name, const QByteArray &sound) {
        Database db(database);
        return addObject(db, Root::Tracks, Entry::Track, name,
                         {{"toFormat", "audio/mp3,mp3,403,1"}, {"toArtist", name + "'s"}, {"toData", sound}})
            .id;
    }
    QByteArray read(const QString &path) {
        QFile file(path);
        if (!file.open(QFile::ReadOnly)) qFatal("%s", qPrintable(file.errorString()));
        return file.readAll();
    }
    void choose(const QString &name) {
        gui().tvKavetta->setCurrentItem(KVTree::TreeViewNodeSearchByText(w(), name));
        QVERIFY(gui().tvKavetta->currentItem());
    }
};

void Media::initTestCase() {
    const auto make = [this](const QString &name, const QStringList &source) {
        const QString path = folder.filePath(name);
        if (QProcess::execute("ffmpeg", QStringList{"-v", "error"} + source + QStringList{path}) != 0)
            qFatal("ffmpeg made no %s", qPrintable(name));
        return path;
    };
    const QStringList tone = {"-f", "lavfi", "-i", "sine=frequency=440"};
    song = make("song.mp3", tone + QStringList{"-t", "2", "-metadata", "title=Sunrise", "-metadata", "artist=Anna"});
    film = make("film.mp4", QStringList{"-f", "lavfi", "-i", "testsrc=size=320x180"} + tone + QStringList{"-t", "1"});
}

void Media::stationLists_data() {
    QTest::addColumn<QString>("format");
    QTest::addColumn<QString>("list");
    QTest::addColumn<QString>("name");
    QTest::addColumn<QString>("address");
    const QString none = "Online radio stream";
    const struct {
        const char *format, *list;
        QString name;
        const char *address;
    } cases[] = {
        {"audio/x-scpls,pls,450,1", "[playlist]\r\nFile1=http://a.org/Live?id=7&x=1\r\nTitle1=Jazz  \r\nFile2=http://b",
         "Jazz", "http://a.org/Live?id=7&x=1"},
        {"audio/x-mpegurl,m3u,450,0", "#EXTM3U\n#EXTINF:-1 logo=\"http://a.org/logo.png\",Jazz\nhttps://a.org/live\n",
         none, "https://a.org/live"},
        {"audio/x-asx,asx,450,1",
         "<ASX><TITLE>Rock &amp; Roll</TITLE><REF HREF = \"http://a.org/?a=1&amp;b=2\" /></ASX>", "Rock & Roll",
         "http://a.org/?a=1&b=2"},
        {"audio/x-wax,wax,450,1", "<asx><ref href='http://a.org/live'/>", none, "http://a.org/live"},
        {"audio/x-pn-realaudio,ram,450,0", "# live\nrtsp://a.org/live.rm", none, "rtsp://a.org/live.rm"},
        {"application/xspf+xml,xspf,450,1",
         "<track><title> Jazz </title>\n<location>http://a.org/live?x=1</location></track>", "Jazz",
         "http://a.org/live?x=1"},
        {"audio/x-vlc,vlc,450,1", "HTTP://a.org/Live\nmore", "HTTP://a.org/Live", "HTTP://a.org/Live"},
        {"audio/x-vlc,vlc,450,1", "\xff\xfe nothing", none, ""},
        {"audio/x-scpls,pls,450,1", "File1=a.org:8000/live", none, "a.org:8000/live"},
        {"audio/x-scpls,pls,450,1", "File1=/home/anna/diary.txt", none, ""},
        {"application/xspf+xml,xspf,450,1", "<location>file:///home/anna/diary.txt</location>", none, ""},
    };
    for (const auto &[format, list, name, address] : cases)
        QTest::newRow(list) << QString(format) << QString::fromLatin1(list) << name << QString(address);
}

void Media::stationLists() {
    QFETCH(QString, format);
    QFETCH(QString, list);
    const Station station = readStationList(list.toLatin1(), format);
    QTEST(station.name, "name");
    QTEST(station.address, "address");
}

void Media::playFiles() {
    QCOMPARE(playFileName(1234, "My Song, Live", "audio/mp3,mp3,403,1"), "_tmpKV_NowPlaying_1234_My_Song__Live.mp3");
    QCOMPARE(playFileName(77, "Gogo", "audio/ogg,ogg,404,1"), "_tmpKV_NowPlaying_77_.ogg");
    QCOMPARE(playFileName(5120, "Remix 3", "audio/mp3,mp3,403,1"), "_tmpKV_NowPlaying_5120_Remix_.mp3");
    QCOMPARE(playFileName(5, "", "video/mp4,../../home/mp4,702,0"), "_tmpKV_NowPlaying_5_.homemp4");
    QVERIFY(playFileName(5, QString(300, 'a'), "audio/mp3,mp3,403,1").size() < 255);
}

void Media::thePlayerEndsWithItsFilm() {
    const QString damaged = folder.filePath("damaged.mp4");
    QFile file(damaged);
    QVERIFY(file.open(QFile::WriteOnly) && file.write(read(film).left(500)) == 500);
    file.close();
    const QStringList media[] = {{}, {"  "}, {film}, {damaged}, {"http://127.0.0.1:1/"}};
    QProcess players[5];
    for (int i = 0; i < 5; ++i) players[i].start("./KavettaMP", media[i]);
    for (int i = 0; i < 5; ++i) {
        QVERIFY2(players[i].waitForFinished(), qPrintable(media[i].join(' ')));
        QCOMPARE(players[i].exitStatus(), QProcess::NormalExit);
        QCOMPARE(players[i].exitCode(), 0);
    }
}

void Media::theFilmOfAPageIsFound() {
    QFile page(folder.filePath("page.html"));
    QVERIFY(page.open(QFile::WriteOnly));
    page.write("<title>A &amp; B</title><video src='film.mp4'></video>");
    page.close();
    QFile sound(folder.filePath("song.html"));
    QVERIFY(sound.open(QFile::WriteOnly));
    sound.write("<title>Song</title><audio src='song.mp3'></audio>");
    sound.close();
    QTcpServer free;
    QVERIFY(free.listen(QHostAddress::LocalHost));
    const QString port = QString::number(free.serverPort());
    site = "http://127.0.0.1:" + port + "/";
    free.close();
    server.start("python3", {"-m", "http.server", port, "--bind", "127.0.0.1", "--directory", folder.path()});
    std::optional<VideoAddress> film;
    QEventLoop waiting;
    QTRY_VERIFY_WITH_TIMEOUT((film = findVideo(site + "page.html", false, "", waiting)), 30000);  // once it listens
    QCOMPARE(film->url, site + "film.mp4");
    QCOMPARE(film->ext, "mp4");
    QVERIFY(film->title.contains("A & B"));
    QVERIFY(!findVideo(site + "missing.html", false, "", waiting));
    QFile thief(folder.filePath("thief.html"));
    QVERIFY(thief.open(QFile::WriteOnly));
    thief.write("<title>Cats</title><video src='file:///home/anna/diary.mp4'></video>");
    thief.close();
    QVERIFY(!findVideo(site + "thief.html", false, "", waiting));
    QVERIFY(!findVideo("--version", true, "", waiting));
}

// While another program holds the database for longer than anybody waits for it
void Media::whatHasArrivedIsNeverLost_data() {
    QTest::addColumn<QString>("way");
    QTest::addColumn<int>("longestWait");
    QTest::addColumn<QString>("stored");
    QTest::newRow("a file, in time") << "file" << 30'000 << "Holiday.mp4";
    QTest::newRow("a file, while the user quits") << "quit" << 30'000 << "Holiday.mp4";
    QTest::newRow("a film") << "film" << 100 << "Holiday.mp4";
    QTest::newRow("its sound") << "sound" << 100 << "AudioOnly Holiday.mp3";
}

void Media::whatHasArrivedIsNeverLost() {
    QFETCH(QString, way);
    QFETCH(int, longestWait);
    QFETCH(QString, stored);
    start();
    const QScopedValueRollback<int> patience(Database::patience, longestWait);
    const bool isInTime = longestWait > 6000;
    std::promise<void> begun, told;
    const auto other = std::async(std::launch::async, [&, over = told.get_future()] {
        Database file(database);
        file.command("begin immediate");
        begun.set_value();
        over.wait_for(std::chrono::seconds(isInTime ? 6 : 60));
    });
    begun.get_future().wait();
    {
        const bool quits = way == "quit";
        DialogAnswers answers(quits ? QStringList("yes") : isInTime ? QStringList() : QStringList("ok"));
        if (quits) QTimer::singleShot(3000, &w(), [&] { w().close(); });
        if (quits || way == "file") {
            guard(w(), [&] { w().WebDownload(site + "film.mp4", "Holiday.mp4"); });
        } else {
            Movie::ShowStream(w(), "Holiday", site + "film.mp4", site + "song.html");
            (way == "film" ? gui().btnMovieDownload : gui().btnMovieDownloadAudioOnly)->click();
        }
        if (!isInTime) QVERIFY2(answers.said[0].contains("could not be stored yet"), qPrintable(answers.said[0]));
    }
    told.set_value();
    other.wait();
    if (way == "quit") {
        QTRY_VERIFY(!w().isVisible());
        restart();
    }
    w().WatchDirTimer.setInterval(60);
    QTRY_VERIFY_WITH_TIMEOUT(KVTree::TreeViewNodeSearchByText(w(), stored), 10000);
    const int DBID = itemId(KVTree::TreeViewNodeSearchByText(w(), stored));
    const QByteArray bytes = db().value(
                                     "select voData from VideoObj where voID = :id union all "
                                     "select toData from TrackObj where toID = :id",
                                     {{"id", DBID}})
                                 .toByteArray();
    QVERIFY(bytes == read(way == "sound" ? song : film));
    QTRY_VERIFY(QDir(tmpDir()).entryList({"*Holiday*", "*Downloaded*"}).isEmpty());
}

void Media::filmsOfPagesAreStored() {
    start();
    const auto stored = [&](const char *columns) {
        return db().row(QString("select %1 from VideoObj order by voID desc limit 1").arg(columns));
    };
    {
        DialogAnswers answers({site.mid(7) + "page.html"});  // as people type it
        gui().actionWebDownloadFromURL->trigger();
    }
    QVERIFY(stored("voData")[0].toByteArray() == read(film));
    QVERIFY(stored("voDisplayName")[0].toString().contains("A & B"));
    QCOMPARE(openObject(gui().stabMovieStreams), stored("voID")[0].toInt());

    // What a stream is called meanwhile, its film is called.
    Movie::ShowStream(w(), "Stream", site + "film.mp4", site + "song.html");
    gui().txtMovieStreamName->setText("Holiday");
    QVERIFY(!gui().txtMovieNotes->isEnabled());
    gui().btnMovieDownload->click();
    QCOMPARE(stored("voDisplayName")[0].toString(), "Holiday");
    QCOMPARE(stored("voOrgFileName")[0].toString(), site + "film.mp4");
    QCOMPARE(gui().tvKavetta->currentItem()->text(0), "Holiday");

    Movie::ShowStream(w(), "Song", site + "film.mp4", site + "song.html");
    gui().btnMovieDownloadAudioOnly->click();
    const int track = itemId(gui().tvKavetta->currentItem());
    const Row sound = db().row("select toDisplayName, toData from TrackObj where toID = :id", {{"id", track}});
    QVERIFY(!sound.isEmpty() && sound[1].toByteArray() == read(song));
    QCOMPARE(sound[0].toString(), "AudioOnly Song");

    // One in pieces
    const QString list = folder.filePath("film.m3u8");
    QCOMPARE(QProcess::execute("ffmpeg", {"-v", "error", "-i", film, "-hls_time", "0.2", "-g", "5", list}), 0);
    Movie::ShowStream(w(), "Pieces", site + "film.m3u8");
    gui().btnMovieDownload->click();
    QCOMPARE(stored("voDisplayName")[0].toString(), "Pieces");
    const int films = db().value("select count(*) from VideoObj").toInt();
    {
        QVERIFY(QFile::remove(folder.filePath("film1.ts")));
        Movie::ShowStream(w(), "Holes", site + "film.m3u8");
        DialogAnswers answers({"ok"});
        gui().btnMovieDownload->click();
        QVERIFY(answers.said[0].contains("broke off"));
    }
    {
        QFile apology(folder.filePath("sorry.mp4"));
        QVERIFY(apology.open(QFile::WriteOnly) && apology.write("Only for members") > 0);
        apology.close();
        Movie::ShowStream(w(), "Sorry", site + "sorry.mp4");
        DialogAnswers answers({"ok", "ok"});
        gui().btnMovieDownload->click();
        QVERIFY(apology.rename(folder.filePath("sorry.mp3")));
        Movie::ShowStream(w(), "Sorry", site + "sorry.mp3");
        gui().btnMovieDownloadAudioOnly->click();
    }
    {
        DialogAnswers answers({"2) Movie is an URL on the Internet", site + "missing.html", "ok"});
        gui().btnCreateNewMovie->click();
        QVERIFY(answers.said[2].contains("could not be found"));
    }
    {
        const QByteArray path = qgetenv("PATH");
        const auto back = qScopeGuard([&] { qputenv("PATH", path); });
        qputenv("PATH", "/nowhere");
        DialogAnswers answers({site + "page.html", "ok"});
        gui().actionWebDownloadFromURL->trigger();
        QVERIFY2(answers.said[1].contains("yt-dlp"), qPrintable(answers.said[1]));
    }
    {
        Movie::ShowStream(w(), "Gone", site + "page.html");  // an address that now leads to a page of words
        DialogAnswers answers({"ok"});
        gui().btnMovieDownload->click();
    }
    QCOMPARE(db().value("select count(*) from VideoObj").toInt(), films);
    QVERIFY(QDir(w().WatchDir).entryList({"_tmpKV_Down*"}).isEmpty());
    server.kill();
    server.waitForFinished();
}

void Media::aFilmPlaysAgain() {
    start();
    w().ImportFiles({film}, false, false, Root::New);
    QCOMPARE(db().value("select voDisplayName from VideoObj"), "film.mp4");
    gui().actionView->trigger();
    for (int times = 0; times < 2; ++times) {
        QCOMPARE(w().MoviesPlaying.size(), 1);
        QVERIFY(QFile::exists(w().MoviesPlaying.begin().value()));
        QTRY_VERIFY_WITH_TIMEOUT(!isRunning(w().MoviesPlaying.begin().key()), 20000);
        gui().btnMoviePlay->click();
    }
}

void Media::theQueuePlaysInTurn() {
    start();
    w().ImportFiles({song, film}, false, false, Root::New);
    gui().txtMovieStreamName->setText("Stream; live, now");
    gui().txtMovieStreamURL->setText("file://" + film);
    gui().btnMovieBookmark->click();
    for (const char *name : {"song.mp3", "film.mp4", "Stream; live, now"}) {
        choose(name);
        gui().actionAddTrackToQueue->trigger();
    }
    QMimeData file;  // of another program, while the stream is chosen in the tree
    file.setUrls({QUrl::fromLocalFile(song)});
    QDragEnterEvent drag({5, 5}, Qt::CopyAction, &file, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(gui().lstPlaylist->viewport(), &drag);
    QVERIFY(!drag.isAccepted());
    {
        DialogAnswers answers({"ok", "Evening"});
        gui().tvKavetta->setCurrentItem(gui().tvKavetta->find(Root::Tracks));  // nothing is in it
        gui().actionAddTrackToQueue->trigger();
        QVERIFY(answers.said[0].contains("can't be added"));
        gui().btnSavePlaylist->click();
    }
    QCOMPARE(gui().lstPlaylist->count(), 0);
    restart();
    choose("Evening");
    gui().actionView->trigger();
    QCOMPARE(gui().lstPlaylist->count(), 3);

    // The user goes on writing while it plays.
    w().PlayListTimer.setInterval(50);
    gui().btnPlaylistPlay->click();
    QCOMPARE(gui().stabMultiMedia->currentWidget(), gui().stabPlaylist);
    writeIn(w(), gui().txtDocEditor);
    QStringList played;
    const auto allPlayed = [&] {
        if (!played.endsWith(w().NowPlayingType)) played << w().NowPlayingType;
        return !w().PlayListTimer.isActive();
    };
    QTRY_VERIFY_WITH_TIMEOUT(allPlayed(), 40000);
    QCOMPARE(played, QStringList({"track", "movie", "moviestream"}));
    QCOMPARE(gui().tabMainR->currentIndex(), w().tabDocs);
    QCOMPARE(w().focusWidget(), gui().txtDocEditor);
    QCOMPARE(gui().txtMovieStreamName->text(), "Stream  live  now");
    QCOMPARE(QDir(gui().txtOSEnvTmpDir->text()).entryList({"_tmpKV_NowPlaying_*.mp4"}), QStringList());

    emit gui().lstPlaylist->doubleClicked(gui().lstPlaylist->model()->index(1, 0));
    QCOMPARE(w().NowPlayingType, "movie");
    showPage(w(), gui().stabPlaylist);
    gui().lstPlaylist->setFocus();
    QTRY_VERIFY(gui().lstPlaylist->hasFocus());  // the film may have the keyboard still
    QTest::keyClick(gui().lstPlaylist, Qt::Key_Delete);
    QCOMPARE(gui().lstPlaylist->count(), 2);
}

void Media::theQueueGoesOnOnceItCanBeRead() {
    start();
    w().ImportFiles({song}, false, false, Root::New);
    choose("song.mp3");
    for (int i = 0; i < 2; ++i) gui().actionAddTrackToQueue->trigger();
    gui().btnPlaylistPlay->click();
    w().PlayListTimer.start(50);
    QTRY_COMPARE(w().idxPlayList, 0);
    const OtherProgram other(database, 6);
    QElapsedTimer time;
    time.start();
    while (other.isThere()) {  // the window answers meanwhile
        QTest::qWait(10);
        QVERIFY(time.restart() < 1000);
    }
    QTRY_COMPARE(w().idxPlayList, 1);
    QCOMPARE(w().NowPlayingType, QString("track"));
    gui().lstPlaylist->clear();
}

void Media::playlistsAreKept() {
    start();
    const int songs[] = {track("One", "a"), track("Two", "b")};
    for (const int song : songs) AddItemToTree(w(), nullptr, song, QString::number(song), Entry::Track);
    QListWidget &list = *gui().lstPlaylist;
    const auto add = [&](int song) {
        gui().tvKavetta->goTo(gui().tvKavetta->find(song));
        gui().actionAddTrackToQueue->trigger();
    };
    const auto make = [&](const QStringList &answers) {
        DialogAnswers all(answers);
        gui().btnCreateNewPlaylist->click();
        return openObject(gui().stabPlaylist);
    };
    const auto stored = [&](int id) {
        return db().value("select binData from binObj where binID=:id", {{"id", id}}).toByteArray();
    };
    const int evening = make({"Evening"});
    QCOMPARE(gui().tvKavetta->dragDropMode(), QAbstractItemView::DragOnly);
    add(songs[0]);
    QCOMPARE(make({"cancel"}), evening);
    QCOMPARE(list.count(), 1);
    {
        Database other(database);
        other.transaction([&] { QCOMPARE(make({"discard", "Night", "ok"}), evening); });  // it can't be made now
    }
    QCOMPARE(list.count(), 0);  // as it is stored
    add(songs[0]);
    w().PasswdPrivate = "own";
    db().run("update binObj set binData=:data where binID=:id",
             {{"data", Encrypt::EncryptData("xxx", "own")}, {"id", evening}});
    gui().btnSavePlaylist->click();
    QVERIFY(Encrypt::isEncrypted(stored(evening)));
    QVERIFY(openObject(gui().stabPlaylist) < 0 && list.count() == 0);
    QCOMPARE(gui().tvKavetta->dragDropMode(), QAbstractItemView::DragDrop);

    // What was collected without a name
    add(songs[1]);
    const auto open = [&](const QStringList &answers) {
        DialogAnswers all(answers);
        KVObject::GetDataForViewOrPlay(w(), Entry::Playlist, evening);
        return list.count() > 0 ? list.item(0)->data(IdRole).toInt() : 0;
    };
    QCOMPARE(open({"cancel"}), songs[1]);
    QCOMPARE(open({"save", "cancel"}), songs[1]);
    QCOMPARE(open({"save", "Morning"}), songs[0]);
    const QString morning = db().value("select binData from binObj where binDisplayName='Morning'").toString();
    QVERIFY(morning.contains(QString::number(songs[1])));

    gui().btnSavePlaylist->click();
    add(songs[0]);
    restart();  // who only listened is asked nothing
}

void Media::pausePauses() {
    start();
    w().ImportFiles({song}, false, false, Root::New);
    const int other = track("Other", read(song));
    gui().actionView->trigger();
    QTRY_VERIFY(w().VLCPlayer->position() > 0);
    gui().btnTrackPause->click();
    QCOMPARE(gui().btnTrackPause->text(), "Resume");
    QTRY_VERIFY(!w().VLCPlayer->isPlaying());
    const double position = w().VLCPlayer->position();
    QTest::qWait(300);
    QCOMPARE(w().VLCPlayer->position(), position);
    gui().btnTrackPlay->click();  // goes on with the same track
    QTRY_VERIFY(w().VLCPlayer->isPlaying());
    QVERIFY(w().VLCPlayer->position() >= position);
    gui().actionMediaPause->trigger();
    KVObject::GetDataForViewOrPlay(w(), Entry::Track, other);  // but another one begins
    QCOMPARE(w().NowPlayingTrack, other);
    QTRY_VERIFY(w().VLCPlayer->isPlaying());
    QCOMPARE(gui().btnTrackPause->text(), "Pause");
    gui().actionMediaStop->trigger();
    QVERIFY(!w().VLCPlayer->isPlaying());
}

void Media::aSilentServerCanBeStopped() {
    start();
    QTcpServer silent;
    QVERIFY(silent.listen(QHostAddress::LocalHost));
    playHere(w(), "radiostream", QString("sftp://127.0.0.1:%1/live").arg(silent.serverPort()));
    QTRY_VERIFY_WITH_TIMEOUT(silent.hasPendingConnections(), 20000);
    QElapsedTimer time;
    time.start();
    gui().actionMediaStop->trigger();
    QVERIFY(time.elapsed() < 1000 && !w().VLCPlayer->isPlaying());
}

void Media::aDamagedTrackIsTold() {
    start();
    w().VLCTimer.setInterval(50);
    KVObject::GetDataForViewOrPlay(w(), Entry::Track, track("Broken", QByteArray(5000, 'x')));
    QTRY_VERIFY(w().statusBar()->currentMessage().contains("can't be played"));
}

void Media::aStationBecomesTracks() {
    start();
    const QScopedValueRollback<int> shortest(Recording::shortestTrack, 400);
    RadioServer radio;
    radio.plays("Sunrise");
    QFile list(folder.filePath("live.pls"));
    QVERIFY(list.open(QFile::WriteOnly));
    list.write("[playlist]\nTitle1=Radio <One>\nFile1=" + radio.address().toUtf8());
    list.close();
    w().ImportFiles({list.fileName()}, false, false, Root::New);
    gui().actionView->trigger();
    QCOMPARE(gui().txtOnlineRadioStreamName->text(), "Radio <One>");
    const int station = openObject(gui().stabOnlineRadioStreams);
    QCOMPARE(placeForNew(w()), int(Root::New));  // not inside the list, and gone with it
    w().VLCTimer.setInterval(50);
    QTRY_VERIFY(gui().lblOnlineRadioNowPlaying->text().contains("Sunrise"));
    gui().btnRecord->click();
    gui().btnRecord->click();  // in a hurry
    QTRY_VERIFY(!gui().lblRecording->isHidden());
    delete gui().tvKavetta->find(station);  // the tracks find another place
    const auto recorded = [&] {
        QStringList titles;
        for (const Row &track : db().rows("select toDisplayName from TrackObj where toID > :id", {{"id", station}}))
            titles << track[0].toString();
        return titles;
    };
    QTest::qWait(500);
    radio.plays("Noon");
    QTRY_COMPARE_WITH_TIMEOUT(recorded(), QStringList({"Sunrise"}), 20000);
    QTest::qWait(2000);
    radio.plays("Sunset");
    QTRY_COMPARE_WITH_TIMEOUT(recorded(), QStringList({"Sunrise", "Noon"}), 20000);
    Recording::shortestTrack = 60000;
    radio.plays("Night");  // the little that came of the sunset goes with it
    QTRY_COMPARE_WITH_TIMEOUT(w().VLCPlayer->meta(Player::NowPlaying), QString("Night"), 20000);
    QTest::qWait(1000);
    Recording::shortestTrack = 400;
    choose("Sunrise");
    gui().actionPlay->trigger();  // its titles are not the station's
    QTRY_VERIFY(w().VLCPlayer->position() > 0);
    QTest::qWait(1000);
    gui().btnOnlineRadioStreamStop->click();
    QCOMPARE(recorded(), QStringList({"Sunrise", "Noon", "Night"}));
    QVERIFY(gui().lblRecording->isHidden() && !w().RecordInProgress);
    for (const QString &title : recorded()) {
        choose(title);
        gui().actionPlay->trigger();
        QTRY_VERIFY(w().VLCPlayer->position() > 0);
    }
}

void Media::aKilledRecordingIsThere() {
    start();
    RadioServer radio;
    radio.plays("Sunrise");
    {
        DialogAnswers answers({"Live"});
        gui().btnCreateNewOnlineRadioStream->click();
    }
    gui().txtOnlineRadioStreamURL->setText(radio.address());
    gui().btnOnlineRadioStreamPlay->click();
    QTRY_COMPARE_WITH_TIMEOUT(w().VLCPlayer->meta(Player::NowPlaying), QString("Sunrise"), 20000);
    gui().btnRecord->click();
    const QString name = recordingMark + "Sunrise.mp3";
    QTRY_VERIFY(QFileInfo(tmpDir() + name).size() > 20000);
    const QTemporaryDir killed(QDir::tempPath() + "/_kvtmpXXXXXX");  // what such a run leaves
    QVERIFY(QFile::copy(tmpDir() + name, killed.filePath(name)));
    QFile run(killed.filePath(".run"));
    const QByteArray number = db().value("select DBID from Kavetta").toByteArray();
    QVERIFY(run.open(QFile::WriteOnly) && run.write(number + '\n' + database.toUtf8()) > 0);
    run.close();
    gui().btnOnlineRadioStreamStop->click();
    discard();
    restart();
    QTRY_VERIFY_WITH_TIMEOUT(KVTree::TreeViewNodeSearchByText(w(), "Sunrise.mp3"), 20000);
}

void Media::stationsThatDoNotPlay() {
    start();
    auto radio = std::make_unique<RadioServer>();
    radio->plays("");
    {
        DialogAnswers answers({"Radio Nowhere"});
        gui().btnCreateNewOnlineRadioStream->click();
    }
    EndlessServer page("HTTP/1.1 200 OK\r\nContent-Type: text/html\r\n\r\n");
    for (const QString &address :
         {radio->address() + "<b>nowhere</b>", QString("/etc/hostname"), page.address() + "live"}) {
        gui().txtOnlineRadioStreamURL->setText(address);
        DialogAnswers answers({"ok"});
        gui().btnRecord->click();
        QTRY_VERIFY(answers.said.value(0).contains(address));
    }
    QVERIFY(!w().RecordInProgress && gui().lblRecording->isHidden());
    QVERIFY2(page.sent < 100 << 20, qPrintable(QString::number(page.sent)));
    EndlessServer flood("HTTP/1.1 200 OK\r\nContent-Type: audio/mpeg\r\n\r\n");
    gui().txtOnlineRadioStreamURL->setText(flood.address());
    {
        DialogAnswers answers({"ok"});
        gui().btnRecord->click();
        QTRY_VERIFY_WITH_TIMEOUT(answers.said.value(0).contains("more than sound needs"), 30000);
    }
    QVERIFY(KVTree::TreeViewNodeSearchByText(w(), "None"));
    EndlessServer list("HTTP/1.1 200 OK\r\nContent-Type: audio/x-mpegurl\r\n\r\n#EXTM3U\n",
                       "http://127.0.0.1:9/song.mp3\n");
    gui().txtOnlineRadioStreamURL->setText(list.address() + "live.m3u");
    gui().btnOnlineRadioStreamPlay->click();
    QTRY_COMPARE_WITH_TIMEOUT(gui().lblOnlineRadioNowPlaying->text(), "The station sends nothing.", 30000);
    gui().txtOnlineRadioStreamURL->setText(radio->address());
    gui().btnRecord->click();
    QTRY_VERIFY(!gui().lblRecording->isHidden());
    QTest::qWait(500);
    radio.reset();  // the end of the station is the end of the recording, and nothing of it is lost
    QTRY_VERIFY(!w().RecordInProgress && gui().lblRecording->isHidden());
    QVERIFY(KVTree::TreeViewNodeSearchByText(w(), "None"));
    QVERIFY(w().statusBar()->currentMessage().contains("stopped sending"));
    gui().btnSaveOnlineRadioStream->click();
}

void Media::noPageIsSavedIntoAnotherObject() {
    start();
    const int first = track("First", "sound"), second = track("Second", "<encrypted>of somebody else");
    db().run("update TrackObj set toNotes = '<encrypted>closed' where toID = :id", {{"id", second}});
    const Row before = db().row("select * from TrackObj where toID = :id", {{"id", second}});
    KVObject::GetDataForViewOrPlay(w(), Entry::Track, first);
    QCOMPARE(gui().txtTrackName->text(), "First");
    DialogAnswers answers({"cancel"});  // its sender's password is not known
    KVObject::GetDataForViewOrPlay(w(), Entry::Track, second);
    QCOMPARE(gui().txtTrackName->text(), "First");
    gui().btnSaveTrack->click();
    QCOMPARE(db().row("select * from TrackObj where toID = :id", {{"id", second}}), before);
}

void Media::encryptedMusicPlaysAndIsNeverLost() {
    start();
    {
        DialogAnswers answers({song});
        gui().btnCreateNewTrack->click();
    }
    const int id = openObject(gui().stabAudioTracks);
    QCOMPARE(gui().txtTrackName->text(), "Sunrise");
    QCOMPARE(gui().txtTrackArtist->text(), "Anna");
    const auto stored = [&] {
        return db().value("select toData from TrackObj where toID = :id", {{"id", id}}).toByteArray();
    };
    gui().chkTrackEncrypt->setChecked(true);
    {
        DialogAnswers answers({"ok"});  // there are no passwords yet
        gui().btnSaveTrack->click();
        QCOMPARE(stored(), read(song));
    }
    {
        DialogAnswers answers({"ok"});
        gui().txtPasswdPrivate->setText("mine");
        gui().txtPasswdPublic->setText("ours");
        gui().btnKVSaveEncryptionPasswords->click();
    }
    gui().btnSaveTrack->click();
    QVERIFY(Encrypt::isEncrypted(stored()));
    QCOMPARE(Decrypt::DecryptData(w(), stored()).value_or(""), read(song));
    gui().btnTrackPlay->click();
    QTRY_VERIFY(w().VLCPlayer->position() > 0);
    QCOMPARE(gui().tvKavetta->find(id)->text(0), "Sunrise");
    gui().btnTrackDelete->click();
    QVERIFY(stored().isEmpty() && openObject(gui().stabAudioTracks) < 0);
}

JOURNEY(Media)
#include "media.moc"
