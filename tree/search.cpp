#include "tree/search.h"

#include <QDeadlineTimer>
#include <QFutureWatcher>
#include <QSqlQuery>
#include <QThread>
#include <QtConcurrent>

#include "core/kinds.h"
#include "core/names.h"
#include "core/readable_text.h"
#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "tree/tree.h"

namespace {

// One search in a table: the key, the sender, the two columns that the result shows, and then those that are searched,
// the plain ones first. An empty value is stored as "_none_", which is left out where a search for "none" would find
// nearly everything.
struct TableSearch {
    const char *scope;
    int heading;
    int type;
    const char *table, *key, *shown;
    QStringList plain, html;
    const char *before, *between;  // what the result shows before each of the two columns
    bool lowerCase;
};

const TableSearch searches[] = {
    {"contacts",
     3032,
     Entry::Contact,
     "MailContacts",
     "mcID",
     "null, mcNickName, ''",
     {"mcMailAddress", "mcNickName", "mcFirstName", "mcLastName"},
     {"nullif(lower(mcNotes), '_none_')"},
     "    ",
     "",
     true},
    {"documents",
     3000,
     Entry::Document,
     "DocObj",
     "docID",
     "null, docDisplayName, ''",
     {},
     {"nullif(cast(docData as text), '_none_')"},
     "    ",
     "",
     false},
    {"email",
     3031,
     Entry::Email,
     "MailObj",
     "moID",
     "moSendByID, moDisplayName, ''",
     {"nullif(moTextBody, '_none_')"},
     {"nullif(moHTMLBody, '_none_')"},
     "        ",
     "",
     false},
    {"tracks",
     3034,
     Entry::Track,
     "TrackObj",
     "toID",
     "null, toArtist, toAlbum",
     {"toDisplayName", "toArtist", "toAlbum"},
     {"toNotes"},
     "    Artist ",
     " - :\n         ",
     false},
    {"radiostreams",
     3035,
     Entry::RadioStream,
     "OnlineRadioStreams",
     "orsID",
     "null, orsDisplayName, ''",
     {"orsDisplayName"},
     {"orsNotes"},
     "    Radio stream ",
     "",
     false},
    {"movies",
     3036,
     Entry::Movie,
     "VideoObj",
     "voID",
     "null, voDisplayName, voGenre",
     {"voDisplayName", "voGenre"},
     {"voNotes"},
     "    Movie ",
     " - :\n         ",
     false},
    {"tim",
     3033,
     Entry::TimeItem,
     "TIMObj",
     "timID",
     "timSendByID, timSubject, ''",
     {"nullif(timTextBody, '_none_')"},
     {"nullif(timHTMLBody, '_none_')"},
     "        ",
     "",
     false},
    {"invoices",
     3001,
     Entry::Invoice,
     "Invoices",
     "invID",
     "null, lower(invInvoiceID), coalesce(lower(nullif(invYourRef, '_none_')), '') || coalesce(char(10) || '         ' "
     "|| "
     "coalesce((select mcNickName from MailContacts where mcID = invBelongsToID), invForMailID) || ', ' || "
     "nullif(invTotal, '_none_') || ' ' || invCurrency, '')",
     {"invInvoiceID", "invForMailID", "invContactData"},
     {"invIntroText", "invHTMLBody"},
     "    ",
     ",\t",
     false},
};

struct Hit {
    int DBID;
    QVariant sender;
    QString first, second;
};
struct Hits {
    QVector<Hit> all;
    QString failure;  // what stopped the search, as nothing is thrown from one thread to another
};

struct Line {
    QString text;
    int DBID = -1, EntryType = -1;  // -1 for what stands for no object
    bool isBold = false;
};

// All of them at once: for each that comes by itself, the list arranges the others anew.
void showLines(KavettaM &w, const QVector<Line> &lines) {
    QListWidget &list = *w.KVGui.lstSearchFor;
    QStringList texts;
    for (const Line &line : lines) texts << line.text;
    list.clear();
    list.setLayoutMode(QListView::Batched);  // those that are seen first
    list.addItems(texts);
    const QSignalBlocker quiet(list.model());
    QFont bold = list.font();
    bold.setBold(true);
    for (int i = 0; i < lines.size(); ++i) {
        QListWidgetItem *item = list.item(i);
        item->setData(IdRole, lines[i].DBID);
        item->setData(TypeRole, lines[i].EntryType);
        if (lines[i].isBold) item->setFont(bold);
    }
}

Line heading(int number) { return {GetMsgText(number), -1, -1, true}; }

void showFound(KavettaM &w, QVector<Line> lines, bool inTree) {
    if (lines.size() == 1)  // the heading
        lines << Line{"    Nothing found."}
              << Line{inTree ? "\n    Only titles were searched. To search in texts,\n    choose \"Documents\" or "
                               "\"Email\"\n    beside the search field."
                             : "\n    Titles are found under \"Treeview\"\n    beside the search field.\n\n    What is "
                               "encrypted was not searched."};
    showLines(w, lines);
}

void searchInTree(KavettaM &w, const QString &target) {
    QVector<Line> lines = {heading(2999)};
    for (const QTreeWidgetItem *item : w.KVGui.tvKavetta->items())
        if (isWordIn(item->text(0), target)) lines << Line{"    " + item->text(0), itemId(item), itemType(item)};
    showFound(w, lines, true);
}

// Looks through a part of a table, while others do so with the next ones.
struct PartSearch {
    QString file;
    const TableSearch *search;
    ReadableText text;

