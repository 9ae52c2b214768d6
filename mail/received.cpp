/*
 * Turns the bytes of a mail into rows of the database and items of the tree, in two stages.
 * prepare(), or asFile() for a mail that can't be read, needs no database and so can run in other
 * threads. Inbox::store() then writes the contact, the attachments and the mail, whose page refers
 * to the attachments by their new identifiers. Tree items are gathered in memory until
 * changeTree() merges them with the tree as it is by then. When a transaction is rolled back,
 * backTo() must take back what was gathered in it.
 */
#include "mail/received.h"

#include <QBuffer>
#include <QImage>
#include <QRegularExpression>
#include <QSqlQuery>
#include <QTextBlock>
#include <QTextCursor>
#include <QUrl>

#include "core/ical.h"
#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/paths.h"
#include "core/references.h"
#include "core/richtext.h"
#include "core/secrets.h"
#include "core/track_tags.h"
#include "mail/attachments.h"
#include "mail/contacts.h"
#include "mail/mails.h"
#include "mail/received_items.h"

namespace {

// Comes with attached mails, which are kept as files, too.
const QString notice =
    "<p>The data inside this email seems to be a <b>forwarded</b> email as <b>an attachment</b>.<br><br>Kavetta does "
    "support attachments and forwarded emails (but the later <b>only visible inline</b>).<br><br>For security, "
    "readability and compatability reasons ask the sender to send the message again using <b>copy and paste, regular "
    "html, image, text</b> or other office attachments/inserts instead.</p>";

// How the attached mails begin, without their pictures, in the form in which others quote a forwarded one
QString quoted(const Message &message) {
    constexpr int most = 100'000;  // a page with more is slow, and they are there as files
    QString html;
    for (const Attachment &file : message.attachments) {
        // The limit is checked before a mail is added, not after: at 99,000 characters one more
        // still goes in, at 100,001 the rest are left out.
        if (file.type != "message/rfc822" || html.size() > most) continue;
        const Message mail = readMessage(file.data);
        const QString date = mail.date.isValid() ? timeStamp(mail.date) : QString();
        html += "<hr><p>";
        for (const auto &[name, value] : {std::pair("From", cutName(decodeHeader(mail.from))), std::pair("Date", date),
                                          std::pair("Subject", mail.subject)})
            if (!value.isEmpty()) html += QString("<b>%1: </b>%2<br>").arg(name, value.toHtmlEscaped());
        const QString words = mail.text.isEmpty() ? wordsOf(mail.html) : mail.text;
        html += "</p>" + Qt::convertFromPlainText(words.left(most), Qt::WhiteSpaceNormal);
    }
    return html;
}

// "cid:" and the name of a part become "cid:" and the identifier that the part was stored with. A number that the mail
// doesn't bring along would show an object of the user's own, and send it to the stranger with the answer.
QString withReferences(const QString &html, const QHash<QString, int> &parts) {
    if (Encrypt::isEncrypted(html.toUtf8())) {
        QHash<int, int> newIDs;
        for (auto part = parts.begin(); part != parts.end(); ++part) newIDs[part.key().toInt()] = *part;
        return markedAsForeign(renumbered(html, newIDs, Others::Go));
    }
    if (hasNoPage(html)) return html;
    return writtenAnew(html, Pictures::Any, [&](const Reference &reference) {
        if (!reference.namesObject()) return reference.text;
        const QString name = reference.text.mid(4), readable = QUrl::fromPercentEncoding(name.toUtf8());
        // First the name as written, then percent-decoded: with the part "a@b" stored as 2301,
        // "cid:a%40b" becomes "cid:2301". 0 means that there is no such part; a number such as
        // "cid:42" then becomes "cid:_42", and other names stay.
        const int id = parts.value(name, parts.value(readable));
        return "cid:" + (id ? QString::number(id) : reference.id() ? '_' + name : name);
    });
}

// One record for each: "Ann,ann@x.org;". Encoded names stay encoded.
QString GetCcToList(const QVector<Address> &mailboxes) {
    static const QRegularExpression separators("[,\"'<>]");
    QString list;
    for (const Address &mailbox : mailboxes) {
        QString name = QString(mailbox.name).remove(separators);
        const QString address = QString(mailbox.address).remove(separators);
        if (name.isEmpty()) name = address.section('@', 0, 0);
        list += name + "," + address + ";";
    }
    return list;
}

// Names of artists and songs as the tree shows them
QString Sanatize(const QString &xData) {
    // Each hit becomes an underscore rather than nothing, as in "AC_DC" for "AC/DC". So a title
    // made of such characters alone doesn't turn empty and count as missing in storeFile().
    static const QRegularExpression characters("[*;|&$%)\\]{}\\\\/'\"]|:\"|\\(u|\\[u");
    return cutName(xData.trimmed()).replace(characters, "_");
}

QString GetFromNickName(const Address &sender) {
    QString name = decodeHeader(sender.name).simplified();  // encoded words can hide line breaks
    if (name.isEmpty()) return sender.address.section('@', 0, 0);
    // An address as a name, perhaps that of somebody else
    if (name.indexOf('@') > 0) name = name.section('@', 0, 0).remove(',').replace('.', ' ');
    name = name.trimmed();
    return name.isEmpty() ? sender.address : name;
}

}  // namespace

