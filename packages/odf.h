#pragma once

#include <QByteArray>

class QTextDocument;

// A text as word processors open it, on A4
QByteArray odfOf(QTextDocument &document);
