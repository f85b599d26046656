/*
 * Lists the genres below one super genre and opens the chart of the one that is tapped.
 */
#include "app/store/genres_view_controller.h"

#include "app/store/chart_view_controller.h"
#include "app/store/feeds/store_genres.h"
#include "platform/foundation/localization.h"

GenresViewController::GenresViewController(const QString& superGenre)
    : StoreListController(localized("Genre")), superGenre_(superGenre) {}

void GenresViewController::viewDidLoad() {
    StoreListController::viewDidLoad();
    setDataSource(std::make_unique<GenreRows>(superGenre_), CachePolicy::freshCopy);
}

void GenresViewController::rowTapped(RowIndex row) {
    // The cast relies on viewDidLoad having set a GenreRows; its cells are filled from subGenres()
    // by the same index.
    const StoreGenre& genre = static_cast<GenreRows*>(dataSource())->model().subGenres()[row.row];
    goTo(new ChartViewController(StoreGenres::contentOfGenre(superGenre_), genre));
    tableView()->deselect();
}
