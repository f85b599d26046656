#include <QBuffer>

#include "app/store/feeds/store_country_choice.h"
#include "app/store/lists/network_image_view.h"
#include "app/store/store_list_controller.h"
#include "app/store/store_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "tests/app/library/library_test_screen.h"
#include "tests/app/store/desktop.h"
#include "tests/app/store/fake_store.h"

namespace {

constexpr char chart[] = R"({"feed": {"entry": {
    "im:name": {"label": "Tide"}, "title": {"label": "Tide - Ann"}, "im:artist": {"label": "Ann"},
    "im:collection": {"im:name": {"label": "Coast"}}, "im:itemCount": {"label": 12}, "summary": {"label": "Calm"},
    "im:price": {"label": "$1.29"}, "im:rentalPrice": {"label": "-1"}, "id": {"label": "https://shop.invalid/1?a=b"},
    "category": {"attributes": {"term": "Folk", "label": "Drama"}}, "im:releaseDate": {"attributes": {"label": "May 4"}}
}}})";
constexpr char albums[] =
    "<rss><channel><item><itms:album>Coast</itms:album><itms:artist>Ann</itms:artist>"
    "<category>Folk</category><itms:albumPrice>$9</itms:albumPrice>"
    "<content:encoded><![CDATA[\t14</FONT>]]></content:encoded></item>"
    "<item><itms:album>Hills</itms:album><content:encoded><![CDATA[\t1</font>\t2</font>]]></content:encoded></item>"
    "</channel></rss>";
constexpr char results[] = R"({"results": [
    {"kind": "song", "trackName": "Tide", "collectionName": "Coast", "trackPrice": 0.99, "currency": "USD",
     "trackViewUrl": "file:///etc/passwd"},
    {"kind": "feature-movie", "trackName": "Winter", "trackPrice": -1, "releaseDate": "2012-03-15T07:00:00Z",
     "trackViewUrl": "https://shop.invalid/2?a=b"}]})";
constexpr char topSongs[] = "/us/rss/topsongs/limit=100/json";
constexpr char song[] = "Tide | Coast | Ann | Folk | $1.29";

class StoreTest : public LibraryTestScreen {
  protected:
    void SetUp() override {
        LibraryTestScreen::SetUp();
        cache.removeRecursively();
        StoreCountryChoice::chooseCountry("USA");
        openMenu("Store");
    }
    void TearDown() override { openMenu("Store"); }

    static bool waitFor(const std::function<bool()>& condition) { return touch::waitFor(condition); }
    static NavigationController* firstPane() { return screens().panesController()->panes().first(); }
    static TableView* menu() {
        ViewController* shown = qobject_cast<StoreViewController*>(firstPane()->root())->selectedViewController();
        return qobject_cast<StoreTableViewController*>(shown)->tableView();
    }
    static TableView* list() { return top<StoreTableViewController>()->tableView(); }
    static void choose(const QString& tab, const QString& row) {
        firstPane()->bar()->findChild<SegmentedControl*>()->tap(tab == "Movies" ? 0 : 1);
        if (!row.isEmpty()) tapRow(menu(), row);
    }
    static void search(const QString& term) {
        auto* field = top<ViewController>()->view()->findChild<TextField*>();
        field->setText(term);
        emit field->returned();
    }
    static void pull(int way = 300) { touch::drag(list(), {200, 100}, {200, 100 + way}); }

    static QString textsIn(QWidget* view) {
        QStringList texts;
        for (Label* label : view->findChildren<Label*>()) {
            if (label->isVisible() && !label->text().isEmpty()) texts.append(label->text());
        }
        return texts.join(" | ");
    }
    // Once the list has stopped loading: its rows, or what stands in their place.
    static std::string shown() {
        touch::settle();
        waitFor([] { return !textsIn(list()).contains("Loading...") && !textsIn(list()).contains("Updating..."); });
        QStringList rows;
        for (const RowIndex row : list()->visibleRows()) rows.append(textsIn(touch::cell(list(), row)));
        return (rows.isEmpty() ? textsIn(list()).section(" | ", -1) : rows.join("; ")).toStdString();
    }

    FakeStore store;
    QDir cache{Paths::caches() + "/Store"};
};

