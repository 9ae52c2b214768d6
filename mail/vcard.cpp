#include "mail/vcard.h"

#include <QFileDialog>
#include <QStandardPaths>
#include <QStatusBar>

#include "core/html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/contact_page.h"
#include "mail/vcard_reader.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "tree/tree.h"

QString Contact::CreateVCFData(KavettaM &w, int DBID) {
    Database db(w.DBName);
    const ContactRecord contact = readContact(db, DBID).value_or(ContactRecord());
    QString note = wordsOf(QString::fromUtf8(Decrypt::DecryptData(w, contact.Notes).value_or("")));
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

void Import::Contacts(KavettaM &w) {
    message(w, 3063);
    const QString folder = w.LastUsedImportDir.isEmpty()
                               ? QStandardPaths::writableLocation(QStandardPaths::DownloadLocation)
                               : w.LastUsedImportDir;
    const QStringList paths = QFileDialog::getOpenFileNames(&w, GetMsgText(3057), folder, "(*.vcf)");
    if (paths.isEmpty()) return;
    const BusyCursor busy;
    QVector<ContactRecord> people;
    for (const QString &path : paths) {
        QFile file(path);
        if (file.open(QFile::ReadOnly)) people += readCards(file.readAll());
    }
    const int parent = KVTree::TreeViewNodeSearchByID(w, Root::Contacts) ? Root::Contacts : Root::New;
    QVector<Object> added;
    Database db(w.DBName);
    db.transaction([&] {
        QSet<QString> known;
        for (const Row &contact : db.rows("select lower(trim(mcMailAddress)) from MailContacts"))
            known << contact[0].toString();
        for (const ContactRecord &person : qAsConst(people)) {
            const QString address = person.MailAddress.toLower();
            if (known.contains(address)) continue;
            known << address;
            added << AddContact(db, person, parent);
        }
    });
    QTreeWidgetItem *item = nullptr;
    for (const Object &contact : added) item = showNew(w, contact, "_folder.png");
    if (item) w.KVGui.tvKavetta->goTo(item);
    DB::ReadInMailContacts(w);
    w.statusBar()->showMessage(QString("Contacts added: %1. Left out, as their addresses are known already: %2.")
                                   .arg(added.size())
                                   .arg(people.size() - added.size()),
                               10000);
}

void KavettaM::on_actionImportContacts_triggered(bool) {
    if (DBOpenWentFine) Import::Contacts(*this);
}
