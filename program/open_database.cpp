/*
 * Brings a database file into the window, from the choice of the file to the timers that run while
 * it is open. DB::OpenDB calls openChosen until a file is open or the user gives up, and shows
 * each Failure before it offers another choice. w.DBName carries the choice between these steps,
 * and w.DBOpenWentFine tells whether it succeeded. openAndStart sets the rest going only after
 * success, and CreateDB ends in it with the file it has made. While a database is open, a mark in
 * its table Kavetta says so.
 */
#include "program/open_database.h"

#include <QApplication>
#include <QDir>
#include <QFileDialog>
#include <QLocalServer>
#include <QLocalSocket>
#include <QScopeGuard>

#include "core/ids.h"
#include "core/journal.h"
#include "core/names.h"
#include "core/others.h"
#include "core/paths.h"
#include "core/runs.h"
#include "core/schema.h"
#include "core/secrets.h"
#include "core/trust.h"
#include "editor/dont_forget.h"
#include "editor/styles.h"
#include "lang/texts.h"
#include "mail/account_page.h"
#include "mail/contact_page.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "planning/time_page.h"
#include "program/settings.h"
#include "program/unsaved_text.h"
#include "transfer/watched_folder.h"
#include "tree/navigate.h"
#include "tree/stored_tree.h"
#include "tree/tags.h"
#include "tree/tree.h"

// The same text that databaseArgument gives when the command line names no database. openChosen
// takes it as the order to choose one.
static const QString noDatabase = "_none_";

static QString askForFile(const QString &folder) {  // empty when there was none
    return QFileDialog::getOpenFileName(nullptr, "Open a DB or press cancel to create a new one", folder,
                                        "Kavetta DB Files (*.db *.DB);;All files (*)");
}

// The one database of the program folder, or the user's choice
static QString chooseFile() {
    // The name need only contain ".db", and folders count too. With "work.db" and "work.db.bak"
    // there are two candidates, so the user is asked, as he is when there is none.
    QStringList candidates;
    for (const QString &name : QDir(GetKavettaPath()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot))
        if (name.contains(".db", Qt::CaseInsensitive)) candidates << name;
    return candidates.size() == 1 ? GetKavettaPath() + candidates.first() : askForFile(GetKavettaPath());
}

static void fillSelectors(const Ui_Kavetta &gui) {
    // Shows the first text of a pair and stores the second as the item's data. Each further try in
    // OpenDB comes through here again, so the old items go first or they would double.
    const auto fill = [](QComboBox *selector, std::initializer_list<std::pair<const char *, const char *>> items) {
        selector->clear();
        for (const auto &[text, code] : items) selector->addItem(text, code);
    };
    fill(gui.cbxTIMType, {{"Standalone task", "StandaloneTask"},
                          {"Project task", "ProjectTask"},
                          {"Resource reservation", "ResourceReservation"},
                          {"Meeting request", "MeetingRequest"}});
    fill(gui.cbxTIMStatus, {{"Accepted", "Accepted"},
                            {"Completed successfully", "CompletedSuccessfully"},
                            {"Completed with failures", "CompletedWithFailures"},
                            {"Declined", "Declined"},
                            {"Failed", "Failed"},
                            {"Request needs action", "RequestNeedsAction"},
                            {"In progress", "InProgress"},
                            {"Pending", "Pending"}});
    fill(gui.cbxSearchIn, {{"Treeview", "treeview"},
                           {"Contacts", "contacts"},
                           {"Documents", "documents"},
                           {"Email", "email"},
                           {"Tracks", "tracks"},
                           {"Radio streams", "radiostreams"},
                           {"Movies", "movies"},
                           {"Time items", "tim"},
                           {"Invoices", "invoices"}});
}

