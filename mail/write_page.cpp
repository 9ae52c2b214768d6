// The page where a mail is written
#include <QRegularExpression>
#include <QStatusBar>
#include <QTextDocumentFragment>

#include "core/kinds.h"
#include "core/names.h"
#include "core/references.h"
#include "editor/documents.h"
#include "editor/edit.h"
#include "editor/insert_images.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/addresses.h"
#include "mail/body.h"
#include "mail/contact_page.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mail/mime.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/web.h"
#include "tree/copy.h"
#include "tree/place.h"
#include "tree/removal.h"
#include "tree/tree.h"

static void attach(KavettaM &w, int DBID);

static void save(KavettaM &w) {
    const QWidget *page = w.KVGui.stabEmailSend;
    openObject(page) < 0 && isChanged(w, page) ? void(Mail::CreateNewEmail(w)) : void(Mail::SaveEmail(w));
}

// The last run's progress and its button belong to the mail that was there.
static void prepare(const Ui_Kavetta &gui) {
    for (QWidget *field :
         std::initializer_list<QWidget *>{gui.txtEmailSendTo, gui.txtEmailSendCc, gui.txtEmailSendSubject})
        field->setEnabled(true);
    gui.btnSendEmail->setText("Send");
    gui.pbarEmailSendStatus->setFormat("");
    gui.pbarEmailSendStatus->hide();
}

static const HoldsObject writing([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabEmailSend,
            .editor = gui.txtEmailEditor,
            .title = gui.txtEmailSendSubject,
            .savesItself = save,
            .attach = attach,
            .clear = [](KavettaM &w) { prepare(w.KVGui); },
            .besides = {gui.txtEmailSendTo, gui.txtEmailSendCc},
            .lists = {gui.cbxEmailSendTo, gui.cbxEmailSendCc},
            .encrypt = gui.chkEmailSendEncrypt,
            .type = Entry::Email};
});

