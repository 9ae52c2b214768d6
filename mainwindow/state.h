#pragma once

#include <QElapsedTimer>
#include <QDateTime>
#include <QHash>
#include <QPersistentModelIndex>
#include <QPointer>
#include <QRect>
#include <QStringList>
#include <QTimer>
#include <memory>

#include "core/objects.h"
#include "core/spelling.h"

class AddressBook;
class DownloadWait;
class Offers;
class Player;
class Recording;
class Saver;
class StoredTree;

// A file of the watched import folder, as it was at the last look
struct WatchedFile {
    qint64 size = -1;
    QDateTime modified = {};
    QElapsedTimer since = {};  // the look that found it so
    int DBID = 0;              // the object that another program has open by this file; 0 for a file to be imported
    bool waits = true;         // it is new or was changed: stored by the first look that finds it the same again
    bool refused = false;      // it can't be stored as it is, which the user knows
    bool failed = false;       // nor could the database take it, which he knows too; the next look tries again
};

// What a password is while the user has entered none
inline const QString noPassword = "PasswdDidNotMatch";
inline bool hasPassword(const QString &password) { return !password.isEmpty() && password != noPassword; }

// What the window and its operations share. Fields with the default "_none_" hold that text while there is nothing.
// Commands ask databaseIsOpen() instead of comparing.
struct MainState {
    const QString ProgramName = "Kavetta";
    const QString ProgramVersion = "2.7.8g";

    // The open database
    QString DBName = "_none_";     // names the file as soon as it is chosen, also while it is not open
    bool DBOpenWentFine = false;   // it is open and usable
    QString dontForgetFrom;        // the file that the don't-forget page was loaded from
    QString WatchDir;              // the watched import folder, with its closing separator; empty for none
    QStringList FontReplacements;  // pieces of the stored list, as they are
    QString PasswdPublic = noPassword;
    QString PasswdPrivate = noPassword;
    QStringList PasswdsOfOthers;       // those that the user has entered for what he got
    QStringList PasswdsPrivateBefore;  // what they lock keeps them when he sets a new one
    bool MergeDBs = false;
    QString PackageDB;  // plain copy of the stored package that is open on its page; empty for none

    // Message boxes
    const QString msgLine = QString(76, '_');
    QString msgStartFormat;
    QString msgEndFormat = "</span><p></body></html>";
    QString VLCMessage;
    QString PreviewOffMsg, PreviewOnMsg, SpellCheckOnMsg, SpellCheckOffMsg;

    // The window
    bool IsFrameLess = false;
    bool fullScreen = false;
    QRect beforeFullScreen;
    bool UseInvoicer = false;
    bool PreviewMode = false;
    int PreviewID = -1;
    int ScreenHeight = 0;
    // Pages of tabMainR, and the one of tabMainL that holds the don't-forget editor
    const int tabContacts = 0, tabEmail = 1, tabDocs = 2, tabImages = 3, tabMultiMedia = 4, tabInternet = 5, tabTIM = 6,
              tabPackager = 7, tabInvoicer = 8, tabSetup = 9;
    const int tabDontForget = 2;

    // The tree
    bool CutInProgress = false;
    int CopySourceNode = -1;         // identifier of the item that was cut or copied
    int PastedNode = -1;             // of the copy that was pasted last
    StoredTree *TreeInDB = nullptr;  // as it is stored
    int PreviousType = 0;
    QVector<int> NavList;  // the objects that were shown, the oldest first, each once
    int idxHist = -1;

    // Mail
    int RepositionID = -1;                                 // the mail that is being sent, or was sent last
    qint64 SendMailProcess = 0, RecvMailProcess = 0;       // the programs that do it; 0 when that is not known
    QList<QPersistentModelIndex> InboxFound, OutboxFound;  // what a search in the lists has found
    int idxInboxFound = 0, idxOutboxFound = 0;
    int InboxDays = 0, OutboxDays = 0;  // which days the lists show: a Mail::Show

    // Editing and search
    bool flgSpellCheck = false;
    std::unique_ptr<SpellDictionary> Dict;  // the one loaded last
    int FindDirection = 0;
    QString EditFindStr;
    Offers *mcCompleter = nullptr;                // the contacts, for fields that take an address
    std::shared_ptr<const AddressBook> Contacts;  // and for pages that name people
    int ImageIsRotated = 0;                       // quarter turns that the shown picture has and the stored one lacks
    QSize ImageFits;                              // the room that the shown picture was fitted to; null after zooming
    bool flgRubberBand = false;

    // Slide show
    QStringList SlideList;  // identifiers of the pictures
    int idxSlideShow = -1;

    // Files in and out
    bool flgImportDirIsRunning = false;
    QStringList DroppedFiles;
    QHash<QString, WatchedFile> FilesFromWatchDir;  // by path
    QString LastUsedImportDir, LastUsedSaveAsDir;
    bool ForeignPrograms = false;  // those of the settings page were saved elsewhere and open nothing here

    // Web and network
    bool InternetConnection = true;
    bool hasMenuBar = false;  // it was started without a network
    bool flgWebJS = false, flgWebPlugins = false, flgWebLocalStorage = false, flgWebPopUps = false,
         flgWebLoadIcons = true;
    QString CurrentWeblink;            // over which the mouse was last
    QString VLCProxy, MovieDLProxy;    // the way through the proxy, for players and other programs; empty for none
    bool DownloadInProgress = false;   // also while a film is looked for
    DownloadWait *Download = nullptr;  // what waits for it; the web engine may begin before anybody does
    // What is to be downloaded or played: first the page of a film, then the film behind it. "ERROR" when there is
    // none.
    QString DownloadURL, DownloadTitle;
    QString DownloadPage;  // where the sound of the stream on the page of films is looked for
    bool DownloadAudioOnly = false;

    // Player
    std::unique_ptr<Player> VLCPlayer;  // there while flgVLCFound is true
    bool flgVLCFound = false;
    QString NowPlayingType;  // "track", "radiostream", "movie" or "moviestream"
    int NowPlayingTrack = -1;
    bool NowPlayingIsPaused = false;
    QString TrackFile;                     // that the player has open
    QHash<qint64, QString> MoviesPlaying;  // the programs that show films, and the files they play
    int idxPlayList = -1;
    bool PlayFromStream = false;           // the film page shows a stream and no stored film
    QPointer<Recording> RecordInProgress;  // of a radio station
    QString LastUsedTrackDir;

    // Periodic work; all stopped at first
    QTimer SlideShowTimer, PlayListTimer, SendMailStatTimer, RecvMailStatTimer, VLCTimer, TreePreviewTimer,
        WatchDirTimer;
    Saver *Saves = nullptr;  // there as long as the window
};