// Reads the page into a text document, changes it there and writes it out again. The result is
// thus a page as Qt writes it, even when the mail held none.
QString Received::ApplyFontReplacement(const QString &html, const Font &font) {
    RichText document(html);
    document.setUndoRedoEnabled(false);
    QTextCursor cursor(&document);
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
        QTextBlockFormat format = block.blockFormat();
        // Qt gives a plain paragraph 12 above and below. Only that pair is taken away; a paragraph
        // with 12 and 0 keeps its margins.
        if (format.topMargin() == 12 && format.bottomMargin() == 12) {
            format.setTopMargin(0);
            format.setBottomMargin(0);
        }
        format.clearProperty(QTextFormat::LineHeight);
        format.clearProperty(QTextFormat::LineHeightType);
        cursor.setPosition(block.position());
        if (format != block.blockFormat()) cursor.setBlockFormat(format);

        // An empty line at the end of a paragraph
        static const QRegularExpression emptyLine("(^|\\x{2028})\\x{2028}$");
        if (!block.text().contains(emptyLine)) continue;
        // Qt keeps a line break within a paragraph as U+2028. Of "a" with two of them, "a", one
        // break and a space remain. The block isn't empty here, so the deletion can't join it to
        // the one before, and the loop goes on undisturbed.
        cursor.movePosition(QTextCursor::EndOfBlock);
        cursor.deletePreviousChar();
        cursor.insertText(" ");
    }
    // Merging leaves bold, colours and the like alone, and a size of 0 keeps the sizes of the
    // mail. Without a font name the size isn't applied either.
    if (!font.name.isEmpty()) {
        QTextCharFormat format;
        format.setFontFamily(font.name);
        format.setFontFamilies({font.name});
        if (font.size > 0) format.setFontPointSize(font.size);
        cursor.select(QTextCursor::Document);
        cursor.mergeCharFormat(format);
    }
    return document.toHtml();
}

