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

QVector<Row> unsentMails(KavettaM &w, int DBID, const QString &file) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    QVector<Row> mails;
    Database db(w.DBName);
    for (int i = 0; item && i < item->childCount(); ++i) {
        const int mail = itemId(item->child(i));
        if (itemType(item->child(i)) != Entry::Email || Mail::isOnItsWay(w, mail) || mayHaveArrived(db, mail)) continue;
        const Row found = db.row(
            "select * from MailObj join binObj on binBelongsToID=moID where moID=:mail and moMStatus='N' and "
            "binDisplayName=:file",
            {{"mail", mail}, {"file", file}});
        if (!found.isEmpty()) mails << found;
    }
    return mails;
}

void dropOlderDrafts(KavettaM &w, int DBID, int newest, const QString &file,
                     const std::function<bool(const Row &mail)> &saysWhatItWasMadeWith) {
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
    for (const Row &mail : unsentMails(w, DBID, file)) {
        const int older = mail["moID"].toInt();
        QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, older);
        if (older == newest) continue;
        if (mail["moCcList"].toString().isEmpty() && saysWhatItWasMadeWith(mail) && !hasOtherFiles(mail)) {
            outdated << objectOf(item);
            going << older;
            continue;
        }
        const QString name = GetMsgText(4700).replace("_Title_", mail["moSubject"].toString());
        db.update("MailObj", {"moID", older}, {{"moDisplayName", name}});
        item->setText(0, name);
    }
    if (outdated.isEmpty()) return;
    KVObject::Remove(w, outdated);
    closePages(w, going);
}
