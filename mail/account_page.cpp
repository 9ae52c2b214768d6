/*
 * Runs the page on which the user edits a mail account. The general page code gets a description
 * of the page with two functions: read fetches an account and returns a function that fills the
 * page later, and save checks the fields and writes them. The slots for creating, choosing, saving
 * and deleting go through that page code. What is open is asked of openObject, not of the
 * selector, which is only made to follow it. Saving and deleting fill the selectors anew from the
 * database.
 */
#include "mail/account_page.h"

#include "editor/show_html.h"
#include "lang/texts.h"
#include "mail/accounts.h"
#include "mail/addresses.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/page_fields.h"
#include "mainwindow/pages.h"

namespace {

// Holds only pointers to the page's widgets, so a copy speaks of the same fields, and one set of
// code serves SMTP, POP3 and IMAP.
struct ServerFields {
    QLineEdit *name, *port, *login, *password;

    void show(const MailServer &server) const {
        name->setText(server.name);
        port->setText(QString::number(server.port));
        login->setText(server.login);
        password->setText(server.password);
    }
    MailServer read(KavettaM &w, const QString &protocol, int usualPort) const {
        // toInt gives 0 for an empty field or for letters, so the range check catches these as
        // well.
        const int number = port->text().trimmed().toInt();
        if (number < 1 || number > 65535) {
            writeIn(w, port);
            throw Failure(QString("The %1 port must be a number from 1 to 65535. Your provider names it; %2 is usual.")
                              .arg(protocol)
                              .arg(usualPort));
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

// One list serves both directions, so a field added here is both shown and saved. Servers and
// signature need more than a plain exchange and are handled by read and save.
void exchange(const Exchange &with, const Ui_Kavetta &gui, Account &account) {
    with(gui.txtEmailAccountsNickName, account.nickName);
    with(gui.txtEmailAccountsEmailAddress, account.address);
    with(gui.chkEmailAccountsIsDefault, account.isDefault);
    with(gui.chkEmailAccountsUseSMTPSSL, account.smtpSSL);
    with(gui.chkEmailAccountsUseSMTPTLS, account.smtpTLS);
    with(gui.chkEmailAccountsUsePOP3SSL, account.pop3SSL);
}

// A DBID of 0 or less yields an empty account. The returned function owns copies of all it shows,
// as the database is closed by the time it runs.
Fill read(KavettaM &w, int DBID) {
    std::optional<Account> account = Account();
    TextWithPictures signature;
    if (DBID > 0) {
        Database db(w.DBName);
        account = readAccount(db, DBID);
        if (!account) throw Failure("This account is no longer in the database.");
        signature = readPictures(w, account->signature);
    }
    return [&gui = w.KVGui, DBID, account = *account, signature]() mutable {
        // SSL and TLS exclude each other on the page; if a row claims both, TLS wins.
        account.smtpSSL &= !account.smtpTLS;
        // This comes before the servers are shown: ticking a box can run a slot below that writes
        // the usual port, and the stored port has to have the last word.
        exchange({Exchange::ToPage}, gui, account);
        (account.usesIMAP() ? gui.btnEmailAccountsIMAPSelect : gui.btnEmailAccountsPOP3Select)->setChecked(true);
        smtp(gui).show(account.smtp);
        pop3(gui).show(account.pop3);
        imap(gui).show(account.imap);
        showHtml(gui.txtEmailAccountsSignature, signature);
        gui.cbxEmailAccountsSelectID->setCurrentIndex(gui.cbxEmailAccountsSelectID->findData(DBID));
    };
}

// The checks all come before the database is opened, so a Failure from one of them leaves the row
// as it was.
int save(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    Account account;
    exchange({Exchange::FromPage}, gui, account);
    account.id = DBID;
    account.address = account.address.trimmed().toLower();
    if (account.nickName.trimmed().isEmpty()) {
        writeIn(w, gui.txtEmailAccountsNickName);
        throw Failure("The account needs a name, which other people see beside your address.");
    }
    if (!isMailAddress(account.address)) {
        writeIn(w, gui.txtEmailAccountsEmailAddress);
        throw Failure(GetMsgHTML(3096), Failure::Html);
    }
    // Of POP3 and IMAP only the chosen one is read. The other stays as in a new Account, and
    // saveAccount writes that over what was stored.
    account.smtp = smtp(gui).read(w, "SMTP", 465);
    // What the fields of the other protocol hold is only there for whoever goes back to it.
    gui.btnEmailAccountsPOP3Select->isChecked() ? account.pop3 = pop3(gui).read(w, "POP3", 995)
                                                : account.imap = imap(gui).read(w, "IMAP", 993);
    const QTextDocument *signature = gui.txtEmailAccountsSignature->document();
    // toHtml returns a whole HTML skeleton even for an empty document, so no signature is stored
    // as an empty text.
    account.signature = signature->isEmpty() ? QString() : signature->toHtml("utf-8");
    Database db(w.DBName);
    saveAccount(db, account);
    DB::ReadInMailAccounts(w);
    return DBID;
}

// It is given a function rather than widgets, because this constant is built on loading, before
// there is a window.
const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabSetupEmailAccounts,
            .editor = gui.txtEmailAccountsSignature,
            .title = gui.txtEmailAccountsNickName,
            .first = gui.txtEmailAccountsNickName,
            .read = read,
            .save = save,
            .besides = {gui.cbxEmailAccountsSelectID, gui.chkEmailAccountsUseIMAPSSL},
            .table = "MailAccounts",
            .key = "maID"};
});

// For whoever comes to the page when nothing is open on it
void showFirst(KavettaM &w) {
    QWidget *page = w.KVGui.stabSetupEmailAccounts;
    // The first entry is a default account if there is one. With an empty box the data is invalid
    // and becomes 0, for which read makes an empty account.
    if (w.DBOpenWentFine && page->isVisible() && openObject(page) < 0)
        follow(w, page, w.KVGui.cbxEmailAccountsSelectID->itemData(0).toInt());
}

}  // namespace

