#include "transfer/network.h"

#include <QFile>
#include <QNetworkAccessManager>
#include <QNetworkProxy>
#include <QNetworkReply>
#include <QWebEngineCookieStore>
#include <QWebEngineHistory>
#include <QWebEngineProfile>
#include <QWebEngineSettings>

#include "core/paths.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

static const QUrl probeAddress("http://example.com/");

void InternetMgr::CheckForProxy(KavettaM &w) {
    for (QString *setting : {&w.ProxyUser, &w.ProxyPasswd, &w.ProxyServer, &w.ProxyPort, &w.ProxySocks})
        setting->clear();
    QFile file(GetKavettaPath() + "KavettaProxy.cfg");
    if (!file.open(QIODevice::ReadOnly)) return;
    const QString content = QString::fromUtf8(file.readAll()).trimmed();  // a last line break is no field
    if (content.contains("NoProxy")) return;
    const QStringList fields = content.split(',');
    w.ProxyUser = fields.value(0);
    w.ProxyPasswd = fields.value(1);
    w.ProxyServer = fields.value(2);
    bool isNumber = false;
    const int port = fields.value(3).trimmed().toInt(&isNumber);
    if (isNumber) w.ProxyPort = QString::number(port);
    w.ProxySocks = fields.value(4).toLower();
}

void InternetMgr::SetProxy(KavettaM &w) {
    if (w.ProxyServer.isEmpty()) return;
    const QString server = w.ProxyServer.toLower();
    const bool plainHttp = server.contains("http:");
    QNetworkProxy proxy(w.ProxySocks.isEmpty() ? QNetworkProxy::HttpProxy : QNetworkProxy::Socks5Proxy,
                        QString(server).remove(plainHttp ? "http://" : "https://"), w.ProxyPort.toUShort());
    QString address = w.ProxyServer + ":" + w.ProxyPort;
    if (w.ProxyUser != "NoUser") {
        address = (plainHttp ? "http://" : "https://") + w.ProxyUser + ":" + w.ProxyPasswd + "@" + address;
        proxy.setUser(w.ProxyUser);
        proxy.setPassword(w.ProxyPasswd);
    }
    w.VLCProxy = " --http-proxy=" + address;
    w.MovieDLProxy = " " + address;
    QNetworkProxy::setApplicationProxy(proxy);
}

static void setUpWebViews(KavettaM &w) {
    QWebEnginePage *first = w.KVGui.wkit1->page();
    first->profile()->clearHttpCache();
    first->profile()->clearAllVisitedLinks();
    first->profile()->cookieStore()->deleteAllCookies();
    QObject::connect(first->profile(), &QWebEngineProfile::downloadRequested, &w,
                     [&w](QWebEngineDownloadItem *item) { guard(w, [&] { w.WebDownloadSC(item); }); });
    w.flgWebJS = w.flgWebLoadIcons = true;
    w.flgWebPlugins = w.flgWebLocalStorage = w.flgWebPopUps = false;
    QWebEngineSettings *settings = w.KVGui.wkit1->settings();
    settings->setAttribute(QWebEngineSettings::PluginsEnabled, w.flgWebPlugins);
    settings->setAttribute(QWebEngineSettings::JavascriptEnabled, w.flgWebJS);
    settings->setAttribute(QWebEngineSettings::LocalStorageEnabled, w.flgWebLocalStorage);
    settings->setAttribute(QWebEngineSettings::JavascriptCanOpenWindows, w.flgWebPopUps);
    settings->setAttribute(QWebEngineSettings::AutoLoadIconsForPage, w.flgWebLoadIcons);
    settings->setAttribute(QWebEngineSettings::WebGLEnabled, false);
    settings->setAttribute(QWebEngineSettings::Accelerated2dCanvasEnabled, false);
    for (QWebEngineView *view : {w.KVGui.wkit1, w.KVGui.wkit2, w.KVGui.wkit3, w.KVGui.wkit4}) {
        QObject::connect(view->page(), &QWebEnginePage::linkHovered, &w,
                         [&w](const QString &link) { guard(w, [&] { w.WebLinkHovered(link); }); });
        view->load(QUrl("about:blank"));
    }
}

static void tellOffline(KavettaM &w) {
    for (QWebEngineView *view : {w.KVGui.wkit1, w.KVGui.wkit2, w.KVGui.wkit3, w.KVGui.wkit4}) view->hide();
    int tab = 0;
    for (const char *title : {"No Internet connection", "Blocked, check", "your", "firewall"})
        w.KVGui.stabWeb->setTabText(tab++, title);
    message(w, 3066);
}

void InternetMgr::probeAtStart(KavettaM &w) {
    const bool throughProxy = !w.ProxyServer.isEmpty();
    w.InternetConnection = false;
    auto *network = new QNetworkAccessManager(&w);
    network->setTransferTimeout(8000);
    QNetworkReply *reply = network->get(QNetworkRequest(probeAddress));
    QObject::connect(reply, &QNetworkReply::finished, &w, [&w, network, reply, throughProxy] {
        w.InternetConnection = reply->error() == QNetworkReply::NoError;
        network->deleteLater();
        guard(w, [&] {
            if (w.InternetConnection) return setUpWebViews(w);
            w.KVGui.mnuKavetta->setVisible(!w.fullScreen);
            if (!throughProxy) return;
            QNetworkProxy::setApplicationProxy(QNetworkProxy::DefaultProxy);
            tellOffline(w);
        });
    });
}
