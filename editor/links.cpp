// Links in rich text, and double clicks on what leads to an object
#include <QHelpEvent>
#include <QHostAddress>
#include <QTextEdit>
#include <QToolTip>

#include "core/html.h"
#include "core/kinds.h"
#include "editor/documents.h"
#include "editor/edit.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/web.h"
#include "tree/objects.h"
#include "tree/tree.h"

namespace {

// Its words may name another site than the one that it leads to.
class LinkTip : public QObject {
public:
    explicit LinkTip(QTextEdit *editor) : QObject(editor), editor(editor) {
        editor->viewport()->installEventFilter(this);
    }
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() != QEvent::ToolTip) return false;
        const auto *mouse = static_cast<QHelpEvent *>(event);
        const QUrl link = editor->anchorAt(mouse->pos());
        if (link.scheme().isEmpty() || link.scheme() == "cid" || link.scheme() == "dbid") return false;
        const QString address = QString::fromLatin1(link.toEncoded(QUrl::RemoveUserInfo)).left(100);
        QToolTip::showText(mouse->globalPos(), "<nobr>" + address.toHtmlEscaped() + "</nobr>", editor->viewport());
        return true;
    }

private:
    QTextEdit *editor;
};

}  // namespace

void Edit::tellLinks(QTextEdit *editor) { new LinkTip(editor); }

void KavettaM::DocLinkClicked(const QUrl &link) {
    QString text = link.toString();
    if (text.contains("cid:")) return OpenLinkClicked(text.remove("cid:").toInt());
    if (link.scheme() == "dbid")  // QUrl takes the number for that of a computer and writes 5000 as 0.0.19.136
        return OpenLinkClicked(int(QHostAddress(link.host()).toIPv4Address()));
    if (link.isLocalFile()) return StartExtLink(text);
    KVGui.stabWeb->setCurrentIndex(0);
    showOnWebPage(*this, link);
}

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
// A mail may come from anybody: its links open no file of this computer.
void KavettaM::on_txtEmailEditor_anchorClicked(const QUrl &link) { on_txtEmailViewer_anchorClicked(link); }
void KavettaM::on_txtEmailViewer_anchorClicked(const QUrl &link) {
    if (!link.toString().contains("file:", Qt::CaseInsensitive)) DocLinkClicked(link);
}
void KavettaM::on_txtTIMEditor_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
void KavettaM::on_txtTrackNotes_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
void KavettaM::on_txtOnlineRadioNotes_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
void KavettaM::on_txtMovieNotes_anchorClicked(const QUrl &link) { DocLinkClicked(link); }
