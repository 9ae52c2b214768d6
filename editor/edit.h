#pragma once

class KavettaM;
class QTextEdit;

// The rich-text editor in which the user works, and what the commands of the window do to its text.
namespace Edit {

struct ActiveEditor {
    int DBID;              // the open object; 16 for the don't-forget page, 99 for the preview of styles, -1 for none
    QTextEdit *txtEditor;  // none on a page without text. The web page is -2: GetActiveWeb gives its view.
};

ActiveEditor GetActiveEditor(KavettaM &w);
// The active editor when its identifier lies above the limit, else null: most commands then do nothing. Look it up
// once, before a dialog opens, and use it after.
QTextEdit *editorAbove(KavettaM &w, int limit = 15);

}  // namespace Edit
