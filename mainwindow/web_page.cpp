#include "mainwindow/web_page.h"

#include <QApplication>
#include <QAuthenticator>
#include <QCheckBox>
#include <QChildEvent>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QNetworkCookieJar>
#include <QScopedValueRollback>
#include <QSet>
#include <QStatusBar>
#include <QTimer>
#include <QWebEngineCookieStore>
#include <QWebEngineHistory>
#include <QWebEngineProfile>
#include <QWebEngineSettings>
#include <QWebEngineView>

#include "core/background.h"
#include "core/names.h"
#include "lang/texts.h"
#include "mainwindow/web.h"

// The engine only tells when one comes or goes.
static const QNetworkCookieJar &knownCookies() {
    static QNetworkCookieJar cookies;
    static const bool follows = [] {
        const QWebEngineCookieStore *store = QWebEngineProfile::defaultProfile()->cookieStore();
        QObject::connect(store, &QWebEngineCookieStore::cookieAdded, &cookies, &QNetworkCookieJar::insertCookie);
        QObject::connect(store, &QWebEngineCookieStore::cookieRemoved, &cookies, &QNetworkCookieJar::deleteCookie);
        return true;
    }();
    Q_UNUSED(follows);
    return cookies;
}

// With its scheme: what was entered over https goes nowhere in the clear.
static QString siteOf(const QUrl &address) {
    return address.adjusted(QUrl::RemoveUserInfo | QUrl::RemovePath | QUrl::RemoveQuery | QUrl::RemoveFragment)
        .toString();
}

WebPage::WebPage(QWebEngineView *view) : QWebEnginePage(view), view(view) {
    view->installEventFilter(this);
    knownCookies();  // from the first page on
    connect(this, &QWebEnginePage::loadFinished, this, [this](bool arrived) {
        if (!arrived) return;
        isDead = false;
        if (std::exchange(leaves, false)) silenced = false;
        goesTo.clear();
    });
    connect(this, &QWebEnginePage::loadStarted, this, [this] { isDead = false; });
    connect(this, &QWebEnginePage::renderProcessTerminated, this, [this] {
        isDead = true;
        // Where the user goes at this moment is lost with the process, and not known yet.
        QTimer::singleShot(300, this, [this] {
            opensByItself = !goesTo.isEmpty();
            if (opensByItself) return load(goesTo);
            if (isDead) close();
        });
    });
    connect(this, &QWebEnginePage::authenticationRequired, this,
            [this](const QUrl &address, QAuthenticator *login) { logIn(address, GetMsgText(3502), login); });
    connect(this, &QWebEnginePage::proxyAuthenticationRequired, this,
            [this](const QUrl &, QAuthenticator *login, const QString &proxy) {
                logIn(QUrl("http://" + proxy), GetMsgText(3503), login);
            });
}

// What the user does there

// The engine shows every page in a widget of its own, which gets the mouse and the keys.
bool WebPage::eventFilter(QObject *target, QEvent *event) {
    if (target == view) {
        if (event->type() == QEvent::ChildAdded) static_cast<QChildEvent *>(event)->child()->installEventFilter(this);
    } else if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::TouchBegin ||
               (event->type() == QEvent::KeyPress && !static_cast<QKeyEvent *>(event)->isAutoRepeat())) {
        if (isShown()) pressed.start();
    }
    return false;
}

bool WebPage::takePress() {
    const bool isRecent = pressed.isValid() && !pressed.hasExpired(2000);
    pressed.invalidate();
    return isRecent;
}

bool WebPage::mayStoreFile() { return !std::exchange(goesTo, {}).isEmpty() || takePress(); }

static void tellBelow(const QWidget *view, const QString &text) {
    if (const auto *window = qobject_cast<QMainWindow *>(view->window())) window->statusBar()->showMessage(text, 10000);
}

// For all others the engine would start whatever program the system knows.
bool WebPage::isForPages(const QUrl &address) const {
    static const QSet<QString> schemes = {"about", "blob", "chrome-error", "data",   "file",
                                          "ftp",   "http", "https",        "mailto", "view-source"};
    if (schemes.contains(address.scheme())) return true;
    tellBelow(view, GetMsgText(4560).arg(QString::fromLatin1(address.toEncoded()).left(100)));
    return false;
}

