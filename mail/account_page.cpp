#include "mail/account_page.h"

#include <QStatusBar>

#include "editor/show_html.h"
#include "lang/texts.h"
#include "mail/accounts.h"
#include "mail/addresses.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"

namespace {

// Leads the user to what is wrong; typing replaces it.
void correct(QLineEdit *field) {
    field->setFocus();
    field->selectAll();
}

struct ServerFields {
    QLineEdit *name, *port, *login, *password;

    void show(const MailServer &server) const {
        name->setText(server.name);
        port->setText(QString::number(server.port));
        login->setText(server.login);
        password->setText(server.password);
    }
    MailServer read(const QString &protocol) const {
        const int number = port->text().trimmed().toInt();
        if (number < 1 || number > 65535) {
            correct(port);
            port->selectAll();
            throw Failure(QString("The %1 port must be a number from 1 to 65535. Your provider names it; %2 is usual.")
                              .arg(protocol, protocol == "SMTP"   ? "465"
                                             : protocol == "POP3" ? "995"
                                                                  : "993"));
        }
        return {name->text().trimmed(), number, login->text().trimmed(), password->text().trimmed()};
    }
    void enable(bool on) const {
        for (QLineEdit *field : {name, port, login, password}) field->setEnabled(on);
    }
};

ServerFields smtp(const Ui_Kavetta &gui) {
    return {gui.txtEmailAccountsSMTPServer, gui.txtEmailAccountsSMTPPort, gui.txtEmailAccountsSMTPLoginName,
            gui.txtEmailAccountsSMTPPassword};
}
ServerFields pop3(const Ui_Kavetta &gui) {
    return {gui.txtEmailAccountsPOP3Server, gui.txtEmailAccountsPOP3Port, gui.txtEmailAccountsPOP3LoginName,
            gui.txtEmailAccountsPOP3Password};
}
ServerFields imap(const Ui_Kavetta &gui) {
    return {gui.txtEmailAccountsIMAPServer, gui.txtEmailAccountsIMAPPort, gui.txtEmailAccountsIMAPLoginName,
            gui.txtEmailAccountsIMAPPassword};
}

const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabSetupEmailAccounts,
            .editor = gui.txtEmailAccountsSignature,
            .title = gui.txtEmailAccountsNickName,
            .savesItself = MailAccount::SaveMailAccount,
            .besides = {gui.cbxEmailAccountsSelectID}};
});

// Without an account there is nothing to fill in.
void enable(const Ui_Kavetta &gui, bool isOpen) {
    for (QWidget *part : std::initializer_list<QWidget *>{
             gui.txtEmailAccountsNickName, gui.txtEmailAccountsEmailAddress, gui.chkEmailAccountsIsDefault,
             gui.stabEmailSetup, gui.txtEmailAccountsSignature})
        part->setEnabled(isOpen);
}

void fillPage(KavettaM &w, const Account &account) {
    const Ui_Kavetta &gui = w.KVGui;
    // Boxes and mode first: they write usual ports and empty the fields of both protocols.
    gui.chkEmailAccountsIsDefault->setChecked(account.isDefault);
    gui.chkEmailAccountsUseSMTPSSL->setChecked(account.smtpSSL);
    gui.chkEmailAccountsUseSMTPTLS->setChecked(account.smtpTLS);
    gui.chkEmailAccountsUsePOP3SSL->setChecked(account.pop3SSL);
    (account.usesIMAP() ? gui.btnEmailAccountsIMAPSelect : gui.btnEmailAccountsPOP3Select)->setChecked(true);
    Mail::TogglePOPIMAPUI(w);
    gui.txtEmailAccountsNickName->setText(account.nickName);
    gui.txtEmailAccountsEmailAddress->setText(account.address);
    smtp(gui).show(account.smtp);
    account.usesIMAP() ? imap(gui).show(account.imap) : pop3(gui).show(account.pop3);
    showHtml(w, gui.txtEmailAccountsSignature, account.signature);
    enable(gui, account.id > 0);
    setOpenObject(gui.stabSetupEmailAccounts, account.id);
}

}  // namespace

