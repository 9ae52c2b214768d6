#include "transfer/file_request.h"

QNetworkRequest fileRequest(QUrl address, const QString &login, const QByteArray &cookies) {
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
