#include "media/library.h"

#include <vlc/vlc.h>

#include <QDir>
#include <QLibrary>
#include <QThread>
#include <atomic>
#include <thread>
#include <vector>

#include "core/names.h"

struct MediaLibrary::Vlc {
    QLibrary file{"vlc", 5};
    libvlc_instance_t *instance = nullptr;
    libvlc_media_player_t *player = nullptr;
    libvlc_media_t *media = nullptr;
    std::shared_ptr<std::atomic<int>> ending = std::make_shared<std::atomic<int>>(0);  // players that are about to

    template <class Function>
    Function *find(const char *name) {
        return reinterpret_cast<Function *>(file.resolve(name));
    }
#define VLC(name) (vlc->find<decltype(name)>(#name))
};

// Without a sound card the library would look for one again with every bit of sound.
static bool hasSound() {
#ifdef Q_OS_LINUX
    return qEnvironmentVariableIsSet("PULSE_SERVER") ||
           QFile::exists(qEnvironmentVariable("XDG_RUNTIME_DIR") + "/pulse/native") ||
           !QDir("/dev/snd").entryList({"pcm*p"}, QDir::System).isEmpty();
#else
    return true;
#endif
}

std::unique_ptr<MediaLibrary> MediaLibrary::create(const QString &options) {
    std::unique_ptr<MediaLibrary> library(new MediaLibrary);
    library->vlc = std::make_unique<Vlc>();
    Vlc *vlc = library->vlc.get();
    if (!vlc->file.load()) return nullptr;

    QList<QByteArray> words = {"--no-xlib", "--quiet"};
    if (!hasSound()) words << "--aout=dummy";
    for (const QString &option : options.split(' ', Qt::SkipEmptyParts)) words << option.toUtf8();
    std::vector<const char *> arguments(words.begin(), words.end());
    vlc->instance = VLC(libvlc_new)(int(arguments.size()), arguments.data());
    if (!vlc->instance) return nullptr;
    library->begin();
    return vlc->player ? std::move(library) : nullptr;
}

MediaLibrary::~MediaLibrary() {
    if (vlc->player) end();
    if (vlc->media) VLC(libvlc_media_release)(vlc->media);
    if (vlc->instance) VLC(libvlc_release)(vlc->instance);
    for (int i = 0; i < 200 && *vlc->ending > 0; ++i) QThread::msleep(10);  // the window may go after this
}

// The library has one player for each thing that plays.
void MediaLibrary::begin() {
    vlc->player = VLC(libvlc_media_player_new)(vlc->instance);
    if (!vlc->player) return;
    if (window) showPictureIn(window);
    if (volume >= 0) setVolume(volume);
    if (vlc->media) VLC(libvlc_media_player_set_media)(vlc->player, vlc->media);
}

// Some servers keep the library waiting for ever when it wants to end.
void MediaLibrary::end() {
    const auto stop = VLC(libvlc_media_player_stop);
    const auto release = VLC(libvlc_media_player_release);
    ++*vlc->ending;
    std::thread([=, player = vlc->player, ending = vlc->ending] {
        stop(player);
        release(player);
        --*ending;
    }).detach();
    vlc->player = nullptr;
}

void MediaLibrary::showPictureIn(WId window) {
    this->window = window;
#if defined(Q_OS_WIN)
    VLC(libvlc_media_player_set_hwnd)(vlc->player, reinterpret_cast<void *>(window));
#elif defined(Q_OS_MACOS)
    VLC(libvlc_media_player_set_nsobject)(vlc->player, reinterpret_cast<void *>(window));
#else
    VLC(libvlc_media_player_set_xwindow)(vlc->player, uint32_t(window));
#endif
    // The mouse and the keys are the window's.
    VLC(libvlc_video_set_mouse_input)(vlc->player, 0);
    VLC(libvlc_video_set_key_input)(vlc->player, 0);
}

bool MediaLibrary::isFile(const QString &media) { return QDir::isAbsolutePath(media) || !media.contains("://"); }

void MediaLibrary::play(const QString &media) {
    libvlc_media_t *opened = isFile(media)
                                 ? VLC(libvlc_media_new_path)(vlc->instance, QDir::toNativeSeparators(media).toUtf8())
                                 : VLC(libvlc_media_new_location)(vlc->instance, media.toUtf8());
    if (vlc->media) VLC(libvlc_media_release)(vlc->media);
    vlc->media = opened;
    stop();
    VLC(libvlc_media_player_play)(vlc->player);
}

void MediaLibrary::stop() {
    end();
    begin();
}

void MediaLibrary::setPaused(bool paused) { VLC(libvlc_media_player_set_pause)(vlc->player, paused); }

bool MediaLibrary::hasEnded() const {
    const libvlc_state_t state = VLC(libvlc_media_player_get_state)(vlc->player);
    return !vlc->media || state == libvlc_Ended || state == libvlc_Error || state == libvlc_Stopped;
}

bool MediaLibrary::wasHeard() const {
    libvlc_media_stats_t played{};
    if (vlc->media) VLC(libvlc_media_get_stats)(vlc->media, &played);
    return played.i_decoded_audio > 0 || played.i_decoded_video > 0;
}

double MediaLibrary::position() const { return VLC(libvlc_media_player_get_position)(vlc->player); }

void MediaLibrary::setPosition(double position) { VLC(libvlc_media_player_set_position)(vlc->player, float(position)); }

void MediaLibrary::setVolume(int percent) {
    volume = percent;
    VLC(libvlc_audio_set_volume)(vlc->player, percent);
}

QString MediaLibrary::meta(int field) const {
    if (!vlc->media) return {};
    char *text = VLC(libvlc_media_get_meta)(vlc->media, libvlc_meta_t(field));
    const QString meta = cutName(QString::fromUtf8(text));
    VLC(libvlc_free)(text);
    return meta;
}
