/*
 * Writes objects out of the database into files. A document becomes HTML with its files beside it,
 * or ODF; anything else is written as it is stored or, if the user wants to open it, decrypted.
 * KVObject::SaveAs starts from the current item of the tree: with nothing below it SaveBinDataAs
 * asks for one name, otherwise saveAll asks for a folder and writeAll fills it on another thread.
 * What stays encrypted is named to the user at the end. Unsaved changes have to be stored first,
 * because the data are read from the database and not from the pages.
 */
#include "packages/export.h"

#include <QDir>
#include <QFileDialog>
#include <QRegularExpression>
#include <QStatusBar>
#include <QTextDocument>
#include <atomic>

#include "core/belongings.h"
#include "core/database.h"
#include "core/formats.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/paths.h"
#include "core/references.h"
#include "core/richtext.h"
#include "core/tags.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/vcard.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "packages/odf.h"
#include "transfer/import_files.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

QString askFolder(KavettaM &w, const QString &caption) {  // with its closing separator; empty when cancelled
    const QString folder = QFileDialog::getExistingDirectory(&w, caption, firstFolder(w.LastUsedSaveAsDir));
    return folder.isEmpty() || folder.endsWith('/') ? folder : folder + '/';
}

// What the user entered, which may lead to another folder; empty when cancelled
QString askFile(KavettaM &w, const QString &proposal) {
    // A path that ends in a separator has no file name and counts as cancelled.
    const QString name = prompt(w, GetMsgText(3103), proposal, {600, 100}).value_or(QString());
    return QFileInfo(name).fileName().isEmpty() ? QString() : name;
}

// Whoever types a name of his own may leave out the ending, which tells other programs what the file is.
QString withEnding(const QString &name, const QString &ending) {
    // With ".pdf" proposed, "report.txt" stays, while "report.2024" becomes "report.2024.pdf",
    // because an ending has to begin with a letter. A package gets its own ending in any case.
    static const QRegularExpression other("\\.[A-Za-z]\\w{0,5}$");  // "jpeg" is as good as "jpg"
    const bool isPackage = ending == GetFormatType("_kvpackage").FileExt;
    return name.endsWith(ending, Qt::CaseInsensitive) || (!isPackage && name.contains(other)) ? name : name + ending;
}

// Existing files are not replaced here; the user is told and has to begin again.
bool isTaken(KavettaM &w, const QString &file) {
    if (QFileInfo::exists(file)) message(w, 3115);
    return QFileInfo::exists(file);
}

// What the page names, whoever owns it, and its other files
void writeFilesOf(KavettaM &w, int DBID, const QString &html, const QString &folder) {
    // The first query fetches only identifiers and the data follow one by one, so that a single
    // file is in memory at a time. A file that doesn't open is left out.
    const QVector<int> ids = namedIn(html);
    const QSet<int> named(ids.begin(), ids.end());
    Database db(w.DBName);
    for (const Row &file :
         db.rows("select binID from binObj where binBelongsToID=:DBID or binID in " + idSet(db, "Named", named),
                 {{"DBID", DBID}}))
        if (const auto data = Decrypt::DecryptData(
                w, db.value("select binData from binObj where binID=:binID", {{"binID", file["binID"]}}).toByteArray()))
            writeFile(folder + file["binID"].toString() + ".html", *data, Existing::Replace);
}

// Makes a file object of the cards and hangs it below the item that they come from. Gives what the user has to know.
QString storeCards(KavettaM &w, int DBID, const QString &name) {
    // For Root::Contacts the cards of all contacts are joined into one file, otherwise it holds
    // the single card.
    QString cards;
    if (DBID == Root::Contacts) {
        for (const Row &contact : Database(w.DBName).rows("select mcID from MailContacts"))
            cards += Contact::CreateVCFData(w, contact["mcID"].toInt()) + "\r\n";
    } else {
        cards = Contact::CreateVCFData(w, DBID);
    }
    const QString owner = DBID == Root::Contacts ? "AllContacts" : name;
    const int card = AddFileToTree(w, DBID, fileName("KVContactData_" + owner, ".vcf"), cards.toUtf8(), "_contact.png");
    Database db(w.DBName);
    MakeBinDataBelongTo(db, card, DBID);
    // With the number 7 only contact 7 is looked at; with 1 the condition holds for every contact.
    // Encrypted notes are what the user is told about.
    const bool hasSecrets =
        !db.row("select 1 from MailContacts where mcNotes like '<encrypted>%' and :DBID in (mcID, 1)", {{"DBID", DBID}})
             .isEmpty();
    return hasSecrets ? "<br><br>" + GetMsgHTML(3556) : QString();
}

