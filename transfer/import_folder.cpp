// Brings a folder of the disk into the database: each folder as one of the tree, each file as an object of its kind
#include <QApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QScopeGuard>
#include <QScopedValueRollback>
#include <filesystem>

#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/saver.h"
#include "transfer/import_files.h"
#include "tree/place.h"
#include "tree/stored_tree.h"
#include "tree/tree.h"

namespace {

struct Folder {
    QString path;
    int parent;  // its place in the list; -1 for the first
    QStringList files;
};

// What the user must know before he deletes the folder on the disk
struct Result {
    int folder = -1;  // the first one in the tree
    int objects = 0;
    QStringList unreadable, tooLarge, leadingOut, waiting;  // those that wait for their turn, while it goes on
};

// Each folder stands before those in it, all in the order in which people number them: the disk keeps none, and the
// songs of an album would play in a mess. Links to folders are not followed, nor those out of the whole folder: in one
// that somebody sent, they can lead to any file of the user's. What is no ordinary file, such as a pipe, would never
// end when read.
void addFolders(const QString &path, int parent, QVector<Folder> &folders, Result &result) {
    std::error_code error;
    std::filesystem::directory_iterator entry(QFile::encodeName(path).toStdString(), error);
    if (error) {
        result.unreadable << path;
        return;
    }
    const int place = folders.size();
    folders << Folder{path, parent, {}};
    const QDir whole(QFileInfo(folders.first().path).canonicalFilePath());
    QStringList below;
    for (; entry != std::filesystem::directory_iterator(); entry.increment(error)) {
        const QString name = QFile::decodeName(entry->path().filename().c_str());
        const QFileInfo file(QDir(path).filePath(name));
        if (file.isSymLink() && whole.relativeFilePath(file.canonicalFilePath()).startsWith("../"))
            result.leadingOut << file.filePath();
        else if (file.isFile())
            folders[place].files << name;
        else if (file.isDir() && !file.isSymLink())
            below << file.filePath();
        else if (!file.exists() && !file.isSymLink())
            result.unreadable << file.filePath();  // Qt can't open names that are no UTF-8, and passes over them
    }
    std::sort(folders[place].files.begin(), folders[place].files.end(), goesBefore);
    std::sort(below.begin(), below.end(), goesBefore);
    for (const QString &next : below) addFolders(next, place, folders, result);
}

struct Filter {
    explicit Filter(const ImportRules &rules)
        : needsExtension(rules.needsExtension),
          largest(qMin(qint64(rules.megabytes) * 1024 * 1024, largestFile)),
          excluded(rules.excluded) {
        excluded.removeAll({});
    }
    bool passes(const QString &name) const {
        if (needsExtension && !name.contains('.')) return false;
        for (const QString &word : excluded)
            if (name.contains(word, Qt::CaseInsensitive)) return false;
        return true;
    }

    const bool needsExtension;
    const qint64 largest;
    QStringList excluded;
};

// The window redraws and background programs report, but nobody clicks into a tree that is half built.
void keepAlive() { QApplication::processEvents(QEventLoop::ExcludeUserInputEvents); }

// It stands in the tree alone.
Object newFolder(KavettaM &w, int parent, const QString &name) {
    Object folder;
    w.Saves->waitUntilFree();
    Database db(w.DBName);
    db.transaction([&] {
        folder = {SetIDToUse(db), parent, Entry::Document, name};
        journal(db, folder);
    });
    return folder;
}

// Tree items are looked up anew each time: mails that arrive meanwhile rebuild the tree.
void importFolders(KavettaM &w, QVector<Folder> folders, int target, const Filter &filter, Result &result) {
    for (Folder &folder : folders) {
        QStringList files;
        for (const QString &name : qAsConst(folder.files)) {
            const QString file = QDir(folder.path).filePath(name);
            if (filter.passes(name)) (QFileInfo(file).size() > filter.largest ? result.tooLarge : files) << file;
        }
        folder.files = files;
        result.waiting += files;
    }
    QVector<int> ids;
    for (const Folder &folder : qAsConst(folders)) {
        const int parent = folder.parent < 0 ? target : ids[folder.parent];
        const Object object = newFolder(w, parent, '/' + QFileInfo(folder.path).fileName());
        const int DBID = object.id;
        ids << DBID;
        result.folder = ids.first();
        QTreeWidgetItem *item = showNew(w, object, "_folder.png");
        item->setData(0, SourceFolderRole, folder.path);
        ++result.objects;
        const int together = 20;  // share the time that the disk takes for a commit, and the window still answers
        for (int next = 0; next < folder.files.size(); next += together) {
            const QStringList some = folder.files.mid(next, together);
            const auto done = [&](const QStringList &left) {
                result.objects += some.size() - left.size();
                result.waiting.erase(result.waiting.begin(), result.waiting.begin() + some.size());
            };
            try {
                w.ImportFiles(some, false, false, DBID);
                done({});
            } catch (const Refused &refused) {
                done(refused.files);
                result.unreadable += refused.files;
            } catch (const Failure &failure) {
                done(failure.files);
                result.waiting = failure.files + result.waiting;
                throw;
            }
            w.KVGui.pbarKavetta->setValue(result.objects);
            keepAlive();
        }
    }
}

}  // namespace

