#pragma once

class QTextDocument;

// Shows pictures that are wider than the page as wide as the page is. The text and the stored pictures stay.
void fitPictures(QTextDocument *document);