void MailAccount::connectPage(KavettaM &w) {
    // Either of the two tab widgets can bring the page into view, so both are watched.
    for (QTabWidget *tabs : {w.KVGui.stabSetup, w.KVGui.tabMainR})
        QObject::connect(tabs, &QTabWidget::currentChanged, &w, [&w] { guard(w, [&] { showFirst(w); }); });
    QObject::connect(&w, &KavettaM::pageSettled, &w, [&w](const QWidget *page) {
        if (page == w.KVGui.stabSetupEmailAccounts) Mail::TogglePOPIMAPUI(w);
    });
}

void Mail::TogglePOPIMAPUI(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    // Without an open account both sets of fields are locked, but the chosen protocol's frame
    // still shows.
    const bool isOpen = openObject(gui.stabSetupEmailAccounts) > 0;
    const bool usesPOP3 = gui.btnEmailAccountsPOP3Select->isChecked();
    pop3(gui).enable(isOpen && usesPOP3);
    imap(gui).enable(isOpen && !usesPOP3);
    gui.fraEmailAccountsPOP3->setVisible(usesPOP3);
    gui.fraEmailAccountsIMAP->setVisible(!usesPOP3);
}

void MailAccount::CreateNewMailAccount(KavettaM &w) {
    const auto ask = [&] {
        // The check returns the number of the text that says what is wrong, or 0 if nothing is.
        // The form is tested first, so only a proper address is looked up.
        return Mail::askAddress(w, GetMsgText(3086), GetMsgText(3085), [](Database &db, const QString &address) {
            return !isMailAddress(address) ? 3096 : findAccount(db, address) ? 3095 : 0;
        });
    };
    const auto make = [&](const QString &address) -> Object {
        Database db(w.DBName);
        const int id = addAccount(db, address);
        // The new entry has to be in the box when the page is filled, as the function from read
        // selects it by its id.
        w.KVGui.cbxEmailAccountsSelectID->addItem(address, id);
        return {id, 0, 0, address};
    };
    if (turnToNew(w, w.KVGui.stabSetupEmailAccounts, ask, make))
        w.KVGui.stabEmailSetup->setCurrentWidget(w.KVGui.stabEmailSetupSend);
}

bool MailAccount::SaveMailAccount(KavettaM &w) { return savePage(w, w.KVGui.stabSetupEmailAccounts); }

