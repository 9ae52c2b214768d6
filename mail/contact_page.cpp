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
#include "mainwindow/completion.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "transfer/import_files.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

// The stored picture stays beside the one that is shown: saving a contact doesn't make a large photo anew.
const char Stored[] = "stored";

void showPhoto(QLabel *label, const QByteArray &stored) {
    constexpr int wide = 1000;  // wider than any frame: a card may bring a photo of any size
    QImage picture = decodePicture(stored, wide);
    picture.setDevicePixelRatio(1);
    const QPixmap photo = QPixmap::fromImage(picture);
    const QSize frame = label->parentWidget()->contentsRect().size();
    label->setFixedSize(photo.isNull() ? frame : photo.size().scaled(frame, Qt::KeepAspectRatio));
    label->setPixmap(photo);
    label->setProperty(Stored, stored);
}

// Cards of other programs bring pictures of any kind.
QByteArray asPng(const QByteArray &picture) {
    if (picture.startsWith("\x89PNG")) return picture;
    QBuffer png;
    return decodePicture(picture).save(&png, "PNG") ? png.data() : picture;
}

// All but the notes
ContactRecord readPage(const Ui_Kavetta &gui) {
    return {.DBID = openObject(gui.tabContacts),
            .NickName = gui.txtContactsNickName->text().trimmed(),
            .MailAddress = gui.txtContactsMailAddress->text().trimmed().toLower(),
            .FirstName = gui.txtContactsFirstName->text(),
            .LastName = gui.txtContactsLastName->text(),
            .Phone = gui.txtContactsPhone->text(),
            .Organisation = gui.txtContactsOrganisation->text(),
            .IsBlocked = gui.chkContactsIsBlocked->isChecked(),
            .CanInsertDocs = gui.chkContactsCanInsertDocs->isChecked(),
            .CanInsertTracks = gui.chkContactsCanInsertTracks->isChecked(),
            .CanInsertTIM = gui.chkContactsCanInsertTIM->isChecked(),
            .CanSendEmail = gui.chkContactsCanSendEmail->isChecked(),
            .CanSendChats = gui.chkContactsCanSendChats->isChecked(),
            .Image = asPng(gui.lblContactsImage->property(Stored).toByteArray())};
}

void show(const Ui_Kavetta &gui, const ContactRecord &contact) {
    gui.txtContactsNickName->setText(contact.NickName);
    gui.txtContactsMailAddress->setText(contact.MailAddress);
    gui.txtContactsFirstName->setText(contact.FirstName);
    gui.txtContactsLastName->setText(contact.LastName);
    gui.txtContactsPhone->setText(contact.Phone);
    gui.txtContactsOrganisation->setText(contact.Organisation);
    gui.chkContactsIsBlocked->setChecked(contact.IsBlocked);
    gui.chkContactsCanInsertDocs->setChecked(contact.CanInsertDocs);
    gui.chkContactsCanInsertTracks->setChecked(contact.CanInsertTracks);
    gui.chkContactsCanInsertTIM->setChecked(contact.CanInsertTIM);
    gui.chkContactsCanSendEmail->setChecked(contact.CanSendEmail);
    gui.chkContactsCanSendChats->setChecked(contact.CanSendChats);
    gui.chkContactsEncrypt->setChecked(Encrypt::isEncrypted(contact.Notes));
    showPhoto(gui.lblContactsImage, contact.Image);
}

Fill read(KavettaM &w, int DBID) {
    if (DBID == 0) return [&w] { showPhoto(w.KVGui.lblContactsImage, {}); };
    Database db(w.DBName);
    const auto contact = readContact(db, DBID);
    if (!contact) throw Failure("This contact is no longer in the database.");
    const auto notes = Decrypt::DecryptText(w, DBID, contact->Notes);
    if (!notes) return {};
    return [&w, contact = *contact, text = readPictures(w, notes->html)] {
        show(w.KVGui, contact);
        showHtml(w.KVGui.txtContactsEditor, text);
    };
}

