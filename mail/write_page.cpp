// The page where a mail is written

#include "core/belongings.h"
#include "core/formats.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/references.h"
#include "core/richtext.h"
#include "editor/documents.h"
#include "editor/edit.h"
#include "editor/insert_images.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/addresses.h"
#include "mail/contact_page.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mail/mime.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "mainwindow/web.h"
#include "tree/copy.h"
#include "tree/place.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

int accountOf(const Ui_Kavetta &gui, const QString &address) {
    return gui.cbxEmailSender->findData(address.trimmed(), TypeRole, Qt::MatchFixedString);
}

// Where a copy of a mail hangs
int besides(KavettaM &w, int DBID) {
    const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    return item && item->parent() ? itemId(item->parent()) : int(Root::Contacts);
}

// What is stored of a mail that is being written
struct Letter {
    QString subject, sender, to, cc;  // the sender is the address of an account, or nobody
    Encrypt::PageText text;
};

Letter letterOnPage(KavettaM &w, Database &db) {
    const Ui_Kavetta &gui = w.KVGui;
    return {.subject = gui.txtEmailSendSubject->text(),
            .sender = gui.cbxEmailSender->currentData(TypeRole).toString(),
            .to = w.ComboBox2List(gui.cbxEmailSendTo),
            .cc = w.ComboBox2List(gui.cbxEmailSendCc),
            .text = Encrypt::textOf(w, db, gui.stabEmailSend)};
}

// A letter to nobody keeps its owner, and one whose account is gone its sender.
void write(const Ui_Kavetta &gui, Database &db, int DBID, const Letter &letter, int owner = 0) {
    const QString from = gui.cbxEmailSender->itemText(accountOf(gui, letter.sender)).trimmed();
    MimePart message = multipart("alternative");
    message.add("Subject", encodedName(letter.subject))
        .add("From", encodedName(from) + " <" + letter.sender + ">")
        .add("To", encodedName(letter.to));
    message.parts << textPart("plain", letter.text.words) << textPart("html", letter.text.html);
    db.run(
        "update MailObj set moBelongsToID=iif(:owner, :owner, moBelongsToID), moSizeExclAttachments=:size, "
        "moSizeInclAttachments=:size, monofAttachments=0, moMsgID='', moRStatus='R', moMStatus='N', "
        "moSubject=:subject, moDateSend='', moDateReceived='', moToList=:to, moCcList=:cc, "
        "moSendByID=iif(:sender='', moSendByID, :sender), moReceivedByID=:first, moAttachmentIDs='0', "
        "moBodyFormat='emailhtml', moTextBody=:text, moHTMLBody=:html, moData=:data where moID=:DBID",
        {{"owner", owner},
         {"size", letter.text.size},
         {"subject", letter.subject},
         {"to", letter.to},
         {"cc", letter.cc},
         {"sender", letter.sender},
         {"first", letter.to.section(';', 0, 0)},
         {"text", letter.text.words},
         {"html", letter.text.html},
         {"data", QString::fromLatin1(message.toBytes())},
         {"DBID", DBID}});
}

// In a copy of this mail, with all its files that hang below it or that the text shows
QVector<Copy> writeCopy(KavettaM &w, Database &db, int DBID, Letter letter, const QString &name, int parent) {
    return db.transaction([&] {
        QVector<Copy> copies = copyObject(db, DBID, Entry::Email, name, parent);
        QSet<int> out = Mail::takenOut(w, db, *readMail(db, DBID));
        for (const int shown : namedIn(letter.text.html)) out.remove(shown);
        for (int i = copies.size() - 1; i >= 0; --i)
            if (out.contains(copies[i].original)) removeObjects(db, {copies.takeAt(i)});
        QHash<int, int> newIDs;
        for (const Copy &copy : copies) newIDs[copy.original] = copy.id;
        QString &html = letter.text.html;
        html = renumbered(html, newIDs, Others::Stay);
        if (Encrypt::isEncrypted(html.toUtf8())) letter.text.words = html;
        const int copy = copies.first().id;
        db.update("MailObj", {"moID", copy}, {{"moSendByID", ""}});
        write(w.KVGui, db, copy, letter);
        db.update("MailObj", {"moID", copy}, {{"moDisplayName", name}});
        return copies;
    });
}
int showCopy(KavettaM &w, const QVector<Copy> &copies, bool isSecret) {
    showCopies(w, copies);
    const int DBID = copies.first().id;
    if (isSecret) Encrypt::EncryptTreeItem(w, DBID, Entry::Email, w.PasswdPublic);  // its files, too
    QTreeWidgetItem *item = w.KVGui.tvKavetta->find(DBID);
    item->setIcon(0, KVTree::icon("_email.png"));  // it was neither received nor sent
    item->setExpanded(true);                       // what leaves with it
    w.KVGui.tvKavetta->goTo(item);                 // what is deleted now is the copy, not the mail
    return DBID;
}