// Asks for the data passwords that the database has verifiers of. False when a prompt was cancelled.
static bool askDataPasswords(KavettaM &w, Database &db) {
    w.PasswdPrivate = noPassword;
    w.PasswdsOfOthers.clear();
    w.PasswdsPrivateBefore.clear();
    if (!db.hasTable("KVEncryption")) return true;
    const Row verifiers = db.row("select * from KVEncryption");
    struct Question {
        QString verifier, label, mismatch;
        QString &password;
    };
    for (const Question &question :
         {Question{verifiers["PasswdPrivate"].toString(), GetMsgHTML(3160), GetMsgHTML(3010), w.PasswdPrivate},
          Question{verifiers["PasswdPublic"].toString(), GetMsgHTML(3161), GetMsgHTML(3011), w.PasswdPublic}}) {
        // Without a verifier no answer could be checked, so there is no question.
        if (!isVerifier(question.verifier)) continue;
        question.password = noPassword;
        // A wrong password leads through "continue" to the last part of the loop head, which
        // changes the label. One mistake and then the right word thus show message 3160, then
        // 3010, and end the loop. An empty answer leaves noPassword, set just above.
        for (QString label = question.label;; label = question.mismatch) {
            const auto typed = prompt(w, label, {}, {400, 100}, QLineEdit::Password);
            if (!typed) return false;
            const QString password = typed->trimmed();  // as it was saved
            if (password.isEmpty()) break;              // what it locks stays closed
            if (!passwordMatches(password, question.verifier)) continue;
            question.password = password;
            break;
        }
    }
    return true;
}

// The running window listens under this name and a second one calls it, so both must form it here
// from the folder of the run.
static QString socketIn(const QString &folderOfRun) { return folderOfRun + ".window"; }

// Two windows would write their trees over each other's. The other one comes to the front.
static bool isOpenElsewhere(KavettaM &w, Database &db) {
    // This run tells its database before it looks at the others. If two that start together looked
    // first, neither might find the other.
    giveNumber(db);
    tellDatabase(w.DBName, ownNumber(db));
    for (const Run &run : otherRuns()) {
        if (!run.lives || !isSame(run.database, w.DBName)) continue;
        tellDatabase({}, 0);  // a message that is left standing is no window
        messageHtml(w, GetMsgHTML(3454).replace("_Name_", QFileInfo(w.DBName).fileName().toHtmlEscaped()));
        // Nothing is sent: the connection alone is the call, which comeWhenCalled answers. If none
        // comes about within a second, this program ends all the same.
        QLocalSocket window;
        window.connectToServer(socketIn(run.folder));
        window.waitForConnected(1000);
        return true;
    }
    return false;
}

static void comeWhenCalled(KavettaM &w) {
    auto *server = new QLocalServer(&w);
    QObject::connect(server, &QLocalServer::newConnection, &w, [&w, server] {
        // The caller has no more to say, so its socket is dropped at once.
        server->nextPendingConnection()->deleteLater();
        // Raising a minimized window would not restore it, so that state is taken away first.
        w.setWindowState(w.windowState() & ~Qt::WindowMinimized);
        w.raise();
        w.activateWindow();
    });
    server->listen(socketIn(folderOfThisRun()));
}

// A mark tells that a program has the file open, on another computer perhaps, or that one ended without closing it.
static bool confirmMarked(KavettaM &w, Database &db) {
    if (!db.value("select DBName from Kavetta").toString().contains(openMarker)) return true;
    // Only YES in capitals goes on. Any other answer, or a cancelled prompt, makes openChosen end
    // the program.
    return prompt(w, GetMsgHTML(3149)) == QString("YES");
}

// SQLite believes an index. One that a stranger has prepared could tell that what is stored later belongs to the user's
// mails, and they would take it along. So a file that is new here is looked through once.
static bool confirmNew(KavettaM &w, Database &db) {
    // Links are resolved, so a file is known by one path whichever way it was opened. The time of
    // its creation is added, so another file put in the same place is looked through again.
    const QFileInfo file(QFileInfo(w.DBName).canonicalFilePath());
    const QString place = file.filePath() + ' ' + QString::number(file.birthTime().toMSecsSinceEpoch());
    if (isTrusted(db, "File", place)) return true;
    bool isWhole = false;
    LongWork(w).run([&] { isWhole = Database::isWhole(w.DBName); });
    // Whoever goes on in spite of a failed look gets the file noted as well, and isn't asked at
    // the next start.
    if (!isWhole && !askToOpen(w, 4706, file.fileName())) return false;
    try {
        trustSetting(db, "File", place);
    } catch (const Failure &) {  // the next start looks again
    }
    return true;
}

