/*
 * Keeps what is typed but not saved in a table of the database, and makes documents of what an
 * earlier run left there. The saver gets two functions: one gives a small state that differs after
 * a change, the other collects the words and returns the write that stores them. Each write
 * empties the table first, so bringBackUnsavedText has to run before the first write of a new run,
 * or the texts left there are lost.
 */
#include "program/unsaved_text.h"

#include <QCheckBox>
#include <QTextEdit>

#include "core/belongings.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/objects.h"
#include "core/schema.h"
#include "encryption/encryption.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/page_fields.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"

namespace {

const QString table = "UnsavedText";

// A page's words are taken and encrypted once for each change, whichever page has changed.
class UnsavedPages {
public:
    explicit UnsavedPages(KavettaM &w) : w(w) {}

    QVariantList state() const {
        // One element for each page. Without the wrapping in QVariant, appending a list would
        // merge its elements into this one. It stays empty while no database is open.
        QVariantList all;
        if (w.DBOpenWentFine)
            for (const Page &page : pages(w)) all << QVariant(stateOf(page));
        return all;
    }

    Saver::Write copy() {
        QVector<Row> rows;
        for (const Page &page : pages(w)) {
            // copyOf runs only when the state differs from the last one, so an unchanged page is
            // not encrypted again. A page with nothing unsaved has an empty state. After a failed
            // encryption the state is kept with an empty text, so the next try waits for the next
            // change.
            Copy &last = copies[page.widget];
            if (const QVariantList state = stateOf(page); state != last.state) last = {state, copyOf(page)};
            if (!last.html.isEmpty()) rows << Row{page.widget->objectName(), titleOf(w, page.widget), last.html};
        }
        // The rows are captured by value, so the write needs no widgets. It replaces the whole
        // table: a page that was saved meanwhile has no row and disappears from it.
        return [rows](Database &db) -> Saver::Shown {
            createTable(db, table);
            db.run("delete from " + table);
            db.insertAll(table, {"utPage", "utTitle", "utHTML"}, rows.size(), [&](int i) { return rows[i]; });
            return {};
        };
    }

private:
    QVariantList stateOf(const Page &page) const {
        if (!isChanged(w, page.widget)) return {};
        // The tick is part of the state, because the same words must be stored anew when
        // encryption is switched on or off. For texts the revision number stands in for the
        // content.
        QVariantList state = {Encrypt::isTicked(page)};
        for (const QTextEdit *text : texts(page.widget)) state << text->document()->revision();
        for (const QWidget *field : fields(page.widget)) {
            const Content content = contentOf(field);
            state << content.entered << content.rows;
        }
        return state;
    }

    // None when it is to be encrypted and can't be, which the user knows.
    QString copyOf(const Page &page) const {
        const QString words = unsavedWords(w, page.widget);
        try {
            return words.isEmpty() ? words : Encrypt::ifTicked(w, page, words);
        } catch (const Failure &) {
            return {};
        }
    }

    struct Copy {
        QVariantList state;
        QString html;
    };
    KavettaM &w;
    QHash<const QWidget *, Copy> copies;
};

}  // namespace

void storeUnsavedText(KavettaM &w) {
    // Both functions share this object, and with it the copies, which live as long as either
    // function does.
    const auto all = std::make_shared<UnsavedPages>(w);
    w.Saves->add(Saver::UnsavedText, {[all] { return all->state(); }, [all] { return all->copy(); }});
    const auto soon = [&w] { w.Saves->soon(Saver::UnsavedText); };  // or what was saved would come back, or be read
    QObject::connect(&w, &KavettaM::pageSettled, w.Saves, soon);
    for (const Page &page : pages(w)) {
        if (!page.encrypt) continue;
        QObject::connect(page.encrypt, &QCheckBox::toggled, w.Saves, soon);
        // Without a password nothing could be kept of what he writes now, so he learns it before.
        QObject::connect(page.encrypt, &QCheckBox::clicked, &w, [&w, page](bool isTicked) {
            // Encrypting an empty text is a trial that throws when it can't be done. setChecked
            // raises toggled but not clicked, so taking the tick back doesn't lead here again.
            try {
                if (isTicked) Encrypt::ifTicked(w, page, {});
            } catch (const Failure &failure) {
                page.encrypt->setChecked(false);
                messageHtml(w, failure.html);
            }
        });
    }
}

void bringBackUnsavedText(KavettaM &w) {
    w.Saves->setStored(Saver::UnsavedText);
    Database db(w.DBName);
    if (!db.hasTable(table)) return;
    // The new documents and the emptied table belong together: if only one of them took hold, a
    // text would be lost or come back twice.
    db.transaction([&] {
        const QString now = timeStamp();
        for (const Row &text : db.rows("select * from " + table)) {
            // A text that was brought back before and left unsaved again has this ending already;
            // without the removal the endings would pile up.
            const QString title = text["utTitle"].toString().remove(", not saved");  // nor the time before
            // Added without its text, because withOwnFiles needs the new ID. The text follows in
            // the update.
            const Object restored = addObject(
                db, Root::New, Entry::Document, named(title) + ", not saved",
                {{"docBelongsToID", Root::New}, {"docCrDate", now}, {"docModDate", now}, {"docAttachmentIDs", "0"}});
            // The version before may go, with its files.
            const QString page = withOwnFiles(db, restored.id, text["utHTML"].toString()).html;
            db.update("DocObj", {"docID", restored.id}, {{"docData", page}});
        }
        forgetUnsavedText(db);
    });
}

void forgetUnsavedText(Database &db) {
    // The table is created by the first write, so it may not exist yet.
    if (db.hasTable(table)) db.run("delete from " + table);
}