namespace {

QString nameFor(const QString &subject) { return subject.isEmpty() ? "Untitled" : subject; }

void fillPeople(KavettaM &w, QComboBox *box, const QVector<Address> &people) {
    box->clear();
    if (!people.isEmpty()) w.ComboBoxFill(box, writeAddresses(people));
}

// A letter that was begun leaves from the account that it was written with. When that is gone, the user chooses another
// one. What is new leaves from the account that the old mail came to.
void chooseSender(const Ui_Kavetta &gui, const MailRecord &mail) {
    const bool isBegun = !mail.isReceived() && !mail.moSendByID.isEmpty();
    const QString address = (isBegun ? mail.moSendByID : mail.moReceivedByID).trimmed();
    const int account = gui.cbxEmailSender->findData(address, TypeRole, Qt::MatchFixedString);
    gui.cbxEmailSender->setCurrentIndex(isBegun ? account : qMax(0, account));
}

// Of a mail that the user goes on with. Its words go out with the password for sharing, and whoever has sent them knows
// that one: he may want to read what the private password alone should open.
std::optional<Mail::Text> readToSend(KavettaM &w, const MailRecord &mail) {
    const auto text = Mail::readText(w, mail);
    const bool isSecret = text && text->isPrivate && mail.isReceived();
    return isSecret && !askToOpen(w, 4951, mail.moSubject) ? std::nullopt : text;
}

void setText(KavettaM &w, const Mail::Text &text) {
    QTextEdit *editor = w.KVGui.txtEmailEditor;
    editor->clear();
    editor->setAcceptRichText(!text.html.isEmpty() || text.plain.isEmpty());
    if (text.html.isEmpty()) return setWords(editor, text.plain);
    showHtml(w, editor, text.html);
}

void addText(KavettaM &w, const Mail::Text &text) {
    QTextEdit *editor = w.KVGui.txtEmailEditor;
    if (text.encrypted) w.KVGui.chkEmailSendEncrypt->setChecked(true);
    const QString words = "<p style=\"white-space: pre-wrap\">" + text.plain.toHtmlEscaped() + "</p>";
    Doc::append(w, editor, text.html.isEmpty() ? words : text.html);
}

void showMail(KavettaM &w, const MailRecord &mail, const Mail::Text &text) {
    const Ui_Kavetta &gui = w.KVGui;
    setOpenObject(gui.stabEmailSend, 0);
    prepare(gui);
    gui.txtEmailSendSubject->setText(mail.moSubject);
    gui.txtEmailSendTo->clear();
    gui.txtEmailSendCc->clear();
    fillPeople(w, gui.cbxEmailSendTo, readAddresses(mail.moToList));
    fillPeople(w, gui.cbxEmailSendCc, readAddresses(mail.moCcList));
    chooseSender(gui, mail);
    gui.chkEmailSendEncrypt->setChecked(text.encrypted);
    setText(w, text);
    if (mail.isReceived()) clearPageColor(gui.txtEmailEditor->document());
}

// A letter to nobody keeps its owner, and one whose account is gone its sender.
void store(KavettaM &w, Database &db, int DBID, int owner, const Encrypt::PageText &mail) {
    const Ui_Kavetta &gui = w.KVGui;
    mail.storeFiles();
    const QString sender = gui.cbxEmailSender->currentData(TypeRole).toString();
    const QString subject = gui.txtEmailSendSubject->text();
    const QString to = w.ComboBox2List(gui.cbxEmailSendTo), cc = w.ComboBox2List(gui.cbxEmailSendCc);
    const QString from = gui.cbxEmailSender->currentText().trimmed() + " <" + sender + ">";
    MimePart message = multipart("alternative");
    message.add("Subject", subject).add("From", from).add("To", to);
    message.parts << textPart("plain", mail.words) << textPart("html", mail.html);
    const int changed = db.run(
        "update MailObj set moType=2, moBelongsToID=iif(:owner, :owner, moBelongsToID), moSizeExclAttachments=:size, "
        "moSizeInclAttachments=:size, "
        "monofAttachments=0, moMsgID='', moRStatus='', moMStatus='N', moDisplayName=:subject, moSubject=:subject, "
        "moDateSend='', moDateReceived='', moToList=:to, moCcList=:cc, "
        "moSendByID=iif(:sender='' and moMStatus!='R', moSendByID, :sender), moReceivedByID=:first, "
        "moAttachmentIDs='0', moBodyFormat='emailhtml', moTextBody=:text, moHTMLBody=:html, moData=:data "
        "where moID=:DBID",
        {{"owner", owner},
         {"size", mail.size},
         {"subject", subject},
         {"to", to},
         {"cc", cc},
         {"sender", sender},
         {"first", to.section(';', 0, 0)},
         {"text", mail.words},
         {"html", mail.html},
         {"data", QString::fromLatin1(message.toBytes())},
         {"DBID", DBID}});
    if (changed == 0)
        throw Failure("This email is no longer in the database, so it was not saved. Copy its text into a new email.");
}

// Everybody who gets the mail is in the address book and in the tree. Gives the contact of the last one, 0 for nobody.
int ownerAmong(Database &db, KavettaM &w, const QVector<Address> &people, QVector<Object> &added) {
    int owner = 0;
    for (const Address &person : people) {
        const auto known = GetContactByEmailAddress(db, person.address);
        if (known) {
            owner = known->DBID;
            const Object object{known->DBID, Root::Contacts, Entry::Contact, known->NickName};
            const auto isIt = [&](const Object &other) { return other.id == object.id; };
            if (KVTree::TreeViewNodeSearchByID(w, owner) || std::any_of(added.begin(), added.end(), isIt)) continue;
            journal(db, object);
            added << object;
        } else {
            ContactRecord contact;
            contact.NickName = person.name;
            contact.MailAddress = person.address.trimmed().toLower();
            contact.Notes = "Auto added by Kavetta during send of email, remove if unwanted.";
            added << AddContact(db, contact);
            owner = added.last().id;
        }
    }
    return owner;
}

// The mail on the page stays as it came: the user goes on in a copy with all its files, which gets its text when it is
// saved.
int writeOnCopy(KavettaM &w, int DBID, const QString &name, int parent) {
    const Ui_Kavetta &gui = w.KVGui;
    Database db(w.DBName);
    QVector<Copy> copies;
    db.transaction([&] {
        copies = copyObject(db, DBID, Entry::Email, name, parent);
        db.run(
            "update MailObj set moMStatus='N', moRStatus='R', moTextBody='', moHTMLBody='', moData='' where moID=:id",
            {{"id", copies.first().id}});
    });
    showCopies(w, copies);
    QHash<int, int> newIDs;
    for (const Copy &copy : copies) newIDs[copy.original] = copy.id;
    const QString html = gui.txtEmailEditor->toHtml(), own = renumbered(html, newIDs, Others::Stay);
    if (own != html) {
        QTextCursor caret = gui.txtEmailEditor->textCursor();
        const int place = caret.position();
        showHtml(w, gui.txtEmailEditor, own);
        caret.setPosition(qMin(place, gui.txtEmailEditor->document()->characterCount() - 1));
        gui.txtEmailEditor->setTextCursor(caret);
    }
    const int draft = copies.first().id;
    setOpenObject(gui.stabEmailSend, draft);
    gui.txtEmailEditor->document()->setModified(true);  // until it is stored, which can fail
    gui.tvKavetta->goTo(gui.tvKavetta->find(draft));    // what is deleted now is the copy, not the mail
    return draft;
}

// What the user attaches goes into his own mail, and never into one that he received: that becomes a draft first.
int mailToWrite(KavettaM &w) {
    const QWidget *page = w.KVGui.stabEmailSend;
    Database db(w.DBName);
    if (const auto mail = readMail(db, openObject(page)); mail && mail->isReceived()) Mail::SaveEmail(w);
    return openObject(page);
}

}  // namespace