Received::Mail Received::prepare(const QByteArray &source, const Font &font) {
    Mail mail{readMessage(source), {}, {}, {}, "_none_", 0};
    const Message &message = mail.message;
    mail.subject = message.subject.isEmpty() ? noSubject : message.subject;
    mail.TextBody = message.text;
    mail.HTMLBody = message.html;
    // With both forms there, endsWithHtml decides. A calendar becomes the text only when there is
    // neither; store() passes it to storeCalendar() in both cases.
    if (!message.text.isEmpty() || !message.html.isEmpty()) {
        mail.BodyFormat = message.endsWithHtml ? "emailhtml" : "emailtext";
    } else if (!message.calendar.isEmpty()) {
        mail.BodyFormat = "tim";
        mail.TextBody = message.calendar;
    }
    // What other programs sign or encrypt in a form of their own comes as a file.
    static const QSet<QString> sealed = {"application/pkcs7-mime", "application/x-pkcs7-mime",
                                         "application/pgp-encrypted"};
    const auto isSealed = [](const Attachment &file) { return sealed.contains(file.type); };
    if (mail.BodyFormat == "_none_" && std::any_of(message.attachments.begin(), message.attachments.end(), isSealed)) {
        mail.BodyFormat = "emailtext";
        mail.TextBody =
            "This email is signed or encrypted in a form that Kavetta does not read. Its words are in the attached "
            "file. Ask the sender to send them in another way, or open the file with a program that knows this form.";
    }
    if (message.holdsMail) {
        const QString more = quoted(message) + "<hr>" + notice;
        if (mail.TextBody.isEmpty() && mail.HTMLBody.isEmpty()) {
            mail.TextBody = mail.HTMLBody = "<html><head></head><body>" + more + "</body></html>";
        } else {
            // A mail with text alone first gets a page made of that text, as the page would
            // otherwise hold only the attached mails.
            if (mail.HTMLBody.isEmpty()) mail.HTMLBody = Qt::convertFromPlainText(mail.TextBody, Qt::WhiteSpaceNormal);
            mail.HTMLBody += more;
            mail.TextBody += "\n" + wordsOf(more);
        }
    }
    // Counted before trimming and before Qt writes the page anew, so 120 characters of text and
    // 900 of HTML give 1020, however long the stored page becomes.
    mail.size = mail.TextBody.size() + mail.HTMLBody.size();
    mail.HTMLBody = mail.HTMLBody.trimmed();
    // With at most one character of text, even an empty page goes through ApplyFontReplacement()
    // and becomes the empty page that Qt writes.
    const bool isText = hasNoPage(mail.HTMLBody) && mail.TextBody.size() > 1;
    const bool isEncrypted = Encrypt::isEncrypted(mail.HTMLBody.toUtf8());  // and opens only as it came
    if (!isText && !isEncrypted) mail.HTMLBody = ApplyFontReplacement(mail.HTMLBody, font);
    return mail;
}

