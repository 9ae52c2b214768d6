#pragma once

#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"

// The page of a stored track, film or radio station: the fields for the columns of its row.
struct MediaPage {
    int type;
    QWidget *widget;
    QVector<std::pair<const char *, QLineEdit *>> fields;  // the first one is the name
    QTextEdit *notes;
    QCheckBox *encrypt = nullptr;
    const char *modified = nullptr;  // the column for the time of change
};

Fill readMedia(KavettaM &w, const MediaPage &page, int DBID);
int saveMedia(KavettaM &w, const MediaPage &page, int DBID);

// What such a page tells of itself
template <MediaPage (*of)(const Ui_Kavetta &)>
Page holdsMedia(const Ui_Kavetta &gui) {
    const MediaPage page = of(gui);
    return {.widget = page.widget,
            .editor = page.notes,
            .title = page.fields[0].second,
            .read = [](KavettaM &w, int DBID) { return readMedia(w, of(w.KVGui), DBID); },
            .save = [](KavettaM &w, int DBID) { return saveMedia(w, of(w.KVGui), DBID); },
            .encrypt = page.encrypt,
            .type = page.type};
}