int Mail::CreateNewEmail(KavettaM &w, std::optional<QString> subject, const QVector<Address> &to,
                         std::optional<int> parent) {
    if (!databaseIsOpen(w)) return -1;
    const Ui_Kavetta &gui = w.KVGui;
    if (!subject) subject = prompt(w, GetMsgText(3078), {}, {400, 100}, QLineEdit::Normal, GetMsgText(3077));
    if (!subject) return -1;
    // Whoever has begun to write on the empty page goes on in the new mail.
    const bool begun = openObject(gui.stabEmailSend) < 0 && isChanged(w, gui.stabEmailSend);
    if (!begun && !mayLeave(w, gui.stabEmailSend)) return -1;

    if (openObject(gui.stabEmailSend) > 0) gui.chkEmailSendEncrypt->setChecked(false);  // that was for the mail before
    if (!begun) {
        setOpenObject(gui.stabEmailSend, 0);  // first: if the new one can't be stored, the old one isn't an empty page
        setWords(gui.txtEmailEditor, {});
    }
    Database db(w.DBName);
    const Encrypt::PageText text = Encrypt::textOf(w, db, gui.stabEmailSend);  // or all stays as it is
    prepare(gui);
    for (QLineEdit *field : {gui.txtEmailSendTo, gui.txtEmailSendCc}) field->clear();
    for (QComboBox *people : {gui.cbxEmailSendTo, gui.cbxEmailSendCc}) people->clear();
    gui.txtEmailSendSubject->setText(NameSanatize(*subject));
    gui.txtEmailEditor->setAcceptRichText(true);
    fillPeople(w, gui.cbxEmailSendTo, to);
    if (!begun) gui.cbxEmailSender->setCurrentIndex(0);  // the default account
    const QString written = gui.txtEmailSendSubject->text();
    const Object mail = addObject(db, parent ? *parent : placeForNew(w, Root::Contacts), Entry::Email, nameFor(written),
                                  {{"moBelongsToID", Root::Contacts},
                                   {"moSubject", written},
                                   {"moSizeExclAttachments", text.size},
                                   {"moSizeInclAttachments", text.size},
                                   {"moMStatus", "N"},
                                   {"moToList", writeAddresses(to)},
                                   {"moAttachmentIDs", "0"},
                                   {"moBodyFormat", "emailhtml"},
                                   {"moTextBody", text.words},
                                   {"moHTMLBody", text.html}});
    showMade(w, mail, "_email.png");
    setOpenObject(gui.stabEmailSend, mail.id);
    writeOnPage(w, gui.stabEmailSend);
    return mail.id;
}