// Doesn't parse the mail, since it is for those that canBeRead() has turned down: it only looks
// through the first lines. The sender stays empty, so contactOf() puts the mail under the unknown
// sender.
Received::Mail Received::asFile(const QByteArray &source) {
    QString words =
        "Kavetta could not read this email. It is kept here as the file that it came as, which other mail programs may "
        "open.\n";
    for (const QByteArray &line : source.left(20'000).split('\n')) {
        if (line.trimmed().isEmpty()) break;
        for (const char *name : {"from:", "date:", "subject:"})
            if (line.toLower().startsWith(name)) words += '\n' + QString::fromUtf8(line.left(200)).trimmed();
    }
    Message message;
    message.attachments = {{"Email.eml", "message/rfc822", {}, source}};
    return {message, "An email that could not be read", words, {}, "emailtext", words.size()};
}

// Takes the time once, so all mails of a run share it. items covers both the stored tree and what
// is still in added, which keeps contactOf() from adding a contact twice.
Received::Inbox::Inbox(Database &db, const QString &address)
    : db(db), address(address), now(timeStamp()), added(missingItems(db)) {
    db.each("select tiID from TreeItems", {}, [this](const QSqlQuery &row) { items << row.value(0).toInt(); });
    for (const NewTreeRow &item : qAsConst(added)) items << item.row.id;
}

void Received::Inbox::add(int parent, int id, int type, const QString &name, const QString &icon) {
    added << itemFor(parent, id, type, name, icon);
    items << id;
}

void Received::Inbox::backTo(const Mark &mark) {
    // The identifiers go first, while added still has them. With a mark at 5 and 8 items, those at
    // 5, 6 and 7 are taken back.
    for (int i = mark.added; i < added.size(); ++i) items.remove(added[i].row.id);
    added.resize(mark.added);
    removed.resize(mark.removed);
    renamed.resize(mark.renamed);
    nextID = endOfIDs = 0;  // they may have been taken in that transaction
}

void Received::Inbox::changeTree() {
    const QVector<TreeRow> stored = readTree(db);
    QVector<TreeRow> tree = stored;
    const QSet<int> going(removed.begin(), removed.end());
    // From the end, so that children go before their parents are looked at. A row goes only when
    // the next one isn't deeper: of levels 1, 2, 2 with the first and last marked, the last goes
    // and the first stays.
    for (int i = tree.size() - 1; i >= 0; --i)
        if (going.contains(tree[i].id) && (i + 1 == tree.size() || tree[i + 1].level <= tree[i].level)) tree.remove(i);

    QHash<int, QVector<NewName>> names;
    for (const NewName &name : qAsConst(renamed)) names[name.id] << name;
    QHash<int, QString> firstNames;  // of what came in this run: the window may have shown it under a later one
    for (const NewTreeRow &item : qAsConst(added))
        if (names.contains(item.row.id)) firstNames[item.row.id] = item.row.name;
    const auto rename = [&](TreeRow &row) {
        if (!names.contains(row.id)) return;
        // All renamings are played again from the first name. If "Ann" became "Ann Lee" and the
        // window has stored that already, replacing "Ann" there once more would give "Ann Lee
        // Lee". An empty from sets the whole name.
        row.name = firstNames.value(row.id, row.name);
        for (const NewName &name : qAsConst(names[row.id]))
            row.name = name.from.isEmpty() ? name.to : row.name.replace(name.from, name.to);
    };
    // What the user has opened meanwhile hangs there already, and what he has deleted doesn't come back.
    QSet<int> known = deletedObjects(db);
    for (TreeRow &row : tree) {
        rename(row);
        if (row.id > 0) known << row.id;  // of those that stand for no object each is another one
    }
    QVector<NewTreeRow> missing;
    for (NewTreeRow item : qAsConst(added)) {
        if (known.contains(item.row.id)) continue;
        rename(item.row);
        missing << item;
    }
    addBelow(tree, missing);
    writeTree(db, tree, stored);
}

// Taken a hundred at a time: each taking costs as much as storing a small mail.
int Received::Inbox::newID() {
    // If SetIDToUse() gives 2301, the numbers up to 2400 are given out before the next hundred is
    // taken. backTo() makes both values equal to force a new taking.
    if (nextID == endOfIDs) {
        nextID = SetIDToUse(db, 100);
        endOfIDs = nextID + 100;
    }
    return nextID++;
}

// Makes an item in the tree and no row in MailObj. The caller keeps the identifier, to take the
// item away later.
int Received::Inbox::addError(const QString &text) {
    const int id = newID();
    add(Root::New, id, Entry::Email, QString(text).remove('\'').remove('"'));
    return id;
}

// The contact below which the mail belongs, with an item in the tree
int Received::Inbox::contactOf(const Address &sender) {
    const QString unknown = "Unknown sender", MailAddress = sender.address.toLower();
    std::optional<ContactRecord> contact;
    // Mails without an address share one contact, found by its name and empty address. Once made,
    // it is found again here for the next such mail.
    if (!MailAddress.isEmpty())
        contact = GetContactByEmailAddress(db, MailAddress, sender.name);
    else if (const int id = db.value("select mcID from MailContacts where mcNickName = :name and mcMailAddress = ''",
                                     {{"name", unknown}})
                                .toInt())
        contact = readContact(db, id);
    if (contact) {
        // A contact may be known and yet have no item, and the mail needs one to hang below.
        if (!items.contains(contact->DBID)) add(Root::Contacts, contact->DBID, Entry::Contact, contact->NickName);
        return contact->DBID;
    }
    const QString name = MailAddress.isEmpty() ? unknown : GetFromNickName(sender);
    const int id = AddContact(db, {.NickName = name, .MailAddress = MailAddress, .Notes = autoAdded}).id;
    // It comes into the tree with its mails. A window that is opened meanwhile would call it restored.
    db.run("delete from TreeviewLog where tlType = :id", {{"id", id}});
    add(Root::Contacts, id, Entry::Contact, name, "_folder.png");
    return id;
}

int Received::Inbox::store(const Mail &mail) {
    const Message &message = mail.message;
    const int moID = newID(), contact = contactOf(message.sender);
    add(contact, moID, Entry::Email, mail.subject, "_mail-receive.png");

    const auto canBeLinked = [](const Attachment &file) { return GetFormatType(file.type, file.name).flgCIDSearch; };
    // One linkable file is enough for the whole mail: then each Content-ID counts, and the later
    // of two equal ones wins. Otherwise parts stays empty.
    const bool hasLinks = std::any_of(message.attachments.begin(), message.attachments.end(), canBeLinked);
    QHash<QString, int> parts;
    for (const Attachment &file : message.attachments) {
        const int id = storeFile(moID, file, hasLinks);
        if (hasLinks && !file.contentID.isEmpty()) parts[file.contentID] = id;
    }

    // After the files, since withReferences() needs their identifiers. An empty Subject line is
    // stored as "", a missing one as noSubject, while the display name is noSubject in both cases.
    // Without a valid date the time of receipt is taken.
    db.insert("MailObj", {{"moID", moID},
                          {"moType", Entry::Email},
                          {"moBelongsToID", contact},
                          {"moSizeExclAttachments", mail.size},
                          {"moMsgID", message.messageID},
                          {"moRStatus", "U"},
                          {"moMStatus", "R"},
                          {"moDisplayName", mail.subject},
                          {"moSubject", message.hasSubject && message.subject.isEmpty() ? "" : mail.subject},
                          {"moDateSend", message.date.isValid() ? timeStamp(message.date) : now},
                          {"moDateReceived", now},
                          {"moToList", GetCcToList(message.to)},
                          {"moCcList", GetCcToList(message.cc)},
                          {"moSendByID", message.sender.address.toLower()},
                          {"moReceivedByID", address},
                          {"moAttachmentIDs", 0},
                          {"moBodyFormat", mail.BodyFormat},
                          {"moTextBody", mail.TextBody},
                          {"moHTMLBody", withReferences(mail.HTMLBody, parts)},
                          {"moData", message.replyTo.isEmpty() ? "" : "Reply-To: " + message.replyTo + "\r\n\r\n"}});
    if (!message.calendar.isEmpty()) storeCalendar(mail, contact, GetCcToList(message.to));
    return moID;
}

int Received::Inbox::storeFile(int owner, const Attachment &file, bool isLinked) {
    const Format format = GetFormatType(file.type, file.name);
    const int id = newID();
    if (isTrack(format.EntryType)) {
        // Only MP3 files have tags that are read.
        QBuffer bytes(const_cast<QByteArray *>(&file.data));
        // QBuffer takes no const pointer; opened for reading only, it leaves the mail's bytes as
        // they are.
        bytes.open(QIODevice::ReadOnly);
        const bool hasTags = format.extension == "mp3";
        const auto tags = hasTags ? KavettaL1::readTrackTags(bytes) : KavettaL1::TrackTags();
        const auto known = [](const QString &value, const QString &otherwise) {
            return value.isEmpty() ? otherwise : value;
        };
        const QString title = known(Sanatize(tags.title), file.name);
        // An MP3 "song.mp3" without tags gets that name as title, artist and album. The item hangs
        // below the mail in any case, but toBelongsToID names the mail only when it has linkable
        // files.
        db.insert("TrackObj", {{"toID", id},
                               {"toType", format.EntryType},
                               {"toBelongsToID", isLinked ? owner : int(Root::Tracks)},
                               {"toDisplayName", title},
                               {"toOrgFileName", file.name},
                               {"toFormat", format.FormatData},
                               {"toArtist", known(Sanatize(tags.performer), file.name)},
                               {"toAlbum", known(Sanatize(tags.album), hasTags ? file.name : "_")},
                               {"toGenre", known(Sanatize(tags.genre), hasTags ? "Music" : "music")},
                               {"toCrDate", now},
                               {"toModDate", now},
                               {"toSize", file.data.size()},
                               {"toNotes", known(tags.comment, "Imported by Kavetta on " + now)},
                               {"toData", file.data}});
        add(owner, id, format.EntryType, title, iconOf(format.FormatData));
        return id;
    }
    // Films in a table of their own would be lost when the mail is forwarded; as a file they open in their program.
    const int type = typeOfFile(format.EntryType);
    db.insert("binObj", {{"binID", id},
                         {"binType", type},
                         {"binBelongsToID", owner},
                         {"binDisplayName", file.name},
                         {"binFormatType", format.FormatData},
                         {"binCrDate", now},
                         {"binModDate", now},
                         {"binSize", file.data.size()},
                         {"binData", file.data}});
    add(owner, id, type, file.name, iconOf(format.FormatData));
    return id;
}
