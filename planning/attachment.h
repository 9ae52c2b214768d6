#pragma once

#include <QString>
#include <functional>

class KavettaM;
class Row;

// Stores a file that the program has made as one of a mail, which it then goes out with.
void attachToMail(KavettaM &w, int mail, const QString &name, const QString &mimeType, const QByteArray &data);

// Of the mails about an object that were not sent, only the newest tells what holds. Older ones with a file of that
// name go. Those that the user has worked on stay, by another name.
void dropOlderDrafts(KavettaM &w, int DBID, int newest, const QString &file,
                     const std::function<bool(const Row &mail)> &saysWhatItWasMadeWith);
