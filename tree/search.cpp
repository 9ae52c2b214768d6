#include "tree/search.h"

#include <QSqlQuery>
#include <QSqlRecord>

#include "core/kinds.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "tree/tree.h"

namespace {

// One search in a table: identifier, sender and the two columns that the result shows, then those that are searched. An
// empty value is stored as "_none_", which is left out where a search for "none" would find nearly everything.
struct TableSearch {
    const char *scope;
    int heading;
    int type;
    const char *sql;
    const char *before, *between;  // what the result shows before each of the two columns
    bool lowerCase;
};

const TableSearch searches[] = {
    {"contacts", 3032, Entry::Contact,
     "select mcID, null, mcNickName, '', mcMailAddress, mcNickName, mcFirstName, mcLastName, "
     "nullif(lower(mcNotes), '_none_') from MailContacts",
     "    ", "", true},
    {"documents", 3000, Entry::Document,
     "select docID, null, docDisplayName, '', nullif(cast(docData as text), '_none_') from DocObj", "    ", "", false},
    {"email", 3031, Entry::Email,
     "select moID, moSendByID, moDisplayName, '', nullif(moTextBody, '_none_'), nullif(moHTMLBody, '_none_') "
     "from MailObj",
     "        ", "", false},
    {"tracks", 3034, Entry::Track, "select toID, null, toArtist, toAlbum, toNotes from TrackObj", "    Artist ",
     " - :\n         ", false},
    {"radiostreams", 3035, Entry::RadioStream,
     "select orsID, null, orsDisplayName, '', orsDisplayName, orsNotes from OnlineRadioStreams", "    Radio stream ",
     "", false},
    {"movies", 3036, Entry::Movie,
     "select voID, null, voDisplayName, voGenre, voDisplayName, voGenre, voNotes from VideoObj", "    Movie ",
     " - :\n         ", false},
    {"tim", 3033, Entry::TimeItem,
     "select timID, timSendByID, timSubject, '', nullif(timTextBody, '_none_'), nullif(timHTMLBody, '_none_') "
     "from TIMObj",
     "        ", "", false},
    {"invoices", 3001, Entry::Invoice,
     "select invID, null, invInvoiceID, invYourRef, invInvoiceID, invForMailID, invContactData, invIntroText, "
     "invHTMLBody from Invoices",
     "    ", ",\t", true},
};

void addResult(KavettaM &w, const QString &text, int DBID, int EntryType, bool bold = false) {
    auto *row = new QListWidgetItem(text);
    row->setData(IdRole, DBID);
    row->setData(TypeRole, EntryType);
    if (bold) {
        QFont font = w.KVGui.lstSearchFor->font();
        font.setBold(true);
        row->setFont(font);
    }
    w.KVGui.lstSearchFor->addItem(row);
}

void addHeading(KavettaM &w, int number) { addResult(w, GetMsgText(number), -1, -1, true); }

void searchInTree(KavettaM &w, const QString &target) {
    addHeading(w, 2999);
    for (const QTreeWidgetItem *item : w.KVGui.tvKavetta->items())
        if (item->text(0).contains(target, Qt::CaseInsensitive))
            addResult(w, "    " + item->text(0), itemId(item), itemType(item));
}

void searchInTable(KavettaM &w, const TableSearch &search, const QString &target) {
    Database db(w.DBName);
    QHash<QString, QString> names;  // of senders
    for (const Row &row : db.rows("select mcMailAddress, mcNickName from MailContacts"))
        names[row[0].toString()] = row[1].toString();

    addHeading(w, search.heading);
    const QStringMatcher matcher(target, Qt::CaseInsensitive);
    QVariant latestSender;
    db.each(search.sql, {}, [&](const QSqlQuery &row) {
        const auto matches = [&](int column) {
            const QVariant value = row.value(column);
            return !value.isNull() && matcher.indexIn(value.toString()) >= 0;
        };
        int column = 4;
        const int columns = row.record().count();
        while (column < columns && !matches(column)) ++column;
        if (column == columns) return;

        const int DBID = row.value(0).toInt();
        const QVariant sender = row.value(1);  // hits in a row of the same one stand below its name
        if (!sender.isNull() && sender != latestSender)
            addResult(w, "\n   From " + names.value(sender.toString(), sender.toString()), DBID, search.type, true);
        latestSender = sender;
        QString first = row.value(2).toString(), second = row.value(3).toString();
        if (search.lowerCase) first = first.toLower(), second = second.toLower();
        addResult(w, search.before + first + search.between + second, DBID, search.type);
    });
}

}  // namespace

void KVSearch::SearchFor(KavettaM &w) {
    const QString text = w.KVGui.txtSearchFor->text();
    if (text.isEmpty() || !databaseIsOpen(w)) return;
    const QString target = text.trimmed();
    w.KVGui.lstSearchFor->clear();
    const QString scope = target.contains('@') ? "contacts" : w.KVGui.cbxSearchIn->currentData().toString();
    if (scope == "treeview") searchInTree(w, target);
    for (const TableSearch &search : searches)
        if (scope == search.scope) searchInTable(w, search, target);
    if (w.KVGui.lstSearchFor->count() > 1) return;
    addResult(w, "    Nothing found.", -1, -1);
    if (scope != "treeview") return;
    addResult(w,
              "\n    Only titles were searched. To search in texts,\n    choose \"Documents\" beside the search field.",
              -1, -1);
}
