#include "core/database.h"

#include <QFileInfo>
#include <QRandomGenerator>
#include <QSqlError>
#include <QSqlQuery>
#include <QSqlRecord>
#include <atomic>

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

void see(qint64 number) {
    qint64 known = kept.number;
    while (known < number && !kept.number.compare_exchange_weak(known, number)) {
    }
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

Database::Database(const QString &file, Mode mode) : file(file) {
    if (mode != Create && !QFileInfo(file).isFile()) fail("there is no such file");  // SQLite would make an empty one
    static std::atomic<int> count = 0;
    connection = "kavetta" + QString::number(++count);
    db = QSqlDatabase::addDatabase("QSQLITE", connection);
    db.setDatabaseName(file);
    db.setConnectOptions(mode == ReadOnly ? "QSQLITE_BUSY_TIMEOUT=5000;QSQLITE_OPEN_READONLY"
                                          : "QSQLITE_BUSY_TIMEOUT=5000");
    if (!db.open()) {
        const QString reason = db.lastError().databaseText();
        db = QSqlDatabase();
        QSqlDatabase::removeDatabase(connection);
        fail(reason);
    }
    try {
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
    if (!query.prepare(sql)) fail(query.lastError().databaseText());
    for (const auto &[name, value] : values) query.bindValue(':' + name, bindable(value));
    if (!query.exec()) fail(query.lastError().databaseText());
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
    for (const auto &column : columns) assignments << column.first + " = :" + column.first;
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
    for (int i = 0; i < columns.size(); ++i) values << "?";
    each("select name, type from pragma_table_info(:table)", {{"table", table}}, [&](const QSqlQuery &column) {
        if (columns.contains(column.value(0).toString(), Qt::CaseInsensitive)) return;
        const QString type = column.value(1).toString().toLower();  // newer SQLite writes them in capitals
        names << column.value(0).toString();
        values << (type == "text" ? "''" : type == "blob" ? "x''" : "0");
    });
    const QString sql = "insert into " + table + " (" + names.join(", ") + ") values (" + values.join(", ") + ")";
    const auto insert = [&] {
        QSqlQuery query(db);
        if (!query.prepare(sql)) fail(query.lastError().databaseText());
        for (int i = 0; i < count; ++i) {
            const Row given = row(i);
            for (int column = 0; column < columns.size(); ++column) query.bindValue(column, bindable(given[column]));
            if (!query.exec()) fail(query.lastError().databaseText());
        }
    };
    transaction(insert, "begin");
}

void Database::each(const QString &sql, const Values &values, const std::function<void(const QSqlQuery &)> &use) {
    QSqlQuery query = execute(sql, values);
    while (query.next()) use(query);
    if (query.lastError().isValid()) fail(query.lastError().databaseText());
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

bool Database::hasTable(const QString &table) {
    return !row("select 1 from sqlite_master where type = 'table' and name = :name collate nocase", {{"name", table}})
                .isEmpty();
}

void Database::commit() {
    const qint64 next = number() + 1;
    command("pragma user_version = " + QString::number(next));
    command("commit");
    if (file == kept.file) see(next);
}

void Database::rollback() noexcept { QSqlQuery(db).exec("rollback"); }

void Database::fail(const QString &reason) const {
    QString sentence = reason;
    if (reason.contains("not a database")) sentence = "it is not a database";
    if (reason.contains("readonly")) sentence = "it is write-protected";
    if (reason.contains("unable to open")) sentence = "its folder is write-protected, or the disk is gone";
    const QString text = "The database %1 could not be used: %2.";
    if (reason.contains("is locked")) throw Locked(text.arg(file, "another program is writing to it"));
    if (reason.contains("disk is full")) throw Full(text.arg(file, "the disk is full"));
    throw Failure(text.arg(file, sentence));
}
