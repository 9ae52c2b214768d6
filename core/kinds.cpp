/*
 * Constants answer what the program asks about the number of an entry type: where its objects are
 * stored, through kindOf() and allKinds(), and where they hang in the tree and with which icon,
 * through placeOf() and iconOf(). Nothing here changes once it is built. The descriptions are
 * globals with strings in them, built when the program starts, so the initialiser of a global in
 * another source file must not ask for them: C++ doesn't fix the order between files.
 */
#include "core/kinds.h"

namespace {

// The fields have to keep the order of Kind, as C++ demands of named initialisers. Those left out
// are empty, and callers test for that: as there is no data column, ownerBelow() doesn't take a
// contact for a file.
const Kind contacts{.table = "MailContacts",
                    .key = "mcID",
                    .type = "mcType",
                    .owner = "mcBelongsToID",
                    .names = {"mcNickName"},
                    .html = "mcNotes",
                    .encrypted = {"mcNotes"}};

// addObject() writes a new name into both columns, unless its caller gives a value for one of
// them.
const Kind mails{.table = "MailObj",
                 .key = "moID",
                 .type = "moType",
                 .owner = "moBelongsToID",
                 .names = {"moDisplayName", "moSubject"},
                 .html = "moHTMLBody",
                 .encrypted = {"moHTMLBody"}};

const Kind documents{.table = "DocObj",
                     .key = "docID",
                     .type = "docType",
                     .owner = "docBelongsToID",
                     .names = {"docDisplayName"},
                     .html = "docData",
                     .encrypted = {"docData"}};

// The notes come first under encrypted, so they tell whether a track is encrypted, and not its
// bytes.
const Kind tracks{.table = "TrackObj",
                  .key = "toID",
                  .type = "toType",
                  .owner = "toBelongsToID",
                  .names = {"toDisplayName"},
                  .html = "toNotes",
                  .original = "toOrgFileName",
                  .format = "toFormat",
                  .data = "toData",
                  .size = "toSize",
                  .encrypted = {"toNotes", "toData"}};

const Kind movies{.table = "VideoObj",
                  .key = "voID",
                  .type = "voType",
                  .owner = "voBelongsToID",
                  .names = {"voDisplayName"},
                  .html = "voNotes",
                  .original = "voOrgFileName",
                  .format = "voFormat",
                  .data = "voData",
                  .size = "voSize",
                  .encrypted = {"voNotes", "voData"}};

// The links are kept apart from the owner: copyRow() takes them over unchanged, so a copy goes
// with the same objects as its source.
const Kind timeItems{.table = "TIMObj",
                     .key = "timID",
                     .type = "timType",
                     .owner = "timBelongsToID",
                     .names = {"timSubject"},
                     .html = "timHTMLBody",
                     .encrypted = {"timHTMLBody"},
                     .links = {"timProjectID", "timDependsOn"}};

// Without a column for names, addObject() stores none and just returns the name in its Object.
// Both rich texts get the new numbers when copyObject() copies the files with them.
const Kind invoices{.table = "Invoices",
                    .key = "invID",
                    .type = "invType",
                    .owner = "invBelongsToID",
                    .html = "invIntroText",
                    .alsoHtml = {"invHTMLBody"},
                    .links = {"invTemplateID"}};

const Kind radioStreams{.table = "OnlineRadioStreams",
                        .key = "orsID",
                        .type = "orsType",
                        .owner = "orsBelongsToID",
                        .names = {"orsDisplayName"},
                        .html = "orsNotes"};

// As there is no rich text, copyObject() finds a single empty column name for this kind and skips
// it.
const Kind files{.table = "binObj",
                 .key = "binID",
                 .type = "binType",
                 .owner = "binBelongsToID",
                 .names = {"binDisplayName"},
                 .original = "binOrgFileName",
                 .format = "binFormatType",
                 .data = "binData",
                 .size = "binSize",
                 .encrypted = {"binData"}};

// Both ends of a range count, and no two ranges overlap, so the order of the rows doesn't matter.
// Type 405 lies between 400 and 420 and gets the icon and the root of the tracks. The row from 200
// to 399 has no icon, which sends iconOf() to the name of the file.
const struct {
    int first, last;
    TreePlace place;
} places[] = {
    {Entry::DatabaseFile, Entry::DatabaseFile, {"_Kavetta.png", Root::Binaries}},
    {Entry::Contact, Entry::Contact, {"_folder.png", Root::Contacts}},  // their mails hang below them
    {Entry::Email, Entry::Email, {"_mail-received.png", 0}},
    {Entry::Document, Entry::Document, {"_document.png", Root::Documents}},
    {Entry::Image, Entry::Image, {"_image.png", Root::Images}},
    {Entry::Track, Entry::Track, {"_multimedia.png", Root::Tracks}},
    {Entry::Note, Entry::Note, {"_note.png", 0}},
    {Entry::WebAddress, Entry::WebAddress, {"_web.png", Root::Bookmarks}},
    {Entry::Dictionary, Entry::Dictionary, {"_system-help.png", 0}},
    {Entry::TimeItem, Entry::TimeItem, {"_tim.png", Root::TimeItems}},
    {Entry::Invoice, Entry::Invoice, {"_invoice.png", Root::Invoices}},
    {Entry::RadioStream, Entry::RadioStream, {"_multimedia.png", Root::Streams}},
    {Entry::Movie, Entry::Movie, {"_multimedia.png", Root::Movies}},
    {Entry::Package, Entry::Package, {"_Kavetta.png", 0}},
    {Entry::MovieStream, Entry::MovieStream, {"_web.png", Root::Bookmarks}},
    {Entry::Playlist, Entry::Playlist, {"_multimedia.png", 0}},
    {Entry::Bookmark, Entry::Bookmark, {"_where-am-i.png", Root::Bookmarks}},
    {200, 399, {"", Root::Binaries}},
    {400, 420, {"_multimedia.png", Root::Tracks}},
    {Entry::StreamPlaylist, Entry::StreamPlaylist, {"_multimedia.png", 0}},
    {500, 508, {"_image.png", Root::Images}},
    {700, 716, {"_multimedia.png", Root::Movies}},
};

}  // namespace

