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
    EXPECT_EQ(WebCookies::shownTo(QUrl("https://films.org/1.avi")), (QByteArrayList{"member=a,\"b\"=", "shop=1"}));
    EXPECT_EQ(WebCookies::shownTo(QUrl("http://www.films.org/")), QByteArrayList{"shop=1"});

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

}  // namespace
