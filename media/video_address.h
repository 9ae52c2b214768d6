#pragma once

#include <QString>
#include <optional>

class QEventLoop;

// Where the film or the sound behind a web page can be had. The program yt-dlp knows the sites; it must be installed.
struct VideoAddress {
    QString url, title, ext;
};
// None when there is no video. The loop runs meanwhile, and the search ends with it.
std::optional<VideoAddress> findVideo(const QString &page, bool audioOnly, const QString &proxy, QEventLoop &waiting);
