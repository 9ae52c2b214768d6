// The four web views. Commands work on the one in front.
#include <QApplication>
#include <QClipboard>
#include <QDesktopServices>
#include <QDir>
#include <QDirIterator>
#include <QDropEvent>
#include <QJsonArray>
#include <QJsonDocument>
#include <QMimeData>
#include <QRegularExpression>
#include <QStatusBar>
#include <QTemporaryDir>
#include <QTimer>
#include <QWebEngineCookieStore>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineSettings>
#include <QWebEngineView>
#ifdef Q_OS_UNIX
#include <unistd.h>
#endif

#include "core/background.h"
#include "core/names.h"
#include "core/trust.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/web.h"
#include "mainwindow/web_page.h"

std::array<QWebEngineView *, 4> webViews(const Ui_Kavetta &gui) { return {gui.wkit1, gui.wkit2, gui.wkit3, gui.wkit4}; }

// By the site, and an empty page by its number
static void nameTab(const Ui_Kavetta &gui, int tab) {
    const QString site = shownSite(webViews(gui)[tab]->url());
    gui.stabWeb->setTabText(tab, site.isEmpty() ? GetMsgText(3500).arg(tab + 1) : site);
}

// Pages store whatever they like. So each run has a folder of its own for that, which goes with it, and those of runs
// that were killed go now.
static QString folderOfPages(const QWebEngineProfile &profile) {
    const auto make = [&] {
        const QDir all = QFileInfo(profile.persistentStoragePath()).dir();
        const qint64 own = QCoreApplication::applicationPid();
        // Earlier versions had one folder for all.
        for (const QString &run : all.entryList({"[0-9]*-??????", "Default"}, QDir::Dirs | QDir::NoSymLinks))
            if (const qint64 process = run.section('-', 0, 0).toLongLong(); process == own || !isRunning(process))
                QDir(all.filePath(run)).removeRecursively();
        all.mkpath(".");
        auto folder = std::make_unique<QTemporaryDir>(all.filePath(QString::number(own) + "-XXXXXX"));
        // Without room to write, the web engine may keep the program from ending.
        return folder->isValid() ? std::move(folder) : std::make_unique<QTemporaryDir>();
    };
    static const auto folder = make();
    return folder->path();
}

static QDir storedByPages(const Ui_Kavetta &gui) { return gui.wkit1->page()->profile()->persistentStoragePath(); }

static void removeStored(const Ui_Kavetta &gui) {
    const QDir stored = storedByPages(gui);
    for (const QString &name : stored.entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot)) {
        if (name.startsWith("Cookies")) continue;  // the engine deletes them itself, and needs the file
        if (!QFile::remove(stored.filePath(name))) QDir(stored.filePath(name)).removeRecursively();
    }
}

// The engine would let them fill more than half of the disk.
static void limitStored(KavettaM &w) {
    const qint64 most = 300'000'000;
    qint64 size = 0;
    QDirIterator files(storedByPages(w.KVGui).path(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
    while (files.hasNext()) files.next(), size += files.fileInfo().size();
    if (size < most) return;
    forgetVisits(w.KVGui);
    w.statusBar()->showMessage("The web pages were closed, as they had stored too much on this computer.", 20000);
}

// A picture is dragged as a file that the engine has just written, in a folder of its own.
static bool isOfEngine(const QUrl &url, const QDateTime &begin) {
    const QFileInfo file(url.toLocalFile()), folder(file.path());
    static const QRegularExpression name(
        '^' + QRegularExpression::escape(QDir::tempPath() + '/' + QCoreApplication::applicationName()) + "-\\w{6}$");
    return folder.filePath().contains(name) && !folder.isSymLink() && folder.ownerId() == geteuid() &&
           !file.isSymLink() && file.isFile() && file.lastModified() >= begin;
}

// A page says itself what is dragged out of it: it could be any file of the user's, which then goes out with a mail.
class PageDrags : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::MouseButtonPress) pressed = QDateTime::currentDateTime();
        if (event->type() != QEvent::DragEnter && event->type() != QEvent::DragMove && event->type() != QEvent::Drop)
            return false;
        auto *drag = static_cast<QDropEvent *>(event);
        const QList<QUrl> urls = drag->mimeData()->urls();
        const auto isOfPage = [&](const QUrl &url) {
            return isWebAddress(url) || url.scheme() == "data" || isOfEngine(url, pressed.addSecs(-1));
        };
        if (!qobject_cast<QWebEngineView *>(drag->source()) || std::all_of(urls.begin(), urls.end(), isOfPage))
            return false;
        drag->ignore();
        return true;
    }

