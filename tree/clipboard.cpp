// Cut, copy and paste of tree items. The window remembers the identifier of the item, which may be gone by the paste.
#include "core/kinds.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "tree/copy.h"
#include "tree/place.h"
#include "tree/tree.h"

static void remember(KavettaM &w, bool cut) {
    QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    if (!item) return;
    const TellsOnlyOne tells(w);
    QTreeWidgetItem *earlier = KVTree::TreeViewNodeSearchByID(w, w.CopySourceNode);
    if (earlier && w.CutInProgress) earlier->setDisabled(false);
    item->setDisabled(cut);
    w.CopySourceNode = itemId(item);
    w.CutInProgress = cut;
}

void KavettaM::on_actionCut_triggered(bool) { remember(*this, true); }
void KavettaM::on_actionCopy_triggered(bool) { remember(*this, false); }

void freeCutItem(KavettaM &w) {
    QTreeWidgetItem *item = w.CutInProgress ? KVTree::TreeViewNodeSearchByID(w, w.CopySourceNode) : nullptr;
    if (!item) return;
    item->setDisabled(false);
    w.CutInProgress = false;
    w.CopySourceNode = -1;
}

static void moveItem(KavettaM &w, QTreeWidgetItem *item, QTreeWidgetItem *target) {
    item->setDisabled(false);
    if (KVTree::isWithin(target, item)) return message(w, 2965);
    if (!item->parent()) return message(w, 2966);
    w.CutInProgress = false;  // the next paste makes a copy
    ObjectTree &tree = *w.KVGui.tvKavetta;
    const int DBID = itemId(item), place = itemId(target);
    const Kind &kind = kindOf(itemType(item));
    const bool mayBelong = itemType(target) == Entry::Email && !kind.data.isEmpty();
    const int copy = tree.staying(place, {DBID}).value(DBID), pasted = copy ? copy : DBID;
    if (!copy) {
        item->parent()->removeChild(item);
        target->addChild(item);
        target->setExpanded(true);
    }
    if (pasted == DBID) {
        if (!mayBelong) return;
        Database db(w.DBName);
        if (valueOf(db, kind, DBID, kind.owner) != place || !isLetter(db, place)) return;
    }
    // A letter is deleted with its attachments without a question: whoever takes the paste back must not mean it.
    w.PastedNode = pasted;
    tree.goTo(tree.find(pasted));
}

void KavettaM::on_actionPaste_triggered(bool) {
    ObjectTree &tree = *KVGui.tvKavetta;
    QTreeWidgetItem *target = tree.find(markedPlace(*this));
    if (!target) return;
    // The copy that was just pasted is marked, too. The next one goes beside it, unless the user has chosen it.
    if (itemId(target) == PastedNode && !tree.isChosen() && target->parent()) target = target->parent();
    QTreeWidgetItem *source = KVTree::TreeViewNodeSearchByID(*this, CopySourceNode);
    if (!source) return message(*this, 2964);
    if (CutInProgress) return moveItem(*this, source, target);
    const int type = itemType(source);
    if (type == Entry::Contact) return message(*this, 2967);
    if (type == Entry::TimeItem) return message(*this, 3119);
    const int below = source->childCount();  // before the copy may hang there, too
    const QString name = source->text(0);
    QTreeWidgetItem *copy = tree.find(CopyObject(*this, target, itemId(source), name, type));
    if (!copy) return;
    PastedNode = itemId(copy);
    tree.goTo(copy);
    // Whoever takes the copy for a whole one would delete the original. That of an invoice is a new one.
    if (const int missing = below - copy->childCount(); missing > 0 && type != Entry::Invoice)
        messageHtml(
            *this,
            GetMsgHTML(3760).replace("_Count_", QString::number(missing)).replace("_Title_", name.toHtmlEscaped()));
}
