#include "mainwindow/settings.h"

#include <QDir>
#include <QFileInfo>

#include "core/paths.h"
#include "core/schema.h"
#include "mainwindow/kavettam.h"

static void readEnvironment(const Ui_Kavetta &gui, Database &db) {
    gui.txtOSEnvTmpDir->setText(tmpDir());
    for (const Row &row : db.rows("select * from OSEnv")) {
        gui.txtOSEnvTZLocation->setText(row[1].toString());
        gui.txtOSEnvTZHourOffset->setText(row[2].toString());
        gui.txtOSEnvTZMinuteOffset->setText(row[3].toString());
        gui.cbxOSEnvAppFileExtRelation->clear();
        for (const QString &relation : row[4].toString().split(';', Qt::SkipEmptyParts)) {
            const int comma = relation.indexOf(',');
            if (comma > 0) gui.cbxOSEnvAppFileExtRelation->addItem(relation.left(comma) + " -> " + relation.mid(comma + 1));
        }
    }
}

static void readInvoiceDefaults(const Ui_Kavetta &gui, Database &db) {
    for (const Row &row : db.rows("select * from InvoiceDefaults")) {
        gui.txtDefaultCurrency->setText(row[1].toString());
        gui.txtDefaultPPU->setText(row[2].toString());
        gui.txtDefaultUnits->setText(row[3].toString());
        gui.txtDefaultVATPerc->setText(row[4].toString());
        gui.txtDefaultIntroText->setHtml(row[5].toString());
    }
}

static void readFonts(KavettaM &w, Database &db) {
    const Ui_Kavetta &gui = w.KVGui;
    for (const Row &row : db.rows("select * from FontDefaults")) {
        gui.cbxFontsPropFName->setCurrentText(row[0].toString());
        gui.cbxFontsPropFSize->setCurrentText(row[1].toString());
        gui.cbxFontsNonPropFName->setCurrentText(row[2].toString());
        gui.cbxFontsNonPropFSize->setCurrentText(row[3].toString());
        gui.chkFontsReplaceMailFonts->setChecked(row[4] == "Y");
        gui.cbxFontsReplacementList->clear();
        w.FontReplacements = row[5].toString().split(',');
        for (const QString &replacement : w.FontReplacements)
            if (!replacement.trimmed().isEmpty()) gui.cbxFontsReplacementList->addItem(replacement.trimmed());
    }
}

static void readImports(KavettaM &w, Database &db) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.cbxImportsExclusionList->clear();
    createTable(db, "ImportSettings");
    QString folder;
    for (const Row &row : db.rows("select * from ImportSettings")) {
        gui.chkImportsNotWithoutFileExtension->setChecked(row[0] == "Y");
        gui.spbxImportsMaxSize->setValue(row[1].toInt());
        gui.cbxImportsExclusionList->addItems(row[2].toString().split(';'));
        folder = row[3].toString().trimmed();
    }
    if (folder.isEmpty() || !QFileInfo::exists(folder)) folder = gui.txtOSEnvTmpDir->text();
    gui.txtImportsWatchDir->setText(folder);
    w.WatchDir = folder.endsWith(QDir::separator()) ? folder : folder + QDir::separator();
}

void readSettings(KavettaM &w, Database &db) {
    readEnvironment(w.KVGui, db);
    readInvoiceDefaults(w.KVGui, db);
    readFonts(w, db);
    readImports(w, db);
}
