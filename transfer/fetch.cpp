// Fetches what lies at a web address into a file, in a program of its own. The file gets its finished name
// ("Downloaded" for "Downloading") when all of it has arrived, and only then.
#include <QDir>
#include <QEventLoop>
#include <QFileInfo>
#include <QNetworkAccessManager>
#include <QNetworkReply>

#include "core/failure.h"
#include "transfer/file_request.h"
#include "transfer/proxy.h"

extern "C" void Fetch(const QString &DownloadURL, const QString &tmpFile) {
    QNetworkProxy::setApplicationProxy(InternetMgr::CheckForProxy());
    QNetworkAccessManager network;
    network.setTransferTimeout(60000);  // without any data
    QNetworkReply *reply =
        network.get(fileRequest(QUrl(DownloadURL), qEnvironmentVariable("KAVETTA_LOGIN"), qgetenv("KAVETTA_COOKIES")));
    reply->setReadBufferSize(4 << 20);  // the web may be faster than the disk

    QFile file(tmpFile);
    qint64 received = 0;
    const auto append = [&] {
        if (reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt() >= 400) return void(reply->readAll());
        const QByteArray bytes = reply->readAll();
        received += bytes.size();
        if ((!file.isOpen() && !file.open(QFile::WriteOnly | QFile::NewOnly)) || file.write(bytes) != bytes.size())
            reply->abort();
    };
    QEventLoop loop;
    QObject::connect(reply, &QNetworkReply::readyRead, append);
    QObject::connect(reply, &QNetworkReply::finished, &loop, &QEventLoop::quit);
    loop.exec();
    if (reply->error() == QNetworkReply::NoError) append();
    file.close();
    const auto checkFile = [&] {
        if (file.error() != QFile::NoError) throw Failure("The file could not be written: " + file.errorString() + '.');
    };
    checkFile();
    if (reply->error() == QNetworkReply::OperationCanceledError) throw Failure("The server sends nothing any more.");
    if (reply->error() != QNetworkReply::NoError) throw Failure(reply->errorString());
    const QVariant length = reply->header(QNetworkRequest::ContentLengthHeader);
    if (length.isValid() && received < length.toLongLong()) throw Failure("The connection was cut.");

    const QFileInfo target(tmpFile);
    file.rename(target.dir().filePath(target.fileName().replace("Downloading", "Downloaded")));
    checkFile();
}
