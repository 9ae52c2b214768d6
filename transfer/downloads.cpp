#include "transfer/downloads.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QScopeGuard>
#include <QStatusBar>
#include <QTimer>
#include <QWebEngineDownloadItem>
#include <memory>

#include "core/formats.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/paths.h"
#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/saver.h"
#include "mainwindow/web_page.h"
#include "transfer/import_files.h"
#include "transfer/watched_folder.h"
#include "tree/objects.h"
#include "tree/place.h"

namespace {

struct Headers {
    QUrl address;  // where the redirections end
    QString contentType;
    qint64 length;  // 0 when the server doesn't tell
};

QProcessEnvironment asUserOf(const QUrl &site) {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("KAVETTA_LOGIN", WebPage::loginOf(site));
    environment.insert("KAVETTA_COOKIES", QString::fromUtf8(WebPage::cookiesFor(site)));
    return environment;
}

// Who waits for a program ends it when he waits no longer.
void waitFor(QProcess &process, DownloadWait &wait) {
    QObject::connect(&process, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), &wait.loop,
                     &QEventLoop::quit);
    QObject::connect(&process, &QProcess::errorOccurred, &wait.loop, &QEventLoop::quit);
    if (process.state() != QProcess::NotRunning) wait.loop.exec();
    if (process.state() != QProcess::NotRunning) process.kill(), process.waitForFinished();
    wait.check();
}

bool isWell(const QProcess &process) { return process.error() == QProcess::UnknownError && process.exitCode() == 0; }

