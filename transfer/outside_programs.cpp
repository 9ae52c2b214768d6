// Objects opened in the programs that they were made with
#include "transfer/outside_programs.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QFile>
#include <QProcess>
#include <QRegularExpression>

#include "core/database.h"
#include "core/formats.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/paths.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "transfer/watched_folder.h"
#include "tree/objects.h"
#include "tree/tree.h"

#ifdef Q_OS_UNIX
#include <unistd.h>
#endif

namespace {

const QString none = "_none_";

struct Stored {
    QString name, source, format;
    QByteArray data;
};

QString exportName(int DBID, const QString &mark, const QString &treeText, const QString &extension) {
    static const QRegularExpression blanks("[\\s[:cntrl:]]");
    const QString name = QString("_tmpKV_%1%2_").arg(mark).arg(DBID) + treeText;
    return fileName(name, extension).replace(blanks, "_");
}

bool holds(const QString &path, const QByteArray &data) {
    QFile file(path);
    return file.size() == data.size() && file.open(QFile::ReadOnly) && file.readAll() == data;
}

#ifdef Q_OS_WIN
const QString desktopOpener = "explorer";
#elif defined(Q_OS_MACOS)
const QString desktopOpener = "/usr/bin/open";
#else
const QString desktopOpener = "/usr/bin/xdg-open";
#endif

struct Outside : QProcess {
#ifdef Q_OS_UNIX
    void setupChildProcess() override { setsid(); }  // it stays when Kavetta ends, and the terminal
#endif
};

// What the desktop opens may have no program, which its opener finds out while it runs.
void start(KavettaM &w, const QString &program, const QString &argument, const QString &refusal = {}) {
    auto *process = new Outside;  // the window would take it along
    process->setWorkingDirectory(GetKavettaPath());
    process->setProcessChannelMode(QProcess::ForwardedChannels);
    process->setInputChannelMode(QProcess::ForwardedInputChannel);
    const auto finished = qOverload<int, QProcess::ExitStatus>(&QProcess::finished);
    QObject::connect(process, finished, process, &QObject::deleteLater);
    if (program == "/usr/bin/xdg-open") {
        const QDeadlineTimer looking(10000);  // what ends later has been seen
        QObject::connect(process, finished, &w, [=, &w, whenDone = WhenDone(w)](int result) {
            enum { NoProgram = 3, Failed = 4 };
            if ((result == NoProgram || result == Failed) && !looking.hasExpired())
                whenDone([&] { messageHtml(w, refusal); });
        });
    }
    process->start(program, {argument});
    if (process->waitForStarted()) return;
    delete process;
    throw Failure(QString("The program %1 could not be started. The settings page of the environment lists the "
                          "programs that open your files.")
                      .arg(program));
}

QString nobodyOpens(const QString &name) { return GetMsgHTML(4703).replace("_Name_", name.toHtmlEscaped()); }

const QVector<Opens::Types> outside = {Entry::DatabaseFile, Entry::AnyFile, {200, 399}, {600, 699}};
const Opens files(outside, [](KavettaM &w, int DBID) { w.ShowOrPlayData(Entry::AnyFile, DBID); });

}  // namespace

bool opensOutside(int type) {
    return std::any_of(outside.begin(), outside.end(),
                       [&](const Opens::Types &types) { return type >= types.first && type <= types.last; });
}

QStringList defaultPrograms() {
    const QString extensions =
        ".7zip .7zp .aac .bmp .c .cfg .css .csv .dat .db .doc .docm .docx .gz .gzip .htm .html .ics .jpg .log .mov "
        ".mp3 .mp4 .odf .odp .ods .odt .oga .ogg .ogv .pdf .png .ppt .pptm .pptx .rar .rtf .tar .tif .tgz .txt .vcf "
        ".vcs .vsd .vsdm .vsdx .wav .wri .xlm .xls .xlsm .xlsx .xml .Z .zip";
    QStringList programs;
    for (const QString &extension : extensions.split(' ')) programs << extension + " -> " + desktopOpener;
    return programs;
}

QStringList listedPrograms(Database &db) {
    const Row row = db.row("select OSAppFileExtRelation from OSEnv");
    if (row.isEmpty()) return defaultPrograms();
    QStringList programs;
    for (const QString &relation : row[0].toString().split(';', Qt::SkipEmptyParts))
        if (const int comma = relation.indexOf(','); comma >= 0)
            programs << relation.left(comma) + " -> " + relation.mid(comma + 1);
    return programs;
}