private:
    QDateTime pressed = QDateTime::currentDateTime();
};

void prepareWebViews(KavettaM &w) {
    qApp->installEventFilter(new PageDrags(&w));
    const Ui_Kavetta &gui = w.KVGui;
    QWebEngineProfile *profile = QWebEngineProfile::defaultProfile();
    const QDir folder = folderOfPages(*profile);
    profile->setPersistentStoragePath(folder.filePath("storage"));
    profile->setCachePath(folder.filePath("cache"));
    auto *look = new QTimer(&w);
    QObject::connect(look, &QTimer::timeout, &w, [&w] { limitStored(w); });
    look->start(5000);
    gui.stabWeb->setElideMode(Qt::ElideLeft);  // the end of a site's name tells whose it is
    // A page that was saved is a stranger's, wherever it lies: it would read the user's files and send them out.
    profile->settings()->setAttribute(QWebEngineSettings::LocalContentCanAccessFileUrls, false);
    for (int tab = 0; tab < gui.stabWeb->count(); ++tab) {
        QWebEngineView *view = webViews(gui)[tab];
        view->setPage(new WebPage(view));
        gui.stabWeb->setTabIcon(tab, QIcon("images/treeview/_web.png"));
        nameTab(gui, tab);
        QObject::connect(view, &QWebEngineView::loadStarted, gui.stabWeb,
                         [tabs = gui.stabWeb, tab] { tabs->setTabText(tab, GetMsgText(3711)); });
    }
}

std::pair<int, QWebEngineView *> KavettaM::GetActiveWeb() {
    const int page = qBound(0, KVGui.stabWeb->currentIndex(), 3);
    return {page, webViews(KVGui)[page]};
}

static QWebEngineView *showWebPage(KavettaM &w) {
    w.KVGui.tabMainR->show();
    w.KVGui.tabMainR->setCurrentIndex(w.tabInternet);
    return w.GetActiveWeb().second;
}

// Going to pages

static QString trustOf(const QUrl &address) { return "Link " + address.toString(); }

void rememberOwn(KavettaM &w, const QUrl &address) {
    if (!address.isLocalFile()) return;
    Database db(w.DBName);
    trustSetting(db, trustOf(address), {});
}

bool mayOpen(KavettaM &w, const QUrl &address, Whose words) {
    if (address.isEmpty()) return false;
    if (isWebAddress(address)) return true;
    if (!address.isLocalFile() || words == Whose::Strangers) {
        const QString shown = QString::fromLatin1(address.toEncoded()).left(200);
        return messageHtml(w, GetMsgHTML(4000).replace("_Address_", shown.toHtmlEscaped())), false;
    }
    if (words == Whose::Users) return true;
    Database db(w.DBName);
    if (isTrusted(db, trustOf(address), {})) return true;
    if (!askToOpen(w, 4001, address.toLocalFile())) return false;
    rememberOwn(w, address);
    return true;
}

// As people write them: "www.example.org", and "nas.local:5000", where the name looks like a scheme
static QUrl completed(const QUrl &given) {
    static const QRegularExpression device("^(localhost|[^/:?#]+\\.[^/:?#]+):\\d{1,5}([/?#]|$)");
    const QString text = given.toString();
    if (text.contains(device)) return QUrl("http://" + text);
    return given.isRelative() ? QUrl::fromUserInput(text) : given;
}

