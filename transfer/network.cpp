#include "transfer/network.h"

#include <QNetworkAccessManager>
#include <QNetworkProxy>
#include <QNetworkReply>
#include <QWebEngineProfile>
#include <QWebEngineSettings>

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
    forgetVisits(w.KVGui);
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

void InternetMgr::probeAtStart(KavettaM &w) {
    setUpWebViews(w);
    const bool throughProxy = !w.MovieDLProxy.isEmpty();
    w.InternetConnection = false;
    auto *network = new QNetworkAccessManager(&w);
    network->setTransferTimeout(8000);
    QNetworkReply *reply = network->get(QNetworkRequest(probeAddress));
    // That somebody answers is enough: in a strange network it can be anybody, who never ends.
    reply->setReadBufferSize(4096);
    QObject::connect(reply, &QNetworkReply::metaDataChanged, reply, &QNetworkReply::abort, Qt::QueuedConnection);
    QObject::connect(reply, &QNetworkReply::finished, &w, [&w, network, reply, throughProxy] {
        const int status = reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
        w.InternetConnection = status > 0 && status < 400;
        network->deleteLater();
        guard(w, [&] {
            if (w.InternetConnection) {
                showEmptyPages(w);
                const QNetworkProxy proxy = QNetworkProxy::applicationProxy();
                if (proxy.type() == QNetworkProxy::Socks5Proxy && !proxy.user().isEmpty()) message(w, 4003);
                return;
            }
            w.KVGui.mnuKavetta->setVisible(!w.fullScreen);
            if (!throughProxy) return;
            tellOffline(w);
        });
    });
}