// A new mail says what an old one or an appointment does, with a header above that
QString pageWith(const Ui_Kavetta &gui, const QString &header, const QString &html, bool isOfStranger = false) {
    RichText page;
    page.isMail = true;
    page.setDefaultFont(gui.txtEmailEditor->document()->defaultFont());
    page.setHtml(html);
    if (isOfStranger) clearPageColor(&page);
    RichText::insertHtml(QTextCursor(&page), header);
    return page.toHtml();
}

Fill read(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (DBID == 0) return [&w] { Mail::showSending(w, {}); };
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    if (!mail) throw Failure("This email is no longer in the database.");
    const auto text = Mail::readText(w, *mail);
    if (!text) return {};
    const TextWithPictures page = readPictures(w, text->html);
    return [&w, &gui, mail = *mail, text = *text, page] {
        gui.txtEmailSendSubject->setText(mail.moSubject);
        w.ComboBoxFill(gui.cbxEmailSendTo, mail.moToList);
        w.ComboBoxFill(gui.cbxEmailSendCc, mail.moCcList);
        // When the account is gone that it was written with, the user chooses another one.
        gui.cbxEmailSender->setCurrentIndex(mail.moSendByID.isEmpty() ? 0 : accountOf(gui, mail.moSendByID));
        gui.chkEmailSendEncrypt->setChecked(text.encrypted);
        text.html.isEmpty() ? setWords(gui.txtEmailEditor, text.plain) : showHtml(gui.txtEmailEditor, page);
        Mail::showSending(w, mail);
    };
}

// Everybody who gets the mail is in the address book and in the tree. Gives the contact of the last one, 0 for nobody.
int ownerAmong(Database &db, KavettaM &w, const QVector<Address> &people, QVector<Object> &added) {
    int owner = 0;
    for (const Address &person : people) {
        const auto known = GetContactByEmailAddress(db, person.address, person.name);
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
            contact.Notes = autoAddedBySending;
            added << AddContact(db, contact);
            owner = added.last().id;
        }
    }
    return owner;
}

// A picture that the text shows and another object owns would not be sent.
void takePicturesIn(KavettaM &w, int DBID) {
    QTextEdit *editor = w.KVGui.txtEmailEditor;
    const QString html = editor->toHtml(), own = withOwnPictures(w, DBID, html);
    if (own == html) return;
    const int place = editor->textCursor().position();
    showHtml(w, editor, own);
    editor->document()->setModified(true);  // until it is stored, which can fail
    QTextCursor caret = editor->textCursor();
    caret.setPosition(qMin(place, editor->document()->characterCount() - 1));
    editor->setTextCursor(caret);
}

// What was deleted from the text is no attachment. It only hangs below the letter from now on.
void letGo(Database &db, int DBID, const QSet<int> &deleted) {
    for (const int picture : deleted)
        db.run("update binObj set binBelongsToID=:images where binID=:picture and binBelongsToID=:DBID",
               {{"images", Root::Images}, {"picture", picture}, {"DBID", DBID}});
}

QSet<int> deletedPictures(const Ui_Kavetta &gui) {
    const auto &text = static_cast<const RichText &>(*gui.txtEmailEditor->document());
    QSet<int> deleted;
    for (const QUrl &picture : text.storedPictures().keys()) deleted << picture.path().toInt();
    for (const int shown : shownIn(text.toHtml())) deleted.remove(shown);
    return deleted;
}

