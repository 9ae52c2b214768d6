/*
 * Writes a contact as a vCard and imports contacts from such files. An import reads the cards of
 * all chosen files first, then takeIn stores them in one transaction, and only afterwards the tree
 * and the list of mail contacts are brought up to date from what it returns. For each person
 * takeIn chooses between a new contact, filling in one that was made up, adding to the notes of
 * another, and doing nothing.
 */
#include "mail/vcard.h"

#include <QFileDialog>

#include "core/richtext.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/contact_page.h"
#include "mail/vcard_reader.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "transfer/import_files.h"
#include "tree/tree.h"

QString Contact::CreateVCFData(KavettaM &w, int DBID) {
    Database db(w.DBName);
    // An unknown id gives an empty record, and so a card with empty fields.
    const ContactRecord contact = readContact(db, DBID).value_or(ContactRecord());
    // A card is for others, and lies readable wherever it goes.
    QString note = Encrypt::isEncrypted(contact.Notes) ? QString() : wordsOf(QString::fromUtf8(contact.Notes));
    // The line feeds go first, as a backslash and an n. The later steps don't touch that
    // backslash: "a;b" and "c" on two lines become "a\;b\nc".
    note.replace('\n', "\\n").replace(';', "\\;").replace(':', "\\:").replace(',', "\\,").remove('\'').remove('"');
    const QString &name = contact.NickName;
    return QStringList{"BEGIN:VCARD",
                       "VERSION:3.0",
                       "N;CHARSET=UTF-8:" + name + ";;;",
                       "FN;CHARSET=UTF-8:" + name,
                       "NICKNAME;CHARSET=UTF-8:" + name,
                       "EMAIL;CHARSET=UTF-8:" + contact.MailAddress,
                       "TEL;CHARSET=UTF-8:" + contact.Phone,
                       "ORG;CHARSET=UTF-8:" + contact.Organisation,
                       "NOTE;CHARSET=UTF-8:" + note.trimmed(),
                       "END:VCARD"}
        .join('\n');
}

namespace {

// One contact can stand in changed several times, once for each card that added to its notes, and
// then with its id and name only.
struct Taken {
    QVector<Object> added;
    QVector<ContactRecord> changed;
};

// One contact for each address. A card takes the place of what was made up when a mail came or went, and one of
// somebody else, as couples share an address, goes into the notes.
Taken takeIn(Database &db, const QVector<ContactRecord> &people, int parent) {
    Taken taken;
    struct Notes {
        QString words;
        QByteArray added;
    };
    QHash<int, Notes> joined;  // and stored once: thousands of colleagues share an address
    // Grows with each contact added below, so that a second card with the same address in one
    // import finds the first.
    QMultiHash<QString, int> known;
    for (const Row &contact : db.rows("select lower(trim(mcMailAddress)), mcID from MailContacts"))
        known.insert(contact[0].toString(), contact[1].toInt());
    for (ContactRecord person : people) {
        std::optional<ContactRecord> contact;
        const auto look = [&] {
            const QString address = person.MailAddress.toLower();
            const auto found =  // among several, which takes long
                known.count(address) > 1 ? GetContactByEmailAddress(db, address, person.NickName) : std::nullopt;
            // Looks for the id -1 if the address is unknown. The slower search by name runs only
            // where several contacts share the address.
            contact = readContact(db, found ? found->DBID : known.value(address, -1));
        };
        const auto isSame = [&] { return contactName(contact->NickName) == contactName(person.NickName); };
        look();
        // Nothing can be joined to encrypted notes, so somebody else gets an invented address.
        // That one is looked up too, since an earlier import may have stored it.
        if (contact && !isSame() && Encrypt::isEncrypted(contact->Notes)) {
            person.MailAddress = inventedAddress(person);
            look();
        }
        if (!contact) {
            taken.added << AddContact(db, person, parent);
            known.insert(person.MailAddress.toLower(), taken.added.last().id);
            continue;
        }
        // The card replaces the whole record, so the id and the block are carried over first.
        if (!isKnown(*contact) && !contact->isPacked) {
            person.DBID = contact->DBID;
            person.IsBlocked = contact->IsBlocked;
            // A name stays, which the user may have given. Only that of a mere address was made up.
            if (!contact->MailAddress.startsWith(contact->NickName + '@', Qt::CaseInsensitive))
                person.NickName = contact->NickName;
            saveContact(db, person);
            // If neither this branch nor the next applies, for example when the same known person
            // comes again, the contact stays as it is.
            taken.changed << person;
        } else if (!isSame()) {
            const auto words = [](const ContactRecord &it) {
                return wordsOf(QString::fromUtf8(it.Notes)).simplified();
            };
            if (!joined.contains(contact->DBID)) joined[contact->DBID].words = words(*contact);
            Notes &notes = joined[contact->DBID];
            const QString more = words(person);
            // Holds for a card without words too, as each text contains the empty one. The words
            // grow with each addition, so the same card twice is added once.
            if (notes.words.contains(more)) continue;
            notes.words += ' ' + more;
            notes.added += "<br>" + person.Notes;
            taken.changed << ContactRecord{.DBID = contact->DBID, .NickName = contact->NickName};
        }
    }
    for (auto notes = joined.begin(); notes != joined.end(); ++notes) {
        if (notes->added.isEmpty()) continue;
        // Read anew, to build on what the loop above may have saved meanwhile.
        ContactRecord contact = *readContact(db, notes.key());
        // Inside the body if the notes are a whole HTML document, otherwise at their end.
        const int end = contact.Notes.lastIndexOf("</body>");
        contact.Notes.insert(end < 0 ? contact.Notes.size() : end, notes->added);
        saveContact(db, contact);
    }
    return taken;
}

}  // namespace

void Import::Contacts(KavettaM &w) {
    message(w, 3063);
    const QString folder = firstFolder(w.LastUsedImportDir, QStandardPaths::DownloadLocation);
    const QStringList paths = QFileDialog::getOpenFileNames(&w, GetMsgText(3057), folder, "(*.vcf)");
    if (paths.isEmpty()) return;
    const BusyCursor busy;
    QVector<ContactRecord> people;
    for (const QString &path : paths) {
        QFile file(path);
        // A file that can't be opened is passed over, and the others still count.
        if (file.open(QFile::ReadOnly)) people += readCards(file.readAll());
    }
    const int parent = KVTree::TreeViewNodeSearchByID(w, Root::Contacts) ? Root::Contacts : Root::New;
    Database db(w.DBName);
    const Taken taken = db.transaction([&] { return takeIn(db, people, parent); });
    QTreeWidgetItem *item = nullptr;
    for (const Object &contact : taken.added) item = showNew(w, contact, "_folder.png");
    if (item) w.KVGui.tvKavetta->goTo(item);
    // A contact need not have an item in the tree.
    for (const ContactRecord &contact : taken.changed)
        if ((item = KVTree::TreeViewNodeSearchByID(w, contact.DBID))) item->setText(0, contact.NickName);
    showAnew(w);
    DB::ReadInMailContacts(w);
    // Each person ends in added, in changed or in neither, and once at most: of 10 people with 6
    // added and 3 changed, 1 was left alone.
    const int others = people.size() - taken.added.size() - taken.changed.size();
    w.statusBar()->showMessage(QString("Contacts added: %1. Known addresses: %2 got new notes, %3 were left alone.")
                                   .arg(taken.added.size())
                                   .arg(taken.changed.size())
                                   .arg(others),
                               10000);
}

void KavettaM::on_actionImportContacts_triggered(bool) {
    if (DBOpenWentFine) Import::Contacts(*this);
}
