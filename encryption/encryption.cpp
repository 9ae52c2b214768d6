// Values and the passwords that open them
#include "encryption/encryption.h"

#include <QFileInfo>
#include <QMutex>
#include <QSet>
#include <atomic>

#include "core/database.h"
#include "core/kinds.h"
#include "core/paths.h"
#include "core/references.h"
#include "encryption/gnupg.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"

namespace {

QString lastThatFitted;  // comes first: a page and its pictures mostly have the same one, and each try takes a while

// Pictures are read beside the window, also those that were encrypted since their page was opened.
struct {
    // Held while the list is read or changed, since remember runs beside the window's work and
    // withThoseSince on whichever thread reads a picture.
    QMutex guard;
    QStringList passwords;
} encryptedWith;

// Each password here costs a run of GnuPG, so duplicates go. Without a fit so far the order is
// private, public, earlier private ones, then those of others.
QStringList known(const KavettaM &w) {
    QStringList passwords = QStringList{w.PasswdPrivate, w.PasswdPublic} + w.PasswdsPrivateBefore + w.PasswdsOfOthers;
    passwords.removeAll(noPassword);
    passwords.removeDuplicates();
    // With A, B, C in the list and C the last that fitted, the result is C, A, B. One that is no
    // longer in the list isn't brought back, because removeOne finds nothing then.
    if (passwords.removeOne(lastThatFitted)) passwords.prepend(lastThatFitted);
    return passwords;
}

void remember(const QString &password) {
    const QMutexLocker others(&encryptedWith.guard);
    if (!encryptedWith.passwords.contains(password)) encryptedWith.passwords << password;
}

// Works on its own copy, so that the guard is released before GnuPG starts. The passwords added
// since come last and are tried last.
QStringList withThoseSince(QStringList passwords) {
    const QMutexLocker others(&encryptedWith.guard);
    passwords += encryptedWith.passwords;
    passwords.removeDuplicates();
    return passwords;
}

// The result points into the bytes of stored, which must outlive it and stay unchanged. Only for
// values that begin with the mark, as the size is computed by subtraction.
QByteArray messageIn(const QByteArray &stored) {  // without a copy: it may be a film
    const int mark = Encrypt::mark.size();
    return QByteArray::fromRawData(stored.constData() + mark, stored.size() - mark);
}

QByteArray encrypted(const QByteArray &plain, const QString &password, const QStringList &remarks = {}) {
    if (!hasPassword(password)) throw Failure(GetMsgHTML(3053), Failure::Html);
    // Comes before the encryption, so that a reader in another thread already has the password
    // when the new value turns up.
    remember(password);
    return Encrypt::mark + GnuPG::encrypt(plain, password, remarks);
}

// The numbers that a text names are those of the day when it was encrypted. The remarks name the same objects in the
// same order, as they are called now. From before there were remarks, documents show all that they name, and mails what
// belongs to them.
QString withPresentNumbers(KavettaM &w, int DBID, const QByteArray &stored, const QString &html) {
    // The lines in front of the first blank line are the head of the armoured message. Only they
    // are searched for remarks, not the data behind them.
    const QVector<int> named = namedIn(html),
                       remarked = remarkedIn(QString::fromLatin1(stored.left(stored.indexOf("\n\n"))));
    if (named.isEmpty()) return html;
    QHash<int, int> newIDs;
    if (named.size() == remarked.size()) {
        // Pairs by position: a text that names 5 and 9 under remarks for 12 and 13 gets 5 -> 12
        // and 9 -> 13.
        for (int i = 0; i < named.size(); ++i) newIDs[named[i]] = remarked[i];
    } else {
        Database db(w.DBName);
        // The user's own, or it would have got a remark on its way here
        if (GnuPG::remarksOf(messageIn(stored)).isEmpty() &&
            db.value("select 1 from DocObj where docID=:DBID", {{"DBID", DBID}}).isValid())
            return html;
        const QVector<int> pictures = shownIn(html);
        // What is named without being shown keeps its number. A shown picture gets an entry only
        // from the query below, when it belongs to this object: if 12 does and 30 doesn't, 12
        // stays and 30 has no entry.
        for (const int id : named)
            if (!pictures.contains(id)) newIDs[id] = id;
        for (const Row &file : db.rows("select binID from binObj where binBelongsToID=:DBID", {{"DBID", DBID}}))
            newIDs[file["binID"].toInt()] = file["binID"].toInt();
    }
    return renumbered(html, newIDs, Others::Go);
}

}  // namespace