// The introduction comes last: GetAboutDBDoc turns to a page and calls into the tree, which has to
// be filled by then.
static void readContents(KavettaM &w) {
    DB::ReadInTreeWidget(w);
    TagMngr::ReadInTags(w);
    DB::ReadInMailAccounts(w);
    DB::ReadInMailContacts(w);
    StyleMngr::ReadInStyles(w);
    TIM::RefreshEditorView(w);
    TIM::RefreshViewerView(w);
    DFMngr::GetDontForget(w);
    DB::GetAboutDBDoc(w);
}

// Writes openMarker while the file is open, or the plain file name to take the mark back.
// confirmMarked reads the same field.
static void mark(Database &db, const QString &text) {
    db.run("update Kavetta set DBName=:flgDBName", {{"flgDBName", text}});
}

// Does one try. Cancelled leaves the window standing without a database, EndProgram closes it, and
// a Failure goes to the loop in OpenDB.
static DB::Opening openChosen(KavettaM &w) {
    if (w.DBName == noDatabase) {
        const QString chosen = chooseFile();
        if (chosen.isEmpty()) return DB::Opening::Cancelled;
        w.DBName = chosen;
    }
    if (const QFileInfo file(w.DBName); file.exists() && !file.isWritable())
        throw Failure("\"" + w.DBName +
                      "\" is write-protected, so Kavetta can't open it. Copy it to a place of your own.");
    fillSelectors(w.KVGui);
    leaveJournalOfAnother(w.DBName);
    w.Saves->waitUntilFree();
    {
        // The block closes this connection before the contents are read, for which others are
        // opened.
        Database db(w.DBName);
        db.distrust();
        if (!db.hasTable("OSEnv")) throw Failure("\"" + w.DBName + "\" is no database of Kavetta.");
        // The look for another window comes first. Such a window has set the mark too, and the
        // user would otherwise be asked about it instead of being led there.
        if (isOpenElsewhere(w, db) || !confirmMarked(w, db)) {
            w.DBName = noDatabase;
            return DB::Opening::EndProgram;
        }
        if (!confirmNew(w, db)) return DB::Opening::Cancelled;
        raiseCounter(db);
        readSettings(w, db);
        if (!askDataPasswords(w, db)) return DB::Opening::Cancelled;
        // Set after the last question, so that a cancelled opening leaves no mark behind. Whatever
        // fails from here on has to take it back, as the handler below does.
        mark(db, openMarker);
        try {
            createIndexes(db);
            addStyles(db);
        } catch (const Failure &) {  // on a full disk it does without
        }
    }
    Database::keepTo(w.DBName);
    QApplication::processEvents();
    try {
        Mail::findReceiving(w);
        readContents(w);
    } catch (const Failure &) {
        // The first connection is gone, so a new one takes the mark back. Otherwise the next start
        // would ask about a file that nobody has open.
        Database db(w.DBName);
        mark(db, w.DBName);
        Database::keepTo({});
        throw;
    }

    for (QAction *action : {w.KVGui.actionCreateDB, w.KVGui.actionOpenDB}) w.KVGui.menuFile->removeAction(action);
#ifdef Q_OS_WIN
    w.KVGui.lstPlaylist->setAcceptDrops(false);
#endif
    w.KVGui.tabMainL->setEnabled(true);
    w.KVGui.tabMainR->setEnabled(true);
    // "/data/work.db" gives "work.db". Without a slash, lastIndexOf gives -1, and the name is
    // taken from 0, whole.
    w.setWindowTitle(w.DBName.mid(w.DBName.lastIndexOf('/') + 1));
    w.DBOpenWentFine = true;
    return DB::Opening::Opened;
}

