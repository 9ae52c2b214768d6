#include "packages/packager.h"

#include <QFile>
#include <QScopeGuard>
#include <functional>

#include "core/formats.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/package_file.h"
#include "core/paths.h"
#include "core/schema.h"
#include "encryption/encryption.h"
#include "encryption/gnupg.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "transfer/merge_package.h"
#include "tree/navigate.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

const Opens packages({Entry::Package}, PackageMngr::GetPackage, Opens::nothing);

const char *const seenBefore = "seenBefore", *const unnamed = "Kavetta package";

enum class Shows { Nothing, NewPackage, StoredPackage };

void arrange(KavettaM &w, Shows what, bool isReceived = false) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.tvPackager->setProperty(seenBefore, QVariant());
    gui.btnPackagerSave->setEnabled(what != Shows::Nothing);
    gui.btnPackagerMerge->setEnabled(what == Shows::StoredPackage);
    gui.txtPackagerName->setEnabled(what == Shows::StoredPackage);
    gui.lblTreeviewMode->setText(what == Shows::NewPackage ? GetMsgHTML(3100)
                                 : w.PreviewMode           ? w.PreviewOnMsg
                                                           : w.PreviewOffMsg);
    if (!w.PackageDB.isEmpty()) QFile::remove(std::exchange(w.PackageDB, {}));
    const QPushButton *next = isReceived ? gui.btnPackagerMerge : gui.btnPackagerSave;
    for (QPushButton *button : {gui.btnPackagerSave, gui.btnPackagerMerge}) {
        button->setProperty("role", button == next ? "primary" : "");
        button->style()->unpolish(button);
        button->style()->polish(button);
    }
}

Fill read(KavettaM &w, int DBID) {
    if (DBID == 0) return [&w] { arrange(w, Shows::Nothing); };
    Row stored;
    LongWork(w).run([&] {  // it can hold a thousand photos
        stored = Database(w.DBName).row(
            "select cast(binData as blob) as binData, binDisplayName, binSize from binObj where binID=:DBID limit 1",
            {{"DBID", DBID}});
    });
    if (stored.isEmpty()) throw Failure("This package is no longer in the database.");
    const QString name = stored["binDisplayName"].toString();
    const QByteArray package = stored["binData"].toByteArray();
    const bool isReceived = stored["binSize"].toInt() == package.size();  // as large as it came
    if (package.isEmpty())
        return [&w, name] {
            arrange(w, Shows::NewPackage);
            w.KVGui.txtPackagerName->setText(name);
        };
    const auto file = PackageMngr::plainCopy(w, package);
    if (!file) return {};
    const auto remove = [](QString *file) {
        if (!file->isEmpty()) QFile::remove(*file);
        delete file;
    };
    const std::shared_ptr<QString> copy(new QString(*file), remove);  // nobody else has it before it is shown
    QVector<TreeRow> rows;
    LongWork(w).run([&] { rows = readPackage(*copy); });
    return [&w, name, copy, rows, isReceived] {
        arrange(w, Shows::StoredPackage, isReceived);
        w.PackageDB = std::exchange(*copy, {});
        w.KVGui.tvPackager->show(rows);
        w.KVGui.txtPackagerName->setText(name);
    };
}

// One that was begun and never saved holds nothing, and nobody looks for it.
void forgetBegun(KavettaM &w, int DBID) {
    const Row begun =
        Database(w.DBName).row("select binDisplayName from binObj where binID=:DBID and binSize=0", {{"DBID", DBID}});
    if (!begun.isEmpty()) KVObject::Remove(w, {{DBID, 0, Entry::Package, begun[0].toString()}});
}

// What is on the page, with the last words that were written there.
std::optional<QVector<PackageItem>> itemsOnPage(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const QVector<PackageItem> items = gui.tvPackager->contents();
    QSet<int> own;
    for (const Object &object : PackageMngr::ownObjects(items)) own << object.id;
    if (!saveFirst(w, own)) return {};
    Database db(w.DBName);
    return PackageMngr::complete(w, db, items, gui.tvPackager->property(seenBefore).toList());
}

int save(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!QFile::exists(templateFile())) return message(w, 3099), 0;
    const auto items = itemsOnPage(w);
    if (!items) return 0;
    const PausedTimers pause(w);
    const auto password =
        hasPassword(w.PasswdPublic) ? w.PasswdPublic : prompt(w, GetMsgHTML(9170), {}, {400, 100}, QLineEdit::Password);
    if (!password) return 0;
    if (password->isEmpty()) throw Failure("Without a password, anybody could read the package. It was not saved.");

    if (gui.txtPackagerName->text().trimmed().isEmpty()) gui.txtPackagerName->setText(unnamed);
    const QString name = gui.txtPackagerName->text().trimmed();
    if (!PackageMngr::store(w, *items, {DBID, 0, Entry::Package, name}, *password)) return 0;
    if (QTreeWidgetItem *item = gui.tvKavetta->find(DBID)) {
        item->setText(0, name);
        gui.tvKavetta->goTo(item);
    }
    if (items->isEmpty()) return message(w, 4745), DBID;
    Database db(w.DBName);
    const QStringList left = PackageMngr::leftOut(w, db, *items), closed = PackageMngr::closedPlaylists(db, *items);
    const QString which = hasPassword(w.PasswdPublic) ? "your public password" : "the password";
    messageHtml(w, GetMsgHTML(9171).replace("_Password_", which).replace("_Title_", name.toHtmlEscaped()) +
                       (left.isEmpty() ? QString() : "<br><br>" + GetMsgHTML(4251) + firstLines(left)) +
                       aboutFiles(GetMsgHTML(4744), closed));
    return DBID;
}

