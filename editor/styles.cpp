#include "editor/styles.h"

#include <QColorDialog>

#include "core/schema.h"
#include "mainwindow/kavettam.h"

void StyleMngr::ReadInStyles(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.cbxStyleSelect->clear();
    gui.cbxStyleMngrName->clear();
    gui.chkStyleMngrUpperCase->setChecked(false);
    gui.chkStyleMngrLowerCase->setChecked(false);
    Database db(w.DBName);
    createTable(db, "StyleMngr");
    int slot = 0;
    for (const Row &style : db.rows("select smID, smDisplayName, smFontBColor, smFontFColor from StyleMngr order by smDisplayName")) {
        for (const QVariant &color : {style[2], style[3]})
            if (!color.toString().isEmpty() && slot < QColorDialog::customCount())
                QColorDialog::setCustomColor(slot++, QColor(color.toString()));
        gui.cbxStyleSelect->addItem(style[1].toString(), style[0]);
        gui.cbxStyleMngrName->addItem(style[1].toString(), style[0]);
    }
}
