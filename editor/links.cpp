// Links in rich text, and double clicks on what leads to an object
#include <QHelpEvent>
#include <QHostAddress>
#include <QRegularExpression>
#include <QTextEdit>
#include <QToolTip>

#include "core/kinds.h"
#include "core/names.h"
#include "core/objects.h"
#include "core/richtext.h"
#include "editor/documents.h"
#include "editor/edit.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/web.h"
#include "transfer/outside_programs.h"
#include "tree/bookmarks.h"
#include "tree/objects.h"
#include "tree/tree.h"

namespace {

// The object that a link in a text leads to; -1 when it leads elsewhere
int objectInLink(const QUrl &link) {
    if (link.scheme() == "cid") return link.path().toInt();
    // QUrl takes the number for that of a computer and writes 5000 as 0.0.19.136
    return link.scheme() == "dbid" ? int(QHostAddress(link.host()).toIPv4Address()) : -1;
}

// Its words may name another site or object than the one that it leads to.
class LinkTip : public QObject {
public:
    explicit LinkTip(QTextEdit *editor) : QObject(editor), editor(editor) {
        editor->viewport()->installEventFilter(this);
    }
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() != QEvent::ToolTip) return false;
        const auto *mouse = static_cast<QHelpEvent *>(event);
        const QUrl link = editor->anchorAt(mouse->pos());
        auto &w = static_cast<KavettaM &>(*editor->window());
        const QTreeWidgetItem *object = KVTree::TreeViewNodeSearchByID(w, objectInLink(link));
        QString target = QString::fromLatin1(link.toEncoded(QUrl::RemoveUserInfo));
        if (const QString site = link.host(QUrl::FullyEncoded); !site.isEmpty())
            target.replace(target.indexOf(site), site.size(), shownSite(link));
        if (object) target = object->text(0);
        if (target.isEmpty()) return false;
        QToolTip::showText(mouse->globalPos(), "<nobr>" + target.left(100).toHtmlEscaped() + "</nobr>",
                           editor->viewport());
        return true;
    }

private:
    QTextEdit *editor;
};

}  // namespace

void Edit::tellLinks(QTextEdit *editor) { new LinkTip(editor); }

// What came with a mail or in a package. A file of the user's own knows the folder where it lay.
static bool isStrangers(KavettaM &w, int DBID, int type) {
    const Kind &kind = kindOf(type);
    Database db(w.DBName);
    const QString path = kind.original.isEmpty() ? "/" : valueOf(db, kind, DBID, kind.original).toString();
    static const QRegularExpression whole("^(.:)?[/\\\\]");  // packages come without these
    return path.startsWith("/_kvtmp/") || !path.contains(whole);
}

static void follow(KavettaM &w, const QUrl &link, Whose text) {
    const bool isMail = text == Whose::Strangers;
    if (link.scheme() == "cid" || (link.scheme() == "dbid" && !isMail)) {
        const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, objectInLink(link));
        if (item && itemType(item) == Entry::Bookmark && !(item = BookmarkMngr::target(w, itemId(item)))) return;
        // Such a file may be a program, or a page that looks like that of a bank.
        if (item && opensOutside(itemType(item)) && (isMail || isStrangers(w, itemId(item), itemType(item))) &&
            !askToOpen(w, isMail ? 4002 : 4001, item->text(0)))
            return;
        return w.OpenLinkClicked(objectInLink(link));
    }
    if (link.isLocalFile()) {
        if (mayOpen(w, link, text)) w.StartExtLink(link.toString());
        return;
    }
    w.KVGui.stabWeb->setCurrentIndex(0);
    showOnWebPage(w, link, text);
}

void KavettaM::DocLinkClicked(const QUrl &link) { follow(*this, link, Whose::Stored); }

void KavettaM::OpenLinkClicked(int DBID) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(*this, DBID);
    if (DBID <= 0 || !item || itemType(item) < 0) return;
    if (itemType(item) == Entry::Note)
        return QToolTip::showText(QCursor::pos(), tipOf(Doc::GetDocDataOnly(*this, DBID)), this);
    KVObject::GetDataForViewOrPlay(*this, itemType(item), DBID);
}

void KavettaM::on_txtContactsEditor_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
void KavettaM::on_txtDF_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
void KavettaM::on_txtDocViewer_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
void KavettaM::on_txtEmailEditor_anchorClicked(const QUrl &link) { follow(*this, link, Whose::Strangers); }
void KavettaM::on_txtEmailViewer_anchorClicked(const QUrl &link) { follow(*this, link, Whose::Strangers); }
void KavettaM::on_txtTIMEditor_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
void KavettaM::on_txtTrackNotes_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
void KavettaM::on_txtOnlineRadioNotes_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
void KavettaM::on_txtMovieNotes_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
