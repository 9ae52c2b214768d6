#include "media/media_page.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QTextEdit>

#include "core/kinds.h"
#include "core/names.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/tree.h"

bool showMedia(KavettaM &w, const MediaPage &page, int DBID) {
    if (!mayLeave(w, page.widget)) return false;
    // Nothing of the object before may be left, or the next save would write it into this one.
    for (const auto &[column, field] : page.fields) field->clear();
    page.notes->clear();
    QCheckBox *encrypt = pageOf(w, page.widget).encrypt;
    if (encrypt) encrypt->setChecked(false);
    setOpenObject(page.widget, 0);

    const Kind &kind = kindOf(page.type);
    QStringList columns = {kind.html};
    for (const auto &[column, field] : page.fields) columns << column;
    const Row row = Database(w.DBName).row(
        QString("select %1 from %2 where %3 = :DBID limit 1").arg(columns.join(", "), kind.table, kind.key),
        {{"DBID", DBID}});
    if (row.isEmpty()) return false;
    const auto notes = Decrypt::DecryptText(w, DBID, row[kind.html].toByteArray());
    if (!notes) return false;

    if (Qt::mightBeRichText(notes->html))
        showHtml(w, page.notes, notes->html);
    else
        setWords(page.notes, notes->html);  // a comment that the file brought along
    for (const auto &[column, field] : page.fields) field->setText(row[column].toString());
    if (encrypt) encrypt->setChecked(!notes->password.isEmpty());
    setOpenObject(page.widget, DBID);
    return true;
}

void saveMedia(KavettaM &w, const MediaPage &page) {
    const int DBID = openObject(page.widget);
    if (DBID < 0) return message(w, 3002);
    if (isRoot(DBID)) return;
    const Kind &kind = kindOf(page.type);
    Database db(w.DBName);
    const Encrypt::PageText notes = Encrypt::textOf(w, db, page.widget);
    Values values = {{kind.html, notes.html}};
    for (const auto &[column, field] : page.fields) values << std::pair(QString(column), QVariant(field->text()));
    if (page.modified) values << std::pair(QString(page.modified), QVariant(timeStamp()));
    // Its item is called as the file was until the user gives it another name.
    const auto &[nameColumn, name] = page.fields[0];
    const QString stored = QString("select %1 from %2 where %3 = :DBID").arg(nameColumn, kind.table, kind.key);
    const bool isRenamed = db.value(stored, {{"DBID", DBID}}).toString() != name->text();
    db.transaction([&] {
        notes.storeFiles();
        if (db.update(kind.table, {kind.key, DBID}, values) == 0)
            throw Failure("This item is no longer in the database, so it was not saved.");
    });
    setOpenObject(page.widget, DBID);
    if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID); item && isRenamed)
        item->setText(0, name->text());
    tellSaved(w, name->text());
}
