#include "media/player.h"

#include <QLibrary>

#include "core/paths.h"

bool Player::isInstalled() { return QLibrary("vlc", 5).load(); }

Player::Player() {
    program.setStandardErrorFile(QProcess::nullDevice());
    QObject::connect(&program, &QProcess::readyReadStandardOutput, [this] { listen(); });
}

void Player::open(const QString &media) {
    stop();
    this->media = media;
}

void Player::play() {
    if (program.state() != QProcess::NotRunning || media.isEmpty()) return;
    paused = heard = false;
    place = 0;
    texts.clear();
    program.start(GetKavettaPath() + "Tasksound", QStringList());
    tell(media);  // not as an argument: anybody can read those, and an address may hold a password
    setVolume(volume);
}

void Player::stop() {
    program.kill();
    program.waitForFinished();
}

void Player::tell(const QString &wish) {
    if (program.state() != QProcess::NotRunning) program.write(wish.toUtf8() + '\n');
}

// Each line tells whether anything was heard, the position, and what the media tells of itself.
void Player::listen() {
    while (program.canReadLine()) {
        const QStringList told = QString::fromUtf8(program.readLine()).chopped(1).split(separator);
        if (told.size() < 2) continue;
        heard = told[0] == "1";
        if (!paused) place = told[1].toDouble();  // what was on its way would move the slider once more
        texts = told.mid(2);
    }
}

bool Player::isPlaying() const { return program.state() != QProcess::NotRunning && !paused; }

void Player::setPaused(bool paused) {
    this->paused = paused;
    tell(QString("pause %1").arg(paused));
}

void Player::setPosition(double position) {
    place = position;
    tell(QString("position %1").arg(position));
}

void Player::setVolume(int percent) {
    volume = percent;
    tell(QString("volume %1").arg(percent));
}
