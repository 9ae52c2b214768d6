#include <QWebEngineView>

#include "mainwindow/kavettam.h"

std::pair<int, QWebEngineView *> KavettaM::GetActiveWeb() {
    QWebEngineView *const views[] = {KVGui.wkit1, KVGui.wkit2, KVGui.wkit3, KVGui.wkit4};
    const int page = KVGui.stabWeb->currentIndex();
    return {page, views[qBound(0, page, 3)]};
}
