#include "core/database.h"

#include <sqlite3.h>

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QSqlDriver>
#include <QSqlError>
#include <QSqlQuery>
#include <QSqlRecord>
#include <QThread>
#include <atomic>
#include <memory>

#include "core/journal.h"
#include "core/secrets.h"

namespace {

// Null texts and bytes would be stored as NULL, which readers of stored files do not expect.
QVariant bindable(const QVariant &value) {
    if (value.type() == QVariant::ByteArray && value.isNull()) return QByteArray("");
    return value.type() == QVariant::String && value.isNull() ? QVariant(QString("")) : value;
}

struct {
    QString file;
    std::atomic<qint64> number = 0;  // the highest one seen
} kept;
std::atomic<int> writers = 0;  // for whom others give way

// Encrypted values are text, also in columns that hold bytes: programs find them by their mark.
QString placeholder(const QString &name, const QVariant &value) {
    const bool isEncrypted = value.type() == QVariant::ByteArray && Encrypt::isEncrypted(value.toByteArray());
    return isEncrypted ? "cast(" + name + " as text)" : name;
}

void see(qint64 number) {
    qint64 known = kept.number;
    while (known < number && !kept.number.compare_exchange_weak(known, number)) {
    }
}

sqlite3 *handleOf(const QSqlDatabase &db) { return *static_cast<sqlite3 *const *>(db.driver()->handle().constData()); }

// SQLite asks whether to try again. No event runs meanwhile: what it did could hold the lock that is waited for.
int waitForOthers(void *, int times) {
    thread_local QElapsedTimer waited;
    thread_local QDeadlineTimer inVain;  // until then, further tries give up soon
    if (times == 0) waited.start();
    if (waited.hasExpired(inVain.hasExpired() ? Database::patience : 100)) {
        inVain.setRemainingTime(1000);
        return 0;
    }
    const bool isSeen = qApp && QThread::currentThread() == qApp->thread();
    if (isSeen && Database::showWaiting && waited.hasExpired(500)) Database::showWaiting();
    QThread::msleep(times < 10 ? 5 : 50);
    return 1;
}

}  // namespace

void Database::keepTo(const QString &file) {
    kept.file.clear();
    if (file.isEmpty()) return;
    kept.number = QRandomGenerator::global()->bounded(1 << 30);
    Database(file).command("pragma user_version = " + QString::number(kept.number));
    kept.file = file;
}

