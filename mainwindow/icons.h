#pragma once

class QWidget;

// Every button and action of the window shows the icon images/ui/<its name>.png, if there is one.
void setIcons(QWidget *window);
