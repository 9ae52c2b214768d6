#include "tree/tree.h"

#include <QBuffer>
#include <QFileDialog>
#include <QScopeGuard>
#include <QSqlQuery>
#include <array>

#include "core/binaries.h"
#include "core/formats.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "core/schema.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "tree/removal.h"

static const Qt::ItemFlags rootFlags = Qt::ItemIsSelectable | Qt::ItemIsDropEnabled | Qt::ItemIsEnabled;
static const Qt::ItemFlags objectFlags = rootFlags | Qt::ItemIsDragEnabled;

JournalOff::JournalOff(KavettaM &w) : w(w), before(w.flgAddToTreeviewLog) { w.flgAddToTreeviewLog = false; }
JournalOff::~JournalOff() { w.flgAddToTreeviewLog = before; }

QTreeWidgetItem *AddItemToTree(KavettaM &w, QTreeWidgetItem *tvParentNode, int DBID, const QString &DisplayName,
                               int EntryType) {
    if (DBID <= 0) return nullptr;
    const QString name = DisplayName.isNull() ? "RenameOrRemoveMe" : DisplayName;
    ObjectTree &tree = *w.KVGui.tvKavetta;
    if (!tvParentNode) tvParentNode = KVTree::TreeViewNodeSearchByID(w, Root::New);
    if (!tvParentNode) tvParentNode = tree.invisibleRootItem();
    const TreeAddition addition = {itemId(tvParentNode), DBID, name, EntryType};
    if (w.RecvMailStatTimer.isActive()) w.AddToTreeDelayed << addition;
    auto *item = new TreeItem(tree, DBID, EntryType, name);
    item->setFlags(objectFlags);
    tvParentNode->addChild(item);
    if (w.flgAddToTreeviewLog) {
        Database db(w.DBName);
        journal(db, addition);
    }
    return item;
}

// The columns' names and types are those of stored journals, whatever they hold.
void journal(Database &db, const TreeAddition &added) {
    db.insert("TreeviewLog", {added.ParentID, added.DBID, added.DisplayName, added.EntryType});
}

int AddFileToTree(KavettaM &w, int parent, const QString &name, const QByteArray &data, const QString &IconFile) {
    const Format format = GetFormatType(name);
    Database db(w.DBName);
    const int DBID = int(SaveBinData(db, name, tmpDir() + name, format.EntryType, format.FormatData, data));
    ObjectTree *tree = w.KVGui.tvKavetta;
    tree->setCurrentItem(AddItemToTree(w, KVTree::TreeViewNodeSearchByID(w, parent), DBID, name, format.EntryType));
    KVTree::ChangeIcon(w, IconFile);
    return DBID;
}

void DB::ReadInTreeWidget(KavettaM &w) {
    if (w.RecvMailStatTimer.isActive()) return;
    struct Stored {
        int id;
        QVariant type;
        int level;
        QString name;
        QIcon icon;
    };
    QVector<Stored> rows;
    QHash<QByteArray, QIcon> icons;  // thousands of items share a few
    Database(w.DBName).each("select * from TreeItems", {}, [&](const QSqlQuery &row) {
        const QByteArray image = row.value(7).toByteArray();
        auto icon = icons.constFind(image);
        if (icon == icons.cend()) {
            QPixmap pixmap;
            pixmap.loadFromData(image);
            icon = icons.insert(image, pixmap.isNull() ? QIcon() : QIcon(pixmap));
        }
        rows << Stored{row.value(0).toInt(), row.value(1), row.value(3).toInt(), row.value(5).toString(), *icon};
    });

    ObjectTree &tree = *w.KVGui.tvKavetta;
    tree.clear();
    tree.setColumnCount(1);
    QList<QTreeWidgetItem *> top;
    constexpr int deepest = 31;
    std::array<QTreeWidgetItem *, deepest + 1> last = {};  // the latest item of each level
    for (const Stored &row : rows) {
        auto *item = new TreeItem(tree, row.id, row.type, row.name);
        if (!row.icon.isNull()) item->setIcon(0, row.icon);
        int level = qBound(0, row.level, deepest);
        while (level > 0 && !last[level - 1]) --level;
        if (row.id <= Root::New)
            item->setFlags(rootFlags);
        else if (level > 0)
            item->setFlags(objectFlags);
        if (level > 0)
            last[level - 1]->addChild(item);
        else
            top << item;
        last[level] = item;
    }
    tree.addTopLevelItems(top);  // with all that hangs below them at once, which is much faster
    w.TreeReadFrom = w.DBName;
}

