/*
 * Tables, indexes and first rows of a database are made here from constant lists, for new files as
 * well as for older ones that lack something. The functions that create a database build it in a
 * temporary file within makeFile(): tables first, then the row in Kavetta with the counter of
 * identifiers, then objects, and last the tree that shows them. A database made from the template
 * is a plain copy of its bytes, and keeps the template's name and number until giveNumber() runs.
 * raiseCounter() and addStyles() adapt databases that exist already, and both rely on that one
 * counter.
 */
#include "core/schema.h"

#include <QFile>
#include <QSysInfo>
#include <chrono>

#include "core/formats.h"
#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/objects.h"
#include "core/paths.h"
#include "core/tree_rows.h"

namespace {

// It is also the DBName inside the template, by which giveNumber() knows an untouched copy. Both
// uses have to stay the same text.
const QString templateName = "kvdbinit.dat";

// Both texts go into the SQL as they stand, since a statement can't bind names; they have to be
// constants.
struct Table {
    const char *name;
    const char *columns;
};

// No keys, constraints or defaults: identifiers are unique because they come from one counter, and packages copy whole
// rows between files.
//
// Existing databases keep their columns: reading a new one by its name would lock people out of theirs. A new setting
// gets a table of its own in `laterTables`, made before it is read.
const Table tables[] = {
    {"Kavetta",
     "DBName text, DBID integer, CrDate text, CreationMachine text, CreationSystem text, NextIDToUse integer"},
    {"msgStatus", "SendMail text, ReceiveMail text"},
    {"msgDownload", "Status text, ReceivedBytes integer, TotalSizeInBytes integer"},
    {"OSEnv",
     "OSTmpDir text, OSTZLocation text, OSTZHourOffset text, OSTZMinuteOffset text, OSAppFileExtRelation text"},
    {"FontDefaults",
     "PropFName text, PropFSize int, NonPropFName text, NonPropFSize int, ReplaceMailFonts text, ReplacementList text"},
    {"InvoiceDefaults",
     "invDefInvoiceIDCount text, invDefCurrency text, invDefPricePerUnit text, invDefUnits text, invDefVATPerc text, "
     "invDefIntroText text"},
    {"TreeItems",
     "tiID integer, tiType integer, tiBelongsToID integer, tiLevel integer, tiParentLevel integer, "
     "tiDisplayName text, tiParentName text, tiIconData blob"},
    {"MailAccounts",
     "maID integer, maType integer, maBelongsToID integer, maNickName text, maIsDefault text, maMailAddress text, "
     "maSMTPServer text, maPOP3Server text, maPOP3LoginName text, maPOP3Password text, maSMTPLoginName text, "
     "maSMTPPassword text, maUseSMTPSSL text, maUseSMTPTLS text, maUsePOP3SSL text, maSMTPPort integer, "
     "maPOP3Port integer, maSignature text, maIMAPServer text, maIMAPPort integer, maIMAPLoginName text, "
     "maIMAPPassword text"},
    {"MailContacts",
     "mcID integer, mcType integer, mcBelongsToID integer, mcNickName text, mcMailAddress text, mcFirstName text, "
     "mcLastName text, mcPhone text, mcOrganisation text, mcIsBlocked text, mcCanInsertDocs text, "
     "mcCanInsertTracks text, mcCanInsertTIM text, mcCanSendEmail text, mcCanSendChats text, mcNotes text, "
     "mcImage blob"},
    {"DocObj",
     "docID integer, docType integer, docBelongsToID integer, docSizeExclAttachments integer, "
     "docSizeInclAttachments integer, docnofAttachments integer, docDisplayName text, docCrDate text, docModDate text, "
     "docAttachmentIDs text, docData blob"},
    {"MailObj",
     "moID integer, moType integer, moBelongsToID integer, moSizeExclAttachments integer, "
     "moSizeInclAttachments integer, monofAttachments integer, moMsgID text, moRStatus text, moMStatus text, "
     "moDisplayName text, moSubject text, moDateSend text, moDateReceived text, moToList text, moCcList text, "
     "moSendByID text, moReceivedByID text, moAttachmentIDs text, moBodyFormat text, moTextBody text, moHTMLBody text, "
     "moData blob"},
    {"TrackObj",
     "toID integer, toType integer, toBelongsToID integer, toDisplayName text, toOrgFileName text, toFormat text, "
     "toArtist text, toAlbum text, toGenre text, toDuration integer, toCrDate text, toModDate text, toSize integer, "
     "toNotes blob, toData blob"},
    {"VideoObj",
     "voID integer, voType integer, voBelongsToID integer, voDisplayName text, voOrgFileName text, voFormat text, "
     "voArtist text, voAlbum text, voGenre text, voDuration integer, voCrDate text, voModDate text, voSize integer, "
     "voNotes blob, voData blob"},
    {"binObj",
     "binID integer, binType integer, binBelongsToID integer, binDisplayName text, binOrgFileName text, "
     "binFormatType text, binCrDate text, binModDate text, binSize integer, binData blob"},
    {"TIMObj",
     "timID integer, timType integer, timBelongsToID integer, timEntryType text, timFormat text, timProjectID integer, "
     "timProjectName text, timDependsOn integer, timStatus text, timYear integer, timMonth integer, timDay integer, "
     "timStartDate text, timEndDate text, timLocation text, timTZ text, timStartTime text, timEndTime text, "
     "timPlannedDuration integer, timRealDuration integer, timCostPerMinute real, timPlannedCosts real, "
     "timRealCosts real, timCurrency text, timVAT real, timOrganizer text, timSubject text, timDateSend text, "
     "timDateReceived text, timToList text, timSendByID text, timReceivedByID text, timAttachmentIDs text, "
     "timBodyFormat text, timTextBody text, timHTMLBody text, timUID text, timData blob"},
    {"Invoices",
     "invID integer, invType integer, invBelongsToID integer, invEntryType text, invFormat text, invProjectID integer, "
     "invProjectName text, invInvoiceID text, invTemplateID integer, invForMailID text, invContactData text, "
     "invCrDate text, invDueDate text, invCrYear text, invCrMonth text, invCrDay text, invYourRef text, "
     "invIntroText text, invStatus text, invCurrency text, invCalcRow1 text, invCalcRow2 text, invCalcRow3 text, "
     "invCalcRow4 text, invCalcRow5 text, invCalcRow6 text, invBaseTotal text, invVATTotal text, invTotal text, "
     "invHTMLBody text"},
    {"OnlineRadioStreams",
     "orsID integer, orsType integer, orsBelongsToID integer, orsDisplayName text, orsStreamURL text, "
     "orsPlayListURL text, orsNotes text"},
    // The names of its columns don't tell what they hold: parent, item, name, entry type.
    {"TreeviewLog", "tlDBID integer, tlType integer, tlBelongsToID integer, tlDisplayName text"},
};

// Made on first use. ChatObj stands only in the template and in packages, which expect it.
const Table laterTables[] = {
    {"ImportSettings", "NotWithoutFileExtension text, MaxSize integer, ExclusionList text, WatchDir text"},
    {"KVEncryption", "PasswdPrivate text, PasswdPublic text"},
    {"Tags", "tagID integer, Tagword text"},
    {"InvoiceTemplate", "itDocID integer"},
    {"DontForget", "dfData text"},
    {"ScratchPad", "spText text"},
    {"UnsavedText", "utPage text, utTitle text, utHTML text"},
    {"StyleMngr",
     "smID integer, smDisplayName text, smFontName text, smFontSize text, smFontBold text, smFontItalic text, "
     "smFontUnderline text, smFontBColor text, smFontFColor text, smPageBColor text, smPageFColor text, "
     "smHorAlignment integer, smVerAlignment integer, smLowerCase text, smUpperCase text, smIndent text, "
     "smIndentLevel integer, smListFormat text, smListStyle integer"},
    {"MsgIDs", "moID integer, kvMsgID text, MessgeID text"},
    {"ChatObj", "coID integer, coType integer, coBelongsToID integer"},
};

// "if not exists" compares the name alone. Who changes a table or column here needs a new index
// name, too, or existing databases keep the old index.
const struct {
    const char *name, *table, *column;
} indexes[] = {
    {"idxDocObj", "DocObj", "docID"},
    {"idxMailObj", "MailObj", "moID"},
    {"idxMailBelongsTo", "MailObj", "moBelongsToID"},
    {"idxBinObj", "binObj", "binID"},
    {"idxBinBelongsTo", "binObj", "binBelongsToID"},
    {"idxTrackObj", "TrackObj", "toID"},
    {"idxTrackBelongsTo", "TrackObj", "toBelongsToID"},
    {"idxVideoObj", "VideoObj", "voID"},
    {"idxTIMObj", "TIMObj", "timID"},
    {"idxTIMBelongsTo", "TIMObj", "timBelongsToID"},
    {"idxTreeBelongsTo", "TreeItems", "tiBelongsToID"},
};

struct RootItem {
    int id;
    const char *type;
    const char *name;
    const char *icon;
};

// Other than the template, this has "Tabs" with the number 0, but no bookmarks, invoices, binaries
// or trash. It names no icons, so rootRow() gets no folder for them.
const RootItem bareRoots[] = {
    {0, "_0", "Tabs", ""},
    {Root::Contacts, "1", "Contacts & Email", ""},
    {Root::Documents, "3", "Documents", ""},
    {Root::Images, "4", "Images", ""},
    {Root::Tracks, "5", "Tracks", ""},
    {Root::TimeItems, "9", "TIM", ""},
    {Root::Streams, "11", "Online streams", ""},
    {Root::Movies, "12", "Movies", ""},
    {Root::New, "16", "New...", ""},
};

// Documents and Binaries can't be left out: createTemplate() puts the introduction and the
// dictionary below them.
const RootItem templateRoots[] = {
    {Root::New, "16", "New...", "_folder-new.png"},       {Root::Contacts, "1", "Contacts & Email", "_contact.png"},
    {Root::Documents, "3", "Documents", "_document.png"}, {Root::TimeItems, "9", "Time items", "_tim.png"},
    {Root::Images, "4", "Images", "_image.png"},          {Root::Tracks, "5", "Tracks", "_media-audio.png"},
    {Root::Movies, "12", "Movies", "_media-video.png"},   {Root::Streams, "11", "Online streams", "_multimedia.png"},
    {Root::Bookmarks, "7", "Bookmarks", "_web.png"},      {Root::Invoices, "10", "Invoices", "_invoice.png"},
    {Root::Binaries, "99", "Binaries", "_archive.png"},   {Root::Trash, "15", "Trash", "_folder.png"},
};

// A table that is there already stays as it is, with its rows and its old columns, even if the
// list above has changed. That makes it harmless to call this for any database.
void create(Database &db, const Table &table) {
    db.run(QString("create table if not exists %1 (%2)").arg(table.name, table.columns));
}

// The microseconds within the present second, from 0 to 999999: at 12.042137 seconds it gives
// 42137. The whole count since 1970 would not fit into an int, so the remainder is taken before
// the result is narrowed.
int newNumber() {
    using namespace std::chrono;
    return duration_cast<microseconds>(system_clock::now().time_since_epoch()).count() % 1000000;
}

// Starts no transaction: both callers have one open, so that a failure half way leaves no tables
// without their rows.
void createTables(Database &db, const QString &DBName) {
    for (const Table &table : tables) create(db, table);
    createIndexes(db);

    // The only row of this table. The counter starts at 1000, which is why raiseCounter() begins
    // its search at 999.
    db.insert("Kavetta", {{"DBName", DBName},
                          {"DBID", newNumber()},
                          {"CrDate", timeStamp()},
                          {"CreationMachine", QSysInfo::currentCpuArchitecture()},
                          {"CreationSystem", QSysInfo::kernelType()},
                          {"NextIDToUse", 1000}});
    const QString line(93, '_');
    db.insert("msgStatus", {{"SendMail", line}, {"ReceiveMail", line}});
    db.insert("msgDownload", {{"Status", line}});
}

TreeRow rootRow(const RootItem &root, const QString &iconFolder) {
    return {root.id, root.type, 0, root.name, iconData(iconFolder + "/" + root.icon)};
}

}  // namespace

