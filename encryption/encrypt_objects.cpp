// Objects as a whole, and the user's commands for them
#include <QCryptographicHash>
#include <QTextBlock>

#include "core/belongings.h"
#include "core/database.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "core/references.h"
#include "core/richtext.h"
#include "core/schema.h"
#include "core/tags.h"
#include "core/time_item.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/page_fields.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"

namespace {

// An email without a page of its own is shown from its text, which would be lost with the page encrypted alone.
QString mailPage(Database &db, int DBID, const QString &html) {
    const QString text = db.value("select moTextBody from MailObj where moID=:DBID", {{"DBID", DBID}}).toString();
    if (!hasNoPage(html) || text.trimmed().isEmpty()) return html;
    return "<html><body>" + Qt::convertFromPlainText(text, Qt::WhiteSpaceNormal) + "</body></html>";
}

// What its sender has locked keeps his password below that of the user.
bool holdsMessage(Database &db, const Object &mail) {
    if (mail.type != Entry::Email) return false;
    const QString html = valueOf(db, kindOf(mail.type), mail.id, "moHTMLBody").toString();
    return !Encrypt::isEncrypted(html.toUtf8()) && Decrypt::holdsPGPMessage(mailPage(db, mail.id, html));
}

// What is stored of an object: its own row and those of its files
struct Part {
    const Kind *kind;
    int DBID;
    QStringList columns = kind->encrypted;
};

// What takes the place of stored values. It waits beside the database until the last one is ready: no other program
// waits for that, and it may be too much for the memory.
class NewValues {
public:
    explicit NewValues(Database &db) : db(db) { db.run("create temp table if not exists NewValues (value)"); }

    void add(const Part &part, const QString &column, const QVariant &value) {
        const bool isLarge = value.type() == QVariant::ByteArray;  // encrypted it is text like any other
        const bool isText = isLarge && Encrypt::isEncrypted(value.toByteArray());
        db.run(QString("insert into temp.NewValues values (%1)").arg(isText ? "cast(:value as text)" : ":value"),
               {{"value", value}});
        values << Value{part, column, db.value("select last_insert_rowid()")};
    }

    // What is still plain of these objects
    bool isEmpty() const { return values.isEmpty(); }
    void encrypt(const QVector<Part> &parts, const QString &password) {
        for (const Part &part : parts) encrypt(part, password);
    }

    void store() const {  // all of them or none
        if (values.isEmpty()) return;
        db.transaction([&] {
            for (const auto &[part, column, row] : values) {
                const QString read = "select value from temp.NewValues where rowid=:row";
                if (part.kind->table == "TIMObj")  // all days of an appointment have one text
                    encryptTexts(db, part.DBID, db.value(read, {{"row", row}}).toString());
                else
                    db.run(QString("update %1 set %2=(%3) where %4=:DBID")
                               .arg(part.kind->table, column, read, part.kind->key),
                           {{"row", row}, {"DBID", part.DBID}});
                db.run("delete from temp.NewValues where rowid=:row", {{"row", row}});
            }
        });
    }

private:
    void encrypt(const Part &part, const QString &password) {
        const Kind &kind = *part.kind;
        if (part.columns.isEmpty()) return;
        const QString from = QString(" from %1 where %2=:DBID limit 1").arg(kind.table, kind.key);
        const Row row = db.row("select " + part.columns.join(", ") + from, {{"DBID", part.DBID}});
        for (const QString &column : part.columns) {
            const QByteArray plain = row[column].toByteArray();
            if (Encrypt::isEncrypted(plain)) continue;
            if (column != kind.html) {
                add(part, column, Encrypt::EncryptData(plain, password));
                continue;
            }
            const bool isMail = kind.table == "MailObj";
            const QString html = QString::fromUtf8(plain);
            const QString secret = Encrypt::EncryptText(isMail ? mailPage(db, part.DBID, html) : html, password);
            add(part, column, secret);
            if (!isMail) continue;
            add(part, "moTextBody", secret);
            add(part, "moData", "");
        }
    }

