#include "mail/vcard.h"

#include "core/database.h"
#include "core/html.h"
#include "mainwindow/kavettam.h"
#include "packages/encryption.h"

QString Contact::CreateVCFData(KavettaM &w, int DBID) {
    const Row contact = Database(w.DBName).row(
        "select mcNickName, mcMailAddress, mcPhone, mcOrganisation, mcNotes from MailContacts "
        "where mcID=:DBID limit 1",
        {{"DBID", DBID}});
    QString note = wordsOf(QString::fromUtf8(Decrypt::DecryptData(w, contact.value(4).toByteArray()).value_or("")));
    note.replace('\n', "\\n").replace(';', "\\;").replace(':', "\\:").replace(',', "\\,").remove('\'').remove('"');
    const QString name = contact.value(0).toString();
    return QStringList{"BEGIN:VCARD",
                       "VERSION:3.0",
                       "N;CHARSET=UTF-8:" + name + ";;;",
                       "FN;CHARSET=UTF-8:" + name,
                       "NICKNAME;CHARSET=UTF-8:" + name,
                       "EMAIL;CHARSET=UTF-8:" + contact.value(1).toString(),
                       "TEL;CHARSET=UTF-8:" + contact.value(2).toString(),
                       "ORG;CHARSET=UTF-8:" + contact.value(3).toString(),
                       "NOTE;CHARSET=UTF-8:" + note.trimmed(),
                       "END:VCARD"}
        .join('\n');
}
