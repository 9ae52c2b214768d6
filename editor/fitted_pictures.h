#pragma once

#include <QSizeF>
#include <QString>

class QTextDocument;
class QTextImageFormat;

// Shows pictures that are wider than their line or higher than the paper as large as there is room. One that doesn't
// fit beside the words stands below them. The text and the stored pictures stay.
void fitPictures(QTextDocument *document);

// An image with this text stands for a picture that isn't loaded, and is never shown larger than it is.
inline const QString ownSizeOnly = "OwnSizeOnly";

QSizeF pictureSize(const QTextDocument *document, const QTextImageFormat &format);  // as the text wants it
