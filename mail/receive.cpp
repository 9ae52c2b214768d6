// Receives the mails of one account, in a program of its own that the window starts and watches through msgStatus.
#include <QCryptographicHash>
#include <QDir>
#include <QElapsedTimer>
#include <QFuture>
#include <QProcess>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <QtConcurrent>

#include "core/background.h"
#include "core/schema.h"
#include "mail/accounts.h"
#include "mail/imap.h"
#include "mail/pop3.h"
#include "mail/reading_notes.h"
#include "mail/received.h"

namespace {

// The window stops watching at the first text that holds one of these.
const QString success = "OK!!:", failure = "ERROR!!:";

QString withoutMarkers(QString text) {
    while (text.contains(success) || text.contains(failure)) text.remove(success).remove(failure);
    return text;
}

void setStatus(Database &db, const QString &text) {
    db.run("update msgStatus set ReceiveMail = :status", {{"status", text}});
}

const char *const loginRefused = "Invalid username or password specified.";
const char *const connectionLost = "The connection was lost. The other emails come when you receive again.";

QString errorOf(const QString &from) {
    return "ERROR in message from " + (from.isEmpty() ? "an unknown sender" : from) +
           ": \n\tAsk the sender to resend in plain text or a suppored HTML format.";
}

// Tells one mail from another, also those without a Message-ID.
QString identityOf(const Message &mail) {
    if (!mail.messageID.isEmpty()) return mail.messageID;
    return mail.sender.address + ' ' + mail.date.toUTC().toString(Qt::ISODate) + ' ' + mail.subject;
}

// The same for one that can't be read
QString fingerprintOf(const QByteArray &mail) {
    const QByteArray header = mail.left(mail.indexOf("\n\n")).trimmed();
    return QString::fromLatin1(QCryptographicHash::hash(header, QCryptographicHash::Sha256).toHex());
}

// Whether all that a run does with a mail ends well, tried in a program of its own
bool canBeRead(const QByteArray &source) {
    const QTemporaryDir folder;
    QFile file(folder.filePath("mail"));
    if (!file.open(QFile::WriteOnly) || file.write(source) != source.size() || !file.flush()) return false;
    QProcess trial;
    trial.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    trial.start(QCoreApplication::applicationFilePath(), {folder.path()});
    if (trial.waitForFinished(60'000)) return trial.exitStatus() == QProcess::NormalExit && trial.exitCode() == 0;
    trial.kill();
    trial.waitForFinished();
    return false;
}

const QString failed = " failed";  // at the end of the keys of mails that could not be received

class Run {
public:
    Run(const QString &DBName, Database &db, const Account &account);
    void receiveIMAP();
    void receivePOP3();
    bool isWhole = true;  // false when the connection was lost on the way

private:
    // On its way: fetched, and being read while the next ones are fetched
    struct Fetched {
        int number;   // on the server, from 1
        QString key;  // by which another run knows it
        QFuture<Received::Mail> mail;
        QString fingerprint;  // of one that is kept as a file
    };

    // Keys in MsgIDs begin with the address, so that each account has its own.
    QString keyOf(const QString &id) const { return account.address.toLower() + id; }
    bool isNew(const QString &key) const { return !known.contains(key + failed); }
    // These come last: one that breaks the connection each time must not hold up the others.
    bool isDoubtful(const QString &key) const { return !isNew(key) || notes.suspects.contains(key); }
    void begin(int messages);
    void followNewNumbers(ImapClient &imap);
    void add(int number, const QString &key, const QByteArray &source);
    void fail(const QString &key, const QString &text);
    void store();
    void write(const Fetched &fetched);
    void finish();

    Database &db;
    const Account account;
    Received::Inbox inbox;
    Received::Font font;
    QHash<QString, int> known;  // keys of earlier runs, and the objects that they belong to
    QSet<QString> listed;       // keys of what lies on the server
    int count = 0;
    const bool usesPOP3;

    QVector<Fetched> waiting;
    int waitingBytes = 0;
    QElapsedTimer sinceStored;
    QVector<int> stored;             // their numbers
    QHash<QString, int> unreceived;  // by their keys: the items that tell of them
    ReadingNotes notes;              // the last member, as its end waits for what works with the others
};

Run::Run(const QString &DBName, Database &db, const Account &account)
    : db(db), account(account), inbox(db, account.address), usesPOP3(!account.pop3.name.isEmpty()), notes(DBName) {
    const Row fonts = db.row("select PropFName, PropFSize from FontDefaults");
    if (!fonts.isEmpty()) font = {fonts["PropFName"].toString(), fonts["PropFSize"].toDouble()};
    const QString address = keyOf({});
    for (const Row &row : db.rows("select kvMsgID, moID from MsgIDs where substr(kvMsgID, 1, :size) = :address",
                                  {{"size", address.size()}, {"address", address}}))
        known[row["kvMsgID"].toString()] = row["moID"].toInt();
}

void Run::receiveIMAP() {
    ImapClient imap(account.imap.name, account.imap.port);
    QVector<uint> uids;
    try {
        imap.login(account.imap.login, account.imap.password);
        if (!imap.select("Inbox")) throw Failure(loginRefused);
        uids = imap.search();
    } catch (const ImapClient::Refused &) {
        throw Failure(loginRefused);
    }
    begin(uids.size());
    followNewNumbers(imap);
    for (uint uid : qAsConst(uids)) listed << keyOf(QString::number(uid));
    std::stable_partition(uids.begin(), uids.end(), [&](uint uid) { return !isDoubtful(keyOf(QString::number(uid))); });
    for (int i = 0; i < uids.size() && imap.isOpen(); ++i) {
        const QString key = keyOf(QString::number(uids[i]));
        if (known.contains(key)) continue;
        QByteArray source;
        try {
            source = imap.fetch(uids[i]);
        } catch (const Failure &) {
            isWhole = imap.isOpen();
            fail(key, isWhole ? errorOf({}) : connectionLost);
            continue;
        }
        add(i + 1, key, source);
    }
    finish();
    imap.logout();
}

void Run::receivePOP3() {
    Pop3Client pop3(account.pop3.name, account.pop3.port, account.pop3SSL ? LineClient::Tls : LineClient::Plain);
    int messages = 0;
    try {
        pop3.login(account.pop3.login, account.pop3.password);
        messages = pop3.count();
    } catch (const Pop3Client::Refused &) {
        throw Failure(loginRefused);
    }
    begin(messages);
    const QHash<int, QByteArray> names = pop3.uniqueNames();
    const auto key = [&](int number) { return keyOf("pop3 " + names.value(number)); };
    // Mails that are stored already were left on the server by a run that was ended before it could delete them. Some
    // servers give their names to new mails, though.
    const Values ofPOP3 = {{"size", keyOf("pop3 ").size()}, {"name", keyOf("pop3 ")}, {"failed", failed}};
    const QString leftBehind =
        "from MsgIDs where substr(kvMsgID, 1, :size) = :name and kvMsgID not like '%' || :failed";
    QHash<QString, QString> identities;
    for (const Row &row : db.rows("select kvMsgID, MessgeID " + leftBehind, ofPOP3))
        identities[row["kvMsgID"].toString()] = row["MessgeID"].toString();
    const auto isStored = [&](int number) {
        const auto identity = identities.constFind(key(number));
        if (!names.contains(number) || identity == identities.cend()) return false;
        const QByteArray header = pop3.header(number);
        if (*identity == fingerprintOf(header)) return true;
        return (!isDoubtful(key(number)) || canBeRead(header)) &&
               *identity == notes.during(key(number), [&] { return identityOf(readMessage(header)); });
    };
    QVector<int> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 1);
    for (int number : qAsConst(numbers)) listed << key(number);
    std::stable_partition(numbers.begin(), numbers.end(), [&](int number) { return !isDoubtful(key(number)); });
    for (int i = 0; i < count && pop3.isOpen(); ++i) {
        const int number = numbers[i];
        Pop3Client::Mail mail;
        try {
            if (isStored(number)) {
                stored << number;
                continue;
            }
            mail = pop3.fetch(number);
        } catch (const Failure &) {
            isWhole = pop3.isOpen();
            fail(key(number), isWhole ? errorOf({}) : connectionLost);
            continue;
        }
        if (mail.isWhole)
            add(number, key(number), mail.text);
        else if (isDoubtful(key(number)))
            fail(key(number), errorOf({}));
        else
            fail(key(number), errorOf(notes.during(key(number), [&] { return readMessage(mail.text).from; })));
    }
    finish();
    try {
        for (int number : qAsConst(stored)) pop3.remove(number);
        pop3.quit();
        db.run("delete " + leftBehind, ofPOP3);
    } catch (const Failure &) {  // all is stored
    }
}

void Run::begin(int messages) {
    count = messages;
    setStatus(db, QString("Connected to server, check %1 email message(s)").arg(count));
    sinceStored.start();
}

// A provider that rebuilds or moves a mailbox numbers all mails anew. What was received before is then known by its
// Message-ID.
void Run::followNewNumbers(ImapClient &imap) {
    const QString name = keyOf("uidvalidity"), validity = QString::number(imap.uidValidity);
    const QString before = db.value("select MessgeID from MsgIDs where kvMsgID = :name", {{"name", name}}).toString();
    if (imap.uidValidity == 0 || before == validity) return;
    QHash<uint, QByteArray> headers;
    if (!before.isEmpty()) headers = imap.fetchHeader("MESSAGE-ID");
    db.transaction([&] {
        db.run("delete from MsgIDs where kvMsgID = :name", {{"name", name}});
        db.insert("MsgIDs", {{"kvMsgID", name}, {"MessgeID", validity}});
        if (before.isEmpty()) return;
        const QString numbered =
            "from MsgIDs where substr(kvMsgID, 1, :size) = :address and length(kvMsgID) > :size"
            " and substr(kvMsgID, :size + 1) not glob '*[^0-9]*'";
        const Values address = {{"size", keyOf({}).size()}, {"address", keyOf({})}};
        QMultiHash<QString, int> mails;
        for (const Row &row : db.rows("select MessgeID, moID, kvMsgID " + numbered, address)) {
            mails.insert(row["MessgeID"].toString(), row["moID"].toInt());
            known.remove(row["kvMsgID"].toString());
        }
        db.run("delete " + numbered, address);
        for (auto header = headers.constBegin(); header != headers.constEnd(); ++header) {
            const QString id = readMessage(header.value()).messageID, key = keyOf(QString::number(header.key()));
            const auto mail = mails.find(id);
            if (id.isEmpty() || mail == mails.end()) continue;
            db.insert("MsgIDs", {{"moID", *mail}, {"kvMsgID", key}, {"MessgeID", id}});
            known[key] = *mail;
            mails.erase(mail);
        }
    });
}

void Run::add(int number, const QString &key, const QByteArray &source) {
    if (isDoubtful(key) && !canBeRead(source))
        waiting.append({number, key, QtConcurrent::run(Received::asFile, source), fingerprintOf(source)});
    else
        waiting.append({number,
                        key,
                        QtConcurrent::run(
                            [=, this] { return notes.during(key, [&] { return Received::prepare(source, font); }); }),
                        {}});
    waitingBytes += source.size();
    // Several mails are stored together, since each commit waits for the disk; yet the window never waits for long.
    if (sinceStored.hasExpired(250) || waitingBytes > 16 * 1024 * 1024) store();
}

// The mail is tried again by each run; one item in the tree tells of it. When hundreds fail, it is not for what they
// hold.
void Run::fail(const QString &key, const QString &text) {
    const QString name = key + failed;
    if (isNew(key) && !unreceived.contains(name) && unreceived.size() < 100) unreceived[name] = inbox.addError(text);
}

void Run::store() {
    const auto commit = [&](const QVector<Fetched> &mails) {
        const auto mark = inbox.mark();
        try {
            db.transaction([&] {
                for (const Fetched &mail : mails)
                    mail.fingerprint.isEmpty() ? notes.during(mail.key, [&] { write(mail); }) : write(mail);
            });
        } catch (...) {
            inbox.backTo(mark);
            throw;
        }
        for (const Fetched &mail : mails) {
            stored << mail.number;
            notes.forget(mail.key);
            if (!isNew(mail.key)) inbox.removeItem(known[mail.key + failed]);
        }
    };
    QVector<Fetched> mails = std::exchange(waiting, {});
    for (Fetched &mail : mails) try {  // not while the window can't write
            mail.mail.waitForFinished();
        } catch (const std::exception &) {  // write() meets it again
        }
    waitingBytes = 0;
    try {
        commit(mails);
    } catch (const std::exception &) {
        for (const Fetched &mail : mails) try {
                commit({mail});
            } catch (const Database::Full &) {  // the others stay on the server, too
                throw;
            } catch (const std::exception &) {
                // When it is the database that fails, this does too, and ends the run.
                fail(mail.key, errorOf({}));
            }
    }
    sinceStored.start();
}

void Run::write(const Fetched &fetched) {
    const Received::Mail mail = fetched.mail.result();
    setStatus(db, QString("Got email  %1 of %2 : ").arg(fetched.number).arg(count) + withoutMarkers(mail.subject));
    const int moID = inbox.store(mail);
    const QString &id = mail.message.messageID;
    const QString identity = !fetched.fingerprint.isEmpty() ? fetched.fingerprint
                             : usesPOP3                     ? identityOf(mail.message)
                                                            : id;
    db.insert("MsgIDs", {{"moID", moID}, {"kvMsgID", fetched.key}, {"MessgeID", identity}});
    // For good, while the other key goes with the mail on the server. The sender has made it up, and IMAP has numbers.
    if (usesPOP3) db.insert("MsgIDs", {{"moID", moID}, {"kvMsgID", keyOf("id " + id.toLower())}, {"MessgeID", id}});
    if (!isNew(fetched.key)) db.run("delete from MsgIDs where kvMsgID = :key", {{"key", fetched.key + failed}});
}

void Run::finish() {
    store();
    for (const QString &key : notes.suspects)  // somebody has deleted them
        if (key.startsWith(keyOf({})) && !listed.contains(key)) notes.forget(key);
    db.transaction([&] {
        for (auto mail = known.constBegin(); mail != known.constEnd(); ++mail) {
            const QString &key = mail.key();
            if (!key.endsWith(failed) || listed.contains(key.left(key.size() - failed.size()))) continue;
            inbox.removeItem(mail.value());  // somebody has deleted the mail
            db.run("delete from MsgIDs where kvMsgID = :key", {{"key", key}});
        }
        inbox.changeTree();
        for (auto mail = unreceived.constBegin(); mail != unreceived.constEnd(); ++mail)
            db.insert("MsgIDs", {{"moID", mail.value()}, {"kvMsgID", mail.key()}});
    });
}

// Gives the last words of a run after which the window shows the new mails.
QString receive(const QString &DBName, Database &db, const QString &maID) {
    createTable(db, "MsgIDs");
    const auto account = readAccount(db, maID.toInt());
    if (!account) throw Failure("The mail account does not exist any more.");
    Run run(DBName, db, *account);
    account->pop3.name.isEmpty() ? run.receiveIMAP() : run.receivePOP3();
    return run.isWhole ? "all messages have been received for " + account->address : connectionLost;
}

}  // namespace

extern "C" Q_DECL_EXPORT void TryEmail(const QString &folder) {
    // Nobody else may be left to do it, and a letter isn't to stay there.
    const auto remove = qScopeGuard([&] { QDir(folder).removeRecursively(); });
    QFile mail(folder + "/mail");
    if (!mail.open(QFile::ReadOnly)) throw Failure(mail.errorString());
    const QString file = folder + "/mail.db";
    createEmptyDatabase(file);
    Database db(file);
    Received::Inbox(db, {}).store(Received::prepare(mail.readAll(), {}));
}

extern "C" Q_DECL_EXPORT void ReceiveEmailData(const QString &DBName, const QString &maID) {
    Database db(DBName);
    const auto lock = lockDatabase(DBName, "Taskrecv");
    db.command("pragma busy_timeout = 30000");  // the window may be busy with it
    QString end;
    try {
        end = success + " " + receive(DBName, db, maID);
    } catch (const std::exception &reason) {
        end = failure + " " + withoutMarkers(QString::fromUtf8(reason.what()));
    }
    setStatus(db, end);
}
