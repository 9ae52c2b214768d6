#pragma once

#include <QByteArray>

class KavettaM;
class RichText;

// A text as word processors open it, on A4
QByteArray odfOf(const KavettaM &w, RichText &document);
