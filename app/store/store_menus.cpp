/*
 * Describes the store's menus as data and shows them in a table. The helpers above the classes
 * build sections of rows, and each row carries a function that makes its screen. The film and
 * music menus pass their sections to StoreMenuController, which adds the country row, fills the
 * cells and opens a tapped row's screen as a pane.
 */
#include "app/store/store_menus.h"

#include "app/shell/panes_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/shared_state.h"
#include "app/store/chart_view_controller.h"
#include "app/store/country_view_controller.h"
#include "app/store/feeds/store_country_choice.h"
#include "app/store/genres_view_controller.h"
#include "app/store/store_search_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"

namespace {

using enum StoreContentType;
using Row = StoreMenuController::Row;
using Section = StoreMenuController::Section;

Row listRow(const QString& text, const char* icon, StoreContentType type) {
    // The screen is made when the row is tapped, not with the menu, so each visit gets a new
    // controller.
    return {text, icon, [type] { return new ChartViewController(type); }};
}

// The pointer itself is kept in the function, so superGenre must outlive the menu, as a string
// literal does.
Row genreRow(const char* superGenre) {
    return {localized("Genre"), "genre", [superGenre] { return new GenresViewController(superGenre); }};
}

Row searchRow(StoreContentType type) {
    return {localized("Search"), "search", [type] { return new StoreSearchViewController(type); }};
}

// Sections that set only .rows have an empty header, which headerView turns into a gap.
QList<Section> movieSections() {
    return {
        {localized("Top 100 Movies"),
         {listRow(localized("Movies Purchased"), "video", topMovies),
          listRow(localized("Video Rentals"), "video", topVideoRentals)}},
        {.rows = {genreRow("Movies")}},
        {.rows = {searchRow(movieSearch)}},
    };
}

// The order here is the order on the screen, and the index of a section or row is what cellForRow
// and rowTapped look up.
QList<Section> musicSections() {
    return {
        {localized("Top 100 Music"),
         {listRow(localized("Songs"), "music", topSongs), listRow(localized("Albums"), "album", topAlbums),
          listRow(localized("iMixes"), "playlist", topIMixes)}},
        {.rows = {listRow(localized("New Releases"), "album", newReleases),
                  listRow(localized("Just Added"), "album", justAdded),
                  listRow(localized("Featured Albums"), "album", featuredAlbums)}},
        {.rows = {genreRow("Music")}},
        {.rows = {searchRow(musicSearch)}},
    };
}

}  // namespace

FilmStoreViewController::FilmStoreViewController()
    : StoreMenuController(localized("Movies"), movieSections(),
                          localized("Find purchased items under  File Servers - iPod Library, and you can buy movies "
                                    "in other countries or regions")) {}

MusicStoreViewController::MusicStoreViewController()
    : StoreMenuController(localized("Music"), musicSections(),
                          localized("Find purchased items under File Servers - iPod Library, and you can buy musics "
                                    "in other countries or regions")) {}

StoreMenuController::StoreMenuController(const QString& title, const QList<Section>& sections, const QString& footer)
    : StoreTableViewController(title), sections_(sections), footer_(footer) {
    const Row country{localized("Choose country or region"), "location", [] { return new CountryViewController; }};
    // Appended after the sections passed in, so both menus end with the choice of country.
    sections_.append({localized("Location"), {country}});
}

StoreMenuController::~StoreMenuController() {
    // The observer's function captures this and must not be called after the menu is gone.
    NotificationCenter::defaultCenter().removeObserver(this);
}

void StoreMenuController::viewDidLoad() {
    StoreTableViewController::viewDidLoad();
    // The location row shows the chosen country's name, which would otherwise stay the old one
    // while the menu is open.
    NotificationCenter::defaultCenter().addObserver(this, StoreCountryChoice::countryChanged,
                                                    [this](const Notification&) { tableView()->refresh(); });
}

void StoreMenuController::viewDidDisappear() {
    tableView()->deselect();
}

QWidget* StoreMenuController::headerView(int section) {
    // Only a section without a title gets a blank strip to set it apart from the one before.
    if (!sections_[section].header.isEmpty()) return nullptr;
    auto* gap = new View;
    gap->setFixedHeight(3 * measure::unit);
    return gap;
}

TableCell* StoreMenuController::cellForRow(TableView& table, RowIndex row) {
    const Row& entry = sections_[row.section].rows[row.row];
    auto* cell = table.cell();
    cell->setIcon(entry.icon);
    cell->setText(entry.text);
    // Read each time the cell is filled, so a refresh is enough to show a new choice. Other rows
    // are given an empty detail.
    cell->setDetail(row.section == locationSection() ? localized(StoreCountryChoice::chosenName()) : QString());
    cell->setAccessory(Accessory::Disclosure);
    return cell;
}

void StoreMenuController::rowTapped(RowIndex row) {
    auto* panes = SharedState::shared()->rootController()->panesController();
    // screen() creates the controller here, and this menu is passed along as the pane it was
    // opened from.
    panes->openPane(sections_[row.section].rows[row.row].screen(), this, false);
}