// What other programs can't open, as it is stored. Packages aren't meant for them.
bool isClosed(const Object &object, const QByteArray &stored) {
    return object.type != Entry::Package && Encrypt::isEncrypted(stored);
}
QStringList closedAmong(const QString &DBName, const QVector<Object> &objects) {
    // The mark stands at the beginning, so the first 200 characters are enough and no film is
    // loaded just to be asked. Kinds without a column for data have nothing to export.
    Database db(DBName);
    QStringList closed;
    for (const Object &object : objects) {
        const Kind &kind = kindOf(object.type);
        if (kind.data.isEmpty()) continue;
        if (isClosed(object, valueOf(db, kind, object.id, "substr(" + kind.data + ", 1, 200)").toByteArray()))
            closed << object.name;
    }
    return closed;
}

void tellExported(KavettaM &w, const QStringList &closed) {
    messageHtml(w, GetMsgHTML(3028) + aboutFiles(GetMsgHTML(4101), closed));
}

// The ending is kept apart from the name because the user may enter another name, which then needs
// it.
struct StoredFile {
    QString name, ending;
    QByteArray data;
};
std::optional<StoredFile> readFile(const QString &DBName, const Object &object) {
    // The table of the object's own kind is asked first, then the one for files of any sort if
    // that gave no row. Names of tables and columns come from Kind; only the identifier is bound.
    Row file;
    for (const Kind *kind : {&kindOf(object.type), &kindOf(Entry::AnyFile)})
        if (file.isEmpty() && !kind->data.isEmpty())
            file =
                Database(DBName).row(QString("select %1 as format, %2 as original, %3 as data from %4 where %5=:DBID")
                                         .arg(kind->format, kind->original, kind->data, kind->table, kind->key),
                                     {{"DBID", object.id}});
    if (file.isEmpty()) return {};
    const QString ending = object.type == Entry::Package
                               ? GetFormatType("_kvpackage").FileExt
                               : fileEnding(file["format"].toString(), file["original"].toString(), object.name);
    return StoredFile{fileName(object.name, ending), ending, file["data"].toByteArray()};
}

// With `open`, what is encrypted is written readable. False when that doesn't open it, and nothing was written.
bool writeInto(const QString &folder, const QString &DBName, const Object &object, const Decrypt::Open &open = {}) {
    // `open` answers with an empty array when it fails, and the assignment inside the condition
    // puts the readable data in place otherwise. An object without a file gives true, since there
    // is nothing to try again.
    auto file = readFile(DBName, object);
    if (file && open && isClosed(object, file->data) && (file->data = open(file->data)).isEmpty()) return false;
    // freePath finds a name that isn't taken, so two objects of the same name both get their file.
    if (file) writeFile(freePath(folder, file->name), file->data);
    return true;
}

// False when the user has stopped it. What doesn't open is left.
bool writeAll(KavettaM &w, const QString &folder, QVector<Object> &objects, const Decrypt::Open &open) {
    // The thread fills `left` and reads `objects`. This function touches them only after
    // waitOrStop has said that the thread is done.
    QVector<Object> left;
    // Both are shared by the two threads: the worker counts, the window shows the share and asks
    // for the stop.
    std::atomic<int> written = 0;
    std::atomic<bool> isStopped = false;
    std::future<void> all = std::async(std::launch::async, [&, DBName = w.DBName] {
        // The wish to stop is looked at between files, so the one being written is finished.
        for (; written < objects.size() && !isStopped; ++written)
            if (!writeInto(folder, DBName, objects[written], open)) left << objects[written];
    });
    if (waitOrStop(w, all, GetMsgText(4102), [&] { return double(written) / objects.size(); }))
        return objects = left, true;
    // The thread works on local variables, so it must have ended before this function returns.
    // get() waits for that and passes on a failure of the writing.
    isStopped = true;
    LongWork(w).run([&] { all.get(); });
    w.statusBar()->showMessage(GetMsgText(4103), 10000);
    return false;
}

