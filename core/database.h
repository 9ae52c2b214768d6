#pragma once

#include <QSqlDatabase>
#include <QVariant>
#include <functional>
#include <utility>

#include "core/failure.h"

class QSqlQuery;

using Row = QVariantList;
using Values = std::initializer_list<std::pair<const char *, QVariant>>;

// One connection to a database file, closed at the end of its scope. Nothing else speaks SQL to Qt.
//
//     Database db(w.DBName);
//     for (const Row &row : db.rows("select docID, docSubject from DocObj where docType = :type", {{"type", 3}})) ...
//
// Every failure is thrown as a Failure. A lock of another program is waited for, 5 seconds at most.
class Database {
public:
    // ReadOnly is for files that nobody writes: it can't undo what a killed program left half written.
    enum Mode { ReadWrite, ReadOnly, Create };
    explicit Database(const QString &file, Mode mode = ReadWrite);
    ~Database();
    Database(const Database &) = delete;
    Database &operator=(const Database &) = delete;

    int run(const QString &sql, const Values &values = {});          // the number of rows changed
    void insert(const QString &table, const QVariantList &columns);  // all columns, in the table's order
    void insertAll(const QString &table, int count, const std::function<Row(int)> &row);  // many, much faster
    QVector<Row> rows(const QString &sql, const Values &values = {});  // read whole, no statement stays open
    Row row(const QString &sql, const Values &values = {});            // the first one, or an empty one
    QVariant value(const QString &sql, const Values &values = {});     // its first column, or an invalid one
    void each(const QString &sql, const Values &values, const std::function<void(const QSqlQuery &)> &use);
    bool hasTable(const QString &table);

    // All of it or nothing. Other connections cannot write meanwhile: take identifiers and add tree items before.
    template <class Work>
    auto transaction(Work work) {
        run("begin immediate");
        struct Undo {
            Database *db;
            ~Undo() {
                if (db) db->rollback();
            }
        } undo{this};
        if constexpr (std::is_void_v<decltype(work())>) {
            work();
            run("commit");
            undo.db = nullptr;
        } else {
            auto result = work();
            run("commit");
            undo.db = nullptr;
            return result;
        }
    }

private:
    QSqlQuery execute(const QString &sql, const Values &values);
    [[noreturn]] void fail(const QString &reason) const;
    void rollback() noexcept;

    const QString file;
    QString connection;
    QSqlDatabase db;
};