    struct Value {
        Part part;
        QString column;
        QVariant row;  // where it waits
    };
    Database &db;
    QVector<Value> values;
};

void encrypt(Database &db, const QVector<Part> &parts, const QString &password) {
    NewValues values(db);
    values.encrypt(parts, password);
    values.store();
}

bool canBeEncrypted(int type) { return type != Entry::DatabaseFile && !kindOf(type).encrypted.isEmpty(); }

QVector<Part> filesOf(Database &db, int DBID, int IDType) {
    QVector<Part> files;
    const auto add = [&](const Kind &owned) {
        const QString sql = QString("select %1 from %2 where %3=:DBID").arg(owned.key, owned.table, owned.owner);
        for (const Row &row : db.rows(sql, {{"DBID", DBID}})) files << Part{&owned, row[owned.key].toInt()};
    };
    if (&kindOf(IDType) != &kindOf(Entry::AnyFile)) add(kindOf(Entry::AnyFile));
    if (IDType == Entry::Email) add(kindOf(Entry::Track));  // which are sent like its files
    return files;
}

// What is as secret as the text of a page: the sound of a track, the files, and the PDFs that were made of it. Those
// hang below it and belong to nobody.
QVector<Part> besidesText(KavettaM &w, Database &db, const Page &page) {
    const int DBID = openObject(page.widget);
    Part own = {&kindOf(page.type), DBID};
    own.columns.removeOne(own.kind->html);
    QVector<Part> parts = QVector<Part>{own} + filesOf(db, DBID, page.type);
    const QTreeWidgetItem *item = DBID > 0 ? w.KVGui.tvKavetta->find(DBID) : nullptr;
    const QString isPDF = "select binOrgFileName from binObj where binID=:id and binFormatType like '%,pdf,%'";
    for (int i = 0; item && i < item->childCount(); ++i)
        if (const int id = itemId(item->child(i)); isTempDir(db.value(isPDF, {{"id", id}}).toString()))
            parts << Part{&kindOf(Entry::AnyFile), id};
    return parts;
}

// The text of a page is about to be stored readable again.
void offerToDecrypt(KavettaM &w, Database &db, const Page &page, NewValues &values) {
    const int DBID = openObject(page.widget);
    if (!page.encrypt || DBID <= 0) return;
    const auto isClosed = [&](const Part &part, const QString &column) {
        return Encrypt::isEncrypted(valueOf(db, *part.kind, part.DBID, "substr(" + column + ", 1, 11)").toByteArray());
    };
    if (const Part text = {&kindOf(page.type), DBID}; !isClosed(text, text.kind->html)) return;

    QVector<Part> closed;
    QStringList names;
    for (Part part : besidesText(w, db, page)) {
        const auto isOpen = [&](const QString &column) { return !isClosed(part, column); };
        part.columns.erase(std::remove_if(part.columns.begin(), part.columns.end(), isOpen), part.columns.end());
        if (part.columns.isEmpty()) continue;
        closed << part;
        names << valueOf(db, *part.kind, part.DBID, part.kind->names[0]).toString().toHtmlEscaped();
    }
    if (closed.isEmpty() || !ask(w, GetMsgHTML(4650) + firstLines(names))) return;

    const BusyCursor busy;
    for (const Part &part : qAsConst(closed))
        for (const QString &column : part.columns) {
            const QByteArray stored = valueOf(db, *part.kind, part.DBID, column).toByteArray();
            if (column != part.kind->html) {
                if (const auto data = Decrypt::DecryptData(w, stored)) values.add(part, column, *data);
            } else if (const auto text = Decrypt::DecryptText(w, part.DBID, stored)) {
                values.add(part, column, text->html);
            }
        }
}

// Where an encrypted value lies, and what the user calls its object
struct Closed {
    QString table, column;
    qint64 row;
    QString name;
    bool cameSo;   // from somebody else
    QString size;  // the column that tells it
};

QVector<Closed> closedIn(Database &db, const Kind &kind, const QString &where = "1", const Values &values = {}) {
    QVector<Closed> found;
    const QString sql =
        "select rowid as row, %4 as name, %5 as cameSo from %1 "
        "where cast(substr(%2, 1, 11) as text) = '<encrypted>' and %3";
    for (const Database::Column &column : db.columns(kind.table)) {
        if (column.empty == "0") continue;
        const bool isData = column.is(kind.data);  // what was encrypted here keeps the size that it had before
        const QString cameSo = isData                 ? QString("%1=length(%2)").arg(kind.size, kind.data)
                               : column.is(kind.html) ? QString("instr(%1, '%2')").arg(kind.html, foreignRemark)
                                                      : "0";
        for (const Row &value :
             db.rows(sql.arg(kind.table, column.inSQL, where, kind.names.value(0, "''"), cameSo), values))
            found << Closed{kind.table,
                            column.inSQL,
                            value["row"].toLongLong(),
                            value["name"].toString(),
                            value["cameSo"].toBool(),
                            isData ? kind.size : QString()};
    }
    return found;
}

// By name, what stays as it was. Of sealed mails that is the message in them.
struct Unchanged {
    QStringList unopened, failed, sealed;
};

// Many such ones could wait behind the first that takes long.
template <class Open>
auto inTime(const QString &name, const Open &open) {
    try {
        return open();
    } catch (const GnuPG::TakesLong &) {
        throw Failure(GetMsgHTML(4747).replace("_Title_", name.toHtmlEscaped()), Failure::Html);
    }
}

// All of them get this password, or it throws, unless the calling code takes what is left.
void changePasswords(KavettaM &w, Database &db, const QVector<Closed> &values, const QString &password,
                     Unchanged *left = nullptr) {
    if (values.isEmpty()) return;
    LongWork work(w);
    const auto read = [&](const Closed &value) {
        const QString sql = QString("select %1 from %2 where rowid=:row").arg(value.column, value.table);
        return db.value(sql, {{"row", value.row}}).toByteArray();
    };
    QVector<QVector<Closed>> all;  // which stay the same: an email has its text twice, an appointment for each day
    QHash<QByteArray, int> texts;
    for (const Closed &value : values) {
        const bool isFile = !value.size.isEmpty();
        const QByteArray text = isFile ? "" : QCryptographicHash::hash(read(value), QCryptographicHash::Sha256);
        if (isFile || !texts.contains(text)) texts[text] = all.size(), all << QVector<Closed>();
        all[texts[text]] << value;
    }
    for (int i = 0; i < all.size(); ++i) {
        work.show(double(i) / all.size());
        const QVector<Closed> &same = all[i];
        const QByteArray stored = read(same[0]);
        const QString &name = same[0].name;
        try {
            const auto onFailure = left ? Decrypt::OnFailure::Silent : Decrypt::OnFailure::Ask;
            const auto changed = inTime(name, [&] { return Encrypt::changePassword(w, stored, password, onFailure); });
            if (!changed && !left)
                throw Failure(GetMsgHTML(3554).replace("_Title_", name.toHtmlEscaped()), Failure::Html);
            if (!changed)
                left->unopened << name;
            else if (left && changed->holdsMessage && same[0].table == kindOf(Entry::Email).table)
                left->sealed << name;
            if (!changed || changed->stored == stored) continue;
            db.transaction([&] {
                for (const Closed &value : same) {
                    const Values row = {{"row", value.row}};
                    db.run(QString("update %1 set %2=cast(:value as text) where rowid=:row")
                               .arg(value.table, value.column),
                           Values{{"value", changed->stored}} + row);
                    if (value.size.isEmpty()) continue;
                    const bool staysForeign = value.cameSo && changed->wasPrivate;
                    db.run(QString("update %1 set %2=:size where rowid=:row").arg(value.table, value.size),
                           Values{{"size", staysForeign ? changed->stored.size() : changed->size}} + row);
                }
            });
        } catch (const Failure &) {
            if (!left) throw;
            left->failed << name;
        }
    }
}

}  // namespace

