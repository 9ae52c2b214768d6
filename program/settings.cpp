#include "program/settings.h"

#include <QDir>
#include <QFileDialog>
#include <QFileInfo>

#include "core/html.h"
#include "core/paths.h"
#include "core/schema.h"
#include "editor/edit.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

// Between an extension and its program in the list; stored, they are "extension,program;".
static const QString opensWith = " -> ";

static void readEnvironment(const Ui_Kavetta &gui, Database &db) {
    gui.txtOSEnvTmpDir->setText(tmpDir());
    for (const Row &row : db.rows("select * from OSEnv")) {
        gui.txtOSEnvTZLocation->setText(row[1].toString());
        gui.txtOSEnvTZHourOffset->setText(row[2].toString());
        gui.txtOSEnvTZMinuteOffset->setText(row[3].toString());
        gui.cbxOSEnvAppFileExtRelation->clear();
        for (const QString &relation : row[4].toString().split(';', Qt::SkipEmptyParts)) {
            const int comma = relation.indexOf(',');
            if (comma < 0) continue;
            gui.cbxOSEnvAppFileExtRelation->addItem(relation.left(comma) + opensWith + relation.mid(comma + 1));
        }
    }
}

static void readInvoiceDefaults(const Ui_Kavetta &gui, Database &db) {
    for (const Row &row : db.rows("select * from InvoiceDefaults")) {
        gui.txtDefaultCurrency->setText(row[1].toString());
        gui.txtDefaultPPU->setText(row[2].toString());
        gui.txtDefaultUnits->setText(row[3].toString());
        gui.txtDefaultVATPerc->setText(row[4].toString());
        gui.txtDefaultIntroText->setHtml(tamed(row[5].toString()));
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
    Edit::useFontSettings(w);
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
    if (folder.isEmpty() || isTempDir(folder) || !QFileInfo::exists(folder)) folder = gui.txtOSEnvTmpDir->text();
    gui.txtImportsWatchDir->setText(folder);
    w.WatchDir = folder.endsWith(QDir::separator()) ? folder : folder + QDir::separator();
}

void readSettings(KavettaM &w, Database &db) {
    readEnvironment(w.KVGui, db);
    // A new database opens files as the desktop does.
    if (db.row("select 1 from OSEnv").isEmpty()) w.on_btnOSEnvSetDefaultAppFileExt_clicked();
    readInvoiceDefaults(w.KVGui, db);
    readFonts(w, db);
    readImports(w, db);
}

// The page of the environment

static std::pair<QString, QString> splitRelation(const QString &relation) {
    const int place = relation.indexOf(opensWith);
    return {relation.left(place), relation.mid(place + opensWith.size())};
}

void KavettaM::on_btnOSEnvApply_clicked(bool) {
    if (!databaseIsOpen(*this)) return;
    QComboBox *relations = KVGui.cbxOSEnvAppFileExtRelation;
    QString stored;
    for (int i = 0; i < relations->count(); ++i) {
        const auto [extension, program] = splitRelation(relations->itemText(i));
        stored += extension + ',' + program + ';';
    }
    Database db(DBName);
    saveSettings(db, "OSEnv",
                 {{"OSTmpDir", KVGui.txtOSEnvTmpDir->text()},
                  {"OSTZLocation", KVGui.txtOSEnvTZLocation->text()},
                  {"OSTZHourOffset", KVGui.txtOSEnvTZHourOffset->text()},
                  {"OSTZMinuteOffset", KVGui.txtOSEnvTZMinuteOffset->text()},
                  {"OSAppFileExtRelation", stored}});
    relations->setCurrentIndex(relations->count() - 1);
}

void KavettaM::on_cbxOSEnvAppFileExtRelation_currentIndexChanged(int) {
    const QString relation = KVGui.cbxOSEnvAppFileExtRelation->currentText();
    if (!DBOpenWentFine || relation.size() <= opensWith.size()) return;
    const auto [extension, program] = splitRelation(relation);
    KVGui.txtOSEnvFileExt->setText(extension);
    KVGui.txtOSEnvAppToStart->setText(program);
}

void KavettaM::on_btnOSEnvAddAppFileExtRelation_clicked(bool) {
    QString extension = KVGui.txtOSEnvFileExt->text().trimmed(), program = KVGui.txtOSEnvAppToStart->text();
    if (!extension.startsWith('.')) extension.prepend('.');
    for (const QString &part : {extension, program})
        if (part.contains(',') || part.contains(';') || part.contains(opensWith)) return message(*this, 9102);
    KVGui.cbxOSEnvAppFileExtRelation->addItem(extension + opensWith + program);
    KVGui.cbxOSEnvAppFileExtRelation->setCurrentIndex(KVGui.cbxOSEnvAppFileExtRelation->count() - 1);
}

void KavettaM::on_btnOSEnvDelAppFileExtRelation_clicked(bool) {
    KVGui.cbxOSEnvAppFileExtRelation->removeItem(KVGui.cbxOSEnvAppFileExtRelation->currentIndex());
}

void KavettaM::on_btnOSEnvBrowseAppToStart_clicked(bool) {
    const QString program = QFileDialog::getOpenFileName(this, GetMsgText(2986), tmpDir(), "(*)");
    if (!program.isEmpty()) KVGui.txtOSEnvAppToStart->setText(program);
}

void KavettaM::on_btnOSEnvSetDefaultAppFileExt_clicked(bool) {
#if defined(Q_OS_WIN)
    const QString opener = "explorer";
#elif defined(Q_OS_MACOS)
    const QString opener = "/usr/bin/open";
#else
    const QString opener = "/usr/bin/xdg-open";
#endif
    const QString extensions =
        ".7zip .7zp .aac .bmp .c .cfg .css .csv .dat .db .doc .docm .docx .gz .gzip .htm .html .ics .jpg .log .mov "
        ".mp3 .mp4 .odf .odp .ods .odt .oga .ogg .ogv .pdf .png .ppt .pptm .pptx .rar .rtf .tar .tif .tgz .txt .vcf "
        ".vcs .vsd .vsdm .vsdx .wav .wri .xlm .xls .xlsm .xlsx .xml .Z .zip";
    KVGui.cbxOSEnvAppFileExtRelation->clear();
    for (const QString &extension : extensions.split(' '))
        KVGui.cbxOSEnvAppFileExtRelation->addItem(extension + opensWith + opener);
}

// The page of the imports

void KavettaM::on_btnImportsSave_clicked(bool) {
    if (!databaseIsOpen(*this)) return;
    QString exclusions;
    for (int i = 0; i < KVGui.cbxImportsExclusionList->count(); ++i)
        exclusions += KVGui.cbxImportsExclusionList->itemText(i) + ';';
    while (exclusions.endsWith(';')) exclusions.chop(1);
    if (KVGui.txtImportsWatchDir->text().contains(' ')) return message(*this, 2981);
    Database db(DBName);
    saveSettings(db, "ImportSettings",
                 {{"NotWithoutFileExtension", KVGui.chkImportsNotWithoutFileExtension->isChecked() ? "Y" : "N"},
                  {"MaxSize", KVGui.spbxImportsMaxSize->value()},
                  {"ExclusionList", exclusions},
                  {"WatchDir", KVGui.txtImportsWatchDir->text()}});
    message(*this, 2982);
}

void KavettaM::on_btnImportsAddExclusion_clicked(bool) {
    KVGui.cbxImportsExclusionList->addItem(KVGui.txtImportsExclude->text());
    KVGui.cbxImportsExclusionList->setCurrentIndex(KVGui.cbxImportsExclusionList->count() - 1);
}
void KavettaM::on_txtImportsExclude_returnPressed() { on_btnImportsAddExclusion_clicked(); }

void KavettaM::on_btnImportsDeleteExclusion_clicked(bool) {
    KVGui.cbxImportsExclusionList->removeItem(KVGui.cbxImportsExclusionList->currentIndex());
}
