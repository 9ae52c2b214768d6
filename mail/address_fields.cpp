// Recipients of mails, invitations and invoices: each is an entry of a list that unfolds, with its address as data.
#include <QCompleter>
#include <QTimer>

#include "core/invoice.h"
#include "core/richtext.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/addresses.h"
#include "mail/contact_page.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mainwindow/completion.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/tree.h"

namespace {

// Nobody stands in a list twice, but two people may share an address.
void add(KavettaM &w, QComboBox *box, const QVector<Address> &people) {
    QMultiHash<QString, int> listed;
    for (int i = 0; i < box->count(); ++i) listed.insert(box->itemData(i, TypeRole).toString().toLower(), i);
    for (const Address &person : people) {
        const QString address = person.address.toLower();
        bool isListed = false;
        for (const int i : listed.values(address)) {
            const Address other = {box->itemText(i), person.address};
            isListed |=
                isNameless(person) || isNameless(other) || other.name.compare(person.name, Qt::CaseInsensitive) == 0;
            if (isNameless(other)) box->setItemText(i, person.name);
        }
        if (isListed) continue;
        const int last = box->count();
        listed.insert(address, last);
        box->addItem(person.name, -1);
        box->setItemData(last, person.address, TypeRole);
    }
    QHash<QString, int> times;
    for (int i = 0; i < box->count(); ++i) ++times[box->itemText(i).toCaseFolded()];
    for (int i = 0; i < box->count(); ++i) {
        const Address person{box->itemText(i), box->itemData(i, TypeRole).toString()};
        box->setItemData(i, times[person.name.toCaseFolded()] > 1 || w.Contacts->needsAddress(person),
                         NeedsAddressRole);
    }
}

// Says who can't get mail, as HTML; empty when all can.
QString whoLacksAddress(const QVector<Address> &people) {
    for (const Address &person : people)
        if (person.address.isEmpty() || person.address.endsWith(noAddress, Qt::CaseInsensitive))
            return GetMsgHTML(3252).replace("_Name_", person.name.toHtmlEscaped());
    return {};
}

// Moves what was typed into the list. What names nobody stays where it can be corrected.
bool take(KavettaM &w, QLineEdit *field, QComboBox *box, bool onlyOne = false) {
    if (picksOffered(field) || field->text().trimmed().isEmpty()) return false;
    const auto people = Mail::meant(w, field);
    if (!people) return false;
    // A box would take the cursor from the field, which tells of that, too.
    QString reason = onlyOne ? QString() : wordsOf(whoLacksAddress(*people));
    if (people->isEmpty() || (onlyOne && people->size() > 1))
        reason = "Enter an email address like name@example.org, then press Return.";
    if (!reason.isEmpty()) {
        w.statusBar()->showMessage(reason, 5000);
        return false;
    }
    if (onlyOne) box->clear();
    add(w, box, *people);
    box->setCurrentIndex(box->count() - 1);
    field->clear();
    return true;
}

}  // namespace

// Their addresses may just have been corrected on the page of contacts. Nothing when the user goes on there.
static std::optional<QVector<Address>> reached(KavettaM &w, QVector<Address> people) {
    const QWidget *page = w.KVGui.tabContacts;
    Database db(w.DBName);
    for (Address &person : people) {
        if (!isChanged(w, page)) break;
        const auto before = GetContactByEmailAddress(db, person.address, person.name);
        if (!before || before->DBID != openObject(page)) continue;
        if (!saveFirst(w, {before->DBID})) return {};
        const auto contact = readContact(db, before->DBID);
        if (!contact) continue;
        if (person.name == before->NickName) person.name = contact->NickName;
        person.address = contact->MailAddress;
    }
    return people;
}

std::optional<QVector<Address>> Mail::meant(KavettaM &w, QLineEdit *field) {
    Database db(w.DBName);
    const QVector<Address> people = findPeople(db, field->text());
    QCompleter *offers = field->completer();
    if (!people.isEmpty() || !offers) return reached(w, people);
    const bool isOpen = offers->popup()->isVisible();
    offers->setCompletionPrefix(field->text());
    if (offers->completionCount() == 0) return people;
    if (offers->completionCount() == 1 && isOpen) return reached(w, findPeople(db, offers->currentCompletion()));
    w.statusBar()->showMessage(GetMsgText(4350), 5000);
    // The key that brought us here closes the list. Whoever has gone on to write elsewhere isn't called back.
    QTimer::singleShot(0, field, [field] {
        if (field->hasFocus() && !field->text().isEmpty()) field->completer()->complete();
    });
    return {};
}