// Upper and lower case don't matter, as they don't in SQLite. An unknown name throws before any
// SQL is made of it, so a new table has to be entered in one of the two lists before other code
// can ask for it.
void createTable(Database &db, const QString &table) {
    for (const Table &known : tables)
        if (table.compare(known.name, Qt::CaseInsensitive) == 0) return create(db, known);
    for (const Table &known : laterTables)
        if (table.compare(known.name, Qt::CaseInsensitive) == 0) return create(db, known);
    throw Failure(QString("There is no table %1.").arg(table));
}

// An index can't be made on a missing table, so the tables of all kinds of objects come first; a
// file from elsewhere may lack some. In createTables() they exist already and only the indexes are
// new.
void createIndexes(Database &db) {
    for (const Kind &kind : allKinds()) createTable(db, kind.table);  // but without a tree it is no database
    for (const auto &[name, table, column] : indexes)
        db.run(QString("create index if not exists %1 on %2 (%3)").arg(name, table, column));
}

// Goes by the names in the list, and createIndexes() makes the same set again. The index
// idxStyleMngr is left out of the list and has to stay so: addStyles() takes it as a sign, and
// without it deleted styles would come back.
void dropIndexes(Database &db) {
    for (const auto &index : indexes) db.run(QString("drop index if exists ") + index.name);
}

