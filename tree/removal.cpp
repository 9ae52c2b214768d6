#include "tree/removal.h"

#include <QClipboard>
#include <QGuiApplication>
#include <atomic>

#include "core/belongings.h"
#include "core/copied_text.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/references.h"
#include "core/time_item.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "tree/objects.h"
#include "tree/tags.h"
#include "tree/tree.h"

// What hangs in a branch without being removed itself must not leave the tree unseen.
static void rescue(QTreeWidgetItem *branch, const QSet<int> &removed, QList<QTreeWidgetItem *> &rescued) {
    for (int i = branch->childCount() - 1; i >= 0; --i)
        if (removed.contains(itemId(branch->child(i))))
            rescue(branch->child(i), removed, rescued);
        else
            rescued.prepend(branch->takeChild(i));
}

void KVTree::RemoveTreeItems(KavettaM &w, const QSet<int> &removed) {
    for (int DBID : removed) {
        while (QTreeWidgetItem *item = TreeViewNodeSearchByID(w, DBID)) {
            // A whole branch at once is much faster than item by item.
            for (QTreeWidgetItem *above = item->parent(); above && removed.contains(itemId(above));)
                item = std::exchange(above, above->parent());
            QTreeWidgetItem *parent = item->parent() ? item->parent() : w.KVGui.tvKavetta->invisibleRootItem();
            QList<QTreeWidgetItem *> rescued;
            rescue(item, removed, rescued);
            if (!rescued.isEmpty()) parent->insertChildren(parent->indexOfChild(item), rescued);
            delete item;
        }
    }
}

void KVObject::Remove(KavettaM &w, const QVector<Object> &objects) {
    QSet<int> going, types;
    for (const Object &object : objects) {
        going << object.id;
        types << object.type;
    }
    const auto newOwner = [&](int id) {
        const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, id);
        if (!item || !item->parent()) return 0;
        for (const QTreeWidgetItem *above = item; above; above = above->parent())
            if (going.contains(itemId(above))) return 0;
        return itemId(item->parent());
    };
    {
        Database db(w.DBName);
        going = removeObjects(db, objects, newOwner);
    }
    KVTree::RemoveTreeItems(w, going);
    TagMngr::ReadInTags(w);
    w.KVGui.lstSearchFor->clear();
    showPicturesAnew(w, going);  // undoing brings one back into a text, which can't store it
    fillAgain(w, types);
}

static QString nameOf(const QString &name) { return named(name).toHtmlEscaped(); }

// What hangs in the branch, but for what belongs to it and answers to an invitation, which are a part of that
static QStringList othersIn(Database &db, const QVector<Object> &branch, const QVector<Object> &belongings) {
    if (branch.size() == 1) return {};
    QSet<int> going, parts = {branch.last().id, -1};  // older answers and notices are mere lines
    for (const Object &object : branch) going << object.id;
    for (const Object &object : belongings) parts << object.id;
    for (const Row &answer :
         db.rows("select timID from TIMObj where timStartDate = '' and timBelongsToID in " + idSet(db, "Going", going)))
        parts << answer["timID"].toInt();
    QStringList names;
    for (const Object &object : branch)
        if (!parts.contains(object.id) && object.id != object.parent) names << nameOf(object.name);
    return names;
}

// All texts are read for it, which takes long from a slow disk. None when the user doesn't want to wait.
static std::optional<QVector<Object>> lookForTexts(KavettaM &w, const QSet<int> &pictures) {
    QVector<Object> found;
    std::atomic<bool> isOver = false;
    std::future<void> look = std::async(std::launch::async, [&, DBName = w.DBName] {
        while (!isOver) {
            try {
                Database db(DBName, Database::GivesWay);
                found = textsThatShow(db, pictures);
                isOver = true;
            } catch (const Database::Locked &) {  // another thread or program is writing: once more
            }
        }
    });
    LongWork(w).run([&] { look.wait_for(std::chrono::seconds(1)); });  // mostly enough, and no box flashes up
    if (waitOrStop(w, look, GetMsgText(4750))) return found;
    isOver = true;
    const Database::ComesFirst first;
    LongWork(w).run([&] { look.wait(); });
    return {};
}

// Texts that stay, and show pictures that go; also those that are not saved yet
static std::optional<QStringList> textsLeftWithGaps(KavettaM &w, const QVector<Object> &branch,
                                                    const QVector<Object> &belongings) {
    QSet<int> going, pictures;
    for (const Object &object : branch) {
        going << object.id;
        if (isImage(object.type)) pictures << object.id;
    }
    for (const Object &file : belongings)
        if (going.contains(file.parent) && !KVTree::TreeViewNodeSearchByID(w, file.id)) pictures << file.id;
    if (pictures.isEmpty()) return QStringList();
    QMap<int, QString> names;
    for (const Page &page : pages(w)) {
        if (!page.save || !page.editor || !page.editor->document()->isModified()) continue;
        for (const int picture : shownIn(page.editor->toHtml()))
            if (pictures.contains(picture))
                names[openObject(page.widget)] = page.title ? page.title->text() : QString();
    }
    const auto texts = lookForTexts(w, pictures);  // then: what waits to be saved may be stored meanwhile
    if (!texts) return {};
    for (const Object &text : *texts)
        if (!names.contains(text.id)) names[text.id] = text.name;
    QStringList left;
    for (auto text = names.begin(); text != names.end(); ++text)
        if (!going.contains(text.key())) left << nameOf(*text);
    return left;
}

