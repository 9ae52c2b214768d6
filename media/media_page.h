#pragma once

#include <QVector>

class KavettaM;
class QLineEdit;
class QTextEdit;
class QWidget;

// The page of a stored track, film or radio station: the fields for the columns of its row.
struct MediaPage {
    int type;
    QWidget *widget;
    QVector<std::pair<const char *, QLineEdit *>> fields;  // the first one is the name
    QTextEdit *notes;
    const char *modified = nullptr;  // the column for the time of change
};

// False when the user keeps what is on the page, or when there is nothing to show: the page is empty then.
bool showMedia(KavettaM &w, const MediaPage &page, int DBID);
void saveMedia(KavettaM &w, const MediaPage &page);
