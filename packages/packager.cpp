#include "packages/packager.h"

#include <QFile>
#include <QFileInfo>
#include <QScopeGuard>
#include <QToolTip>
#include <functional>

#include "core/belongings.h"
#include "core/formats.h"
#include "core/ids.h"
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
#include "transfer/merge_package.h"
#include "tree/navigate.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

const HoldsObject packager([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.tabPackager,
            .title = gui.txtPackagerName,
            .savesItself = PackageMngr::SavePackage,
            .clear = PackageMngr::CancelPackage,
            .lists = {gui.tvPackager},
            .closes = true};
});

const Opens packages({Entry::Package}, PackageMngr::GetPackage);

enum class Shows { Nothing, NewPackage, StoredPackage };

const char *const seenBefore = "seenBefore";

void arrange(KavettaM &w, Shows what) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.tvPackager->setProperty(seenBefore, QVariant());
    const bool open = what != Shows::Nothing, stored = what == Shows::StoredPackage;
    for (QWidget *widget : std::initializer_list<QWidget *>{gui.tvPackager, gui.btnPackagerSave})
        widget->setEnabled(open);
    for (QWidget *widget : std::initializer_list<QWidget *>{gui.txtPackagerName, gui.btnPackagerMerge})
        widget->setEnabled(stored);
    gui.tvKavetta->setDragDropMode(open ? QAbstractItemView::DragOnly : QAbstractItemView::DragDrop);
    gui.tvKavetta->setDefaultDropAction(open ? Qt::CopyAction : Qt::MoveAction);
}

void forgetPackageDB(KavettaM &w) {
    if (!w.PackageDB.isEmpty()) QFile::remove(std::exchange(w.PackageDB, {}));
}

void close(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    forgetPackageDB(w);
    arrange(w, Shows::Nothing);
    gui.txtPackagerName->clear();
    gui.lblTreeviewMode->setText(w.PreviewMode ? w.PreviewOnMsg : w.PreviewOffMsg);
}

QVector<Object> ownObjects(const QVector<PackageItem> &items) {
    QVector<Object> own;
    for (const PackageItem &item : items)
        if (!item.isReceived) own << Object{item.row.id, 0, item.row.type.toInt(), item.row.name};
    return own;
}

// What they can't do without, wherever it hangs
QVector<Object> neededBy(Database &db, const QVector<Object> &objects) {
    return belongingsOf(db, objects) + playedBy(db, objects);
}

// With all that they need; it comes below the first one that needs it.
QVector<PackageItem> complete(const Ui_Kavetta &gui, Database &db, const QVector<PackageItem> &items) {
    const QVector<Object> own = ownObjects(items);
    QHash<int, Object> missing;
    const QVector<Object> played = playedBy(db, own);
    for (const Object &object : played + belongingsOf(db, own + played)) missing[object.id] = object;
    for (const Object &object : own) missing.remove(object.id);
    for (const QVariant &id : gui.tvPackager->property(seenBefore).toList()) missing.remove(id.toInt());
    QVector<PackageItem> all;
    const std::function<void(const PackageItem &)> add = [&](const PackageItem &item) {
        all << item;
        if (missing.isEmpty() || item.isReceived) return;
        for (const Object &object : neededBy(db, ownObjects({item}))) {
            if (!missing.remove(object.id)) continue;
            const int level = item.row.level + 1;
            const QTreeWidgetItem *known = gui.tvKavetta->find(object.id);  // by its name and icon there
            add({known ? KVTree::TreeItemRecordFill(known, level)
                       : TreeRow{object.id, object.type, level, object.name, {}},
                 false});
        }
    };
    for (const PackageItem &item : items) add(item);
    return all;
}

// What the texts name and others won't find there
QStringList leftOut(KavettaM &w, Database &db, const QVector<PackageItem> &items) {
    const QVector<Object> own = ownObjects(items);
    QSet<int> packed;
    for (const Object &object : own) packed << object.id;
    QStringList names;
    QSet<int> named = namedBy(db, own);
    for (const Object &played : playedBy(db, own)) named << played.id;
    for (const int id : named - packed)
        if (const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, id)) names << item->text(0).toHtmlEscaped();
    std::sort(names.begin(), names.end(), goesBefore);
    return names;
}

}  // namespace