// First writes what opens with the known passwords, then asks for the rest file by file, and at
// last writes the remainder as it is stored.
void saveAll(KavettaM &w, QVector<Object> objects) {
    QStringList closed;
    LongWork(w).run([&] { closed = closedAmong(w.DBName, objects); });
    // The question comes up only if something is encrypted. Whoever declines gets everything as it
    // is stored.
    bool isReadable = !closed.isEmpty() && askToOpen(w, 4746, closed.join(", "));
    const QString folder = askFolder(w, GetMsgText(2998));
    if (folder.isEmpty()) return;
    // Say A is plain and B and C are encrypted with unknown passwords. The first round writes A
    // and leaves B and C; the user opens B, which is written and removed; the next round tries C
    // with what is known by then. Each round thus either shortens the list or ends the loop.
    while (isReadable) {
        if (!writeAll(w, folder, objects, Decrypt::withKnownPasswords(w, largestFile))) return;
        closed = closedAmong(w.DBName, objects);
        // The password that the user enters for one of them may open others.
        const auto file = objects.isEmpty() ? std::nullopt : readFile(w.DBName, objects[0]);
        // None means that the user couldn't open it. The loop ends, and this object stays in the
        // list with the others.
        const auto plain = file ? Decrypt::DecryptData(w, file->data) : std::nullopt;
        if (!(isReadable = plain.has_value())) break;
        writeFile(freePath(folder, file->name), *plain);
        objects.removeFirst();
    }
    // An empty `open` turns the decrypting off, so whatever is left goes out encrypted, and
    // `closed` still holds the names to tell.
    if (writeAll(w, folder, objects, {})) tellExported(w, closed);
}

}  // namespace

// Exports a document under a name that the user may change. Each cancelled question ends it before
// anything is written.
void SaveAs(KavettaM &w, QTextDocument &pDocument, const QString &pDocTitle, int DBID, const QString &pFormat) {
    // Files that the text names go along with it, so their changes have to be stored before they
    // are read.
    const QVector<int> named = namedIn(pDocument.toHtml());
    if (!saveFirst(w, {named.begin(), named.end()})) return;
    const QString folder = askFolder(w, GetMsgText(3038));
    if (folder.isEmpty()) return;
    const QString title = fileName(pDocTitle) + '_' + QString::number(DBID);
    const QString name = askFile(w, QDir::toNativeSeparators(folder + title));
    if (name.isEmpty()) return;
    // filePath() leaves an absolute name as it is, so the user can enter a path outside the chosen
    // folder. "Letter_42" becomes "Letter_42.html", and an ending that is there already isn't
    // doubled.
    const QString ending = pFormat == "HTML" ? ".html" : ".odt", file = QDir(folder).filePath(name),
                  target = file.endsWith(ending, Qt::CaseInsensitive) ? file : file + ending;
    if (isTaken(w, target)) return;
    if (pFormat == "HTML") {
        QString html = pDocument.toHtml();
        writeFilesOf(w, DBID, html, folder);
        const int head = html.indexOf("<html>");  // behind the type of the document
        // A reference to object 12 becomes "12.html", the name under which writeFilesOf has put it
        // into the folder.
        html = html.left(head) + writtenAnew(html.mid(head), Pictures::Any, [](const Reference &reference) {
                   if (reference.id()) return QString::number(reference.id()) + ".html";
                   // What is fetched tells its owner who reads the page, and nobody has seen it here.
                   const bool stays = reference.isLink || reference.namesObject() ||
                                      reference.text.startsWith("data:", Qt::CaseInsensitive);
                   // Links, objects and embedded data stay. Anything else, such as a picture on a
                   // web server, loses its address.
                   return stays ? reference.text : QString();
               });
        writeFile(target, SaveAsPrepare(html).toUtf8());
    } else {
        writeFile(target, odfOf(w, static_cast<RichText &>(pDocument)));
    }
    // Remembered only now, so that a cancelled or failed export doesn't change the next proposal.
    w.LastUsedSaveAsDir = folder;
    tellSaved(w, QDir::toNativeSeparators(target));
}

