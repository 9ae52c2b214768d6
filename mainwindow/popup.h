#pragma once

class QMenu;
class QWidget;

// Opens a context menu at the mouse, or at what has the focus when a key asked for it.
void popUp(QMenu *menu);
// The menu of a button, which opens at the button.
void popUp(QMenu *menu, QWidget *button);
