#pragma once

#include <QNetworkProxy>

// The proxy that the file "KavettaProxy.cfg" in the program folder names:
//
//     USER,PASSWORD,SERVER,PORT        an HTTP proxy; "NoUser" as user when it wants no login
//     USER,PASSWORD,SERVER,PORT,y      a SOCKS 5 proxy
//
// Everything that goes to the web uses it. Mail servers are reached directly.
namespace InternetMgr {

QNetworkProxy CheckForProxy();  // of the type DefaultProxy without such a file, or with the word "NoProxy" in it

// "http://user:password@server:8080", as programs and libraries want it in the variable http_proxy; empty for none.
QString proxyAddress(const QNetworkProxy &proxy);

}  // namespace InternetMgr
