#include "core/spelling.h"

#include <archive.h>
#include <archive_entry.h>

#include <QFile>
#include <QProcess>
#include <QTextCodec>
#include <algorithm>
#include <hunspell.hxx>

#include "core/failure.h"
#include "core/paths.h"

namespace {

bool leavesItsFolder(const QString &name) {
    const QString path = QString(name).replace('\\', '/');
    return path.startsWith('/') || path.contains(':') || path.split('/').contains("..");
}

QByteArray contents(archive *tar) {
    QByteArray data, part(1 << 16, Qt::Uninitialized);
    la_ssize_t length;
    while ((length = archive_read_data(tar, part.data(), part.size())) > 0) data.append(part.constData(), length);
    if (length < 0) throw Failure("This dictionary is damaged: its archive can't be read to the end.");
    return data;
}

// Hunspell trusts its files, and damaged ones bring a program down or keep it busy for ever. A small program tries them
// first.
bool survives(const QString &affixes, const QString &words) {
    QProcess trial;
    trial.setStandardErrorFile(QProcess::nullDevice());
    trial.start(GetKavettaPath() + "Taskspell", {affixes, words});
    if (!trial.waitForStarted())
        throw Failure("The program \"Taskspell\" could not be started. Install Kavetta again.");
    return trial.waitForFinished(10'000) && trial.exitStatus() == QProcess::NormalExit && trial.exitCode() == 0;
}

}  // namespace

void unpackDictionary(const QString &archive, const QString &LangSpec, const QString &folder) {
    const std::unique_ptr<::archive, decltype(&archive_read_free)> tar(archive_read_new(), archive_read_free);
    archive_read_support_format_tar(tar.get());
    archive_read_support_filter_gzip(tar.get());
    archive_read_support_filter_bzip2(tar.get());

    // Nothing is written before the whole archive has been read and found good.
    QVector<std::pair<QString, QByteArray>> files;
    archive_entry *entry;
    qint64 unpacked = 0;
    int state = archive_read_open_filename(tar.get(), QFile::encodeName(archive).constData(), 1 << 16);
    while (state == ARCHIVE_OK || state == ARCHIVE_WARN) {
        state = archive_read_next_header(tar.get(), &entry);
        if (state != ARCHIVE_OK && state != ARCHIVE_WARN) break;
        QString name = QFile::decodeName(archive_entry_pathname(entry));
        const char *link = archive_entry_symlink(entry) ? archive_entry_symlink(entry) : archive_entry_hardlink(entry);
        for (const QString &path : {name, QFile::decodeName(link)})
            if (leavesItsFolder(path))
                throw Failure(
                    QString("This dictionary was not opened: its archive names a file outside its own folder, %1.")
                        .arg(path));
        // Whatever is passed over is unpacked, too. The largest dictionaries have some 20 MB.
        unpacked += qMax<qint64>(0, archive_entry_size(entry));
        if (unpacked > 200'000'000) throw Failure("This dictionary was not opened: it is far too large for one.");
        if (name.startsWith("./")) name.remove(0, 2);
        if (name == LangSpec + ".dic" || name == LangSpec + ".aff") files.append({name, contents(tar.get())});
    }
    if (state != ARCHIVE_EOF)
        throw Failure(
            "This object holds no dictionary: it must be a tar archive, as it is or packed with gzip or bzip2.");

    for (const char *ending : {".dic", ".aff"}) QFile::remove(folder + LangSpec + ending);  // of an earlier archive
    for (const auto &[name, data] : files) fillFile(folder + name, data);
}

SpellDictionary::SpellDictionary(const QString &folder, const QString &LangSpec) {
    const QString words = folder + LangSpec + ".dic", affixes = folder + LangSpec + ".aff";
    for (const QString &path : {words, affixes}) {  // Hunspell doesn't tell
        QFile file(path);
        if (!file.open(QFile::ReadOnly) || file.size() == 0) throw Failure(QString("%1 is missing.").arg(path));
    }
    const QByteArray affixFile = QFile::encodeName(affixes), wordFile = QFile::encodeName(words);
    if (!survives(affixes, words)) throw Failure(QString("The dictionary %1 is damaged.").arg(LangSpec));
    hunspell = std::make_unique<Hunspell>(affixFile.constData(), wordFile.constData());
    codec =
        QTextCodec::codecForName(QByteArray::fromStdString(hunspell->get_dict_encoding()).replace("microsoft-", ""));
    if (!codec) codec = QTextCodec::codecForName("ISO-8859-1");
}

SpellDictionary::~SpellDictionary() = default;

bool SpellDictionary::knows(const QString &word) const {
    if (std::none_of(word.begin(), word.end(), [](QChar c) { return c.isLetter(); })) return true;  // a comma, a number
    return codec->canEncode(word) && hunspell->spell(codec->fromUnicode(word).toStdString());
}

QStringList SpellDictionary::suggest(const QString &word) const {
    QStringList words;
    if (!codec->canEncode(word)) return words;
    for (const std::string &suggestion : hunspell->suggest(codec->fromUnicode(word).toStdString()))
        words << codec->toUnicode(suggestion.data(), int(suggestion.size()));
    return words;
}