bool Mail::GetMailDataForEdit(KavettaM &w, int DBID, bool AppendMode) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!AppendMode && !mayLeave(w, gui.stabEmailSend)) return false;
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    auto text = mail ? readToSend(w, *mail) : std::nullopt;
    if (!text) return false;
    if (AppendMode) {
        addText(w, *text);
        return true;
    }
    showMail(w, *mail, *text);
    const auto sender = mail->isReceived() ? GetContactByEmailAddress(db, mail->moSendByID) : std::nullopt;
    // Whom the user may want to write to
    if (sender) gui.txtEmailSendTo->setText(sender->NickName + " <" + sender->MailAddress + '>');
    setOpenObject(gui.stabEmailSend, DBID);
    return true;
}

std::optional<Mail::Saved> Mail::SaveEmail(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    int DBID = openObject(gui.stabEmailSend);
    if (DBID <= Root::New) {
        message(w, 3002);
        return {};
    }
    Database db(w.DBName);
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (const auto mail = readMail(db, DBID); mail && mail->isReceived())
        DBID = writeOnCopy(w, DBID, nameFor(mail->moSubject),
                           item && item->parent() ? itemId(item->parent()) : Root::Contacts);
    for (QLineEdit *people : {gui.txtEmailSendTo, gui.txtEmailSendCc}) takeTyped(people);
    const QVector<Address> people = readAddresses(w.ComboBox2List(gui.cbxEmailSendTo));
    const Encrypt::PageText mail = Encrypt::textOf(w, db, gui.stabEmailSend);
    QVector<Object> added;
    db.transaction([&] { store(w, db, DBID, ownerAmong(db, w, people, added), mail); });
    for (const Object &contact : added) showNew(w, contact, "_folder.png");
    if (!added.isEmpty()) DB::ReadInMailContacts(w);  // the next mail offers them
    setOpenObject(gui.stabEmailSend, DBID);
    const QString name = nameFor(gui.txtEmailSendSubject->text());
    if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID)) item->setText(0, name);
    tellSaved(w, name);
    return Saved{DBID, gui.txtEmailSendSubject->text()};
}

// Who wrote the mail to whom, above its text; the user writes above that.
static void insertHeader(const Ui_Kavetta &gui, const MailRecord &mail) {
    const QString date = mail.moDateReceived.isEmpty() ? mail.moDateSend : mail.moDateReceived;
    QTextCursor top(gui.txtEmailEditor->document());
    top.insertHtml(
        QString("<br><hr size=2 width=\"100%\" align=left><b>From: </b>%1<br><b>To: </b>%2<br>"
                "<b>Received at: </b>%3<hr size=2 width=\"100%\" align=left><br>")
            .arg(mail.moSendByID.toHtmlEscaped(), mail.moReceivedByID.toHtmlEscaped(), date.toHtmlEscaped()));
    gui.txtEmailEditor->moveCursor(QTextCursor::Start);
}

int Mail::answer(KavettaM &w, int DBID, int parent, const QVector<Address> &to, const QVector<Address> &cc) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!mayLeave(w, gui.stabEmailSend)) return -1;
    Database db(w.DBName);
    auto mail = readMail(db, DBID);
    auto text = mail ? readToSend(w, *mail) : std::nullopt;
    if (!text) return -1;

    mail->moToList = writeAddresses(to);
    mail->moCcList = writeAddresses(cc);
    showMail(w, *mail, *text);
    insertHeader(gui, *mail);
    gui.cbxEmailSender->setCurrentIndex(qMax(0, gui.cbxEmailSender->currentIndex()));
    const int draft = writeOnCopy(w, DBID, "OUT: " + nameFor(mail->moSubject), parent);
    writeOnPage(w, gui.stabEmailSend);
    const Encrypt::PageText written = Encrypt::textOf(w, db, gui.stabEmailSend);
    db.transaction([&] { store(w, db, draft, parent, written); });
    setOpenObject(gui.stabEmailSend, draft);
    return draft;
}