void PackageMngr::CreateNewPackage(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!databaseIsOpen(w) || !mayLeave(w, gui.tabPackager)) return;
    const auto name = prompt(w, GetMsgText(3087));
    if (!name) return;
    if (w.PreviewMode) w.TogglePreviewMode();  // it would cover what the user drags
    gui.lblTreeviewMode->setText(GetMsgHTML(3100));
    forgetPackageDB(w);
    gui.tvPackager->clear();
    gui.txtPackagerName->setText(*name);
    gui.txtPackagerName->setCursorPosition(0);
    arrange(w, Shows::NewPackage);
    showPage(w, gui.tabPackager);

    // The item marks its place, outside of whatever the user may pack. The object comes with the first save.
    Database db(w.DBName);
    const int DBID = SetIDToUse(db);
    QTreeWidgetItem *item = AddItemToTree(w, nullptr, DBID, *name, Entry::Package);
    item->setIcon(0, KVTree::icon("_Kavetta.png"));
    gui.tvKavetta->goTo(item);
    setOpenObject(gui.tabPackager, DBID);
}

void PackageMngr::GetPackage(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    showPage(w, gui.tabPackager);
    if (!mayLeave(w, gui.tabPackager)) return;
    Row stored;
    LongWork(w).run([&] {  // it can hold a thousand photos
        stored = Database(w.DBName).row(
            "select cast(binData as blob) as binData, binDisplayName from binObj where binID=:DBID limit 1",
            {{"DBID", DBID}});
    });
    if (stored.isEmpty()) return;
    const auto file = plainCopy(w, stored["binData"].toByteArray());
    if (!file) return;
    QVector<TreeRow> rows;
    try {
        LongWork(w).run([&] { rows = readPackage(*file); });
    } catch (const Failure &) {
        QFile::remove(*file);
        return message(w, 3098);
    }
    forgetPackageDB(w);
    w.PackageDB = *file;
    gui.tvPackager->show(rows);
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    gui.txtPackagerName->setText(item ? item->text(0) : stored["binDisplayName"].toString());
    arrange(w, Shows::StoredPackage);
    setOpenObject(gui.tabPackager, DBID);
}

void PackageMngr::CancelPackage(KavettaM &w) {
    close(w);
    QWidget *page = w.KVGui.tabPackager;
    int DBID = openObject(page);
    const bool isNew =
        DBID > 0 && !Database(w.DBName).value("select 1 from binObj where binID=:DBID", {{"DBID", DBID}}).isValid();
    if (isNew) KVTree::RemoveTreeItems(w, {std::exchange(DBID, 0)});
    setOpenObject(page, DBID);  // nothing is left to save
}

Object PackageMngr::store(KavettaM &w, const QVector<PackageItem> &items, const QString &name, const QString &password,
                          int before) {
    const qint64 size = sizeOf(items, w.DBName, w.PackageDB);
    if (size > GnuPG::largestValue) throw Failure(GetMsgHTML(3553), Failure::Html);
    const QString plain = CreateTempFile("_tmpKV_DBData_", "._kvpackage"), closed = plain + ".asc";
    const auto remove = qScopeGuard([&] {
        for (const QString &file : {plain, closed}) QFile::remove(file);
    });
    const auto sizeOfFile = [](const QString &file) { return double(QFileInfo(file).size()); };
    LongWork(w).run([&] { writePackage(plain, items, w.DBName, w.PackageDB); },
                    [&] { return qMin(1.0, sizeOfFile(plain) / double(size + 1)); });
    if (!Encrypt::EncryptForOthers(w, plain, password)) return {};

    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, before);
    const int parent = item && item->parent() ? itemId(item->parent()) : int(Root::New);
    Object package;
    const auto closeAndStore = [&] {
        fillFile(closed, Encrypt::mark);
        GnuPG::encryptFile(plain, closed, password, {packageRemark});
        QFile file(closed);
        uchar *bytes = file.open(QFile::ReadOnly) ? file.map(0, file.size()) : nullptr;  // it would fill the memory
        if (!bytes) throw Failure("The package could not be read: " + file.errorString() + '.');
        const QString now = timeStamp();
        Database db(w.DBName);
        package = db.transaction([&] {
            const Object package =
                addObject(db, parent, Entry::Package, name,
                          {{"binBelongsToID", Root::Images},
                           {"binOrgFileName", name},
                           {"binFormatType", GetFormatType("_kvpackage").FormatData},
                           {"binCrDate", now},
                           {"binModDate", now},
                           {"binSize", QFileInfo(plain).size()},
                           {"binData", QByteArray::fromRawData(reinterpret_cast<char *>(bytes), int(file.size()))}});
            if (db.hasTable("Tags"))
                db.run("update Tags set tagID=:new where tagID=:old", {{"new", package.id}, {"old", before}});
            removeObjects(db, {{before, 0, Entry::Package, name}});
            return package;
        });
    };
    const double atFirst = sizeOfFile(w.DBName), atLast = 2 * 1.36 * sizeOfFile(plain);  // it is written twice
    LongWork(w).run(closeAndStore, [&] {
        return qMin(1.0, (sizeOfFile(closed) + qMax(0.0, sizeOfFile(w.DBName) - atFirst)) / atLast);
    });
    return package;
}