int save(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    ContactRecord contact = readPage(gui);
    Database db(w.DBName);
    const auto before = readContact(db, DBID);
    const bool isNewAddress = !before || contact.MailAddress != before->MailAddress.trimmed().toLower();
    // These separate addresses. In older databases they stand there.
    if (isNewAddress && (contact.MailAddress.contains(',') || contact.MailAddress.contains(';'))) {
        gui.txtContactsMailAddress->setFocus();
        return message(w, 3096), 0;
    }
    if (contact.NickName.isEmpty()) {  // the tree would show nothing
        contact.NickName = (contact.FirstName + ' ' + contact.LastName).trimmed();
        if (contact.NickName.isEmpty()) contact.NickName = contact.MailAddress;
        gui.txtContactsNickName->setText(contact.NickName);
    }
    const Encrypt::PageText notes = Encrypt::textOf(w, db, gui.tabContacts);
    contact.Notes = notes.html.toUtf8();
    db.transaction([&] {
        notes.storeFiles();
        if (!saveContact(db, contact))
            throw Failure("This contact is no longer in the database, so it was not saved. Make a new one to keep it.");
    });
    if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID)) item->setText(0, contact.NickName);
    DB::ReadInMailContacts(w);
    tellSaved(w, contact.NickName);
    return DBID;
}

const Opens contacts({Entry::Contact}, [](KavettaM &w, int DBID) { turnTo(w, w.KVGui.tabContacts, DBID); });
const ShowsAll offered(Entry::Contact, DB::ReadInMailContacts);
const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.tabContacts,
            .editor = gui.txtContactsEditor,
            .title = gui.txtContactsNickName,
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
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    showPage(w, gui.tabContacts);
    Database db(w.DBName);
    QString address;
    while (true) {
        const auto typed = prompt(w, GetMsgHTML(3123), address);
        if (!typed) return;
        address = typed->trimmed().toLower();
        if (!isContactAddress(address))
            message(w, 3096);
        else if (GetContactByEmailAddress(db, address))
            message(w, 3095);
        else
            break;
    }
    const int made = turnToNew(w, gui.tabContacts, [&] {
        const auto [nick, first, last] = namesFrom(address);
        const QString notes = nick.toHtmlEscaped() + "<br>" + (first + ' ' + last).toHtmlEscaped();
        const int root = KVTree::TreeViewNodeSearchByID(w, Root::Contacts) ? Root::Contacts : Root::New;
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
    if (!made) return;
    gui.txtContactsNickName->setFocus();
    gui.txtContactsNickName->selectAll();
}

void KavettaM::on_actionNewContact_triggered(bool) { Contact::CreateNewContact(*this); }
void KavettaM::on_xbtnNewContact_clicked(bool) { Contact::CreateNewContact(*this); }
void KavettaM::on_btnCreateNewContact_clicked(bool) { Contact::CreateNewContact(*this); }
void KavettaM::on_btnNewContact_clicked(bool) { Contact::CreateNewContact(*this); }
void KavettaM::on_btnSaveContact_clicked(bool) { save(*this, KVGui.tabContacts); }

void KavettaM::on_btnContactsChangeImage_clicked(bool) {
    if (openObject(KVGui.tabContacts) < 0) return message(*this, 3002);
    const QString path = QFileDialog::getOpenFileName(
        this, "Select an image or photo file....., choose the source location of the existing file ",
        firstFolder(LastUsedImportDir, QStandardPaths::PicturesLocation), "(*.gif *.jpg *.jpeg *.png *.tif *.tiff)");
    if (path.isEmpty()) return;
    const BusyCursor busy;
    QFile file(path);
    const QByteArray photo = file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    if (decodePicture(photo).isNull())
        throw Failure("\"" + QFileInfo(path).fileName() + "\" is no picture that can be shown.");
    const auto show = [=, this] { showPhoto(KVGui.lblContactsImage, photo); };
    show();
    setChanged(KVGui.tabContacts, show);
}

void KavettaM::on_btnDeleteContact_clicked(bool) { deleteShown(*this, KVGui.tabContacts); }

void DB::ReadInMailContacts(KavettaM &w) {
    QStringList contacts, fullNames;
    for (const Row &row : Database(w.DBName).rows("select mcNickName, mcMailAddress, mcFirstName || ' ' || mcLastName "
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
    auto *completer = new Offers(contacts, &w, fullNames);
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
    delete w.mcCompleter;
    w.mcCompleter = completer;
}