TEST_F(StoreTest, ShowsEveryChartAndAlbumFeed) {
    constexpr char twoAlbums[] = "Coast | 14 songs | Ann | Folk | $9; Hills | --:--";
    const struct {
        const char *tab, *row, *path, *answer, *rows;
    } lists[] = {
        {"Movies", "Movies Purchased", "/us/rss/topmovies/limit=100/json", chart,
         "Tide | May 4 | Ann | Drama | BUY $1.29"},
        {"Movies", "Video Rentals", "/us/rss/topvideorentals/limit=100/json", chart,
         "Tide | May 4 | Ann | Drama | RENT --:--"},
        {"Music", "Songs", topSongs, chart, song},
        {"Music", "Albums", "/us/rss/topalbums/limit=100/json", chart, "Tide | 12 songs | Ann | Folk | $1.29"},
        {"Music", "iMixes", "/us/rss/topimixes/limit=100/json", chart, "Tide | Calm | 12 songs | $1.29"},
        {"Music", "New Releases", "/WebObjects/MZStore.woa/wpa/MRSS/newreleases/sf=143441/limit=100/rss.xml", albums,
         twoAlbums},
        {"Music", "Just Added", "/WebObjects/MZStore.woa/wpa/MRSS/justadded/sf=143441/limit=100/rss.xml", albums,
         twoAlbums},
        {"Music", "Featured Albums", "/WebObjects/MZStore.woa/wpa/MRSS/featuredalbums/sf=143441/limit=100/rss.xml",
         albums, twoAlbums},
    };
    for (const auto& one : lists) {
        store.answer(one.path, FakeStore::ok(one.answer));
        choose(one.tab, one.row);
        ASSERT_EQ(shown(), one.rows) << store.asked.join(' ').toStdString();
    }
    EXPECT_EQ(store.asked.size(), qsizetype(std::size(lists)));
    choose("Movies", {});
    EXPECT_EQ(screens().panesController()->panes().size(), 1);
}

TEST_F(StoreTest, AsksOnceADayUnlessPulled) {
    store.answer(topSongs, FakeStore::ok(chart, "ETag: \"one\"\r\n"));
    for (int visit = 0; visit < 2; ++visit) {
        choose("Music", "Songs");
        EXPECT_EQ(shown(), song);
    }
    pull(60);
    EXPECT_EQ(shown(), song);
    EXPECT_EQ(store.asked.size(), 1);

    QFile copy(cache.entryInfoList(QDir::Files).value(0).filePath());
    ASSERT_TRUE(copy.open(QIODevice::ReadOnly));
    copy.setFileTime(QDateTime::currentDateTime().addDays(-2), QFile::FileModificationTime);
    store.answer(topSongs, FakeStore::status(304));
    choose("Music", "Songs");
    EXPECT_EQ(shown(), song);
    EXPECT_TRUE(store.lastRequest.contains("\"one\""));

    store.answer(topSongs, {});
    pull();
    ASSERT_TRUE(waitFor([this] { return store.asked.size() == 3; }));
    EXPECT_TRUE(textsIn(list()).contains("Updating...") && textsIn(list()).contains(song));
    pull();
    store.answer(topSongs, FakeStore::ok("{}"));
    EXPECT_EQ(shown(), "No media in your country or region");
    EXPECT_EQ(store.asked.size(), 3);
}

TEST_F(StoreTest, SaysWhenItFailsAndTriesAgain) {
    const std::pair<const char*, QByteArray> failures[] = {
        {"error", FakeStore::status(503)},
        {"malformed", FakeStore::ok("<html>")},
        {"cut short", "HTTP/1.1 200 OK\r\nContent-Length: 9000\r\n\r\n" + QByteArray(chart)},
        {"huge, and doesn't say so", "HTTP/1.1 200 OK\r\n\r\n" + QByteArray(chart) + QByteArray(20 << 20, ' ')},
        {"silent", {}},
    };
    for (const auto& [name, response] : failures) {
        if (response.isEmpty()) StoreConfiguration::current().longestSilence = std::chrono::milliseconds(200);
        store.answer(topSongs, response);
        choose("Music", "Songs");
        EXPECT_EQ(shown(), "Connection Error") << name;
    }
    StoreConfiguration::current().longestSilence = std::chrono::minutes(1);
    store.answer(topSongs, FakeStore::ok(chart));
    pull();
    EXPECT_EQ(shown(), song);
    store.close();
    pull();
    EXPECT_EQ(shown(), "Connection Error");
}

TEST_F(StoreTest, SearchesForTheTermAsTypedAndOpensOnlyPages) {
    const Desktop desktop;
    StoreConfiguration::current().storeAffiliateToken = "abc123";
    store.answer("/search?term=A%2FB%20%26media%3Dx%2B%251%C3%A9&country=us&media=music&limit=100/json",
                 FakeStore::ok(results));
    choose("Music", "Search");
    search(" ");
    EXPECT_EQ(shown(), "Type a title or a name above.");
    search("A/B &media=x+%1é");
    ASSERT_EQ(shown(), "Tide | Coast | BUY 0.99 USD; Winter | --:--") << store.lastRequest.toStdString();
    tapRow(list(), "Tide");
    tapRow(list(), "Winter");
    EXPECT_EQ(desktop.opened, QStringList("https://shop.invalid/2?a=b&at=abc123"));
    EXPECT_FALSE(list()->selectedRow());
}

