// Tasksound plays one song or radio station and ends with it, or with the window. It reads the path or the address, and
// then the window's wishes, each on a line: "volume 75", "pause 1", "position 0.4". How it plays it tells five times a
// second (see Player::listen).
#include <QStringList>
#include <QThread>
#include <cstdio>
#include <iostream>
#include <thread>

#include "core/background.h"
#include "media/library.h"
#include "media/player.h"
#include "transfer/proxy.h"

static QString readLine() {
    std::string line;
    if (!std::getline(std::cin, line)) std::_Exit(0);
    return QString::fromStdString(line);
}

static void obey(MediaLibrary &library, const QString &wish) {
    const QString what = wish.section(' ', 0, 0), value = wish.section(' ', 1);
    if (what == "volume") library.setVolume(value.toInt());
    if (what == "pause") library.setPaused(value == "1");
    if (what == "position") library.setPosition(value.toDouble());
}

static void tell(const MediaLibrary &library) {
    QStringList told = {QString::number(library.wasHeard()), QString::number(library.position())};
    for (int field = Player::Title; field <= Player::ArtworkURL; ++field) told << library.meta(field);
    std::puts(told.join(Player::separator).toUtf8());
    std::fflush(stdout);
}

int main() {
    limitMemory(500);
    const QString media = readLine();
    if (MediaLibrary::isFile(media)) leaveNetwork();
    // The library wants the way through a proxy in this variable.
    if (const QString proxy = InternetMgr::proxyAddress(InternetMgr::CheckForProxy()); !proxy.isEmpty())
        qputenv("http_proxy", proxy.toUtf8());
    const auto library = MediaLibrary::create("--no-video");  // which would open a window of its own
    if (!library) return 1;
    obey(*library, readLine());  // the volume, before anything is heard
    library->play(media);
    std::thread([&] {
        while (true) obey(*library, readLine());
    }).detach();
    while (!library->hasEnded()) {
        tell(*library);
        QThread::msleep(200);
    }
    tell(*library);
    std::_Exit(0);  // whatever the library still waits for
}
