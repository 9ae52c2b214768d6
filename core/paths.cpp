#include "core/paths.h"

#include <QDir>
#include <QTemporaryDir>
#include <QTemporaryFile>
#include <filesystem>
#ifdef Q_OS_UNIX
#include <sys/stat.h>
#include <unistd.h>
#endif

#include "core/failure.h"
#include "core/runs.h"

namespace {

QString newestFolder, outermostFolder;

QString withOneSeparator(QString folder) {
    while (folder.endsWith('/') || folder.endsWith(QDir::separator())) folder.chop(1);
    return folder + QDir::separator();
}

}  // namespace

QString GetKavettaPath() { return withOneSeparator(QDir::toNativeSeparators(QDir::currentPath())); }

bool isSame(const QString &path, const QString &other) {
    std::error_code none;
    return std::filesystem::equivalent(path.toStdU16String(), other.toStdU16String(), none);
}

QString tmpDir() {
    return newestFolder.isEmpty() ? withOneSeparator(QDir::toNativeSeparators(QDir::tempPath())) : newestFolder;
}

QString CreateTempDir() {
    QTemporaryDir folder(tmpDir() + "_kvtmpXXXXXX");
    if (!folder.isValid())
        throw Failure(QString("No temporary folder could be made in %1: %2.").arg(tmpDir(), folder.errorString()));
    folder.setAutoRemove(false);
    newestFolder = withOneSeparator(QDir::toNativeSeparators(folder.path()));
    if (outermostFolder.isEmpty()) {
        outermostFolder = newestFolder;
        beginRun(newestFolder);
    }
    return newestFolder;
}

void RemoveTempDir() {
    if (outermostFolder.isEmpty()) return;
    removeFolderOfRun(outermostFolder);
    endRun();
    newestFolder.clear();
    outermostFolder.clear();
}

bool isTempDir(const QString &folder) { return QDir::fromNativeSeparators(folder).contains("/_kvtmp"); }

QString CreateTempFile(const QString &FilePrefix, const QString &FileExt) {
    QTemporaryFile file(tmpDir() + FilePrefix + "XXXXXX" + FileExt);
    file.setAutoRemove(false);
    if (!file.open())
        throw Failure(QString("No temporary file could be made in %1: %2.").arg(tmpDir(), file.errorString()));
    return file.fileName();
}

bool isOwnTemporary(const QString &fileName) {
    for (const char *part :
         {"_tmpkv_dbdata_", "_tmpkv_languagepack_", "_tmpkv_encrypt", "_tmpkv_nowplaying_", "_tmpkv_downloading_"})
        if (fileName.contains(part, Qt::CaseInsensitive)) return true;
    return false;
}

// Whether the open file still has its name
static bool isInPlace(const QFile &file) {
#ifdef Q_OS_UNIX
    struct stat open, named;
    return fstat(file.handle(), &open) == 0 && lstat(QFile::encodeName(file.fileName()), &named) == 0 &&
           open.st_dev == named.st_dev && open.st_ino == named.st_ino;
#else
    return file.exists();
#endif
}

void makeFile(const QString &target, const std::function<void(QFile &temporary)> &make, Existing existing,
              const QString &withPermissionsOf) {
    const QFileInfo old(target);
    const auto fail = [&](const QString &reason) {
        throw Failure(QString("%1 could not be written: %2.").arg(target, reason));
    };
    const auto refuseExisting = [&] {
        if (existing == Existing::Refuse && (old.exists() || old.isSymLink())) fail("there is such a file already");
    };
    refuseExisting();
    QTemporaryFile temporary(old.absolutePath() + "/_tmpKV_XXXXXX");
    if (!temporary.open()) fail(temporary.errorString());
    const QString name = temporary.fileName();
    try {
        make(temporary);
    } catch (const Failure &failure) {
        throw Failure(QString::fromUtf8(failure.what()).replace(name, target));
    }
#ifdef Q_OS_UNIX
    if (fsync(temporary.handle()) != 0) fail("the disk did not take it");
#endif
    const QFileInfo like(withPermissionsOf.isEmpty() ? target : withPermissionsOf);
    if (existing == Existing::Replace && like.exists()) temporary.setPermissions(like.permissions());
    if (!isInPlace(temporary)) fail("somebody else has put another file in its place");
    if (existing == Existing::Replace) {
        std::error_code error;
        std::filesystem::rename(name.toStdU16String(), target.toStdU16String(), error);
        if (error) fail(QString::fromStdString(error.message()));
    } else {
        QFile whole(name);
        if (!whole.rename(target)) fail(whole.errorString());
    }
}

void fillFile(QFile &file, const QByteArray &contents) {
    const qint64 written = file.isOpen() ? file.write(contents) : -1;
    if (written == contents.size() && file.flush()) return;
    const QString reason = written < 0 || written == contents.size() ? file.errorString() : "the disk is full";
    throw Failure(QString("%1 could not be written: %2.").arg(file.fileName(), reason));
}

void fillFile(const QString &name, const QByteArray &contents) {
    QFile file(name);
    file.open(QFile::WriteOnly);
    fillFile(file, contents);
}

void writeFile(const QString &target, const QByteArray &contents, Existing existing) {
    const auto write = [&](QFile &temporary) {
        fillFile(temporary, contents);
#ifdef Q_OS_UNIX
        const mode_t closed = umask(0);
        umask(closed);
        fchmod(temporary.handle(), 0666 & ~closed);
#endif
    };
    makeFile(target, write, existing);
}
