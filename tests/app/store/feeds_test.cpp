#include <gtest/gtest.h>

#include <QLocale>

#include "app/data/ui_state.h"
#include "app/store/feeds/kv_country_helper.h"
#include "app/store/feeds/kv_feed_parser.h"
#include "app/store/feeds/store_configuration.h"

namespace {

using enum StoreContentType;

TEST(StoreFeedsTest, TellAnEmptyAnswerFromABrokenOne) {
    constexpr int broken = -1;
    const struct {
        StoreContentType type;
        const char* answer;
        int records;
    } cases[] = {
        {topSongs, R"({"feed": {"entry": {}}})", 1},
        {topSongs, R"({"feed": {"entry": [{"link": []}, 7, {"im:image": "none"}]}})", 3},
        {topMovies, R"({"feed": {}})", 0},
        {topMovies, "[]", 0},
        {topMovies, R"({"feed": {"ent)", broken},
        {musicSearch, R"({"results": {}})", 0},
        {musicSearch, "", broken},
        {justAdded, "<rss><channel><item/></channel></rss>", 0},
        {justAdded, "<rss><channel><item/><title/><item/></channel></rss>", 2},
        {justAdded, "<rss><channel><item/><item>", broken},
    };
    for (const auto& [type, answer, records] : cases) {
        const auto feeds = KVFeedParser::parse(answer, type);
        EXPECT_EQ(feeds ? feeds->size() : broken, records) << answer;
    }
}

TEST(StoreFeedsTest, AnAlbumFeedCannotQuoteLocalFiles) {
    const auto feeds = KVFeedParser::parse(R"(<!DOCTYPE rss [<!ENTITY file SYSTEM "file:///etc/passwd">]>
        <rss><channel><item><itms:album>&file;</itms:album></item><item/></channel></rss>)",
                                           justAdded);
    for (const auto& feed : feeds.value_or(KVFeeds()))
        EXPECT_FALSE(static_cast<const KVAlbumXML&>(*feed).album_name.contains("root"));
}

TEST(StoreFeedsTest, LinksCreditTheAffiliateOfTheCountry) {
    KVCountryHelper::saveCountryName("France");
    StoreConfiguration::current() = {};
    EXPECT_EQ(KVFeed::makeAffiliateLink("L"), "L");
    StoreConfiguration::current() = {.storeAffiliateUserID = "AB1234567", .storeAffiliateToken = "abc123"};
    EXPECT_EQ(KVFeed::makeAffiliateLink("L"), "L&partnerId=2003&tduid=AB1234567");
    KVCountryHelper::saveCountryName("USA");
    EXPECT_EQ(KVFeed::makeAffiliateLink("L"), "L&at=abc123");
    EXPECT_EQ(KVFeed::makeAffiliateLink(""), "");
}

TEST(StoreFeedsTest, TheRegionIsTheCountryUntilOneIsChosen) {
    uiState().setMap({});
    for (const auto& [locale, country] : {std::pair{"fr_FR", "France"}, {"fo_FO", "USA"}, {"C", "USA"}}) {
        QLocale::setDefault(QLocale(locale));
        EXPECT_EQ(KVCountryHelper::getLastCountryName(), country) << locale;
    }
    KVCountryHelper::saveCountryName("São Tomé & Príncipe");
    KVCountryHelper::saveCountryName("");
    EXPECT_EQ(KVCountryHelper::getLastCountryCode(), "st");
}

}  // namespace
