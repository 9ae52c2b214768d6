#pragma once

#include <QString>
#include <optional>

#include "encryption/encryption.h"
#include "mail/addresses.h"

class KavettaM;
class QLineEdit;
class QTreeWidgetItem;
struct MailRecord;

// The mail pages of the window: writing, reading, answering and the two lists. The records are in mail/mails.h.
namespace Mail {

// Writing: the page holds a letter of the user's own, or one that was just sent. All of these leave it alone when the
// user cancels or the mail can't be read.
struct File {
    QString name, mimeType;
    QByteArray data;
};
struct New {
    std::optional<QString> subject = {};  // asked for unless it is told
    QVector<Address> to = {}, cc = {};
    std::optional<int> parent = {};  // else it hangs where new things go
    QString sender = {};             // the address of an account, else the one that was chosen last
    QString header = {}, html = {};
    QVector<File> files = {};
};
int CreateNewEmail(KavettaM &w, const New &mail = {});  // gives its identifier, or 0
// Any other mail stays as it is: the user goes on in a copy with all its files. Gives its identifier, or 0.
struct Copied {
    QString name = {};  // what stands before its subject in the tree
    std::optional<int> parent = {};
    std::optional<QVector<Address>> to = {}, cc = {};
    QString header = {};
};
int writeOnCopy(KavettaM &w, int DBID, const Copied &copied = {});
// With AppendMode the text and the files come into the letter that is there; otherwise this is the mail that is written
// from now on, or a copy of it.
bool GetMailDataForEdit(KavettaM &w, int DBID, bool AppendMode);
bool SaveEmail(KavettaM &w);  // with a contact for everybody it goes to
// The user's own, which nobody has got yet. Whoever writes on any other mail does it in a copy.
bool isDraft(const KavettaM &w, const MailRecord &mail);
void attach(KavettaM &w, int DBID);  // to the letter: a text is added to its own, anything else is copied
// Moving a file below a letter attaches it: a copy goes there, and the user's own stays where it is. Gives the copy, or
// the file itself when none was made. 0 for all else, which just changes its place: what was attached to another letter
// goes over.
int attachMoved(KavettaM &w, int target, int DBID);
// What the user has moved elsewhere in the tree is no attachment any more, but for what the text names.
void settleAttachments(KavettaM &w, const QSet<int> &letters);
// Of a mail that was sent it stays one, but isn't for the next one who gets that.
QSet<int> takenOut(KavettaM &w, Database &db, const MailRecord &mail);

// What a mail says: a page, or only words when it came so. None when it can't be decrypted.
struct Text {
    QString html, plain;                        // one of them
    bool encrypted = false, isPrivate = false;  // with the private password
    QString asHtml() const;
};
enum class Tables { Few, All };  // of strangers: hundreds of cells on a page of their own take long
std::optional<Text> readText(KavettaM &w, const MailRecord &mail, Tables tables = Tables::Few,
                             Decrypt::OnFailure onFailure = Decrypt::OnFailure::Ask);
// The same for whoever goes on with it. Its words go out with the password for sharing, and whoever has sent them knows
// that one: the user may want to read what the private password alone should open.
std::optional<Text> readToSend(KavettaM &w, const MailRecord &mail, Tables tables = Tables::Few);

// Reading
bool GetMailDataForView(KavettaM &w, int DBID);
QString GetMailDataOnly(KavettaM &w, int DBID);  // its text as HTML
void GetImagesForEmail(KavettaM &w);             // those that lie on web servers, for the mail that is shown

// Whom the text of a field means: addresses, names of contacts, or the only one that its open list offers. Empty for
// nobody. None when it is a piece of a name: the user has been told, and when he is in the field, the list shows whom
// he could mean.
std::optional<QVector<Address>> meant(KavettaM &w, QLineEdit *field);
// Whoever types people and goes on means them, also without the Return key: they move into the field's list. False when
// the text names nobody; then the user has been told why.
bool takeTyped(QLineEdit *field);
// What an invoice may show of a contact's notes stands there in brackets, as HTML. Empty when nothing does.
QString postalAddress(KavettaM &w, const Address &person);
bool canGetMail(KavettaM &w, const QVector<Address> &people);  // tells the user who has no address
// Asks for an address, in small letters, until `refusal` has no message against it. None when the user cancels.
std::optional<QString> askAddress(KavettaM &w, const QString &question, const QString &title,
                                  const std::function<int(Database &, const QString &address)> &refusal);

// Whether objects of this type can be sent. Films are too large for any mailbox.
bool isForMails(int EntryType);

void Reply(KavettaM &w, int DBID);
void Forward(KavettaM &w, int DBID, const QVector<Address> &people);
void EmailThis(KavettaM &w, QTreeWidgetItem *item);  // an object of the tree, to somebody the user is asked for

// Sending and receiving: programs of their own do it, and the window looks every few seconds how far they are.
void SendMail(KavettaM &w, int DBID);
bool isOnItsWay(const KavettaM &w, int DBID);
void showSending(KavettaM &w, const MailRecord &mail);  // how far it is, on the page where it is written
void ReceiveMail(KavettaM &w);                          // or stops it
// After a crash they may still be at work, or have ended without the window. They are followed like others.
void findReceiving(KavettaM &w);  // before the tree is read
void followReceiving(KavettaM &w);
void followSending(KavettaM &w);  // once the tree is up to date

// The lists
enum class Show { AllMonth, ToDay, DateSelected };
void ShowInbox(KavettaM &w, Show days);
void ShowOutbox(KavettaM &w, Show days);
void refreshLists(KavettaM &w);   // after new mail has come
void showWhatCame(KavettaM &w);   // in the tree, too, without the end of a run
void connectPages(KavettaM &w);   // keys and what follows a look at a page
void takeMailLinks(KavettaM &w);  // "mailto:" begins a letter from now on

}  // namespace Mail
