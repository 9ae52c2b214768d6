// The module that the launcher loads by name.
#include <QApplication>
#include <QTimer>

#include "core/paths.h"
#include "mainwindow/kavettam.h"
#include "media/player.h"
#include "program/open_database.h"
#include "transfer/network.h"

namespace {

// Slots connected by name are called through here, so one place catches what they throw.
class GuardedWindow final : public KavettaM {
public:
    int qt_metacall(QMetaObject::Call call, int id, void **arguments) override {
        int result = -1;
        guard(*this, [&] { result = KavettaM::qt_metacall(call, id, arguments); });
        return result;
    }
};

QString databaseArgument() {
    QString file = "_none_";
    for (const QString &argument : QApplication::arguments().mid(1))
        if (argument.indexOf(".db") > 0 || argument.indexOf(".DB") > 0) file = argument.trimmed();
    return file;
}

// What the first look at the window need not wait for.
void startLater(KavettaM &w) {
    InternetMgr::SetProxy(w);
    w.flgVLCFound = Player::isInstalled();
    if (w.flgVLCFound) w.VLCPlayer = std::make_unique<Player>();
    w.KVGui.vsVolumeSlider->setValue(75);
    InternetMgr::probeAtStart(w);
}

}  // namespace

// The window with its database, or none when the program is to end.
extern "C" Q_DECL_EXPORT QMainWindow *openKavetta(bool frameless) {
    auto window = std::make_unique<GuardedWindow>();
    window->DBName = databaseArgument();
    window->IsFrameLess = frameless;
    bool goOn = true;
    guard(*window, [&] { goOn = DB::openAndStart(*window); });
    if (!goOn) {
        RemoveTempDir();
        return nullptr;
    }
    QTimer::singleShot(0, window.get(), [w = window.get()] { guard(*w, [w] { startLater(*w); }); });
    return window.release();
}
