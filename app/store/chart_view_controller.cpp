/*
 * Shows one store feed as a list. The constructor settles the title, and viewDidLoad() supplies
 * the rows that the base class displays, for a genre if one was given.
 */
#include "app/store/chart_view_controller.h"

#include "platform/foundation/localization.h"

namespace {

QString nameForContentType(StoreContentType type) {
    using enum StoreContentType;
    // Built anew at each call, so the titles are looked up in the language of that moment.
    const QMap<StoreContentType, QString> names = {
        {topSongs, localized("Top Songs")},
        {topAlbums, localized("Top Albums")},
        {topIMixes, localized("Top iMixes")},
        {topMovies, localized("Movies Purchased")},
        {topVideoRentals, localized("Video Rentals")},
        {newReleases, localized("New Releases")},
        {justAdded, localized("Just Added")},
        {featuredAlbums, localized("Featured Albums")},
    };
    // A type without an entry gives an empty title.
    return names.value(type);
}

}  // namespace

ChartViewController::ChartViewController(StoreContentType contentType, const std::optional<StoreGenre>& genre)
    : FeedListController(genre ? genre->genreName : nameForContentType(contentType)),
      contentType_(contentType),
      genre_(genre) {}

void ChartViewController::viewDidLoad() {
    FeedListController::viewDidLoad();
    // The row source is made either with or without the genre; an absent genre must not be
    // dereferenced.
    setDataSource(
        genre_ ? std::make_unique<StoreItemRows>(contentType_, *genre_) : std::make_unique<StoreItemRows>(contentType_),
        CachePolicy::freshCopy);
}