// Dropping the table instead of emptying it gives an older database the columns that are defined
// here today. SQLite takes back a drop along with the rest of a transaction, so a failing insert
// leaves the old table and its row. An empty `row` leaves a table without rows.
void saveSettings(Database &db, const QString &table, const Values &row) {
    db.transaction([&] {
        db.run("drop table if exists " + table);
        createTable(db, table);
        if (!row.isEmpty()) db.insert(table, row);
    });
}

void createEmptyDatabase(const QString &file) {
    makeFile(file, [&](QFile &temporary) {
        // Lives only within this function, so the database is closed before makeFile() goes on
        // with the finished file.
        Database db(temporary.fileName(), Database::Create);
        db.transaction([&] {
            // The row gets the final name, not that of the temporary file which is open here.
            createTables(db, file);
            QVector<TreeRow> tree;
            for (const RootItem &root : bareRoots) tree << rootRow(root, QString());
            writeTree(db, tree);
        });
    });
}

// Reads all of it into memory before anything is written. If it can't be read, the Failure names
// the file and the system's reason, and the callers write nothing.
static QByteArray readTemplate() {
    QFile file(templateFile());
    if (file.open(QFile::ReadOnly)) return file.readAll();
    throw Failure(QString("%1 could not be read: %2.").arg(file.fileName(), file.errorString()));
}

