#pragma once

#include <QNetworkRequest>

// The request for a file of the web, from a user whom the site may know: by his login ("anna:secret") or by the cookies
// that one of its pages has given him. Redirections are followed, but nobody else gets to see these cookies.
QNetworkRequest fileRequest(QUrl address, const QString &login, const QByteArray &cookies);
