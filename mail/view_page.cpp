// The page where a mail is read
#include <QApplication>
#include <QRegularExpression>

#include "core/database.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/richtext.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "mail/body.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

static void setRead(KavettaM &w, int DBID) {
    Database db(w.DBName);
    setReadStatus(db, DBID, "R");
}

static void edit(KavettaM &w, int DBID) {
    if (!Mail::GetMailDataForEdit(w, DBID, false)) return;
    setRead(w, DBID);
    writeIn(w, w.KVGui.txtEmailEditor);
}

static const Opens mails(
    {Entry::Email},
    [](KavettaM &w, int DBID) {
        Database db(w.DBName);
        if (const auto mail = readMail(db, DBID); mail && mail->moMStatus == "N") return edit(w, DBID);
        if (!Mail::GetMailDataForView(w, DBID)) return;
        if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID)) item->setExpanded(true);  // its files
    },
    edit,
    [](KavettaM &w, int DBID) {
        showPage(w, w.KVGui.stabEmailSend);
        if (Mail::GetMailDataForEdit(w, DBID, true)) setRead(w, DBID);
    });

namespace {

// The web and mail addresses in plain words
void linkAddresses(QTextDocument *words) {
    static const QRegularExpression address(
        R"(\b(https?://|www\.)[^\s<>"]*[^\s<>".,;:!?'()\[\]]|(?<![\w.+-])[\w.+-]++@[\w-]++(\.[\w-]++)+)",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::UseUnicodePropertiesOption);
    QTextCharFormat link;
    link.setAnchor(true);
    link.setForeground(QApplication::palette().link());
    link.setFontUnderline(true);
    QTextCursor cursor(words);
    cursor.beginEditBlock();
    int left = 1000;  // more would take long, and nobody clicks on them
    for (auto found = address.globalMatch(words->toPlainText()); found.hasNext() && left > 0; --left) {
        const auto match = found.next();
        const QString start = match.captured(1).toLower();
        link.setAnchorHref((start == "www." ? "http://" : start.isEmpty() ? "mailto:" : "") + match.captured());
        cursor.setPosition(match.capturedStart());
        cursor.setPosition(match.capturedEnd(), QTextCursor::KeepAnchor);
        cursor.mergeCharFormat(link);
    }
    cursor.endEditBlock();
}

// All but its text
void show(KavettaM &w, const MailRecord &mail, const QString &from) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.txtEmailViewSubject->setText(mail.moSubject);
    gui.txtEmailViewFrom->setText(from);
    gui.txtEmailViewFrom->setToolTip(mail.moSendByID.toHtmlEscaped());
    const QString received = mail.moDateReceived + (mail.isPacked ? ", out of a package" : "");
    gui.lblEmailViewDateStampData->setText(mail.isReceived() ? received : mail.moMStatus == "S" ? mail.moDateSend : "");
    w.ComboBoxFill(gui.cbxEmailViewTo, mail.moToList);
    w.ComboBoxFill(gui.cbxEmailViewCc, mail.moCcList);
    gui.cbxEmailViewTo->others = mail.otherTo;
    gui.cbxEmailViewCc->others = mail.otherCc;
}

Fill read(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (DBID == 0) return [&w] { show(w, {}, ""); };
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!mail && !item) throw Failure("This email is no longer in the database.");
    // One that couldn't be received only has an item, which tells of that.
    if (!mail)
        return [&w, &gui, notice = item->text(0)] {
            show(w, {}, "");
            setWords(gui.txtEmailViewer, notice);
        };
    const auto text = Mail::readText(w, *mail);
    if (!text) return {};
    if (w.Saves->isFree()) setReadStatus(db, DBID, "R");  // it can be read all the same
    const TextWithPictures page = readPictures(w, Mail::SetImagesForEmail(text->html));
    const QString from = AddressBook(db).shownName({mail->owner, mail->moSendByID});
    return [&w, &gui, mail = *mail, from, page, words = text->plain] {
        show(w, mail, from);
        if (!page.html.isEmpty()) return showHtml(gui.txtEmailViewer, page);
        setWords(gui.txtEmailViewer, words);
        linkAddresses(gui.txtEmailViewer->document());
    };
}

const HoldsObject reading([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabEmailView,
            .editor = gui.txtEmailViewer,
            .title = gui.txtEmailViewSubject,
            .read = read,
            .lists = {gui.cbxEmailViewTo, gui.cbxEmailViewCc},
            .waiting = {gui.txtEmailViewForward},
            .type = Entry::Email};
});

}  // namespace

bool Mail::GetMailDataForView(KavettaM &w, int DBID) {
    QWidget *page = w.KVGui.stabEmailView;
    // One that stayed locked is tried again.
    if (Decrypt::holdsPGPMessage(w.KVGui.txtEmailViewer->toPlainText())) turnTo(w, page, 0);
    return turnTo(w, page, DBID);
}

void KavettaM::on_btnEmailViewDelete_clicked(bool) { deleteShown(*this, KVGui.stabEmailView); }
void KavettaM::on_btnEmailViewRemoveEmptyLines_clicked(bool) {
    showHtml(*this, KVGui.txtEmailViewer, RemoveEmptyLinesFromDoc(KVGui.txtEmailViewer->document()));
}

std::pair<QStringList, QStringList> KavettaM::ScanForImageURLs(const QString &HTMLBody) {
    QStringList addresses;
    for (const Mail::RemoteImage &image : Mail::remoteImages(HTMLBody)) addresses << image.address;
    for (const QString &address : addresses)
        KVGui.txtEmailViewer->document()->addResource(QTextDocument::ImageResource, QUrl(address), "");
    return {addresses, {}};
}