// Goes through the rows until one fits. A type in no row, such as 16 or 900, gets neither icon nor
// root, which is no error.
TreePlace placeOf(int EntryType) {
    for (const auto &entry : places)
        if (EntryType >= entry.first && EntryType <= entry.last) return entry.place;
    return {"", 0};
}

// A part counts wherever it stands in the name and in whatever case, so ".doc" serves
// "Letter.DOCX" as well. The first row that fits decides: a new part that contains another one has
// to stand before it.
QString iconOfFile(const QString &name) {
    static const std::pair<const char *, const char *> icons[] = {
        {".aac", "_media-audio.png"},  {".doc", "_msword.png"},
        {".flac", "_media-audio.png"}, {".gif", "_images.png"},
        {".jpg", "_images.png"},       {".mp3", "_media-audio.png"},
        {".mv4", "_media-video.png"},  {".mva", "_media-video.png"},
        {".mp4", "_media-video.png"},  {".mov", "_media-video.png"},
        {".odt", "_msword.png"},       {".ods", "_msexcel.png"},
        {".ogg", "_media-audio.png"},  {".pdf", "_pdf.png"},
        {".png", "_images.png"},       {".ppt", "_mspowerpoint.png"},
        {".tif", "_images.png"},       {".txt", "_document.png"},
        {".vcf", "_contact.png"},      {".xls", "_msexcel.png"},
        {".zip", "_archive.png"},      {"._kvpackage", "_archive.png"},
        {".ics", "_tim.png"},          {".ifb", "_tim.png"},
        {".vcs", "_tim.png"},
    };
    for (const auto &[part, icon] : icons)
        if (name.contains(part, Qt::CaseInsensitive)) return icon;
    return {};
}

// The kind goes before the ending: a document called "plan.pdf" keeps "_document.png", while type
// 900 with that name has no icon of its own and gets "_pdf.png". With "data.bin" it ends at
// "_file.png".
QString iconOf(int EntryType, const QString &name) {
    // placeOf() has one icon for mails, that of received ones, so this has to come before it is
    // asked. The sign counts in capitals only.
    if (EntryType == Entry::Email && name.contains("SENT:")) return "_mail-sent.png";
    const QString ofKind = placeOf(EntryType).icon, icon = ofKind.isEmpty() ? iconOfFile(name) : ofKind;
    return icon.isEmpty() ? "_file.png" : icon;
}

// These are copies, made at the first call, and not the objects that kindOf() refers to: compare
// kinds by their table, not by their address. A new kind has to be added here too, or
// removeObjects() would leave its rows in place.
const QVector<Kind> &allKinds() {
    static const QVector<Kind> kinds = {contacts,  mails,    documents,    tracks, movies,
                                        timeItems, invoices, radioStreams, files};
    return kinds;
}

// The ranges of formats are tested first, as the switch lists single numbers: 405 leads to
// TrackObj and 710 to VideoObj. The reference stays valid as long as the program runs.
const Kind &kindOf(int EntryType) {
    if (isTrack(EntryType)) return tracks;
    if (isMovie(EntryType)) return movies;
    switch (EntryType) {
        case Entry::Contact:
            return contacts;
        case Entry::Email:
            return mails;
        case Entry::Document:
        case Entry::Note:
            return documents;
        case Entry::TimeItem:
            return timeItems;
        case Entry::Invoice:
            return invoices;
        case Entry::RadioStream:
            return radioStreams;
        // Pictures, web addresses and playlists are rows of binObj, and so is a number that no
        // case knows: callers have no failure to handle.
        default:
            return files;
    }
}
