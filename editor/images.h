#pragma once

#include <QImage>
#include <QVector>

#include "core/richtext.h"

class KavettaM;

// Stored pictures, and the page of the window that shows one of them at a time. It can be turned and resized there,
// which ResizeApply stores. How large the page shows it is another matter.
namespace Image {

// The stored pictures of these identifiers, for a text that names them. Asks for their password.
QVector<RichText::Picture> readPictures(KavettaM &w, const QVector<int> &ids);
QByteArray GetImageDataOnly(KavettaM &w, int DBID);  // decrypted; empty when there is none

void connectPage(KavettaM &w);
void Open(KavettaM &w, int DBID);  // brings the page forward; tells the user when the picture can't be shown
// Puts the stored picture on the page, fitted to it, and gives it. The page keeps what it shows when there is none.
QImage GetImageData(KavettaM &w, int DBID);
void Clear(KavettaM &w);

void DialogResize(KavettaM &w);   // the tools, for the picture that is selected in the tree
void ResizePreview(KavettaM &w);  // at the percentage that was entered
void ResizeToPaper(KavettaM &w);
void Rotate(KavettaM &w);             // clockwise
void Zoom(KavettaM &w, int percent);  // of what the page shows
void ResizeApply(KavettaM &w);
void EncryptImage(KavettaM &w, int DBID);

void EndSlideShow(KavettaM &w);

// Lets the user draw a frame on a picture of the window. Ctrl+Alt+S then takes what is in it.
void CreateFromSelection(KavettaM &w);

}  // namespace Image
