#pragma once

#include <QByteArray>

class RichText;

// A text as word processors open it, on A4
QByteArray odfOf(RichText &document);