qint64 Database::number() {
    const qint64 known = kept.number;  // first: others may be writing
    const qint64 number = value("pragma user_version").toLongLong();
    if (file != kept.file) return number;
    if (number < known || number > known + 100'000)
        throw Failure(
            "Another file has taken the place of this database while it was open, perhaps by a synchronization or a "
            "restored backup, or another window of Kavetta has closed it. Nothing is written into it. Copy what is not "
            "saved yet, quit and open it again.");
    see(number);
    return number;
}

Database::Database(const QString &file, Mode mode) : file(file), mode(mode) {
    if (mode != Create && !QFileInfo(file).isFile())  // SQLite would make an empty one
        throw Failure(unusable("there is no such file"));
    if (const QString refusal = refusalOf(QFileInfo(file).canonicalFilePath() + "-journal"); !refusal.isEmpty())
        throw Failure(unusable(refusal));
    // Threads that read side by side would wait for each other to count the memory in use, which nobody asks for.
    [[maybe_unused]] static const int uncounted = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    static std::atomic<int> count = 0;
    connection = "kavetta" + QString::number(++count);
    db = QSqlDatabase::addDatabase("QSQLITE", connection);
    db.setDatabaseName(file);
    if (mode == ReadOnly) db.setConnectOptions("QSQLITE_OPEN_READONLY");
    if (!db.open()) {
        const QSqlError error = db.lastError();
        db = QSqlDatabase();
        QSqlDatabase::removeDatabase(connection);
        fail(error);
    }
    sqlite3_busy_handler(handleOf(db), waitForOthers, nullptr);
    try {
        command("pragma trusted_schema = off");  // this and the next one are what SQLite advises for strangers' files
        command("pragma cell_size_check = on");
        if (mode == GivesWay) {
            command("pragma busy_timeout = 100");
            command("pragma cache_size = -262144");  // what doesn't fit is written early, and keeps others from reading
            sqlite3_progress_handler(
                handleOf(db), 1000, [](void *) { return writers > 0 ? 1 : 0; }, nullptr);
        }
        if (file == kept.file) number();
    } catch (const Failure &) {  // nobody else would close the connection
        close();
        throw;
    }
}

Database::~Database() { close(); }

void Database::close() {
    db.close();
    db = QSqlDatabase();
    QSqlDatabase::removeDatabase(connection);
}

QSqlQuery Database::execute(const QString &sql, const Values &values) {
    QSqlQuery query(db);
    query.setForwardOnly(true);
    if (!query.prepare(sql)) fail(query.lastError());
    for (const auto &[name, value] : values) query.bindValue(':' + name, bindable(value));
    if (!query.exec()) fail(query.lastError());
    return query;
}

QVariant Row::operator[](const QString &column) const {
    if (isEmpty()) return {};
    for (int i = 0; i < columns.size(); ++i)
        if (columns[i].compare(column, Qt::CaseInsensitive) == 0) return at(i);
    throw Failure("The column " + column + " was not read.");
}

int Database::run(const QString &sql, const Values &values) {
    // Not "immediate", which would keep others from writing into an attached file that is only read.
    return transaction([&] { return execute(sql, values).numRowsAffected(); }, "begin");
}

void Database::command(const QString &sql, const Values &values) { execute(sql, values); }

int Database::update(const QString &table, const std::pair<QString, QVariant> &key, const Values &columns) {
    QStringList assignments;
    for (const auto &[name, value] : columns) assignments << name + " = " + placeholder(':' + name, value);
    const QString sql = QString("update %1 set %2 where %3 = :%3").arg(table, assignments.join(", "), key.first);
    return run(sql, columns + Values{key});
}

void Database::insert(const QString &table, const Values &columns) {
    QStringList names;
    Row row;
    for (const auto &[name, value] : columns) {
        names << name;
        row << value;
    }
    insertAll(table, names, 1, [&](int) { return row; });
}

void Database::insertAll(const QString &table, const QStringList &columns, int count,
                         const std::function<Row(int)> &row) {
    if (count == 0) return;
    QStringList names = columns, values;
    const Row only = count == 1 ? row(0) : Row();
    for (int i = 0; i < columns.size(); ++i) values << placeholder("?", only.value(i));
    for (const Column &column : this->columns(table)) {
        if (columns.contains(column.name, Qt::CaseInsensitive)) continue;
        names << column.inSQL;
        values << column.empty;
    }
    const QString sql = "insert into " + table + " (" + names.join(", ") + ") values (" + values.join(", ") + ")";
    const auto insert = [&] {
        QSqlQuery query(db);
        if (!query.prepare(sql)) fail(query.lastError());
        for (int i = 0; i < count; ++i) {
            const Row given = count == 1 ? only : row(i);
            for (int column = 0; column < columns.size(); ++column) query.bindValue(column, bindable(given[column]));
            if (!query.exec()) fail(query.lastError());
        }
    };
    transaction(insert, "begin");
}

void Database::each(const QString &sql, const Values &values, const std::function<void(const QSqlQuery &)> &use) {
    QSqlQuery query = execute(sql, values);
    while (query.next()) use(query);
    if (query.lastError().isValid()) fail(query.lastError());
}

QVector<Row> Database::rows(const QString &sql, const Values &values) {
    QVector<Row> all;
    QStringList columns;
    each(sql, values, [&](const QSqlQuery &query) {
        if (columns.isEmpty()) {
            const QSqlRecord record = query.record();
            for (int i = 0; i < record.count(); ++i) columns << record.fieldName(i);
        }
        Row row;
        row.columns = columns;
        for (int i = 0; i < columns.size(); ++i) row << query.value(i);
        all << row;
    });
    return all;
}

Row Database::row(const QString &sql, const Values &values) {
    const QVector<Row> all = rows(sql, values);
    return all.isEmpty() ? Row() : all.first();
}

QVariant Database::value(const QString &sql, const Values &values) { return row(sql, values).value(0); }

QByteArray Database::beginning(const char *table, const char *column, qint64 rowid, int size) {
    sqlite3_blob *value = nullptr;
    QByteArray bytes;
    if (sqlite3_blob_open(handleOf(db), "main", table, column, rowid, 0, &value) == SQLITE_OK) {
        bytes.resize(qMin(size, sqlite3_blob_bytes(value)));
        if (sqlite3_blob_read(value, bytes.data(), bytes.size(), 0) != SQLITE_OK) bytes.clear();
    }
    sqlite3_blob_close(value);
    return bytes;
}

bool Database::hasTable(const QString &table) {
    return !row("select 1 from sqlite_master where type = 'table' and name = :name collate nocase", {{"name", table}})
                .isEmpty();
}

QVector<Database::Column> Database::columns(const QString &table, const QString &schema) {
    QVector<Column> columns;
    const Values where = {{"table", table}, {"schema", schema.isEmpty() ? QVariant() : schema}};
    each("select name, type from pragma_table_info(:table, :schema)", where, [&](const QSqlQuery &column) {
        const QString name = column.value(0).toString();
        const QString type = column.value(1).toString().toLower();  // newer SQLite writes them in capitals
        columns << Column{name, '"' + QString(name).replace('"', "\"\"") + '"',
                          type == "text"   ? "''"
                          : type == "blob" ? "x''"
                                           : "0"};
    });
    return columns;
}

Database::ComesFirst::ComesFirst(bool does) : count(does) { writers += count; }
Database::ComesFirst::~ComesFirst() { writers -= count; }

static bool isPossible(const QString &file, const QString &sql) {
    try {
        Database(file, Database::GivesWay).command(sql);
        return true;
    } catch (const Database::Locked &) {
        return false;
    } catch (const Failure &) {  // the next command tells the reason
        return true;
    }
}

bool Database::isFree(const QString &file) { return isPossible(file, "begin exclusive"); }
bool Database::canBeRead(const QString &file) { return isPossible(file, "pragma user_version"); }

Database::Transaction::Transaction(Database &db, const char *begin)
    : first(db.mode != GivesWay && db.file == kept.file), db(db) {
    db.command(begin);
    db.inTransaction = true;
}

Database::Transaction::~Transaction() {
    db.inTransaction = false;
    if (!isDone) QSqlQuery(db.db).exec("rollback");
}

void Database::Transaction::commit() {
    // Reading or filling a temporary table leaves the file alone: that needs neither the disk nor a lock.
    const bool writes = sqlite3_txn_state(handleOf(db.db), "main") == SQLITE_TXN_WRITE;
    const qint64 next = writes ? db.number() + 1 : 0;
    if (writes) db.command("pragma user_version = " + QString::number(next));
    db.command("commit");
    if (writes && db.file == kept.file) see(next);
    isDone = true;
}

// SQLite runs the words that made a table, whatever the rest of their row says, and nothing else in a file.
static bool onlyHoldsData(const QString &sql) {
    static const QString name = "(\\w+|\"\\w+\")", column = name + "( (text|integer|int|real|blob))?",
                         columns = " ?\\( ?" + column + "( ?, ?" + column + ")* ?\\)",
                         index = "index " + name + " on " + name + " ?\\( ?" + name + "( ?, ?" + name + ")* ?\\)";
    static const QRegularExpression known("^create (table " + name + columns + '|' + index + ")$",
                                          QRegularExpression::CaseInsensitiveOption);
    return sql.simplified().contains(known);
}

void Database::distrust() {
    // The list can lead back to its own beginning, and SQLite reads it whole before the first answer.
    const int forThousandsOfTables = 100'000;
    bool isEndless = false;
    const auto stop = [](void *isEndless) { return int(*static_cast<bool *>(isEndless) = true); };
    sqlite3_progress_handler(handleOf(db), forThousandsOfTables, stop, &isEndless);
    const auto goOn = qScopeGuard([&] { sqlite3_progress_handler(handleOf(db), 0, nullptr, nullptr); });
    try {
        each("select name, sql from sqlite_master", {}, [&](const QSqlQuery &part) {
            if (onlyHoldsData(part.value(1).toString())) return;
            throw Failure(unusable("\"" + part.value(0).toString().left(100) +
                                   "\" in it does more than hold data, and could change or send yours"));
        });
    } catch (const Locked &) {
        if (isEndless) throw Failure(unusable("its list of tables has no end"));
        throw;
    }
}

// The pages of a table can lead to the same ones again and again. SQLite looks for that by calling itself for each page
// below another, and a stranger can hang them all below each other: this takes less room than they do.
bool Database::isWhole(const QString &file) {
    bool isWhole = false;
    const auto look = [&] {
        try {
            isWhole = Database(file).value("pragma integrity_check(1)") == "ok";
        } catch (const Failure &) {  // it is damaged in another way
        }
    };
    const std::unique_ptr<QThread> thread(QThread::create(look));
    const qint64 most = 1 << 30;  // more isn't to be had everywhere
    thread->setStackSize(uint(qMin(QFileInfo(file).size(), most) + (8 << 20)));
    thread->start();
    thread->wait();
    return isWhole;
}

QString Database::unusable(const QString &reason) const {
    return "The database " + file + " could not be used: " + reason + '.';
}

void Database::fail(const QSqlError &error) const {
    enum {
        Busy = 5,
        TableLocked = 6,
        WriteProtected = 8,
        Interrupted = 9,
        DiskFull = 13,
        CantOpen = 14,
        NoDatabase = 26
    };                                                 // of SQLite
    switch (error.nativeErrorCode().toInt() & 0xff) {  // the higher bits tell more than anybody asks
        case Busy:
        case TableLocked:
        case Interrupted:  // it gives way
            throw Locked(unusable("another program is writing to it"));
        case DiskFull:
            throw Full(unusable("the disk is full"));
        case WriteProtected:
            throw Failure(unusable("it or its folder is write-protected"));
        case CantOpen:
            throw Failure(unusable("its folder is write-protected, or the disk is gone"));
        case NoDatabase:
            throw Failure(unusable("it is not a database"));
        default:
            throw Failure(unusable(error.databaseText()));
    }
}
