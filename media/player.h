#pragma once

#include <QString>
#include <memory>

// The media library is looked for when the program runs, which does without it when it is missing.
class Player {
public:
    static std::unique_ptr<Player> create(const QString &proxy);  // none without the library
    ~Player();

    void setVolume(int percent);
    void stop();

private:
    Player() = default;
    struct Library;
    std::unique_ptr<Library> vlc;
};
