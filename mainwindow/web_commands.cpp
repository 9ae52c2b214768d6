#include <QWebEngineProfile>
#include <QWebEngineSettings>
#include <QWebEngineView>

#include "mainwindow/kavettam.h"
#include "mainwindow/web.h"

std::pair<int, QWebEngineView *> KavettaM::GetActiveWeb() {
    QWebEngineView *const views[] = {KVGui.wkit1, KVGui.wkit2, KVGui.wkit3, KVGui.wkit4};
    const int page = KVGui.stabWeb->currentIndex();
    return {page, views[qBound(0, page, 3)]};
}

static QWebEngineView *showWebPage(KavettaM &w) {
    w.KVGui.tabMainR->show();
    w.KVGui.tabMainR->setCurrentIndex(w.tabInternet);
    return w.GetActiveWeb().second;
}

void showOnWebPage(KavettaM &w, const QUrl &address) {
    QWebEngineView *view = showWebPage(w);
    for (QWebEngineSettings *settings : {view->settings(), view->page()->profile()->settings()}) {
        settings->setAttribute(QWebEngineSettings::PluginsEnabled, w.flgWebPlugins);
        settings->setAttribute(QWebEngineSettings::JavascriptEnabled, w.flgWebJS);
    }
    view->load(address);
}

void KavettaM::on_xbtnWebPageBack_clicked(bool) { showWebPage(*this)->back(); }
void KavettaM::on_xbtnWebPageForward_clicked(bool) { showWebPage(*this)->forward(); }
