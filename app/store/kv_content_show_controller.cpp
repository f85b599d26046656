/*
 * Shows one store list. If a genre is given, its name is the title and the feed is narrowed to it;
 * otherwise the content type alone decides both. The feed is loaded once the view exists.
 */
#include "app/store/kv_content_show_controller.h"

#include "platform/foundation/localization.h"

namespace {

QString nameForContentType(StoreContentType type) {
    using enum StoreContentType;
    // Built at each call, so the names are localized when a screen is made.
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
    // A type that isn't in the map gives an empty title.
    return names.value(type);
}

}  // namespace

KVContentShowController::KVContentShowController(StoreContentType contentType, const std::optional<KVFeedGenre>& genre)
    : FeedListController(genre ? genre->genreName : nameForContentType(contentType)),
      contentType_(contentType),
      genre_(genre) {}

void KVContentShowController::viewDidLoad() {
    FeedListController::viewDidLoad();
    setDataSource(genre_ ? std::make_unique<KVITunesFeedDataSource>(contentType_, *genre_)
                         : std::make_unique<KVITunesFeedDataSource>(contentType_),
                  CachePolicy::freshCopy);
}
