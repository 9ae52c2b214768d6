#include "encryption/encryption.h"

#include <QTextDocument>

#include "core/database.h"
#include "core/kinds.h"
#include "core/schema.h"
#include "core/secrets.h"
#include "encryption/gnupg.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"

static const QByteArray mark = "<encrypted>";
static const QString noPassword = "PasswdDidNotMatch";

bool Encrypt::isEncrypted(const QByteArray &stored) { return stored.startsWith(mark); }

static QByteArray encrypted(const QByteArray &plain, const QString &password) {
    if (password.isEmpty() || password == noPassword) throw Failure(GetMsgHTML(3053), Failure::Html);
    const auto message = GnuPG::encrypt(plain, password);
    if (!message) throw Failure(GetMsgHTML(3023), Failure::Html);
    return mark + *message;
}

QByteArray Encrypt::EncryptData(KavettaM &w, const QByteArray &plain, const QString &password) {
    return encrypted(plain, password.isEmpty() ? w.PasswdPrivate : password);
}

static QStringList passwords(const KavettaM &w) {  // what was encrypted for sharing has the second
    QStringList known = {w.PasswdPrivate, w.PasswdPublic};
    known.removeAll(noPassword);
    known.removeDuplicates();
    return known;
}

QString Encrypt::passwordOf(KavettaM &w, const QByteArray &stored) {
    if (isEncrypted(stored))
        for (const QString &password : passwords(w))
            if (Decrypt::DecryptWith(stored, password)) return password;
    return w.PasswdPrivate;
}

std::optional<QByteArray> Decrypt::DecryptWith(const QByteArray &stored, const QString &password) {
    return Encrypt::isEncrypted(stored) ? GnuPG::decrypt(stored.mid(mark.size()), password) : stored;
}

std::optional<QByteArray> Decrypt::DecryptData(KavettaM &w, const QByteArray &stored, OnFailure onFailure) {
    if (!Encrypt::isEncrypted(stored)) return stored;
    for (const QString &password : passwords(w))
        if (auto plain = DecryptWith(stored, password)) return plain;
    if (onFailure == OnFailure::Tell) message(w, passwords(w).isEmpty() ? 3053 : 9101);
    return {};
}

namespace {

// An email without a page of its own is shown from its text, which would be lost with the page encrypted alone.
QByteArray mailPage(Database &db, int DBID, const QByteArray &html) {
    const int shortestPage = 26;
    const QString text = db.value("select moTextBody from MailObj where moID=:DBID", {{"DBID", DBID}}).toString();
    if (html.size() >= shortestPage || text.trimmed().isEmpty()) return html;
    return "<html><body>" + Qt::convertFromPlainText(text, Qt::WhiteSpaceNormal).toUtf8() + "</body></html>";
}

// The plain values of one row, all or none of them
void encryptRow(Database &db, const Kind &kind, int DBID, const QString &password) {
    const QString from = QString(" from %1 where %2=:DBID limit 1").arg(kind.table, kind.key);
    const Row row = db.row("select " + kind.encrypted.join(", ") + from, {{"DBID", DBID}});
    QVector<std::pair<QString, QByteArray>> values;
    for (int i = 0; i < row.size(); ++i) {
        QByteArray plain = row[i].toByteArray();
        if (Encrypt::isEncrypted(plain)) continue;
        const bool isMail = kind.table == "MailObj";
        if (isMail) plain = mailPage(db, DBID, plain);
        values.append({kind.encrypted[i], encrypted(plain, password)});
        if (isMail) values.append({"moTextBody", values.last().second});
    }
    if (values.isEmpty()) return;
    db.transaction([&] {
        for (const auto &[column, value] : values)
            db.run(QString("update %1 set %2=cast(:value as text) where %3=:DBID").arg(kind.table, column, kind.key),
                   {{"value", value}, {"DBID", DBID}});
    });
}

}  // namespace

bool Encrypt::EncryptTreeItem(KavettaM &w, int DBID, int IDType, const QString &password) {
    const Kind &kind = kindOf(IDType), &files = kindOf(Entry::AnyFile);
    if (IDType == Entry::DatabaseFile || kind.encrypted.isEmpty()) return true;
    Database db(w.DBName);
    bool all = true;
    const auto encryptIt = [&](const Kind &kind, int DBID) {
        try {
            encryptRow(db, kind, DBID, password);
        } catch (const Failure &) {  // the row is as it was; the next ones may be luckier
            all = false;
        }
    };
    encryptIt(kind, DBID);
    if (&kind != &files)
        for (const Row &owned : db.rows("select binID from binObj where binBelongsToID=:DBID", {{"DBID", DBID}}))
            encryptIt(files, owned[0].toInt());
    return all;
}

void KVObject::EncryptObj(KavettaM &w, bool ForSharing) {
    if (!databaseIsOpen(w)) return;
    if (w.PasswdPrivate == noPassword || w.PasswdPublic == noPassword) return message(w, 3053);
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    if (!item) return;
    if (itemId(item) >= 0 && itemId(item) <= 1000) return message(w, 3022);  // 1000 is the introduction

    QVector<Object> entries = KVTree::TraverseTreeItem(item);
    entries << objectOf(item);
    QSet<int> rewritten;
    for (const Object &entry : qAsConst(entries)) rewritten << entry.id;
    if (!letGo(w, rewritten, 3026)) return;  // their next save would undo it

    bool all = true;
    {
        const PausedTimers pause(w);
        const BusyCursor busy;
        for (const Object &entry : entries)
            all &= Encrypt::EncryptTreeItem(w, entry.id, entry.type, ForSharing ? w.PasswdPublic : w.PasswdPrivate);
    }
    w.KVGui.lstSearchFor->clear();  // it shows texts of before
    message(w, all ? 3025 : 3023);
}

void KavettaM::on_actionEncryptForPersonalUse_triggered(bool) { KVObject::EncryptObj(*this, false); }

void KavettaM::on_actionEncryptForSharing_triggered(bool) { KVObject::EncryptObj(*this, true); }

void KavettaM::on_btnKVSaveEncryptionPasswords_clicked(bool) {
    if (!databaseIsOpen(*this)) return;
    const QString own = KVGui.txtPasswdPrivate->text().trimmed(), shared = KVGui.txtPasswdPublic->text().trimmed();
    if (own.isEmpty() || shared.isEmpty()) return messageHtml(*this, GetMsgText(2980));
    Database db(DBName);
    saveSettings(db, "KVEncryption",
                 {{"PasswdPrivate", passwordVerifier(own)}, {"PasswdPublic", passwordVerifier(shared)}});
    PasswdPrivate = own;
    PasswdPublic = shared;
    messageHtml(*this, GetMsgText(2979));
}