ImportRules readImportRules(Database &db) {
    const Row row = db.row("select * from ImportSettings");
    if (row.isEmpty()) return {};
    return {row["NotWithoutFileExtension"] == "Y", row["MaxSize"].toInt(), row["ExclusionList"].toString().split(';')};
}

void importWholeFolder(KavettaM &w, const QString &path, int parent) {
    QVector<Folder> folders;
    Result result;
    addFolders(path, -1, folders, result);
    ImportRules all;
    all.megabytes = std::numeric_limits<int>::max();
    const QScopedValueRollback<bool> running(w.flgImportDirIsRunning, true);
    importFolders(w, folders, parent, Filter(all), result);
}

void KavettaM::on_actionImportDirectoryStructure_triggered(bool) {
    if (flgImportDirIsRunning || !databaseIsOpen(*this)) return;
    const QString source =
        QFileDialog::getExistingDirectory(this, GetMsgText(3107), firstFolder(LastUsedImportDir),
                                          QFileDialog::ShowDirsOnly | QFileDialog::DontUseNativeDialog);
    if (source.isEmpty() || !ask(*this, 2951)) return;

    const ImportRules rules = [&] {
        Database db(DBName);
        return readImportRules(db);
    }();
    QElapsedTimer time;
    time.start();
    QVector<Folder> folders;
    Result result;
    addFolders(source, -1, folders, result);
    int all = 0;
    for (const Folder &folder : folders) all += 1 + folder.files.size();

    QString stopped;
    {
        const int target = markedPlace(*this);
        const PausedTimers paused(*this);
        if (PreviewMode) TogglePreviewMode();
        KVTree::SaveTreeWidget(*this);
        const auto restore = qScopeGuard([this] {
            flgImportDirIsRunning = false;
            KVGui.pbarKavetta->hide();
            on_xbtnViewAll_clicked();
        });
        flgImportDirIsRunning = true;
        KVGui.pbarKavetta->setRange(0, all);
        KVGui.pbarKavetta->show();
        on_xbtnView6_clicked();
        keepAlive();
        try {
            importFolders(*this, folders, target, Filter(rules), result);
        } catch (const Failure &failure) {
            stopped =
                GetMsgHTML(3515).replace("_Count_", QString::number(result.objects)).replace("_Reason_", failure.html);
        }
        try {
            if (stopped.isEmpty()) KVTree::SaveTreeWidget(*this);
        } catch (const Failure &) {  // it is saved soon, as after each change
        }
    }
    // The user stays in the place that he chose: the next folder goes beside this one.
    if (QTreeWidgetItem *folder = KVTree::TreeViewNodeSearchByID(*this, result.folder); folder && folder->parent()) {
        KVGui.tvKavetta->goTo(folder->parent());
        folder->parent()->setExpanded(true);
        KVGui.tvKavetta->scrollToItem(folder);
    }
    QString seconds = QString::number(time.elapsed() / 1000.0, 'g', 12);
    if (!seconds.contains('.')) seconds += ".0";
    const QString imported = "Imported: " + QString::number(result.objects) + " objects in " + seconds +
                             " seconds, successfully into your Kavetta DB.";
    messageHtml(*this,
                (stopped.isEmpty() ? imported : stopped) + aboutFiles(GetMsgHTML(3514), result.waiting) +
                    aboutFiles("Left out, because they could not be read:", result.unreadable) +
                    aboutFiles("Left out, because these links lead out of the folder:", result.leadingOut) +
                    aboutFiles("Left out, because they are larger than the import settings allow:", result.tooLarge));
}
