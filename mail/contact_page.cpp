/*
 * Fills the page of one contact from the database, writes it back, and makes new contacts from a
 * typed address. The objects near the end of the unnamed namespace hand read and save to the page
 * machinery, which calls them when a contact is opened or stored. Between the two, the widgets
 * hold the state, with the photo's bytes in a property of its label. Whatever changes a name or an
 * address ends with ReadInMailContacts, so that the fields offering contacts follow.
 */
#include "mail/contact_page.h"

#include <QBuffer>
#include <QFileDialog>

#include "core/pictures.h"
#include "editor/edit.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/addresses.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/page_fields.h"
#include "mainwindow/pages.h"
#include "transfer/import_files.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

// The stored picture stays beside the one that is shown: saving a contact doesn't make a large photo anew.
const char Stored[] = "stored";

constexpr int wide = 1000;  // wider than any frame: a card may bring a photo of any size

// Two versions of the photo live in the label: the pixmap, decoded for the screen, and the bytes
// as they came, which save reads back. Empty bytes clear both.
void showPhoto(QLabel *label, const QByteArray &stored) {
    QImage picture = decodePicture(stored, wide);
    picture.setDevicePixelRatio(1);
    const QPixmap photo = QPixmap::fromImage(picture);
    // The frame is measured at the parent, because the label itself takes a new size with each
    // photo. In a frame of 200 x 200, a photo of 800 x 600 gets a label of 200 x 150.
    const QSize frame = label->parentWidget()->contentsRect().size();
    label->setFixedSize(photo.isNull() ? frame : photo.size().scaled(frame, Qt::KeepAspectRatio));
    label->setPixmap(photo);
    label->setProperty(Stored, stored);
}

// Cards of other programs bring pictures of any kind.
QByteArray asPng(const QByteArray &picture) {
    // A PNG passes byte for byte, so saving again changes nothing in it. If another kind can't be
    // decoded or written as PNG, its bytes are kept as they are rather than lost.
    if (picture.startsWith("\x89PNG")) return picture;
    constexpr qint64 mostPoints = 20'000'000;  // the window waits for it
    QBuffer png;
    return decodePicture(picture, anyWidth, mostPoints).save(&png, "PNG") ? png.data() : picture;
}

// One list serves both directions, so a field added here is shown and saved alike. Notes and photo
// are left to read and save, as both need converting on the way.
void exchange(const Exchange &with, const Ui_Kavetta &gui, ContactRecord &contact) {
    with(gui.txtContactsNickName, contact.NickName);
    with(gui.txtContactsMailAddress, contact.MailAddress);
    with(gui.txtContactsFirstName, contact.FirstName);
    with(gui.txtContactsLastName, contact.LastName);
    with(gui.txtContactsPhone, contact.Phone);
    with(gui.txtContactsOrganisation, contact.Organisation);
    with(gui.chkContactsIsBlocked, contact.IsBlocked);
    with(gui.chkContactsCanInsertDocs, contact.CanInsertDocs);
    with(gui.chkContactsCanInsertTracks, contact.CanInsertTracks);
    with(gui.chkContactsCanInsertTIM, contact.CanInsertTIM);
    with(gui.chkContactsCanSendEmail, contact.CanSendEmail);
    with(gui.chkContactsCanSendChats, contact.CanSendChats);
}

// Everything that can fail or ask the user happens before the returned function touches the page.
// An empty result means that the notes were not decrypted; number 0, a page without a contact,
// only clears the photo.
Fill read(KavettaM &w, int DBID) {
    if (DBID == 0) return [&w] { showPhoto(w.KVGui.lblContactsImage, {}); };
    Database db(w.DBName);
    const auto contact = readContact(db, DBID);
    if (!contact) throw Failure("This contact is no longer in the database.");
    const auto notes = Decrypt::DecryptText(w, DBID, contact->Notes);
    if (!notes) return {};
    // Contact and text are captured as copies because the function runs after these locals are
    // gone. It is mutable since exchange takes the record by a reference it could write to.
    return [&gui = w.KVGui, contact = *contact, text = readPictures(w, notes->html)]() mutable {
        exchange({Exchange::ToPage}, gui, contact);
        gui.chkContactsEncrypt->setChecked(Encrypt::isEncrypted(contact.Notes));
        showPhoto(gui.lblContactsImage, contact.Image);
        showHtml(gui.txtContactsEditor, text);
    };
}