DB::Opening DB::OpenDB(KavettaM &w) {
    w.Saves->finish();
    Database::keepTo({});
    w.DBOpenWentFine = false;
    // isOpenElsewhere has told the other runs of this database. On every way out without success,
    // exceptions included, that is withdrawn, or they would take the file for open.
    const auto release = qScopeGuard([&] {
        if (!w.DBOpenWentFine) tellDatabase({}, 0);
    });
    for (;;) {
        QString folder;
        try {
            CreateTempDir();
            return openChosen(w);
        } catch (const Failure &failure) {
            // Takes the folder for the next dialog and forgets the file in one step:
            // "/data/work.db" gives "/data", and DBName is "_none_" again if the user stops here.
            folder = QFileInfo(std::exchange(w.DBName, noDatabase)).path();
            if (!askToGoOn(w, failure.html + "<br><br>" + GetMsgHTML(3148), GetMsgText(4702)))
                return Opening::EndProgram;
        }
        const QString another = askForFile(folder);
        if (another.isEmpty()) return Opening::Cancelled;
        w.DBName = another;
    }
}

// Returns false only when the program is to end. After a cancelled choice it returns true, and the
// window stays, with nothing started.
bool DB::openAndStart(KavettaM &w) {
    const Opening opening = OpenDB(w);
    if (opening == Opening::Opened) {
        Mail::followReceiving(w);
        bringBackUnsavedText(w);
        KVTree::CheckTreeviewLog(w);
        Mail::followSending(w);
        if (w.PreviewMode) w.TreePreviewTimer.start();
        w.WatchDirTimer.start();
        comeWhenCalled(w);
        recoverEdits(w);
        w.Saves->start();
        // The folder that counts is the one where the file really lies, not that of a link to it.
        if (othersCanWriteIn(QFileInfo(QFileInfo(w.DBName).canonicalFilePath()).path()))
            w.statusBar()->showMessage(GetMsgText(4761));
    }
    return opening != Opening::EndProgram;
}

void DB::CreateDB(KavettaM &w) {
    const QString folder = QFileDialog::getExistingDirectory(&w, GetMsgText(3140), QDir::currentPath());
    if (folder.isEmpty()) return;
    const auto typed = prompt(w, GetMsgText(3141));
    if (!typed) return;
    QString name = FileSanatize(*typed);
    // "_empty_" in the name asks for a database without the template: "work_empty_" becomes
    // "work", then "work.db", and is made by createEmptyDatabase.
    const bool isBare = name.contains("_empty_");
    name.remove("_empty_");
    if (QFileInfo(name).completeBaseName().isEmpty())
        name.clear();  // ".db" alone would be hidden
    else if (!name.endsWith(".db", Qt::CaseInsensitive))
        name += ".db";  // or it can't be chosen later
    // An empty name gives the folder itself, which exists, so the next line ends with message 3146
    // and nothing is made. The same check keeps an existing file from being overwritten.
    const QString target = QDir(folder).filePath(name);
    if (QFileInfo::exists(target)) return message(w, 3146);
    if (isBare) {
        createEmptyDatabase(target);
    } else if (QFileInfo::exists(templateFile())) {
        createDatabaseFromTemplate(target);
    } else {
        return message(w, 3147);
    }
    w.DBName = target;
    if (!openAndStart(w)) w.close();
}

void DB::GetAboutDBDoc(KavettaM &w) {
    // The comparison in "order by" is 0 for the user's own introduction and 1 for the one
    // supplied, so the own one wins. Among several of the same title the highest rowid does. No
    // match gives 0, and the page stays as it is.
    const int DBID = Database(w.DBName)
                         .value(
                             "select docID from DocObj where docDisplayName in (:own, :title) "
                             "order by docDisplayName = :title, rowid desc limit 1",
                             {{"title", introductionTitle}, {"own", ownIntroductionTitle}})
                         .toInt();
    if (DBID == 0) return;
    turnTo(w, w.KVGui.stabDocView, DBID);
    KVTree::WhereAmI(w);
    Navigate::Update(w, DBID);
}
