/*
 * Adapts store models to table rows. A source builds its model with the address that suits its
 * content, and the table then asks it for counts, heights and cells. In StoreItemRows the content
 * type settles the address, the cell class and the text for an empty list.
 */
#include "app/store/lists/store_data_sources.h"

#include "app/store/feeds/store_addresses.h"
#include "app/store/lists/feed_cells.h"
#include "platform/foundation/localization.h"
#include "platform/ui/tables/table_view.h"

namespace {

// Cell needs a setObject that takes a StoreItem; each class goes with a kind of its own.
template <class Cell>
TableCell* cellShowing(TableView& table, const char* kind, const StoreItem& feed) {
    auto* cell = table.cell<Cell>(kind);
    cell->setObject(feed);
    return cell;
}

}  // namespace

QString StoreDataSource::titleForEmpty() const {
    return localized("No media in your country or region");
}

StoreItemRows::StoreItemRows(StoreContentType type) : type_(type), model_(store_address::ofList(type), type) {}

StoreItemRows::StoreItemRows(StoreContentType type, const StoreGenre& genre)
    : type_(type), model_(store_address::ofGenreChart(type, genre.genreID), type) {}

StoreItemRows::StoreItemRows(StoreContentType type, const QString& searchTerm)
    : type_(type), model_(store_address::ofSearch(type, searchTerm), type) {}

int StoreItemRows::rowHeight() const {
    // These tests must agree with those in cellForRow, or a cell gets the height of another class.
    if (type_ == StoreContentType::topIMixes) return MixCell::rowHeight;
    return hasMovies() ? FilmCell::rowHeight : MusicCell::rowHeight;
}

TableCell* StoreItemRows::cellForRow(TableView& table, int row) const {
    // The row must be below rowCount(); nothing here checks it.
    const StoreItem& feed = *model_.feeds()[row];
    if (type_ == StoreContentType::topIMixes) return cellShowing<MixCell>(table, "MixCell", feed);
    if (hasMovies()) return cellShowing<FilmCell>(table, "FilmCell", feed);
    return cellShowing<MusicCell>(table, "MusicCell", feed);
}

QString StoreItemRows::titleForEmpty() const {
    // An empty search says nothing about the country, so it has its own text.
    return isSearch(type_) ? localized("No Result") : StoreDataSource::titleForEmpty();
}

GenreRows::GenreRows(const QString& superGenre) : model_(store_address::ofGenres(superGenre), superGenre) {}

int GenreRows::rowHeight() const {
    return measure::row;
}

TableCell* GenreRows::cellForRow(TableView& table, int row) const {
    auto* cell = table.cell();
    cell->setText(model_.subGenres()[row].genreName);
    cell->setAccessory(Accessory::Disclosure);
    return cell;
}
