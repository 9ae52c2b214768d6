#pragma once

#include <functional>

#include "core/database.h"

class KavettaM;

// The mails about an object that can still be changed, each with its file of that name: MailObj and binObj
QVector<Row> unsentMails(KavettaM &w, int DBID, const QString &file);

// Of the mails about an object that were not sent, only the newest tells what holds. Older ones with a file of that
// name go. Those that the user has worked on stay, by another name.
void dropOlderDrafts(KavettaM &w, int DBID, int newest, const QString &file,
                     const std::function<bool(const Row &mail)> &saysWhatItWasMadeWith);
