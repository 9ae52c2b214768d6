#pragma once

#include <QNetworkAccessManager>
#include <functional>

class QNetworkReply;

// Records a radio station over a connection of its own and cuts the sound where the title changes.
class Recording : public QObject {
    Q_OBJECT

public:
    // The title is that of what the station plays at the moment; it is asked for whenever sound arrives.
    Recording(const QString &address, const std::function<QString()> &title, QObject *parent = nullptr);
    void stop();  // what was gathered becomes the last track

    // From the second track on, titles no longer cut; the track is named after the last one.
    bool asOneTrack = false;

signals:
    void started();
    void recorded(const QString &title, const QByteArray &sound, const QString &extension);  // "mp3" or "aac"
    void ended(bool refused);  // refused: the station sent no sound at all

private:
    void take();
    void cut();

    const std::function<QString()> title;
    QNetworkAccessManager network;
    QNetworkReply *reply;
    QString titleBefore, extension;
    QByteArray sound;
    bool starting = true;  // no track was cut yet
};
