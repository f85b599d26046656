#include "app/store/lists/store_data_sources.h"

#include "app/store/feeds/store_addresses.h"
#include "app/store/lists/feed_cells.h"
#include "platform/foundation/localization.h"
#include "platform/ui/tables/table_view.h"

namespace {

template <class Cell>
TableCell* cellShowing(TableView& table, const char* kind, const KVFeed& feed) {
    auto* cell = table.cell<Cell>(kind);
    cell->setObject(feed);
    return cell;
}

}  // namespace

QString StoreDataSource::titleForEmpty() const {
    return localized("No media in your country or region");
}

KVITunesFeedDataSource::KVITunesFeedDataSource(StoreContentType type)
    : type_(type), model_(store_address::ofList(type), type) {}

KVITunesFeedDataSource::KVITunesFeedDataSource(StoreContentType type, const KVFeedGenre& genre)
    : type_(type), model_(store_address::ofGenreChart(type, genre.genreID), type) {}

KVITunesFeedDataSource::KVITunesFeedDataSource(StoreContentType type, const QString& searchTerm)
    : type_(type), model_(store_address::ofSearch(type, searchTerm), type) {}

int KVITunesFeedDataSource::rowHeight() const {
    if (type_ == StoreContentType::topIMixes) return KVIMixTableCell::rowHeight;
    return hasMovies() ? KVMovieTableCell::rowHeight : KVMusicTableCell::rowHeight;
}

TableCell* KVITunesFeedDataSource::cellForRow(TableView& table, int row) const {
    const KVFeed& feed = *model_.feeds()[row];
    if (type_ == StoreContentType::topIMixes) return cellShowing<KVIMixTableCell>(table, "KVIMixTableCell", feed);
    if (hasMovies()) return cellShowing<KVMovieTableCell>(table, "KVMovieTableCell", feed);
    return cellShowing<KVMusicTableCell>(table, "KVMusicTableCell", feed);
}

QString KVITunesFeedDataSource::titleForEmpty() const {
    return isSearch(type_) ? localized("No Result") : StoreDataSource::titleForEmpty();
}

KVFeedGenreDataSource::KVFeedGenreDataSource(const QString& superGenre)
    : model_(store_address::ofGenres(superGenre), superGenre) {}

int KVFeedGenreDataSource::rowHeight() const {
    return measure::row;
}

TableCell* KVFeedGenreDataSource::cellForRow(TableView& table, int row) const {
    auto* cell = table.cell();
    cell->setText(model_.subGenres()[row].genreName);
    cell->setAccessory(Accessory::Disclosure);
    return cell;
}