void KavettaM::ShowOrPlayData(int tviType, int DBID) {
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(*this, DBID);
    if (!item || !databaseIsOpen(*this)) return;
    KVGui.tvKavetta->goTo(item);

    const Kind &kind = kindOf(tviType);
    if (kind.data.isEmpty() || !saveFirst(*this, {DBID})) return;  // a document or an email is no file
    const QString sql = QString("select %1 as name, %2 as source, %3 as format, %4 as data from %5 where %6=:DBID")
                            .arg(kind.names.first(), kind.original, kind.format, kind.data, kind.table, kind.key);
    const QString shown = item->text(0);  // the user may be asked for a password, and the tree change meanwhile
    Row row;
    LongWork(*this).run([&] { row = Database(DBName).row(sql, {{"DBID", DBID}}); });
    if (row.isEmpty()) return;
    const bool encrypted = Encrypt::isEncrypted(row["data"].toByteArray());
    const auto plain = Decrypt::DecryptData(*this, row["data"].toByteArray());
    if (!plain) return;
    const Stored object = {row["name"].toString(), row["source"].toString(), row["format"].toString(), *plain};
    const bool isDatabase = object.format == "kavetta/db,db,0,0";

    // A program may have the file open already, so it is left alone while it holds the same.
    const QString mark = encrypted ? "Encrypt_" : isDatabase ? "DBData_" : "";
    const QString name = exportName(DBID, mark, shown, fileEnding(object.format, object.source, object.name)),
                  path = mark.isEmpty() ? pathForOthers(*this, DBID, name) : tmpDir() + name;
    LongWork(*this).run([&] {
        if (holds(path, object.data)) return;
        if (encrypted || isDatabase) QFile::remove(path);
        makeFile(
            path, [&](QFile &temporary) { fillFile(temporary, object.data); }, Existing::Replace);
    });
    if (isDatabase) {
        messageHtml(*this,
                    "This opens a copy of the stored database, and what you change in it is not kept. To work with "
                    "the database, save it as a file first and open that.");
        return start(*this, GetKavettaPath() + "Kavetta", path);
    }
    if (encrypted)
        QFile::setPermissions(path, QFile::ReadOwner);  // changes would not come back, so the other program says so
    else
        watchExport(*this, path, DBID);
    // By the name that the program gets: what others call "Bill.pdf" may have another ending there, and run.
    StartExtApp(DetectAppToStart(path, {}, {}).first, path, DBID);
}

// The program and the extension that it was found by: that of the name, of the imported file or of the format
std::pair<QString, QString> KavettaM::DetectAppToStart(const QString &binDisplayName, const QString &binOrgFileName,
                                                       const QString &binFormatType) {
    QStringList candidates;
    for (const QString &name : {binDisplayName, binOrgFileName})
        if (name.contains('.')) candidates << name.section('.', -1);
    candidates << (binFormatType.contains(',') ? binFormatType.section(',', 1, 1) : binFormatType.section('_', 1, 1));
    Database db(DBName);
    const QStringList programs = ForeignPrograms ? defaultPrograms() : listedPrograms(db);
    for (const QString &candidate : candidates) {
        const QString extension = '.' + candidate.toLower().trimmed();
        for (int i = programs.size() - 1; i >= 0; --i)  // the last one holds
            if (programs[i].section(" -> ", 0, 0) == extension) return {programs[i].section(" -> ", 1), extension};
    }
    return {none, none};
}

void KavettaM::StartExtApp(const QString &ExtApp, const QString &tmpFile, int DBID) {
    if (ExtApp != none) {
        const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(*this, DBID);
        return start(*this, ExtApp, tmpFile, nobodyOpens(item ? item->text(0) : tmpFile) + GetMsgHTML(4704));
    }
    message(*this, 3132);
    KVGui.tabMainR->show();
    KVGui.tabMainR->setCurrentIndex(tabSetup);
    KVGui.stabSetup->setCurrentWidget(KVGui.stabSetupOSEnv);
}

void KavettaM::StartExtLink(const QString &ExtLink) {
    start(*this, desktopOpener, ExtLink, nobodyOpens(QUrl(ExtLink).fileName()));
}
