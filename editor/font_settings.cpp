/*
 * Keeps the fonts and the list of font replacements in the table FontDefaults and shows them on a
 * tab of the window. What is stored goes into the widgets through read and comes back through
 * save, which then gives the new fonts to the open editors. The buttons change only the list on
 * the tab, so an entry takes effect once the page is saved.
 */
#include "editor/font_settings.h"

#include <QFontDatabase>
#include <QFontInfo>

#include "core/schema.h"
#include "editor/edit.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/page_fields.h"
#include "mainwindow/pages.h"

FontSettings readFontSettings(Database &db) {
    const Row row = db.row("select PropFName, PropFSize, NonPropFName, NonPropFSize from FontDefaults");
    const FontSettings stored = {row["PropFName"].toString(), row["NonPropFName"].toString(), row["PropFSize"].toInt(),
                                 row["NonPropFSize"].toInt()};
    // Both sizes must be there, or all four values are passed over: with 12 and 0 stored, the
    // names are dropped too and both sizes become 11.
    if (stored.size > 0 && stored.monospaceSize > 0) return stored;
    // Until the user has saved his own, those of this computer
    const QFont monospace = QFontDatabase::systemFont(QFontDatabase::FixedFont);
    // QFontInfo gives the family that is really used, which can differ from the one asked for.
    return {QFontInfo(QFont()).family(), QFontInfo(monospace).family(), 11, 11};
}

namespace {

Fill read(KavettaM &w, int DBID) {
    if (DBID <= 0) return [] {};
    Database db(w.DBName);
    const Row other = db.row("select ReplaceMailFonts, ReplacementList from FontDefaults");
    // The database is read before this, and the values are copied into the function, which
    // outlives db and only fills the widgets.
    return [&w, fonts = readFontSettings(db), other] {
        const Ui_Kavetta &gui = w.KVGui;
        gui.cbxFontsPropFName->setCurrentText(fonts.family);
        gui.cbxFontsPropFSize->setCurrentText(QString::number(fonts.size));
        gui.cbxFontsNonPropFName->setCurrentText(fonts.monospace);
        gui.cbxFontsNonPropFSize->setCurrentText(QString::number(fonts.monospaceSize));
        gui.chkFontsReplaceMailFonts->setChecked(other["ReplaceMailFonts"] == "Y");
        // The stored list ends in a comma, so its last piece is empty and skipped. The order
        // stays, as replacements are applied one after the other.
        for (const QString &replacement : other["ReplacementList"].toString().split(','))
            if (!replacement.trimmed().isEmpty()) gui.cbxFontsReplacementList->addItem(replacement.trimmed());
    };
}

int save(KavettaM &w, int) {
    const Ui_Kavetta &gui = w.KVGui;
    const auto size = [](const QComboBox *box) {
        // Anything but a whole number becomes 0 here and fails the check below. That happens
        // before the database is opened, so nothing is stored.
        const int points = box->currentText().toInt();
        if (points < 4 || points > 72) throw Failure("A font size must be a whole number from 4 to 72.");
        return points;
    };
    QString replacements;
    for (int i = 0; i < gui.cbxFontsReplacementList->count(); ++i)
        replacements += gui.cbxFontsReplacementList->itemText(i) + ',';
    const Values fonts = {{"PropFName", gui.cbxFontsPropFName->currentText()},
                          {"PropFSize", size(gui.cbxFontsPropFSize)},
                          {"NonPropFName", gui.cbxFontsNonPropFName->currentText()},
                          {"NonPropFSize", size(gui.cbxFontsNonPropFSize)},
                          {"ReplaceMailFonts", gui.chkFontsReplaceMailFonts->isChecked() ? "Y" : "N"},
                          {"ReplacementList", replacements}};
    Database db(w.DBName);
    saveSettings(db, "FontDefaults", fonts);
    // Must come after saving, since it reads the fonts and replacements from the database again.
    Edit::useFontSettings(w);
    return TheSettings;
}

const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabFonts,
            .read = read,
            .save = save,
            .besides = {gui.cbxFontsTarget},
            .lists = {gui.cbxFontsReplacementList},
            .waiting = {gui.txtFontsSource},
            .table = "FontDefaults"};
});

}  // namespace

void KavettaM::on_btnFontsAddReplacement_clicked(bool) {
    const QString entry = KVGui.txtFontsSource->text() + " -> " + KVGui.cbxFontsTarget->currentText();
    if (entry.contains(',') || entry.count("->") > 1) return;  // the stored list is cut there
    setStored(KVGui.txtFontsSource);                           // it waits no more
    // The newest is applied first, and later entries see its result: "A -> B" above "B -> C" turns
    // A into C.
    KVGui.cbxFontsReplacementList->insertItem(0, entry);
    KVGui.cbxFontsReplacementList->setCurrentIndex(0);
}

void KavettaM::on_txtFontsSource_returnPressed() { on_btnFontsAddReplacement_clicked(); }

void KavettaM::on_btnFontsDelReplacement_clicked(bool) {
    KVGui.cbxFontsReplacementList->removeItem(KVGui.cbxFontsReplacementList->currentIndex());
}

void KavettaM::on_btnFontsSave_clicked(bool) { savePage(*this, KVGui.stabFonts); }