// Tries the known passwords first and then, with Ask, what the user enters until one fits or he
// cancels. Failures end here as an empty result, and their text is shown only with Ask.
std::optional<GnuPG::Opened> Decrypt::openMessage(KavettaM &w, const QByteArray &message, OnFailure onFailure,
                                                  qint64 largest, const QString &target) {
    // Kept between calls and, like lastThatFitted, without a guard. Other threads use
    // withKnownPasswords, which touches neither.
    static QSet<QByteArray> slow;  // those that took too long get a second from then on
    const QByteArray beginning = message.left(1000);
    const auto inTime = [&](const QStringList &passwords) {
        // An empty IsOver leaves the limit to GnuPG::decrypt: 3 seconds, and for files one more
        // per 5,000,000 bytes of the message.
        const GnuPG::IsOver isOver = slow.contains(beginning) ? GnuPG::after(1000) : GnuPG::IsOver();
        if (target.isEmpty()) return GnuPG::decrypt(message, passwords, largest, target, isOver);
        std::optional<GnuPG::Opened> opened;
        // Armour writes 3 bytes as 4 characters and adds line ends. A message of 136 MB thus
        // counts as about 100 MB, against which the growing target is measured; qMin caps what the
        // estimate misses.
        const double size = message.size() / 1.36;  // once it is no longer armoured
        LongWork(w).run([&] { opened = GnuPG::decrypt(message, passwords, largest, target, isOver); },
                        [&] { return qMin(1.0, QFileInfo(target).size() / size); });
        return opened;
    };
    const auto decrypt = [&](const QStringList &passwords) {
        try {
            return inTime(passwords);
        } catch (const GnuPG::TakesLong &) {
            // Noted before the question, so a message that the user declines also gets just a
            // second the next time.
            slow << beginning;
            // A slow computer may need longer for what is honest.
            if (onFailure == OnFailure::Silent || !askToOpen(w, 4741, {})) throw Failure("");
        }
        std::optional<GnuPG::Opened> opened;
        std::atomic<bool> isStopped = false;
        std::future<void> work = std::async(std::launch::async, [&] {
            // This second try has no time limit. GnuPG::decrypt asks the flag about every 100 ms
            // while the program runs, and kills the program once it is set.
            opened = GnuPG::decrypt(message, passwords, largest, target, [&] { return isStopped.load(); });
        });
        if (!waitOrStop(w, work, GetMsgText(4742))) {
            isStopped = true;
            // The task writes to locals of this function, so it must have ended before they go.
            // Its TakesLong after the stop stays in the future, as wait doesn't rethrow it.
            work.wait();
            throw Failure("");
        }
        return opened;
    };
    try {
        auto opened = decrypt(known(w));
        // The first round asks with text 3550, each further one with 3551, which follows an entry
        // that didn't fit.
        for (QString question = GetMsgHTML(3550); !opened && onFailure == OnFailure::Ask; question = GetMsgHTML(3551)) {
            const auto entered = prompt(w, question, {}, {400, 100}, QLineEdit::Password, GetMsgText(3054));
            if (!entered) return {};
            const BusyCursor busy;
            opened = decrypt({*entered, entered->trimmed()});  // the user's own were saved without blanks around them
            // From here known() offers it, so the next value with the same password opens without
            // a question.
            if (opened) w.PasswdsOfOthers << opened->password;
        }
        if (!opened) return {};
        slow.remove(beginning);
        lastThatFitted = opened->password;
        return opened;
    } catch (const Failure &failure) {
        if (onFailure == OnFailure::Ask && !failure.html.isEmpty()) messageHtml(w, failure.html);
        return {};
    }
}

bool Encrypt::isPrivate(const KavettaM &w, const QString &password) {
    const bool isOwn = password == w.PasswdPrivate || w.PasswdsPrivateBefore.contains(password);
    // A password that serves for sharing as well isn't private, even when it is also the user's
    // private one.
    return isOwn && hasPassword(password) && password != w.PasswdPublic;
}

bool Encrypt::opensPrivately(const KavettaM &w, const QByteArray &stored) {
    QStringList passwords;
    for (const QString &password : known(w))
        if (isPrivate(w, password)) passwords << password;
    try {
        // Without a private password the list is empty, and decrypt returns none without starting
        // GnuPG.
        return GnuPG::decrypt(messageIn(stored), passwords, largestFile).has_value();
    } catch (const GnuPG::TakesLong &) {
        // TakesLong is a Failure too, so it has to be caught first. Otherwise a value that ran out
        // of time would count as one that isn't private.
        throw;
    } catch (const Failure &) {  // it is damaged
        return false;
    }
}

