#include "transfer/network.h"

#include <QNetworkProxy>
#include <QTcpSocket>
#include <QTimer>
#include <QWebEngineProfile>
#include <QWebEngineSettings>

#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/web.h"
#include "transfer/proxy.h"

static const QUrl probeAddress("http://example.com/");

void InternetMgr::SetProxy(KavettaM &w) {
    const QNetworkProxy proxy = CheckForProxy();
    w.MovieDLProxy = proxyAddress(proxy);
    if (w.MovieDLProxy.isEmpty()) return;
    w.VLCProxy = " --http-proxy=" + w.MovieDLProxy;
    QNetworkProxy::setApplicationProxy(proxy);
}

// Whether the web can be reached or not: a computer often finds its network later, and a server at home needs none.
static void setUpWebViews(KavettaM &w) {
    QObject::connect(w.KVGui.wkit1->page()->profile(), &QWebEngineProfile::downloadRequested, &w,
                     [&w](QWebEngineDownloadItem *item) { guard(w, [&] { w.WebDownloadSC(item); }); });
    w.flgWebJS = w.flgWebLoadIcons = true;
    w.flgWebPlugins = w.flgWebLocalStorage = w.flgWebPopUps = false;
    applyWebSettings(w);
    w.KVGui.wkit1->settings()->setAttribute(QWebEngineSettings::WebGLEnabled, false);
    w.KVGui.wkit1->settings()->setAttribute(QWebEngineSettings::Accelerated2dCanvasEnabled, false);
    for (QWebEngineView *view : webViews(w.KVGui))
        QObject::connect(view->page(), &QWebEnginePage::linkHovered, &w,
                         [&w](const QString &link) { guard(w, [&] { w.WebLinkHovered(link); }); });
}

static void showEmptyPages(KavettaM &w) {
    for (QWebEngineView *view : webViews(w.KVGui))
        if (view->url().isEmpty()) view->load(QUrl("about:blank"));  // the user may have been faster
}

static void tellOffline(KavettaM &w) {
    for (QWebEngineView *view : webViews(w.KVGui)) view->hide();
    int tab = 0;
    for (const char *title : {"No Internet connection", "Blocked, check", "your", "firewall"})
        w.KVGui.stabWeb->setTabText(tab++, title);
    message(w, 3066);
}

// Asks for a page, by both kinds of network addresses at once. That somebody answers is enough: in a strange network it
// can be anybody, who never ends, so that only his first words are read.
static void askTheWeb(KavettaM &w, const std::function<void(bool answers)> &then) {
    const int enough = 16 * 1024, patience = 8000;
    const QNetworkProxy proxy = QNetworkProxy::applicationProxy();
    const bool asksProxy = proxy.type() == QNetworkProxy::HttpProxy, hasLogin = !proxy.user().isEmpty();
    QByteArray question = "GET " + (asksProxy ? probeAddress.toEncoded() : "/") +
                          " HTTP/1.1\r\nHost: " + probeAddress.host().toLatin1() +
                          "\r\nUser-Agent: Mozilla/5.0\r\nConnection: close\r\n";
    if (asksProxy && hasLogin)
        question +=
            "Proxy-Authorization: Basic " + (proxy.user() + ':' + proxy.password()).toUtf8().toBase64() + "\r\n";
    auto *ways = new QObject(&w);
    for (const auto protocol : {QAbstractSocket::IPv4Protocol, QAbstractSocket::IPv6Protocol}) {
        auto *socket = new QTcpSocket(ways);
        socket->setReadBufferSize(enough);
        const auto judge = [=] {
            const QByteArray answer = socket->peek(enough).toLower();
            const int status = answer.startsWith("http/") ? answer.mid(9, 3).toInt() : 0;
            // One that takes no plain login gets another one from the web pages.
            const bool isFirm = status != 407 || !hasLogin || answer.contains("proxy-authenticate: basic");
            const bool answers = status > 0 && (status < 400 || !isFirm);
            socket->disconnect();
            socket->setParent(nullptr);
            socket->deleteLater();
            if (!answers && !ways->children().isEmpty()) return;  // the other one may
            delete ways;
            then(answers);
        };
        QObject::connect(socket, &QTcpSocket::connected, socket, [=] { socket->write(question + "\r\n"); });
        QObject::connect(socket, &QTcpSocket::readyRead, socket, [=] {
            if (socket->bytesAvailable() >= enough || socket->peek(enough).contains("\r\n\r\n")) judge();
        });
        QObject::connect(socket, &QTcpSocket::errorOccurred, socket, judge);  // also when the other side has ended
        QTimer::singleShot(patience, socket, judge);
        QTimer::singleShot(0, socket, [=] {
            if (asksProxy) socket->setProxy(QNetworkProxy::NoProxy);
            socket->connectToHost(asksProxy ? proxy.hostName() : probeAddress.host(), asksProxy ? proxy.port() : 80,
                                  QTcpSocket::ReadWrite, protocol);
        });
    }
}

void InternetMgr::probeAtStart(KavettaM &w) {
    setUpWebViews(w);
    const bool throughProxy = !w.MovieDLProxy.isEmpty();
    w.InternetConnection = false;
    askTheWeb(w, [&w, throughProxy](bool answers) {
        w.InternetConnection = answers;
        byItself(w, [&] {
            if (answers) {
                showEmptyPages(w);
                const QNetworkProxy proxy = QNetworkProxy::applicationProxy();
                if (proxy.type() == QNetworkProxy::Socks5Proxy && !proxy.user().isEmpty()) message(w, 4003);
                return;
            }
            if (throughProxy) tellOffline(w);
        });
    });
}
