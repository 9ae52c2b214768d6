/*
 * Fills the setup's pages from the database, makes the program go by what is stored, and stores
 * what the user changes there. The pages for the environment and the imports each register a
 * HoldsObject with their reading and saving methods, and their save buttons go through savePage.
 * Reading has two steps: the values are fetched from the database first, and the returned Fill
 * puts them into the fields. Saving the programs or the watched folder also calls trustSetting,
 * and judgePrograms and watchFolder ask isTrusted about the stored text. Before another clock is
 * stored, the appointment that is being written has to be saved.
 */
#include "program/settings.h"

#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QTimer>

#include "core/kinds.h"
#include "core/paths.h"
#include "core/schema.h"
#include "core/trust.h"
#include "core/zone.h"
#include "editor/edit.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/page_fields.h"
#include "mainwindow/pages.h"
#include "planning/time_page.h"
#include "transfer/import_files.h"
#include "transfer/outside_programs.h"
#include "transfer/watched_folder.h"
#include "tree/objects.h"

// Between an extension and its program in the list; stored, they are "extension,program;".
static const QString opensWith = " -> ";

// ".txt -> /usr/bin/edit" gives ".txt" and "/usr/bin/edit". The text has to contain the separator.
// addProgram refuses it inside either part, so the first one found is the right one.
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
static void judgePrograms(KavettaM &w, Database &db) {
    // The program of the first default relation counts as the desktop's own way, and a list that
    // names no other needs no further question.
    const QString usual = splitRelation(defaultPrograms().first()).second;
    QStringList others;
    for (const QString &relation : listedPrograms(db))
        if (const QString program = splitRelation(relation).second; program != usual)
            others << program.left(200).toHtmlEscaped();
    others.removeDuplicates();
    // The question is about the stored text as a whole, not about each program. It must be the
    // very text that saveEnvironment hands to trustSetting.
    w.ForeignPrograms =
        !others.isEmpty() && !isTrusted(db, "Programs", db.value("select OSAppFileExtRelation from OSEnv").toString());
    tell(w.KVGui.lblOSEnvForeign, w.ForeignPrograms ? GetMsgHTML(3453) + firstLines(others) : "");
}