// The copy still carries the template's DBName and DBID.
void createDatabaseFromTemplate(const QString &file) {
    makeFile(file, [](QFile &temporary) { fillFile(temporary, readTemplate()); });
}

// Writes straight into the file given, without a temporary one, in contrast to
// createDatabaseFromTemplate().
void copyTemplate(const QString &file) { fillFile(file, readTemplate()); }

// Nothing is put between the two, so the path has to end with its separator.
QString templateFile() { return GetKavettaPath() + templateName; }

// Copies of the template would otherwise all share one number, though otherRuns() reports
// databases by it. The condition finds a row only while DBName is still the template's, so this
// has to run before the name is changed; afterwards it does nothing, and a number once given
// stays.
void giveNumber(Database &db) {
    db.run("update Kavetta set DBID = :DBID where DBName = :template",
           {{"DBID", newNumber()}, {"template", templateName}});
}

// First the counter is set above the identifiers in use, then files and tracks whose owner doesn't
// exist yet go to Root::New. The order matters, as the second step compares owners with nextID():
// if the next number is 5322, a file that belongs to 5400 is moved, one that belongs to 5321 is
// not. One transaction holds both steps.
void raiseCounter(Database &db) {
    const int highest = 2'000'000'000;  // from there the counter would soon run out of numbers
    db.transaction([&] {
        // With no identifiers at all the next one is 1000, as in a new database.
        int last = 999;
        // Identifiers from the limit upwards are passed over, or a single row with a huge number
        // would push the counter to the end of the int range. A missing table is skipped; one
        // without fitting rows gives null, which counts as 0 and leaves `last` alone.
        const auto look = [&](const QString &table, const QString &key) {
            if (!db.hasTable(table)) return;
            const Values limit = {{"highest", highest}};
            last = qMax(
                last,
                db.value("select max(" + key + ") from " + table + " where " + key + " < :highest", limit).toInt());
        };
        for (const Kind &kind : allKinds()) look(kind.table, kind.key);
        // These three are looked at by name, besides the kinds. A row of the tree counts even if
        // there is no object with its number, and addStyles() takes its numbers from the same
        // counter.
        look("TreeItems", "tiID");
        look("MailAccounts", "maID");
        look("StyleMngr", "smID");
        // If the highest identifier is 5321, a counter of 1000 becomes 5322, one of 6000 stays,
        // and one of 2,100,000,000 comes down to 5322.
        db.run("update Kavetta set NextIDToUse = :next where NextIDToUse < :next or NextIDToUse > :highest",
               {{"next", last + 1}, {"highest", highest}});
        // A stranger can store a file that belongs to the user's next mail, which would take it along.
        for (const int type : {Entry::AnyFile, Entry::Track})
            if (const Kind &kind = kindOf(type); db.hasTable(kind.table))
                db.run(QString("update %1 set %2 = :new where %2 >= :next").arg(kind.table, kind.owner),
                       {{"new", Root::New}, {"next", nextID(db)}});
    });
}