bool WebPage::acceptNavigationRequest(const QUrl &address, NavigationType type, bool isMainFrame) {
    if (!isForPages(address)) return false;
    const bool isCommand = type == NavigationTypeTyped && !std::exchange(opensByItself, false);
    if (!isMainFrame || (!isCommand && !takePress())) return true;
    goesTo = address;
    leaves = isCommand || siteOf(address) != siteOf(url());
    return true;
}

// There are no further windows: a link that asks for one opens on the same page. Only what has no address, the answer
// of a form or what the page itself has made, stays the window's, which takes the page's place in the view once it is
// there. Nobody sees it before.
class WebPage::Window : public WebPage {
public:
    Window(WebPage *opener, bool byUser) : WebPage(opener->view), opener(opener), byUser(byUser) {
        setParent(opener);
        for (int i = 0; i <= QWebEngineSettings::PdfViewerEnabled; ++i) {
            const auto each = QWebEngineSettings::WebAttribute(i);
            settings()->setAttribute(each, opener->settings()->testAttribute(each));
        }
        connect(opener, &QWebEnginePage::loadStarted, this, [this] {
            if (!isShown()) deleteLater();
        });
        const auto showWhenThere = [this](bool arrived) {
            if (arrived && hasNoAddress) show();
        };
        connect(this, &QWebEnginePage::loadFinished, this, showWhenThere, Qt::QueuedConnection);
    }
    void back() override {
        if (history()->canGoBack()) return WebPage::back();
        showInView(opener);
        deleteLater();
    }
    WebPage *asker() override { return isShown() ? this : opener->asker(); }

private:
    void show() {
        if (!opener->isShown()) return;
        if (opener->isAsking) return QTimer::singleShot(100, this, [this] { show(); });  // its box still needs it
        // A page could open them without end. Only to those where the user went himself does he go back.
        if (auto *before = dynamic_cast<Window *>(opener); before && !byUser) {
            opener = before->opener;
            setParent(opener);
            before->deleteLater();
        }
        connect(this, &QWebEnginePage::linkHovered, opener, &QWebEnginePage::linkHovered);
        showInView(this);
        opener->setLifecycleState(LifecycleState::Frozen);  // it goes on when it is seen again
    }
    bool acceptNavigationRequest(const QUrl &address, NavigationType type, bool isMainFrame) override {
        if (isShown()) return WebPage::acceptNavigationRequest(address, type, isMainFrame);
        if (!isForPages(address)) return false;
        if (!isMainFrame) return true;
        // A page of this computer may lead to others there.
        const bool isPage = isWebAddress(address) || (address.isLocalFile() && opener->url().isLocalFile());
        hasNoAddress = type == NavigationTypeFormSubmitted || address.scheme() == "blob";
        if (hasNoAddress && byUser) opener->goesTo = address;
        if (hasNoAddress || !isPage) return true;
        QTimer::singleShot(0, opener, [opener = opener, byUser = byUser, address] {
            opener->opensByItself = !byUser;
            opener->load(address);
        });
        return false;
    }

    WebPage *opener;
    const bool byUser;
    bool hasNoAddress = false;
};

WebPage *WebPage::openerOf(QWebEnginePage *page) {
    auto *own = dynamic_cast<WebPage *>(page);
    return own ? own->asker() : nullptr;
}

QWebEnginePage *WebPage::createWindow(WebWindowType type) {
    if (type != WebBrowserTab && type != WebBrowserBackgroundTab) return nullptr;
    return new Window(this, takePress());
}

bool WebPage::isShown() const { return view->page() == this; }

void WebPage::showInView(WebPage *page) {
    view->setPage(page);
    for (QObject *child : view->children()) child->installEventFilter(page);  // its widget is older than its place
    emit view->loadFinished(true);                                            // the view has missed it
}

void WebPage::back() { triggerAction(Back); }

void WebPage::close() {
    const QString address = url().toString().toHtmlEscaped();
    setHtml(
        "<html><body><p style=\" margin-top:0px; margin-bottom:0px; margin-left:0px; margin-right:0px;\">"
        "<span style=\" font-family:'Sans Serif'; font-size:10pt;\">Closed web page </span><a href=\"" +
        address +
        "\"><span style=\" font-family:'Sans serif'; font-size:10pt; font-weight:700; text-decoration: underline; "
        "color:#2987cb;\">" +
        address + "</span></a></span></p></body></html>");
}

// Boxes

// A stranger's text may be longer than the screen.
static QString shortened(const QString &text) {
    const QString lines = text.left(1000).section('\n', 0, 15);
    return lines.size() < text.size() ? lines + "…" : lines;
}