bool Encrypt::isTicked(const Page &page) { return page.encrypt && page.encrypt->isChecked(); }

QString Encrypt::ifTicked(KavettaM &w, const Page &page, const QString &html) {
    // Until it is saved so, nobody has decided that a secret text may be read.
    const bool wasTicked = page.encrypt && !(contentOf(page.encrypt) == storedContent(page.encrypt));
    if (!isTicked(page) && !wasTicked) return html;
    Database db(w.DBName);
    return EncryptText(html, passwordOf(w, db, openObject(page.widget), page.type));
}

// Qt's HTML doesn't tell "left", which a paragraph in Arabic or Hebrew isn't by itself. It tells its state, which
// nothing else stores.
static QString htmlOf(const QTextDocument &text) {
    for (QTextBlock block = text.begin(); block.isValid(); block = block.next()) {
        const bool isLeft = block.blockFormat().alignment() == (Qt::AlignLeft | Qt::AlignAbsolute);
        block.setUserState(isLeft && block.textDirection() == Qt::RightToLeft ? 1 : -1);
    }
    return withTags(text.toHtml("utf-8"), [](QString &tag) {
        const QString left = " -qt-user-state:1;";
        if (tag.contains(left)) tag.remove(left).replace(" dir='rtl'", " align=\"left\" dir='rtl'");
    });
}

