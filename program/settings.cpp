#include "program/settings.h"

#include <QDir>
#include <QFileDialog>
#include <QFileInfo>

#include "core/invoice.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "core/schema.h"
#include "core/trust.h"
#include "core/zone.h"
#include "editor/edit.h"
#include "editor/show_html.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "planning/time_page.h"
#include "transfer/outside_programs.h"
#include "transfer/watched_folder.h"
#include "tree/objects.h"

// Between an extension and its program in the list; stored, they are "extension,program;".
static const QString opensWith = " -> ";

static std::pair<QString, QString> splitRelation(const QString &relation) {
    const int place = relation.indexOf(opensWith);
    return {relation.left(place), relation.mid(place + opensWith.size())};
}

// Why a setting on the page doesn't count, or nothing
static void tell(QLabel *label, const QString &html = {}) {
    label->setText(html);
    label->setVisible(!html.isEmpty());
}

// The desktop's own way to open files does no harm, whoever has chosen it. Other programs must have been saved here.
static void judgePrograms(KavettaM &w, Database &db, const QString &stored) {
    const QComboBox &relations = *w.KVGui.cbxOSEnvAppFileExtRelation;
    const QString usual = splitRelation(defaultPrograms().first()).second;
    QStringList others;
    for (int i = 0; i < relations.count(); ++i)
        if (const QString program = splitRelation(relations.itemText(i)).second; program != usual)
            others << program.left(200).toHtmlEscaped();
    others.removeDuplicates();
    w.ForeignPrograms = !others.isEmpty() && !isTrusted(db, "Programs", stored);
    tell(w.KVGui.lblOSEnvForeign, w.ForeignPrograms ? GetMsgHTML(3453) + firstLines(others) : "");
}

static void tellZone(KavettaM &w, Database &db) {
    const Zone here = Zone::here(), used = Zone::of(db);
    const auto named = [](const QString &location, const Zone &zone) {
        return location.isEmpty() ? zone.at(QDate::currentDate(), QTime::currentTime()).timeZoneAbbreviation()
                                  : location.toHtmlEscaped();
    };
    tell(w.KVGui.lblTIMZone, used.hasClockOf(here)
                                 ? ""
                                 : GetMsgHTML(5101)
                                       .replace("_Zone_", named(Zone::locationIn(db), used))
                                       .replace("_Here_", named(QTimeZone::systemTimeZoneId(), here)));
}

static void readEnvironment(KavettaM &w, Database &db) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.txtOSEnvTmpDir->setText(tmpDir());
    for (const Row &row : db.rows("select * from OSEnv")) {
        gui.txtOSEnvTZLocation->setText(row["OSTZLocation"].toString());
        gui.txtOSEnvTZHourOffset->setText(row["OSTZHourOffset"].toString());
        gui.txtOSEnvTZMinuteOffset->setText(row["OSTZMinuteOffset"].toString());
        gui.cbxOSEnvAppFileExtRelation->clear();
        for (const QString &relation : row["OSAppFileExtRelation"].toString().split(';', Qt::SkipEmptyParts)) {
            const int comma = relation.indexOf(',');
            if (comma < 0) continue;
            gui.cbxOSEnvAppFileExtRelation->addItem(relation.left(comma) + opensWith + relation.mid(comma + 1));
        }
        judgePrograms(w, db, row["OSAppFileExtRelation"].toString());
    }
    tellZone(w, db);
}

static void showInvoiceDefaults(KavettaM &w, Database &db) {
    const Ui_Kavetta &gui = w.KVGui;
    const InvoiceDefaults start = readInvoiceDefaults(db);
    gui.txtDefaultCurrency->setText(start.currency);
    gui.txtDefaultPPU->setText(start.price);
    gui.txtDefaultUnits->setText(start.units);
    gui.txtDefaultVATPerc->setText(start.VAT);
    showHtml(w, gui.txtDefaultIntroText, start.introduction);
}