TEST_F(StoreTest, FindsFilmsAmongAllMediaWhenTheirOwnSearchIsEmpty) {
    store.answer("/search?term=w&country=us&media=movie&limit=100/json", FakeStore::ok("{}"));
    store.answer("/search?term=w&country=us&limit=100/json", FakeStore::ok(results));
    choose("Movies", "Search");
    search("w");
    EXPECT_EQ(shown(), "Winter | 2012-03-15 | --:--");
    store.answer("/search?term=w&country=us&limit=100/json", FakeStore::ok("{}"));
    search("w");
    EXPECT_EQ(shown(), "No Result");
}

TEST_F(StoreTest, NamesCountriesInTheUsersLanguageAndStoresThemInEnglish) {
    choose("Movies", "Search");
    setPreferredLanguage("ru");
    const auto restore = qScopeGuard([] { setPreferredLanguage("en"); });
    for (const QString& name : StoreCountryChoice::countryNames()) EXPECT_NE(localized(name), name);
    tapRow(menu(), "Choose country or region");
    list()->tap({0, StoreCountryChoice::favourites});
    EXPECT_EQ(StoreCountryChoice::chosenName(), "Austria");
    EXPECT_EQ(row(menu(), "Choose country or region")->detailLabel()->text(), QString("Австрия"));
}

TEST_F(StoreTest, ListsGenresAndTheirChartsInTheChosenCountry) {
    choose("Movies", "Choose country or region");
    tapRow(list(), "France");
    EXPECT_EQ(row(menu(), "Choose country or region")->detailLabel()->text(), "France");
    EXPECT_TRUE(row(list(), "France")->isChecked() && !row(list(), "USA")->isChecked());

    store.answer("/WebObjects/MZStoreServices.woa/ws/genres?id=33", FakeStore::ok(R"({"33": {"subgenres": {
        "1": {"name": "Western"}, "4401": {"name": "action"}, "../x": {"name": "Crime"}}}})"));
    store.answer("/fr/rss/topmovies/limit=100/genre=4401/json", FakeStore::ok(chart));
    choose("Movies", "Genre");
    EXPECT_EQ(shown(), "action; Western");
    tapRow(list(), "action");
    EXPECT_EQ(shown(), "Tide | May 4 | Ann | Drama | BUY $1.29");

    StoreCountryChoice::chooseCountry("Albania");  // has no storefront
    choose("Music", "Just Added");
    EXPECT_EQ(shown(), "No media in your country or region");
    EXPECT_EQ(store.asked.size(), 2) << store.asked.join(' ').toStdString();
}

TEST_F(StoreTest, ALatePictureDoesNotReplaceTheOneAskedForSince) {
    const auto picture = [](Qt::GlobalColor color) {
        QImage image(60, 90, QImage::Format_RGB32);
        image.fill(color);
        QBuffer file;
        image.save(&file, "png");
        return FakeStore::ok(file.data());
    };
    NetworkImageView reused({48, 48}, "music", nullptr), other({48, 48}, "music", nullptr);
    reused.setAddress(store.address() + "/late");
    ASSERT_TRUE(waitFor([this] { return !store.asked.isEmpty(); }));
    store.answer("/quick", picture(Qt::green));
    reused.setAddress(store.address() + "/quick");
    ASSERT_TRUE(waitFor([&] { return !reused.image().isNull(); }));
    store.answer("/late", picture(Qt::red));
    other.setAddress(store.address() + "/late");
    ASSERT_TRUE(waitFor([&] { return !other.image().isNull(); }));
    EXPECT_EQ(reused.image().pixelColor(9, 9), Qt::green);
}

TEST_F(StoreTest, NeverReadsALocalFileForAnAddress) {
    write("cover.png");
    std::optional<bool> wasRead;
    const StoreRequest request(
        "file://" + root + "/cover.png", CachePolicy::network, [](const QByteArray& body) { return std::any(body); },
        [&](const StoreRequest::Answer& answer) { wasRead = answer.content.has_value(); });
    ASSERT_TRUE(waitFor([&] { return wasRead.has_value(); }));
    EXPECT_FALSE(*wasRead);
}

}  // namespace
