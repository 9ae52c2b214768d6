/*
 * Keeps the words given to objects in step between the tag page, the table Tags and the completer
 * of the search field. GetTags opens the page for the current tree item, and read supplies its
 * content. AddTag writes nothing to the database; save does, and then calls ReadInTags, which
 * builds the offered strings anew from the table. Picking an offer puts its text into the search
 * field and starts the search.
 */
#include "tree/tags.h"

#include <QStringListModel>

#include "core/schema.h"
#include "mainwindow/completion.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/tree.h"

namespace {

const QString mark = "  ->/:";  // between a word and its object, from which the search field reads the object back

// People read the object's name in place of its number.
class OfferedTags : public QStringListModel {
public:
    explicit OfferedTags(const ObjectTree *tree) : tree(tree) {}

    // Only the display text is reworded; other roles keep the stored string with the number. For
    // "holiday  ->/:42" the mark starts at 7 and is 6 long, so the number is read from position
    // 13, and the list shows "holiday", an arrow and the name of item 42. An object that is not in
    // the tree leaves the word alone.
    QVariant data(const QModelIndex &index, int role) const override {
        const QString tag = QStringListModel::data(index, role).toString();
        if (role != Qt::DisplayRole) return QStringListModel::data(index, role);
        // The last mark counts, as the word before it is free text and could hold the same
        // characters.
        const int end = tag.lastIndexOf(mark);
        const QTreeWidgetItem *item = tree->find(tag.mid(end + mark.size()).toInt());
        return item ? tag.left(end) + "  \u2192  " + item->text(0) : tag.left(end);
    }

private:
    const ObjectTree *tree;
};

Fill read(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    // Static, and taken at the first call, before a name replaces the text of the label.
    static const QString howToBegin = gui.lblTagMngrObjectToTag->text();  // which it says until there is an object
    if (DBID == 0) return [&gui] { gui.lblTagMngrObjectToTag->setText(howToBegin); };
    const QTreeWidgetItem *item = gui.tvKavetta->find(DBID);
    if (!item) throw Failure("This is no longer in the tree.");
    const auto tags = Database(w.DBName).rows("select Tagword from Tags where tagID=:DBID", {{"DBID", DBID}});
    // The widgets are touched only in here, after the lookup and the query have succeeded.
    return [&gui, tags, name = item->text(0)] {
        for (const Row &tag : tags) gui.cbxTagMngrTags->addItem(tag["Tagword"].toString());
        gui.txtTagMngrTag->setText(name);
        gui.lblTagMngrObjectToTag->setText(name);
    };
}

int save(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    QComboBox &tags = *gui.cbxTagMngrTags;
    Database db(w.DBName);
    // The rows are replaced as a whole, so words taken off the list vanish too. The transaction
    // keeps the old ones if an insert fails.
    db.transaction([&] {
        db.run("delete from Tags where tagID=:DBID", {{"DBID", DBID}});
        for (int i = 0; i < tags.count(); ++i) db.insert("Tags", {{"tagID", DBID}, {"Tagword", tags.itemText(i)}});
    });
    tags.setCurrentIndex(tags.count() - 1);
    TagMngr::ReadInTags(w);
    return DBID;
}

const HoldsObject tagPage([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabTagMngr,
            .read = read,
            .save = save,
            .lists = {gui.cbxTagMngrTags},
            .waiting = {gui.txtTagMngrTag},
            .table = "Tags",
            .key = "tagID"};
});

}  // namespace

void TagMngr::GetTags(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const QTreeWidgetItem *item = gui.tvKavetta->currentItem();
    if (!item || itemId(item) <= 0 || !turnTo(w, gui.stabTagMngr, itemId(item))) return;
    gui.txtTagMngrTag->setFocus();
    gui.txtTagMngrTag->selectAll();
}

void TagMngr::AddTag(KavettaM &w) {
    QComboBox &tags = *w.KVGui.cbxTagMngrTags;
    const QString word = w.KVGui.txtTagMngrTag->text().trimmed();
    if (word.isEmpty()) return;
    tags.addItem(word);
    tags.setCurrentIndex(tags.count() - 1);
    w.KVGui.txtTagMngrTag->clear();  // for the next one
}

void TagMngr::Save(KavettaM &w) { savePage(w, w.KVGui.stabTagMngr); }

static void offerTags(KavettaM &w, QLineEdit *field) {
    auto *completer = new Offers(new OfferedTags(w.KVGui.tvKavetta), field);
    field->setCompleter(completer);
    // Whoever picks one from the list wants to go there, by mouse too. Queued, or the field would take the text again.
    const auto go = [&w](const QString &picked) {
        w.KVGui.txtSearchFor->setText(picked);
        guard(w, [&] { w.on_txtSearchFor_returnPressed(); });
    };
    QObject::connect(completer, QOverload<const QString &>::of(&QCompleter::activated), &w, go, Qt::QueuedConnection);
}

void TagMngr::ReadInTags(KavettaM &w) {
    QStringList TagList;
    {
        Database db(w.DBName);
        createTable(db, "Tags");
        for (const Row &tag : db.rows("select tagID, Tagword from Tags"))
            TagList << tag["Tagword"].toString() + mark + tag["tagID"].toString();
    }
    QLineEdit *field = w.KVGui.txtSearchFor;
    if (!field->completer()) offerTags(w, field);
    // Found by its base class, as OfferedTags has no Q_OBJECT of its own. The model must be a
    // child of the completer for this.
    field->completer()->findChild<QStringListModel *>()->setStringList(TagList);
}