int save(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    const bool isOwn = !mail || Mail::isDraft(w, *mail);
    if (isOwn) {
        Mail::settleAttachments(w, {DBID});  // first: what has been moved out isn't encrypted with the letter
        takePicturesIn(w, DBID);
    }
    const Letter letter = letterOnPage(w, db);
    QString name = named(letter.subject);
    const QTreeWidgetItem *written = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (isOwn && written && written->text(0).startsWith(unsentSign)) name = unsentSign + name;
    const QSet<int> deleted = deletedPictures(gui);
    QVector<Copy> copies;
    QVector<Object> people;
    db.transaction([&] {
        const int owner = ownerAmong(db, w, readAddresses(letter.to), people);
        if (!isOwn) {
            copies = writeCopy(w, db, DBID, letter, name, besides(w, DBID));
            for (const Copy &copy : qAsConst(copies))
                if (deleted.contains(copy.original)) letGo(db, copies.first().id, {copy.id});
            return;
        }
        letter.text.storeFiles();
        letGo(db, DBID, deleted);  // then: what was deleted from an encrypted letter is encrypted, too
        write(gui, db, DBID, letter, owner);
        db.update("MailObj", {"moID", DBID}, {{"moDisplayName", name}});
    });
    for (const Object &contact : qAsConst(people)) showNew(w, contact, "_folder.png");
    if (!people.isEmpty()) DB::ReadInMailContacts(w);  // the next mail offers them
    if (!isOwn) DBID = showCopy(w, copies, gui.chkEmailSendEncrypt->isChecked());
    if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID)) item->setText(0, name);
    return DBID;
}

const HoldsObject writing([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabEmailSend,
            .editor = gui.txtEmailEditor,
            .title = gui.txtEmailSendSubject,
            .first = gui.txtEmailEditor,
            .read = read,
            .save = save,
            .attach = Mail::attach,
            .lists = {gui.cbxEmailSendTo, gui.cbxEmailSendCc},
            .waiting = {gui.txtEmailSendTo, gui.txtEmailSendCc},
            .encrypt = gui.chkEmailSendEncrypt,
            .type = Entry::Email};
});

}  // namespace

bool Mail::isDraft(const KavettaM &w, const MailRecord &mail) {
    return !mail.isReceived() && mail.moMStatus != "S" && !isOnItsWay(w, mail.moID);
}

int Mail::CreateNewEmail(KavettaM &w, const New &mail) {
    const Ui_Kavetta &gui = w.KVGui;
    const auto ask = [&] {
        return mail.subject ? mail.subject
                            : prompt(w, GetMsgText(3078), {}, {400, 100}, QLineEdit::Normal, GetMsgText(3077));
    };
    return turnToNew(w, gui.stabEmailSend, ask, [&](const QString &subject) {
        const QString html = pageWith(gui, mail.header, mail.html.isEmpty() ? Edit::newText(w, "") : mail.html);
        const int account = qMax(0, gui.cbxEmailSender->currentIndex());
        Letter letter{
            .subject = onOneLine(subject),
            .sender = mail.sender.isEmpty() ? gui.cbxEmailSender->itemData(account, TypeRole).toString() : mail.sender,
            .to = writeAddresses(mail.to),
            .cc = writeAddresses(mail.cc),
            .text = {html, wordsOf(html), html.size(), {}}};
        Database db(w.DBName);
        Object added;
        OwnText text;
        QVector<Object> files;
        db.transaction([&] {
            added = addObject(db, mail.parent ? *mail.parent : placeForNew(w, Root::Contacts), Entry::Email,
                              NameSanatize(subject), {{"moBelongsToID", Root::Contacts}});
            text = withOwnPictures(db, added.id, html);
            letter.text.html = text.html;
            write(gui, db, added.id, letter);
            for (const File &file : mail.files) {
                const Format format = GetFormatType(file.mimeType);
                files << SaveBinData(db, added.id, file.name, file.name, format.EntryType, format.FormatData,
                                     file.data);
                db.update("binObj", {"binID", files.last().id}, {{"binBelongsToID", added.id}});
            }
        });
        showMade(w, added, "_email.png");
        showCopies(w, text.pictures);
        for (const Object &file : qAsConst(files)) showNew(w, file, iconOfFile(file.name));
        return added;
    });
}

