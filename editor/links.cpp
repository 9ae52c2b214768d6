// Links in rich text, and double clicks on what leads to an object
#include <QHostAddress>
#include <QToolTip>

#include "core/html.h"
#include "core/kinds.h"
#include "editor/documents.h"
#include "mainwindow/kavettam.h"
#include "tree/objects.h"
#include "mainwindow/web.h"
#include "tree/tree.h"

void KavettaM::DocLinkClicked(const QUrl &link) {
    QString text = link.toString();
    if (text.contains("cid:")) return OpenLinkClicked(text.remove("cid:").toInt());
    if (link.scheme() == "dbid")  // QUrl takes the number for that of a computer and writes 5000 as 0.0.19.136
        return OpenLinkClicked(int(QHostAddress(link.host()).toIPv4Address()));
    if (text.contains("file://")) return StartExtLink(text);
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

void KavettaM::on_tvKavetta_itemDoubleClicked() { KVObject::ViewSelected(*this); }
void KavettaM::on_lstSearchFor_itemDoubleClicked() { KVObject::ViewSelected(*this); }