const HoldsObject packager([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.tabPackager,
            .title = gui.txtPackagerName,
            .read = read,
            .save = save,
            .lists = {gui.tvPackager},
            .type = Entry::Package};
});

}  // namespace

Object PackageMngr::begin(KavettaM &w, const QString &name) {
    const QString now = timeStamp();
    Database db(w.DBName);
    const Object package = addObject(db, Root::New, Entry::Package, name.trimmed().isEmpty() ? unnamed : name,
                                     {{"binBelongsToID", Root::Images},
                                      {"binFormatType", GetFormatType("_kvpackage").FormatData},
                                      {"binCrDate", now},
                                      {"binModDate", now}});
    showMade(w, package, "_Kavetta.png");  // outside of whatever the user may pack
    return package;
}

void PackageMngr::CreateNewPackage(KavettaM &w) {
    const ObjectTree::ComesBack back(*w.KVGui.tvKavetta);  // to what is dragged out of the tree next
    const int before = openObject(w.KVGui.tabPackager);
    const auto make = [&](const QString &name) {
        if (w.PreviewMode) w.TogglePreviewMode();  // it would cover what the user drags
        return begin(w, name);
    };
    if (turnToNew(
            w, w.KVGui.tabPackager, [&] { return prompt(w, GetMsgText(3087)); }, make))
        forgetBegun(w, before);
}

void PackageMngr::GetPackage(KavettaM &w, int DBID) {
    const int before = openObject(w.KVGui.tabPackager);
    if (turnTo(w, w.KVGui.tabPackager, DBID) && before != DBID) forgetBegun(w, before);
}

void PackageMngr::CancelPackage(KavettaM &w) {
    const int DBID = openObject(w.KVGui.tabPackager);
    if (DBID < 0) return;
    closePages(w, {DBID});
    forgetBegun(w, DBID);
}

void PackageMngr::SavePackage(KavettaM &w) {
    const bool isEmpty = w.KVGui.tvPackager->topLevelItemCount() == 0;  // the user goes on then
    // Now, as it may ask for a password
    if (w.Saves->saveNow(w.KVGui.tabPackager) && !isEmpty) turnTo(w, w.KVGui.tabPackager, 0);
}

void PackageMngr::MergePackageIntoDB(KavettaM &w) {
    if (w.PackageDB.isEmpty()) return;
    QString changed;  // as the list is now
    const auto remove = qScopeGuard([&] {
        if (!changed.isEmpty()) QFile::remove(changed);
    });
    if (isChanged(w, w.KVGui.tabPackager)) {
        const auto items = itemsOnPage(w);
        if (!items) return;
        const PausedTimers pause(w);
        changed = CreateTempFile("_tmpKV_DBData_", "._kvpackage");
        PackageMngr::writePlain(w, changed, *items, sizeOf(*items, w.DBName, w.PackageDB));
    }
    if (!MergePackage(w, changed.isEmpty() ? w.PackageDB : changed)) return;
    closePages(w, {openObject(w.KVGui.tabPackager)});
    message(w, 3102);
}

void KavettaM::on_actionNewPackage_triggered(bool) { PackageMngr::CreateNewPackage(*this); }
void KavettaM::on_btnNewPackage_clicked(bool) { PackageMngr::CreateNewPackage(*this); }
void KavettaM::on_btnPackagerCancel_clicked(bool) { PackageMngr::CancelPackage(*this); }
void KavettaM::on_btnPackagerSave_clicked(bool) { PackageMngr::SavePackage(*this); }
void KavettaM::on_btnPackagerMerge_clicked(bool) { PackageMngr::MergePackageIntoDB(*this); }
void KavettaM::on_actionPackagerDeleteTreeItem_triggered(bool) {
    QVariantList seen;  // by the user: what he takes out doesn't come back with a text that shows it
    for (const Object &object : PackageMngr::ownObjects(KVGui.tvPackager->contents())) seen << object.id;
    KVGui.tvPackager->setProperty(seenBefore, KVGui.tvPackager->property(seenBefore).toList() + seen);
    delete KVGui.tvPackager->currentItem();
}
