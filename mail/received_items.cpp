#include "mail/received_items.h"

#include "core/kinds.h"
#include "core/paths.h"
#include "core/schema.h"
#include "mail/contacts.h"

NewTreeRow Received::itemFor(int parent, int id, int type, const QString &name, const QString &icon) {
    static QHash<QString, QByteArray> images;
    if (!icon.isEmpty() && !images.contains(icon))
        images[icon] = iconData(GetKavettaPath() + "images/treeview/" + icon);
    return {parent, {id, type, 0, name, images.value(icon)}};
}

QString Received::iconOf(const QString &FormatData) { return iconOfFile('.' + FormatData.section(',', 1, 1)); }

QVector<NewTreeRow> Received::missingItems(Database &db) {
    QVector<NewTreeRow> items;
    if (!db.hasTable("MsgIDs")) return items;
    createTable(db, "TreeviewLog");
    // What the window has made since it saved the tree stands in its journal.
    const QString hanging = " except select tiID from TreeItems except select tlType from TreeviewLog",
                  mails = "(select moID from MsgIDs" + hanging + ")";
    const auto add = [&](const QString &sql, const QString &icon = {}) {
        for (const Row &row : db.rows(sql))
            items << itemFor(row["parent"].toInt(), row["id"].toInt(), row["type"].toInt(), row["name"].toString(),
                             icon.isEmpty() ? iconOf(row["format"].toString()) : icon);
    };
    // The user may have deleted the only mail of a contact that came with it.
    add("select mcBelongsToID as parent, mcID as id, mcType as type, mcNickName as name from MailContacts where mcID in"
        " (select moBelongsToID from MailObj where moID in " +
            mails + " union select mcID from MailContacts where cast(mcNotes as text) = '" + autoAdded +
            "' except select tiID from TreeItems)",
        "_folder.png");
    add("select moBelongsToID as parent, moID as id, moType as type, moDisplayName as name from MailObj where moID in " +
            mails,
        "_mail-receive.png");
    if (!items.isEmpty()) {
        add("select binBelongsToID as parent, binID as id, binType as type, binDisplayName as name, binFormatType as "
            "format from binObj where binBelongsToID "
            "in " +
            mails);
        // Some hang below their mail and belong to the music.
        add("select toBelongsToID as parent, toID as id, toType as type, toDisplayName as name, toFormat as format "
            "from TrackObj where toID in"
            " (select toID from TrackObj" +
            hanging + ")");
        add("select 9 as parent, timID as id, timType as type, timSubject || ' Requested by ' || timOrganizer as name, "
            "'' as format from TIMObj where "
            "timBelongsToID in"
            " (select mcID from MailContacts) and timID in (select timID from TIMObj" +
            hanging + ")");
        // Answers to invitations
        add("select timBelongsToID as parent, timID as id, timType as type, timSubject as name, '' as format from "
            "TIMObj where timStartDate = '' and "
            "timBelongsToID "
            "in (select timID from TIMObj) and timID in (select timID from TIMObj" +
            hanging + ")");
    }
    return items;
}

bool Received::hangMissingItems(Database &db) {
    return db.transaction([&] {
        const auto items = missingItems(db);
        if (items.isEmpty()) return false;
        const QVector<TreeRow> stored = readTree(db);
        QVector<TreeRow> tree = stored;
        addBelow(tree, items);
        writeTree(db, tree, stored);
        return true;
    });
}
