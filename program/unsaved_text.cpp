#include "program/unsaved_text.h"

#include <QCheckBox>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QTextEdit>
#include <QTimer>

#include "core/belongings.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/objects.h"
#include "core/schema.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"

namespace {

const QString table = "UnsavedText";

bool isSecret(const QWidget *page) {
    for (const QCheckBox *box : page->findChildren<QCheckBox *>())
        if (box->objectName().endsWith("Encrypt") && box->isChecked()) return true;
    return false;
}

class Keeper : public QTimer {
public:
    explicit Keeper(KavettaM &w) : QTimer(&w), w(w) {
        callOnTimeout([this] { look(); });
        start(interval);
        for (const Page &page : pages(w))
            if (page.editor)
                connect(page.editor->document(), &QTextDocument::modificationChanged, this, [this](bool modified) {
                    if (!modified) start(0);  // saved, and not to come back once more
                });
    }

private:
    void look() {
        QElapsedTimer needed;
        needed.start();
        try {
            for (const Page &page : pages(w))
                if (w.DBOpenWentFine && page.editor && page.save) store(page);
        } catch (const Failure &) {  // saving by hand tells the reason
        }
        start(qMax(interval, 50 * int(needed.elapsed())));  // nobody waits for a very long text
    }

    void store(const Page &page) {
        const QTextDocument *text = page.editor->document();
        const bool hasWords = text->isModified() && !text->isEmpty(), isOpen = !isSecret(page.widget);
        const QStringList fields = isOpen ? changedFields(w, page.widget) : QStringList();
        const bool isUnsaved = isOpen && (hasWords || !fields.isEmpty());
        const Work work(hasWords && isOpen ? text->revision() : 0, fields);
        if (stored.value(page.widget) == work) return;
        Database db(w.DBName);
        db.command("pragma busy_timeout = 100");
        db.transaction([&] {
            createTable(db, table);
            db.run("delete from " + table + " where utPage = :page", {{"page", page.widget->objectName()}});
            if (isUnsaved)
                db.insert(table, {{"utPage", page.widget->objectName()},
                                  {"utTitle", page.title ? page.title->text() : QString()},
                                  {"utFields", fields.join('\n')},
                                  {"utHTML", text->toHtml()}});
        });
        stored[page.widget] = work;
    }

    static constexpr int interval = 5000;
    KavettaM &w;
    using Work = std::pair<int, QStringList>;  // the revision of the text, and what stands in the fields
    QHash<const QWidget *, Work> stored;       // is in the table
};

}  // namespace

void storeUnsavedText(KavettaM &w) { new Keeper(w); }

void bringBackUnsavedText(KavettaM &w) {
    Database db(w.DBName);
    if (!db.hasTable(table)) return;
    db.transaction([&] {
        const QString now = timeStamp();
        for (const Row &text : db.rows("select * from " + table)) {
            const QString title = text["utTitle"].toString().remove(", not saved");  // nor the time before
            QString page = text["utHTML"].toString();
            for (const QString &field : text["utFields"].toString().split('\n', Qt::SkipEmptyParts))
                page.insert(page.lastIndexOf("</body>"), "<p>" + field.toHtmlEscaped() + "</p>");
            const Object restored = addObject(
                db, Root::New, Entry::Document, (title.isEmpty() ? "Untitled" : title) + ", not saved",
                {{"docBelongsToID", Root::New}, {"docCrDate", now}, {"docModDate", now}, {"docAttachmentIDs", "0"}});
            // The version before may go, with its pictures.
            db.update("DocObj", {"docID", restored.id}, {{"docData", withOwnPictures(db, restored.id, page).html}});
        }
        forgetUnsavedText(db);
    });
}

void forgetUnsavedText(Database &db) {
    if (db.hasTable(table)) db.run("delete from " + table);
}