bool Mail::takeTyped(QLineEdit *field) {
    if (!field->text().trimmed().isEmpty()) emit field->returnPressed();
    return field->text().trimmed().isEmpty();
}

std::optional<QString> Mail::askAddress(KavettaM &w, const QString &question, const QString &title,
                                        const std::function<int(Database &, const QString &)> &refusal) {
    QString address;
    while (const auto typed = prompt(w, question, address, {400, 100}, QLineEdit::Normal, title)) {
        address = typed->trimmed().toLower();
        Database db(w.DBName);
        const int number = refusal(db, address);
        if (!number) return address;
        message(w, number);
    }
    return {};
}

bool Mail::canGetMail(KavettaM &w, const QVector<Address> &people) {
    const QString reason = whoLacksAddress(people);
    if (!reason.isEmpty()) messageHtml(w, reason);
    return reason.isEmpty();
}

void KavettaM::ComboBoxFill(QComboBox *cbxTarget, const QString &rawList) {
    if (rawList.size() < 3) return;
    cbxTarget->clear();
    cbxTarget->setDuplicatesEnabled(false);
    add(*this, cbxTarget, readAddresses(rawList));
}

QString KavettaM::ComboBox2List(QComboBox *cbxSource) {
    QVector<Address> people;
    for (int i = 0; i < cbxSource->count(); ++i)
        people << Address{cbxSource->itemText(i), cbxSource->itemData(i, TypeRole).toString()};
    return writeAddresses(people);
}

QString KavettaM::GetFromNickName(const QString &EmailFromID) {
    const int bracket = EmailFromID.indexOf('<');
    const QString name = EmailFromID.left(qMax(0, bracket)).remove('"').trimmed();
    if (name.isEmpty()) return EmailFromID.mid(bracket + 1).section('@', 0, 0).trimmed();
    return name.indexOf('@') > 0 ? name.section('@', 0, 0).remove(',').replace('.', ' ').trimmed() : name;
}

void KavettaM::on_txtEmailSendTo_returnPressed() { take(*this, KVGui.txtEmailSendTo, KVGui.cbxEmailSendTo); }
void KavettaM::on_txtEmailSendCc_returnPressed() { take(*this, KVGui.txtEmailSendCc, KVGui.cbxEmailSendCc); }
void KavettaM::on_txtTIMInvite_returnPressed() {
    if (!take(*this, KVGui.txtTIMInvite, KVGui.cbxTIMInvited)) return;
    // Whoever invites others plans a meeting, which they can accept or decline.
    if (KVGui.cbxTIMType->currentData() == "StandaloneTask")
        KVGui.cbxTIMType->setCurrentIndex(KVGui.cbxTIMType->findData("MeetingRequest"));
}

// Paper wants the organization and a name, and in mails he may be called "office".
static QString nameOnInvoice(const Address &customer, const std::optional<ContactRecord> &contact) {
    if (!contact || (!isNameless(customer) && contactName(customer.name) != contactName(contact->NickName)))
        return customer.name;  // somebody else at that address
    // A new contact has names of small letters, which were made of his first address.
    const auto isMade = [](const QString &name) { return name == name.toLower() && name != name.toUpper(); };
    const QString first = contact->FirstName, last = contact->LastName, organisation = contact->Organisation.trimmed();
    QString name = (first + ' ' + last).trimmed();
    const QString typed = isMade(first) ? last : first, nickName = contact->NickName;
    const bool isUntouched = name.isEmpty() || isMade(name), isHalfMade = isMade(first) || isMade(last);
    // "Maier pays late" is for nobody else's eyes.
    const bool isAsLong = nickName.contains(typed) && nickName.count(' ') == name.count(' ');
    const bool isWhole = !typed.isEmpty() && (isAsLong || nickName.endsWith(' ' + typed));  // "Dr. Jo Weaver"
    if ((isUntouched && !isMade(nickName)) || (isHalfMade && isWhole))  // "Jo Weaver", and not "j Weaver"
        name = nickName;
    else if (!organisation.isEmpty() && first == contact->MailAddress.section('@', 0, 0))
        name = last;  // nobody at "Mill Ltd" is called "info Mill"
    QStringList names = {organisation};
    // The cards of other programs have his name there, too: "Kern, Ida"
    const QStringList words = name.split(' '), known = organisation.split(QRegularExpression("[ ,]+"));
    if (!std::all_of(words.begin(), words.end(),
                     [&](const QString &word) { return known.contains(word, Qt::CaseInsensitive); }))
        names << name;
    names.removeAll("");
    return names.isEmpty() ? customer.name : names.join('\n');
}

