#pragma once

#include <QImage>
#include <QVector>

#include "core/richtext.h"

class KavettaM;
struct Ui_Kavetta;

// Stored pictures, and the page of the window that shows one of them at a time. It can be turned and resized there. How
// large the page shows it is another matter.
namespace Image {

// The stored pictures of these identifiers, for a text that names them. Asks for their password.
QVector<RichText::Picture> readPictures(KavettaM &w, const QVector<int> &ids);
QByteArray GetImageDataOnly(KavettaM &w, int DBID);  // decrypted; empty when there is none

void connectPage(KavettaM &w);
void GetImageData(KavettaM &w, int DBID);  // on the page, fitted to it

void DialogResize(KavettaM &w);   // the tools, for the picture that is selected in the tree
void ResizePreview(KavettaM &w);  // at the percentage that was entered
void ResizeToPaper(KavettaM &w);
void Rotate(KavettaM &w);             // clockwise
void Zoom(KavettaM &w, int percent);  // of what the page shows
void ResizeApply(KavettaM &w);        // stores it turned and resized as the page shows it
void RotateApply(KavettaM &w);        // only turned: its size is stored by "Apply" alone
void EncryptImage(KavettaM &w, int DBID);

void EndSlideShow(KavettaM &w);

// The page need not be the one in front, and only that one has its place in the window already.
QSize roomForPicture(const Ui_Kavetta &gui);

// Lets the user draw a frame on a picture of the window. Ctrl+Alt+S then takes what is in it.
void CreateFromSelection(KavettaM &w);

}  // namespace Image
