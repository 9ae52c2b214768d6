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
#include "encryption/encryption.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"

namespace {

const QString table = "UnsavedText";

class Keeper : public QTimer {
public:
    explicit Keeper(KavettaM &w) : QTimer(&w), w(w) {
        callOnTimeout([this] { look(); });
        start(interval);
        for (const Page &page : pages(w)) {
            if (page.editor)
                connect(page.editor->document(), &QTextDocument::modificationChanged, this, [this](bool modified) {
                    if (!modified) start(0);  // saved, and not to come back once more
                });
            if (page.encrypt) connect(page.encrypt, &QCheckBox::toggled, this, [this] { start(0); });
        }
    }

private:
    void look() {
        QElapsedTimer needed;
        needed.start();
        try {
            for (const Page &page : pages(w))
                if (w.DBOpenWentFine && page.editor && (page.save || page.savesItself)) store(page);
        } catch (const Failure &) {  // saving by hand tells the reason
        }
        start(qMax(interval, 50 * int(needed.elapsed())));  // nobody waits for a very long text
    }

    void store(const Page &page) {
        const QTextDocument *text = page.editor->document();
        const bool hasWords = text->isModified() && !text->isEmpty();
        const QStringList fields = changedFields(w, page.widget);
        const bool isUnsaved = hasWords || !fields.isEmpty();
        const Work work(hasWords ? text->revision() : 0, fields, isUnsaved && Encrypt::isTicked(page));
        if (stored.value(page.widget) == work) return;
        const QString html = isUnsaved ? copyOf(page, fields) : QString();
        Database db(w.DBName);
        db.command("pragma busy_timeout = 100");
        db.transaction([&] {
            createTable(db, table);
            db.run("delete from " + table + " where utPage = :page", {{"page", page.widget->objectName()}});
            if (!html.isEmpty())
                db.insert(table, {{"utPage", page.widget->objectName()},
                                  {"utTitle", page.title ? page.title->text() : QString()},
                                  {"utHTML", html}});
        });
        stored[page.widget] = work;
    }

    // The text with the fields below it; none when it is to be encrypted and can't be, which saving tells.
    QString copyOf(const Page &page, const QStringList &fields) {
        QString html = page.editor->toHtml();
        for (const QString &field : fields)
            html.insert(html.lastIndexOf("</body>"), "<p>" + field.toHtmlEscaped() + "</p>");
        try {
            return Encrypt::ifTicked(w, page, html);
        } catch (const Failure &) {
            return {};
        }
    }

    static constexpr int interval = 5000;
    KavettaM &w;
    using Work = std::tuple<int, QStringList, bool>;  // the text's revision, what stands in the fields, is it secret
    QHash<const QWidget *, Work> stored;              // is in the table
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
            const Object restored = addObject(
                db, Root::New, Entry::Document, (title.isEmpty() ? "Untitled" : title) + ", not saved",
                {{"docBelongsToID", Root::New}, {"docCrDate", now}, {"docModDate", now}, {"docAttachmentIDs", "0"}});
            // The version before may go, with its pictures.
            const QString page = withOwnPictures(db, restored.id, text["utHTML"].toString()).html;
            db.update("DocObj", {"docID", restored.id}, {{"docData", page}});
        }
        forgetUnsavedText(db);
    });
}

void forgetUnsavedText(Database &db) {
    if (db.hasTable(table)) db.run("delete from " + table);
}
