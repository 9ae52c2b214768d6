#pragma once

#include <QString>
#include <QVector>

// What is stored of music, films and radio beside the columns of their tables

// The file that a stored track or film is played from: its identifier keeps the names apart, and no package from
// somebody else can lead out of the folder.
QString playFileName(int DBID, const QString &name, const QString &format);

// Not a file or a device of this computer, which pages and lists of strangers may name as well
bool isOnTheWeb(const QString &address);

// The first station of a list such as radio stations offer: pls, m3u, asx, wax, ram or xspf, told by the stored format.
struct Station {
    QString name, address;
};
Station readStationList(const QByteArray &list, const QString &format);
