#pragma once

#include <QString>
#include <functional>

class KavettaM;
class Row;

// Of the mails about an object that were not sent, only the newest tells what holds. Older ones with a file of that
// name go. Those that the user has worked on stay, by another name.
void dropOlderDrafts(KavettaM &w, int DBID, int newest, const QString &file,
                     const std::function<bool(const Row &mail)> &saysWhatItWasMadeWith);
