// What a stored mail says, for the pages that show it or go on with it
#include "core/database.h"
#include "core/long_text.h"
#include "core/richtext.h"
#include "lang/texts.h"
#include "mail/body.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

QString Mail::Text::asHtml() const {
    return html.isEmpty() ? "<p style=\"white-space: pre-wrap\">" + plain.toHtmlEscaped() + "</p>" : html;
}

std::optional<Mail::Text> Mail::readText(KavettaM &w, const MailRecord &mail, Tables tables,
                                         Decrypt::OnFailure onFailure) {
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
    if (isPlain) {
        if (mail.isReceived()) words = withoutFlood(words, TextForm::Plain);
        return Text{{}, words, isEncrypted, isPrivate};
    }
    Database db(w.DBName);
    if (mail.isReceived()) words = ofStranger(db, mail.moID, words);
    if (mail.isReceived() && tables == Tables::Few && hasTooManyTables(words)) words = StripHTMLBody(words);
    return Text{words, {}, isEncrypted, isPrivate};
}

std::optional<Mail::Text> Mail::readToSend(KavettaM &w, const MailRecord &mail, Tables tables) {
    const auto text = readText(w, mail, tables);
    const bool isSecret = text && text->isPrivate && mail.isReceived();
    return isSecret && !askToOpen(w, 4951, mail.moSubject) ? std::nullopt : text;
}

QString Mail::GetMailDataOnly(KavettaM &w, int DBID) {
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    if (!mail) return "";
    const auto text = readText(w, *mail, Tables::Few, Decrypt::OnFailure::Silent);
    if (!text) return GetMsgText(3557);
    return text->html.isEmpty() ? Qt::convertFromPlainText(text->plain) : text->html;
}
