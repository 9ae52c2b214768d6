// The window's commands for the tree, its history, search and tags
#include <QRegularExpression>

#include "core/kinds.h"
#include "core/names.h"
#include "core/readable_text.h"
#include "core/time_item.h"
#include "lang/texts.h"
#include "mainwindow/completion.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "mainwindow/web.h"
#include "tree/bookmarks.h"
#include "tree/navigate.h"
#include "tree/objects.h"
#include "tree/orphans.h"
#include "tree/removal.h"
#include "tree/search.h"
#include "tree/tags.h"
#include "tree/tree.h"

void KavettaM::on_actionScanDBForOrphans_triggered(bool) {
    if (DBOpenWentFine && ask(*this, 3120, "Kavetta scan DB")) DB::ScanDBForOrphans(*this);
}

void KavettaM::on_actionCollapseParent_triggered(bool) { KVTree::CollapseParent(*this); }
void KavettaM::on_actionCollapseAll_triggered(bool) { KVTree::CollapseAll(*this); }
void KavettaM::on_xbtnCollapseParent_clicked(bool) { KVTree::CollapseParent(*this); }
void KavettaM::on_xbtnCollapseAll_clicked(bool) { KVTree::CollapseAll(*this); }

void KavettaM::on_actionSortSubItems_triggered(bool) {
    if (QTreeWidgetItem *item = KVGui.tvKavetta->currentItem()) item->sortChildren(0, Qt::AscendingOrder);
}

void KavettaM::on_actionChangeIcon_triggered(bool) {
    if (DBOpenWentFine) KVTree::ChangeIcon(*this, "_ask_");
}

void KavettaM::on_actionChangeDataType_triggered(bool) {
    if (DBOpenWentFine) KVTree::ChangeDataType(*this);
}

void KavettaM::on_actionRemove_triggered(bool) { KVObject::DeleteObj(*this); }

// Names
void KVObject::Rename(KavettaM &w, int DBID, const QString &newName) {
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item) return;
    const QString name = named(cutName(newName));
    if (itemType(item) == Entry::Invoice) {
        item->setText(0, name);
        return message(w, 3133);
    }
    const Kind &kind = kindOf(itemType(item));
    Values names;
    for (const QString &column : kind.names) names << std::pair(column, name);
    QVector<Object> renamed = {{DBID, 0, 0, name}};
    w.Saves->waitUntilFree();
    // First: if it fails, the tree has the old name. A film is written with it, which takes a while.
    LongWork(w).run([&] {
        Database db(w.DBName);
        if (&kind == &kindOf(Entry::TimeItem))
            renamed += renameTimeItem(db, DBID, name);
        else
            db.update(kind.table, {kind.key, DBID}, names);
    });
    for (const Object &object : qAsConst(renamed))
        if ((item = KVTree::TreeViewNodeSearchByID(w, object.id))) item->setText(0, object.name);
    showAnew(w);
}

void KavettaM::RenameObj() {
    if (const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem())
        KVObject::Rename(*this, itemId(item), item->text(0));
}

static void askForName(KavettaM &w) {
    const QTreeWidgetItem *chosen = w.KVGui.tvKavetta->currentItem();
    if (!chosen) return;
    const int DBID = itemId(chosen);
    const auto name = prompt(w, GetMsgHTML(3157), chosen->text(0));
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!name || !item) return;
    w.KVGui.tvKavetta->setCurrentItem(item);
    KVObject::Rename(w, DBID, *name);
}
void KavettaM::on_actionRename_triggered(bool) { askForName(*this); }
void KavettaM::on_xbtnRenameTreeItem_clicked(bool) { askForName(*this); }

void KavettaM::on_xbtnWhereAmI_clicked(bool) {
    KVGui.tabMainL->show();
    KVTree::WhereAmI(*this);
}

void KavettaM::on_btnWhereAmI_clicked(bool) { on_xbtnWhereAmI_clicked(); }

// Bookmarks and history
void KavettaM::on_actionCopyToBookmark_triggered(bool) { BookmarkMngr::CreateTreeItemBookmark(*this); }
void KavettaM::on_xbtnCopyToBookmark_clicked(bool) { BookmarkMngr::CreateTreeItemBookmark(*this); }
void KavettaM::on_actionWebBookmark_triggered(bool) { BookmarkMngr::CreateWebBookmark(*this); }
void KavettaM::on_btnNavBack_clicked(bool) { Navigate::Back(*this); }
void KavettaM::on_btnNavForward_clicked(bool) { Navigate::Forward(*this); }