// Turns the HTML that Qt writes into a page that looks alike in browsers. Both tables work from
// top to bottom, each line on the result of those before it.
QString SaveAsPrepare(QString HTMLBody) {
    // The long entry has to precede the one for "-qt-block-indent:0;" alone, which would take a
    // piece out of it, and it would no longer match.
    const char *const inTags[][2] = {
        {"margin-left:0px; margin-right:0px; -qt-block-indent:0; text-indent:0px;", ""},
        {"font-family:'",
         "font-family:'DejaVu Sans','Bitstream Vera Sans','Arial','Verdana','sans-serif','Sans Serif','"},
        {"-qt-paragraph-type:empty;", ""},
        {"margin-bottom:12px;", "margin-bottom:0px;"},
        {"margin-top:12px;", "margin-top:0px;"},
        {"font-weight:600", "font-weight:700"},
        {"font-weight:680", "font-weight:700"},
        {"-qt-block-indent:0;", ""},
    };
    // Three breaks come before two. The other way round, three would shrink to two and stay so.
    const char *const ofTags[][2] = {
        {"<meta name=\"qrichtext\" content=\"1\" />",
         "<meta name=\"qrichtext\" content=\"1\" />\n<meta charset=\"utf-8\" />\n"},
        {"<html>", "<html>\n"},
        {"<head>", "<head>\n"},
        // Else photos are wider than any screen, and tables have double lines, flat rows and words in mid-cell.
        {"</style>",
         "img { max-width: 100%; height: auto; }\ntd { vertical-align: top; height: 1.2em; }\n"
         "table[cellspacing=\"-1\"] { border-collapse: collapse; }\n</style>\n"},
        {"</head>", "</head>\n"},
        {"></p>", ">&nbsp;</p>"},
        {"><br /><br /><br />", "><br />"},
        {"><br /><br />", "><br />"},
    };
    // These replacements touch only tags, so a text that speaks of "font-weight:600" keeps its
    // words.
    HTMLBody = withTags(HTMLBody, [&](QString &tag) {
        for (const auto &[before, after] : inTags) tag.replace(before, after);
    });
    for (const auto &[before, after] : ofTags) HTMLBody.replace(before, after);
    return HTMLBody;
}

// With a folder given it asks nothing, writes the file as it is stored and returns true. Without
// one it asks, and false means that the user cancelled, the name was taken or the file didn't
// open.
bool SaveBinDataAs(KavettaM &w, const QString &DirName, int DBID, int tvType, const QString &DisplayName) {
    const Object object = {DBID, 0, tvType, DisplayName};
    if (!DirName.isEmpty()) return writeInto(DirName, w.DBName, object), true;
    std::optional<StoredFile> file;
    LongWork(w).run([&] { file = readFile(w.DBName, object); });  // it may be a film
    if (!file) return true;
    // Whoever declines goes on with the encrypted file; whoever agrees but has no fitting password
    // ends here.
    if (isClosed(object, file->data) && askToOpen(w, 4746, DisplayName)) {
        const auto plain = Decrypt::DecryptData(w, file->data);
        if (!plain) return false;
        file->data = *plain;
    }
    const QString folder = askFolder(w, GetMsgText(3038));
    if (folder.isEmpty()) return false;
    QString entered = askFile(w, file->name);
    if (entered.isEmpty()) return false;
    const QString target = QDir(folder).filePath(withEnding(entered.replace(' ', '_'), file->ending));
    if (isTaken(w, target)) return false;
    LongWork(w).run([&] { writeFile(target, file->data); });
    w.LastUsedSaveAsDir = folder;
    // After decrypting the data carry no mark any more, so the name is listed only when the file
    // went out encrypted.
    tellExported(w, isClosed(object, file->data) ? QStringList(DisplayName) : QStringList());
    return true;
}

void KVObject::SaveAs(KavettaM &w) {
    const ObjectTree *tree = w.KVGui.tvKavetta;
    if (!tree->currentItem()) return;
    // The item itself counts as well as all below it, since any of them may have changes that
    // aren't stored yet.
    QSet<int> exported = {itemId(tree->currentItem())};
    for (const Object &object : KVTree::TraverseTreeItem(tree->currentItem())) exported << object.id;
    if (!saveFirst(w, exported)) return;
    const PausedTimers pause(w);
    const QString only = onlyOne(w).toHtmlEscaped();
    QString leftOut;
    if (const Object contact = objectOf(tree->currentItem()); contact.type == Entry::Contact)
        leftOut = storeCards(w, contact.id, contact.name);  // and goes on with the card

    // Items can go while a dialog is open.
    const Object object = objectOf(tree->currentItem());
    // Gathered only now, because storeCards has added to the tree.
    const QVector<Object> below = KVTree::TraverseTreeItem(tree->currentItem());
    try {
        messageHtml(w, (only.isEmpty() ? only : only + "<br><br>") + GetMsgHTML(3027) + leftOut);
        if (below.isEmpty())
            SaveBinDataAs(w, "", object.id, object.type, object.name);
        else
            saveAll(w, below);
    } catch (const Failure &failure) {
        // The reason is HTML already and is joined to the general message without being escaped
        // again.
        throw Failure(GetMsgHTML(3029) + "<br><br>" + failure.html, Failure::Html);
    }
}