void KavettaM::GetMailAccount() {
    QComboBox *accounts = KVGui.cbxEmailAccountsSelectID;
    // Taken before the box is set back to the open account, which would lose the choice.
    const int chosen = accounts->currentData().toInt();
    accounts->setCurrentIndex(accounts->findData(openObject(KVGui.stabSetupEmailAccounts)));  // until it is there
    turnTo(*this, KVGui.stabSetupEmailAccounts, chosen);
}
// The signal activated comes only from the user, so setCurrentIndex in this code doesn't lead back
// here.
void KavettaM::on_cbxEmailAccountsSelectID_activated(int) {
    if (DBOpenWentFine) GetMailAccount();
}

void KavettaM::on_btnCreateNewMailAccount_clicked(bool) { MailAccount::CreateNewMailAccount(*this); }

void KavettaM::on_btnSaveMailAccount_clicked(bool) { MailAccount::SaveMailAccount(*this); }

void KavettaM::on_btnDeleteMailAccount_clicked(bool) {
    const int id = openObject(KVGui.stabSetupEmailAccounts);
    if (id < 0) return message(*this, 3002);
    Database db(DBName);
    const auto account = readAccount(db, id);
    // If the row is already gone, there is nothing to ask, and the page is just closed. The
    // address is escaped because it goes into HTML.
    if (account && !askToDelete(*this, GetMsgHTML(4351).replace("_Address_", account->address.toHtmlEscaped()))) return;
    removeAccount(db, id);
    closePages(*this, {id});  // and doesn't show the next one, which a second click would delete, too
    DB::ReadInMailAccounts(*this);
}

void KavettaM::on_btnEmailAccountsPOP3Select_toggled(bool) { Mail::TogglePOPIMAPUI(*this); }
void KavettaM::on_btnEmailAccountsIMAPSelect_toggled(bool) { Mail::TogglePOPIMAPUI(*this); }

void KavettaM::on_chkEmailAccountsUseSMTPSSL_stateChanged() {
    const bool on = KVGui.chkEmailAccountsUseSMTPSSL->isChecked();
    // Unticking TLS runs its slot, which writes 25, so the port is set after it: going from TLS to
    // SSL gives 25, then 465. The TLS slot below relies on the same order.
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
    Database db(w.DBName);
    const auto accounts = db.rows("select maID, maNickName, maIsDefault, maMailAddress from MailAccounts");
    const QVariant sender =
        db.value("select moSendByID from MailObj where moID=:letter", {{"letter", openObject(gui.stabEmailSend)}});
    // Compared before the boxes are cleared; afterwards it could not be told whether the user had
    // changed the sender.
    const bool isStored = contentOf(gui.cbxEmailSender).entered == storedContent(gui.cbxEmailSender).entered;
    for (QComboBox *selector :
         {gui.cbxEmailSender, gui.cbxEmailAccountsSelectID, gui.cbxEmailReceiveSelectID, gui.cbxTIMSender}) {
        const QVariant chosen = selector->currentData();
        selector->clear();
        for (const Row &account : accounts) {
            const QString address = account["maMailAddress"].toString().trimmed().toLower();
            // Others are appended, so A, B and C with B as default become B, A, C. Of several
            // defaults the last one read is on top.
            const int place = account["maIsDefault"] == "Y" ? 0 : selector->count();  // default accounts on top
            selector->insertItem(place,
                                 address.isEmpty() ? "Empty account, remove me" : account["maNickName"].toString(),
                                 account["maID"]);
            selector->setItemData(place, address.isEmpty() ? "nobody@localhost" : address, TypeRole);
        }
        // This is -1 when the account is gone. qMax makes that the first entry, except for a
        // letter with a stored sender, whose box then shows none.
        const int kept = selector->findData(chosen);
        // A letter whose account is gone goes over to no other one by itself.
        const bool mayBeNone = selector == gui.cbxEmailSender && !sender.toString().isEmpty();
        selector->setCurrentIndex(mayBeNone ? kept : qMax(0, kept));
    }
    // The loop may have fallen back to the first entry here, too, but this box must name the
    // account on the page, or none.
    const int shown = gui.cbxEmailAccountsSelectID->findData(openObject(gui.stabSetupEmailAccounts));
    gui.cbxEmailAccountsSelectID->setCurrentIndex(shown);
    if (isStored) setStored(gui.cbxEmailSender);  // a new name of its account changes nothing in a letter
}