static void showRecent(KavettaM &w, const QAction *action) { Navigate::ShowObject(w, action->whatsThis().toInt()); }
void KavettaM::on_actionRecent1_triggered(bool) { showRecent(*this, KVGui.actionRecent1); }
void KavettaM::on_actionRecent2_triggered(bool) { showRecent(*this, KVGui.actionRecent2); }
void KavettaM::on_actionRecent3_triggered(bool) { showRecent(*this, KVGui.actionRecent3); }
void KavettaM::on_actionRecent4_triggered(bool) { showRecent(*this, KVGui.actionRecent4); }
void KavettaM::on_actionRecent5_triggered(bool) { showRecent(*this, KVGui.actionRecent5); }
void KavettaM::on_actionRecent6_triggered(bool) { showRecent(*this, KVGui.actionRecent6); }
void KavettaM::on_actionRecent7_triggered(bool) { showRecent(*this, KVGui.actionRecent7); }
void KavettaM::on_actionRecent8_triggered(bool) { showRecent(*this, KVGui.actionRecent8); }
void KavettaM::on_actionRecent9_triggered(bool) { showRecent(*this, KVGui.actionRecent9); }
void KavettaM::on_actionRecent10_triggered(bool) { showRecent(*this, KVGui.actionRecent10); }
void KavettaM::on_actionRecent11_triggered(bool) { showRecent(*this, KVGui.actionRecent11); }
void KavettaM::on_actionRecent12_triggered(bool) { showRecent(*this, KVGui.actionRecent12); }

// Tags
void KavettaM::on_actionAddOrChangeTags_triggered(bool) { TagMngr::GetTags(*this); }
void KavettaM::on_xbtnAddOrChangeTags_clicked(bool) { TagMngr::GetTags(*this); }
void KavettaM::on_txtTagMngrTag_returnPressed() { TagMngr::AddTag(*this); }
void KavettaM::on_btnTagMngrAddTag_clicked(bool) { TagMngr::AddTag(*this); }
void KavettaM::on_btnTagMngrDeleteTag_clicked(bool) {
    KVGui.cbxTagMngrTags->removeItem(KVGui.cbxTagMngrTags->currentIndex());
}
void KavettaM::on_btnTagMngrSave_clicked(bool) { TagMngr::Save(*this); }
void KavettaM::on_cbxTagMngrTags_activated(int) {}  // choosing a word changes nothing

// Search in the database
void KavettaM::on_btnSearchFor_clicked(bool) {
    KVGui.tabMainL->show();
    KVGui.tabMainL->setCurrentWidget(KVGui.tabSearchView);
    KVSearch::SearchFor(*this);
}

void KavettaM::on_txtSearchFor_returnPressed() {
    if (picksOffered(KVGui.txtSearchFor)) return;
    QString text = KVGui.txtSearchFor->text();
    const int tag = text.indexOf("->/:");  // of an offered tag: the word, this mark, the object
    if (text.size() > 2) {
        if (text.startsWith("www.", Qt::CaseInsensitive))
            return showOnWebPage(*this, QUrl("http://" + text), Whose::Users);
        if (QUrl(text).scheme().startsWith("http")) return showOnWebPage(*this, QUrl(text), Whose::Users);
        static const QRegularExpression device("^(localhost|\\d+(\\.\\d+){3})[:/]\\S*$",
                                               QRegularExpression::CaseInsensitiveOption);
        if (device.match(text).hasMatch()) return showOnWebPage(*this, QUrl("http://" + text), Whose::Users);
        if (tag > 0) {
            KVGui.txtSearchFor->clear();
            return Navigate::ShowObject(*this, text.mid(text.lastIndexOf("->/:") + 4).toInt());
        }
        if (text.startsWith("ws:", Qt::CaseInsensitive)) {
            const QByteArray query = QUrl::toPercentEncoding(text.remove("ws:"), " ").replace(' ', '+');
            return showOnWebPage(*this, QUrl::fromEncoded("https://www.google.com/search?q=" + query), Whose::Users);
        }
    }
    on_btnSearchFor_clicked();
}

void KavettaM::on_txtSearchResults_returnPressed() {
    QListWidget &results = *KVGui.lstSearchFor;
    for (int row = results.currentRow() + 1; row < results.count(); ++row)
        if (isWordIn(results.item(row)->text(), KVGui.txtSearchResults->text())) return results.setCurrentRow(row);
}