std::optional<Headers> headersOf(QUrl address, DownloadWait &wait) {
    QTimer limit;  // for all of it: some servers send a byte now and then
    QObject::connect(&limit, &QTimer::timeout, &wait.loop, &QEventLoop::quit);
    limit.start(30000);
    for (int step = 0; step < 20; ++step) {
        QProcess process;
        startAsking(process, "Taskfetch", {"-", "-"}, address.toEncoded(), asUserOf(address));
        waitFor(process, wait);
        if (!isWell(process)) return {};
        const QList<QByteArray> told = process.read(100'000).split('\n');
        if (told.size() < 4) return {};  // nobody calls a file so
        const QUrl target = QUrl::fromEncoded(told[0]);
        if (target.isEmpty())
            return Headers{address, QString::fromLatin1(told.value(1)).section(';', 0, 0), told.value(2).toLongLong()};
        const QString before = address.scheme();
        address = address.resolved(target);
        if (address.scheme() != "https" && address.scheme() != before) return {};  // less safe, or no web address
    }
    return {};
}

// What the server says holds, else what the name looks like. Texts and some others can have many endings.
QString extensionOf(const QString &name, const QString &contentType) {
    const QString file = name.toLower();
    if (file.contains("._kvdic")) return "._kvdic";
    const Format told = GetFormatType(contentType), named = GetFormatType(file);
    const bool isText = told.MimeType == "text/plain";  // so servers call tables and programs, too
    const bool isNamed = isText || told.FileExt == ".bin" || told.MimeType == named.MimeType;
    return fileEnding((isNamed ? named : told).FormatData, file, isText ? ".txt" : "");
}

// A film in pieces has many files while it comes.
QFileInfoList partsOf(const QString &file) {
    const QFileInfo whole(file);
    return whole.dir().entryInfoList({whole.completeBaseName() + "*." + whole.suffix() + "*"},
                                     QDir::Files | QDir::Hidden);
}

struct Arrived {
    qint64 size, length;  // the length is 0 or less when the server doesn't tell
};

// Looks from time to time how much has come and shows it. What grows too large or comes too slowly is ended.
class Progress : public QTimer {
public:
    Progress(KavettaM &w, const std::function<Arrived()> &arrived, const std::function<void(const QString &why)> &end) {
        minute.start();
        callOnTimeout([=, this, &w] {
            const auto [size, length] = arrived();
            if (qMax(size, length) > largestFile) end(GetMsgText(3058));
            if (minute.hasExpired(60000)) {
                if (qAbs(size - before) < 10000) end("The server sends next to nothing.");
                before = size;
                minute.restart();
            }
            QProgressBar *bar = w.KVGui.pbarKavetta;
            bar->setRange(0, qMax(0, int(length)));  // other commands use the bar too
            if (length > 0) bar->setValue(int(size));
            bar->show();
        });
        start(200);
    }

private:
    QElapsedTimer minute;
    qint64 before = 0;
};

Failure brokeOff(QString reason) {
    return Failure(GetMsgHTML(3507).replace("_Reason_", reason.remove("ERROR: ").toHtmlEscaped()), Failure::Html);
}

// Until the file is there, by a program that was started for it
void bring(KavettaM &w, DownloadWait &wait, QProcess &process, const QString &file, qint64 length) {
    QString reason;
    const auto end = [&](const QString &why) {
        reason = why;
        process.kill();
    };
    const auto arrived = [&] {
        qint64 size = 0;
        for (const QFileInfo &part : partsOf(file)) size += part.size();
        return Arrived{size, length};
    };
    const Progress progress(w, arrived, end);
    waitFor(process, wait);
    if (isWell(process)) return;
    const QString complaint = QString::fromLocal8Bit(process.readAllStandardError()).trimmed().section('\n', -1);
    if (reason.isEmpty()) reason = complaint.isEmpty() ? process.errorString() : complaint;
    throw brokeOff(reason);
}

// A list of pieces, which together are a film
bool isInPieces(const QString &address) { return address.indexOf(".m3u8", 0, Qt::CaseInsensitive) > 5; }

QString download(KavettaM &w, const QString &address) {
    DownloadWait wait(w);
    const auto headers = headersOf(address, wait);
    if (!headers) throw Failure(GetMsgHTML(3044), Failure::Html);
    if (headers->length > largestFile) throw Failure("<br><br>" + GetMsgText(3058), Failure::Html);

    const bool inPieces = isInPieces(address);
    const QString extension =
        inPieces ? (w.DownloadAudioOnly ? ".m4a" : ".mp4") : extensionOf(QUrl(address).path(), headers->contentType);
    const QString DownloadingTmpFile = tmpDir() + "_tmpKV_Downloading_" + extension;
    const QString DownloadedTmpFile = tmpDir() + "_tmpKV_Downloaded_" + extension;
    const auto removeParts = [&] {
        for (const QFileInfo &part : partsOf(DownloadingTmpFile)) QFile::remove(part.filePath());
    };
    const auto removeAtEnd = qScopeGuard(removeParts);
    removeParts();  // of a run that was killed
    QFile::remove(DownloadedTmpFile);
    QProcess process;
    if (inPieces)
        startAsking(process, "Taskmovie", {"-o", DownloadingTmpFile, "-"}, address.toUtf8());
    else
        startAsking(process, "Taskfetch", {"-", DownloadingTmpFile}, headers->address.toEncoded(),
                    asUserOf(headers->address));
    bring(w, wait, process, DownloadingTmpFile, inPieces ? 0 : headers->length);
    if (inPieces && !QFile::rename(DownloadingTmpFile, DownloadedTmpFile))
        throw Failure(GetMsgHTML(3044), Failure::Html);
    w.DownloadURL.clear();
    return DownloadedTmpFile;
}

QString pathOf(const QWebEngineDownloadItem *item) {
    return item->downloadDirectory() + '/' + item->downloadFileName();
}

// The file that the web engine writes, when all of it is there
QString wholeFile(KavettaM &w, QWebEngineDownloadItem *download) {
    DownloadWait wait(w);
    const std::unique_ptr<QWebEngineDownloadItem> item(download);  // its end cancels what is left
    wait.webItem = item->id();
    QString reason = "The connection was cut.";
    const auto end = [&](const QString &why) {
        reason = why;
        wait.loop.quit();
    };
    QObject::connect(download, &QWebEngineDownloadItem::stateChanged, &wait.loop, &QEventLoop::quit);
    const auto arrived = [&] { return Arrived{item->receivedBytes(), item->totalBytes()}; };
    const Progress progress(w, arrived, end);
    if (item->state() == QWebEngineDownloadItem::DownloadInProgress) wait.loop.exec();
    wait.check();
    if (item->state() == QWebEngineDownloadItem::DownloadCompleted) return pathOf(download);
    // It has no word for what the server cut, and then tells that the user canceled it.
    const auto why = item->interruptReason();
    if (why != QWebEngineDownloadItem::NoReason && why <= QWebEngineDownloadItem::ServerUnreachable)
        reason = item->interruptReasonString();
    throw brokeOff(reason);
}

}  // namespace

void startAsking(QProcess &program, const QString &name, const QStringList &arguments, const QByteArray &address,
                 const QProcessEnvironment &environment) {
    program.setProcessEnvironment(environment);
    program.start(GetKavettaPath() + name, arguments);
    program.write(address + '\n');
    program.closeWriteChannel();
}

DownloadWait::DownloadWait(KavettaM &w) : w(w) {
    w.DownloadInProgress = true;
    w.Download = this;
    w.KVGui.pbarKavetta->setRange(0, 0);
    w.KVGui.pbarKavetta->show();
}

