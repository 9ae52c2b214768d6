#include <QInputDialog>

#include "core/formats.h"
#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/schema.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/tree.h"

static std::optional<QString> chooseExtension(KavettaM &w) {
    QStringList choices;
    for (const Format &format : formatTable())
        choices << format.MimeType.section('/', 0, 0).trimmed() + ", " + format.extension;
    QInputDialog dialog(&w);
    dialog.setWindowTitle(w.ProgramName);
    dialog.setLabelText("Select the new data type");
    dialog.setComboBoxItems(choices);
    if (dialog.exec() != QDialog::Accepted) return {};
    return dialog.textValue().section(", ", 1);
}

// The file becomes a track or a movie of its own. Gives its identifier.
static qint64 copyToMedia(Database &db, const QString &table, int DBID, const QString &name, const Format &format) {
    createTable(db, table);
    const qint64 newID = SetIDToUse(db);
    db.run("insert into " + table +
               " select :newID, :type, :owner, :name, '', :format, :name, :name, :name, 0, :now, :now,"
               " length(cast(binData as blob)), :name, binData from binObj where binID = :DBID",
           {{"newID", newID},
            {"type", format.EntryType},
            {"owner", Root::Movies},
            {"name", name},
            {"format", format.FormatData},
            {"now", timeStamp()},
            {"DBID", DBID}});
    return newID;
}

static void changeFile(Database &db, int DBID, const QString &name, const Format &format) {
    db.transaction([&] {
        db.run(
            "update binObj set binType = :type, binDisplayName = :name, binOrgFileName = :name, binFormatType = "
            ":format "
            "where binID = :DBID",
            {{"type", format.EntryType}, {"name", name}, {"format", format.FormatData}, {"DBID", DBID}});
        db.run("update TreeItems set tiType = :type where tiID = :DBID", {{"type", format.EntryType}, {"DBID", DBID}});
    });
}

void KVTree::ChangeDataType(KavettaM &w) {
    const QTreeWidgetItem *chosen = w.KVGui.tvKavetta->currentItem();
    if (!chosen) return;
    int DBID = itemId(chosen);
    const bool isFile = kindOf(itemType(chosen)).table == "binObj";
    if (!isFile || Database(w.DBName).row("select binID from binObj where binID = :DBID", {{"DBID", DBID}}).isEmpty())
        throw Failure("Only a stored file can get another data type. \"" + chosen->text(0) + "\" is none.");
    if (!saveFirst(w, {DBID})) return;
    message(w, 3041);
    const auto extension = chooseExtension(w);
    QTreeWidgetItem *item = TreeViewNodeSearchByID(w, DBID);
    if (!extension || !item) return;

    const Format format = GetFormatType(*extension);
    const QString name = item->text(0).replace(".bin", format.FileExt);
    Database db(w.DBName);
    if (isTrack(format.EntryType))
        DBID = int(copyToMedia(db, "TrackObj", DBID, name, format));
    else if (isMovie(format.EntryType))
        DBID = int(copyToMedia(db, "VideoObj", DBID, name, format));
    else
        changeFile(db, DBID, name, format);
    for (WatchedFile &file : w.FilesFromWatchDir)  // other programs go on with it
        if (file.DBID == itemId(item)) file.DBID = DBID;
    item->setText(0, name);
    item->setData(0, IdRole, DBID);
    item->setData(0, TypeRole, format.EntryType);
    QString icon = iconOfFile('.' + *extension).replace("_images", "_image");
    if (format.EntryType == Entry::Package) icon = "Kavetta.png";
    if (!icon.isEmpty()) item->setIcon(0, KVTree::icon(icon));
}
