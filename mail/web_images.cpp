// The pictures of a mail that lie on web servers, fetched only when the user asks for them
#include <QEventLoop>
#include <QTemporaryDir>
#include <QTimer>

#include "core/formats.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/objects.h"
#include "core/paths.h"
#include "core/pictures.h"
#include "encryption/encryption.h"
#include "mail/body.h"
#include "mail/mail_pages.h"
#include "mail/mails.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "transfer/downloads.h"
#include "tree/tree.h"

// Gives what came and is a picture, by address. The window waits for it, a minute at most.
static QHash<QString, QByteArray> fetch(KavettaM &w, const QStringList &addresses) {
    const int largest = 20 << 20, mostOfAll = 10 * largest, atOnce = 8;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("KAVETTA_LARGEST", QString::number(largest));
    environment.insert("KAVETTA_PATIENCE", "15000");
    environment.insert("KAVETTA_OUTSIDE", "1");  // an answer would send the mail's writer what his own eyes can't see
    const QTemporaryDir folder(tmpDir() + "_tmpKV_Pictures");
    QHash<QString, QByteArray> pictures;
    QEventLoop loop;
    int arrived = 0, asked = 0, missing = addresses.size();
    QProgressBar *progress = w.KVGui.pbarKavetta;
    progress->setRange(0, missing);
    progress->setValue(0);
    progress->show();
    const std::function<void()> askNext = [&] {
        if (asked == addresses.size()) return;
        const QString address = addresses[asked++], name = folder.filePath(QString::number(asked) + " %1");
        auto *program = new QProcess(&loop);
        QObject::connect(program, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), &loop, [&, address, name] {
            QFile file(name.arg("Downloaded"));
            const QByteArray data = file.open(QFile::ReadOnly) ? file.read(mostOfAll - arrived) : QByteArray();
            file.remove();
            arrived += data.size();
            if (!roomFor(data).isNull()) pictures[address] = data;
            progress->setValue(addresses.size() - --missing);
            missing == 0 ? loop.quit() : askNext();
        });
        startAsking(*program, "Taskfetch", {"-", name.arg("Downloading")}, QUrl(address).toEncoded(), environment);
    };
    for (int i = 0; i < atOnce; ++i) askNext();
    QTimer::singleShot(60000, &loop, &QEventLoop::quit);
    if (missing > 0) loop.exec(QEventLoop::ExcludeUserInputEvents);
    for (QProcess *late : loop.findChildren<QProcess *>()) late->disconnect(), late->kill(), late->waitForFinished();
    if (!w.DownloadInProgress) progress->hide();  // which shows its progress there too
    return pictures;
}

struct Picture {
    QByteArray data;  // may be encrypted
    int size;         // before that
};

// Each becomes a file of the mail, whose page then shows that.
static QVector<Object> storePictures(Database &db, int DBID, const QString &page,
                                     const QVector<Mail::RemoteImage> &images, const QHash<QString, Picture> &pictures,
                                     const std::function<QString(const QString &)> &encrypted) {
    QVector<Object> stored;
    QHash<QString, QString> names;
    for (const Mail::RemoteImage &image : images) {
        const QString &address = image.address;
        if (!pictures.contains(address)) continue;
        const Format format = GetFormatType(image.format);
        stored << addObject(db, DBID, format.EntryType, address,
                            {{"binOrgFileName", address},
                             {"binFormatType", format.FormatData},
                             {"binCrDate", timeStamp()},
                             {"binModDate", timeStamp()},
                             {"binSize", pictures[address].size},
                             {"binData", pictures[address].data}});
        names[address] = "cid:" + QString::number(stored.last().id);
    }
    db.run("update MailObj set moHTMLBody=:html where moID=:DBID",
           {{"html", encrypted(Mail::withImages(page, names))}, {"DBID", DBID}});
    return stored;
}

void Mail::GetImagesForEmail(KavettaM &w) {
    const int DBID = openObject(w.KVGui.stabEmailView);
    Database db(w.DBName);
    const auto mail = readMail(db, DBID);
    if (!mail || !KVTree::TreeViewNodeSearchByID(w, DBID)) return;
    const auto page = Decrypt::DecryptText(w, DBID, mail->moHTMLBody.toUtf8());
    if (!page) return;
    const QString html = page->html, password = page->password;
    const QVector<RemoteImage> images = remoteImages(html);
    QStringList addresses;
    for (const RemoteImage &image : images) addresses << image.address;
    if (addresses.isEmpty()) return message(w, 9132);
    const auto fetched = fetch(w, addresses);
    if (fetched.isEmpty()) return message(w, 9131);

    const bool isSecret = !password.isEmpty();
    const auto encrypted = [&](const QString &text) { return isSecret ? Encrypt::EncryptText(text, password) : text; };
    QHash<QString, Picture> pictures;
    for (auto it = fetched.begin(); it != fetched.end(); ++it)
        pictures[it.key()] = {isSecret ? Encrypt::EncryptData(*it, password) : *it, it->size()};
    const auto added = db.transaction([&] { return storePictures(db, DBID, html, images, pictures, encrypted); });
    for (const Object &picture : added) showNew(w, picture, "_image.png");
    showAnew(w);
}

void KavettaM::on_btnEmailViewShowImages_clicked(bool) { Mail::GetImagesForEmail(*this); }
