#pragma once

#include <QByteArray>
#include <QString>
#include <functional>
#include <optional>

#include "core/secrets.h"
#include "encryption/gnupg.h"

class Database;
class KavettaM;
class QWidget;
struct Page;

namespace Decrypt {
enum class OnFailure;
}

// Stored values can be kept encrypted: the mark "<encrypted>" and the armoured message of GnuPG behind it. The user has
// a private password for that and one for sharing, with which everything goes to others. What came from others opens
// with theirs. What is saved again keeps the password that opened it.
namespace Encrypt {

// What a page stores as its text, by this connection. While its box "Encrypt" is ticked that is encrypted, and so are
// the files of its object and the PDFs that were made of it. When the box was ticked the last time, the user may have
// the files readable again, too. Throws when one of them can't be, and has changed nothing.
struct PageText {
    QString html;
    QString words;                     // without their looks; those of an encrypted page are its html
    int size;                          // of what was written
    std::function<void()> storeFiles;  // in the transaction that stores the text
    bool hasFiles = false;             // then it is that of the same connection
};
PageText textOf(KavettaM &w, Database &db, const QWidget *page);
// The same for words that nobody has saved yet. They are also encrypted while what is stored is.
QString ifTicked(KavettaM &w, const Page &page, const QString &html);
bool isTicked(const Page &page);
// Whoever adds files to an object does it by this function, also in another thread. While the object is on a page whose
// box is ticked, they are encrypted before they are committed.
using AddFiles = std::function<void(Database &, const std::function<void()> &add)>;
AddFiles filesFor(KavettaM &w, int owner);

// Whether this password is for the user's eyes alone
bool isPrivate(const KavettaM &w, const QString &password);
// Whether such a one opens a stored value. Throws when that takes too long to find out.
bool opensPrivately(const KavettaM &w, const QByteArray &stored);

// The password for what takes the place of a stored value; the private one when that is plain.
QString passwordOf(KavettaM &w, const QByteArray &stored);
// The same for an object, by its text. An email is written for others, so a plain one gets the password for sharing.
QString passwordOf(KavettaM &w, Database &db, int DBID, int IDType);

// The marked value. Throws when there is no password, so that nothing which was to be encrypted is ever stored in the
// clear.
QByteArray EncryptData(const QByteArray &plain, const QString &password);
// The same for rich text. The numbers of the objects that it names stay readable, so that a copy, a package or an email
// can change them without the password.
QString EncryptText(const QString &html, const QString &password);
// Encrypts in place what is still plain of an object and of the files that it owns. False when some of it stayed plain.
bool EncryptTreeItem(KavettaM &w, int DBID, int IDType, const QString &password);

// A stored value that opens with this password from now on. None when the user can't open it himself.
struct Changed {
    QByteArray stored;
    int size;  // of what is in it
    bool wasPrivate;
    bool holdsMessage;  // of GnuPG, which keeps its own password
};
std::optional<Changed> changePassword(KavettaM &w, const QByteArray &stored, const QString &password,
                                      Decrypt::OnFailure onFailure);
// Whoever gets an email or a package knows one password, and all that is encrypted in it has to open with that one.
// Throws when some of it can't. False when the user doesn't want to open for others what came from somebody else.
bool EncryptForOthers(KavettaM &w, int moID);
bool EncryptForOthers(KavettaM &w, const QString &package, const QString &password);

}  // namespace Encrypt

namespace Decrypt {

// What to do with a value that none of the known passwords opens. One that the user has entered is known until he
// quits, so he is asked once for an object and all that it owns.
enum class OnFailure { Ask, Silent };

// An armoured message; none when it stays closed, and the user knows why. With a target, an empty file, the value goes
// there.
std::optional<GnuPG::Opened> openMessage(KavettaM &w, const QByteArray &message, OnFailure onFailure = OnFailure::Ask,
                                         qint64 largest = GnuPG::largestText, const QString &target = {});
// The same for a stored file. One without the mark is given as it is.
std::optional<QByteArray> DecryptData(KavettaM &w, const QByteArray &stored, OnFailure onFailure = OnFailure::Ask,
                                      const QString &target = {});
// The same for other threads, with the passwords that are known now. Gives nothing for what stays closed.
using Open = std::function<QByteArray(const QByteArray &stored)>;
constexpr qint64 largestPicture = 100'000'000;  // a text can show many
Open withKnownPasswords(const KavettaM &w, qint64 largest = largestPicture);
// The text of an object. It may have come from a stranger, who can't know which pictures are the user's: it names those
// that came with it and no others.
struct Text {
    QString html;
    QString password;  // that has opened it; empty for what is stored in the clear
};
std::optional<Text> DecryptText(KavettaM &w, int DBID, const QByteArray &stored, OnFailure onFailure = OnFailure::Ask);

// Mails of other programs can hold an armoured message. Gives the page in it, which shows the files of this mail; none
// when it stays closed.
bool holdsPGPMessage(const QString &HTMLBody);
std::optional<Text> DecryptPGPMessage(KavettaM &w, int moID, const QString &HTMLBody,
                                      OnFailure onFailure = OnFailure::Ask);

}  // namespace Decrypt

namespace KVObject {

void EncryptObj(KavettaM &w, bool ForSharing);  // the current tree item and all below it

}  // namespace KVObject