int save(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    ContactRecord contact = {.DBID = DBID, .Image = asPng(gui.lblContactsImage->property(Stored).toByteArray())};
    exchange({Exchange::FromPage}, gui, contact);
    contact.NickName = contact.NickName.trimmed();
    contact.MailAddress = contact.MailAddress.trimmed().toLower();
    Database db(w.DBName);
    const auto before = readContact(db, DBID);
    const bool isNewAddress = !before || contact.MailAddress != before->MailAddress.trimmed().toLower();
    // These separate addresses. In older databases they stand there.
    if (isNewAddress && (contact.MailAddress.contains(',') || contact.MailAddress.contains(';'))) {
        gui.txtContactsMailAddress->setFocus();
        return message(w, 3096), 0;
    }
    if (contact.NickName.isEmpty()) {  // the tree would show nothing
        // First and last name step in, then the address. With "Ann" as the only entry, the
        // trimming removes the blank left by the empty last name.
        contact.NickName = (contact.FirstName + ' ' + contact.LastName).trimmed();
        if (contact.NickName.isEmpty()) contact.NickName = contact.MailAddress;
        gui.txtContactsNickName->setText(contact.NickName);
    }
    const Encrypt::PageText notes = Encrypt::textOf(w, db, gui.tabContacts);
    contact.Notes = notes.html.toUtf8();
    // The files of the notes and the contact that refers to them belong in one transaction, so
    // that neither is stored without the other.
    db.transaction([&] {
        notes.storeFiles();
        saveContact(db, contact);
    });
    if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID)) item->setText(0, contact.NickName);
    DB::ReadInMailContacts(w);
    return DBID;
}

const Opens contacts({Entry::Contact}, [](KavettaM &w, int DBID) { turnTo(w, w.KVGui.tabContacts, DBID); });
const ShowsAll offered(Entry::Contact, DB::ReadInMailContacts);
const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.tabContacts,
            .editor = gui.txtContactsEditor,
            .title = gui.txtContactsNickName,
            .first = gui.txtContactsNickName,
            .read = read,
            .save = save,
            .encrypt = gui.chkContactsEncrypt,
            .type = Entry::Contact};
});

struct Names {
    QString nick, first, last;
};
Names namesFrom(const QString &address) {
    const QString name = address.left(address.indexOf('@'));
    const int dot = name.indexOf('.');
    if (dot < 1) return {name, name, {}};
    return {name.left(dot) + ' ' + name.mid(dot + 1), name.left(dot), name.mid(dot + 1)};
}

}  // namespace

void Contact::CreateNewContact(KavettaM &w) {
    const auto ask = [&] {
        showPage(w, w.KVGui.tabContacts);
        // The form of the address is checked before the search for a contact that already has it.
        // The result is the number of a message, or 0 if there is no objection.
        return Mail::askAddress(w, GetMsgHTML(3123), {}, [](Database &db, const QString &address) {
            return !isContactAddress(address) ? 3096 : GetContactByEmailAddress(db, address) ? 3095 : 0;
        });
    };
    turnToNew(w, w.KVGui.tabContacts, ask, [&](const QString &address) {
        const auto [nick, first, last] = namesFrom(address);
        const QString notes = nick.toHtmlEscaped() + "<br>" + (first + ' ' + last).toHtmlEscaped();
        // The tree may lack the contacts' root; then the new entry goes below Root::New.
        const int root = KVTree::TreeViewNodeSearchByID(w, Root::Contacts) ? Root::Contacts : Root::New;
        Database db(w.DBName);
        const Object added = AddContact(db,
                                        {.NickName = nick,
                                         .MailAddress = address,
                                         .FirstName = first,
                                         .LastName = last,
                                         .Notes = Edit::newText(w, notes).toUtf8()},
                                        root);
        showMade(w, added, "_folder.png");
        DB::ReadInMailContacts(w);
        return added;
    });
}

void KavettaM::on_actionNewContact_triggered(bool) { Contact::CreateNewContact(*this); }
void KavettaM::on_xbtnNewContact_clicked(bool) { Contact::CreateNewContact(*this); }
void KavettaM::on_btnCreateNewContact_clicked(bool) { Contact::CreateNewContact(*this); }
void KavettaM::on_btnNewContact_clicked(bool) { Contact::CreateNewContact(*this); }
void KavettaM::on_btnSaveContact_clicked(bool) { savePage(*this, KVGui.tabContacts); }

void KavettaM::on_btnContactsChangeImage_clicked(bool) {
    if (openObject(KVGui.tabContacts) < 0) return message(*this, 3002);
    const QString path = QFileDialog::getOpenFileName(
        this, "Select an image or photo file....., choose the source location of the existing file ",
        firstFolder(LastUsedImportDir, QStandardPaths::PicturesLocation), "(*.gif *.jpg *.jpeg *.png *.tif *.tiff)");
    if (path.isEmpty()) return;
    const BusyCursor busy;
    QFile file(path);
    const QByteArray photo = file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    // Checked before the label changes, so a bad file leaves the old photo in place. A file that
    // can't be opened arrives here as empty bytes.
    if (decodePicture(photo, wide).isNull())
        throw Failure("\"" + QFileInfo(path).fileName() + "\" is no picture that can be shown.");
    // Nothing is written to the database yet: the bytes wait in the label until the page is saved.
    // The function holds its own copy of them, as setChanged receives it, too.
    const auto show = [=, this] { showPhoto(KVGui.lblContactsImage, photo); };
    show();
    setChanged(KVGui.tabContacts, show);
}

void KavettaM::on_btnDeleteContact_clicked(bool) { deleteShown(*this, KVGui.tabContacts); }