static void tellZone(KavettaM &w, Database &db) {
    const Zone here = Zone::here(), used = Zone::of(db);
    // Without a stored place there is only an offset, so the abbreviation that holds at this
    // moment is shown in its stead.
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

static void watchFolder(KavettaM &w, Database &db) {
    QString folder = db.value("select WatchDir from ImportSettings").toString().trimmed();
    // The number of the message that says why the folder isn't watched, 0 for none. A folder that
    // is empty, temporary or gone is replaced by tmpDir() without a word. A refused one is
    // replaced, too, but the page tells why, and a refusal by refusalToWatch also comes up as a
    // message.
    int refusal = 0;
    if (folder.isEmpty() || isTempDir(folder) || !QFileInfo(folder).isDir())
        folder = tmpDir();
    else if (!isTrusted(db, "WatchDir", folder))
        refusal = 3452;
    else if ((refusal = refusalToWatch(folder, w.DBName)))
        messageHtml(w, "<b>" + folder.toHtmlEscaped() + "</b><br>" + GetMsgHTML(refusal));
    tell(w.KVGui.lblImportsNotWatched, refusal ? GetMsgHTML(refusal) : "");
    if (refusal) folder = tmpDir();
    // Ends with a separator in either case: "/home/in" becomes "/home/in/".
    w.WatchDir = folder.endsWith(QDir::separator()) ? folder : folder + QDir::separator();
}

void readSettings(KavettaM &w, Database &db) {
    const Ui_Kavetta &gui = w.KVGui;
    // Has to come first, since watchFolder selects from this table.
    createTable(db, "ImportSettings");
    gui.txtOSEnvTmpDir->setText(tmpDir());
    for (QWidget *page : {gui.stabSetupOSEnv, gui.stabSetupInvoices, gui.stabFonts, gui.stabImports})
        follow(w, page, TheSettings);
    judgePrograms(w, db);
    tellZone(w, db);
    Edit::useFontSettings(w);
    watchFolder(w, db);
}

// The page of the environment

// A place that is known gives the hours: guests read its name in an invitation, and their programs the hours.
static void setHoursOfPlace(const Ui_Kavetta &gui) {
    // A place that isn't known leaves the hours as they were typed.
    const auto minutes = Zone::minutesAt(gui.txtOSEnvTZLocation->text());
    if (!minutes) return;
    // Quotient and remainder both carry the sign: 330 minutes give 5 and 30, -210 give -3 and -30.
    gui.txtOSEnvTZHourOffset->setText(QString::number(*minutes / 60));
    gui.txtOSEnvTZMinuteOffset->setText(QString::number(*minutes % 60));
}

static Fill readEnvironment(KavettaM &w, int DBID) {
    if (DBID <= 0) return [] {};
    Database db(w.DBName);
    // The row and the programs are fetched now, while the database is open here, and are kept in
    // the captures. The Fill itself touches nothing but widgets.
    return [&gui = w.KVGui, stored = db.row("select * from OSEnv"), programs = listedPrograms(db)] {
        gui.txtOSEnvTZLocation->setText(stored["OSTZLocation"].toString());
        gui.txtOSEnvTZHourOffset->setText(stored["OSTZHourOffset"].toString());
        gui.txtOSEnvTZMinuteOffset->setText(stored["OSTZMinuteOffset"].toString());
        if (stored.isEmpty()) {  // appointments go by this computer's then
            gui.txtOSEnvTZLocation->setText(QTimeZone::systemTimeZoneId());
            setHoursOfPlace(gui);
        }
        gui.cbxOSEnvAppFileExtRelation->addItems(programs);
    };
}

// The hours of an appointment that is being written are those of the clock that its page shows. False when the user
// stays with it.
static bool saveHours(KavettaM &w) {
    // Zero or less means that no appointment is open there, and then nothing stands in the way.
    const int open = openObject(w.KVGui.stabTIMCreateEdit);
    return open <= 0 || saveFirst(w, {open});
}

// False when it can't be stored like that, which the user is told
static bool addProgram(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    QString extension = gui.txtOSEnvFileExt->text().trimmed(), program = gui.txtOSEnvAppToStart->text();
    // "txt" and ".txt" both become ".txt".
    if (!extension.startsWith('.')) extension.prepend('.');
    // The list and the stored text are split at these signs again, and nothing is escaped, so
    // neither part may contain one. The check comes before the list is touched.
    for (const QString &part : {extension, program})
        if (part.contains(',') || part.contains(';') || part.contains(opensWith)) return message(w, 9102), false;
    gui.cbxOSEnvAppFileExtRelation->addItem(extension + opensWith + program);
    // Making the entry the current one calls on_cbxOSEnvAppFileExtRelation_currentIndexChanged,
    // which marks both fields as stored. Otherwise hasTypedProgram would still see them as typed,
    // and saving would add the pair a second time.
    gui.cbxOSEnvAppFileExtRelation->setCurrentIndex(gui.cbxOSEnvAppFileExtRelation->count() - 1);
    return true;
}

// What was typed there waits for "Add", or for "Save".
static bool hasTypedProgram(const Ui_Kavetta &gui) {
    const QLineEdit *const fields[] = {gui.txtOSEnvFileExt, gui.txtOSEnvAppToStart};
    // One field that differs from its stored content is enough, but neither may be empty: an
    // extension without a program is not added.
    const auto isTyped = [](const QLineEdit *field) { return !(contentOf(field) == storedContent(field)); };
    const auto isEmpty = [](const QLineEdit *field) { return field->text().trimmed().isEmpty(); };
    return std::any_of(std::begin(fields), std::end(fields), isTyped) &&
           std::none_of(std::begin(fields), std::end(fields), isEmpty);
}

static int saveEnvironment(KavettaM &w, int) {
    const Ui_Kavetta &gui = w.KVGui;
    // Whatever may still refuse is asked before saveSettings, so a refusal stores nothing.
    if (hasTypedProgram(gui) && !addProgram(w)) return 0;
    // Before the zone is built from the fields, because a known place overrules the hours typed
    // beside it.
    setHoursOfPlace(gui);
    const Zone zone(gui.txtOSEnvTZLocation->text(), gui.txtOSEnvTZHourOffset->text().toInt(),
                    gui.txtOSEnvTZMinuteOffset->text().toInt());
    Database db(w.DBName);
    // Compared while the database still holds the old zone: the open appointment was written by
    // that clock and has to be saved under it.
    if (!zone.hasClockOf(Zone::of(db)) && !saveHours(w)) return 0;
    QComboBox *relations = gui.cbxOSEnvAppFileExtRelation;
    QString programs;
    // Turns the list into its stored form: ".txt -> /usr/bin/edit" becomes ".txt,/usr/bin/edit;".
    for (int i = 0; i < relations->count(); ++i) {
        const auto [extension, program] = splitRelation(relations->itemText(i));
        programs += extension + ',' + program + ';';
    }
    saveSettings(db, "OSEnv",
                 {{"OSTmpDir", gui.txtOSEnvTmpDir->text()},
                  {"OSTZLocation", gui.txtOSEnvTZLocation->text()},
                  {"OSTZHourOffset", gui.txtOSEnvTZHourOffset->text()},
                  {"OSTZMinuteOffset", gui.txtOSEnvTZMinuteOffset->text()},
                  {"OSAppFileExtRelation", programs}});
    // After storing and before judgePrograms, which reads the stored text back and asks isTrusted
    // about it. In another order the page would go on warning about programs just saved here.
    trustSetting(db, "Programs", programs);
    judgePrograms(w, db);
    tellZone(w, db);
    // The appointment on its page is read anew, which has to wait until this one is saved.
    QTimer::singleShot(0, &w, [&w] { guard(w, [&] { TIM::changeZone(w); }); });
    // With an empty list this is -1, which means no selection.
    relations->setCurrentIndex(relations->count() - 1);
    return TheSettings;
}

// readEnvironment doesn't fill the fields under "besides": readSettings sets the folder, and the
// other two only serve to add to the list of programs.
static const HoldsObject environment([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabSetupOSEnv,
            .read = readEnvironment,
            .save = saveEnvironment,
            .besides = {gui.txtOSEnvTmpDir, gui.txtOSEnvFileExt, gui.txtOSEnvAppToStart},
            .lists = {gui.cbxOSEnvAppFileExtRelation},
            .table = "OSEnv"};
});

