#include "platform/net/web_cookies.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QHostAddress>
#include <QNetworkCookieJar>
#include <algorithm>
#include <mutex>
#include <tuple>

#include "platform/foundation/background.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/replace_file.h"

namespace {

// Beside those of the web engine, which only its own pages can read.
QString storeFolder() {
    return Paths::caches() + "/web";
}
QString storePath() {
    return storeFolder() + "/shown-cookies";
}

class Jar : public QNetworkCookieJar {
  public:
    Jar() {
        QFile file(storePath());
        if (file.open(QIODevice::ReadOnly)) setAllCookies(QNetworkCookie::parseCookies(file.readAll()));
    }

    // Without those that end with the browser, which have no date.
    QByteArray lasting() const {
        QByteArray lines;
        for (const QNetworkCookie& cookie : allCookies()) {
            if (cookie.expirationDate() > QDateTime::currentDateTime()) lines += cookie.toRawForm() + '\n';
        }
        return lines;
    }

    using QNetworkCookieJar::allCookies;

    // Whether a cookie may be for both. It may not be for all of "co.uk".
    bool areOfOneSite(const QUrl& a, const QUrl& b) const {
        if (a.host() == b.host()) return !a.host().isEmpty();
        const QStringList one = a.host().split('.'), other = b.host().split('.');
        const auto [end, _] = std::ranges::mismatch(one.crbegin(), one.crend(), other.crbegin(), other.crend());
        const auto common = end - one.crbegin();
        if (common < 2 || !QHostAddress(a.host()).isNull()) return false;
        QNetworkCookie cookie("a", "b");
        cookie.setDomain('.' + one.last(common).join('.'));
        return validateCookie(cookie, a) && validateCookie(cookie, b);
    }

    bool hasChanged = false;  // since it was stored
};

std::mutex jarMutex, storeMutex;

Jar& jar() {
    static auto& all = *new Jar;
    return all;
}

}  // namespace

void WebCookies::keep(const QNetworkCookie& cookie) {
    const std::lock_guard lock(jarMutex);
    jar().insertCookie(cookie);
    jar().hasChanged = true;
}

void WebCookies::forget(const QNetworkCookie& cookie) {
    const std::lock_guard lock(jarMutex);
    jar().deleteCookie(cookie);
    jar().hasChanged = true;
}

void WebCookies::store() {
    runInBackground([] {
        const std::lock_guard storing(storeMutex);
        std::unique_lock lock(jarMutex);
        if (!std::exchange(jar().hasChanged, false)) return;
        const QByteArray lasting = jar().lasting();
        lock.unlock();
        // They open what people have paid for, so nobody else on this device may read them.
        QDir().mkpath(storeFolder());
        if (!QFile::setPermissions(storeFolder(), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner)) return;
        std::ignore = replaceFile(storePath(), lasting);  // without it, a site has to be opened again first
    });
}

QByteArrayList WebCookies::shownTo(const QUrl& address, const QUrl& page) {
    const std::lock_guard lock(jarMutex);
    QByteArrayList shown;
    if (!jar().areOfOneSite(address, page)) return shown;
    for (const QNetworkCookie& cookie : jar().cookiesForUrl(address))
        shown.append(cookie.toRawForm(QNetworkCookie::NameAndValueOnly));
    return shown;
}

QList<QNetworkCookie> WebCookies::all() {
    const std::lock_guard lock(jarMutex);
    return jar().allCookies();
}
