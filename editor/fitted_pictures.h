#pragma once

#include <QSizeF>

class QTextDocument;
class QTextImageFormat;

// Shows pictures that are wider than their line or higher than the paper as large as there is room. One that doesn't
// fit beside the words stands below them. The text and the stored pictures stay.
void fitPictures(QTextDocument *document);

QSizeF pictureSize(const QTextDocument *document, const QTextImageFormat &format);  // as the text wants it