void Mail::TogglePOPIMAPUI(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const bool usesPOP3 = gui.btnEmailAccountsPOP3Select->isChecked();
    pop3(gui).show({.port = 995});
    imap(gui).show({.port = 993});
    pop3(gui).enable(usesPOP3);
    imap(gui).enable(!usesPOP3);
}

void MailAccount::CreateNewMailAccount(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    Database db(w.DBName);
    QString address;
    while (true) {
        const auto typed = prompt(w, GetMsgText(3086), address, {400, 100}, QLineEdit::Normal, GetMsgText(3085));
        if (!typed) return;
        address = typed->trimmed().toLower();
        if (findAccount(db, address))
            message(w, 3095);
        else if (!isMailAddress(address))
            message(w, 3096);
        else
            break;
    }
    if (!mayLeave(w, gui.stabSetupEmailAccounts)) return;
    const int id = addAccount(db, address);
    gui.cbxEmailAccountsSelectID->addItem(address, id);
    gui.cbxEmailAccountsSelectID->setCurrentIndex(gui.cbxEmailAccountsSelectID->count() - 1);
    fillPage(w, *readAccount(db, id));
    gui.stabEmailSetup->setCurrentWidget(gui.stabEmailSetupSend);
    gui.txtEmailAccountsNickName->setFocus();
    gui.txtEmailAccountsNickName->selectAll();
}

void MailAccount::SaveMailAccount(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    Account account;
    account.id = openObject(gui.stabSetupEmailAccounts);
    if (account.id < 0) return;
    account.nickName = gui.txtEmailAccountsNickName->text();
    if (account.nickName.trimmed().isEmpty()) {
        correct(gui.txtEmailAccountsNickName);
        throw Failure("The account needs a name, which other people see beside your address.");
    }
    account.address = gui.txtEmailAccountsEmailAddress->text().trimmed().toLower();
    if (!isMailAddress(account.address)) {
        correct(gui.txtEmailAccountsEmailAddress);
        throw Failure(GetMsgHTML(3096), Failure::Html);
    }
    account.smtp = smtp(gui).read("SMTP");
    // The fields of the other protocol are empty.
    account.pop3 = pop3(gui).read("POP3");
    account.imap = imap(gui).read("IMAP");
    account.isDefault = gui.chkEmailAccountsIsDefault->isChecked();
    account.smtpSSL = gui.chkEmailAccountsUseSMTPSSL->isChecked();
    account.smtpTLS = gui.chkEmailAccountsUseSMTPTLS->isChecked();
    account.pop3SSL = gui.chkEmailAccountsUsePOP3SSL->isChecked();
    account.signature = gui.txtEmailAccountsSignature->document()->isEmpty()
                            ? QString()
                            : gui.txtEmailAccountsSignature->document()->toHtml("utf-8");
    Database db(w.DBName);
    if (!saveAccount(db, account)) throw Failure("This account was deleted meanwhile, so it was not saved.");
    setOpenObject(gui.stabSetupEmailAccounts, account.id);
    DB::ReadInMailAccounts(w);
    tellSaved(w, account.nickName);
}

void KavettaM::GetMailAccount() {
    Database db(DBName);
    fillPage(*this, readAccount(db, KVGui.cbxEmailAccountsSelectID->currentData().toInt()).value_or(Account()));
}

void MailAccount::showFirst(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!w.DBOpenWentFine || openObject(gui.stabSetupEmailAccounts) > 0) return;
    gui.cbxEmailAccountsSelectID->setCurrentIndex(0);
    w.GetMailAccount();
}

void KavettaM::on_cbxEmailAccountsSelectID_activated(int) {
    if (!DBOpenWentFine) return;
    QComboBox *accounts = KVGui.cbxEmailAccountsSelectID;
    const int chosen = accounts->currentData().toInt();
    const bool leave = mayLeave(*this, KVGui.stabSetupEmailAccounts);  // saving fills the list anew
    accounts->setCurrentIndex(accounts->findData(leave ? chosen : openObject(KVGui.stabSetupEmailAccounts)));
    if (leave) GetMailAccount();
}