std::optional<QStringList> WebPage::ask(const QUrl &site, const QString &text, Kind kind,
                                        const QVector<Field> &fields) {
    if (WebPage *other = asker(); other != this) return other->ask(site, text, kind, fields);
    const QString who = site.host().isEmpty() ? GetMsgText(3501) : shownSite(site);
    // What is typed into another box, such as a password, is not for the page.
    const QWidget *open = QApplication::activeModalWidget();
    const bool isInFront = view->isVisible() && (!open || open->parent() == view);
    if (!isInFront && !silenced) tellBelow(view, who + ": " + text.left(200).simplified());
    if (!isInFront || silenced) {
        // One that asks without end gets nowhere, not even to the user's next address.
        if (!sinceSilenced.isValid() || sinceSilenced.hasExpired(2000)) notShown = 0, sinceSilenced.start();
        if (++notShown == 100) {
            if (!leaves) goesTo.clear();
            endProcess(renderProcessPid());
        }
        return {};
    }
    QDialog box(view);
    box.setWindowTitle(who);
    auto *layout = new QFormLayout(&box);
    auto *words = new QLabel(shortened(text));
    words->setTextFormat(Qt::PlainText);
    words->setWordWrap(true);
    words->setMinimumWidth(360);
    layout->addRow(words);
    QVector<QLineEdit *> lines;
    for (const auto &[name, proposal, isSecret] : fields) {
        lines << new QLineEdit(proposal);
        if (isSecret) lines.last()->setEchoMode(QLineEdit::Password);
        name.isEmpty() ? layout->addRow(lines.last()) : layout->addRow(name, lines.last());
    }
    auto *quiet = new QCheckBox(GetMsgText(3504), &box);
    const bool isSecond = lastBox.isValid() && !lastBox.hasExpired(5000);
    isSecond ? layout->addRow(quiet) : quiet->hide();
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok);
    if (kind == Question) buttons->addButton(QDialogButtonBox::Cancel);
    connect(buttons, &QDialogButtonBox::accepted, &box, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, &box, &QDialog::reject);
    layout->addRow(buttons);

    const QScopedValueRollback<bool> asking(isAsking, true);
    const bool accepted = box.exec() == QDialog::Accepted;
    silenced = quiet->isChecked();
    if (silenced && siteOf(site) == siteOf(goesTo)) leaves = false;  // it comes from where the user goes
    lastBox.start();
    if (!accepted) return {};
    QStringList entered;
    for (const QLineEdit *line : lines) entered << line->text();
    return entered;
}

void WebPage::javaScriptAlert(const QUrl &site, const QString &text) { ask(site, text, Notice); }

bool WebPage::javaScriptConfirm(const QUrl &site, const QString &text) {
    // The engine's own question comes this way too. Who wants no more boxes wants to leave.
    static const QString leave = QCoreApplication::translate(
        "QWebEnginePage", "Are you sure you want to leave this page? Changes that you made may not be saved.");
    return ask(site, text, Question) || (silenced && text == leave);
}

bool WebPage::javaScriptPrompt(const QUrl &site, const QString &text, const QString &proposal, QString *answer) {
    const auto entered = ask(site, text, Question, {{"", proposal}});
    if (entered) *answer = entered->first();
    return entered.has_value();
}

static QHash<QString, QString> logins;  // by site, as long as the program runs

QString WebPage::loginOf(const QUrl &address) { return logins.value(siteOf(address)); }

QByteArray WebPage::cookiesFor(const QUrl &address) {
    QByteArrayList cookies;
    for (const QNetworkCookie &cookie : knownCookies().cookiesForUrl(address))
        cookies << cookie.toRawForm(QNetworkCookie::NameAndValueOnly);
    return cookies.join("; ");
}

void WebPage::logIn(const QUrl &site, const QString &text, QAuthenticator *login) {
    // It was the page before that said too much.
    if (leaves && siteOf(site) == siteOf(goesTo)) silenced = leaves = false;
    const auto entered = ask(site, text, Question, {{GetMsgText(3505), login->user()}, {GetMsgText(3506), "", true}});
    if (!entered) return void(*login = {});  // the page then tells that it wants one
    login->setUser(entered->first());
    login->setPassword(entered->last());
    QUrl known;
    known.setUserName(login->user(), QUrl::DecodedMode);
    known.setPassword(login->password(), QUrl::DecodedMode);
    logins[siteOf(site)] = known.userInfo(QUrl::FullyEncoded);
}