// Text takes one and keeps its own font.
void addStyles(Database &db) {
    struct Style {
        const char *name;
        int size;
        bool bold;
    };
    // It is one of the later tables, so an older database may not have it yet.
    createTable(db, "StyleMngr");
    // The index tells that they were there once: whoever has deleted them doesn't want them back.
    if (!db.row("select 1 from sqlite_master where name = 'idxStyleMngr'").isEmpty()) return;
    // Made before the rows are counted, so that a database with styles of its own gets the sign,
    // too. If its user deletes them all later, the next call stops at the index and adds none.
    db.run("create index idxStyleMngr on StyleMngr (smID)");
    if (db.value("select count(*) from StyleMngr").toInt() > 0) return;
    // Each takes a new number from the counter, so that it can't meet that of an object.
    for (const Style &style :
         {Style{"Heading 1", 20, true}, {"Heading 2", 15, true}, {"Heading 3", 12, true}, {"Text", 10, false}})
        db.insert("StyleMngr", {{"smID", SetIDToUse(db)},
                                {"smDisplayName", style.name},
                                {"smFontSize", style.size},
                                {"smFontBold", style.bold ? "Y" : "N"},
                                {"smFontBColor", "_none_"},
                                {"smFontFColor", "_none_"},
                                {"smListFormat", "_none_"}});
}

void createTemplate(const QString &file, const QString &iconFolder, const QString &introduction,
                    const QByteArray &dictionary) {
    // One transaction for everything: tables, settings, both objects, styles and tree come into
    // the file together or not at all.
    const auto build = [&](QFile &temporary) {
        Database db(temporary.fileName(), Database::Create);
        db.transaction([&] {
            // This name is what giveNumber() looks for in the copies.
            createTables(db, templateName);
            for (const Table &table : laterTables) create(db, table);
            db.insert("FontDefaults", {{"PropFName", "DejaVu Sans"},
                                       {"PropFSize", 10},
                                       {"NonPropFName", "DejaVu Sans Mono"},
                                       {"NonPropFSize", 10},
                                       {"ReplaceMailFonts", "N"}});

            const QString now = timeStamp();
            // The sizes stored below are bytes of UTF-8, not letters: an "é" counts as two.
            // Without attachments both sizes are the same.
            const QByteArray html = introduction.toUtf8();
            const Object welcome = addObject(db, Root::Documents, Entry::Document, introductionTitle,
                                             {{"docSizeExclAttachments", html.size()},
                                              {"docSizeInclAttachments", html.size()},
                                              {"docCrDate", now},
                                              {"docModDate", now},
                                              {"docData", html}});
            const QString english = "English__en_US._kvdic";
            const Object spelling = SaveBinData(db, Root::Binaries, english, english, Entry::Dictionary,
                                                GetFormatType("_kvdic").FormatData, dictionary);
            addStyles(db);
            QVector<TreeRow> tree;
            for (const RootItem &root : templateRoots) tree << rootRow(root, iconFolder);
            // The objects are stored by now, but the tree is a list of its own. Each row goes
            // below the parent that its object was given, and repeats its number and type, by
            // which the two belong together.
            addBelow(tree, {{welcome.parent,
                             {welcome.id, welcome.type, 0, introductionTitle, iconData(iconFolder + "/_document.png")}},
                            {spelling.parent,
                             {spelling.id, spelling.type, 0, english, iconData(iconFolder + "/_archive.png")}}});
            writeTree(db, tree);
            // Comes last, so that nothing logged while building gets into every database copied
            // from the template.
            db.run("delete from TreeviewLog");
        });
    };
    // An existing template is replaced, and only by a finished one, since `build` works on the
    // temporary file.
    makeFile(file, build, Existing::Replace);
}