int Mail::writeOnCopy(KavettaM &w, int DBID, const Copied &copied) {
    const Ui_Kavetta &gui = w.KVGui;
    return turnToNew(w, gui.stabEmailSend, {}, [&](const QString &) -> Object {
        Database db(w.DBName);
        const auto mail = readMail(db, DBID);
        const auto text = mail ? readToSend(w, *mail) : std::nullopt;
        if (!text) return {};
        const QString html = pageWith(gui, copied.header, text->asHtml(), mail->isReceived());
        // It leaves from the account that the mail came to.
        const int account = accountOf(gui, mail->isReceived() ? mail->moReceivedByID : mail->moSendByID);
        Letter letter{.subject = mail->subjectToSend(),
                      .sender = gui.cbxEmailSender->itemData(qMax(0, account), TypeRole).toString(),
                      .to = copied.to ? writeAddresses(*copied.to) : mail->moToList,
                      .cc = copied.cc ? writeAddresses(*copied.cc) : mail->moCcList,
                      .text = {html, wordsOf(html), html.size(), {}}};
        if (text->encrypted) letter.text.html = Encrypt::EncryptText(html, w.PasswdPublic);
        const QString name = copied.name + named(letter.subject);
        const QVector<Copy> copies = writeCopy(w, db, DBID, letter, name, copied.parent.value_or(besides(w, DBID)));
        showCopy(w, copies, text->encrypted);
        return copies.first();
    });
}

bool Mail::GetMailDataForEdit(KavettaM &w, int DBID, bool AppendMode) {
    QWidget *page = w.KVGui.stabEmailSend;
    if (AppendMode) return attach(w, DBID), true;
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    const bool isHere = openObject(page) == DBID || !mail || isDraft(w, *mail);
    return isHere ? turnTo(w, page, DBID) : saveFirst(w, {DBID}) && writeOnCopy(w, DBID) > 0;
}

bool Mail::SaveEmail(KavettaM &w) { return savePage(w, w.KVGui.stabEmailSend); }

void KavettaM::on_actionNewEmail_triggered(bool) { Mail::CreateNewEmail(*this); }
void KavettaM::on_xbtnNewEmail_clicked(bool) { Mail::CreateNewEmail(*this); }
void KavettaM::on_btnCreateNewEmail_clicked(bool) { Mail::CreateNewEmail(*this); }
void KavettaM::on_btnNewEmail_clicked(bool) { Mail::CreateNewEmail(*this); }

// To nobody yet when it is no contact
static void writeTo(KavettaM &w, int DBID) {
    if (!saveFirst(w, {DBID})) return;  // his address may just have been corrected
    Database db(w.DBName);
    const auto person = readContact(db, DBID);
    if (!person) return void(Mail::CreateNewEmail(w));
    const QVector<Address> people = {{person->NickName, person->MailAddress}};
    if (Mail::canGetMail(w, people)) Mail::CreateNewEmail(w, {.to = people, .parent = DBID});
}
void KavettaM::on_actionWriteEmailTo_triggered(bool) {
    if (const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem()) writeTo(*this, itemId(item));
}
void KavettaM::on_btnContactsWriteEmail_clicked(bool) {
    const int shown = openObject(KVGui.tabContacts);
    shown > 0 ? writeTo(*this, shown) : on_actionWriteEmailTo_triggered();
}

void KavettaM::on_btnSaveEmail_clicked(bool) { Mail::SaveEmail(*this); }
void KavettaM::on_btnEmailSendDelete_clicked(bool) { deleteShown(*this, KVGui.stabEmailSend); }
void KavettaM::on_btnEmailSendRemoveEmptyLines_clicked(bool) {
    showHtml(*this, KVGui.txtEmailEditor, RemoveEmptyLinesFromDoc(KVGui.txtEmailEditor->document()));
    KVGui.txtEmailEditor->document()->setModified(true);
}
