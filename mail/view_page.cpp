// The page where a mail is read
#include <QApplication>
#include <QRegularExpression>

#include "core/database.h"
#include "core/kinds.h"
#include "core/richtext.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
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
    QWidget *page = w.KVGui.stabEmailSend;
    showPage(w, page);
    const bool isAtIt = openObject(page) == DBID && isChanged(w, page);
    if (!isAtIt && !Mail::GetMailDataForEdit(w, DBID, false)) return;
    setRead(w, DBID);
    writeOnPage(w, page);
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

}  // namespace

std::optional<Mail::Text> Mail::readText(KavettaM &w, const MailRecord &mail, bool mayAsk) {
    const auto onFailure = mayAsk ? Decrypt::OnFailure::Ask : Decrypt::OnFailure::Silent;
    bool isPlain = hasNoPage(mail.moHTMLBody) && mail.moTextBody.trimmed().size() > 1;
    QString words = (isPlain ? mail.moTextBody : mail.moHTMLBody).trimmed();
    bool isEncrypted = false, isPrivate = false;
    if (!isPlain) {
        isEncrypted = Encrypt::isEncrypted(words.toUtf8());
        const auto page = Decrypt::DecryptText(w, mail.moID, words.toUtf8(), onFailure);
        if (!page) return {};
        words = page->html;
        isPrivate = Encrypt::isPrivate(w, page->password);
    }
    if (Decrypt::holdsPGPMessage(words)) {
        isEncrypted = true;
        if (const auto message = Decrypt::DecryptPGPMessage(w, mail.moID, words, onFailure)) {
            words = message->html;
            isPlain = !Qt::mightBeRichText(words);
            isPrivate |= Encrypt::isPrivate(w, message->password);
        }
    }
    if (isPlain) return Text{{}, tamedText(words), isEncrypted, isPrivate};
    Database db(w.DBName);
    return Text{mail.isReceived() ? ofStranger(db, mail.moID, words) : words, {}, isEncrypted, isPrivate};
}

bool Mail::GetMailDataForView(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (openObject(gui.stabEmailView) != DBID) gui.txtEmailViewForward->clear();  // it was meant for another one
    empty(gui);
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    const auto text = mail ? readText(w, *mail) : std::nullopt;
    if (!text) return false;

    gui.txtEmailViewSubject->setText(mail->moSubject);
    gui.txtEmailViewSubject->setCursorPosition(0);
    if (mail->isReceived()) gui.lblEmailViewDateStampData->setText(mail->moDateReceived);
    if (mail->moMStatus == "S") gui.lblEmailViewDateStampData->setText(mail->moDateSend);
    const auto sender = GetContactByEmailAddress(db, mail->moSendByID);
    QString from = sender ? sender->NickName : mail->moSendByID;
    // The name came with a mail, and may be that of somebody else.
    if (sender && sender->Notes == autoAdded) from += " <" + mail->moSendByID + '>';
    gui.txtEmailViewFrom->setText(from);
    gui.txtEmailViewFrom->setCursorPosition(0);
    gui.txtEmailViewFrom->setToolTip(mail->moSendByID.toHtmlEscaped());
    w.ComboBoxFill(gui.cbxEmailViewTo, mail->moToList);
    w.ComboBoxFill(gui.cbxEmailViewCc, mail->moCcList);
    gui.cbxEmailViewTo->others = mail->otherTo;
    gui.cbxEmailViewCc->others = mail->otherCc;

    if (text->html.isEmpty()) {
        setWords(gui.txtEmailViewer, text->plain);
        linkAddresses(gui.txtEmailViewer->document());
    } else {
        showHtml(w, gui.txtEmailViewer, SetImagesForEmail(text->html));
    }
    setOpenObject(gui.stabEmailView, DBID);
    return true;
}

QString Mail::GetMailDataOnly(KavettaM &w, int DBID) {
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    if (!mail) return "";
    const auto text = readText(w, *mail, false);
    if (!text) return GetMsgText(3557);
    return text->html.isEmpty() ? Qt::convertFromPlainText(text->plain) : text->html;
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
