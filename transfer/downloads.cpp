#include "transfer/downloads.h"

#include <QEventLoop>
#include <QFileInfo>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QProcess>
#include <QScopeGuard>
#include <QStatusBar>
#include <QTimer>
#include <QWebEngineDownloadItem>

#include "core/background.h"
#include "core/formats.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/paths.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/web.h"
#include "transfer/import_files.h"
#include "tree/tree.h"

namespace {

struct Headers {
    QString contentType;
    qint64 length;  // 0 when the server doesn't tell
};

std::optional<Headers> headersOf(const QString &address) {
    QNetworkAccessManager network;
    network.setRedirectPolicy(QNetworkRequest::NoLessSafeRedirectPolicy);
    network.setTransferTimeout(20000);
    QNetworkRequest request{QUrl(address)};
    request.setRawHeader("Accept-Encoding", "identity");
    QNetworkReply *reply = network.get(request);
    QEventLoop loop;
    QObject::connect(reply, &QNetworkReply::readyRead, &loop, &QEventLoop::quit);
    QObject::connect(reply, &QNetworkReply::finished, &loop, &QEventLoop::quit);
    loop.exec();
    if (reply->error() != QNetworkReply::NoError ||
        reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt() >= 400)
        return {};
    return Headers{reply->header(QNetworkRequest::ContentTypeHeader).toString().section(';', 0, 0),
                   reply->header(QNetworkRequest::ContentLengthHeader).toLongLong()};
}

// What the server says holds, else what the address looks like.
QString extensionOf(const QString &address, const QString &contentType) {
    const QString file = QUrl(address).path().toLower();
    if (file.contains("._kvdic")) return "._kvdic";
    const Format format = GetFormatType(contentType);
    return fileEnding((format.FileExt == ".bin" ? GetFormatType(file) : format).FormatData, file, {});
}

// Runs the program to its end and shows how far the file is. False when it failed or the file got too large to store.
bool run(const QString &program, const QStringList &arguments, const QString &file, qint64 length, QProgressBar *bar) {
    QProcess process;
    process.setProcessEnvironment(programEnvironment());
    QEventLoop waiting;
    QObject::connect(&process, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), &waiting, &QEventLoop::quit);
    QObject::connect(&process, &QProcess::errorOccurred, &waiting, &QEventLoop::quit);
    QTimer look;
    look.callOnTimeout([&] {
        const qint64 size = QFileInfo(file).size();
        if (size > largestFile) process.kill();
        bar->setRange(0, int(length));  // other commands use the bar too
        if (length > 0) bar->setValue(int(size));
        bar->show();
    });
    look.start(200);
    process.start(GetKavettaPath() + program, arguments);
    if (process.state() != QProcess::NotRunning) waiting.exec();
    return process.error() == QProcess::UnknownError && process.exitCode() == 0;
}

}  // namespace

QString KVDownload::FromURL(KavettaM &w) {
    if (w.DownloadInProgress) return message(w, 3043), QString();
    const QString address = w.DownloadURL;
    QProgressBar *bar = w.KVGui.pbarKavetta;
    w.DownloadInProgress = true;
    bar->setRange(0, 0);
    bar->show();
    const auto ended = [&] {
        w.DownloadInProgress = false;
        bar->hide();
    };
    const auto failed = [&](const QString &reason) {
        ended();
        messageHtml(w, address.toHtmlEscaped() + reason);
        return QString();
    };

    const auto headers = headersOf(address);
    if (!headers) return failed(GetMsgHTML(3044));
    if (headers->length > largestFile) return failed("<br><br>" + GetMsgText(3058));

    // A list of pieces, which together are a film
    const bool inPieces = address.indexOf(".m3u8", 0, Qt::CaseInsensitive) > 5;
    const QString extension =
        inPieces ? (w.DownloadAudioOnly ? ".m4a" : ".mp4") : extensionOf(address, headers->contentType);
    const QString DownloadingTmpFile = w.WatchDir + "_tmpKV_Downloading_" + extension;
    const QString DownloadedTmpFile = w.WatchDir + "_tmpKV_Downloaded_" + extension;
    const QString part = DownloadingTmpFile + ".part";
    const auto removeAll = [&] {
        for (const QString &file : {DownloadingTmpFile, DownloadedTmpFile, part}) QFile::remove(file);
    };
    removeAll();
    const bool arrived =
        inPieces ? run("Taskmovie", {"-o", DownloadingTmpFile, address}, part, 0, bar) &&
                       QFile::rename(DownloadingTmpFile, DownloadedTmpFile)
                 : run("Taskfetch", {address, DownloadingTmpFile}, DownloadingTmpFile, headers->length, bar);
    if (!arrived) {
        removeAll();
        return failed(GetMsgHTML(3044));
    }
    w.DownloadURL.clear();
    ended();
    return DownloadedTmpFile;
}

// The web engine waits inside its signal, so this only takes the address.
void KavettaM::WebDownloadSC(QWebEngineDownloadItem *DownloadMetaData) {
    const QUrl address = DownloadMetaData->url();
    if (!mayStoreFile(DownloadMetaData->page()))
        return statusBar()->showMessage("The web page wants to store one more file by itself. It was refused.", 8000);
    QTimer::singleShot(0, this, [this, address] { guard(*this, [&] { WebDownload(address); }); });
}

void KavettaM::WebDownload(const QUrl &address) {
    if (DownloadInProgress || !databaseIsOpen(*this)) return;
    if (address.isEmpty()) return message(*this, 3127);
    if (PreviewMode) TogglePreviewMode();
    DownloadURL = QString::fromLatin1(address.toEncoded());
    const QString file = KVDownload::FromURL(*this);
    if (file.isEmpty()) return;
    const auto stored = qScopeGuard([&] { QFile::remove(file); });  // or refused, which the user is told
    if (ImportFiles({file}, false, true, placeForNew(*this)).isEmpty()) return;
    const QString text = address.toString();
    QString name = text.section('/', -1);
    if (name.contains('?')) name = name.section('?', 0, -2);
    KVGui.tvKavetta->currentItem()->setText(0, FileSanatize(name.isEmpty() ? text : name));
    RenameObj();
}
