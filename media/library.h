#pragma once

#include <QString>
#include <qwindowdefs.h>
#include <memory>

// The media library, with one medium at a time. It follows whatever strangers' files and servers say and takes the
// memory that they ask for, so only small programs with a limit use it, and never the window. It is looked for when
// they run.
class MediaLibrary {
public:
    // With options of the library, separated by blanks. None when it is missing or refuses.
    static std::unique_ptr<MediaLibrary> create(const QString &options = {});
    ~MediaLibrary();
    static bool isFile(const QString &media);  // and no address

    void showPictureIn(WId window);
    void play(const QString &media);  // the path of a file, or an address; from the start
    void stop();                      // returns at once, whatever the server does
    void setPaused(bool paused);
    bool hasEnded() const;  // or can't be played
    bool wasHeard() const;  // or seen: some of it could be played

    double position() const;  // 0 to 1
    void setPosition(double position);
    void setVolume(int percent);
    QString meta(int field) const;  // what the medium tells of itself: see Player::Field

private:
    MediaLibrary() = default;
    void begin();
    void end();

    struct Vlc;
    std::unique_ptr<Vlc> vlc;
    WId window = 0;
    int volume = -1;  // none was chosen yet
};