    using result_type = Hits;
    Hits operator()(const std::pair<qint64, qint64> &rows) const {
        QString sql = QString("select %1, %2").arg(search->key, search->shown);
        for (const QString &column : search->plain + search->html) sql += ", cast(" + column + " as blob)";
        sql += QString(" from %1 where rowid between :first and :last").arg(search->table);
        Hits hits;
        const auto look = [&](const QSqlQuery &row) {
            const int before = 4, count = search->plain.size() + search->html.size();
            for (int i = 0; i < count; ++i) {
                const auto form = i < search->plain.size() ? ReadableText::Plain : ReadableText::Html;
                if (row.isNull(before + i) || !text.isIn(row.value(before + i).toByteArray(), form)) continue;
                hits.all << Hit{row.value(0).toInt(), row.value(1), row.value(2).toString(), row.value(3).toString()};
                return;
            }
        };
        try {
            Database(file).each(sql, {{"first", rows.first}, {"last", rows.second}}, look);
        } catch (const Failure &failure) {
            hits.failure = failure.html;
        }
        return hits;
    }
};

void showHits(KavettaM &w, const TableSearch &search, const QFuture<Hits> &found) {
    Database db(w.DBName);
    QHash<QString, QString> names;  // of senders
    for (const Row &row : db.rows("select mcMailAddress, mcNickName from MailContacts"))
        names[row["mcMailAddress"].toString()] = row["mcNickName"].toString();
    QVector<Hit> all;
    QString failure;
    for (const Hits &hits : found) {
        if (!hits.failure.isEmpty()) failure = hits.failure;
        all += hits.all;
    }
    if (search.type == Entry::Email) std::reverse(all.begin(), all.end());  // the newest first
    const auto isOwn = [](const Hit &hit) {  // also an appointment from before there was an account
        return QStringList{"", "None", "_none_"}.contains(hit.sender.toString());
    };
    std::stable_partition(all.begin(), all.end(), isOwn);  // first, as they would seem to be of whoever stands above
    QVector<Line> lines = {heading(search.heading)};
    QVariant latestSender;
    for (const Hit &hit : qAsConst(all)) {
        // Hits in a row of the same one stand below its name.
        if (!isOwn(hit) && hit.sender != latestSender)
            lines << Line{"\n   From " + names.value(hit.sender.toString(), hit.sender.toString()), hit.DBID,
                          search.type, true};
        latestSender = hit.sender;
        const QString name = *search.between ? hit.first : named(hit.first);  // as the tree calls it
        const QString text = search.before + name + search.between + hit.second;
        lines << Line{search.lowerCase ? text.toLower() : text, hit.DBID, search.type};
    }
    showFound(w, lines, false);
    if (!failure.isEmpty()) throw Failure(failure, Failure::Html);
}

// The search that goes on while the window is used. The next one ends it, and so does the end of the window.
class Running : public QFutureWatcher<Hits> {
public:
    explicit Running(QObject *parent) : QFutureWatcher<Hits>(parent) { setObjectName("runningSearch"); }
    ~Running() override {
        cancel();
        waitForFinished();
    }
};

void searchInTable(KavettaM &w, const TableSearch &search, const QString &target) {
    QVector<std::pair<qint64, qint64>> parts;
    const Row ends =
        Database(w.DBName).row(QString("select min(rowid) as first, max(rowid) as last from %1").arg(search.table));
    const qint64 first = ends["first"].toLongLong(), last = ends["last"].toLongLong(),
                 size = qMax(qint64(200), (last - first) / 64);
    for (qint64 row = first; row <= last; row += size) parts.append({row, qMin(last, row + size - 1)});

    auto *running = new Running(w.KVGui.lstSearchFor);
    const auto finish = [&w, &search, running, whenDone = WhenDone(w)] {
        if (running->isCanceled()) return;
        running->deleteLater();
        whenDone([&] { showHits(w, search, running->future()); });
    };
    running->setFuture(QtConcurrent::mapped(parts, PartSearch{w.DBName, &search, ReadableText(target)}));
    const QDeadlineTimer soon(150);  // most searches need less, and then nothing flickers
    while (!running->future().isFinished() && !soon.hasExpired()) QThread::msleep(2);
    if (running->future().isFinished()) return finish();
    showLines(w, {{"    Searching…"}});
    QObject::connect(running, &Running::finished, &w, finish);
}

}  // namespace

void KVSearch::SearchFor(KavettaM &w) {
    const QString text = w.KVGui.txtSearchFor->text();
    if (text.isEmpty() || !databaseIsOpen(w)) return;
    const QString target = text.trimmed();
    delete w.KVGui.lstSearchFor->findChild<QObject *>("runningSearch");
    w.KVGui.lstSearchFor->clear();
    const QString scope = target.contains('@') ? "contacts" : w.KVGui.cbxSearchIn->currentData().toString();
    if (scope == "treeview") searchInTree(w, target);
    for (const TableSearch &search : searches)
        if (scope == search.scope) searchInTable(w, search, target);
}