void KavettaM::on_btnCreateNewMailAccount_clicked(bool) { MailAccount::CreateNewMailAccount(*this); }

void KavettaM::on_btnSaveMailAccount_clicked(bool) {
    if (openObject(KVGui.stabSetupEmailAccounts) < 0) return message(*this, 3002);
    MailAccount::SaveMailAccount(*this);
}

void KavettaM::on_btnDeleteMailAccount_clicked(bool) {
    const int id = openObject(KVGui.stabSetupEmailAccounts);
    if (id < 0) return message(*this, 3002);
    Database db(DBName);
    const auto account = readAccount(db, id);
    if (account && !askToDelete(*this, GetMsgHTML(4351).replace("_Address_", account->address.toHtmlEscaped()))) return;
    removeAccount(db, id);
    fillPage(*this, Account());  // not the next one, which a second click would delete, too
    DB::ReadInMailAccounts(*this);
}

void KavettaM::on_btnEmailAccountsPOP3Select_toggled(bool) { Mail::TogglePOPIMAPUI(*this); }
void KavettaM::on_btnEmailAccountsIMAPSelect_toggled(bool) { Mail::TogglePOPIMAPUI(*this); }

void KavettaM::on_chkEmailAccountsUseSMTPSSL_stateChanged() {
    const bool on = KVGui.chkEmailAccountsUseSMTPSSL->isChecked();
    if (on) KVGui.chkEmailAccountsUseSMTPTLS->setChecked(false);
    KVGui.txtEmailAccountsSMTPPort->setText(on ? "465" : "25");
}

void KavettaM::on_chkEmailAccountsUseSMTPTLS_stateChanged() {
    const bool on = KVGui.chkEmailAccountsUseSMTPTLS->isChecked();
    if (on) KVGui.chkEmailAccountsUseSMTPSSL->setChecked(false);
    KVGui.txtEmailAccountsSMTPPort->setText(on ? "587" : "25");
}

void KavettaM::on_chkEmailAccountsUsePOP3SSL_stateChanged() {
    KVGui.txtEmailAccountsPOP3Port->setText(KVGui.chkEmailAccountsUsePOP3SSL->isChecked() ? "995" : "110");
}

void DB::ReadInMailAccounts(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const int letter = openObject(gui.stabEmailSend);
    const bool isStored = letter > 0 && !isChanged(w, gui.stabEmailSend);
    const auto accounts =
        Database(w.DBName).rows("select maID, maNickName, maIsDefault, maMailAddress from MailAccounts");
    for (QComboBox *selector :
         {gui.cbxEmailSender, gui.cbxEmailAccountsSelectID, gui.cbxEmailReceiveSelectID, gui.cbxTIMSender}) {
        const QVariant chosen = selector->currentData();
        selector->clear();
        for (const Row &account : accounts) {
            const QString address = account["maMailAddress"].toString().trimmed().toLower();
            const int place = account["maIsDefault"] == "Y" ? 0 : selector->count();  // default accounts on top
            selector->insertItem(place,
                                 address.isEmpty() ? "Empty account, remove me" : account["maNickName"].toString(),
                                 account["maID"]);
            selector->setItemData(place, address.isEmpty() ? "nobody@localhost" : address, TypeRole);
        }
        const int kept = chosen.isValid() ? selector->findData(chosen) : 0;
        // A letter whose account is gone goes over to no other one by itself.
        selector->setCurrentIndex(selector == gui.cbxEmailSender && letter > 0 ? kept : qMax(0, kept));
    }
    const int shown = gui.cbxEmailAccountsSelectID->findData(openObject(gui.stabSetupEmailAccounts));
    gui.cbxEmailAccountsSelectID->setCurrentIndex(shown);
    if (isStored) setOpenObject(gui.stabEmailSend, letter);  // a new name of its account changes nothing in it
}
