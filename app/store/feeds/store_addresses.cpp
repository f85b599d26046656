/*
 * Builds addresses by picking the path for a type and filling in the country, looked up anew each
 * time, with a genre or term where there is one. address() puts the host in front, and gives an
 * empty text when there is no path or its first value is empty. StoreModel takes an empty query
 * for an empty list.
 */
#include "app/store/feeds/store_addresses.h"

#include <QMap>
#include <QRegularExpression>
#include <QUrl>

#include "app/store/feeds/store_configuration.h"
#include "app/store/feeds/store_country_choice.h"
#include "app/store/feeds/store_genres.h"

namespace {

using enum StoreContentType;

// %1 is the country's code, or for album feeds its storefront.
const QMap<StoreContentType, const char*> listPaths = {
    {topSongs, "/%1/rss/topsongs/limit=100/json"},
    {topAlbums, "/%1/rss/topalbums/limit=100/json"},
    {topIMixes, "/%1/rss/topimixes/limit=100/json"},
    {topMovies, "/%1/rss/topmovies/limit=100/json"},
    {topVideoRentals, "/%1/rss/topvideorentals/limit=100/json"},
    {newReleases, "/WebObjects/MZStore.woa/wpa/MRSS/newreleases/sf=%1/limit=100/rss.xml"},
    {justAdded, "/WebObjects/MZStore.woa/wpa/MRSS/justadded/sf=%1/limit=100/rss.xml"},
    {featuredAlbums, "/WebObjects/MZStore.woa/wpa/MRSS/featuredalbums/sf=%1/limit=100/rss.xml"},
};
const QMap<StoreContentType, const char*> genreChartPaths = {
    {topSongs, "/%1/rss/topsongs/limit=100/genre=%2/json"},
    {topAlbums, "/%1/rss/topalbums/limit=100/genre=%2/json"},
    {topMovies, "/%1/rss/topmovies/limit=100/genre=%2/json"},
};
// The numbers decide which value goes where, not their order: %1 stays the country, which
// address() tests.
const QMap<StoreContentType, const char*> searchPaths = {
    {musicSearch, "/search?term=%2&country=%1&media=music&limit=100/json"},
    {movieSearch, "/search?term=%2&country=%1&media=movie&limit=100/json"},
};
constexpr char genresPath[] = "/WebObjects/MZStoreServices.woa/ws/genres?id=%1";

// All places are filled at one go, so that an escape in one value is never taken for the place of another.
template <class... More>
QString address(const char* path, const QString& first, const More&... more) {
    // A type missing from a table comes as a null path. Only the first value is tested, so an
    // empty term still makes an address.
    if (!path || first.isEmpty()) return {};
    return StoreConfiguration::current().host + QString(path).arg(first, more...);
}

}  // namespace

QString store_address::ofList(StoreContentType type) {
    // With the code gb, topSongs gives /gb/rss/topsongs/limit=100/json after the host; newReleases
    // takes a storefront in sf= instead.
    return address(listPaths.value(type),
                   isAlbumFeed(type) ? StoreCountryChoice::chosenStorefront() : StoreCountryChoice::chosenCode());
}

QString store_address::ofGenreChart(StoreContentType type, const QString& genreID) {
    return address(genreChartPaths.value(type), StoreCountryChoice::chosenCode(), genreID);
}

QString store_address::ofSearch(StoreContentType type, const QString& term) {
    // Encoding keeps a & in the term from starting a new parameter: "rock & roll" becomes
    // rock%20%26%20roll.
    return address(searchPaths.value(type), StoreCountryChoice::chosenCode(),
                   QString::fromLatin1(QUrl::toPercentEncoding(term)));
}

QString store_address::withoutMedia(QString search) {
    // Takes out &media=movie and stops at the next &. The term can't hold such a piece, as its own
    // & is written %26.
    return search.remove(QRegularExpression("&media=\\w+"));
}

QString store_address::ofGenres(const QString& superGenre) {
    return address(genresPath, StoreGenres::numberOfGenre(superGenre));
}
