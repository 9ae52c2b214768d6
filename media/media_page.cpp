#include "media/media_page.h"

#include "core/kinds.h"
#include "core/names.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "mainwindow/long_work.h"
#include "tree/tree.h"

Fill readMedia(KavettaM &w, const MediaPage &page, int DBID) {
    if (DBID == 0) return [] {};
    const Kind &kind = kindOf(page.type);
    QStringList columns = {kind.html};
    for (const auto &[column, field] : page.fields) columns << column;
    const Row row = Database(w.DBName).row(
        QString("select %1 from %2 where %3 = :DBID limit 1").arg(columns.join(", "), kind.table, kind.key),
        {{"DBID", DBID}});
    if (row.isEmpty()) throw Failure("This item is no longer in the database.");
    const auto notes = Decrypt::DecryptText(w, DBID, row[kind.html].toByteArray());
    if (!notes) return {};
    const bool isHtml = Qt::mightBeRichText(notes->html);  // or a comment that the file brought along
    const TextWithPictures text = isHtml ? readPictures(w, notes->html) : TextWithPictures{notes->html, {}};
    return [=, isEncrypted = !notes->password.isEmpty()] {
        isHtml ? showHtml(page.notes, text) : setWords(page.notes, text.html);
        for (const auto &[column, field] : page.fields) field->setText(row[column].toString());
        if (page.encrypt) page.encrypt->setChecked(isEncrypted);
    };
}

int saveMedia(KavettaM &w, const MediaPage &page, int DBID) {
    const Kind &kind = kindOf(page.type);
    Database db(w.DBName);
    const Encrypt::PageText notes = Encrypt::textOf(w, db, page.widget);
    Values values = {{kind.html, notes.html}};
    for (const auto &[column, field] : page.fields) values << std::pair(QString(column), QVariant(field->text()));
    if (page.modified) values << std::pair(QString(page.modified), QVariant(timeStamp()));
    // Its item is called as the file was until the user gives it another name.
    const auto &[nameColumn, name] = page.fields[0];
    const bool isRenamed = valueOf(db, kind, DBID, nameColumn).toString() != name->text();
    const auto store = [&](Database &db) {
        db.transaction([&] {
            notes.storeFiles();
            db.update(kind.table, {kind.key, DBID}, values);
        });
    };
    notes.hasFiles ? store(db) : LongWork(w).run([&] {  // a long film is written anew with its notes
        Database own(w.DBName);
        store(own);
    });
    if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID); item && isRenamed)
        item->setText(0, name->text());
    return DBID;
}
