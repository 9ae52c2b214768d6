#include "core/maintenance.h"

#include <QFile>

#include "core/paths.h"
#include "core/schema.h"

namespace {

// Where SQLite puts its temporary files. It holds for all connections of the program, so it ends with its scope.
class SQLiteFolder {
public:
    SQLiteFolder(Database &db, QString folder) : db(db) {
        db.command("pragma temp_store_directory = '" + folder.replace('\'', "''") + "'");
    }
    ~SQLiteFolder() {
        try {
            db.command("pragma temp_store_directory = ''");
        } catch (const Failure &) {  // then it stays
        }
    }

private:
    Database &db;
};

}  // namespace

void DB::OptimizeDB(const QString &file, const QString &temporaryFolder) {
    Database db(file);
    {
        db.command("pragma temp_store = 1");
        const SQLiteFolder folder(db, temporaryFolder);
        db.command("pragma page_size = 16384");
        db.command("vacuum");
    }
    db.transaction([&] {
        dropIndexes(db);
        createIndexes(db);
    });
    db.run("analyze");
}

QString DB::MakeDBDist(const QString &file) {
    const QString target = file + "_dist";
    const auto make = [&](QFile &temporary) {
        // Not a copy of the file: a mail program may be writing to it.
        Database(file).command("vacuum into :copy", {{"copy", temporary.fileName()}});
        Database copy(temporary.fileName());
        copy.command("pragma secure_delete = on");  // or the file would still hold what is deleted
        copy.run("delete from MailAccounts");
        for (const char *own : {"KVEncryption", "UnsavedText", "MsgIDs"})
            if (copy.hasTable(own)) copy.run(QString("delete from ") + own);
        copy.run("update msgStatus set SendMail = '', ReceiveMail = ''");  // which name an account, too
        copy.run("update Kavetta set DBName=:DBName", {{"DBName", target}});
    };
    makeFile(target, make, Existing::Replace, file);
    return target;
}