void KVTree::SaveTreeWidget(KavettaM &w) {
    if (w.RecvMailStatTimer.isActive() || w.TreeReadFrom != w.DBName) return;
    ObjectTree &tree = *w.KVGui.tvKavetta;
    QProgressBar &progress = *w.KVGui.pbarKavetta;
    const auto restore = qScopeGuard([&] {
        tree.setUpdatesEnabled(true);
        progress.hide();
    });
    tree.setUpdatesEnabled(false);
    tree.collapseAll();
    const QVector<Walked> items = TravelDownRootTree(tree);
    progress.setRange(0, items.size());
    progress.show();

    Database db(w.DBName);
    db.transaction([&] {
        db.run("delete from TreeItems");
        db.insertAll("TreeItems", items.size(), [&](int i) {
            if (i % 1000 == 0) progress.setValue(i);
            return TreeItemRecordFill(items[i].item, items[i].level);
        });
        if (db.hasTable("TreeviewLog")) db.run("delete from TreeviewLog");
    });
}

void KVTree::CheckTreeviewLog(KavettaM &w) {
    QVector<Row> journal;
    {
        Database db(w.DBName);
        createTable(db, "TreeviewLog");
        journal = db.rows("select * from TreeviewLog");
    }
    const JournalOff off(w);
    QTreeWidgetItem *restored = nullptr;
    for (const Row &row : journal) {
        const int DBID = row[1].toInt();
        if (DBID < 0) w.DBIDsRemovedFromDB << row[0].toInt();
        if (TreeViewNodeSearchByID(w, DBID)) continue;  // an addition during a mail run is journalled twice
        QTreeWidgetItem *item = AddItemToTree(w, TreeViewNodeSearchByID(w, row[0].toInt()), DBID,
                                              row[2].toString() + " (restored)", row[3].toInt());
        if (!item) continue;
        item->setIcon(0, icon("_red.png"));
        restored = item;
    }
    RemoveTreeItems(w);
    if (!restored) return;
    w.KVGui.tvKavetta->setCurrentItem(restored);
    message(w, 3042);
}

void KVTree::ReloadAfterMailRun(KavettaM &w) {
    QVector<QIcon> icons;
    for (const TreeAddition &addition : w.AddToTreeDelayed) {
        const QTreeWidgetItem *item = TreeViewNodeSearchByID(w, addition.DBID);
        icons << (item ? item->icon(0) : QIcon());
    }
    DB::ReadInTreeWidget(w);
    const auto additions = std::exchange(w.AddToTreeDelayed, {});
    for (int i = 0; i < additions.size(); ++i) {
        const TreeAddition &added = additions[i];
        if (w.RemovedDuringMailRun.contains(added.DBID)) continue;
        QTreeWidgetItem *parent = TreeViewNodeSearchByID(w, added.ParentID);
        if (QTreeWidgetItem *item = AddItemToTree(w, parent, added.DBID, added.DisplayName, added.EntryType))
            item->setIcon(0, icons[i]);
    }
    w.DBIDsRemovedFromDB += std::exchange(w.RemovedDuringMailRun, {});
    RemoveTreeItems(w);
}

QVector<KVTree::Walked> KVTree::TravelDownRootTree(const QTreeWidget &tree) {
    QVector<Walked> found;
    for (int i = 0; i < tree.topLevelItemCount(); ++i) {
        found << Walked{tree.topLevelItem(i), 0};
        TravelDownChildTree(tree.topLevelItem(i), 0, found);
    }
    return found;
}

void KVTree::TravelDownChildTree(QTreeWidgetItem *item, int level, QVector<Walked> &found) {
    for (int i = 0; i < item->childCount(); ++i) {
        found << Walked{item->child(i), level + 1};
        TravelDownChildTree(item->child(i), level + 1, found);
    }
}

// As PNG, encoded once for all items that share it; an empty text for none.
static QVariant imageOf(const QIcon &icon) {
    if (icon.isNull()) return "";
    static QHash<qint64, QByteArray> encoded;
    if (encoded.size() > 1000) encoded.clear();
    QByteArray &png = encoded[icon.cacheKey()];
    if (png.isEmpty()) {
        QImage image = icon.pixmap(22, 22).toImage();
        if (image.width() > 22 || image.height() > 22)  // of a screen with small pixels
            image = image.scaled(22, 22, Qt::KeepAspectRatio, Qt::SmoothTransformation);
        QBuffer buffer(&png);
        image.save(&buffer, "PNG");
    }
    return png;
}

