#include "platform/text/referrer.h"

#include <gtest/gtest.h>

namespace {

TEST(ReferrerTest, TellsNoMoreThanBrowsersDo) {
    const struct {
        const char *page, *address, *expected;
    } cases[] = {
        {"https://me:word@a.org/films/1?user=me#top", "https://a.org/1.mp4", "https://a.org/films/1"},
        {"https://a.org/@me/1", "https://b.org/1.mp4", "https://a.org/"},
        {"http://a.org?user=me", "http://anna:word@a.org/1.mp4", "http://a.org/"},
        {"http://a.org/films", "http://a.org:8080/1.mp4", "http://a.org/"},
        {"https://a.org/films", "http://a.org/1.mp4", ""},
        {"http://a.org/films", "ftp://a.org/1.mp4", ""},
        {"about:blank", "http://a.org/1.mp4", ""},
    };
    for (const auto& [page, address, expected] : cases) EXPECT_EQ(referrerFor(page, address), expected) << page;
}

}  // namespace
