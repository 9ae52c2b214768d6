#include "media/video_address.h"

#include <QEventLoop>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QProcessEnvironment>
#include <QTimer>

std::optional<VideoAddress> findVideo(const QString &page, bool audioOnly, const QString &proxy) {
    QProcess finder;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    for (const char *variable : {"http_proxy", "https_proxy"})
        proxy.isEmpty() ? environment.remove(variable) : environment.insert(variable, proxy);
    finder.setProcessEnvironment(environment);
    finder.setStandardErrorFile(QProcess::nullDevice());

    QEventLoop waiting;
    QObject::connect(&finder, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), &waiting, &QEventLoop::quit);
    QObject::connect(&finder, &QProcess::errorOccurred, &waiting, &QEventLoop::quit);
    QTimer::singleShot(60000, &waiting, &QEventLoop::quit);
    // The address comes from web pages, and "--" keeps it from being taken for an option.
    finder.start("yt-dlp", {"--quiet", "--dump-single-json", "--playlist-items", "1", "--format",
                            audioOnly ? "bestaudio" : "best", "--", page});
    if (finder.state() != QProcess::NotRunning) waiting.exec();
    if (finder.state() != QProcess::NotRunning) finder.kill(), finder.waitForFinished();
    if (finder.exitStatus() != QProcess::NormalExit || finder.exitCode() != 0) return {};

    QJsonObject video = QJsonDocument::fromJson(finder.readAllStandardOutput()).object();
    if (video.contains("entries")) video = video["entries"].toArray().at(0).toObject();
    const VideoAddress found = {video["url"].toString(), video["title"].toString(), video["ext"].toString()};
    if (found.url.isEmpty() || found.title.isEmpty() || found.ext.isEmpty()) return {};
    return found;
}
