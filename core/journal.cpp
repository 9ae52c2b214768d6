#include "core/journal.h"

#include <QDataStream>
#include <QFile>
#include <QFileInfo>
#include <QtEndian>

#include "core/failure.h"
#ifdef Q_OS_UNIX
#include <fcntl.h>
#endif

namespace {

const QByteArray magic = QByteArray::fromHex("d9d505f920a163d7");

QString destroys(const QString &journal) {
    return "\"" + journal + "\" belongs to another database and would destroy this one. Move it to another folder.";
}

// How often the file was changed
quint32 changesIn(const QByteArray &firstPage) {
    return qFromBigEndian<quint32>(firstPage.leftJustified(28).constData() + 24);
}
quint32 pagesIn(const QByteArray &firstPage) {
    return qFromBigEndian<quint32>(firstPage.leftJustified(32).constData() + 28);
}

// Whether the pages in the journal were those of this file. It has parts, each with the number of its pages in front.
bool fits(QFile &journal, QFile &database) {
    const QByteArray firstPage = database.read(32);
    const quint32 changes = changesIn(firstPage);
    quint32 pagesBefore = 0, pageSize = 0;
    for (qint64 part = 0; journal.seek(part) && journal.read(magic.size()) == magic;) {
        QDataStream header(&journal);
        quint32 count, nonce, sectorSize;
        header >> count >> nonce >> pagesBefore >> sectorSize >> pageSize;
        const bool isRefused = pageSize < 512 || pageSize > 65536 || sectorSize < 32 || sectorSize > 65536;
        if (header.status() != QDataStream::Ok || isRefused) return true;  // SQLite doesn't take it either
        const qint64 start = part + sectorSize, size = 4 + pageSize + 4;
        count = quint32(qBound<qint64>(0, (journal.size() - start) / size, count));
        for (quint32 i = 0; i < count && journal.seek(start + i * size); ++i) {
            quint32 number = 0;
            header >> number;
            if (number != 1) continue;
            return changes - changesIn(journal.read(28)) <= 1;  // one when all was written
        }
        part = (start + count * size + sectorSize - 1) / sectorSize * sectorSize;
    }
    // Who hasn't come to the first page yet may have made the file larger, but the page still tells its size before.
    return !pageSize || database.size() == qint64(pagesBefore) * pageSize ||
           (pagesBefore > 0 && pagesBefore == pagesIn(firstPage));
}

// SQLite takes the pages of such a log into any database, also into one that keeps none.
void leaveLogOfAnother(const QFileInfo &database) {
    const QString log = database.filePath() + "-wal", aside = database.path() + "/." + database.fileName() + ".wal";
    const char keepsLog = 2;
    QFile file(database.filePath());
    if (!file.open(QFile::ReadOnly) || file.read(20).endsWith(keepsLog)) return;
    QFile::remove(aside);  // nobody has asked for it since the last start
    if (QFile::exists(log) && !QFile::rename(log, aside)) throw Failure(destroys(log));
}

}  // namespace

QString refusalOf(const QString &journal) {
    const QFileInfo entry(journal);
    if (entry.isSymLink() || (entry.exists() && !entry.isFile()))
        return "\"" + journal + "\" beside it is no plain file. Remove that first";
    QFile file(journal);
    const bool namesAnother = file.size() > magic.size() && file.open(QFile::ReadOnly) &&
                              file.seek(file.size() - magic.size()) && file.readAll() == magic;
    return namesAnother ? "\"" + journal + "\" beside it would delete another file of yours" : QString();
}

void leaveJournalOfAnother(const QString &database) {
    const QFileInfo real(QFileInfo(database).canonicalFilePath());
    leaveLogOfAnother(real);
#ifdef Q_OS_UNIX
    const QString aside = real.path() + "/." + real.fileName() + ".journal";
    QFile file(database), journal(real.filePath() + "-journal");
    if (journal.size() == 0) return void(QFile::remove(aside));  // nobody has asked for it since the last start
    if (!file.open(QFile::ReadWrite) || !journal.open(QFile::ReadOnly | QFile::Unbuffered)) return;
    // What SQLite locks before it writes. Another program may be at work, and then the journal is its own.
    struct flock all = {};
    all.l_type = F_WRLCK;
    all.l_whence = SEEK_SET;
    all.l_start = 0x40000000;
    all.l_len = 512;
    if (fcntl(file.handle(), F_SETLK, &all) != 0 || fits(journal, file)) return;
    QFile::remove(aside);
    if (!journal.rename(aside)) throw Failure(destroys(journal.fileName()));
#endif
}
