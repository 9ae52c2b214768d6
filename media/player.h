#pragma once

#include <QProcess>

// Plays one song or radio station at a time, in the program Tasksound: strangers' files and servers can take its memory
// but not the window's.
class Player {
public:
    static bool isInstalled();  // the media library
    Player();
    ~Player() { stop(); }

    void open(const QString &media);  // the path of a file, or an address
    void play();                      // from the start when it had ended
    void setPaused(bool paused);
    void stop();             // at once, whatever the server does
    bool isPlaying() const;  // also while it is opening; not when paused
    bool isOpen(const QString &media) const { return this->media == media; }
    bool wasHeard() const { return heard; }  // some of the open media could be played

    double position() const { return place; }  // 0 to 1
    void setPosition(double position);
    void setVolume(int percent);

    // What the open media tells of itself: title, artist and so on; empty where it tells nothing.
    enum Field { Title = 0, NowPlaying = 12, ArtworkURL = 15 };
    QString meta(int field) const { return texts.value(field); }

    static constexpr QChar separator{0x1f};  // between what the program tells; names have none

private:
    void tell(const QString &wish);
    void listen();

    QProcess program;
    QString media;
    int volume = 75;
    bool paused = false, heard = false;
    double place = 0;
    QStringList texts;
};
