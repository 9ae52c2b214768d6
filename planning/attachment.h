#pragma once

#include <QString>

class KavettaM;

// Stores a file that the program has made as one of a mail, which it then goes out with.
void attachToMail(KavettaM &w, int mail, const QString &name, const QString &mimeType, const QByteArray &data);