void KavettaM::on_txtCreateInvoiceFor_returnPressed() {
    QComboBox *recipient = KVGui.cbxCreateInvoiceFor;
    if (!take(*this, KVGui.txtCreateInvoiceFor, recipient, true)) return;
    const Address customer{recipient->itemText(0), recipient->itemData(0, TypeRole).toString()};
    Database db(DBName);
    const auto contact = GetContactByEmailAddress(db, customer.address, customer.name);
    recipient->setWhatsThis(QString::number(contact ? contact->DBID : -1));
    const QString address = Mail::postalAddress(*this, customer);
    QTextEdit *onInvoice = KVGui.txtCreateInvoiceContactData;
    address.isEmpty() ? setWords(onInvoice, nameOnInvoice(customer, contact)) : showHtml(*this, onInvoice, address);
    onInvoice->document()->setModified(true);  // as if the user had typed it
}

QString Mail::postalAddress(KavettaM &w, const Address &person) {
    Database db(w.DBName);
    const auto contact = GetContactByEmailAddress(db, person.address, person.name);
    const auto notes = contact ? Decrypt::DecryptText(w, contact->DBID, contact->Notes) : std::nullopt;
    return notes ? inBrackets(notes->html) : QString();
}

// The completer of all fields that take an address
static Offers *offersPeople(KavettaM &w) {
    auto *completer = new Offers(&w);
    // Who is picked is taken at once. Queued, as the field writes the choice itself when it is told.
    const auto take = [completer](const QString &picked) {
        auto *field = qobject_cast<QLineEdit *>(completer->widget());
        if (!field) return;
        const int comma = picked.lastIndexOf(", ");
        field->setText(picked.left(comma) + " <" + picked.mid(comma + 2) + '>');
        emit field->returnPressed();
    };
    QObject::connect(completer, qOverload<const QString &>(&QCompleter::activated), completer, take,
                     Qt::QueuedConnection);
    for (QLineEdit *field : {w.KVGui.txtTIMInvite, w.KVGui.txtEmailSendCc, w.KVGui.txtEmailSendTo,
                             w.KVGui.txtEmailViewForward, w.KVGui.txtCreateInvoiceFor})
        field->setCompleter(completer);
    return completer;
}

void DB::ReadInMailContacts(KavettaM &w) {
    QStringList contacts, fullNames;
    Database db(w.DBName);
    w.Contacts = std::make_shared<AddressBook>(db);
    for (const Row &row : db.rows("select mcNickName, mcMailAddress, mcFirstName || ' ' || mcLastName "
                                  "as fullName from MailContacts")) {
        QString address = row["mcMailAddress"].toString();
        if (address.indexOf('<') > 0) address.remove(0, address.indexOf('<'));
        while (address.startsWith('<')) address.remove(0, 1);
        while (address.endsWith('<')) address.chop(1);
        while (address.startsWith('>')) address.remove(0, 1);
        while (address.endsWith('>')) address.chop(1);
        contacts << row["mcNickName"].toString().remove('\'').remove('"').remove('\n') + ", " + address;
        fullNames << row["fullName"].toString();
    }
    if (!w.mcCompleter) w.mcCompleter = offersPeople(w);
    w.mcCompleter->offer(contacts, fullNames);
}

void KavettaM::on_btnEmailDelSentTo_clicked(bool) {
    KVGui.cbxEmailSendTo->removeItem(KVGui.cbxEmailSendTo->currentIndex());
}
void KavettaM::on_btnEmailDelSentCc_clicked(bool) {
    KVGui.cbxEmailSendCc->removeItem(KVGui.cbxEmailSendCc->currentIndex());
}
