// The page where a mail is read
#include "core/database.h"
#include "core/html.h"
#include "core/kinds.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "mail/body.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

static void setRead(KavettaM &w, int DBID) {
    Database db(w.DBName);
    setReadStatus(db, DBID, "R");
}

static const HoldsObject reading([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabEmailView,
            .editor = gui.txtEmailViewer,
            .title = gui.txtEmailViewSubject,
            .clear = [](KavettaM &w) { w.KVGui.lblEmailViewDateStampData->clear(); },
            .besides = {gui.txtEmailViewForward},
            .lists = {gui.cbxEmailViewTo, gui.cbxEmailViewCc}};
});

static void goOnWriting(KavettaM &w, int DBID) {
    showPage(w, w.KVGui.stabEmailSend);
    const bool isAtIt = openObject(w.KVGui.stabEmailSend) == DBID && isChanged(w, w.KVGui.stabEmailSend);
    if (!isAtIt && Mail::GetMailDataForEdit(w, DBID, false)) setRead(w, DBID);
}

static const Opens mails(
    {Entry::Email},
    [](KavettaM &w, int DBID) {
        Database db(w.DBName);
        if (const auto mail = readMail(db, DBID); mail && mail->moMStatus == "N") return goOnWriting(w, DBID);
        showPage(w, w.KVGui.stabEmailView);
        if (!Mail::GetMailDataForView(w, DBID)) return;
        setRead(w, DBID);
        if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID)) item->setExpanded(true);  // its files
    },
    goOnWriting,
    [](KavettaM &w, int DBID) {
        showPage(w, w.KVGui.stabEmailSend);
        if (Mail::GetMailDataForEdit(w, DBID, true)) setRead(w, DBID);
    });

namespace {

void empty(const Ui_Kavetta &gui) {
    for (QComboBox *people : {gui.cbxEmailViewTo, gui.cbxEmailViewCc}) people->clear();
    for (QLineEdit *field : {gui.txtEmailViewSubject, gui.txtEmailViewFrom}) field->clear();
    gui.txtEmailViewFrom->setToolTip("");
    gui.lblEmailViewDateStampData->clear();
    gui.txtEmailViewer->clear();  // with the pictures of the mail before, which this one could name
    setOpenObject(gui.stabEmailView, 0);
}

// The stored page in plain form; none when it can't be decrypted.
std::optional<QString> readPage(KavettaM &w, const MailRecord &mail, Decrypt::OnFailure onFailure) {
    auto page = Decrypt::DecryptText(w, mail.moID, mail.moHTMLBody.toUtf8(), onFailure);
    if (page && Decrypt::holdsPGPMessage(*page)) page = Decrypt::DecryptPGPMessage(w, mail.moID, *page, onFailure);
    if (!page || !mail.isReceived()) return page;
    Database db(w.DBName);
    return Mail::ofStranger(db, mail.moID, *page);
}

}  // namespace

bool Mail::GetMailDataForView(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (openObject(gui.stabEmailView) != DBID) gui.txtEmailViewForward->clear();  // it was meant for another one
    empty(gui);
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    const auto stored = mail ? readPage(w, *mail, Decrypt::OnFailure::Ask) : std::nullopt;
    if (!stored) return false;

    gui.txtEmailViewSubject->setText(mail->moSubject);
    gui.txtEmailViewSubject->setCursorPosition(0);
    if (mail->isReceived()) gui.lblEmailViewDateStampData->setText(mail->moDateReceived);
    if (mail->moMStatus == "S") gui.lblEmailViewDateStampData->setText(mail->moDateSend);
    const auto sender = GetContactByEmailAddress(db, mail->moSendByID);
    gui.txtEmailViewFrom->setText(sender ? sender->NickName : mail->moSendByID);
    gui.txtEmailViewFrom->setToolTip(mail->moSendByID.toHtmlEscaped());
    if (!mail->moToList.isEmpty()) w.ComboBoxFill(gui.cbxEmailViewTo, mail->moToList);
    if (!mail->moCcList.isEmpty()) w.ComboBoxFill(gui.cbxEmailViewCc, mail->moCcList);

    if (hasNoPage(*stored)) {
        setWords(gui.txtEmailViewer, tamedText(mail->moTextBody));
    } else {
        const QString page = hasTooManyTables(*stored) ? StripHTMLBody(*stored) : *stored;
        showHtml(w, gui.txtEmailViewer, SetImagesForEmail(page).remove("<img src=\"\" />"));
    }
    setOpenObject(gui.stabEmailView, DBID);
    return true;
}

QString Mail::GetMailDataOnly(KavettaM &w, int DBID) {
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    return mail ? readPage(w, *mail, Decrypt::OnFailure::Silent).value_or("PasswdDidNotMatch") : "";
}

void KavettaM::on_btnEmailViewDelete_clicked(bool) { deleteShown(*this, KVGui.stabEmailView); }
void KavettaM::on_btnEmailViewRemoveEmptyLines_clicked(bool) {
    showHtml(*this, KVGui.txtEmailViewer, RemoveEmptyLinesFromDoc(KVGui.txtEmailViewer->document()));
}

std::pair<QStringList, QStringList> KavettaM::ScanForImageURLs(const QString &HTMLBody) {
    QStringList addresses;
    for (const Mail::RemoteImage &image : Mail::remoteImages(HTMLBody)) addresses << image.address;
    addresses.removeDuplicates();
    for (const QString &address : addresses)
        KVGui.txtEmailViewer->document()->addResource(QTextDocument::ImageResource, QUrl(address), "");
    return {addresses, {}};
}