bool Mail::isForMails(int EntryType) {
    return QStringList({"MailObj", "DocObj", "TrackObj", "binObj"}).contains(kindOf(EntryType).table);
}

// A text is added to that of the mail, anything else is copied.
static void attach(KavettaM &w, int DBID) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!item || openObject(w.KVGui.stabEmailSend) < 0) return;
    const int type = itemType(item);
    if (DBID <= Root::New || !Mail::isForMails(type)) return message(w, 9130);
    QTreeWidgetItem *mail = KVTree::TreeViewNodeSearchByID(w, mailToWrite(w));
    if (!mail) return;
    mail->setExpanded(true);
    if (type == Entry::Email) return void(Mail::GetMailDataForEdit(w, DBID, true));
    if (kindOf(type).table == "DocObj") return Doc::GetDocDataForMailEdit(w, DBID);
    const QString name = item->text(0);
    if (item->parent() != mail) CopyObject(w, mail, DBID, name, type);  // a file that was dropped is there already
    w.statusBar()->showMessage(GetMsgText(3254).replace("_Name_", name), 8000);
}

void KavettaM::AddAsEmailAttachment() {
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    if (!item) return;
    if (itemType(item) < 500 || itemType(item) > 505) return attach(*this, itemId(item));
    showPage(*this, KVGui.stabEmailSend);
    const int picture = itemId(item);
    mailToWrite(*this);
    KVGui.tvKavetta->goTo(KVGui.tvKavetta->find(picture));
    Edit::InsertImage(*this);
}

void KavettaM::on_btnEmailAttach_clicked(bool) {
    openObject(KVGui.stabEmailSend) > 0 ? ImportFilesDialog(mailToWrite(*this)) : message(*this, 3002);
}

void KavettaM::on_actionAddAsEmailAttachment_triggered(bool) {
    AddAsEmailAttachment();
    showPage(*this, KVGui.stabEmailSend);
    KVTree::WhereAmI(*this);
    Edit::EnforceFontSettings(*this, KVGui.txtEmailEditor);
}
void KavettaM::on_xbtnAddAsEmailAttachment_clicked(bool) {
    showPage(*this, KVGui.stabEmailSend);
    AddAsEmailAttachment();
    KVTree::WhereAmI(*this);
}

static void writeNewEmail(KavettaM &w, const QVector<Address> &to = {}) {
    if (Mail::CreateNewEmail(w, {}, to) > 0) Edit::EnforceFontSettings(w, w.KVGui.txtEmailEditor);
}
void KavettaM::on_actionNewEmail_triggered(bool) { writeNewEmail(*this); }
void KavettaM::on_xbtnNewEmail_clicked(bool) { writeNewEmail(*this); }
void KavettaM::on_btnCreateNewEmail_clicked(bool) { writeNewEmail(*this); }
void KavettaM::on_btnNewEmail_clicked(bool) { writeNewEmail(*this); }

// To nobody yet when it is no contact
static void writeTo(KavettaM &w, int DBID) {
    Database db(w.DBName);
    QVector<Address> people;
    if (const auto person = readContact(db, DBID)) people << Address{person->NickName, person->MailAddress};
    if (Mail::canGetMail(w, people)) writeNewEmail(w, people);
}
void KavettaM::on_actionWriteEmailTo_triggered(bool) {
    if (const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem()) writeTo(*this, itemId(item));
}
void KavettaM::on_btnContactsWriteEmail_clicked(bool) {
    KVTree::WhereAmI(*this);
    writeTo(*this, openObject(KVGui.tabContacts));
}

void KavettaM::on_btnSaveEmail_clicked(bool) { save(*this); }
void KavettaM::on_btnEmailSendDelete_clicked(bool) { deleteShown(*this, KVGui.stabEmailSend); }
void KavettaM::on_btnEmailSendRemoveEmptyLines_clicked(bool) {
    showHtml(*this, KVGui.txtEmailEditor, RemoveEmptyLinesFromDoc(KVGui.txtEmailEditor->document()));
    KVGui.txtEmailEditor->document()->setModified(true);
}