static void readFonts(KavettaM &w, Database &db) {
    const Ui_Kavetta &gui = w.KVGui;
    for (const Row &row : db.rows("select * from FontDefaults")) {
        gui.cbxFontsPropFName->setCurrentText(row["PropFName"].toString());
        gui.cbxFontsPropFSize->setCurrentText(row["PropFSize"].toString());
        gui.cbxFontsNonPropFName->setCurrentText(row["NonPropFName"].toString());
        gui.cbxFontsNonPropFSize->setCurrentText(row["NonPropFSize"].toString());
        gui.chkFontsReplaceMailFonts->setChecked(row["ReplaceMailFonts"] == "Y");
        gui.cbxFontsReplacementList->clear();
        w.FontReplacements = row["ReplacementList"].toString().split(',');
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
        gui.chkImportsNotWithoutFileExtension->setChecked(row["NotWithoutFileExtension"] == "Y");
        gui.spbxImportsMaxSize->setValue(row["MaxSize"].toInt());
        gui.cbxImportsExclusionList->addItems(row["ExclusionList"].toString().split(';'));
        folder = row["WatchDir"].toString().trimmed();
    }
    int refusal = 0;
    if (folder.isEmpty() || isTempDir(folder) || !QFileInfo(folder).isDir())
        folder = tmpDir();
    else if (!isTrusted(db, "WatchDir", folder))
        refusal = 3452;
    else if ((refusal = refusalToWatch(folder, w.DBName)))
        messageHtml(w, "<b>" + folder.toHtmlEscaped() + "</b><br>" + GetMsgHTML(refusal));
    gui.txtImportsWatchDir->setText(folder);
    tell(gui.lblImportsNotWatched, refusal ? GetMsgHTML(refusal) : "");
    if (refusal) folder = tmpDir();
    w.WatchDir = folder.endsWith(QDir::separator()) ? folder : folder + QDir::separator();
}

void readSettings(KavettaM &w, Database &db) {
    readEnvironment(w, db);
    // A new database opens files as the desktop does.
    if (db.row("select 1 from OSEnv").isEmpty()) w.on_btnOSEnvSetDefaultAppFileExt_clicked();
    showInvoiceDefaults(w, db);
    readFonts(w, db);
    readImports(w, db);
}

// The page of the environment

void setHoursOfPlace(const Ui_Kavetta &gui) {
    const auto minutes = Zone::minutesAt(gui.txtOSEnvTZLocation->text());
    if (!minutes) return;
    gui.txtOSEnvTZHourOffset->setText(QString::number(*minutes / 60));
    gui.txtOSEnvTZMinuteOffset->setText(QString::number(*minutes % 60));
}

void takeZoneOfComputer(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!databaseIsOpen(w)) return;
    gui.txtOSEnvTZLocation->setText(QTimeZone::systemTimeZoneId());
    setHoursOfPlace(gui);
    Database db(w.DBName);
    db.run("update OSEnv set OSTZLocation=:place, OSTZHourOffset=:hours, OSTZMinuteOffset=:minutes",
           {{"place", gui.txtOSEnvTZLocation->text()},
            {"hours", gui.txtOSEnvTZHourOffset->text()},
            {"minutes", gui.txtOSEnvTZMinuteOffset->text()}});
    tellZone(w, db);
    TIM::changeZone(w);
}

void KavettaM::on_btnOSEnvApply_clicked(bool) {
    if (!databaseIsOpen(*this)) return;
    setHoursOfPlace(KVGui);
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
    trustSetting(db, "Programs", stored);
    judgePrograms(*this, db, stored);
    tellZone(*this, db);
    TIM::changeZone(*this);
    relations->setCurrentIndex(relations->count() - 1);
    tellSettingsSaved(*this);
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
    KVGui.cbxOSEnvAppFileExtRelation->clear();
    KVGui.cbxOSEnvAppFileExtRelation->addItems(defaultPrograms());
    ForeignPrograms = false;
    tell(KVGui.lblOSEnvForeign);
}

// The page of the imports

void KavettaM::on_btnImportsSave_clicked(bool) {
    if (!databaseIsOpen(*this)) return;
    QString exclusions;
    for (int i = 0; i < KVGui.cbxImportsExclusionList->count(); ++i)
        exclusions += KVGui.cbxImportsExclusionList->itemText(i) + ';';
    while (exclusions.endsWith(';')) exclusions.chop(1);
    const QString folder = KVGui.txtImportsWatchDir->text();
    if (folder.contains(' ')) return message(*this, 2981);
    const bool isChosen = QFileInfo(folder).isDir() && !isTempDir(folder);
    if (const int refusal = isChosen ? refusalToWatch(folder, DBName) : 0) return message(*this, refusal);
    Database db(DBName);
    saveSettings(db, "ImportSettings",
                 {{"NotWithoutFileExtension", KVGui.chkImportsNotWithoutFileExtension->isChecked() ? "Y" : "N"},
                  {"MaxSize", KVGui.spbxImportsMaxSize->value()},
                  {"ExclusionList", exclusions},
                  {"WatchDir", folder}});
    trustSetting(db, "WatchDir", folder);
    tell(KVGui.lblImportsNotWatched);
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
