#include "transfer/proxy.h"

#include <QFile>
#include <QRegularExpression>
#include <QUrl>

#include "core/paths.h"

QNetworkProxy InternetMgr::CheckForProxy() {
    QFile file(GetKavettaPath() + "KavettaProxy.cfg");
    if (!file.open(QIODevice::ReadOnly)) return {};
    const QByteArray content = file.readAll();
    if (content.contains("NoProxy")) return {};
    QStringList fields;
    for (const QByteArray &field : content.split(',')) fields << QString::fromUtf8(field).trimmed();

    // People copy the server from a browser's settings, with or without a scheme.
    static const QRegularExpression besides("^https?://|/+$", QRegularExpression::CaseInsensitiveOption);
    const QString server = fields.value(2).remove(besides);
    if (server.isEmpty()) return {};
    QNetworkProxy proxy(fields.value(4).isEmpty() ? QNetworkProxy::HttpProxy : QNetworkProxy::Socks5Proxy, server,
                        fields.value(3).toUShort());
    if (fields[0] != "NoUser") {
        proxy.setUser(fields[0]);
        proxy.setPassword(fields[1]);
    }
    return proxy;
}

QString InternetMgr::proxyAddress(const QNetworkProxy &proxy) {
    if (proxy.type() != QNetworkProxy::HttpProxy && proxy.type() != QNetworkProxy::Socks5Proxy) return {};
    const auto encoded = [](const QString &text) { return QString::fromLatin1(QUrl::toPercentEncoding(text)); };
    QString address = proxy.type() == QNetworkProxy::HttpProxy ? "http://" : "socks5://";
    if (!proxy.user().isEmpty()) address += encoded(proxy.user()) + ':' + encoded(proxy.password()) + '@';
    return address + proxy.hostName() + ':' + QString::number(proxy.port());
}