Encrypt::PageText Encrypt::textOf(KavettaM &w, Database &db, const QWidget *widget) {
    const Page page = pageOf(w, widget);
    const QTextDocument &text = *page.editor->document();
    const QString html = htmlOf(text);
    PageText written{html, {}, html.size(), {}};
    NewValues files(db);
    if (isTicked(page)) {
        const QString password = passwordOf(w, db, openObject(widget), page.type);
        written.html = written.words = EncryptText(html, password);
        files.encrypt(besidesText(w, db, page), password);
    } else {
        written.words = wordsOf(text);
        offerToDecrypt(w, db, page, files);
    }
    written.storeFiles = [files] { files.store(); };
    written.hasFiles = !files.isEmpty();
    return written;
}

Encrypt::AddFiles Encrypt::filesFor(KavettaM &w, int owner) {
    for (const Page &page : pages(w)) {
        if (openObject(page.widget) != owner || !isTicked(page)) continue;
        Database db(w.DBName);
        const QString password = passwordOf(w, db, owner, page.type);
        return [owner, type = page.type, password](Database &db, const std::function<void()> &add) {
            db.transaction([&] {
                QSet<int> before;
                for (const Part &file : filesOf(db, owner, type)) before << file.DBID;
                add();
                QVector<Part> added;
                for (const Part &file : filesOf(db, owner, type))
                    if (!before.contains(file.DBID)) added << file;
                encrypt(db, added, password);
            });
        };
    }
    return [](Database &, const std::function<void()> &add) { add(); };
}

bool Encrypt::EncryptTreeItem(KavettaM &w, int DBID, int IDType, const QString &password) {
    if (!canBeEncrypted(IDType)) return true;
    Database db(w.DBName);
    QVector<Part> parts;
    for (const int row : IDType == Entry::TimeItem ? daysOf(db, DBID) : QVector<int>{DBID})
        parts += QVector<Part>{{&kindOf(IDType), row}} + filesOf(db, row, IDType);
    bool all = true;
    for (const Part &part : qAsConst(parts)) {
        try {
            encrypt(db, {part}, password);
        } catch (const Failure &) {  // the row is as it was; the next ones may be luckier
            all = false;
        }
    }
    return all;
}

// An answer or a package takes the files of a mail back. One that came closed and opens with the private password can
// only be from somebody who has a copy of it, and who would get it with the password that he knows.
static bool mayOpenForOthers(KavettaM &w, Database &db, const QVector<Closed> &values, bool stopsAtSlow = true) {
    QStringList names;
    for (const Closed &file : values) {
        if (!file.cameSo) continue;
        const QString sql = QString("select %1 from %2 where rowid=:row").arg(file.column, file.table);
        const QByteArray stored = db.value(sql, {{"row", file.row}}).toByteArray();
        try {
            if (inTime(file.name, [&] { return Encrypt::opensPrivately(w, stored); })) names << file.name;
        } catch (const Failure &) {
            if (stopsAtSlow) throw;  // or it keeps its password, and is named
        }
    }
    names.removeDuplicates();
    return names.isEmpty() || askToOpen(w, 4950, names.join(", "));
}

bool Encrypt::EncryptForOthers(KavettaM &w, int moID) {
    const Values mail = {{"moID", moID}};
    Database db(w.DBName);
    // Without a password for sharing, a package has one of its own, which was told to whoever gets it.
    const QString stays = hasPassword(w.PasswdPublic) ? "" : QString(" and binType<>%1").arg(Entry::Package);
    const QVector<Closed> files = closedIn(db, kindOf(Entry::AnyFile), "binBelongsToID=:moID" + stays, mail) +
                                  closedIn(db, kindOf(Entry::Track), "toBelongsToID=:moID", mail);
    if (!mayOpenForOthers(w, db, files)) return false;
    changePasswords(w, db, closedIn(db, kindOf(Entry::Email), "moID=:moID", mail) + files, w.PasswdPublic);
    return true;
}

bool Encrypt::EncryptForOthers(KavettaM &w, const QString &package, const QString &password) {
    Database db(package);
    QVector<Closed> values;
    for (const Kind &kind : allKinds()) values += closedIn(db, kind);
    if (!mayOpenForOthers(w, db, values)) return false;
    changePasswords(w, db, values, password);
    return true;
}

