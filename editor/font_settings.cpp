#include "core/schema.h"
#include "editor/edit.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

void KavettaM::on_btnFontsAddReplacement_clicked(bool) {
    const QString entry = KVGui.txtFontsSource->text() + " -> " + KVGui.cbxFontsTarget->currentText();
    if (entry.contains(',') || entry.count("->") > 1) return;  // the stored list is cut there
    KVGui.cbxFontsReplacementList->insertItem(0, entry);
    KVGui.cbxFontsReplacementList->setCurrentIndex(0);
}

void KavettaM::on_btnFontsDelReplacement_clicked(bool) {
    KVGui.cbxFontsReplacementList->removeItem(KVGui.cbxFontsReplacementList->currentIndex());
}

void KavettaM::on_btnFontsSave_clicked(bool) {
    if (!databaseIsOpen(*this)) return;
    const auto size = [](const QComboBox *box) {
        const int points = box->currentText().toInt();
        if (points < 4 || points > 72) throw Failure("A font size must be a whole number from 4 to 72.");
        return points;
    };
    QString replacements;
    for (int i = 0; i < KVGui.cbxFontsReplacementList->count(); ++i)
        replacements += KVGui.cbxFontsReplacementList->itemText(i) + ',';
    const Values fonts = {{"PropFName", KVGui.cbxFontsPropFName->currentText()},
                          {"PropFSize", size(KVGui.cbxFontsPropFSize)},
                          {"NonPropFName", KVGui.cbxFontsNonPropFName->currentText()},
                          {"NonPropFSize", size(KVGui.cbxFontsNonPropFSize)},
                          {"ReplaceMailFonts", KVGui.chkFontsReplaceMailFonts->isChecked() ? "Y" : "N"},
                          {"ReplacementList", replacements}};
    Database db(DBName);
    saveSettings(db, "FontDefaults", fonts);
    FontReplacements = replacements.split(',');
    Edit::useFontSettings(*this);
    tellSettingsSaved(*this);
}
