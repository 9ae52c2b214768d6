#include "transfer/merge_package.h"

#include <QFileInfo>

#include "core/package_file.h"
#include "core/paths.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "transfer/import_files.h"
#include "tree/objects.h"
#include "tree/tree.h"

std::optional<QString> PackageMngr::plainCopy(KavettaM &w, const QByteArray &package) {
    const QString file = CreateTempFile("_tmpKV_DBData_", "._kvpackage");
    if (Decrypt::DecryptData(w, package, Decrypt::OnFailure::Ask, file)) return file;
    QFile::remove(file);
    return {};
}

std::optional<QString> PackageMngr::PreparePackageForMerge(KavettaM &w, const QString &file) {
    QByteArray package;
    LongWork(w).run([&] { package = readWholeFile(file); });
    return plainCopy(w, package);
}

bool PackageMngr::MergePackage(KavettaM &w, const QString &PackageDB) {
    if (w.RecvMailStatTimer.isActive()) return message(w, 3091), false;
    const PausedTimers pause(w);
    QSet<int> types;
    try {
        QVector<TreeRow> merged;
        const auto size = [](const QString &file) { return double(QFileInfo(file).size()); };
        const double before = size(w.DBName);
        LongWork(w).run([&] { merged = copyFromPackage(w.DBName, PackageDB); },
                        [&] { return qBound(0.0, (size(w.DBName) - before) / (size(PackageDB) + 1), 1.0); });
        for (const TreeRow &row : merged) types << row.type.toInt();
        showNew(w, merged);
    } catch (const Failure &failure) {
        messageHtml(w, GetMsgHTML(3101) + "<br><br>" + failure.html);
        return false;
    }
    fillAgain(w, types);
    return true;
}