QString Encrypt::passwordOf(KavettaM &w, const QByteArray &stored) {
    const auto opened = isEncrypted(stored)
                            ? Decrypt::openMessage(w, messageIn(stored), Decrypt::OnFailure::Silent, largestFile)
                            : std::nullopt;
    // Silent asks nobody, so a marked value that stays closed gets the private password just as a
    // plain one does.
    return opened ? opened->password : w.PasswdPrivate;
}

QString Encrypt::passwordOf(KavettaM &w, Database &db, int DBID, int IDType) {
    const Kind &kind = kindOf(IDType);
    const QByteArray stored = valueOf(db, kind, DBID, kind.html).toByteArray();
    return IDType == Entry::Email && !isEncrypted(stored) ? w.PasswdPublic : passwordOf(w, stored);
}

QByteArray Encrypt::EncryptData(const QByteArray &plain, const QString &password) { return encrypted(plain, password); }

QString Encrypt::EncryptText(const QString &html, const QString &password) {
    QStringList remarks;
    // One remark for each number in the order of namedIn, which withPresentNumbers relies on when
    // it pairs them by position.
    for (const int id : namedIn(html)) remarks << QString("\"cid:%1\"").arg(id);
    return QString::fromLatin1(encrypted(html.toUtf8(), password, remarks));
}

std::optional<Encrypt::Changed> Encrypt::changePassword(KavettaM &w, const QByteArray &stored, const QString &password,
                                                        Decrypt::OnFailure onFailure) {
    const QByteArray message = messageIn(stored);
    const auto changed = [&](const GnuPG::Opened &opened, const QByteArray &now) {
        // Larger values aren't turned into a string and searched for a message, so holdsMessage is
        // false for them.
        const bool isText = opened.plain.size() <= GnuPG::largestText;
        return Changed{now, opened.plain.size(), isPrivate(w, opened.password),
                       isText && Decrypt::holdsPGPMessage(QString::fromUtf8(opened.plain))};
    };
    // What already opens with this password is returned as stored, without a new encryption and
    // without a question to the user.
    if (const auto opened = GnuPG::decrypt(message, {password}, largestFile)) return changed(*opened, stored);
    const auto opened = Decrypt::openMessage(w, message, onFailure, largestFile);
    if (!opened) return {};
    // Taken from the old message and not from the text, because the numbers in the remarks may be
    // newer than those in the encrypted text.
    QStringList remarks = GnuPG::remarksOf(message);
    // The user himself has locked it now, but what it names still has the numbers of somebody else.
    if (!isPrivate(w, opened->password)) remarks.replaceInStrings("came locked from", "came from");
    return changed(*opened, encrypted(opened->plain, password, remarks));
}

std::optional<QByteArray> Decrypt::DecryptData(KavettaM &w, const QByteArray &stored, OnFailure onFailure,
                                               const QString &target) {
    if (!Encrypt::isEncrypted(stored)) {
        if (!target.isEmpty()) fillFile(target, stored);
        return stored;
    }
    const auto opened = openMessage(w, messageIn(stored), onFailure, largestFile, target);
    // With a target the value is in that file and plain is empty, so the result then only tells
    // that it worked.
    return opened ? std::optional(opened->plain) : std::nullopt;
}

Decrypt::Open Decrypt::withKnownPasswords(const KavettaM &w, qint64 largest) {
    // Captures a copy of the passwords and not w, so the function can run in another thread. Those
    // used for encrypting since are added at each call.
    return [passwords = known(w), largest](const QByteArray &stored) -> QByteArray {
        if (!Encrypt::isEncrypted(stored)) return stored;
        const int perSecond = 5'000'000, longest = 30'000;  // nobody waits for them, and several share the computer
        try {
            // The time starts anew for each value: 50,000,000 bytes get 30 + 10 seconds. In int,
            // 1000 times the size would overflow from about 2 MB on.
            const auto opened = GnuPG::decrypt(messageIn(stored), withThoseSince(passwords), largest, {},
                                               GnuPG::after(longest + 1000 * qint64(stored.size()) / perSecond));
            return opened ? opened->plain : QByteArray();
        } catch (const Failure &) {
            return {};
        }
    };
}

std::optional<Decrypt::Text> Decrypt::DecryptText(KavettaM &w, int DBID, const QByteArray &stored,
                                                  OnFailure onFailure) {
    // Plain text keeps its numbers as they are; only a text that was opened goes through
    // withPresentNumbers.
    if (!Encrypt::isEncrypted(stored)) return Text{QString::fromUtf8(stored), {}};
    const auto opened = openMessage(w, messageIn(stored), onFailure);
    if (!opened) return {};
    return Text{withPresentNumbers(w, DBID, stored, QString::fromUtf8(opened->plain)), opened->password};
}