void showOnWebPage(KavettaM &w, const QUrl &given, Whose words) {
    const QUrl address = completed(given);
    if (address.scheme() == "mailto") return void(QDesktopServices::openUrl(address));
    if (!mayOpen(w, address, words)) return;
    QWebEngineView *view = showWebPage(w);
    for (QWebEngineSettings *settings : {view->settings(), view->page()->profile()->settings()}) {
        settings->setAttribute(QWebEngineSettings::PluginsEnabled, w.flgWebPlugins);
        settings->setAttribute(QWebEngineSettings::JavascriptEnabled, w.flgWebJS);
    }
    view->load(address);
    if (!w.KVGui.tabMainL->isAncestorOf(w.focusWidget())) view->setFocus();  // the user may go on in the tree
}

void KavettaM::WebLinkHovered(const QString &strHyperlink) {
    if (!strHyperlink.isEmpty()) CurrentWeblink = strHyperlink;  // the mouse leaves it on the way to the menu
}

void KavettaM::on_actionWebOpenLink_triggered(bool) {
    const bool isOnOwnPage = GetActiveWeb().second->url().isLocalFile();
    showOnWebPage(*this, CurrentWeblink, isOnOwnPage ? Whose::Users : Whose::Strangers);
}

void KavettaM::on_actionWebGotoURL_triggered(bool) {
    if (const auto address = prompt(*this, GetMsgHTML(3154), "http://www."))
        showOnWebPage(*this, QUrl::fromUserInput(*address), Whose::Users);
}

static void goBack(QWebEngineView *view) { static_cast<WebPage *>(view->page())->back(); }

void KavettaM::on_actionWebPageBack_triggered(bool) { goBack(GetActiveWeb().second); }
void KavettaM::on_actionWebPageForward_triggered(bool) { GetActiveWeb().second->forward(); }
void KavettaM::on_btnWebPageBack_clicked(bool) { goBack(showWebPage(*this)); }
void KavettaM::on_btnWebPageForward_clicked(bool) { showWebPage(*this)->forward(); }
void KavettaM::on_xbtnWebPageBack_clicked(bool) { goBack(showWebPage(*this)); }
void KavettaM::on_xbtnWebPageForward_clicked(bool) { showWebPage(*this)->forward(); }

void KavettaM::on_actionWebStop_triggered(bool) {
    auto *page = static_cast<WebPage *>(GetActiveWeb().second->page());
    page->profile()->cookieStore()->deleteAllCookies();
    page->close();
}

// Taking something out of them

static void copy(const QString &text) { QApplication::clipboard()->setText(text); }

void KavettaM::on_actionWebCopyPageURL_triggered(bool) { copy(GetActiveWeb().second->url().toString()); }
void KavettaM::on_actionWebCopyLinkURL_triggered(bool) { copy(CurrentWeblink); }
void KavettaM::on_actionWebCopyText_triggered(bool) { copy(GetActiveWeb().second->selectedText()); }
void KavettaM::on_actionWebDownloadImage_triggered(bool) {}  // pictures are opened by their link

// What pages may do

static void reload(QWebEngineView *view) { view->load(view->url()); }

static void showSettings(KavettaM &w) {
    w.KVGui.actionWebToggleJS->setText(GetMsgText(w.flgWebJS ? 2512 : 2519));
    w.KVGui.actionWebTogglePlugins->setText(GetMsgText(w.flgWebPlugins ? 2513 : 2520));
}

static void toggle(KavettaM &w, bool &flag) {
    flag = !flag;
    QWebEngineView *view = w.GetActiveWeb().second;
    view->settings()->setAttribute(QWebEngineSettings::JavascriptEnabled, w.flgWebJS);
    view->settings()->setAttribute(QWebEngineSettings::PluginsEnabled, w.flgWebPlugins);
    showSettings(w);
    reload(view);
}

