#include "planning/older_drafts.h"

#include "core/kinds.h"
#include "core/references.h"
#include "lang/texts.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"
#include "tree/removal.h"
#include "tree/tree.h"

void dropOlderDrafts(KavettaM &w, int DBID, int newest, const QString &file,
                     const std::function<bool(const Row &mail)> &saysWhatItWasMadeWith) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item) return;
    Database db(w.DBName);
    const auto hasOtherFiles = [&](const Row &mail) {
        const QVector<int> shown = shownIn(mail["moHTMLBody"].toString());
        const QVector<Row> files =
            db.rows("select binID from binObj where binBelongsToID=:mail", {{"mail", mail["moID"]}});
        return std::any_of(files.begin(), files.end(), [&](const Row &other) {
            return other["binID"] != mail["binID"] && !shown.contains(other["binID"].toInt());
        });
    };
    QVector<Object> outdated;
    QSet<int> going;
    for (int i = 0; i < item->childCount(); ++i) {
        QTreeWidgetItem *child = item->child(i);
        if (itemType(child) != Entry::Email || itemId(child) == newest) continue;
        if (Mail::isOnItsWay(w, itemId(child)) || mayHaveArrived(db, itemId(child))) continue;
        const Row mail = db.row(
            "select * from MailObj join binObj on binBelongsToID=moID where moID=:mail and moMStatus='N' and "
            "binDisplayName=:file",
            {{"mail", itemId(child)}, {"file", file}});
        if (mail.isEmpty()) continue;
        if (mail["moCcList"].toString().isEmpty() && saysWhatItWasMadeWith(mail) && !hasOtherFiles(mail)) {
            outdated << objectOf(child);
            going << itemId(child);
            continue;
        }
        const QString name = GetMsgText(4700).replace("_Title_", mail["moSubject"].toString());
        db.update("MailObj", {"moID", itemId(child)}, {{"moDisplayName", name}});
        child->setText(0, name);
    }
    if (outdated.isEmpty()) return;
    KVObject::Remove(w, outdated);
    closePages(w, going);
}
