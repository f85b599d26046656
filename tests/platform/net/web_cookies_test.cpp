#include "platform/net/web_cookies.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QThreadPool>

#include "platform/foundation/paths.h"
#include "platform/foundation/replace_file.h"

namespace {

// A download goes on after a restart, before any page is open.
TEST(WebCookiesTest, LastUntilTheNextRun) {
    const QString path = Paths::caches() + "/web/shown-cookies";
    ASSERT_TRUE(replaceFile(path,
                            "member=a,\"b\"=; domain=films.org; path=/; secure; max-age=1000\n"
                            "shop=1; domain=.films.org; path=/; max-age=1000\n"));
    const QUrl page("https://www.films.org/list");
    EXPECT_EQ(WebCookies::shownTo(QUrl("https://films.org/1.avi"), page),
              (QByteArrayList{"member=a,\"b\"=", "shop=1"}));
    EXPECT_EQ(WebCookies::shownTo(QUrl("http://www.films.org/"), page), QByteArrayList{"shop=1"});

    WebCookies::forget(QNetworkCookie::parseCookies("shop=; domain=.films.org; path=/").first());
    WebCookies::keep(QNetworkCookie::parseCookies("visit=1; domain=films.org; path=/").first());
    WebCookies::store();
    QThreadPool::globalInstance()->waitForDone();
    QFile stored(path);
    ASSERT_TRUE(stored.open(QFile::ReadOnly));
    const QList<QNetworkCookie> next = QNetworkCookie::parseCookies(stored.readAll().trimmed());
    ASSERT_EQ(next.size(), 1);
    EXPECT_EQ(next[0].toRawForm(QNetworkCookie::NameAndValueOnly), "member=a,\"b\"=");
    EXPECT_TRUE(next[0].isSecure() && next[0].domain() == u"films.org" && !next[0].isSessionCookie());
}

// A page or a list may name the switches of a router.
TEST(WebCookiesTest, AreForPagesOfTheSameSite) {
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"192.168.1.1", "192.168.1.1", true},       {"192.168.1.1", "192.192.168.1", false},
        {"192.168.1.1", "10.168.1.1", false},       {"router.lan", "nas.lan", false},
        {"media.films.org", "www.films.org", true}, {"a.co.uk", "b.co.uk", false},
        {"films.org", "notfilms.org", false},       {"router.lan", "", false},
    };
    for (const auto& [server, page, areShown] : cases) {
        const QByteArray cookie = QByteArray("login=1; path=/; domain=") + server;
        WebCookies::keep(QNetworkCookie::parseCookies(cookie).first());
        const auto at = [](const char* host) { return QUrl(QString("http://%1/").arg(host)); };
        EXPECT_EQ(!WebCookies::shownTo(at(server), at(page)).isEmpty(), areShown) << server << ", " << page;
    }
}

}  // namespace
