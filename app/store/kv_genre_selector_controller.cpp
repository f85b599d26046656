/*
 * Lists the genres below one super genre; a tap opens the tapped genre with the content type that
 * KVGenreHelper gives for the super genre.
 */
#include "app/store/kv_genre_selector_controller.h"

#include "app/store/feeds/kv_genre_helper.h"
#include "app/store/kv_content_show_controller.h"
#include "platform/foundation/localization.h"

KVGenreSelectorController::KVGenreSelectorController(const QString& superGenre)
    : StoreListController(localized("Genre")), superGenre_(superGenre) {}

void KVGenreSelectorController::viewDidLoad() {
    StoreListController::viewDidLoad();
    setDataSource(std::make_unique<KVFeedGenreDataSource>(superGenre_), CachePolicy::freshCopy);
}

void KVGenreSelectorController::rowTapped(RowIndex row) {
    // The cast relies on viewDidLoad having set a KVFeedGenreDataSource.
    const KVFeedGenre& genre = static_cast<KVFeedGenreDataSource*>(dataSource())->model().subGenres()[row.row];
    goTo(new KVContentShowController(KVGenreHelper::getContentTypeFromGenre(superGenre_), genre));
    tableView()->deselect();
}