Row KVTree::TreeItemRecordFill(const QTreeWidgetItem *item, int level) {
    const QTreeWidgetItem *parent = level > 0 ? item->parent() : nullptr;
    return {
        item->data(0, IdRole), item->data(0, TypeRole), parent ? parent->data(0, IdRole) : 0, level,
        qMax(0, level - 1),    item->text(0),           parent ? parent->text(0) : "root",    imageOf(item->icon(0))};
}

QTreeWidgetItem *KVTree::TreeViewNodeSearchByID(KavettaM &w, int DBID) { return w.KVGui.tvKavetta->find(DBID); }

QTreeWidgetItem *KVTree::TreeViewNodeSearchByText(KavettaM &w, const QString &text) {
    for (QTreeWidgetItem *item : w.KVGui.tvKavetta->items())
        if (item->text(0) == text) return item;
    return nullptr;
}

static QString iconFolder() { return GetKavettaPath() + "images/treeview/"; }

QIcon KVTree::icon(const QString &IconFile) {
    static QHash<QString, QIcon> icons;  // one for all items, so that it is stored and drawn fast
    QIcon &icon = icons[IconFile];
    if (icon.isNull()) {
        const QPixmap pixmap(iconFolder() + IconFile);
        if (!pixmap.isNull()) icon = pixmap;
    }
    return icon;
}

QString KVTree::iconOfFile(const QString &name) {
    static const std::pair<const char *, const char *> icons[] = {
        {".aac", "_media-audio.png"},  {".doc", "_msword.png"},      {".flac", "_media-audio.png"},
        {".gif", "_images.png"},       {".jpg", "_images.png"},      {".mp3", "_media-audio.png"},
        {".mv4", "_media-video.png"},  {".mva", "_media-video.png"}, {".mp4", "_media-video.png"},
        {".mov", "_media-video.png"},  {".odt", "_msword.png"},      {".ods", "_msexcel.png"},
        {".ogg", "_media-audio.png"},  {".pdf", "_pdf.png"},         {".png", "_images.png"},
        {".ppt", "_mspowerpoint.png"}, {".tif", "_images.png"},      {".vcf", "_contact.png"},
        {".xls", "_msexcel.png"},      {".zip", "_archive.png"},     {"._kvpackage", "_archive.png"},
    };
    for (const auto &[part, icon] : icons)
        if (name.contains(part, Qt::CaseInsensitive)) return icon;
    return {};
}

void KVTree::ChangeIcon(KavettaM &w, const QString &IconFile) {
    if (!IconFile.contains("_ask_")) {
        if (QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem()) item->setIcon(0, icon(IconFile));
        return;
    }
    QFileDialog dialog(&w, {}, iconFolder(), "Images (*.png)");
    dialog.setFileMode(QFileDialog::ExistingFile);
    if (dialog.exec() != QDialog::Accepted || dialog.selectedFiles().isEmpty()) return;
    const QPixmap pixmap(dialog.selectedFiles().first());
    if (QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem())
        item->setIcon(0, pixmap.isNull() ? QIcon() : QIcon(pixmap));
}

void KVTree::WhereAmI(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const QWidget *page = gui.tabMainR->currentWidget();
    if (page == gui.tabEmail) page = gui.stabEmail->currentWidget();
    if (page == gui.tabDocs) page = gui.stabDocs->currentWidget();
    if (page == gui.tabMultiMedia) page = gui.stabMultiMedia->currentWidget();
    if (page == gui.tabTIM) page = gui.stabTIM->currentWidget();
    if (page == gui.tabInvoices) page = gui.stabInvoices;
    const int DBID = page ? openObject(page) : -1;
    if (DBID <= Root::New) return;
    QTreeWidgetItem *item = TreeViewNodeSearchByID(w, DBID);
    if (!item) return;
    gui.tabMainL->setCurrentWidget(gui.tabTreeView);
    gui.tvKavetta->setCurrentItem(item);
    gui.tvKavetta->scrollToItem(item);
}

void KVTree::CollapseParent(KavettaM &w) {
    QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    if (!item || !item->parent()) return;
    item->parent()->setExpanded(false);
    w.KVGui.tvKavetta->setCurrentItem(item->parent());
}

void KVTree::CollapseAll(KavettaM &w) { w.KVGui.tvKavetta->collapseAll(); }
