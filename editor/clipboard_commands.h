#pragma once

class KavettaM;
class QMimeData;
class QTextEdit;

// Inserts the formatted or plain text that was copied or dragged. False when there is none, but perhaps a picture.
bool pasteText(KavettaM &w, QTextEdit *editor, const QMimeData *copied);

void takeOverPasting(KavettaM &w);  // whatever gets into a text of the window, by keys or mouse, goes through it