void takeZoneOfComputer(KavettaM &w) {
    // Nothing is changed when the user stays with the open appointment.
    if (!databaseIsOpen(w) || !saveHours(w)) return;
    const QString place = QTimeZone::systemTimeZoneId();
    // When the place gives no offset, the computer's present one is used. It comes in seconds:
    // 19800 / 60 is 330 minutes, stored as 5 hours and 30 minutes.
    const int minutes = Zone::minutesAt(place).value_or(QDateTime::currentDateTime().offsetFromUtc() / 60);
    Database db(w.DBName);
    db.run("update OSEnv set OSTZLocation=:place, OSTZHourOffset=:hours, OSTZMinuteOffset=:minutes",
           {{"place", place}, {"hours", QString::number(minutes / 60)}, {"minutes", QString::number(minutes % 60)}});
    showAnew(w);
    tellZone(w, db);
    TIM::changeZone(w);
}

void KavettaM::on_btnOSEnvApply_clicked(bool) { savePage(*this, KVGui.stabSetupOSEnv); }

void KavettaM::on_cbxOSEnvAppFileExtRelation_currentIndexChanged(int) {
    const QString relation = KVGui.cbxOSEnvAppFileExtRelation->currentText();
    // The signal also comes when the list is cleared, with an empty text, and a text no longer
    // than the separator has no pair to show.
    if (!DBOpenWentFine || relation.size() <= opensWith.size()) return;
    const auto [extension, program] = splitRelation(relation);
    KVGui.txtOSEnvFileExt->setText(extension);
    KVGui.txtOSEnvAppToStart->setText(program);
    // Picking an entry is not typing. Without this mark hasTypedProgram would take the pair for a
    // new one.
    for (QLineEdit *field : {KVGui.txtOSEnvFileExt, KVGui.txtOSEnvAppToStart}) setStored(field);
}

void KavettaM::on_btnOSEnvAddAppFileExtRelation_clicked(bool) { addProgram(*this); }

void KavettaM::on_btnOSEnvDelAppFileExtRelation_clicked(bool) {
    // Without a selection the index is -1, which removeItem ignores. The stored list changes when
    // the page is saved.
    KVGui.cbxOSEnvAppFileExtRelation->removeItem(KVGui.cbxOSEnvAppFileExtRelation->currentIndex());
}

