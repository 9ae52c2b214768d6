#pragma once

#include <QElapsedTimer>
#include <QFile>
#include <QNetworkAccessManager>
#include <functional>

class QNetworkReply;

// Records a radio station over a connection of its own and cuts the sound where the title changes. What comes goes to a
// file of the temporary folder at once, so that neither a crash nor a full disk takes what there is.
class Recording : public QObject {
    Q_OBJECT

public:
    // The title is that of what the station plays at the moment; it is asked for whenever sound arrives.
    Recording(const QString &address, const std::function<QString()> &title, QObject *parent = nullptr);
    void stop();  // what was gathered becomes the last track

    // From the second track on, titles no longer cut; the track is named after the last one.
    bool asOneTrack = false;
    // In milliseconds. What is shorter, such as a jingle, begins the next track: some stations change the title all the
    // time.
    inline static int shortestTrack = 30000;

signals:
    void started();
    void recorded(const QString &title, const QString &file);  // which belongs to the receiver now
    void brokenOff();                                          // by the station or the network, after some sound
    void ended(bool refused, const QString &fault);            // refused: the station sent no sound at all

private:
    void take();
    void begin();
    void cut();

    const std::function<QString()> title;
    QNetworkAccessManager network;
    QNetworkReply *reply;
    QString titleBefore, extension;  // "mp3" or "aac"
    QFile file;                      // of the track that is coming
    QElapsedTimer age;               // of this track
    QElapsedTimer minute;
    qint64 inThisMinute = 0;  // bytes
    QString fault;            // why it doesn't go on
    bool starting = true;     // the title has not changed yet
};
