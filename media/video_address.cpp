/*
 * Asks the program yt-dlp for the address, title and extension of the film or sound behind a page.
 * It runs as a child process that gets the page on its input and answers with JSON, while the
 * caller's event loop waits. A program that doesn't start is a Failure; a search that is cut off,
 * fails or finds too little gives none.
 */
#include "media/video_address.h"

#include <QEventLoop>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QProcessEnvironment>
#include <QTimer>

#include "core/background.h"
#include "core/failure.h"
#include "media/records.h"

std::optional<VideoAddress> findVideo(const QString &page, bool audioOnly, const QString &proxy, QEventLoop &waiting) {
    // setupChildProcess runs in the child before yt-dlp takes over, so the limit binds that
    // program and not this one.
    struct : QProcess {
        void setupChildProcess() override { limitMemory(2000); }
    } finder;
    // An empty proxy also removes variables that were inherited, so that the argument alone
    // decides.
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    for (const char *variable : {"http_proxy", "https_proxy"})
        proxy.isEmpty() ? environment.remove(variable) : environment.insert(variable, proxy);
    finder.setProcessEnvironment(environment);
    finder.setStandardErrorFile(QProcess::nullDevice());

    QObject::connect(&finder, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), &waiting, &QEventLoop::quit);
    QObject::connect(&finder, &QProcess::errorOccurred, &waiting, &QEventLoop::quit);
    // A page that tells so much is no film's.
    QObject::connect(&finder, &QProcess::readyReadStandardOutput, &finder, [&] {
        if (finder.bytesAvailable() > 50 << 20) finder.kill();
    });
    // When the time is up only the loop ends; the process is killed after it.
    QTimer limit;
    QObject::connect(&limit, &QTimer::timeout, &waiting, &QEventLoop::quit);
    limit.start(60000);
    // Anybody can read arguments, and the address may hold a password.
    finder.start("yt-dlp", {"--quiet", "--dump-single-json", "--playlist-items", "1", "--format",
                            audioOnly ? "bestaudio" : "best", "--batch-file", "-"});
    if (!finder.waitForStarted())
        throw Failure("Films of web pages need the program yt-dlp. Install it and try again.");
    // simplified() turns line breaks into spaces, so the input is one line and thus one address.
    // Closing the channel tells yt-dlp that no more follow.
    finder.write(page.simplified().toUtf8() + '\n');
    finder.closeWriteChannel();
    // The process may have ended while its start was awaited. Its quit() came before exec() then
    // and would be lost, and the loop would wait out the full minute.
    if (finder.state() != QProcess::NotRunning) waiting.exec();
    // Here the caller or the limit has ended the loop. A killed process doesn't count as a normal
    // exit, so the next line gives none.
    if (finder.state() != QProcess::NotRunning) finder.kill(), finder.waitForFinished();
    if (finder.exitStatus() != QProcess::NormalExit || finder.exitCode() != 0) return {};

    QJsonObject video = QJsonDocument::fromJson(finder.readAllStandardOutput()).object();
    // A playlist wraps its films. When it is empty, at(0) leads to an empty object, whose empty
    // fields are turned down below.
    if (video.contains("entries")) video = video["entries"].toArray().at(0).toObject();
    const VideoAddress found = {video["url"].toString(), video["title"].toString(), video["ext"].toString()};
    if (!isOnTheWeb(found.url) || found.title.isEmpty() || found.ext.isEmpty()) return {};
    return found;
}
