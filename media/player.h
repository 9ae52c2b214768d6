#pragma once

#include <QString>
#include <qwindowdefs.h>
#include <memory>

// Plays one file or stream at a time. The media library is looked for when the program runs, which does without it when
// it is missing.
class Player {
public:
    static bool isInstalled();
    // With options of the library, separated by blanks. None when the library is missing or refuses.
    static std::unique_ptr<Player> create(const QString &options = {});
    ~Player();

    void showPictureIn(WId window);
    void open(const QString &media);  // the path of a file, or an address
    void play();                      // from the start when it had ended
    void setPaused(bool paused);
    void stop();             // returns at once, whatever the server does
    bool isPlaying() const;  // also while it is opening; not when paused
    bool wasHeard() const;   // or seen: some of the open media could be played

    double position() const;  // 0 to 1
    void setPosition(double position);
    void setVolume(int percent);

    // What the open media tells of itself: title, artist and so on; null where it tells nothing.
    enum Field { Title = 0, NowPlaying = 12, ArtworkURL = 15 };
    QString meta(int field) const;

private:
    Player() = default;
    void begin();
    void end();

    struct Library;
    std::unique_ptr<Library> vlc;
    WId window = 0;
    int volume = -1;  // none was chosen yet
    bool begun = false;
};
