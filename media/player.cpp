#include "media/player.h"

#include <vlc/vlc.h>

#include <QLibrary>
#include <QUrl>

struct Player::Library {
    QLibrary file{"vlc", 5};
    libvlc_instance_t *instance = nullptr;
    libvlc_media_player_t *player = nullptr;

    template <class Function>
    Function *find(const char *name) {
        return reinterpret_cast<Function *>(file.resolve(name));
    }
#define VLC(name) (vlc->find<decltype(name)>(#name))
};

std::unique_ptr<Player> Player::create(const QString &proxy) {
    std::unique_ptr<Player> player(new Player);
    player->vlc = std::make_unique<Library>();
    Library *vlc = player->vlc.get();
    if (!vlc->file.load()) return nullptr;
    // The library has no option for it any more. Every program that is started later sees it too, so no password.
    if (!proxy.isEmpty()) qputenv("http_proxy", QUrl(proxy).toEncoded(QUrl::RemoveUserInfo));
    const char *options[] = {"--no-xlib", "--quiet"};
    vlc->instance = VLC(libvlc_new)(2, options);
    if (!vlc->instance) return nullptr;
    vlc->player = VLC(libvlc_media_player_new)(vlc->instance);
    return vlc->player ? std::move(player) : nullptr;
}

Player::~Player() {
    if (vlc->player) VLC(libvlc_media_player_release)(vlc->player);
    if (vlc->instance) VLC(libvlc_release)(vlc->instance);
}

void Player::setVolume(int percent) { VLC(libvlc_audio_set_volume)(vlc->player, percent); }

void Player::stop() { VLC(libvlc_media_player_stop)(vlc->player); }
