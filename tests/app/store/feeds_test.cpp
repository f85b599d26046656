#include <gtest/gtest.h>

#include <QLocale>

#include "app/data/ui_state.h"
#include "app/store/feeds/store_answer_parser.h"
#include "app/store/feeds/store_configuration.h"
#include "app/store/feeds/store_country_choice.h"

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
        const auto feeds = StoreAnswerParser::parse(answer, type);
        EXPECT_EQ(feeds ? feeds->size() : broken, records) << answer;
    }
}

TEST(StoreFeedsTest, AnAlbumFeedCannotQuoteLocalFiles) {
    const auto feeds = StoreAnswerParser::parse(R"(<!DOCTYPE rss [<!ENTITY file SYSTEM "file:///etc/passwd">]>
        <rss><channel><item><itms:album>&file;</itms:album></item><item/></channel></rss>)",
                                                justAdded);
    for (const auto& feed : feeds.value_or(StoreItems()))
        EXPECT_FALSE(static_cast<const FeedAlbum&>(*feed).album_name.contains("root"));
}

TEST(StoreFeedsTest, LinksCreditTheAffiliateOfTheCountry) {
    StoreCountryChoice::chooseCountry("France");
    StoreConfiguration::current() = {};
    EXPECT_EQ(StoreItem::makeAffiliateLink("L"), "L");
    StoreConfiguration::current() = {.storeAffiliateUserID = "AB1234567", .storeAffiliateToken = "abc123"};
    EXPECT_EQ(StoreItem::makeAffiliateLink("L"), "L&partnerId=2003&tduid=AB1234567");
    StoreCountryChoice::chooseCountry("USA");
    EXPECT_EQ(StoreItem::makeAffiliateLink("L"), "L&at=abc123");
    EXPECT_EQ(StoreItem::makeAffiliateLink(""), "");
}

TEST(StoreFeedsTest, TheRegionIsTheCountryUntilOneIsChosen) {
    uiState().setMap({});
    for (const auto& [locale, country] : {std::pair{"fr_FR", "France"}, {"fo_FO", "USA"}, {"C", "USA"}}) {
        QLocale::setDefault(QLocale(locale));
        EXPECT_EQ(StoreCountryChoice::chosenName(), country) << locale;
    }
    StoreCountryChoice::chooseCountry("São Tomé & Príncipe");
    StoreCountryChoice::chooseCountry("");
    EXPECT_EQ(StoreCountryChoice::chosenCode(), "st");
}

}  // namespace