DownloadWait::~DownloadWait() {
    w.DownloadInProgress = false;
    w.Download = nullptr;
    w.KVGui.pbarKavetta->hide();
    if (givenUp) QTimer::singleShot(1, &w, &QWidget::close);  // not 0, which LongWork would hear and refuse
}

void DownloadWait::giveUp() {
    givenUp = true;
    loop.quit();
}

void DownloadWait::waitUntilFree() {
    const QDeadlineTimer time(20 * Database::patience);
    while (!givenUp && !time.hasExpired() && !Database::isFree(w.DBName)) {
        QTimer::singleShot(200, &loop, &QEventLoop::quit);
        loop.exec();
    }
}

void DownloadWait::check() const {
    if (givenUp) throw Failure({});
}

// What `bring` has brought; empty when nothing came, and the user knows why.
static QString tryToBring(KavettaM &w, const QString &address, const std::function<QString()> &bring) {
    const WhenDone whenDone(w);
    try {
        const QString file = bring();
        DownloadWait(w).waitUntilFree();
        return file;
    } catch (const Failure &failure) {
        whenDone([&] {
            if (!failure.html.isEmpty()) messageHtml(w, address.toHtmlEscaped() + failure.html);
        });
        return {};
    }
}

QString KVDownload::FromURL(KavettaM &w) {
    if (w.DownloadInProgress) return message(w, 3043), QString();
    const QString address = w.DownloadURL;
    return tryToBring(w, address, [&] { return download(w, address); });
}

void KVDownload::Store(KavettaM &w, const QString &file, const QString &name, int place) {
    if (file.isEmpty()) return;
    const bool isThere = w.KVGui.tvKavetta->find(place);  // still
    storeArrived(w, file, name,
                 [&] { w.ImportFiles({file}, false, true, isThere ? place : int(Root::New), named(name)); });
}

// The web engine waits inside its signal, so this only says where the file goes.
void KavettaM::WebDownloadSC(QWebEngineDownloadItem *DownloadMetaData) {
    // The engine begins anew, with another item, when the connection was cut.
    if (Download && Download->webItem == DownloadMetaData->id()) return Download->loop.quit();
    const QUrl address = DownloadMetaData->url();
    const QString name = DownloadMetaData->suggestedFileName();
    WebPage *page = WebPage::openerOf(DownloadMetaData->page());
    const bool isAskedFor = page && page->mayStoreFile();
    if (!isAskedFor || DownloadInProgress)
        return statusBar()->showMessage(
            GetMsgText(isAskedFor ? 3508 : 3509).arg(name.isEmpty() ? address.host() : name), 15000);
    const bool takes = DBOpenWentFine && !isInPieces(address.toString());
    if (takes) {
        DownloadMetaData->setDownloadDirectory(tmpDir());
        DownloadMetaData->setDownloadFileName("_tmpKV_Downloaded_" + extensionOf(name, DownloadMetaData->mimeType()));
        QFile::remove(pathOf(DownloadMetaData));  // of a run that was killed
        DownloadMetaData->accept();
        DownloadInProgress = true;  // the next one may come before anybody waits for this one
    }
    const auto bring = [=, this] {
        if (!takes) return WebDownload(address, name);
        if (PreviewMode) TogglePreviewMode();
        const QString shown = QString::fromLatin1(address.toEncoded());
        const WhenDone whenDone(*this);
        const int place = placeForLater(*this);
        const QString file = tryToBring(*this, shown, [&] { return wholeFile(*this, DownloadMetaData); });
        whenDone([&] { KVDownload::Store(*this, file, FileSanatize(name), place); });
    };
    QTimer::singleShot(1, this, [=, this] { guard(*this, bring); });  // not 0, which comes in the middle of LongWork
}

void KavettaM::WebDownload(const QUrl &address, const QString &suggestedName) {
    if (DownloadInProgress || !databaseIsOpen(*this)) return;
    if (address.isEmpty()) return message(*this, 3127);
    if (PreviewMode) TogglePreviewMode();
    DownloadURL = QString::fromLatin1(address.toEncoded());
    QString name = suggestedName.isEmpty() ? address.fileName() : suggestedName;
    const WhenDone whenDone(*this);
    const int place = placeForLater(*this);
    const QString file = KVDownload::FromURL(*this);
    whenDone([&] { KVDownload::Store(*this, file, FileSanatize(name.remove(".m3u8", Qt::CaseInsensitive)), place); });
}
