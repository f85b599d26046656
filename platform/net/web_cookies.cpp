#include "platform/net/web_cookies.h"

#include <QNetworkCookieJar>
#include <mutex>

namespace {

std::mutex jarMutex;

QNetworkCookieJar& jar() {
    static auto& all = *new QNetworkCookieJar;
    return all;
}

}  // namespace

void WebCookies::keep(const QNetworkCookie& cookie) {
    const std::lock_guard lock(jarMutex);
    jar().insertCookie(cookie);
}

void WebCookies::forget(const QNetworkCookie& cookie) {
    const std::lock_guard lock(jarMutex);
    jar().deleteCookie(cookie);
}

QByteArrayList WebCookies::shownTo(const QUrl& address) {
    const std::lock_guard lock(jarMutex);
    QByteArrayList shown;
    for (const QNetworkCookie& cookie : jar().cookiesForUrl(address))
        shown.append(cookie.toRawForm(QNetworkCookie::NameAndValueOnly));
    return shown;
}
