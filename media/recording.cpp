#include "media/recording.h"

#include <QNetworkReply>
#include <QTimer>

#include "core/names.h"
#include "core/paths.h"

// A whole night still fits into one track, and the track into the database.
constexpr int longestTrack = 400 << 20;
// Many stations begin with a minute of sound at once, and none needs a megabyte a second.
constexpr int mostInAMinute = 60 << 20;

Recording::Recording(const QString &address, const std::function<QString()> &title, QObject *parent)
    : QObject(parent), title(title), titleBefore(title()) {
    network.setTransferTimeout(30000);  // a station that falls silent for so long has ended
    const QUrl station = QUrl::fromUserInput(address.trimmed());
    QNetworkRequest request(station.isLocalFile() ? QUrl() : station);  // a stranger's package may name any file
    request.setAttribute(QNetworkRequest::RedirectPolicyAttribute, QNetworkRequest::NoLessSafeRedirectPolicy);
    request.setRawHeader("Accept-Encoding", "identity");  // packed, a little could unfold to gigabytes
    reply = network.get(request);
    reply->setReadBufferSize(4 << 20);  // the web may be faster than the disk
    QTimer::singleShot(30000, this, [this] {
        if (extension.isEmpty()) stop();  // much may have come by now, and no sound
    });
    connect(reply, &QNetworkReply::readyRead, this, &Recording::take);
    connect(reply, &QNetworkReply::finished, this, [this] {
        if (!extension.isEmpty()) emit brokenOff();
        stop();
    });
}

void Recording::take() {
    if (extension.isEmpty()) {
        // A page that tells of an error is no music.
        const int status = reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
        if (status >= 400 || reply->header(QNetworkRequest::ContentTypeHeader).toString().startsWith("text/"))
            return stop();
        QByteArray headers;
        for (const auto &[name, value] : reply->rawHeaderPairs()) headers += name + ": " + value + '\n';
        headers = headers.toLower();
        extension =
            headers.contains("aac") && !headers.contains("mp3") && !headers.contains("audio/mpeg") ? "aac" : "mp3";
        emit started();
    }
    if (!file.isOpen()) begin();
    const QByteArray sound = reply->readAll();
    if (file.write(sound) != sound.size()) {
        fault = "its file could not be written: " + file.errorString();
        return stop();
    }
    if (!minute.isValid() || minute.hasExpired(60000)) {
        minute.start();
        inThisMinute = 0;
    }
    inThisMinute += sound.size();
    const qint64 length = reply->header(QNetworkRequest::ContentLengthHeader).toLongLong();
    const bool isOneFile = length > 0 && length <= longestTrack;
    if (inThisMinute > mostInAMinute && !isOneFile) {
        fault = "the station sends far more than sound needs";
        return stop();
    }
    const QString now = title();
    const bool isNext = now != titleBefore && !(asOneTrack && !starting);
    if ((isNext && age.hasExpired(shortestTrack)) || file.size() > longestTrack) cut();
    if (isNext) starting = false;
    titleBefore = now;
}

void Recording::begin() {
    const QString name = recordingMark + (titleBefore.isEmpty() ? "Radio recording" : titleBefore);
    while (!file.isOpen()) {
        file.setFileName(freePath(tmpDir(), fileName(name, '.' + extension)));
        if (!file.open(QFile::WriteOnly | QFile::NewOnly | QFile::Unbuffered) && !file.exists()) break;
    }
    age.start();
}

void Recording::cut() {
    if (!file.isOpen()) return;
    const bool isEmpty = file.size() == 0;
    file.close();
    isEmpty ? void(file.remove()) : emit recorded(titleBefore.isEmpty() ? "None" : titleBefore, file.fileName());
}

void Recording::stop() {
    if (!reply) return;
    QNetworkReply *ended = std::exchange(reply, nullptr);
    ended->disconnect(this);
    ended->abort();
    ended->deleteLater();
    cut();
    emit this->ended(extension.isEmpty(), fault);
}