// What is closed of these objects and of the files that they own
static QVector<Closed> closedOf(Database &db, const QVector<Object> &objects) {
    QSet<int> all, mails;
    for (const Object &object : objects) {
        all << object.id;
        if (object.type == Entry::Email) mails << object.id;
        if (object.type != Entry::TimeItem) continue;
        for (const int day : daysOf(db, object.id)) all << day;
    }
    const QString these = idSet(db, "Closed", all), ofMails = idSet(db, "ClosedMails", mails);
    QVector<Closed> values;
    for (const Kind &kind : allKinds()) {
        QString which = kind.key + " in " + these;
        if (kind.table == kindOf(Entry::AnyFile).table)  // but a package that lies elsewhere is for others
            which += QString(" or (%1 in %2 and %3<>%4)").arg(kind.owner, these, kind.type).arg(Entry::Package);
        if (kind.table == kindOf(Entry::Track).table) which += " or " + kind.owner + " in " + ofMails;
        values += closedIn(db, kind, '(' + which + ')');
    }
    return values;
}

void KVObject::EncryptObj(KavettaM &w, bool ForSharing) {
    if (!databaseIsOpen(w)) return;
    if (!hasPassword(w.PasswdPrivate) || !hasPassword(w.PasswdPublic)) return message(w, 3053);
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    if (!item) return;
    if (itemId(item) >= 0 && itemId(item) <= 1000) return message(w, 3022);  // 1000 is the introduction
    QVector<Object> entries = KVTree::TraverseTreeItem(item);  // now: the item may go while the user is asked
    entries << objectOf(item);
    const QString only = onlyOne(w).toHtmlEscaped();  // the others would be taken for encrypted
    if (!only.isEmpty() && !ask(w, only + "<br><br>" + GetMsgHTML(3209))) return;

    QSet<int> rewritten;
    for (const Object &entry : qAsConst(entries)) rewritten << entry.id;
    if (!saveFirst(w, rewritten)) return;

    QStringList readable, failed;  // by name
    Unchanged left;
    {
        const PausedTimers pause(w);
        w.Saves->waitUntilFree();  // or a part of them would stay readable
        const QString password = ForSharing ? w.PasswdPublic : w.PasswdPrivate;
        Database db(w.DBName);
        QVector<Object> own, packages;  // which are for others, whatever the user wants with the rest
        for (const Object &entry : entries) (entry.type == Entry::Package ? packages : own) << entry;
        const QVector<Closed> closed = closedOf(db, own), packed = closedOf(db, packages);
        if (!mayOpenForOthers(w, db, ForSharing ? closed + packed : packed, false)) return;
        LongWork work(w);
        for (int i = 0; i < entries.size(); ++i) {
            work.show(double(i) / entries.size());
            const Object &entry = entries[i];
            if (holdsMessage(db, entry)) left.sealed << entry.name;
            if (!canBeEncrypted(entry.type))
                readable << entry.name.toHtmlEscaped();
            else if (!Encrypt::EncryptTreeItem(w, entry.id, entry.type, password))
                failed << entry.name.toHtmlEscaped();
        }
        changePasswords(w, db, closed, password, &left);
        changePasswords(w, db, packed, w.PasswdPublic, &left);
    }
    w.KVGui.lstSearchFor->clear();  // it shows texts of before
    showAnew(w);                    // or the next save would undo it
    for (const QString &name : qAsConst(left.failed)) failed << name.toHtmlEscaped();
    for (QStringList *names : {&left.unopened, &left.sealed})
        for (QString &name : *names) name = name.toHtmlEscaped();
    for (QStringList *names : {&failed, &left.unopened, &left.sealed}) names->removeDuplicates();
    QStringList said;
    if (!failed.isEmpty())
        said << GetMsgHTML(3023) + "<br>" + firstLines(failed);
    else if (!readable.isEmpty())
        said << GetMsgHTML(readable.size() < entries.size() ? 4200 : 4201) + "<br>" + firstLines(readable);
    if (!left.unopened.isEmpty()) said << GetMsgHTML(4743) + "<br>" + firstLines(left.unopened);
    if (said.isEmpty()) said << GetMsgHTML(3025);
    if (!left.sealed.isEmpty()) said << GetMsgHTML(4748) + "<br>" + firstLines(left.sealed);
    messageHtml(w, said.join("<br><br>"));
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
    PasswdsPrivateBefore << std::exchange(PasswdPrivate, own);
    PasswdsOfOthers << std::exchange(PasswdPublic, shared);
    messageHtml(*this, GetMsgText(2979));
}