void KavettaM::on_btnOSEnvBrowseAppToStart_clicked(bool) {
    const QString program = QFileDialog::getOpenFileName(this, GetMsgText(2986), tmpDir(), "(*)");
    // A cancelled dialog gives an empty name, and the field keeps what it had.
    if (!program.isEmpty()) KVGui.txtOSEnvAppToStart->setText(program);
}

void KavettaM::on_btnOSEnvSetDefaultAppFileExt_clicked(bool) {
    // Replaces every entry of the list on the page; the stored one stays until the page is saved.
    KVGui.cbxOSEnvAppFileExtRelation->clear();
    KVGui.cbxOSEnvAppFileExtRelation->addItems(defaultPrograms());
}

// The page of the imports

static Fill readImports(KavettaM &w, int DBID) {
    if (DBID <= 0) return [] {};
    Database db(w.DBName);
    const QString folder = db.value("select WatchDir from ImportSettings").toString().trimmed();
    return [&gui = w.KVGui, rules = readImportRules(db), folder] {
        gui.chkImportsNotWithoutFileExtension->setChecked(rules.needsExtension);
        gui.spbxImportsMaxSize->setValue(rules.megabytes);
        gui.cbxImportsExclusionList->addItems(rules.excluded);
        // A stored folder that no longer exists is still shown by its name, though watchFolder
        // goes to tmpDir() in its place.
        gui.txtImportsWatchDir->setText(folder.isEmpty() || isTempDir(folder) ? tmpDir() : folder);
    };
}

static int saveImports(KavettaM &w, int) {
    const Ui_Kavetta &gui = w.KVGui;
    // Joined without a semicolon at the end: ".tmp" and ".bak" become ".tmp;.bak".
    QString exclusions;
    for (int i = 0; i < gui.cbxImportsExclusionList->count(); ++i)
        exclusions += gui.cbxImportsExclusionList->itemText(i) + ';';
    while (exclusions.endsWith(';')) exclusions.chop(1);
    const QString folder = gui.txtImportsWatchDir->text();
    if (folder.contains(' ')) return message(w, 2981), 0;
    // Only an existing folder outside the temporary one is put to refusalToWatch. For the others
    // watchFolder takes tmpDir() anyway, so they may be stored.
    const bool isChosen = QFileInfo(folder).isDir() && !isTempDir(folder);
    if (const int refusal = isChosen ? refusalToWatch(folder, w.DBName) : 0) return message(w, refusal), 0;
    Database db(w.DBName);
    saveSettings(db, "ImportSettings",
                 {{"NotWithoutFileExtension", gui.chkImportsNotWithoutFileExtension->isChecked() ? "Y" : "N"},
                  {"MaxSize", gui.spbxImportsMaxSize->value()},
                  {"ExclusionList", exclusions},
                  {"WatchDir", folder}});
    // Exactly the text that was stored, since watchFolder asks about that. w.WatchDir is left as
    // it is here; watchFolder sets it when readSettings runs.
    trustSetting(db, "WatchDir", folder);
    tell(gui.lblImportsNotWatched);
    message(w, 2982);
    return TheSettings;
}

// saveImports takes the exclusions from the list alone, so what stands in txtImportsExclude counts
// only after it has been added.
static const HoldsObject imports([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabImports,
            .read = readImports,
            .save = saveImports,
            .lists = {gui.cbxImportsExclusionList},
            .waiting = {gui.txtImportsExclude},
            .table = "ImportSettings"};
});

void KavettaM::on_btnImportsSave_clicked(bool) { savePage(*this, KVGui.stabImports); }

void KavettaM::on_btnImportsAddExclusion_clicked(bool) {
    KVGui.cbxImportsExclusionList->addItem(KVGui.txtImportsExclude->text());
    setStored(KVGui.txtImportsExclude);  // it waits no more
    KVGui.cbxImportsExclusionList->setCurrentIndex(KVGui.cbxImportsExclusionList->count() - 1);
}
void KavettaM::on_txtImportsExclude_returnPressed() { on_btnImportsAddExclusion_clicked(); }

void KavettaM::on_btnImportsDeleteExclusion_clicked(bool) {
    KVGui.cbxImportsExclusionList->removeItem(KVGui.cbxImportsExclusionList->currentIndex());
}