// Which of the objects that go are open for writing. The user is asked about these, as the key may have slipped. A sent
// mail is none of them: he writes on in a copy of it.
static QStringList openForWriting(KavettaM &w, Database &db, const QSet<int> &going, const QWidget *askedOn) {
    const auto wasSent = [&](int DBID) {
        return db.value("select moMStatus from MailObj where moID=:DBID", {{"DBID", DBID}}) == "S";
    };
    QStringList names;
    for (const Page &page : pages(w)) {
        const int DBID = openObject(page.widget);
        const bool isForWriting = page.editor && page.save;
        if (isForWriting && DBID > 0 && going.contains(DBID) && page.widget != askedOn && !isChanged(w, page.widget) &&
            !wasSent(DBID))
            names << nameOf(titleOf(w, page.widget));
    }
    return names;
}

// One saved object goes without a question. The user is asked when more would be gone than he may think of.
static bool mayDelete(KavettaM &w, const QVector<Object> &branch, const QWidget *askedOn) {
    Database db(w.DBName);
    QSet<int> going;
    for (const Object &object : branch) going << object.id;
    const QVector<Object> belongings = belongingsOf(db, branch);
    const auto texts = textsLeftWithGaps(w, branch, belongings);
    if (!texts) return false;
    const QStringList others = othersIn(db, branch, belongings);
    QStringList warnings;
    if (w.SendMailStatTimer.isActive() && going.contains(w.RepositionID)) warnings << GetMsgHTML(4453);
    if (guestsComeTo(db, branch)) warnings << GetMsgHTML(4701);
    if (!others.isEmpty()) warnings << GetMsgHTML(3201) + firstLines(others);
    if (!texts->isEmpty()) warnings << GetMsgHTML(4250) + firstLines(*texts);
    for (const QString &name : openForWriting(w, db, going, askedOn))
        warnings << GetMsgHTML(3207).replace("_Title_", name);
    for (const QString &page : unsavedPages(w, going))
        warnings << GetMsgHTML(3202).replace("_Page_", page.toHtmlEscaped());
    if (const QString only = onlyOne(w); !only.isEmpty()) warnings << only.toHtmlEscaped();
    if (warnings.isEmpty()) return true;
    warnings.prepend(GetMsgHTML(3200).replace("_Title_", nameOf(branch.last().name)));
    return askToDelete(w, warnings.join("<br><br>"));
}

// Who moves a text may delete the old one before he pastes. Then its pictures come with what he has cut.
static void keepCopied(const QSet<int> &going) {
    QClipboard &clipboard = *QGuiApplication::clipboard();
    if (!clipboard.ownsClipboard()) return;
    const QMimeData &copied = *clipboard.mimeData();
    const QVector<int> shown = shownIn(CopiedText::fromHere(copied).value_or(""));
    if (std::none_of(shown.begin(), shown.end(), [&](int picture) { return going.contains(picture); })) return;
    auto *whole = new QMimeData;
    whole->setHtml(copied.html());
    whole->setText(copied.text());
    clipboard.setMimeData(whole);
}

void KVObject::DeleteObj(KavettaM &w, const QWidget *askedOn) {
    ObjectTree &tree = *w.KVGui.tvKavetta;
    const QTreeWidgetItem *item = tree.currentItem();
    if (!item || !(item->isSelected() || item->isDisabled())) return;  // nobody sees which one it would be
    const int DBID = itemId(item);
    if (isRoot(DBID)) return message(w, 3022);
    // An answer to an invitation has its identifier, and a notice of an error has none: only the line goes.
    if (item->childCount() == 0 && (DBID < 0 || tree.find(DBID) != item)) {
        delete item;
        return;
    }
    const QTreeWidgetItem *below = tree.itemBelow(item);
    const int next = below ? itemId(below) : -1;

    auto branch = KVTree::TraverseTreeItem(item);
    branch << objectOf(item);
    QSet<int> going;
    for (const Object &object : qAsConst(branch)) going << object.id;
    if (!mayDelete(w, branch, askedOn)) return;

    const BusyCursor busy;
    w.Saves->waitUntilFree();
    if (branch.last().type == Entry::TimeItem) {
        Database db(w.DBName);
        endWithoutDay(db, DBID);
    }
    keepCopied(going);
    Remove(w, branch);  // first: if it fails, all words are still there
    closePages(w, going);
    w.statusBar()->clearMessage();  // it may tell that this was saved
    tree.goTo(KVTree::TreeViewNodeSearchByID(w, next));
}

void deleteShown(KavettaM &w, const QWidget *page) {
    const int DBID = openObject(page);
    if (DBID < 0) return;
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item) throw Failure("This has no place in the tree, where it could be deleted.");
    w.KVGui.tvKavetta->goTo(item);
    KVObject::DeleteObj(w, page);
}
