// Fetches what lies at a web address into a file, in a program of its own. The file gets its finished name
// ("Downloaded" for "Downloading") when all of it has arrived, and only then. With "-" for the file it only tells on
// the standard output, each on a line, where the address leads, of what type the file is and how long.
//
// The window tells the rest in variables: KAVETTA_LOGIN ("anna:secret") or KAVETTA_COOKIES for a site that knows the
// user, KAVETTA_LARGEST for the bytes that he wants at most, KAVETTA_PATIENCE for the milliseconds without any, and
// KAVETTA_OUTSIDE when a stranger has chosen the address: nothing comes from the user's own network then.
#include <QDir>
#include <QEventLoop>
#include <QFileInfo>
#include <QHostInfo>
#include <QNetworkAccessManager>
#include <QNetworkInterface>
#include <QNetworkReply>
#include <algorithm>
#include <cstdio>
#include <exception>

#include "core/background.h"
#include "core/failure.h"
#include "transfer/proxy.h"

static QNetworkRequest requestFor(QUrl address) {
    const QString login = qEnvironmentVariable("KAVETTA_LOGIN");
    const QByteArray cookies = qgetenv("KAVETTA_COOKIES");
    if (!login.isEmpty()) address.setUserInfo(login);
    QNetworkRequest request{address};
    request.setRawHeader("Accept-Encoding", "identity");  // or the length would be that of packed data
    if (!cookies.isEmpty()) request.setRawHeader("Cookie", cookies);
    // Qt sends the cookies wherever a redirection leads.
    request.setAttribute(QNetworkRequest::RedirectPolicyAttribute, cookies.isEmpty()
                                                                       ? QNetworkRequest::NoLessSafeRedirectPolicy
                                                                       : QNetworkRequest::SameOriginRedirectPolicy);
    return request;
}

static bool isInOwnNetwork(const QHostAddress &given) {
    bool isOlder = false;
    const quint32 number = given.toIPv4Address(&isOlder);
    const QHostAddress address = isOlder ? QHostAddress(number) : given;
    if (!address.isGlobal() || address.isUniqueLocalUnicast()) return true;
    for (const char *network : {"10.0.0.0/8", "100.64.0.0/10", "172.16.0.0/12", "192.168.0.0/16"})
        if (address.isInSubnet(QHostAddress::parseSubnet(network))) return true;
    for (const QNetworkInterface &card : QNetworkInterface::allInterfaces())
        for (const QNetworkAddressEntry &own : card.addressEntries())
            if (own.prefixLength() > 0 && address.isInSubnet(own.ip(), own.prefixLength())) return true;
    return false;
}

// The request that follows takes the addresses that were found here, whatever the name server says by then. Some names
// only the proxy knows.
static bool isOutside(const QUrl &address) {
    const QList<QHostAddress> found = QHostInfo::fromName(address.host()).addresses();
    return address.host().chopped(1).contains('.') && std::none_of(found.begin(), found.end(), isInOwnNetwork);
}

static QNetworkReply *getFromOutside(QNetworkAccessManager &network, QNetworkRequest request) {
    if (!isOutside(request.url())) throw Failure("This address lies in your own network.");
    request.setAttribute(QNetworkRequest::RedirectPolicyAttribute, QNetworkRequest::UserVerifiedRedirectPolicy);
    QNetworkReply *reply = network.get(request);
    QObject::connect(reply, &QNetworkReply::redirected, reply,
                     [reply, before = request.url().scheme()](const QUrl &to) {
                         const bool isLessSafe = to.scheme() != "https" && to.scheme() != before;
                         isLessSafe || !isOutside(to) ? reply->abort() : emit reply->redirectAllowed();
                     });
    return reply;
}

static void tellHeaders(QNetworkAccessManager &network, QNetworkRequest request) {
    request.setAttribute(QNetworkRequest::RedirectPolicyAttribute, QNetworkRequest::ManualRedirectPolicy);
    QNetworkReply *reply = network.get(request);
    reply->setReadBufferSize(4 << 10);
    QEventLoop loop;
    QObject::connect(reply, &QNetworkReply::readyRead, &loop, &QEventLoop::quit);
    QObject::connect(reply, &QNetworkReply::finished, &loop, &QEventLoop::quit);
    loop.exec();
    const int status = reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
    if (reply->error() != QNetworkReply::NoError || status >= 400) throw Failure(reply->errorString());
    std::printf("%s\n%s\n%lld\n",
                reply->attribute(QNetworkRequest::RedirectionTargetAttribute).toUrl().toEncoded().constData(),
                reply->header(QNetworkRequest::ContentTypeHeader).toByteArray().constData(),
                reply->header(QNetworkRequest::ContentLengthHeader).toLongLong());
}

extern "C" void Fetch(const QString &DownloadURL, const QString &tmpFile) {
    limitMemory(200);
    std::set_terminate([] {
        std::fputs("The server answers without an end.\n", stderr);
        std::_Exit(1);
    });
    QNetworkProxy::setApplicationProxy(InternetMgr::CheckForProxy());
    QNetworkAccessManager network;
    const int patience = qEnvironmentVariableIntValue("KAVETTA_PATIENCE");
    network.setTransferTimeout(patience ? patience : 60000);
    const QNetworkRequest request = requestFor(QUrl(DownloadURL));
    if (tmpFile == "-") return tellHeaders(network, request);
    const bool isFromOutside = qEnvironmentVariableIsSet("KAVETTA_OUTSIDE");
    QNetworkReply *reply = isFromOutside ? getFromOutside(network, request) : network.get(request);
    reply->setReadBufferSize(4 << 20);  // the web may be faster than the disk

    const int largest = qEnvironmentVariableIntValue("KAVETTA_LARGEST");
    QFile file(tmpFile);
    qint64 received = 0;
    QEventLoop loop;
    const auto isRefused = [&] { return reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt() >= 400; };
    const auto append = [&] {
        if (isRefused()) return loop.quit();
        const QByteArray bytes = reply->readAll();
        received += bytes.size();
        if ((!file.isOpen() && !file.open(QFile::WriteOnly | QFile::NewOnly)) || file.write(bytes) != bytes.size() ||
            (largest && received > largest))
            reply->abort();
    };
    QObject::connect(reply, &QNetworkReply::readyRead, append);
    QObject::connect(reply, &QNetworkReply::finished, &loop, &QEventLoop::quit);
    loop.exec();
    if (isRefused()) throw Failure(reply->attribute(QNetworkRequest::HttpReasonPhraseAttribute).toString());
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
