#pragma once

#include <QSqlDatabase>
#include <QStringList>
#include <QVariant>
#include <QVector>
#include <functional>
#include <utility>

#include "core/failure.h"

class QSqlError;
class QSqlQuery;

// The values of a row, which are read by the names of their columns: row["docSubject"]. Of an empty row each is
// invalid.
class Row : public QVariantList {
public:
    using QVariantList::QVariantList;
    using QVariantList::operator[];
    QVariant operator[](const QString &column) const;
    QVariant operator[](const char *column) const { return (*this)[QString(column)]; }

private:
    friend class Database;
    QStringList columns;
};

// The one row of the table Kavetta says this while a program has the file open, and the file's path otherwise.
inline const QString openMarker = "__KV_DB_Is_Open__";
constexpr qint64 largestFile = 980123456;              // that a database takes
using Values = QVector<std::pair<QString, QVariant>>;  // by the names of columns or parameters

// One connection to a database file, closed at the end of its scope. Nothing else speaks SQL to Qt.
//
//     Database db(w.DBName);
//     for (const Row &row : db.rows("select docID, docSubject from DocObj where docType = :type", {{"type", 3}})) ...
//
// Every failure is thrown as a Failure. While another program has locked the file, a command waits.
class Database {
public:
    struct Locked : Failure {  // for longer than anybody waits
        using Failure::Failure;
    };
    static inline int patience = 15'000;              // milliseconds
    static inline std::function<void()> showWaiting;  // to the user, at once; in the window's thread
    struct Full : Failure {                           // is the disk
        using Failure::Failure;
    };
    // ReadOnly is for files that nobody writes: it can't undo what a killed program left half written.
    // GivesWay is for what can as well be written later. It waits for other programs 0.1 seconds at most, lets them
    // read until it commits, and fails as Locked as soon as another connection of this program wants to write.
    enum Mode { ReadWrite, ReadOnly, Create, GivesWay };
    explicit Database(const QString &file, Mode mode = ReadWrite);

    // The file that the user works in; empty for none. When another one takes its place (a synchronization, a restored
    // backup), no connection gets to it: it would be given the old tree and old texts. It is told by its number, which
    // every change raises by one, whichever program makes it, and which begins somewhere else in each session.
    static void keepTo(const QString &file);
    ~Database();
    const QString file;
    bool isChanging() const { return inTransaction; }  // then nobody else sees what this connection sees
    Database(const Database &) = delete;
    Database &operator=(const Database &) = delete;

    // In its scope, connections that give way don't write.
    class ComesFirst {
    public:
        explicit ComesFirst(bool does = true);
        ~ComesFirst();

    private:
        const int count;
    };
    // Whether nobody else keeps others from writing there, or from reading. Writes nothing, and never throws.
    static bool isFree(const QString &file);
    static bool canBeRead(const QString &file);

    // Comes first with a file that may be somebody else's, whatever is done with it. Throws when it holds anything but
    // plain tables and indexes: views, triggers and rules are programs, which run when it is read or written.
    void distrust();
    // Whether its tables have an end and its indexes tell the truth. It takes a second for some gigabytes.
    static bool isWhole(const QString &file);

    int run(const QString &sql, const Values &values = {});       // the number of rows changed
    void command(const QString &sql, const Values &values = {});  // pragma, vacuum, attach: in no transaction
    // The rows whose key has that value. Gives their number.
    int update(const QString &table, const std::pair<QString, QVariant> &key, const Values &columns);
    // A new row. Columns that are not named are filled with an empty text, 0 or no bytes, as their type is.
    void insert(const QString &table, const Values &columns);
    // Many rows, much faster: each gives its values in the order of the names.
    void insertAll(const QString &table, const QStringList &columns, int count, const std::function<Row(int)> &row);
    QVector<Row> rows(const QString &sql, const Values &values = {});  // read whole, no statement stays open
    Row row(const QString &sql, const Values &values = {});            // the first one, or an empty one
    QVariant value(const QString &sql, const Values &values = {});     // its first column, or an invalid one
    // The first bytes of a large value, without reading the others from the disk. None when there is no such value.
    QByteArray beginning(const char *table, const char *column, qint64 rowid, int size);
    // One after the other, for large tables. Those that are read hundreds of thousands of times go by position.
    void each(const QString &sql, const Values &values, const std::function<void(const QSqlQuery &)> &use);
    bool hasTable(const QString &table);

    struct Column {
        QString name;
        QString inSQL;  // quoted: a file can come from somebody who calls his columns anything
        QString empty;  // what stands there when nothing was given: '', 0 or x''
        bool is(const QString &other) const { return name.compare(other, Qt::CaseInsensitive) == 0; }
    };
    QVector<Column> columns(const QString &table, const QString &schema = {});  // none when there is no such table

    // All of it or nothing; one inside another belongs to the outer one. Other connections cannot write meanwhile.
    template <class Work>
    auto transaction(Work work, const char *begin = "begin immediate") {
        if (inTransaction) return work();
        Transaction all(*this, begin);
        if constexpr (std::is_void_v<decltype(work())>) {
            work();
            all.commit();
        } else {
            auto result = work();
            all.commit();
            return result;
        }
    }

private:
    class Transaction {
    public:
        Transaction(Database &db, const char *begin);
        ~Transaction();
        void commit();

    private:
        const ComesFirst first;
        Database &db;
        bool isDone = false;
    };
    QSqlQuery execute(const QString &sql, const Values &values);
    QString unusable(const QString &reason) const;
    [[noreturn]] void fail(const QSqlError &error) const;
    qint64 number();  // throws when another file has taken the place of the kept one
    void close();

    const Mode mode;
    QString connection;
    QSqlDatabase db;
    bool inTransaction = false;
};