void PackageMngr::SavePackage(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!databaseIsOpen(w)) return;
    if (!QFile::exists(templateFile())) return message(w, 3099);
    QVector<PackageItem> items = gui.tvPackager->contents();
    for (const Page &page : pages(w)) {  // what the user has just written goes along
        const auto isOnPage = [&](const PackageItem &item) {
            return !item.isReceived && item.row.id == openObject(page.widget);
        };
        if (std::any_of(items.begin(), items.end(), isOnPage) && !mayLeave(w, page.widget)) return;
    }
    const PausedTimers pause(w);
    const auto password =
        hasPassword(w.PasswdPublic) ? w.PasswdPublic : prompt(w, GetMsgHTML(9170), {}, {400, 100}, QLineEdit::Password);
    if (!password) return;
    if (password->isEmpty()) throw Failure("Without a password, anybody could read the package. It was not saved.");

    const QString entered = gui.txtPackagerName->text().trimmed(),
                  name = entered.isEmpty() ? "Kavetta package" : entered;
    const int before = openObject(gui.tabPackager);
    QStringList left;
    {
        Database db(w.DBName);
        items = complete(gui, db, items);
        left = leftOut(w, db, items);
    }
    const Object stored = store(w, items, name, *password, before);
    if (stored.id == 0) return;
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, before);
    if (item) {
        item->setText(0, name);
        item->setData(0, IdRole, stored.id);
    } else {
        item = showNew(w, stored, {});
    }
    item->setIcon(0, KVTree::icon("_Kavetta.png"));
    gui.tvKavetta->goTo(item);
    Navigate::Update(w, stored.id);
    close(w);
    gui.tvPackager->clear();
    setOpenObject(gui.tabPackager, itemId(item));
    const QString which = hasPassword(w.PasswdPublic) ? "your public password" : "the password";
    messageHtml(w, GetMsgHTML(9171).replace("_Password_", which).replace("_Title_", name.toHtmlEscaped()) +
                       (left.isEmpty() ? QString() : "<br><br>" + GetMsgHTML(4251) + firstLines(left)));
}

void PackageMngr::MergePackageIntoDB(KavettaM &w) {
    if (w.PackageDB.isEmpty() || !MergePackage(w, w.PackageDB)) return;
    close(w);
    w.KVGui.tvPackager->clear();
    setOpenObject(w.KVGui.tabPackager, 0);
    message(w, 3102);
}

void KavettaM::on_actionNewPackage_triggered(bool) { PackageMngr::CreateNewPackage(*this); }
void KavettaM::on_btnNewPackage_clicked(bool) { PackageMngr::CreateNewPackage(*this); }
void KavettaM::on_btnPackagerCancel_clicked(bool) { PackageMngr::CancelPackage(*this); }
void KavettaM::on_btnPackagerSave_clicked(bool) { PackageMngr::SavePackage(*this); }
void KavettaM::on_btnPackagerMerge_clicked(bool) { PackageMngr::MergePackageIntoDB(*this); }
void KavettaM::on_actionPackagerDeleteTreeItem_triggered(bool) {
    QVariantList seen;  // by the user: what he takes out doesn't come back with a text that shows it
    for (const Object &object : ownObjects(KVGui.tvPackager->contents())) seen << object.id;
    KVGui.tvPackager->setProperty(seenBefore, KVGui.tvPackager->property(seenBefore).toList() + seen);
    delete KVGui.tvPackager->currentItem();
}