void KavettaM::on_actionWebToggleJS_triggered(bool) { toggle(*this, flgWebJS); }
void KavettaM::on_actionWebTogglePlugins_triggered(bool) { toggle(*this, flgWebPlugins); }

void applyWebSettings(KavettaM &w) {
    for (const QWebEngineView *view : webViews(w.KVGui)) {
        QWebEngineSettings *settings = view->settings();
        settings->setAttribute(QWebEngineSettings::PluginsEnabled, w.flgWebPlugins);
        settings->setAttribute(QWebEngineSettings::JavascriptEnabled, w.flgWebJS);
        settings->setAttribute(QWebEngineSettings::LocalStorageEnabled, w.flgWebLocalStorage);
        settings->setAttribute(QWebEngineSettings::JavascriptCanOpenWindows, w.flgWebPopUps);
        settings->setAttribute(QWebEngineSettings::AutoLoadIconsForPage, w.flgWebLoadIcons);
    }
    showSettings(w);
}

void KavettaM::on_actionWebToggleBrowsingMode_triggered(bool) {
    const bool full = !flgWebLocalStorage;
    flgWebJS = flgWebPlugins = flgWebLocalStorage = flgWebPopUps = flgWebLoadIcons = full;
    const QString text = GetMsgText(full ? 2941 : 2942);
    KVGui.actionWebToggleBrowsingMode->setText(text);
    messageHtml(*this, text, ProgramName);
    applyWebSettings(*this);
    for (QWebEngineView *view : webViews(KVGui))  // what runs on the others would go on
        if (view == GetActiveWeb().second || (!full && !view->url().isEmpty())) reload(view);
}

void forgetVisits(const Ui_Kavetta &gui) {
    for (QWebEngineView *view : webViews(gui))
        if (isWebAddress(view->url()) || view->url().isLocalFile()) static_cast<WebPage *>(view->page())->close();
    removeStored(gui);
    QTimer::singleShot(3000, gui.stabWeb, [&gui] { removeStored(gui); });  // what they had open until then
    QWebEngineProfile *profile = gui.wkit1->page()->profile();             // that of all four
    profile->clearHttpCache();
    profile->clearAllVisitedLinks();
    profile->cookieStore()->deleteAllCookies();
}

void KavettaM::on_actionWebClearLocalCache_triggered(bool) {
    forgetVisits(KVGui);
    messageHtml(*this, GetMsgHTML(2933), ProgramName);
}

void KavettaM::on_actionWebEnableAudioAgain_triggered(bool) {
    for (QWebEngineView *view : webViews(KVGui)) view->page()->setAudioMuted(false);
}

// The engine's own page about it stays empty while scripts are off.
static void tellFailure(QWebEngineView *view) {
    const QString html =
        "<div style='margin:2em'>" + view->url().toString().toHtmlEscaped() + GetMsgHTML(3044) + "</div>";
    view->page()->runJavaScript("if (location.protocol == 'chrome-error:') document.body.innerHTML = " +
                                    QJsonDocument(QJsonArray{html}).toJson() + "[0]",
                                QWebEngineScript::ApplicationWorld);
}

static void loaded(KavettaM &w, int number, bool arrived) {
    QWebEngineView *view = webViews(w.KVGui)[number];
    if (!arrived && !view->settings()->testAttribute(QWebEngineSettings::JavascriptEnabled)) tellFailure(view);
    nameTab(w.KVGui, number);
    view->page()->setAudioMuted(false);
}

void KavettaM::on_wkit1_loadFinished(bool arrived) { loaded(*this, 0, arrived); }
void KavettaM::on_wkit2_loadFinished(bool arrived) { loaded(*this, 1, arrived); }
void KavettaM::on_wkit3_loadFinished(bool arrived) { loaded(*this, 2, arrived); }
void KavettaM::on_wkit4_loadFinished(bool arrived) { loaded(*this, 3, arrived); }
